#include "modules/audio_processing/aec/echo_search.h"

#include <cstdlib>

#include "modules/audio_processing/aec/echo_spectrum.h"

namespace OrvanRTC {
namespace {

constexpr float kRemovedEcho = 0.2f;  // what the filter leaves of an echo that it holds
constexpr int kSteadyMs = 4;
constexpr int kMaxReachedMs = 23;  // beyond, the end of the echo is out of reach
constexpr int kMostSeconds = 3;    // of a search that finds nothing new

}  // namespace

EchoSearch::EchoSearch(int rate_hz) : blocks_per_second_(rate_hz / kEchoBlock) {}

bool EchoSearch::RemovesEcho() const { return filtered_power_ < kRemovedEcho * near_power_; }

void EchoSearch::Add(const float* near, const float* filtered, int filter_place,
                     bool doubts_filter) {
  float near_power = 0, filtered_power = 0;
  for (int i = 0; i < kEchoBlock; ++i) {
    near_power += near[i] * near[i];
    filtered_power += filtered[i] * filtered[i];
  }
  near_power_ = 0.98f * near_power_ + 0.02f * near_power + kSpectrumFloor;
  filtered_power_ = 0.98f * filtered_power_ + 0.02f * filtered_power + kSpectrumFloor;

  if (RemovesEcho()) {
    if (!HoldsEcho()) ++blocks_with_echo_;
    blocks_without_echo_ = 0;
  } else {
    ++blocks_without_echo_;
  }
  // An echo that was never held cannot be lost: there may be none.
  const bool seems_lost = HoldsEcho() && blocks_without_echo_ > blocks_per_second_;
  const bool is_learning = has_moved_ && !HoldsEcho();
  if (!is_on_ && (doubts_filter || seems_lost)) {
    is_on_ = true;
    blocks_left_ = kMostSeconds * blocks_per_second_;
    old_place_ = filter_place;
    finder_.Begin();
  } else if (is_on_ && --blocks_left_ == 0) {
    blocks_with_echo_ = 0;
    is_on_ = has_moved_ = false;
  } else if (is_on_ && !doubts_filter && RemovesEcho() && !is_learning) {
    is_on_ = has_moved_ = false;
  }
}

bool EchoSearch::Look() {
  if (!finder_.Find(&place_)) return false;
  finder_.Begin();
  const int delay_ms = place_ * 1000 / blocks_per_second_;
  is_out_of_reach_ = delay_ms < 0 || delay_ms > kMaxReachedMs;
  if (is_out_of_reach_) blocks_left_ = kMostSeconds * blocks_per_second_;
  blocks_without_echo_ = 0;
  const bool was_known = has_moved_ && !is_out_of_reach_;
  has_moved_ |= std::abs(place_ - old_place_) > 1;
  if (has_moved_) blocks_with_echo_ = 0;
  return !was_known;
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
