// The video registrations and the host's way to push pictures.
#include "chat_engine/video_registrations.h"

#include <atomic>
#include <mutex>

#include "system_wrappers/trace.h"

namespace OrvanRTC {
namespace {

std::atomic<VideoFrameObserver*> frame_observer{nullptr};
std::atomic<VideoRenderFactory*> render_factory{nullptr};

struct PreProcessor {
  std::mutex lock;
  VideoPreProcessorCallback callback = nullptr;
  void* context = nullptr;
};
PreProcessor pre_processor;

struct SourceRecord {
  std::mutex lock;
  ExternalVideoSource* source = nullptr;
};
SourceRecord source_record;

// Pictures go nowhere while no video engine exists.
void PushExternalVideoFrame(void*, const uint8_t*, int32_t, int32_t, int32_t, int64_t) {}

long long AsNumber(void* window) {
  return static_cast<long long>(reinterpret_cast<intptr_t>(window));
}

}  // namespace

void SetVideoFrameObserver(VideoFrameObserver* observer) { frame_observer = observer; }
VideoFrameObserver* GetVideoFrameObserver() { return frame_observer; }
void SetVideoRenderFactory(VideoRenderFactory* factory) { render_factory = factory; }
VideoRenderFactory* GetVideoRenderFactory() { return render_factory; }

void SetVideoPreProcessor(VideoPreProcessorCallback callback, void* context) {
  std::lock_guard<std::mutex> guard(pre_processor.lock);
  pre_processor.callback = callback;
  pre_processor.context = context;
}

void SetExternalVideoSource(ExternalVideoSource* source) {
  std::lock_guard<std::mutex> guard(source_record.lock);
  source_record.source = source;
  if (source) {
    source->push = PushExternalVideoFrame;
    source->context = &source_record;
  }
}

int32_t BindUserView(uint32_t uid, void* window, int32_t render_mode, int32_t) {
  Trace::Add(kTraceInfo, kModuleVideoRender, 0, "[API] %s: user %d mode %d window %lld",
             "userManagerBindUserView", static_cast<int32_t>(uid), render_mode, AsNumber(window));
  return 0;
}

int32_t ClearUserViews() {
  Trace::Add(kTraceInfo, kModuleVideoRender, 0, "[API] %s", "userManagerClearUserViews");
  return 0;
}

int32_t PendingUserView(void* window, uint32_t uid) {
  Trace::Add(kTraceInfo, kModuleVideoRender, 0, "[API] %s: user %d window %lld",
             "userManagerPendingView", static_cast<int32_t>(uid), AsNumber(window));
  return 0;
}

}  // namespace OrvanRTC
