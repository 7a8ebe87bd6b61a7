// How much delay the jitter buffer needs, from the sizes and delays of the frames.
#ifndef MODULES_VIDEO_CODING_MAIN_TIMING_JITTER_ESTIMATOR_H_
#define MODULES_VIDEO_CODING_MAIN_TIMING_JITTER_ESTIMATOR_H_

#include <cstdint>

#include "modules/video_coding/main/timing/rtt_filter.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// A frame's delay is taken for a line over the change of its size (the channel's rate and its
// queue, which a Kalman filter follows) plus noise. The jitter buffer's lock guards it.
class VCMJitterEstimator {
 public:
  VCMJitterEstimator(int32_t vcm_id, int32_t receiver_id);

  void Reset() { state_ = {}; }
  // Everything but the line itself and the variance of the noise.
  void CopyFrom(const VCMJitterEstimator& other);

  void UpdateEstimate(int64_t frame_delay_ms, uint32_t frame_bytes, bool incomplete);
  void FrameNacked();
  void ResetNackCount() { state_.nack_count = 0; }
  void UpdateRtt(uint32_t rtt_ms) { state_.rtt_filter.Update(rtt_ms, trace_); }
  // ms. The multiplier says how much of a round trip retransmissions add.
  uint32_t GetJitterEstimate(double rtt_multiplier);

 private:
  struct State {
    double slope = 1 / (512e3 / 8);  // ms per byte
    double offset = 0;               // ms
    double noise_variance = 4;       // ms^2
    double line_covariance[2][2] = {{1e-4, 0}, {0, 1e2}};
    // Of frame sizes, in bytes.
    double average_size = 500;
    double size_variance = 100;
    double max_size = 500;
    uint32_t start_up_sum = 0;
    uint32_t start_up_sizes = 0;
    uint32_t previous_size = 0;
    double previous_estimate = -1;
    double average_noise = 0;
    uint32_t noise_count = 1;
    double filtered_estimate = 0;
    uint32_t updates = 0;  // counted up to the start-up's length
    uint32_t nack_count = 0;
    VCMRttFilter rtt_filter;
  };

  void UpdateSizes(uint32_t frame_bytes, bool incomplete);
  void UpdateNoise(double deviation_ms, bool incomplete);
  void UpdateLine(int64_t frame_delay_ms, int32_t size_change);
  double Deviation(int64_t frame_delay_ms, int32_t size_change) const;
  double Estimate();

  const Tracer trace_;
  State state_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_TIMING_JITTER_ESTIMATOR_H_
