/*
 * Moves packets into the jitter buffer and decides when a frame leaves it for the decoder.
 * InsertPacket feeds the buffer and the timing; FrameForDecoding and PacedFrameForDecoding look at
 * the next frame, plan its render time and then either wait or hand it out through TakeFrame. A
 * render time out of bounds empties the buffer and resets the timing, and the caller gets null.
 * FrameForDecoding also steers the dual receiver, with a copy of the buffer before a gap is passed
 * and with UpdateState for the frame taken. lock_ guards only the state and the delay limit.
 */
#include "modules/video_coding/main/receiving/receiver.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>

namespace OrvanRTC {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

constexpr int64_t kMaxVideoDelayMs = 10000;
constexpr int32_t kMaxMinReceiverDelayMs = 10000;
constexpr int64_t kPacingMs = 50;

}  // namespace

VCMReceiver::VCMReceiver(VCMTiming* timing, const Clock* clock, int32_t vcm_id, int32_t receiver_id,
                         bool master)
    : trace_(kModuleVideoCoding, (vcm_id << 16) + receiver_id),
      clock_(clock),
      master_(master),
      timing_(timing),
      jitter_buffer_(clock, vcm_id, receiver_id, master),
      max_video_delay_ms_(kMaxVideoDelayMs) {}

void VCMReceiver::Initialize() {
  jitter_buffer_.Flush();
  // Only the dual receiver loses its NACK mode here; the primary one keeps what was set.
  if (!master_) jitter_buffer_.SetNackMode(false, -1, -1);
  std::lock_guard guard(lock_);
  state_ = master_ ? kReceiving : kPassive;
}

int32_t VCMReceiver::InsertPacket(const VCMPacket& packet) {
  const uint32_t number = packet.sequence_number;
  if (packet.frame_type == kVideoFrameKey) {
    trace_.DebugInfo("Inserting key frame packet seqnum=%u, timestamp=%u", number,
                     packet.timestamp);
  }
  bool retransmitted;
  const VCMFrameBufferResult result = jitter_buffer_.InsertPacket(packet, &retransmitted);
  const int64_t now_ms = clock_->NowMs();
  if (result == kCompleteSession) {
    trace_.Debug("Received a frame (type %d)", packet.frame_type);
    // A frame that needed retransmission came late for that reason, so its arrival would mislead
    // the timing.
    if (!retransmitted) timing_->IncomingTimestamp(packet.timestamp, now_ms);
  }
  if (result == kOldPacket) return kVcmOk;
  // Passed up so that the caller can ask for a key frame and reset the decoder.
  if (result == kFlushIndicator) return kVcmFlushIndicator;
  if (result < 0) {
    trace_.Error("Error inserting packet seqnum=%u, timestamp=%u", number, packet.timestamp);
    return kVcmJitterBufferError;
  }
  if (master_) {
    trace_.Debug("Packet seqnum=%u timestamp=%u inserted at %u", number, packet.timestamp,
                 static_cast<uint32_t>(now_ms));
  }
  return kVcmOk;
}

VCMFrameBuffer* VCMReceiver::FrameForDecoding(uint16_t max_wait_ms, bool render_timing,
                                              VCMReceiver* dual) {
  // The deadline runs on steady_clock, the render times on clock_; only durations such as wait_ms
  // pass from one to the other.
  const auto deadline = steady_clock::now() + milliseconds(max_wait_ms);
  for (;;) {
    std::optional<VCMNextFrame> next = jitter_buffer_.NextComplete(deadline);
    if (!next) {
      // The copy is made while the gap is still open, before the primary receiver takes a frame
      // beyond it. A dual receiver that is already at work keeps its own buffer.
      if (dual && dual->State() == kPassive && dual->jitter_buffer_.NackEnabled() &&
          !jitter_buffer_.CompleteSequenceWithNextFrame()) {
        dual->jitter_buffer_.CopyFrom(jitter_buffer_);
      }
      next = jitter_buffer_.NextMaybeIncomplete();
    }
    if (!next) return nullptr;
    const int64_t now_ms = clock_->NowMs();
    const std::optional<int64_t> render_time_ms = PlanRenderTime(*next, now_ms);
    if (!render_time_ms) return nullptr;
    const uint32_t wait_ms = next->follows_directly && render_timing
                                 ? 0
                                 : timing_->MaxWaitingTime(*render_time_ms, now_ms);
    if (wait_ms == 0) return TakeFrame(*next, dual);
    if (steady_clock::now() >= deadline) return nullptr;
    // Ends early when another frame becomes the next one. With 200 ms left and wait_ms at 30 it
    // sleeps at most 30 ms, then the loop chooses and plans anew.
    jitter_buffer_.WaitForOtherThan(
        next->timestamp, std::min(deadline, steady_clock::now() + milliseconds(wait_ms)));
  }
}

