// The render module: one stream for each id, and the renderer that draws them.
#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "modules/video_render/incoming_video_stream.h"
#include "modules/video_render/render_platform.h"
#include "modules/video_render/video_render.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

std::atomic<VideoRenderFactory*> render_factory{nullptr};

#define RENDER_MODULE "OrvanRTC::ModuleVideoRenderImpl::"

// Streams and the renderer are called with no lock held.
class ModuleVideoRenderImpl final : public VideoRender {
 public:
  ModuleVideoRenderImpl(int32_t id, void* window, bool full_screen, VideoRenderType type)
      : id_(id), window_(window) {
    if (type == kRenderExternal) renderer_ = CreateExternalRenderer(id, window, full_screen);
    if (type == kRenderWindows) renderer_ = CreateWindowsRenderer(id, window, full_screen);
    if (renderer_) renderer_->Init();
  }
  ~ModuleVideoRenderImpl() override {
    for (const auto& [stream_id, stream] : streams_) End(stream_id, stream);
  }

  int32_t ChangeId(int32_t id) override {
    id_ = id;
    return renderer_ ? renderer_->ChangeUniqueId(id) : 0;
  }
  int32_t TimeUntilNextProcess() override { return 50; }
  int32_t Process() override { return 0; }

  void SetRenderObserver(VideoRenderObserver* observer) override {
    observer_ = observer;
    if (renderer_) renderer_->SetObserver(observer);
  }
  int32_t SetRenderOverflowMode(uint32_t stream_id, int32_t mode) override {
    if (!HasRenderer("SetRenderOverflowMode")) return -2;
    if (!FindStream(stream_id, "SetRenderOverflowMode", "%s: stream does NOT exist")) return -3;
    return renderer_->SetRenderOverflowMode(stream_id, mode);
  }
  int32_t SetViewOrientation(uint32_t stream_id, int32_t orientation) override {
    if (!HasRenderer("SetViewOrientation")) return -2;
    if (!FindStream(stream_id, "SetViewOrientation", "%s: stream does NOT exist")) return -3;
    return renderer_->SetViewOrientation(stream_id, orientation);
  }
  int32_t SetRotateInfo(int32_t video_rotation, int32_t render_rotation) override {
    if (!HasRenderer("SetRotateInfo")) return -1;
    return renderer_->SetRotateInfo(video_rotation, render_rotation);
  }
  int32_t SetCameraOrientation(int32_t orientation, int32_t device_index) override {
    if (!HasRenderer("SetCameraOrientation")) return -1;
    return renderer_->SetCameraOrientation(orientation, device_index);
  }
  void* Window() override { return window_; }
  int32_t ChangeWindow(void* window) override {
    if (!HasRenderer("ChangeWindow")) return -1;
    window_ = window;
    return renderer_->ChangeWindow(window);
  }

