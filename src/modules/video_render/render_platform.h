// What draws into one window: the host's own renderers, or the system's.
#ifndef MODULES_VIDEO_RENDER_RENDER_PLATFORM_H_
#define MODULES_VIDEO_RENDER_RENDER_PLATFORM_H_

#include <cstdint>
#include <memory>

#include "modules/video_render/video_render.h"

namespace OrvanRTC {

// Any thread may call any operation. Results are 0 or negative unless stated.
class VideoRenderPlatform {
 public:
  virtual ~VideoRenderPlatform() = default;
  virtual int32_t Init() = 0;
  virtual int32_t ChangeUniqueId(int32_t id) = 0;
  virtual int32_t ChangeWindow(void* window) = 0;
  // Outlives the streams that are added later.
  virtual void SetObserver(VideoRenderObserver*) {}
  // Where the stream's pictures are drawn; null on failure. The stream's thread shares it.
  virtual std::shared_ptr<VideoRenderCallback> AddIncomingRenderStream(uint32_t stream_id,
                                                                       uint32_t z_order, float left,
                                                                       float top, float right,
                                                                       float bottom,
                                                                       int32_t render_mode) = 0;
  virtual int32_t DeleteIncomingRenderStream(uint32_t stream_id) = 0;
  virtual int32_t GetIncomingRenderStreamProperties(uint32_t stream_id, uint32_t& z_order,
                                                    float& left, float& top, float& right,
                                                    float& bottom) = 0;
  virtual int32_t StartRender() = 0;
  virtual int32_t StopRender() = 0;
  virtual VideoRenderType RenderType() = 0;
  virtual int32_t PreferredVideoType() = 0;
  virtual bool FullScreen() = 0;
  virtual int32_t GetGraphicsMemory(uint64_t& total, uint64_t& available) = 0;
  virtual int32_t GetScreenResolution(uint32_t& width, uint32_t& height) = 0;
  virtual uint32_t RenderFrameRate(uint32_t stream_id) = 0;
  virtual int32_t SetStreamCropping(uint32_t stream_id, float left, float top, float right,
                                    float bottom) = 0;
  virtual int32_t ConfigureRenderer(uint32_t stream_id, uint32_t z_order, float left, float top,
                                    float right, float bottom) = 0;
  virtual int32_t SetTransparentBackground(bool enable) = 0;
  virtual int32_t SetText(uint8_t text_id, const uint8_t* text, int32_t length, uint32_t text_color,
                          uint32_t background_color, float left, float top, float right,
                          float bottom) = 0;
  virtual int32_t SetBitmap(const void* bitmap, uint8_t picture_id, const void* color_key,
                            float left, float top, float right, float bottom) = 0;
  virtual int32_t SetRenderOverflowMode(uint32_t stream_id, int32_t mode) = 0;
  virtual int32_t SetViewOrientation(uint32_t stream_id, int32_t orientation) = 0;
  virtual int32_t SetRotateInfo(int32_t video_rotation, int32_t render_rotation) = 0;
  virtual int32_t SetCameraOrientation(int32_t orientation, int32_t device_index) = 0;
};

// Each answers null when it cannot be made.
std::unique_ptr<VideoRenderPlatform> CreateExternalRenderer(int32_t id, void* window,
                                                            bool full_screen);
std::unique_ptr<VideoRenderPlatform> CreateWindowsRenderer(int32_t id, void* window,
                                                           bool full_screen);

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_RENDER_RENDER_PLATFORM_H_
