#include "modules/audio_processing/aec/echo_search.h"

#include <cstdlib>

#include "modules/audio_processing/aec/echo_spectrum.h"

namespace OrvanRTC {
namespace {

constexpr float kRemovedEcho = 0.2f;  // what the filter leaves of an echo that it holds
constexpr int kSteadyMs = 4;
constexpr int kMostMissingMs = 300;
constexpr int kMaxReachedMs = 23;  // beyond, the end of the echo is out of reach

}  // namespace

EchoSearch::EchoSearch(int rate_hz) : blocks_per_second_(rate_hz / kEchoBlock) {}

bool EchoSearch::RemovesEcho() const { return filtered_power_ < kRemovedEcho * near_power_; }

void EchoSearch::Add(const float* near, const float* filtered, bool doubts_filter) {
  float near_power = 0, filtered_power = 0;
  for (int i = 0; i < kEchoBlock; ++i) {
    near_power += near[i] * near[i];
    filtered_power += filtered[i] * filtered[i];
  }
  near_power_ = 0.98f * near_power_ + 0.02f * near_power + kSpectrumFloor;
  filtered_power_ = 0.98f * filtered_power_ + 0.02f * filtered_power + kSpectrumFloor;
  if (RemovesEcho() && !HoldsEcho()) ++blocks_with_echo_;

  // What was heard of the old place would hide the new one.
  if (doubts_filter && !doubted_filter_) {
    finder_.Begin();
    blocks_to_find_ = kMostMissingMs * blocks_per_second_ / 1000;
  } else if (blocks_to_find_ > 0) {
    --blocks_to_find_;
  }
  doubted_filter_ = doubts_filter;
}

bool EchoSearch::Look(const EchoFilter& filter) {
  if (!finder_.Find(&place_)) return false;
  blocks_to_find_ = 0;
  samples_later_ = 0;
  filter_has_echo_ = std::abs(place_ - filter.loudest_partition()) <= 1 ||
                     finder_.IsKnown(filter, place_, &samples_later_);
  if (!filter_has_echo_) blocks_with_echo_ = 0;
  // What comes that early lies partly before the filter, which then never removes it well.
  const bool is_early = place_ < 1;
  const bool has_moved = !filter_has_echo_ || samples_later_ != 0 || is_early;
  const int delay_ms = place_ * 1000 / blocks_per_second_;
  is_out_of_reach_ = is_early || (has_moved && delay_ms > kMaxReachedMs);
  if (has_moved) finder_.Begin();
  return true;
}

void EchoSearch::FollowEstimate(int delay_ms) {
  if (std::abs(delay_ms - estimate_ms_) <= kSteadyMs) {
    ++steady_blocks_;
  } else {
    estimate_ms_ = delay_ms;
    steady_blocks_ = 0;
  }
}

bool EchoSearch::MissesEcho() const {
  return !HoldsEcho() && !RemovesEcho() && 2 * steady_blocks_ > blocks_per_second_;
}

bool EchoSearch::Take(int* delay_ms) {
  if (!is_out_of_reach_) return false;
  *delay_ms = place_ * 1000 / blocks_per_second_;
  is_out_of_reach_ = false;
  steady_blocks_ = 0;
  return true;
}

}  // namespace OrvanRTC
