// The pictures of one stream that wait to be drawn, paced by their timestamps.
#ifndef MODULES_VIDEO_RENDER_VIDEO_RENDER_FRAMES_H_
#define MODULES_VIDEO_RENDER_VIDEO_RENDER_FRAMES_H_

#include <cstdint>
#include <memory>
#include <vector>

#include "common_video/i420_video_frame.h"

namespace OrvanRTC {

// Under its owner's lock.
class VideoRenderFrames {
 public:
  explicit VideoRenderFrames(uint32_t stream_id) : stream_id_(stream_id) {}

  // Takes the planes and leaves a frame of the same size. The number of frames that wait, or -1
  // when it was refused.
  int32_t AddFrame(I420VideoFrame& frame);
  // The newest frame that is due; null when there is none, and then *retry_ms tells when to ask
  // again if no frame comes before.
  std::unique_ptr<I420VideoFrame> FrameToRender(int32_t* retry_ms);
  void ReturnFrame(std::unique_ptr<I420VideoFrame> frame);
  void ReleaseAllFrames();
  bool IsEmpty() const { return incoming_.empty(); }

  int32_t SetRenderDelay(int32_t delay_ms);  // 0, or -1 for a negative one
  uint32_t RenderDelay() const { return delay_ticks_ / 90; }

 private:
  int32_t ReleaseWaitMs(const I420VideoFrame& frame, bool has_candidate, int64_t now_ms) const;

  const uint32_t stream_id_;
  std::vector<std::unique_ptr<I420VideoFrame>> incoming_;  // in the order of arrival
  std::vector<std::unique_ptr<I420VideoFrame>> free_;
  int64_t last_release_ms_ = 0;
  uint32_t last_timestamp_ = 0;  // of the frame released last; 0: none
  uint32_t delay_ticks_ = 0;
  int64_t base_ms_ = 0;  // when a frame was taken last, and its timestamp
  uint32_t base_timestamp_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_RENDER_VIDEO_RENDER_FRAMES_H_
