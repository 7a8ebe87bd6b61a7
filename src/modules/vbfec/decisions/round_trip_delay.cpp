#include "modules/vbfec/decisions/round_trip_delay.h"

#include <algorithm>

namespace OrvanRTC {

void RoundTripDelay::SetMinimum(int32_t minimum) { minimum_ = std::clamp(minimum, 50, 800); }

RoundTripDelay::Verdict RoundTripDelay::Add(int32_t sample) {
  constexpr uint32_t kRing = std::tuple_size_v<decltype(samples_)>;
  current_ = sample;
  int32_t& oldest = samples_[count_ % kRing];
  sum_ += int64_t{sample} - oldest;
  oldest = sample;
  // The position in the ring outlives the count's return to one round.
  if (++count_ == 2 * kRing) count_ = kRing;
  if (count_ < kRing) return Verdict::kUnknown;

  const int32_t average = static_cast<int32_t>(sum_ / kRing);
  if (!filled_) {
    filled_ = true;
    long_term_ = average;
    SetMinimum(average);
  }
  average_ = average;
  SetMinimum(std::min(minimum_, average_));
  long_term_ = static_cast<int32_t>((int64_t{average_} + long_term_) / 2);
  const bool grown = int64_t{4} * average_ < current_ && current_ > 600;
  return grown ? Verdict::kGrownMuch : Verdict::kUsual;
}

}  // namespace OrvanRTC
