// Learns how the sender's 90 kHz clock runs against the local one, from when frames arrive.
#ifndef MODULES_VIDEO_CODING_MAIN_TIMING_TIMESTAMP_EXTRAPOLATOR_H_
#define MODULES_VIDEO_CODING_MAIN_TIMING_TIMESTAMP_EXTRAPOLATOR_H_

#include <cstdint>
#include <mutex>

#include "system_wrappers/clock.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// A Kalman filter with two states. Safe from any thread.
class VCMTimestampExtrapolator {
 public:
  VCMTimestampExtrapolator(const Clock* clock, int32_t vcm_id, int32_t id);

  void Reset();
  void Update(int64_t arrival_ms, uint32_t timestamp, bool trace);
  int64_t ExtrapolateLocalTime(uint32_t timestamp);  // ms; -1 before the first update

 private:
  void ResetLocked();
  void UpdateLocked(int64_t arrival_ms, uint32_t timestamp, bool trace);
  int64_t Unwrap(uint32_t timestamp);
  bool CountsAnew(uint32_t timestamp, int64_t arrival_ms) const;
  bool DelayChanged(double residual, bool trace);

  const Clock* const clock_;
  const Tracer trace_;

  std::mutex lock_;    // of all that follows
  double slope_ = 0;   // ticks per ms
  double offset_ = 0;  // ticks
  double covariance_[2][2] = {};
  int64_t start_ms_ = 0;
  int64_t previous_update_ms_ = 0;
  uint32_t first_timestamp_ = 0;
  int32_t wraps_ = 0;
  int64_t previous_unwrapped_ = -1;
  int64_t previous_checked_ = -1;  // for wraps
  bool first_after_reset_ = true;
  int32_t packets_ = 0;  // counted up to the start-up filter's length
  // Sums of how far arrivals drift away to either side, in ticks.
  double late_sum_ = 0;
  double early_sum_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_TIMING_TIMESTAMP_EXTRAPOLATOR_H_
