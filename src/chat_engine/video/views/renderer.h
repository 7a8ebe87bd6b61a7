// One user's pictures on their way into one window.
#ifndef CHAT_ENGINE_VIDEO_VIEWS_RENDERER_H_
#define CHAT_ENGINE_VIDEO_VIEWS_RENDERER_H_

#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <utility>

#include "chat_engine/video/engine/frame_provider.h"
#include "modules/video_render/video_render.h"

namespace OrvanRTC {

// Owns the render module that draws into the window; two streams never share one. Callable from any
// thread. Results are the module's.
class ViERenderer : public ViEFrameObserver {
 public:
  // Null, with the reason traced, when the stream cannot be drawn.
  static std::shared_ptr<ViERenderer> Create(int32_t engine_id, VideoRenderObserver* observer,
                                             uint32_t render_id, void* window, bool mirrored,
                                             int32_t mode);
  ~ViERenderer() override;

  int32_t StartRender();
  int32_t StopRender();
  int32_t SetExpectedRenderDelay(int32_t delay_ms);
  int32_t GetExpectedRenderDelay();
  int32_t SetStartImage(const I420VideoFrame& frame);
  int32_t SetRotateInfo(int32_t stream_rotation, int32_t render_rotation);  // degrees
  int32_t SetCameraOrientation(int32_t orientation, int32_t device_index);
  int32_t GetLastRenderedFrame(I420VideoFrame* frame);
  int32_t SetRenderOverflowMode(int32_t mode);
  int32_t SetViewOrientation(int32_t orientation);

  void DeliverFrame(int32_t id, I420VideoFrame& frame, std::span<const uint32_t> csrcs) override;
  bool OnCapturedFrame(I420VideoFrame&) override { return true; }
  void OnFrameDelayChanged(int32_t, int32_t) override {}
  int32_t GetPreferedFrameSettings(int32_t*, int32_t*, int32_t*) override { return -1; }
  void OnProviderGone(int32_t) override {}

 private:
  using Module = std::unique_ptr<VideoRender, void (*)(VideoRender*)>;

  ViERenderer(uint32_t render_id, Module module, VideoRenderCallback* stream);

  const uint32_t render_id_;
  const Module module_;
  VideoRenderCallback* const stream_;  // the module's

  std::mutex lock_;                               // taken alone
  std::pair<int32_t, int32_t> rotation_{-1, -1};  // that the module was told last
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_VIEWS_RENDERER_H_