  VideoRenderCallback* AddIncomingRenderStream(uint32_t stream_id, uint32_t z_order, float left,
                                               float top, float right, float bottom,
                                               int32_t render_mode) override {
    if (!HasRenderer("AddIncomingRenderStream")) return nullptr;
    {
      std::lock_guard<std::mutex> guard(lock_);
      if (!streams_.try_emplace(stream_id).second) {
        Error("AddIncomingRenderStream", "%s: stream already exists");
        return nullptr;
      }
    }
    auto channel = renderer_->AddIncomingRenderStream(stream_id, z_order, left, top, right, bottom,
                                                      render_mode);
    std::lock_guard<std::mutex> guard(lock_);
    if (!channel) {
      Error("AddIncomingRenderStream", "%s: Can't create incoming stream in renderer");
      streams_.erase(stream_id);
      return nullptr;
    }
    auto stream = std::make_shared<IncomingVideoStream>(id_, stream_id);
    stream->SetObserver(observer_);
    stream->SetRenderCallback(std::move(channel));
    streams_[stream_id] = stream;
    return stream.get();
  }
  int32_t DeleteIncomingRenderStream(uint32_t stream_id) override {
    if (!HasRenderer("DeleteIncomingRenderStream")) return -1;
    const Stream stream =
        FindStream(stream_id, "DeleteIncomingRenderStream", "%s: stream doesn't exist");
    if (!stream) return -1;
    {
      std::lock_guard<std::mutex> guard(lock_);
      if (streams_.erase(stream_id) == 0) return -1;  // another thread was faster
    }
    End(stream_id, stream);
    return 0;
  }
  int32_t AddExternalRenderCallback(uint32_t stream_id, VideoRenderCallback* callback) override {
    const Stream stream =
        FindStream(stream_id, "AddExternalRenderCallback", "%s: stream doesn't exist");
    return stream ? stream->SetExternalCallback(callback) : -1;
  }
  int32_t GetIncomingRenderStreamProperties(uint32_t stream_id, uint32_t& z_order, float& left,
                                            float& top, float& right, float& bottom) override {
    if (!HasRenderer("GetIncomingRenderStreamProperties")) return -1;
    return renderer_->GetIncomingRenderStreamProperties(stream_id, z_order, left, top, right,
                                                        bottom);
  }
  uint32_t GetIncomingFrameRate(uint32_t stream_id) override {
    const Stream stream = FindStream(stream_id, "GetIncomingFrameRate", "%s: stream doesn't exist");
    return stream ? stream->IncomingRate() : 0;
  }
  uint32_t GetNumIncomingRenderStreams() override {
    return static_cast<uint32_t>(AllStreams().size());
  }
  bool HasIncomingRenderStream(uint32_t stream_id) override {
    std::lock_guard<std::mutex> guard(lock_);
    return streams_.contains(stream_id);
  }
  int32_t GetLastRenderedFrame(uint32_t stream_id, I420VideoFrame& frame) override {
    if (!HasRenderer("GetLastRenderedFrame")) return -1;
    const Stream stream = FindStream(stream_id);
    return stream ? stream->GetLastRenderedFrame(frame) : 0;
  }
  int32_t StartRender(uint32_t stream_id) override {
    if (!HasRenderer("StartRender")) return -1;
    const Stream stream = FindStream(stream_id);
    return stream && stream->Start() != -1 && renderer_->StartRender() != -1 ? 0 : -1;
  }
  int32_t StopRender(uint32_t stream_id) override {
    if (!renderer_) {
      Tracer(kModuleVideoRender, id_)
          .Error("%s(%d): No renderer", RENDER_MODULE "StopRender",
                 static_cast<int32_t>(stream_id));
      return -1;
    }
    const Stream stream = FindStream(stream_id);
    return stream ? stream->Stop() : -1;
  }
  int32_t ResetRender() override {
    int32_t result = 0;
    for (const Stream& stream : AllStreams()) {
      if (stream->Reset() == -1) result = -1;
    }
    return result;
  }
  int32_t PreferredVideoType() override {
    return HasRenderer("PreferredVideoType") ? renderer_->PreferredVideoType() : 0;
  }
  bool IsFullScreen() override { return HasRenderer("IsFullScreen") && renderer_->FullScreen(); }
  int32_t GetScreenResolution(uint32_t& width, uint32_t& height) override {
    return HasRenderer("GetScreenResolution") ? renderer_->GetScreenResolution(width, height) : -1;
  }
  uint32_t RenderFrameRate(uint32_t stream_id) override {
    return HasRenderer("RenderFrameRate") ? renderer_->RenderFrameRate(stream_id) : 0;
  }
  int32_t SetStreamCropping(uint32_t stream_id, float left, float top, float right,
                            float bottom) override {
    if (!HasRenderer("SetStreamCropping")) return 0;
    return renderer_->SetStreamCropping(stream_id, left, top, right, bottom);
  }
  int32_t SetExpectedRenderDelay(uint32_t stream_id, int32_t delay_ms) override {
    if (!HasRenderer("SetExpectedRenderDelay")) return 0;
    const Stream stream = FindStream(stream_id);
    if (stream) return stream->SetExpectedRenderDelay(delay_ms);
    Tracer(kModuleVideoRender, id_)
        .Error("%s(%u, %d): stream doesn't exist", RENDER_MODULE "SetExpectedRenderDelay",
               stream_id, delay_ms);
    return -1;
  }
  int32_t GetExpectedRenderDelay(uint32_t stream_id) override {
    if (!HasRenderer("GetExpectedRenderDelay")) return 0;
    const Stream stream = FindStream(stream_id);
    if (stream) return stream->GetExpectedRenderDelay();
    Tracer(kModuleVideoRender, id_)
        .Error("%s(%u): stream doesn't exist", RENDER_MODULE "GetExpectedRenderDelay", stream_id);
    return -1;
  }
  int32_t ConfigureRenderer(uint32_t stream_id, uint32_t z_order, float left, float top,
                            float right, float bottom) override {
    if (!HasRenderer("ConfigureRenderer")) return 0;
    return renderer_->ConfigureRenderer(stream_id, z_order, left, top, right, bottom);
  }
  int32_t SetTransparentBackground(bool enable) override {
    return HasRenderer("SetTransparentBackground") ? renderer_->SetTransparentBackground(enable)
                                                   : 0;
  }
  int32_t SetBitmap(const void* bitmap, uint8_t picture_id, const void* color_key, float left,
                    float top, float right, float bottom) override {
    if (!HasRenderer("SetBitmap")) return -1;
    return renderer_->SetBitmap(bitmap, picture_id, color_key, left, top, right, bottom);
  }
  int32_t SetText(uint8_t text_id, const uint8_t* text, int32_t length, uint32_t text_color,
                  uint32_t background_color, float left, float top, float right,
                  float bottom) override {
    if (!HasRenderer("SetText")) return -1;
    return renderer_->SetText(text_id, text, length, text_color, background_color, left, top, right,
                              bottom);
  }
  int32_t SetStartImage(uint32_t stream_id, const I420VideoFrame& frame) override {
    const Stream stream = StreamToDraw(stream_id, "SetStartImage");
    return stream ? stream->SetStartImage(frame) : -1;
  }
  int32_t SetTimeoutImage(uint32_t stream_id, const I420VideoFrame& frame,
                          uint32_t timeout_ms) override {
    const Stream stream = StreamToDraw(stream_id, "SetTimeoutImage");
    return stream ? stream->SetTimeoutImage(frame, timeout_ms) : -1;
  }
  int32_t MirrorRenderStream(uint32_t stream_id, bool enable, bool mirror_x_axis,
                             bool mirror_y_axis) override {
    const Stream stream = StreamToDraw(stream_id, "MirrorRenderStream");
    return stream ? stream->EnableMirroring(enable, mirror_x_axis, mirror_y_axis) : -1;
  }

