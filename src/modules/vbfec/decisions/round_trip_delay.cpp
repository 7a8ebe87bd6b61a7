#include "modules/vbfec/decisions/round_trip_delay.h"

namespace OrvanRTC {

RoundTripDelay::Verdict RoundTripDelay::Add(int32_t sample) {
  constexpr uint32_t kRing = std::tuple_size_v<decltype(samples_)>;
  int32_t& oldest = samples_[count_ % kRing];
  sum_ += int64_t{sample} - oldest;
  oldest = sample;
  // The position in the ring outlives the count's return to one round.
  if (++count_ == 2 * kRing) count_ = kRing;
  if (count_ < kRing) return Verdict::kUnknown;

  average_ = static_cast<int32_t>(sum_ / kRing);
  const bool grown = int64_t{4} * average_ < sample && sample > 600;
  return grown ? Verdict::kGrownMuch : Verdict::kUsual;
}

}  // namespace OrvanRTC
