// The system's renderer as the render module sees it.
#include "modules/video_render/render_platform.h"
#include "modules/video_render/win/direct3d9_renderer.h"

namespace OrvanRTC {
namespace {

// Passes the module's calls on to one Direct3D renderer and converts their types. Rotation and
// overflow mode belong to the whole window there, so the stream ids that come with them are
// ignored.
class VideoRenderWindows final : public VideoRenderPlatform {
 public:
  VideoRenderWindows(void* window, bool full_screen)
      : renderer_(std::make_shared<VideoRenderDirect3D9>(static_cast<HWND>(window), full_screen)) {}
  // Letting go of the pointer wouldn't be enough: the thread holds its own share of the renderer
  // and would go on drawing.
  ~VideoRenderWindows() override { renderer_->Stop(); }

  int32_t Init() override { return renderer_->Init(); }
  int32_t ChangeUniqueId(int32_t) override { return 0; }
  // A refusal that the caller can see, unlike those that return the 0 of NotSupported.
  int32_t ChangeWindow(void*) override {
    NotSupported();
    return -1;
  }
  std::shared_ptr<VideoRenderCallback> AddIncomingRenderStream(uint32_t stream_id, uint32_t z_order,
                                                               float left, float top, float right,
                                                               float bottom,
                                                               int32_t render_mode) override {
    // The mode holds for all streams of the window, so the stream added last decides it for the
    // others too.
    renderer_->SetOverflowMode(render_mode);
    return renderer_->AddChannel(stream_id, static_cast<int32_t>(z_order),
                                 {left, top, right, bottom});
  }
  int32_t DeleteIncomingRenderStream(uint32_t stream_id) override {
    return renderer_->RemoveChannel(stream_id);
  }
  int32_t GetIncomingRenderStreamProperties(uint32_t stream_id, uint32_t& z_order, float& left,
                                            float& top, float& right, float& bottom) override {
    int32_t order = 0;
    // For an unknown stream nothing is filled in, so the caller gets zeros for the order and all
    // edges along with -1.
    PictureEdges edges = {0, 0, 0, 0};
    const int32_t result = renderer_->GetChannelSettings(stream_id, &order, &edges);
    // Undoes the cast made when the stream was added, so the caller gets back the number it gave.
    z_order = static_cast<uint32_t>(order);
    left = edges.left;
    top = edges.top;
    right = edges.right;
    bottom = edges.bottom;
    return result;
  }
  int32_t StartRender() override { return NotSupported(); }
  int32_t StopRender() override { return NotSupported(); }
  VideoRenderType RenderType() override { return kRenderWindows; }
  int32_t PreferredVideoType() override { return 0; }
  bool FullScreen() override { return renderer_->IsFullScreen(); }
  // The -1 tells the caller that the zeros aren't real amounts.
  int32_t GetGraphicsMemory(uint64_t& total, uint64_t& available) override {
    total = available = 0;
    return -1;
  }
  // Reports success with a size of 0 x 0, so a caller can't tell from the result that there is no
  // resolution here.
  int32_t GetScreenResolution(uint32_t& width, uint32_t& height) override {
    width = height = 0;
    return 0;
  }
  uint32_t RenderFrameRate(uint32_t) override { return 0; }
  int32_t SetStreamCropping(uint32_t, float, float, float, float) override {
    return NotSupported();
  }
  int32_t ConfigureRenderer(uint32_t stream_id, uint32_t z_order, float left, float top,
                            float right, float bottom) override {
    return renderer_->ConfigureRenderer(stream_id, static_cast<int32_t>(z_order),
                                        {left, top, right, bottom});
  }
  int32_t SetTransparentBackground(bool) override { return NotSupported(); }
  int32_t SetText(uint8_t, const uint8_t*, int32_t, uint32_t, uint32_t, float, float, float,
                  float) override {
    return NotSupported();
  }
  int32_t SetBitmap(const void* bitmap, uint8_t, const void* color_key, float left, float top,
                    float right, float bottom) override {
    // The handle type isn't const, hence the cast; the renderer only reads the bitmap and keeps
    // its own copy of the pixels. A null bitmap removes the present one.
    return renderer_->SetBitmap(static_cast<HBITMAP>(const_cast<void*>(bitmap)),
                                static_cast<const uint32_t*>(color_key),
                                {left, top, right, bottom});
  }
  int32_t SetRenderOverflowMode(uint32_t, int32_t mode) override {
    renderer_->SetOverflowMode(mode);
    return 0;
  }
  int32_t SetViewOrientation(uint32_t, int32_t) override { return 0; }
  int32_t SetRotateInfo(int32_t video_rotation, int32_t) override {
    renderer_->SetRotation(video_rotation);
    return 0;
  }
  int32_t SetCameraOrientation(int32_t, int32_t) override { return 0; }

 private:
  // Leaves an error in the trace but returns 0, so a caller that checks results carries on. It is
  // static and makes its own Tracer, as it needs nothing of the object.
  static int32_t NotSupported() {
    Tracer(kModuleVideoEngine).Error("Not supported.");
    return 0;
  }

  // Shared because the renderer hands a share of itself to its thread, which may outlive this
  // object if Stop's wait runs out.
  const std::shared_ptr<VideoRenderDirect3D9> renderer_;
};

}  // namespace

// Makes neither a thread nor a device yet; both come with Init. The first number isn't used.
std::unique_ptr<VideoRenderPlatform> CreateWindowsRenderer(int32_t, void* window,
                                                           bool full_screen) {
  return std::make_unique<VideoRenderWindows>(window, full_screen);
}

}  // namespace OrvanRTC