 private:
  using Stream = std::shared_ptr<IncomingVideoStream>;

  void Error(const char* operation, const char* format) const {
    const std::string name = std::string(RENDER_MODULE) + operation;
    Trace::Add(kTraceError, kModuleVideoRender, id_, format, name.c_str());
  }
  bool HasRenderer(const char* operation) const {
    if (!renderer_) Error(operation, "%s: No renderer");
    return renderer_ != nullptr;
  }
  // Null for a stream that is not there or still being made.
  Stream FindStream(uint32_t stream_id, const char* operation = nullptr,
                    const char* error = nullptr) const {
    std::lock_guard<std::mutex> guard(lock_);
    const auto found = streams_.find(stream_id);
    if (found != streams_.end() && found->second) return found->second;
    if (error) Error(operation, error);
    return nullptr;
  }
  Stream StreamToDraw(uint32_t stream_id, const char* operation) const {
    return HasRenderer(operation) ? FindStream(stream_id, operation, "%s: stream doesn't exist")
                                  : nullptr;
  }
  std::vector<Stream> AllStreams() const {
    std::vector<Stream> streams;
    std::lock_guard<std::mutex> guard(lock_);
    for (const auto& [id, stream] : streams_) {
      if (stream) streams.push_back(stream);
    }
    return streams;
  }
  // Its thread has ended before the renderer forgets it, unless somebody holds it up.
  void End(uint32_t stream_id, const Stream& stream) {
    if (stream) {
      stream->Stop();
      stream->SetRenderCallback(nullptr);
    }
    renderer_->DeleteIncomingRenderStream(stream_id);
  }

  std::atomic<int32_t> id_;
  std::atomic<void*> window_;
  std::atomic<VideoRenderObserver*> observer_{nullptr};
  std::unique_ptr<VideoRenderPlatform> renderer_;
  mutable std::mutex lock_;  // taken alone
  std::map<uint32_t, Stream> streams_;
};

}  // namespace

void SetVideoRenderFactory(VideoRenderFactory* factory) { render_factory = factory; }
VideoRenderFactory* GetVideoRenderFactory() { return render_factory; }

VideoRender* VideoRender::CreateVideoRender(int32_t id, void* window, bool full_screen,
                                            VideoRenderType type) {
  if (GetVideoRenderFactory()) type = kRenderExternal;
  if (type == kRenderDefault) type = kRenderWindows;
  return new ModuleVideoRenderImpl(id, window, full_screen, type);
}

void VideoRender::DestroyVideoRender(VideoRender* module) { delete module; }

}  // namespace OrvanRTC