// Waits for a frame and then at most once more, so null often means "ask again". At 1000 ms, a
// frame due at 1080 lies beyond 1050: the call waits up to 50 ms and returns null.
VCMFrameBuffer* VCMReceiver::PacedFrameForDecoding(uint16_t max_wait_ms) {
  const std::optional<VCMNextFrame> next =
      jitter_buffer_.NextComplete(steady_clock::now() + milliseconds(max_wait_ms));
  if (!next) return nullptr;
  const int64_t now_ms = clock_->NowMs();
  const std::optional<int64_t> render_time_ms = PlanRenderTime(*next, now_ms);
  if (!render_time_ms) return nullptr;
  int64_t wait_ms = kPacingMs;
  if (*render_time_ms <= now_ms + kPacingMs) {
    wait_ms = next->follows_directly ? 0 : timing_->MaxWaitingTime(*render_time_ms, now_ms);
  }
  if (wait_ms == 0) return TakeFrame(*next, nullptr);
  jitter_buffer_.WaitForOtherThan(next->timestamp, steady_clock::now() + milliseconds(wait_ms));
  return nullptr;
}

// Nothing when all began anew because of it.
std::optional<int64_t> VCMReceiver::PlanRenderTime(const VCMNextFrame& next, int64_t now_ms) {
  // Must come before RenderTimeMs, which is to reckon with the present jitter.
  timing_->SetJitterDelay(jitter_buffer_.EstimatedJitterMs());
  const int64_t render_time_ms = timing_->RenderTimeMs(next.timestamp, next.arrival_ms);
  if (!DelayIsBearable(render_time_ms, now_ms)) return std::nullopt;
  return std::min(render_time_ms, LatestRenderTime(next));
}

// An invented timestamp, or one of a sender that counts anew, may lie ahead of the others for ever.
int64_t VCMReceiver::LatestRenderTime(const VCMNextFrame& next) const {
  // With arrival at 5000 ms and a target delay of 100 ms, the frame is shown at 5200 ms at the
  // latest.
  return next.arrival_ms + 2 * int64_t{timing_->TargetVideoDelay()};
}

// When it is not, the sender's clock or the stream has changed so much that all begins anew.
bool VCMReceiver::DelayIsBearable(int64_t render_time_ms, int64_t now_ms) {
  int64_t max_delay_ms;
  {
    std::lock_guard guard(lock_);
    max_delay_ms = max_video_delay_ms_;
  }
  // Counts in both directions, so a render time far in the past is as unbearable as one far ahead.
  // With the limit at 10000 ms, a frame planned for 15000 at time 4000 is 11000 away and fails. A
  // negative render time fails as well, without a warning.
  const int64_t distance_ms = std::abs(render_time_ms - now_ms);
  const int64_t target_ms = timing_->TargetVideoDelay();
  if (render_time_ms >= 0 && distance_ms <= max_delay_ms && target_ms <= max_delay_ms) return true;
  if (distance_ms > max_delay_ms) {
    trace_.Warning("This frame is out of our delay bounds, resetting jitter buffer: %d > %d",
                   static_cast<int32_t>(distance_ms), static_cast<int32_t>(max_delay_ms));
  } else if (target_ms > max_delay_ms) {
    trace_.Warning("More than %u ms target delay. Flushing jitter buffer andresetting timing.",
                   static_cast<uint32_t>(max_delay_ms));
  }
  jitter_buffer_.Flush();
  timing_->Reset();
  return false;
}

