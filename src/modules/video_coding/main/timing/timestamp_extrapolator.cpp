/*
 * Fits a line from local arrival time to the sender's timestamp and inverts it to tell when a
 * frame is due. Each update unwraps the timestamp, measures its distance from the line (the
 * residual) and corrects slope and offset by it. Long silence, timestamps that count anew and a
 * lasting change of delay throw the line away, and the same frame then begins the next one.
 * Methods ending in Locked expect the caller to hold the lock, which must not be taken twice.
 */
#include "modules/video_coding/main/timing/timestamp_extrapolator.h"

#include <algorithm>

#include "common/numbers.h"
#include "common/wrapping.h"
#include "modules/video_coding/main/timing/timestamp_wrap.h"

namespace OrvanRTC {
namespace {

constexpr double kTicksPerMs = 90;
constexpr double kSmallestSlope = 0.001;
constexpr double kInitialOffsetVariance = 1e10;
constexpr int32_t kStartUpPackets = 2;
constexpr int64_t kResetAfterMs = 10000;
constexpr double kLargestLead = 90000;  // ticks that a frame may come before its time
constexpr double kHeldUp = 90000;       // ticks that it comes late
// Of the detection of delay changes, in ticks.
constexpr double kAlarmThreshold = 60000;
// With errors cut at 7000, an update adds at most 400 to a sum, so an alarm takes at least 151
// updates in which the residual stays beyond this drift.
constexpr double kDrift = 6600;
constexpr double kMaxError = 7000;

}  // namespace

VCMTimestampExtrapolator::VCMTimestampExtrapolator(const Clock* clock, int32_t vcm_id, int32_t id)
    : clock_(clock), trace_(kModuleVideoCoding, (vcm_id << 16) + id) {
  ResetLocked();
}

void VCMTimestampExtrapolator::Reset() {
  std::lock_guard guard(lock_);
  ResetLocked();
}

void VCMTimestampExtrapolator::ResetLocked() {
  start_ms_ = previous_update_ms_ = clock_->NowMs();
  first_timestamp_ = 0;
  slope_ = kTicksPerMs;
  offset_ = 0;
  covariance_[0][0] = 1;
  covariance_[0][1] = covariance_[1][0] = 0;
  covariance_[1][1] = kInitialOffsetVariance;
  first_after_reset_ = true;
  previous_unwrapped_ = previous_checked_ = -1;
  wraps_ = 0;
  packets_ = 0;
  late_sum_ = early_sum_ = 0;
}

// The count of wraps follows the last timestamp seen by either an update or an extrapolation, so
// both must hold the lock.
int64_t VCMTimestampExtrapolator::Unwrap(uint32_t timestamp) {
  if (previous_checked_ >= 0) {
    wraps_ += TimestampWrap(timestamp, static_cast<uint32_t>(previous_checked_));
  }
  previous_checked_ = timestamp;
  return timestamp + int64_t{wraps_} * UINT32_MAX;  // a tick less than the range
}

// As senders do with another codec: nothing comes so long before its time, or overtaken by so much.
bool VCMTimestampExtrapolator::CountsAnew(uint32_t timestamp, int64_t arrival_ms) const {
  if (first_after_reset_) return false;
  const double step = TimestampDifference(timestamp, static_cast<uint32_t>(previous_unwrapped_));
  // How far the line says the timestamp should have moved since the last accepted frame, given the
  // time of arrival.
  const double expected = static_cast<double>(arrival_ms - start_ms_) * slope_ + offset_ +
                          static_cast<double>(first_timestamp_ - previous_unwrapped_);
  return step < -kLargestLead || step - expected > kLargestLead;
}

void VCMTimestampExtrapolator::Update(int64_t arrival_ms, uint32_t timestamp, bool trace) {
  std::lock_guard guard(lock_);
  UpdateLocked(arrival_ms, timestamp, trace);
}

void VCMTimestampExtrapolator::UpdateLocked(int64_t arrival_ms, uint32_t timestamp, bool trace) {
  const int64_t since_ms = arrival_ms - previous_update_ms_;
  if (since_ms > kResetAfterMs) {
    ResetLocked();
  } else {
    previous_update_ms_ = arrival_ms;
  }
  // This has to precede Unwrap: a reset clears the wrap count, and the frame must be unwrapped
  // against the new state.
  if (CountsAnew(timestamp, arrival_ms)) ResetLocked();
  const auto time = static_cast<double>(arrival_ms - start_ms_);
  const int64_t unwrapped = Unwrap(timestamp);
  if (previous_unwrapped_ >= 0 && unwrapped < previous_unwrapped_) return;  // reordered
  if (first_after_reset_) {
    // Lays the line through the first frame, whose residual is therefore 0 even if it arrived some
    // time before or after the start.
    offset_ = -slope_ * time;
    first_timestamp_ = static_cast<uint32_t>(unwrapped);
    first_after_reset_ = false;
  }
  const double residual =
      static_cast<double>(unwrapped - first_timestamp_) - time * slope_ - offset_;
  // What a standstill has held up says nothing of the way.
  const auto step = static_cast<double>(unwrapped - previous_unwrapped_);
  // Frames released in a burst lie far behind the line while their timestamps run more than twice
  // as fast as the clock. With 3000 ticks between frames that arrive 5 ms apart, 3000 exceeds 2 *
  // 90 * 5 = 900, and the line is left alone.
  if (-residual > kHeldUp && step > 2 * slope_ * static_cast<double>(since_ms)) {
    previous_unwrapped_ = unwrapped;
    return;
  }
  // The test comes first in the condition so that its sums also grow during the start-up.
  if (DelayChanged(residual, trace) && packets_ >= kStartUpPackets) {
    // The line has followed the change by its slope, too, and would leave the new way again.
    ResetLocked();
    // This goes only one level deep: after the reset the residual is 0 and the sums are empty, so
    // there can be no second alarm.
    UpdateLocked(arrival_ms, timestamp, trace);
    return;
  }

  auto& p = covariance_;
  const double p_h[2] = {p[0][0] * time + p[0][1], p[1][0] * time + p[1][1]};
  const double variance = 1 + time * p_h[0] + p_h[1];
  const double gain[2] = {p_h[0] / variance, p_h[1] / variance};
  slope_ += gain[0] * residual;
  offset_ += gain[1] * residual;
  // Taken before the loop, which overwrites the covariance that this product needs in its old
  // state.
  const double h_p[2] = {time * p[0][0] + p[1][0], time * p[0][1] + p[1][1]};
  for (int row = 0; row < 2; ++row) {
    for (int column = 0; column < 2; ++column) p[row][column] -= gain[row] * h_p[column];
  }

  previous_unwrapped_ = unwrapped;
  packets_ = std::min(packets_ + 1, kStartUpPackets);
  if (trace) {
    trace_.Debug("w[0]=%f w[1]=%f ts=%u tMs=%u", slope_, offset_, timestamp,
                 static_cast<uint32_t>(arrival_ms - start_ms_));
  }
}

int64_t VCMTimestampExtrapolator::ExtrapolateLocalTime(uint32_t timestamp) {
  std::lock_guard guard(lock_);
  const int64_t unwrapped = Unwrap(timestamp);
  if (packets_ == 0) return -1;
  double time;
  // One frame gives no slope, so the nominal rate is counted from the last update: 9000 ticks
  // later means 100 ms later.
  if (packets_ < kStartUpPackets) {
    time = static_cast<double>(previous_update_ms_) +
           static_cast<double>(unwrapped - previous_unwrapped_) / kTicksPerMs + 0.5;
  } else if (slope_ < kSmallestSlope) {
    return start_ms_;
  } else {
    // The line solved for time: with a slope of 90 and an offset of 0, a timestamp 18000 ticks
    // after the first falls 200 ms after the start.
    time = static_cast<double>(start_ms_) +
           (static_cast<double>(unwrapped - first_timestamp_) - offset_) / slope_ + 0.5;
  }
  return FloatTo<int64_t>(time);
}

// Sums up residuals beyond a drift that is normal; a lasting change makes one of the sums large.
bool VCMTimestampExtrapolator::DelayChanged(double residual, bool trace) {
  const double error = std::clamp(residual, -kMaxError, kMaxError);
  late_sum_ = std::max(late_sum_ + error - kDrift, 0.0);
  early_sum_ = std::min(early_sum_ + error + kDrift, 0.0);
  const bool alarm = late_sum_ > kAlarmThreshold || early_sum_ < -kAlarmThreshold;
  if (trace) trace_.Debug("g1=%f g2=%f alarm=%d", late_sum_, early_sum_, alarm);
  if (alarm) late_sum_ = early_sum_ = 0;
  return alarm;
}

}  // namespace OrvanRTC
