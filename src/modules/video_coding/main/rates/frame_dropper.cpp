/*
 * Decides which frames to drop so that the encoder's output keeps to the target rate, with a leaky
 * bucket counted in kilobits. Fill adds each encoded frame, Leak takes out one frame's share of
 * the target and updates the drop ratio, and DropFrame spreads the drops evenly by that ratio.
 * Large key frames are paid off over several frames so that one alone does not set off a run of
 * drops.
 */
#include "modules/video_coding/main/rates/frame_dropper.h"

#include <algorithm>
#include <cmath>

#include "common/numbers.h"

namespace OrvanRTC {
namespace {

constexpr float kWindowS = 0.5f;            // of the target rate fit in the bucket
constexpr float kMostS = 3;                 // beyond this the bucket does not grow
constexpr float kMaxDropS = 4;              // the longest run of drops
constexpr float kSmallestRatio = 0.00001f;  // keeps quotients finite

}  // namespace

void FrameDropper::Reset() {
  key_frame_size_.Reset(0.9f);
  key_frame_ratio_.Reset(0.99f);
  key_frame_ratio_.Apply(1, 1 / 300.0f);
  key_frame_spread_ = 15;
  key_frame_count_ = 0;
  level_ = 0;
  maximum_level_ = 150;
  target_kbps_ = 300;
  drop_next_ = false;
  drop_ratio_.Reset(0.9f);
  drop_ratio_.Apply(1, 0);
  drop_count_ = 0;
  frame_rate_ = 30;
  was_below_maximum_ = true;
}

void FrameDropper::SetRates(float kbps, float frame_rate) {
  maximum_level_ = kbps * kWindowS;
  // An overfull bucket shrinks with the rate: going from 300 to 150 kbps turns a level of 200 into
  // 100.
  if (target_kbps_ > 0 && kbps < target_kbps_ && level_ > maximum_level_) {
    level_ *= kbps / target_kbps_;
  }
  target_kbps_ = kbps;
  frame_rate_ = frame_rate;
  Charge(0);
}

void FrameDropper::Charge(float kbit) { level_ = std::min(level_ + kbit, kMostS * target_kbps_); }

void FrameDropper::Fill(size_t bytes, bool delta_frame) {
  if (!enabled_) return;
  const float kbit = static_cast<float>(bytes) * 8 / 1000;
  if (delta_frame) {
    key_frame_ratio_.Apply(1, 0);
    Charge(kbit);
    return;
  }
  const float average = key_frame_size_.Apply(1, kbit);
  const float ratio = key_frame_ratio_.Apply(1, 1);
  // The key frame is spread over the usual distance between key frames, but over no more than
  // key_frame_spread_ frames.
  const bool frequent = ratio > kSmallestRatio && 1 / ratio < key_frame_spread_;
  key_frame_count_ = FloatToInt32((frequent ? 1 / ratio : key_frame_spread_) + 0.5f);
  // Only what exceeds the average size is charged now; Leak holds back the rest in parts.
  Charge(std::max(0.0f, kbit - average));
}

void FrameDropper::Leak(uint32_t frame_rate) {
  if (!enabled_ || frame_rate == 0 || target_kbps_ < 0) return;
  key_frame_spread_ = 0.5f * static_cast<float>(frame_rate);
  float share = target_kbps_ / static_cast<float>(frame_rate);
  // At 300 kbps and 30 frames a second the share is 10; an average key frame of 60 spread over 15
  // frames takes 4 of it, so 6 leak out.
  if (key_frame_count_ > 0) {
    const float ratio = key_frame_ratio_.Value();
    const bool frequent = ratio > 0 && 1 / ratio < key_frame_spread_;
    share -= key_frame_size_.Value() * (frequent ? ratio : 1 / key_frame_spread_);
    --key_frame_count_;
  }
  level_ = std::max(0.0f, level_ - share);
  UpdateRatio();
}

void FrameDropper::UpdateRatio() {
  const bool above = level_ > maximum_level_;
  drop_ratio_.UpdateBase(level_ > 1.3f * maximum_level_ ? 0.8f : 0.9f);
  drop_ratio_.Apply(1, above ? 1.0f : 0.0f);
  if (above) {
    // Crossing the limit starts a new count, so a half-finished run does not delay the first drop.
    if (was_below_maximum_) drop_next_ = true;
    drop_ratio_.UpdateBase(0.9f);
  }
  was_below_maximum_ = level_ < maximum_level_;
}

bool FrameDropper::DropFrame() {
  if (!enabled_) return false;
  if (drop_next_) {
    drop_next_ = false;
    drop_count_ = 0;
  }
  const float ratio = drop_ratio_.Value();
  if (ratio >= 0.5f) {  // so many drops for one frame that is kept
    const int32_t limit = std::min(FloatToInt32(1 / std::max(1 - ratio, kSmallestRatio) - 0.5f),
                                   FloatToInt32(kMaxDropS * frame_rate_));
    // The sign of the count tells the two modes apart: positive for drops in a row, negative for
    // frames kept. Changing mode keeps the size of the count. A limit of 3 gives three drops and
    // then one kept frame.
    drop_count_ = std::abs(drop_count_);
    if (drop_count_ >= limit) {
      drop_count_ = 0;
      return false;
    }
    ++drop_count_;
    return true;
  }
  if (ratio > 0) {  // so many frames kept for one drop
    const int32_t limit = -FloatToInt32(1 / std::max(ratio, kSmallestRatio) - 0.5f);
    drop_count_ = -std::abs(drop_count_);
    if (drop_count_ <= limit) {
      drop_count_ = 0;
      return false;
    }
    // Only a count of 0 drops. With a limit of -3 one drop is followed by three kept frames.
    return drop_count_-- == 0;
  }
  drop_count_ = 0;
  return false;
}

float FrameDropper::ActualFrameRate(uint32_t frame_rate) const {
  const auto rate = static_cast<float>(frame_rate);
  return enabled_ ? rate * (1 - drop_ratio_.Value()) : rate;
}

}  // namespace OrvanRTC
