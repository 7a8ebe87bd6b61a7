// What a device says of its delay at the start of a call, once it says so steadily.
#ifndef MODULES_AUDIO_PROCESSING_UTILITY_START_DELAY_H_
#define MODULES_AUDIO_PROCESSING_UTILITY_START_DELAY_H_

#include <algorithm>
#include <cstdlib>

namespace OrvanRTC {

class StartDelay {
 public:
  // Once a block, until it answers true: the delay is known. frames is the length of the block in
  // frames of 80 samples, rate_factor the rate / 8000.
  bool Measure(int device_delay_ms, int frames, int rate_factor) {
    ++blocks_seen_;
    if (steady_readings_ == 0) {
      first_reading_ms_ = device_delay_ms;
      sum_ms_ = 0;
    }
    // A fifth of the delay, at least 8 ms.
    if (5 * std::abs(first_reading_ms_ - device_delay_ms) < std::max(device_delay_ms, 40)) {
      sum_ms_ += device_delay_ms;
      ++steady_readings_;
    } else {
      steady_readings_ = 0;
    }
    if (steady_readings_ * frames > 5 * rate_factor) return true;
    if (blocks_seen_ * frames <= 50 * rate_factor) return false;
    is_steady_ = false;
    sum_ms_ = device_delay_ms;
    steady_readings_ = 1;
    return true;
  }

  // The delay is the mean of these readings: the last one alone when they never were steady.
  bool is_steady() const { return is_steady_; }
  int sum_ms() const { return sum_ms_; }
  int readings() const { return steady_readings_; }

 private:
  int blocks_seen_ = 0;
  int steady_readings_ = 0;
  int first_reading_ms_ = 0, sum_ms_ = 0;
  bool is_steady_ = true;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_UTILITY_START_DELAY_H_
