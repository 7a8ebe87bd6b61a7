// Renderers of the host's own. With a factory registered (registerVideoRenderFactory) the engine
// draws nothing itself: every stream gets a renderer from the factory.
#ifndef CHAT_ENGINE_VIDEO_RENDERER_H_
#define CHAT_ENGINE_VIDEO_RENDERER_H_

#include <cstddef>
#include <cstdint>

namespace OrvanRTC {

// Through which the host tells of its window, on any thread.
class ExternalVideoRendererCallback {
 public:
  virtual void onViewSizeChanged(int32_t width, int32_t height) = 0;
  virtual void onWindowReleased() = 0;  // no further stream is drawn there

 protected:
  ~ExternalVideoRendererCallback() = default;
};

// One I420 picture. Planes: 0 Y, 1 U, 2 V.
class ExternalVideoFrame {
 public:
  virtual void release() = 0;  // only for frames that copyFrame made
  virtual uint8_t* buffer(int32_t plane) = 0;
  // Into a frame that an earlier call made, or into a new one when *destination is null.
  virtual int32_t copyFrame(ExternalVideoFrame** destination) = 0;
  // Types: 3 RGB24 (bytes B, G, R), 5 ARGB (B, G, R, A), 7 RGB565, 9 YUY2. A stride of 0 stands for
  // packed rows.
  virtual int32_t convert(int32_t video_type, int32_t stride, uint8_t* destination) = 0;
  virtual int32_t allocatedSize(int32_t plane) = 0;
  virtual int32_t stride(int32_t plane) = 0;
  virtual int32_t width() = 0;
  virtual int32_t height() = 0;
  virtual uint32_t timestamp() = 0;
  virtual int64_t renderTime() = 0;  // ms
  virtual bool isZeroSize() = 0;

 protected:
  ~ExternalVideoFrame() = default;
};

// Draws one stream. Its thread calls renderFrame, one picture after the other; the frame is valid
// during the call. release is the last call, once.
class ExternalVideoRenderer {
 public:
  virtual void release() = 0;
  virtual int32_t initialize() = 0;  // anything but 0: the stream is not drawn
  // rotation: clockwise, a multiple of 90 degrees from -270 to 270: the picture's own less that of
  // "che.video.render.rotate". Answers 0.
  virtual int32_t renderFrame(ExternalVideoFrame* frame, int32_t rotation, bool mirror) = 0;

 protected:
  ~ExternalVideoRenderer() = default;
};

// Edges are fractions of the window. Where left is more than right, renderFrame says the same with
// `mirror`: mirror once.
struct VideoRendererParameters {
  ExternalVideoRendererCallback* callback;  // valid as long as the renderer
  void* window;  // as it was bound, and the sign of whose picture it is; any pointer
  int32_t render_mode;
  uint32_t z_order;
  float left;
  float top;
  float right;
  float bottom;
};
static_assert(sizeof(VideoRendererParameters) == 40);
static_assert(offsetof(VideoRendererParameters, window) == 8);
static_assert(offsetof(VideoRendererParameters, render_mode) == 16);
static_assert(offsetof(VideoRendererParameters, left) == 24);

class VideoRenderFactory {
 public:
  virtual ExternalVideoRenderer* createRenderer(VideoRendererParameters* parameters) = 0;

 protected:
  ~VideoRenderFactory() = default;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_RENDERER_H_