VCMFrameBuffer* VCMReceiver::TakeFrame(const VCMNextFrame& next, VCMReceiver* dual) {
  const uint32_t timestamp = next.timestamp;
  // Comes before the final render time is worked out, so that the time includes the adapted delay;
  // it may differ from the planned one.
  timing_->UpdateCurrentDelay(timestamp);
  const int64_t now_ms = clock_->NowMs();
  const int64_t render_time_ms =
      std::min(timing_->RenderTimeMs(timestamp, now_ms), LatestRenderTime(next));
  VCMFrameBuffer* const frame = jitter_buffer_.ExtractFrame(timestamp);
  // The frame can be gone by now, for instance after a flush by another thread.
  if (!frame) return nullptr;
  frame->frame().render_time_ms = render_time_ms;
  timing_->UpdateCurrentDelay(render_time_ms, now_ms);
  // Happens before the frame is decoded, so the caller can still copy the decoder in its undamaged
  // state.
  if (dual) dual->UpdateState(*frame);
  // InsertPacket tells the timing only of complete frames; one taken incomplete is made up for
  // here, with the time of its latest packet.
  if (!frame->IsComplete() && !frame->IsRetransmitted() && frame->LatestPacketTimeMs() >= 0) {
    timing_->IncomingTimestamp(timestamp, frame->LatestPacketTimeMs());
  }
  return frame;
}

int32_t VCMReceiver::RenderBufferSizeMs() {
  uint32_t start, end;
  jitter_buffer_.RenderBufferSize(&start, &end);
  // Equal ends mean that there is no span to measure.
  if (start == end) return 0;
  timing_->SetJitterDelay(jitter_buffer_.EstimatedJitterMs());
  const int64_t now_ms = clock_->NowMs();
  return static_cast<int32_t>(timing_->RenderTimeMs(end, now_ms) -
                              timing_->RenderTimeMs(start, now_ms));
}

int32_t VCMReceiver::SetMinReceiverDelay(int32_t delay_ms) {
  if (delay_ms < 0 || delay_ms > kMaxMinReceiverDelayMs) return kVcmError;
  {
    std::lock_guard guard(lock_);
    // The limit grows with the wanted delay: 2000 ms gives 12000. Otherwise a long minimum delay
    // would itself use up the bounds and cause flushes.
    max_video_delay_ms_ = delay_ms + kMaxVideoDelayMs;
  }
  timing_->set_min_playout_delay(static_cast<uint32_t>(delay_ms));
  return kVcmOk;
}

void VCMReceiver::SetNackMode(bool enabled, int32_t low_rtt_ms, int32_t high_rtt_ms) {
  jitter_buffer_.SetNackMode(enabled, low_rtt_ms, high_rtt_ms);
  std::lock_guard guard(lock_);
  // Any change of mode, on or off, puts the dual receiver back to sleep.
  if (!master_) state_ = kPassive;
}

VCMReceiverState VCMReceiver::State() const {
  std::lock_guard guard(lock_);
  return state_;
}

// Called on the dual receiver with a frame of the primary one. Without NACK the dual one could not
// repair anything, so its state stays. A complete key frame ends all need for it, whatever was
// missing before.
void VCMReceiver::UpdateState(const VCMFrameBuffer& frame) {
  if (!jitter_buffer_.NackEnabled()) return;
  const bool damaged = frame.frame().missing_frame || !frame.IsComplete();
  std::lock_guard guard(lock_);
  if (frame.IsComplete() && frame.IsKeyFrame()) {
    state_ = kPassive;
  } else if (damaged) {
    state_ = kReceiving;
  } else if (state_ == kWaitForPrimaryDecode) {
    // The primary decoder has gone on without damage after taking over the dual one's state.
    state_ = kPassive;
  }
}

// Called on the primary receiver. Equal timestamps mean that both decoders stand after the same
// frame. A dual receiver that fell asleep meanwhile is not woken, but the answer is still true.
bool VCMReceiver::DualDecoderCaughtUp(const VCMFrameBuffer& dual_frame, VCMReceiver* dual) const {
  if (jitter_buffer_.LastDecodedTimestamp() != dual_frame.Timestamp()) return false;
  std::lock_guard guard(dual->lock_);
  if (dual->state_ != kPassive) dual->state_ = kWaitForPrimaryDecode;
  return true;
}

}  // namespace OrvanRTC
