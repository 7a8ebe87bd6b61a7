#include "modules/audio_processing/aec/echo_search.h"

#include <cstdlib>

#include "modules/audio_processing/aec/echo_spectrum.h"

namespace OrvanRTC {
namespace {

constexpr float kRemovedEcho = 0.2f;  // what the filter leaves of an echo that it holds
constexpr int kGoodQuality = 9000;    // Q14
constexpr int kSteadyMs = 4;
constexpr int kMaxReachedMs = 23;  // beyond, the end of the echo is out of reach

}  // namespace

EchoSearch::EchoSearch(int rate_hz) : blocks_per_second_(rate_hz / kEchoBlock) {}

bool EchoSearch::RemovesEcho() const { return filtered_power_ < kRemovedEcho * near_power_; }

bool EchoSearch::Add(const float* near, const float* filtered) {
  float near_power = 0, filtered_power = 0;
  for (int i = 0; i < kEchoBlock; ++i) {
    near_power += near[i] * near[i];
    filtered_power += filtered[i] * filtered[i];
  }
  near_power_ = 0.98f * near_power_ + 0.02f * near_power + kSpectrumFloor;
  filtered_power_ = 0.98f * filtered_power_ + 0.02f * filtered_power + kSpectrumFloor;

  if (RemovesEcho()) {
    if (blocks_with_echo_ < blocks_per_second_) ++blocks_with_echo_;
    blocks_without_echo_ = 0;
    is_searching_ = has_found_ = false;
    return false;
  }
  // An echo that was never held cannot be lost: there may be none.
  if (is_searching_ || blocks_with_echo_ < blocks_per_second_) return false;
  is_searching_ = ++blocks_without_echo_ > blocks_per_second_;
  if (is_searching_) steady_blocks_ = 0;
  return is_searching_;
}

void EchoSearch::FollowEstimate(int delay_ms, int quality) {
  if (std::abs(delay_ms - delay_ms_) <= kSteadyMs) {
    ++steady_blocks_;
  } else {
    delay_ms_ = delay_ms;
    steady_blocks_ = 0;
  }
  has_found_ = is_searching_ && 4 * steady_blocks_ > 3 * blocks_per_second_ &&
               quality > kGoodQuality && (delay_ms_ < 0 || delay_ms_ > kMaxReachedMs);
}

bool EchoSearch::MissesEcho() const {
  return blocks_with_echo_ < blocks_per_second_ && !RemovesEcho() &&
         2 * steady_blocks_ > blocks_per_second_;
}

bool EchoSearch::Take(int* delay_ms) {
  if (!has_found_) return false;
  *delay_ms = delay_ms_;
  has_found_ = false;
  steady_blocks_ = 0;
  return true;
}

}  // namespace OrvanRTC
