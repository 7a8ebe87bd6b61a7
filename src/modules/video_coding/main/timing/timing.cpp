/*
 * Works out when a frame is shown: the local time extrapolated from its timestamp plus the delay
 * in use. That delay is steered to a target, the sum of jitter, decoding and rendering delays or
 * the minimum playout delay if that is larger. It creeps there as timestamps advance and leaps
 * when decoding begins late. Public methods that need the target while holding the lock go through
 * TargetDelayLocked, since the mutex cannot be taken twice.
 */
#include "modules/video_coding/main/timing/timing.h"

#include <algorithm>

namespace OrvanRTC {
namespace {

constexpr uint32_t kDefaultRenderDelayMs = 10;
constexpr uint32_t kMaxDelayChangeMsPerSecond = 100;
constexpr uint32_t kTicksPerSecond = 90000;

}  // namespace

// An instance without a master is one itself: it creates the extrapolator and writes most of the
// traces. The extrapolator is shared, so a Reset of either instance clears it for both.
VCMTiming::VCMTiming(const Clock* clock, int32_t vcm_id, int32_t timing_id, const VCMTiming* master)
    : trace_(kModuleVideoCoding, (vcm_id << 16) + timing_id),
      master_(!master),
      extrapolator_(master ? master->extrapolator_
                           : std::make_shared<VCMTimestampExtrapolator>(clock, vcm_id, timing_id)),
      render_delay_(kDefaultRenderDelayMs) {}

void VCMTiming::Reset() {
  std::lock_guard guard(lock_);
  extrapolator_->Reset();
  codec_timer_.Reset();
  render_delay_ = kDefaultRenderDelayMs;
  jitter_delay_ = 0;
  current_delay_ = 0;
  previous_timestamp_ = 0;
}

void VCMTiming::ResetDecodeTime() {
  std::lock_guard guard(lock_);
  codec_timer_.Reset();
}

void VCMTiming::set_render_delay(uint32_t delay_ms) {
  std::lock_guard guard(lock_);
  render_delay_ = delay_ms;
}

void VCMTiming::set_min_playout_delay(uint32_t delay_ms) {
  std::lock_guard guard(lock_);
  min_playout_delay_ = delay_ms;
}

void VCMTiming::SetJitterDelay(uint32_t delay_ms) {
  std::lock_guard guard(lock_);
  if (delay_ms == jitter_delay_) return;
  if (master_) trace_.Debug("Desired jitter buffer level: %u ms", delay_ms);
  jitter_delay_ = delay_ms;
  // The first jitter delay is used at once, as there is nothing yet to move slowly from.
  if (current_delay_ == 0) current_delay_ = delay_ms;
}

void VCMTiming::UpdateCurrentDelay(uint32_t timestamp) {
  std::lock_guard guard(lock_);
  const uint32_t target = TargetDelayLocked();
  if (current_delay_ == 0) {
    current_delay_ = target;
  } else if (current_delay_ != target) {
    const bool wrapped = timestamp < 0xFFFF && previous_timestamp_ > 0xFFFF0000;
    // Unsigned subtraction gives the right distance across a wrap as well.
    const uint32_t ticks = timestamp - previous_timestamp_;
    // Unless they have wrapped, only 32 bits of the product count: this matters after a gap of
    // eight minutes.
    const uint64_t product = uint64_t{kMaxDelayChangeMsPerSecond} * ticks;
    // The limit follows the sender's time, not the local clock: 3000 ticks between frames allow
    // 100 * 3000 / 90000 = 3 ms.
    const int64_t allowed = (wrapped ? product : static_cast<uint32_t>(product)) / kTicksPerSecond;
    // Leaves the previous timestamp alone, so that steps under 900 ticks accumulate instead of
    // being rounded away one by one.
    if (allowed == 0) return;  // the next frames add up to more
    const int64_t change = int64_t{target} - current_delay_;
    current_delay_ = static_cast<uint32_t>(current_delay_ + std::clamp(change, -allowed, allowed));
  }
  previous_timestamp_ = timestamp;
}

void VCMTiming::UpdateCurrentDelay(int64_t render_time_ms, int64_t decode_time_ms) {
  std::lock_guard guard(lock_);
  const uint32_t target = TargetDelayLocked();
  // Measured from the last moment at which decoding could begin. For a render time of 1000 and 30
  // ms of decoding and rendering that is 970, so a start at 985 is 15 ms late. The delay grows by
  // this much but not past the target.
  const int64_t late_ms = decode_time_ms - (render_time_ms - DecodeAndRenderMs());
  if (late_ms < 0) return;
  current_delay_ = static_cast<uint32_t>(std::min<int64_t>(current_delay_ + late_ms, target));
}

void VCMTiming::StopDecodeTimer(uint32_t timestamp, int64_t start_ms, int64_t now_ms) {
  std::lock_guard guard(lock_);
  // Read before the new time is added, so the trace shows the maximum that applied while this
  // frame was decoded.
  const int32_t max_decode_ms = codec_timer_.RequiredDecodeTimeMs();
  const auto decode_ms = static_cast<int32_t>(now_ms - start_ms);
  if (decode_ms < 0) {  // the clock was set back
    trace_.Error("Codec timer error: %d", decode_ms);
    return;
  }
  codec_timer_.AddDecodeTime(decode_ms, now_ms);
  last_decode_ms_ = decode_ms;
  if (master_) {
    trace_.Debug("Frame decoded: time_stamp=%u dec_time=%d max_dec_time=%u, at %u", timestamp,
                 decode_ms, static_cast<uint32_t>(max_decode_ms), static_cast<uint32_t>(now_ms));
  }
}

// Needs no lock here: the pointer and the flag are const, and the extrapolator locks itself.
void VCMTiming::IncomingTimestamp(uint32_t timestamp, int64_t arrival_ms) {
  extrapolator_->Update(arrival_ms, timestamp, master_);
}

int64_t VCMTiming::RenderTimeMs(uint32_t timestamp, int64_t now_ms) const {
  std::lock_guard guard(lock_);
  int64_t estimated_ms = extrapolator_->ExtrapolateLocalTime(timestamp);
  if (master_) {
    trace_.Debug("ExtrapolateLocalTime(%u)=%u ms", timestamp, static_cast<uint32_t>(estimated_ms));
  }
  if (estimated_ms == -1) estimated_ms = now_ms;
  // The minimum takes effect at once, even while the current delay is still creeping up: an
  // estimate of 5000 with delays of 80 and 120 gives 5120.
  const int64_t render_time_ms = estimated_ms + std::max(current_delay_, min_playout_delay_);
  if (master_) {
    trace_.Debug(
        "Render frame %u at %u. Render delay %u"
        "jitter delay %u, max decode time %u, playout delay %u",
        timestamp, static_cast<uint32_t>(render_time_ms), render_delay_, jitter_delay_,
        static_cast<uint32_t>(codec_timer_.RequiredDecodeTimeMs()), min_playout_delay_);
  }
  return render_time_ms;
}

uint32_t VCMTiming::MaxWaitingTime(int64_t render_time_ms, int64_t now_ms) const {
  std::lock_guard guard(lock_);
  // Held at 0, because a negative wait would become a huge number in the unsigned result.
  return static_cast<uint32_t>(std::max<int64_t>(render_time_ms - now_ms - DecodeAndRenderMs(), 0));
}

uint32_t VCMTiming::TargetVideoDelay() const {
  std::lock_guard guard(lock_);
  return TargetDelayLocked();
}

VCMTimings VCMTiming::GetTimings() const {
  std::lock_guard guard(lock_);
  return {last_decode_ms_,
          codec_timer_.RequiredDecodeTimeMs(),
          static_cast<int32_t>(current_delay_),
          static_cast<int32_t>(TargetDelayLocked()),
          static_cast<int32_t>(jitter_delay_),
          static_cast<int32_t>(min_playout_delay_),
          static_cast<int32_t>(render_delay_)};
}

uint32_t VCMTiming::TargetDelayLocked() const {
  const auto max_decode_ms = static_cast<uint32_t>(codec_timer_.RequiredDecodeTimeMs());
  trace_.Debug("Delay: min_playout=%u jitter=%u max_decode=%u render=%u", min_playout_delay_,
               jitter_delay_, max_decode_ms, render_delay_);
  // Jitter 50, decoding 15 and rendering 10 make 75 ms; a minimum playout delay of 100 would
  // replace that sum, not add to it.
  return std::max(min_playout_delay_, jitter_delay_ + max_decode_ms + render_delay_);
}

int64_t VCMTiming::DecodeAndRenderMs() const {
  return int64_t{codec_timer_.RequiredDecodeTimeMs()} + render_delay_;
}

}  // namespace OrvanRTC
