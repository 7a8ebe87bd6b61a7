/*
 * Blends round-trip times into a running average and variance and keeps the largest, which is the
 * value handed out. A sample that fails the jump test is taken back out of the average and
 * variance; one that passes goes on to the drift test. Once either test has gathered five
 * suspects, the filter starts over from those five.
 */
#include "modules/video_coding/main/timing/rtt_filter.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numeric>

namespace OrvanRTC {
namespace {

constexpr uint32_t kMaxRttMs = 3000;
constexpr uint32_t kMaxFilterCount = 35;
constexpr uint32_t kFilterCountAfterDetection = 6;
// In standard deviations.
constexpr double kJumpThreshold = 2.5;
constexpr double kDriftThreshold = 3.5;

}  // namespace

void VCMRttFilter::Update(uint32_t rtt_ms, const Tracer& trace) {
  if (!got_non_zero_ && rtt_ms == 0) return;
  got_non_zero_ = true;
  rtt_ms = std::min(rtt_ms, kMaxRttMs);
  // The count is 1 at first, so the factor is 0 and the first sample becomes the average. At the
  // cap of 35 a new sample weighs 1/35.
  const double factor = (filter_count_ - 1.0) / filter_count_;
  filter_count_ = std::min(filter_count_ + 1, kMaxFilterCount);

  const double old_average = average_;
  const double old_variance = variance_;
  average_ = factor * average_ + (1 - factor) * rtt_ms;
  const double error = rtt_ms - average_;
  variance_ = factor * variance_ + (1 - factor) * error * error;
  max_ = std::max(max_, rtt_ms);
  if (JumpDetection(rtt_ms, trace)) {
    DriftDetection(rtt_ms, trace);
  } else {  // perhaps an outlier
    average_ = old_average;
    variance_ = old_variance;
  }
  trace.Debug("RttFilter Update: sample=%u avgRtt=%f varRtt=%f maxRtt=%u", rtt_ms, average_,
              variance_, max_);
}

bool VCMRttFilter::JumpDetection(uint32_t rtt_ms, const Tracer& trace) {
  const double difference = average_ - rtt_ms;
  if (std::fabs(difference) <= kJumpThreshold * std::sqrt(variance_)) {
    jump_count_ = 0;
    return true;
  }
  const int32_t sign = difference >= 0 ? 1 : -1;
  // A jump needs five samples on the same side, so a change of side drops the run. The count is
  // reset on reaching 5, which keeps the index within 0 to 4.
  if (sign != (jump_count_ >= 0 ? 1 : -1)) jump_count_ = 0;
  jumps_[static_cast<size_t>(std::abs(jump_count_))] = rtt_ms;
  jump_count_ += sign;
  if (std::abs(jump_count_) < kDetectionSamples) return false;
  BeginAnew(jumps_);
  jump_count_ = 0;
  trace.Debug("Detected an RTT jump");
  return true;
}

void VCMRttFilter::DriftDetection(uint32_t rtt_ms, const Tracer& trace) {
  if (max_ - average_ <= kDriftThreshold * std::sqrt(variance_)) {
    drift_count_ = 0;
    return;
  }
  drifts_[static_cast<size_t>(drift_count_++)] = rtt_ms;
  if (drift_count_ < kDetectionSamples) return;
  BeginAnew(drifts_);
  drift_count_ = 0;
  trace.Debug("Detected an RTT drift");
}

// The variance is kept. With the count at 6 the next sample weighs 1/6, so the average can still
// move quickly.
void VCMRttFilter::BeginAnew(const Samples& samples) {
  average_ = std::accumulate(samples.begin(), samples.end(), 0.0) / kDetectionSamples;
  max_ = *std::max_element(samples.begin(), samples.end());
  filter_count_ = kFilterCountAfterDetection;
}

}  // namespace OrvanRTC
