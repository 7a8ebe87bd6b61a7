#include "modules/remote_bitrate_estimator/overuse_detector.h"

#include <algorithm>
#include <cmath>

#include "common/wrapping.h"

namespace OrvanRTC {
namespace {

constexpr double kProcessNoise[2] = {1e-10, 1e-2};
constexpr uint16_t kMaxDeltaCount = 1000;
constexpr size_t kHistoryLength = 60;
constexpr double kUsualFramePeriodMs = 1000.0 / 30;
constexpr double kOverusingTimeMs = 100;

}  // namespace

void OveruseDetector::Update(uint32_t packet_size, uint32_t send_timestamp,
                             int64_t arrival_time_ms) {
  last_packet_ms_ = arrival_time_ms;
  if (current_frame_.timestamp == -1) {
    current_frame_.timestamp = send_timestamp;
  } else if (send_timestamp != current_frame_.timestamp) {
    const auto current = static_cast<uint32_t>(current_frame_.timestamp);
    if (TimestampDifference(send_timestamp, current) < 0) return;
    if (previous_frame_.completion_ms >= 0) {
      const double timestamp_delta_ms =
          (current - static_cast<uint32_t>(previous_frame_.timestamp)) / 90.0;
      delta_count_ = std::min<uint16_t>(delta_count_ + 1, kMaxDeltaCount);
      UpdateKalman(current_frame_.completion_ms - previous_frame_.completion_ms, timestamp_delta_ms,
                   static_cast<double>(current_frame_.size) - previous_frame_.size);
    }
    previous_frame_ = current_frame_;
    current_frame_ = {0, -1, send_timestamp};
  }
  current_frame_.size += packet_size;
  current_frame_.completion_ms = arrival_time_ms;
}

void OveruseDetector::UpdateKalman(int64_t arrival_delta_ms, double timestamp_delta_ms,
                                   double size_delta) {
  const double frame_period_ms = MinimumFramePeriod(timestamp_delta_ms);
  const double delay_delta_ms = static_cast<double>(arrival_delta_ms) - timestamp_delta_ms;
  const double scale = frame_period_ms / kUsualFramePeriodMs;

  auto& e = covariance_;
  e[0][0] += kProcessNoise[0] * scale;
  e[1][1] += kProcessNoise[1] * scale;
  // A change of direction has to be followed quickly.
  if ((hypothesis_ == BandwidthUsage::kOverusing && offset_ < previous_offset_) ||
      (hypothesis_ == BandwidthUsage::kUnderusing && offset_ > previous_offset_)) {
    e[1][1] += 10 * kProcessNoise[1] * scale;
  }

  const double h[2] = {size_delta, 1};
  const double eh[2] = {e[0][0] * h[0] + e[0][1] * h[1], e[1][0] * h[0] + e[1][1] * h[1]};
  const double residual = delay_delta_ms - slope_ * h[0] - offset_;
  const bool stable =
      std::min<double>(delta_count_, kHistoryLength) * std::abs(offset_) < threshold_;
  if (stable) {
    const double limit = 3 * std::sqrt(noise_variance_);
    UpdateNoise(std::abs(residual) < limit ? residual : limit, frame_period_ms);
  }

  const double denominator = noise_variance_ + h[0] * eh[0] + h[1] * eh[1];
  const double gain[2] = {eh[0] / denominator, eh[1] / denominator};
  const double e00 = e[0][0];
  const double e01 = e[0][1];
  e[0][0] = (1 - gain[0] * h[0]) * e00 - gain[0] * h[1] * e[1][0];
  e[0][1] = (1 - gain[0] * h[0]) * e01 - gain[0] * h[1] * e[1][1];
  e[1][0] = e[1][0] * (1 - gain[1] * h[1]) - gain[1] * h[0] * e00;
  e[1][1] = e[1][1] * (1 - gain[1] * h[1]) - gain[1] * h[0] * e01;
  const bool positive =
      e[0][0] >= 0 && e[0][0] + e[1][1] >= 0 && e[0][0] * e[1][1] - e[0][1] * e[1][0] >= 0;
  if (!positive) ResetCovariance();  // rounding errors; also catches what is no number

  slope_ += gain[0] * residual;
  previous_offset_ = offset_;
  offset_ += gain[1] * residual;
  Detect(timestamp_delta_ms);
}

void OveruseDetector::ResetCovariance() {
  covariance_[0][0] = 100;
  covariance_[0][1] = covariance_[1][0] = 0;
  covariance_[1][1] = 0.1;
}

double OveruseDetector::MinimumFramePeriod(double timestamp_delta_ms) {
  double minimum_ms = timestamp_delta_ms;
  for (const double delta_ms : timestamp_deltas_ms_) minimum_ms = std::min(minimum_ms, delta_ms);
  if (timestamp_deltas_ms_.size() >= kHistoryLength) timestamp_deltas_ms_.pop_front();
  timestamp_deltas_ms_.push_back(timestamp_delta_ms);
  return minimum_ms;
}

void OveruseDetector::UpdateNoise(double residual, double minimum_frame_period_ms) {
  // Learns faster at the start.
  const double alpha = delta_count_ > 300 ? 0.002 : 0.01;
  const double beta = std::pow(1 - alpha, minimum_frame_period_ms * 30 / 1000);
  average_noise_ = beta * average_noise_ + (1 - beta) * residual;
  const double deviation = average_noise_ - residual;
  noise_variance_ = std::max(beta * noise_variance_ + (1 - beta) * deviation * deviation, 1e-7);
}

void OveruseDetector::Detect(double timestamp_delta_ms) {
  if (delta_count_ < 2) return;
  const double grown = std::min<double>(delta_count_, kHistoryLength) * offset_;
  if (std::abs(grown) <= threshold_) {
    hypothesis_ = BandwidthUsage::kNormal;
  } else if (offset_ <= 0) {
    hypothesis_ = BandwidthUsage::kUnderusing;
  } else {
    time_overusing_ms_ =
        time_overusing_ms_ == -1 ? timestamp_delta_ms / 2 : time_overusing_ms_ + timestamp_delta_ms;
    ++overuse_count_;
    if (time_overusing_ms_ > kOverusingTimeMs && overuse_count_ > 1 &&
        offset_ >= previous_offset_) {
      hypothesis_ = BandwidthUsage::kOverusing;
      time_overusing_ms_ = 0;
      overuse_count_ = 0;
    }
    return;
  }
  time_overusing_ms_ = -1;
  overuse_count_ = 0;
}

}  // namespace OrvanRTC
