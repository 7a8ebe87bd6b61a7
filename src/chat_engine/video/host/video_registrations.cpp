// The video registrations and the host's way to push pictures.
#include "chat_engine/video/host/video_registrations.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <mutex>

#include "chat_engine/video/users/participant_manager.h"
#include "common_video/pixel_formats.h"
#include "common_video/video_stats.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/trace.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kMaxSide = 16383;  // pixels

HostObject<VideoFrameObserver> frame_observer;

struct PreProcessor {
  VideoPreProcessorCallback callback;
  void* context;
};
HostObject<const PreProcessor> pre_processor;
std::mutex pre_processors_lock;
std::deque<PreProcessor> pre_processors;  // few, and never freed: a frame may still be in one

HostObject<ExternalVideoSource> external_source;
HostObject<PushedPictureReceiver> picture_receiver;
std::atomic<int32_t> pushed_rotation{0};

bool ReadPushedPicture(const uint8_t* picture, int32_t width, int32_t height,
                       int64_t render_time_ms, I420VideoFrame* frame) {
  if (!picture || std::min(width, height) < 1 || std::max(width, height) > kMaxSide) return false;
  const int32_t half_width = (width + 1) / 2;
  if (frame->AllocateEmpty(width, height, width, half_width, half_width) != 0 ||
      ConvertToI420Frame(kVideoNV21, picture, 0, 0, width, height,
                         VideoFrameBufferSize(kVideoNV21, width, height), 0, frame) != 0) {
    return false;
  }
  frame->SetRenderTimeMs(render_time_ms);
  return true;
}

// The source counts as a host object while it pushes, so that whoever takes it away waits.
void PushExternalVideoFrame(void* context, const uint8_t* picture, int32_t width, int32_t height,
                            int32_t rotation, int64_t render_time_ms) {
  if (!context) return;
  external_source.Tell([&](ExternalVideoSource&) {
    picture_receiver.Tell([&](PushedPictureReceiver& receiver) {
      I420VideoFrame frame;
      if (!ReadPushedPicture(picture, width, height, render_time_ms, &frame)) return;
      pushed_rotation = rotation;  // before its packets may leave
      receiver.OnPushedPicture(frame);
    });
  });
}

long long AsNumber(void* window) {
  return static_cast<long long>(reinterpret_cast<intptr_t>(window));
}

}  // namespace

HostObject<VideoFrameObserver>& VideoFrameObserverObject() { return frame_observer; }

VideoFrameInfo DescribeFrame(I420VideoFrame& frame, int32_t rotation) {
  return {0,
          frame.Width(),
          frame.Height(),
          frame.Stride(kYPlane),
          frame.Stride(kUPlane),
          frame.Stride(kVPlane),
          frame.Buffer(kYPlane),
          frame.Buffer(kUPlane),
          frame.Buffer(kVPlane),
          rotation};
}

void SetVideoPreProcessor(VideoPreProcessorCallback callback, void* context) {
  const PreProcessor* registered = nullptr;
  if (callback) {
    std::lock_guard<std::mutex> guard(pre_processors_lock);
    const auto known = std::ranges::find_if(pre_processors, [&](const PreProcessor& entry) {
      return entry.callback == callback && entry.context == context;
    });
    registered = known != pre_processors.end()
                     ? &*known
                     : &pre_processors.emplace_back(PreProcessor{callback, context});
  }
  pre_processor.Set(registered);
}

void PreProcessVideoFrame(I420VideoFrame* frame) {
  pre_processor.Tell([&](const PreProcessor& host) {
    const int64_t begin_ms = Clock::SystemClock()->NowMs();
    host.callback(host.context, frame->Buffer(kYPlane), frame->Buffer(kUPlane),
                  frame->Buffer(kVPlane), frame->Stride(kYPlane), frame->Stride(kUPlane),
                  frame->Stride(kVPlane), frame->Width(), frame->Height());
    VideoStatsCountPreprocessedFrame(
        static_cast<int32_t>(Clock::SystemClock()->NowMs() - begin_ms));
  });
}

void SetExternalVideoSource(ExternalVideoSource* source) {
  if (source) {
    source->push = PushExternalVideoFrame;
    source->context = &external_source;
  }
  external_source.Set(source);
}

std::optional<int32_t> ExternalSourceRotation() {
  if (!external_source.IsSet()) return std::nullopt;
  return pushed_rotation;
}

void SetPushedPictureReceiver(PushedPictureReceiver* receiver) { picture_receiver.Set(receiver); }
void RemovePushedPictureReceiver(const PushedPictureReceiver* receiver) {
  picture_receiver.Remove(receiver);
}

int32_t BindUserView(uint32_t uid, void* window, int32_t render_mode, int32_t) {
  Trace::Add(kTraceInfo, kModuleVideoRender, 0, "[API] %s: user %d mode %d window %lld",
             "userManagerBindUserView", static_cast<int32_t>(uid), render_mode, AsNumber(window));
  ParticipantManager::Instance().BindUserView(uid, window, render_mode);
  return 0;
}

int32_t ClearUserViews() {
  Trace::Add(kTraceInfo, kModuleVideoRender, 0, "[API] %s", "userManagerClearUserViews");
  ParticipantManager::Instance().ClearUserViews();
  return 0;
}

int32_t PendingUserView(void* window, uint32_t uid) {
  Trace::Add(kTraceInfo, kModuleVideoRender, 0, "[API] %s: user %d window %lld",
             "userManagerPendingView", static_cast<int32_t>(uid), AsNumber(window));
  ParticipantManager::Instance().PendingView(window, uid);
  return 0;
}

}  // namespace OrvanRTC
