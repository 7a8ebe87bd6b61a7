/*
 * Estimates how much delay a receiver must allow for frames that arrive unevenly. A line relates
 * the change in frame size to the extra delay, and what it does not explain is treated as noise.
 * For each frame UpdateEstimate first updates the sizes, then measures the deviation from the
 * line, and corrects the noise and mostly the line with it. GetJitterEstimate combines the line,
 * the noise and, after repeated NACKs, the round trip. It all rests on state_, which has no lock
 * here.
 */
#include "modules/video_coding/main/timing/jitter_estimator.h"

#include <algorithm>
#include <cmath>

#include "common/numbers.h"

namespace OrvanRTC {
namespace {

constexpr double kSizeFilterFactor = 0.97;
constexpr double kMaxSizeDecay = 0.995;
constexpr uint32_t kMaxNoiseCount = 400;
constexpr double kSmallestSlope = 1e-6;
constexpr uint32_t kNackLimit = 3;
// In standard deviations.
constexpr double kDelayOutlier = 15;
constexpr double kSizeOutlier = 3;
constexpr double kNoiseDeviations = 2.33;
constexpr double kNoiseOffsetMs = 30;
constexpr double kProcessNoise[2] = {2.5e-10, 1e-10};  // of slope and offset
constexpr uint32_t kStartUpSizes = 5;
constexpr uint32_t kStartUpUpdates = 30;
constexpr double kOperatingSystemJitterMs = 10;
constexpr double kMaxEstimateMs = 10000;
constexpr int64_t kLongestJitterMs = 1000;  // beyond it the way stood still

}  // namespace

VCMJitterEstimator::VCMJitterEstimator(int32_t vcm_id, int32_t receiver_id)
    : trace_(kModuleVideoCoding, (vcm_id << 16) + receiver_id) {}

// Takes over sizes, counters and the line's covariance, but keeps its own slope, offset and noise
// variance.
void VCMJitterEstimator::CopyFrom(const VCMJitterEstimator& other) {
  const State own = state_;
  state_ = other.state_;
  state_.slope = own.slope;
  state_.offset = own.offset;
  state_.noise_variance = own.noise_variance;
}

void VCMJitterEstimator::UpdateEstimate(int64_t frame_delay_ms, uint32_t frame_bytes,
                                        bool incomplete) {
  trace_.Debug("Jitter estimate updated with: frameSize=%d frameDelayMS=%d",
               static_cast<int32_t>(frame_bytes), static_cast<int32_t>(frame_delay_ms));
  if (frame_bytes == 0) return;
  State& s = state_;
  // The cast gives the change its sign: 1000 bytes after 3000 are -2000.
  const auto size_change = static_cast<int32_t>(frame_bytes - s.previous_size);
  UpdateSizes(frame_bytes, incomplete);
  const bool first = s.previous_size == 0;
  s.previous_size = frame_bytes;
  // A first frame has nothing to be compared with. It and a frame after a standstill count for the
  // sizes only.
  if (first || frame_delay_ms > kLongestJitterMs) return;

  const double deviation = Deviation(frame_delay_ms, size_change);
  const double outlier = kDelayOutlier * std::sqrt(s.noise_variance);
  // Large frames are late because they are large, which is what the line is about.
  if (std::fabs(deviation) < outlier ||
      frame_bytes > s.average_size + kSizeOutlier * std::sqrt(s.size_variance)) {
    UpdateNoise(deviation, incomplete);
    // A frame much smaller than the one before may have waited behind it.
    if ((!incomplete || deviation >= 0) && size_change > -0.25 * s.max_size) {
      // With a largest size of 8000, a frame smaller by 2000 bytes or more does not reach this.
      UpdateLine(frame_delay_ms, size_change);
    }
  } else {
    // An outlier counts as noise only up to the limit and leaves the line alone. With a variance
    // of 4 the limit is 30 ms, so a deviation of 80 enters as 30.
    UpdateNoise(deviation >= 0 ? outlier : -outlier, incomplete);
  }

  if (s.updates >= kStartUpUpdates) {
    s.filtered_estimate = Estimate();
  } else {
    ++s.updates;
  }
  trace_.Debug("Framesize statistics: max=%f average=%f", s.max_size, s.average_size);
  trace_.Debug("The estimated slope is: theta=(%f, %f)", s.slope, s.offset);
  trace_.Debug("Random jitter: mean=%f variance=%f", s.average_noise, s.noise_variance);
  trace_.Debug("Current jitter estimate: %f", s.filtered_estimate);
  trace_.Debug("Current max RTT: %u", s.rtt_filter.RttMs());
}

void VCMJitterEstimator::UpdateSizes(uint32_t frame_bytes, bool incomplete) {
  State& s = state_;
  if (s.start_up_sizes < kStartUpSizes) {
    s.start_up_sum += frame_bytes;
    ++s.start_up_sizes;
  } else if (s.start_up_sizes == kStartUpSizes) {
    // The sixth frame sets the average to the mean of the first five, and the filter below goes on
    // from there.
    s.average_size = static_cast<double>(s.start_up_sum) / kStartUpSizes;
    ++s.start_up_sizes;
  }
  // An incomplete frame would pull the average down. If it is already above the average, its size
  // still says something.
  if (!incomplete || frame_bytes > s.average_size) {
    const double average =
        kSizeFilterFactor * s.average_size + (1 - kSizeFilterFactor) * frame_bytes;
    // Key frames do not raise the average.
    if (frame_bytes < s.average_size + 2 * std::sqrt(s.size_variance)) s.average_size = average;
    const double error = frame_bytes - average;
    s.size_variance = std::max(
        kSizeFilterFactor * s.size_variance + (1 - kSizeFilterFactor) * error * error, 1.0);
  }
  // The maximum fades by half a percent a frame: after 10000, a frame of 4000 leaves 9950.
  s.max_size = std::max(kMaxSizeDecay * s.max_size, static_cast<double>(frame_bytes));
}

void VCMJitterEstimator::UpdateNoise(double deviation_ms, bool incomplete) {
  State& s = state_;
  // The weight of the past grows with the count, from 0 at a count of 1 to 399/400 at the limit.
  // The count must not be 0.
  const double alpha = (s.noise_count - 1.0) / s.noise_count;
  s.noise_count = std::min(s.noise_count + 1, kMaxNoiseCount);
  const double error = deviation_ms - s.average_noise;
  const double variance = alpha * s.noise_variance + (1 - alpha) * error * error;
  // An incomplete frame may raise the noise but not lower it.
  if (!incomplete || variance > s.noise_variance) {
    s.average_noise = alpha * s.average_noise + (1 - alpha) * deviation_ms;
    s.noise_variance = variance;
  }
  s.noise_variance = std::max(s.noise_variance, 1.0);
}

// A Kalman step for slope and offset, where the size change and 1 are the factors of the two.
void VCMJitterEstimator::UpdateLine(int64_t frame_delay_ms, int32_t size_change) {
  State& s = state_;
  auto& covariance = s.line_covariance;
  covariance[0][0] += kProcessNoise[0];
  covariance[1][1] += kProcessNoise[1];
  if (s.max_size < 1) return;
  const double change = size_change;
  const double m_h[2] = {covariance[0][0] * change + covariance[0][1],
                         covariance[1][0] * change + covariance[1][1]};
  // Small changes of the size say little about the channel's rate.
  const double sigma = std::max(
      (300 * std::exp(-std::fabs(change) / s.max_size) + 1) * std::sqrt(s.noise_variance), 1.0);
  const double denominator = change * m_h[0] + m_h[1] + sigma;
  if (std::fabs(denominator) < 1e-9) return;
  const double gain[2] = {m_h[0] / denominator, m_h[1] / denominator};
  const double residual = Deviation(frame_delay_ms, size_change);
  // The slope stays positive, so a larger frame is not expected to be faster.
  s.slope = std::max(s.slope + gain[0] * residual, kSmallestSlope);
  s.offset += gain[1] * residual;

  // The first row is overwritten in the loop, but the second still needs its old values.
  const double row[2] = {covariance[0][0], covariance[0][1]};
  for (int column = 0; column < 2; ++column) {
    covariance[0][column] = (1 - gain[0] * change) * row[column] - gain[0] * covariance[1][column];
    covariance[1][column] = covariance[1][column] * (1 - gain[1]) - gain[1] * change * row[column];
  }
}

double VCMJitterEstimator::Deviation(int64_t frame_delay_ms, int32_t size_change) const {
  // A delay of 30 ms, a change of 2000 bytes, a slope of 0.01 and an offset of 2 leave 8 ms.
  return static_cast<double>(frame_delay_ms) - (size_change * state_.slope + state_.offset);
}

double VCMJitterEstimator::Estimate() {
  State& s = state_;
  const double noise =
      std::max(kNoiseDeviations * std::sqrt(s.noise_variance) - kNoiseOffsetMs, 1.0);
  double estimate = s.slope * (s.max_size - s.average_size) + noise;
  // As the noise is at least 1, this happens only while the largest size is below the average.
  if (estimate < 1) estimate = s.previous_estimate <= 0.01 ? 1 : s.previous_estimate;
  s.previous_estimate = std::min(estimate, kMaxEstimateMs);
  return s.previous_estimate;
}

void VCMJitterEstimator::FrameNacked() {
  state_.nack_count = std::min(state_.nack_count + 1, kNackLimit);
}

uint32_t VCMJitterEstimator::GetJitterEstimate(double rtt_multiplier) {
  // Estimate also stores its result, so asking changes the state.
  double jitter = std::max(Estimate() + kOperatingSystemJitterMs, state_.filtered_estimate);
  // From the third NACK on, waiting for a repeated packet is included.
  if (state_.nack_count >= kNackLimit) jitter += state_.rtt_filter.RttMs() * rtt_multiplier;
  return FloatTo<uint32_t>(jitter + 0.5);
}

}  // namespace OrvanRTC
