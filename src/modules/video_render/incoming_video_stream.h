// One stream that is drawn: takes pictures from a decoder or a camera and hands them on in time, on
// a thread of its own.
#ifndef MODULES_VIDEO_RENDER_INCOMING_VIDEO_STREAM_H_
#define MODULES_VIDEO_RENDER_INCOMING_VIDEO_STREAM_H_

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>

#include "common/host_object.h"
#include "modules/video_render/video_render_callback.h"
#include "modules/video_render/video_render_frames.h"
#include "system_wrappers/thread_wrapper.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// Made with make_shared: the thread shares the stream, and with it the channel that it draws into.
// No lock is held while a channel, a callback or the observer is called. Results are 0 or -1 unless
// stated.
class IncomingVideoStream final : public VideoRenderCallback,
                                  public std::enable_shared_from_this<IncomingVideoStream> {
 public:
  IncomingVideoStream(int32_t module_id, uint32_t stream_id);
  ~IncomingVideoStream() override;

  int32_t RenderFrame(uint32_t stream_id, I420VideoFrame& frame) override;
  bool ViewSizeChanged(int32_t*, int32_t*) override { return false; }

  void SetRenderCallback(std::shared_ptr<VideoRenderCallback> channel);
  // Both wait for a call on another thread. The external callback takes the channel's place.
  int32_t SetExternalCallback(VideoRenderCallback* callback);
  void SetObserver(VideoRenderObserver* observer) { observer_.Set(observer); }

  int32_t Start();
  // Waits up to 2000 ms for the thread, but not on the thread of this or another stream.
  int32_t Stop();
  int32_t Reset();

  int32_t SetStartImage(const I420VideoFrame& frame);
  int32_t SetTimeoutImage(const I420VideoFrame& frame, uint32_t timeout_ms);
  int32_t EnableMirroring(bool enable, bool mirror_x_axis, bool mirror_y_axis);
  int32_t SetExpectedRenderDelay(int32_t delay_ms);
  int32_t GetExpectedRenderDelay() const;
  int32_t GetLastRenderedFrame(I420VideoFrame& frame) const;
  uint32_t IncomingRate() const;

 private:
  bool IncomingVideoStreamProcess();
  // The image to show while no picture comes; null when there is none for now.
  const I420VideoFrame* Substitute(int64_t now_ms) const;
  int64_t Deliver(I420VideoFrame& frame, VideoRenderCallback* channel);  // the time it counts for
  void CalcFrameDelay(int64_t queue_time_ms);
  void Mirror(I420VideoFrame* frame);  // under the lock

  const Tracer trace_;
  const uint32_t stream_id_;
  HostObject<VideoRenderCallback> external_callback_;
  HostObject<VideoRenderObserver> observer_;

  // Of the stream's thread.
  I420VideoFrame substitute_;
  int32_t last_delay_ms_ = 0;
  bool first_frame_reported_ = false;
  bool skips_delay_report_ = true;

  std::mutex start_lock_;  // one start or stop at a time
  std::unique_ptr<ThreadWrapper> thread_;

  mutable std::mutex lock_;  // guards all that follows; taken alone
  std::condition_variable changed_;
  bool running_ = false;
  std::shared_ptr<VideoRenderCallback> channel_;
  VideoRenderFrames frames_;
  I420VideoFrame last_frame_;
  I420VideoFrame start_image_;
  I420VideoFrame timeout_image_;
  uint32_t timeout_ms_ = 0;
  int64_t next_substitute_ms_ = 0;
  bool mirrors_ = false;
  bool mirrors_x_axis_ = false;
  bool mirrors_y_axis_ = false;
  I420VideoFrame mirrored_;
  uint32_t incoming_rate_ = 0;  // a second
  int64_t rate_window_ms_ = 0;
  uint32_t frames_in_window_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_RENDER_INCOMING_VIDEO_STREAM_H_
