/*
 * Measures the rate of incoming frames from their arrival times and picks the frames to drop so
 * that about the target rate remains. UpdateIncomingFrameRate stores a time and measures, and
 * DropFrame relies on that figure, so it comes second for each frame. What the division into whole
 * frames leaves over is carried to the next round in overshoot_modifier_.
 */
#include "common_video/video_decimator.h"

#include <algorithm>

#include "common/numbers.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kParameterError = -3;
constexpr int64_t kHistoryMs = 2000;

}  // namespace

int32_t VideoDecimator::SetMaxFrameRate(uint32_t rate) {
  if (rate == 0) return kParameterError;
  max_frame_rate_ = rate;
  target_frame_rate_ = std::min(target_frame_rate_, max_frame_rate_);
  return 0;
}

int32_t VideoDecimator::SetTargetFrameRate(uint32_t rate) {
  if (rate == 0) return kParameterError;
  target_frame_rate_ = std::min(rate, max_frame_rate_);
  return 0;
}

void VideoDecimator::UpdateIncomingFrameRate() {
  const int64_t now_ms = TickTime::NowMs();
  if (incoming_times_ms_[0] != 0) {
    std::copy_backward(incoming_times_ms_.begin(), incoming_times_ms_.end() - 1,
                       incoming_times_ms_.end());
  }
  incoming_times_ms_[0] = now_ms;
  MeasureIncomingFrameRate(now_ms);
}

// Counts intervals, not frames, within the last two seconds: 60 of them over 1980 ms give 30.3.
void VideoDecimator::MeasureIncomingFrameRate(int64_t now_ms) {
  size_t count = 0;
  while (count + 2 < incoming_times_ms_.size()) {
    const int64_t earlier_ms = incoming_times_ms_[count + 1];
    if (earlier_ms <= 0 || now_ms - earlier_ms > kHistoryMs) break;
    ++count;
  }
  incoming_frame_rate_ = static_cast<float>(count);
  if (count == 0) return;
  const int64_t span_ms = now_ms - incoming_times_ms_[count];
  incoming_frame_rate_ =
      span_ms <= 0 ? 1.0f : static_cast<float>(count) * 1000.0f / static_cast<float>(span_ms);
}

bool VideoDecimator::DropFrame() {
  if (!enabled_ || incoming_frame_rate_ <= 0) return false;
  const uint32_t incoming = FloatTo<uint32_t>(incoming_frame_rate_ + 0.5f);
  if (target_frame_rate_ == 0) return true;
  if (incoming <= target_frame_rate_) return false;

  int32_t overshoot = overshoot_modifier_ + static_cast<int32_t>(incoming - target_frame_rate_);
  if (overshoot < 0) overshoot = overshoot_modifier_ = 0;
  const auto excess = static_cast<uint32_t>(overshoot);

  if (excess > 0 && 2 * excess < incoming) {  // drops single frames between kept ones
    if (drop_count_ > 0) {
      drop_count_ = 0;
      return true;
    }
    // At 30 in and 20 wanted the excess is 10, so two are kept after each drop; keep_count_
    // restarts at 1 because the period of 3 includes the dropped frame.
    if (keep_count_ >= incoming / excess) {
      keep_count_ = 1;
      overshoot_modifier_ = -static_cast<int32_t>(incoming % excess / 3);
      return true;
    }
    ++keep_count_;
    return false;
  }
  keep_count_ = 0;  // keeps single frames between dropped ones
  // At 30 in and 10 wanted, 20 / 10 gives two drops for one kept frame.
  if (drop_count_ < excess / target_frame_rate_) {
    ++drop_count_;
    return true;
  }
  overshoot_modifier_ = static_cast<int32_t>(excess % target_frame_rate_);
  drop_count_ = 0;
  return false;
}

uint32_t VideoDecimator::DecimatedFrameRate() {
  // Measured anew, so the rate sinks when frames stop coming.
  MeasureIncomingFrameRate(TickTime::NowMs());
  const uint32_t rate = FloatTo<uint32_t>(incoming_frame_rate_ + 0.5f);
  return enabled_ ? std::min(rate, target_frame_rate_) : rate;
}

}  // namespace OrvanRTC
