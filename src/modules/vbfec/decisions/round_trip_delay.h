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

  int32_t Current() const { return current_; }
  int32_t Average() const { return average_; }
  int32_t LongTerm() const { return long_term_; }
  int32_t Minimum() const { return minimum_; }
  void SetMinimum(int32_t minimum);  // limited to what a minimum may be

 private:
  std::array<int32_t, 16> samples_ = {};
  uint32_t count_ = 0;  // of all samples; starts over at the ring's size
  bool filled_ = false;
  int64_t sum_ = 0;
  int32_t current_ = 0;
  int32_t average_ = 0;
  int32_t long_term_ = 0;
  int32_t minimum_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_DECISIONS_ROUND_TRIP_DELAY_H_
