// Draws through the host's own renderers.
#include <chat_engine/video_renderer.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <utility>

#include "common_video/pixel_formats.h"
#include "modules/video_render/render_platform.h"
#include "modules/video_render/video_render.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr auto kLongestDrawing = std::chrono::seconds(2);

// The host's renderers at work: one for each stream id. A host may start a stream anew from within
// its renderer; the new one waits for that call, or each picture would bring forth more threads.
class HostDrawing {
 public:
  static HostDrawing& Instance() {
    static auto* const drawing = new HostDrawing;  // a thread may outlive the engine
    return *drawing;
  }

  // 0 while another renderer draws the stream, unless that one hangs.
  uint32_t Enter(uint32_t stream_id) {
    std::lock_guard<std::mutex> guard(lock_);
    const auto now = std::chrono::steady_clock::now();
    const auto [call, added] = calls_.try_emplace(stream_id);
    if (!added && now - call->second.start < kLongestDrawing) return 0;
    if (++last_ticket_ == 0) ++last_ticket_;
    call->second = {last_ticket_, now};
    return last_ticket_;
  }
  void Leave(uint32_t stream_id, uint32_t ticket) {
    std::lock_guard<std::mutex> guard(lock_);
    const auto call = calls_.find(stream_id);
    if (call == calls_.end() || call->second.ticket != ticket) return;
    calls_.erase(call);
    changed_.notify_all();
  }
  bool AwaitEnd() {
    std::unique_lock<std::mutex> guard(lock_);
    return changed_.wait_for(guard, kLongestDrawing, [this] { return calls_.empty(); });
  }

 private:
  struct Call {
    uint32_t ticket;
    std::chrono::steady_clock::time_point start;
  };

  std::mutex lock_;  // taken alone
  std::condition_variable changed_;
  std::map<uint32_t, Call> calls_;
  uint32_t last_ticket_ = 0;
};

// The window, which the host may take away while a stream's thread outlives its module.
using SharedWindow = std::shared_ptr<std::atomic<void*>>;

// A picture as the host sees it.
class HostFrame final : public ExternalVideoFrame {
 public:
  explicit HostFrame(I420VideoFrame* frame) : frame_(frame) {}

  void release() override {
    if (copy_) delete this;
  }
  uint8_t* buffer(int32_t plane) override { return frame_->Buffer(PlaneType(plane)); }
  int32_t copyFrame(ExternalVideoFrame** destination) override {
    if (!destination) return -1;
    if (!*destination) {
      auto copy = std::make_unique<I420VideoFrame>();
      auto* const made = new HostFrame(copy.get());
      made->copy_ = std::move(copy);
      *destination = made;
    }
    return static_cast<HostFrame*>(*destination)->frame_->CopyFrom(*frame_);
  }
  int32_t convert(int32_t video_type, int32_t stride, uint8_t* destination) override {
    if (!destination) return -1;
    return ConvertFromI420Frame(*frame_, VideoType(video_type), stride, destination);
  }
  int32_t allocatedSize(int32_t plane) override { return frame_->AllocatedSize(PlaneType(plane)); }
  int32_t stride(int32_t plane) override { return frame_->Stride(PlaneType(plane)); }
  int32_t width() override { return frame_->Width(); }
  int32_t height() override { return frame_->Height(); }
  uint32_t timestamp() override { return frame_->Timestamp(); }
  int64_t renderTime() override { return frame_->RenderTimeMs(); }
  bool isZeroSize() override { return frame_->IsZeroSize(); }

 private:
  I420VideoFrame* const frame_;
  std::unique_ptr<I420VideoFrame> copy_;  // what frame_ points to, if it is the host's
};

// One stream's way to its host renderer, which is released with the last share of this.
class VideoRenderCallbackHelper final : public VideoRenderCallback,
                                        public ExternalVideoRendererCallback {
 public:
  VideoRenderCallbackHelper(SharedWindow window, VideoRenderObserver* observer, bool mirror)
      : window_(std::move(window)), observer_(observer), mirror_(mirror) {}
  ~VideoRenderCallbackHelper() override {
    if (renderer_) renderer_->release();
  }

  // Before any picture comes. False: the host has no renderer for it.
  bool CreateRenderer(VideoRenderFactory* factory, VideoRendererParameters parameters) {
    parameters.callback = this;
    renderer_ = factory->createRenderer(&parameters);
    return renderer_ != nullptr;
  }
  bool InitializeRenderer() { return renderer_->initialize() == 0; }

  void SetRotation(int32_t degrees) { rotation_ = degrees; }

  int32_t RenderFrame(uint32_t stream_id, I420VideoFrame& frame) override {
    HostDrawing& drawing = HostDrawing::Instance();
    const uint32_t ticket = drawing.Enter(stream_id);
    if (ticket == 0) return -1;
    HostFrame host_frame(&frame);
    const int32_t result = renderer_->renderFrame(&host_frame, rotation_, mirror_);
    drawing.Leave(stream_id, ticket);
    return result;
  }
  bool ViewSizeChanged(int32_t* width, int32_t* height) override {
    if (!view_changed_.exchange(false)) return false;
    const ViewSize size = view_;
    *width = size.width;
    *height = size.height;
    return true;
  }

  void onViewSizeChanged(int32_t width, int32_t height) override {
    const ViewSize size = {width, height};
    const ViewSize before = view_.exchange(size);
    if (before.width != width || before.height != height) view_changed_ = true;
  }
  void onWindowReleased() override {
    void* const window = window_->exchange(nullptr);
    if (window && observer_) observer_->OnWindowReleased(window);
  }

 private:
  struct ViewSize {
    int32_t width;
    int32_t height;
  };

  const SharedWindow window_;
  VideoRenderObserver* const observer_;  // or null
  const bool mirror_;
  ExternalVideoRenderer* renderer_ = nullptr;
  std::atomic<int32_t> rotation_{0};
  std::atomic<ViewSize> view_{ViewSize{640, 480}};
  std::atomic<bool> view_changed_{true};
};

