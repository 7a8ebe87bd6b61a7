// How frames come to a stream that is drawn, and what the stream reports.
#ifndef MODULES_VIDEO_RENDER_VIDEO_RENDER_CALLBACK_H_
#define MODULES_VIDEO_RENDER_VIDEO_RENDER_CALLBACK_H_

#include <cstdint>

#include "common_video/i420_video_frame.h"

namespace OrvanRTC {

constexpr uint32_t kLocalRenderStream = 0;  // the preview; others have their user ids

class VideoRenderCallback {
 public:
  // May take the frame's planes; the caller keeps a frame of the same size.
  virtual int32_t RenderFrame(uint32_t stream_id, I420VideoFrame& frame) = 0;
  // True once after the drawing surface changed its size.
  virtual bool ViewSizeChanged(int32_t* width, int32_t* height) = 0;
  virtual ~VideoRenderCallback() = default;
};

// Called on the streams' threads with no lock held.
class VideoRenderObserver {
 public:
  virtual void OnFirstFrameRendered(uint32_t stream_id, int32_t width, int32_t height) = 0;
  virtual void OnFrameDelay(uint32_t stream_id, int32_t width, int32_t height,
                            int32_t delay_ms) = 0;
  virtual void OnViewSizeChanged(uint32_t uid, int32_t width, int32_t height) = 0;
  virtual void OnFrameRendered(uint32_t uid, int32_t width, int32_t height) = 0;
  virtual void OnIncomingFrame(uint32_t stream_id) = 0;
  virtual void OnWindowReleased(void*) {}  // by the host, on any thread

 protected:
  ~VideoRenderObserver() = default;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_RENDER_VIDEO_RENDER_CALLBACK_H_
