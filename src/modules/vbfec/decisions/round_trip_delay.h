// The delay from encoding a frame to the report that it arrived, smoothed over 16 of them.
#ifndef MODULES_VBFEC_DECISIONS_ROUND_TRIP_DELAY_H_
#define MODULES_VBFEC_DECISIONS_ROUND_TRIP_DELAY_H_

#include <array>
#include <cstdint>

namespace OrvanRTC {

// All in ms; without a lock of its own.
class RoundTripDelay {
 public:
  enum class Verdict {
    kUnknown,  // fewer than 16 samples
    kUsual,
    kGrownMuch,  // the sender should think about its rate at once
  };
  Verdict Add(int32_t sample);

  int32_t Average() const { return average_; }

 private:
  std::array<int32_t, 16> samples_ = {};
  uint32_t count_ = 0;  // of all samples; starts over at the ring's size
  int64_t sum_ = 0;
  int32_t average_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_DECISIONS_ROUND_TRIP_DELAY_H_