// The host is called with no lock held.
class VideoRenderExternal final : public VideoRenderPlatform {
 public:
  VideoRenderExternal(int32_t id, void* window, bool full_screen)
      : id_(id), full_screen_(full_screen), window_(std::make_shared<std::atomic<void*>>(window)) {}

  int32_t Init() override {
    if (GetVideoRenderFactory()) return 0;
    Trace().Error("External video renderer creator is not specified");
    return -1;
  }
  int32_t ChangeUniqueId(int32_t id) override {
    id_ = id;
    return 0;
  }
  int32_t ChangeWindow(void* window) override {
    *window_ = window;
    return 0;
  }
  void SetObserver(VideoRenderObserver* observer) override { observer_ = observer; }

  std::shared_ptr<VideoRenderCallback> AddIncomingRenderStream(uint32_t stream_id, uint32_t z_order,
                                                               float left, float top, float right,
                                                               float bottom,
                                                               int32_t render_mode) override {
    VideoRenderFactory* const factory = GetVideoRenderFactory();
    if (!factory) {
      Trace().Error("External video renderer factory is not specified");
      return nullptr;
    }
    void* const window = *window_;
    if (!window) {
      Trace().Error("window of External video renderer is not specified");
      return nullptr;
    }
    const auto channel =
        std::make_shared<VideoRenderCallbackHelper>(window_, observer_, left > right);
    {
      std::lock_guard<std::mutex> guard(lock_);
      const auto [entry, added] = channels_.try_emplace(stream_id, channel);
      if (!added) {
        Tracer(kModuleVideoRender)
            .DebugInfo("Render Channel already exists for streamId: %d",
                       static_cast<int32_t>(stream_id));
        return entry->second;
      }
    }
    const VideoRendererParameters parameters = {nullptr, window, render_mode, z_order,
                                                left,    top,    right,       bottom};
    const char* failure = nullptr;
    if (!channel->CreateRenderer(factory, parameters)) {
      failure = "Render channel creation failed for stream id: %d";
    } else if (!channel->InitializeRenderer()) {
      failure = "Render channel initialization failed for stream id: %d";
    }
    if (!failure) return channel;
    OrvanRTC::Trace::Add(kTraceError, kModuleVideoRender, id_, failure,
                         static_cast<int32_t>(stream_id));
    DeleteIncomingRenderStream(stream_id);
    return nullptr;
  }

  int32_t DeleteIncomingRenderStream(uint32_t stream_id) override {
    std::shared_ptr<VideoRenderCallbackHelper> channel;  // ends after the lock is released
    std::lock_guard<std::mutex> guard(lock_);
    const auto found = channels_.find(stream_id);
    if (found == channels_.end()) return -1;
    channel = std::move(found->second);
    channels_.erase(found);
    return 0;
  }

  int32_t GetIncomingRenderStreamProperties(uint32_t stream_id, uint32_t&, float&, float&, float&,
                                            float&) override {
    Tracer(kModuleVideoRender)
        .Error("No VideoRenderCallbackHelper object exists for stream id: %d",
               static_cast<int32_t>(stream_id));
    return -1;
  }
  int32_t StartRender() override { return 0; }
  int32_t StopRender() override { return 0; }
  VideoRenderType RenderType() override { return kRenderExternal; }
  int32_t PreferredVideoType() override { return 0; }
  bool FullScreen() override { return full_screen_; }
  int32_t GetGraphicsMemory(uint64_t& total, uint64_t& available) override {
    total = available = 0;
    return -1;
  }
  int32_t GetScreenResolution(uint32_t&, uint32_t&) override { return -1; }
  uint32_t RenderFrameRate(uint32_t) override { return static_cast<uint32_t>(-1); }
  int32_t SetStreamCropping(uint32_t, float, float, float, float) override { return -1; }
  int32_t ConfigureRenderer(uint32_t, uint32_t, float, float, float, float) override { return -1; }
  int32_t SetTransparentBackground(bool) override { return -1; }
  int32_t SetText(uint8_t, const uint8_t*, int32_t, uint32_t, uint32_t, float, float, float,
                  float) override {
    return -1;
  }
  int32_t SetBitmap(const void*, uint8_t, const void*, float, float, float, float) override {
    return -1;
  }
  int32_t SetRenderOverflowMode(uint32_t, int32_t) override { return 0; }
  int32_t SetViewOrientation(uint32_t, int32_t) override { return 0; }
  int32_t SetRotateInfo(int32_t video_rotation, int32_t render_rotation) override {
    std::lock_guard<std::mutex> guard(lock_);
    if (channels_.empty()) return -1;
    channels_.begin()->second->SetRotation(video_rotation - render_rotation);
    return 0;
  }
  int32_t SetCameraOrientation(int32_t, int32_t) override { return 0; }

 private:
  Tracer Trace() const { return Tracer(kModuleVideoRender, id_); }

  std::atomic<int32_t> id_;
  const bool full_screen_;
  const SharedWindow window_;
  std::atomic<VideoRenderObserver*> observer_{nullptr};
  std::mutex lock_;  // taken alone
  std::map<uint32_t, std::shared_ptr<VideoRenderCallbackHelper>> channels_;
};

}  // namespace

bool AwaitHostRenderers() { return HostDrawing::Instance().AwaitEnd(); }

std::unique_ptr<VideoRenderPlatform> CreateExternalRenderer(int32_t id, void* window,
                                                            bool full_screen) {
  return std::make_unique<VideoRenderExternal>(id, window, full_screen);
}

}  // namespace OrvanRTC
