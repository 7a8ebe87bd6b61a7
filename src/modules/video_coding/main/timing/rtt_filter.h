// Smooths round-trip times and notices when they change for good.
#ifndef MODULES_VIDEO_CODING_MAIN_TIMING_RTT_FILTER_H_
#define MODULES_VIDEO_CODING_MAIN_TIMING_RTT_FILTER_H_

#include <array>
#include <cstdint>

#include "system_wrappers/tracer.h"

namespace OrvanRTC {

class VCMRttFilter {
 public:
  void Reset() { *this = {}; }
  void Update(uint32_t rtt_ms, const Tracer& trace);
  uint32_t RttMs() const { return max_; }  // the largest one

 private:
  static constexpr int32_t kDetectionSamples = 5;
  using Samples = std::array<uint32_t, kDetectionSamples>;

  bool JumpDetection(uint32_t rtt_ms, const Tracer& trace);
  void DriftDetection(uint32_t rtt_ms, const Tracer& trace);
  void BeginAnew(const Samples& samples);

  bool got_non_zero_ = false;
  double average_ = 0;
  double variance_ = 0;
  uint32_t max_ = 0;
  uint32_t filter_count_ = 1;
  int32_t jump_count_ = 0;  // its sign is the direction
  int32_t drift_count_ = 0;
  Samples jumps_ = {};
  Samples drifts_ = {};
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_TIMING_RTT_FILTER_H_
