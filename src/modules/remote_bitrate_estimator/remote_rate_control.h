// Turns the state of the path and the incoming rate into an estimate of what the path can carry.
#ifndef MODULES_REMOTE_BITRATE_ESTIMATOR_REMOTE_RATE_CONTROL_H_
#define MODULES_REMOTE_BITRATE_ESTIMATOR_REMOTE_RATE_CONTROL_H_

#include <cstdint>

#include "modules/remote_bitrate_estimator/overuse_detector.h"

namespace OrvanRTC {

// Where the present rate lies, compared with those at which the path was overused before.
enum class RateControlRegion : int32_t { kNearMaximum = 0, kAboveMaximum = 1, kMaximumUnknown = 2 };

struct RateControlInput {
  BandwidthUsage usage = BandwidthUsage::kNormal;
  uint32_t incoming_bitrate = 0;
  double noise_variance = 1;
};

// Rates in bit/s, times in ms. Without a lock of its own.
class RemoteRateControl {
 public:
  RateControlRegion Update(const RateControlInput& input, int64_t now_ms);
  uint32_t UpdateBandwidthEstimate(int64_t now_ms);
  bool TimeToReduceFurther(int64_t now_ms, uint32_t incoming_bitrate) const;
  bool ValidEstimate() const { return initialised_; }
  uint32_t LatestEstimate() const { return current_bitrate_; }
  void SetRtt(uint32_t round_trip_ms) { round_trip_ms_ = round_trip_ms; }
  void Reset() { *this = {}; }

 private:
  enum class State { kHold, kIncrease, kDecrease };

  uint32_t ChangeBitrate(uint32_t bitrate, uint32_t incoming, double noise_variance,
                         int64_t now_ms);
  uint32_t Increase(uint32_t bitrate, float incoming_kbps, float deviation, double noise_variance,
                    int64_t now_ms, bool* recovery);
  uint32_t Decrease(uint32_t incoming, float incoming_kbps, float deviation, int64_t now_ms);
  void ChangeState(int64_t now_ms);
  void ChangeRegion(RateControlRegion region);
  double IncreaseFactor(int64_t now_ms, double response_time_ms, double noise_variance) const;
  void UpdateMaximumEstimate(float incoming_kbps);

  uint32_t current_bitrate_ = 30000000;
  uint32_t maximum_hold_rate_ = 0;
  float average_maximum_kbps_ = -1;  // -1: unknown
  float maximum_variance_ = 0.4f;    // relative to the average
  State state_ = State::kHold;
  RateControlRegion region_ = RateControlRegion::kMaximumUnknown;
  int64_t last_bitrate_change_ms_ = -1;
  RateControlInput input_;
  bool updated_ = false;
  int64_t first_incoming_ms_ = -1;
  bool initialised_ = false;
  float average_change_period_ms_ = 1000;
  int64_t last_change_ms_ = -1;
  float beta_ = 0.9f;
  uint32_t round_trip_ms_ = 200;
};

}  // namespace OrvanRTC

#endif  // MODULES_REMOTE_BITRATE_ESTIMATOR_REMOTE_RATE_CONTROL_H_
