// The render module: draws the streams that are bound to one window.
#ifndef MODULES_VIDEO_RENDER_VIDEO_RENDER_H_
#define MODULES_VIDEO_RENDER_VIDEO_RENDER_H_

#include <chat_engine/video_engine.h>

#include <cstdint>

#include "common_video/i420_video_frame.h"
#include "modules/video_render/video_render_callback.h"
#include "system_wrappers/module.h"

namespace OrvanRTC {

enum VideoRenderType : int32_t {
  kRenderExternal = 0,
  kRenderWindows = 1,
  kRenderDefault = 7,  // external when the host has registered a factory, else Windows
};

// The host's factory of renderers, one for the process; set before video starts.
void SetVideoRenderFactory(VideoRenderFactory* factory);
VideoRenderFactory* GetVideoRenderFactory();
// Waits up to 2 s until no renderer of the host's draws, also on threads whose streams have ended.
bool AwaitHostRenderers();

// Edges are fractions of the window; left beyond right asks for a mirrored picture. Results are 0
// or negative unless stated.
class VideoRender : public Module {
 public:
  static VideoRender* CreateVideoRender(int32_t id, void* window, bool full_screen,
                                        VideoRenderType type);  // null: not possible here
  static void DestroyVideoRender(VideoRender* module);          // null is allowed

  virtual void SetRenderObserver(VideoRenderObserver* observer) = 0;  // for streams added later
  virtual int32_t SetRenderOverflowMode(uint32_t stream_id, int32_t mode) = 0;
  virtual int32_t SetViewOrientation(uint32_t stream_id, int32_t orientation) = 0;
  virtual int32_t SetRotateInfo(int32_t video_rotation, int32_t render_rotation) = 0;
  virtual int32_t SetCameraOrientation(int32_t orientation, int32_t device_index) = 0;
  virtual void* Window() = 0;
  virtual int32_t ChangeWindow(void* window) = 0;
  // Where the stream's frames go in; null on failure. The module owns it.
  virtual VideoRenderCallback* AddIncomingRenderStream(uint32_t stream_id, uint32_t z_order,
                                                       float left, float top, float right,
                                                       float bottom, int32_t render_mode) = 0;
  virtual int32_t DeleteIncomingRenderStream(uint32_t stream_id) = 0;
  virtual int32_t AddExternalRenderCallback(uint32_t stream_id, VideoRenderCallback* callback) = 0;
  virtual int32_t GetIncomingRenderStreamProperties(uint32_t stream_id, uint32_t& z_order,
                                                    float& left, float& top, float& right,
                                                    float& bottom) = 0;
  virtual uint32_t GetIncomingFrameRate(uint32_t stream_id) = 0;
  virtual uint32_t GetNumIncomingRenderStreams() = 0;
  virtual bool HasIncomingRenderStream(uint32_t stream_id) = 0;
  virtual int32_t ReservedOperation18() { return -1; }
  virtual int32_t GetLastRenderedFrame(uint32_t stream_id, I420VideoFrame& frame) = 0;
  virtual int32_t StartRender(uint32_t stream_id) = 0;
  virtual int32_t StopRender(uint32_t stream_id) = 0;
  virtual int32_t ResetRender() = 0;
  virtual int32_t PreferredVideoType() = 0;
  virtual bool IsFullScreen() = 0;
  virtual int32_t GetScreenResolution(uint32_t& width, uint32_t& height) = 0;
  virtual uint32_t RenderFrameRate(uint32_t stream_id) = 0;
  virtual int32_t SetStreamCropping(uint32_t stream_id, float left, float top, float right,
                                    float bottom) = 0;
  virtual int32_t SetExpectedRenderDelay(uint32_t stream_id, int32_t delay_ms) = 0;
  virtual int32_t GetExpectedRenderDelay(uint32_t stream_id) = 0;
  virtual int32_t ConfigureRenderer(uint32_t stream_id, uint32_t z_order, float left, float top,
                                    float right, float bottom) = 0;
  virtual int32_t SetTransparentBackground(bool enable) = 0;
  virtual int32_t ReservedOperation32() { return -1; }
  virtual int32_t SetBitmap(const void* bitmap, uint8_t picture_id, const void* color_key,
                            float left, float top, float right, float bottom) = 0;
  virtual int32_t SetText(uint8_t text_id, const uint8_t* text, int32_t length, uint32_t text_color,
                          uint32_t background_color, float left, float top, float right,
                          float bottom) = 0;
  virtual int32_t SetStartImage(uint32_t stream_id, const I420VideoFrame& frame) = 0;
  virtual int32_t SetTimeoutImage(uint32_t stream_id, const I420VideoFrame& frame,
                                  uint32_t timeout_ms) = 0;
  virtual int32_t MirrorRenderStream(uint32_t stream_id, bool enable, bool mirror_x_axis,
                                     bool mirror_y_axis) = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_RENDER_VIDEO_RENDER_H_
