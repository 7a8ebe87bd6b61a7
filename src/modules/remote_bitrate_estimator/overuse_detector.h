// Tells from the arrival times of a stream's frames whether a queue builds up on the way.
#ifndef MODULES_REMOTE_BITRATE_ESTIMATOR_OVERUSE_DETECTOR_H_
#define MODULES_REMOTE_BITRATE_ESTIMATOR_OVERUSE_DETECTOR_H_

#include <cstdint>
#include <deque>

namespace OrvanRTC {

// In ascending order of what it means for the rate.
enum class BandwidthUsage : int32_t { kNormal = 0, kUnderusing = 1, kOverusing = 2 };

// Estimates two values with a Kalman filter: how long a byte takes (the slope), and how much the
// delay between two frames has grown besides (the offset). Without a lock of its own.
class OveruseDetector {
 public:
  static constexpr double kInitialThreshold = 25;

  // send_timestamp is in 90 kHz units.
  void Update(uint32_t packet_size, uint32_t send_timestamp, int64_t arrival_time_ms);

  BandwidthUsage State() const { return hypothesis_; }
  double NoiseVariance() const { return noise_variance_; }
  int64_t LastPacketTime() const { return last_packet_ms_; }  // -1: none yet
  void SetThreshold(double threshold) { threshold_ = threshold; }

 private:
  struct FrameSample {
    uint32_t size = 0;  // bytes
    int64_t completion_ms = -1;
    int64_t timestamp = -1;
  };

  void UpdateKalman(int64_t arrival_delta_ms, double timestamp_delta_ms, double size_delta);
  void UpdateNoise(double residual, double minimum_frame_period_ms);
  void Detect(double timestamp_delta_ms);
  double MinimumFramePeriod(double timestamp_delta_ms);
  void ResetCovariance();

  FrameSample current_frame_;
  FrameSample previous_frame_;
  int64_t last_packet_ms_ = -1;
  uint16_t delta_count_ = 0;  // stops at 1000
  double slope_ = 8.0 / 512;
  double offset_ = 0;
  double previous_offset_ = 0;
  double covariance_[2][2] = {{100, 0}, {0, 0.1}};
  double average_noise_ = 0;
  double noise_variance_ = 50;
  double threshold_ = kInitialThreshold;
  std::deque<double> timestamp_deltas_ms_;  // the last 60
  double time_overusing_ms_ = -1;           // -1: not counting
  uint16_t overuse_count_ = 0;
  BandwidthUsage hypothesis_ = BandwidthUsage::kNormal;
};

}  // namespace OrvanRTC

#endif  // MODULES_REMOTE_BITRATE_ESTIMATOR_OVERUSE_DETECTOR_H_
