// One way from packets to frames: the jitter buffer, and when its frames go to the decoder.
#ifndef MODULES_VIDEO_CODING_MAIN_RECEIVING_RECEIVER_H_
#define MODULES_VIDEO_CODING_MAIN_RECEIVING_RECEIVER_H_

#include <cstdint>
#include <mutex>
#include <optional>

#include "modules/video_coding/main/jitter_buffer/jitter_buffer.h"
#include "modules/video_coding/main/timing/timing.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// Of the two receivers, the dual one sleeps until the primary one decodes a damaged frame. Then it
// waits for retransmissions, so that a second decoder gets the stream without damage.
enum VCMReceiverState {
  kReceiving,
  kPassive,
  kWaitForPrimaryDecode,  // the second decoder has caught up
};

class VCMReceiver {
 public:
  VCMReceiver(VCMTiming* timing, const Clock* clock, int32_t vcm_id, int32_t receiver_id,
              bool master);

  void Initialize();  // empties the jitter buffer

  int32_t InsertPacket(const VCMPacket& packet);  // kVcmOk, kVcmFlushIndicator or an error

  // Null when none is due in time. With render_timing the decoder keeps frames until they are to be
  // shown, so one that follows the last one directly is due at once. What has overtaken others
  // waits for them until it must be decoded itself. `dual` gets the place of a frame with errors.
  VCMFrameBuffer* FrameForDecoding(uint16_t max_wait_ms, bool render_timing, VCMReceiver* dual);
  // Not more than 50 ms before it is to be shown.
  VCMFrameBuffer* PacedFrameForDecoding(uint16_t max_wait_ms);
  void ReleaseFrame(VCMFrameBuffer* frame) { jitter_buffer_.ReleaseFrame(frame); }
  void EndWaiting() { jitter_buffer_.EndWaiting(); }

  int32_t RenderBufferSizeMs();
  int32_t SetMinReceiverDelay(int32_t delay_ms);
  void SetNackMode(bool enabled, int32_t low_rtt_ms, int32_t high_rtt_ms);
  VCMReceiverState State() const;
  // The primary decoder is about to get this frame.
  void UpdateState(const VCMFrameBuffer& frame);
  // Whether the second decoder is where this receiver's is, after this frame.
  bool DualDecoderCaughtUp(const VCMFrameBuffer& dual_frame, VCMReceiver* dual) const;

  VCMJitterBuffer& jitter_buffer() { return jitter_buffer_; }

 private:
  std::optional<int64_t> PlanRenderTime(const VCMNextFrame& next, int64_t now_ms);
  bool DelayIsBearable(int64_t render_time_ms, int64_t now_ms);
  int64_t LatestRenderTime(const VCMNextFrame& next) const;
  VCMFrameBuffer* TakeFrame(const VCMNextFrame& next, VCMReceiver* dual);

  const Tracer trace_;
  const Clock* const clock_;
  const bool master_;
  VCMTiming* const timing_;
  VCMJitterBuffer jitter_buffer_;

  mutable std::mutex lock_;  // of what follows
  VCMReceiverState state_ = kPassive;
  int64_t max_video_delay_ms_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_RECEIVING_RECEIVER_H_
