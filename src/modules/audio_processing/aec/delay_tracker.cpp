#include "modules/audio_processing/aec/delay_tracker.h"

#include <algorithm>
#include <cstdlib>

namespace OrvanRTC {
namespace {

constexpr int kMaxStartupPartitions = 62;
constexpr int kCheckBlocks = 500;
constexpr int kChecksOnHold = 2;       // after a correction
constexpr int kKeptDelayMs = 16;       // what a correction leaves for the filter; see kMaxJitterMs
constexpr int kGoodQuality = 9000;     // Q14
constexpr int kBetterQuality = 10000;  // for an echo out of the filter's reach
constexpr int kMaxCorrectionMs = 599;  // at which it stops
// The far end cannot be read before it is played. Any closer, the core moves it back each time.
constexpr int kMinDelayMs = 10, kMinDelayAt8000HzMs = 16;
constexpr int kMaxChangeBlocks = 25;
// A jump of the delay beyond both means lost sound. Which device comes first changes it by 10 ms.
constexpr int kMaxJitterMs = 12;
constexpr float kMaxJitter = 4;  // times the usual one
// Limits of the smoothed delay, above the one that the core works with.
constexpr int kTooLittle = 96, kTooMuch = 224, kKeptDelay = 160;  // samples

}  // namespace

void DelayTracker::EnableCorrection(bool early) {
  corrects_ = true;
  corrects_early_ |= early;
}

void DelayTracker::MeasureAtStart(AecCore* core, int device_delay_ms, int frames) {
  if (is_measuring_) {
    if (!start_delay_.Measure(device_delay_ms, frames, rate_factor_)) return;
    is_measuring_ = false;
    // Rather too few partitions than too many: the filter reaches back, not forward.
    const int scaled_ms = start_delay_.sum_ms() * rate_factor_;
    startup_partitions_ = start_delay_.is_steady()
                              ? scaled_ms * 24 / (start_delay_.readings() * 256)
                              : scaled_ms * 3 / 40;
    startup_partitions_ = std::min(startup_partitions_, kMaxStartupPartitions);
  }
  const int excess = RtcAec_system_delay(core) / kEchoBlock - startup_partitions_;
  if (excess < 0) return;  // wait for more of the far end
  if (excess > 0) RtcAec_MoveFarReadPtr(core, excess);
  is_starting_ = false;
}

void DelayTracker::Update(AecCore* core, int device_delay_ms, bool far_is_resampled,
                          int return_loss_db) {
  // What was corrected for one device may be too much for the next, which states less. It stays
  // until an echo is found elsewhere: the value may only drop out for a moment.
  const int least_ms = (rate_factor_ == 1 ? kMinDelayAt8000HzMs : kMinDelayMs) - device_delay_ms;
  int used_ms = std::max(correction_ms_, least_ms);
  const int wanted_ms = used_ms + FindCorrection(core, device_delay_ms + used_ms, return_loss_db);
  const int shift_ms = std::clamp(wanted_ms, least_ms, kMaxCorrectionMs) - used_ms;
  if (shift_ms != 0) {
    used_ms += shift_ms;
    correction_ms_ = used_ms;
    checks_on_hold_ = kChecksOnHold;
    smoothed_delay_ += rate_factor_ * 8 * shift_ms;
    known_delay_ += rate_factor_ * 8 * shift_ms;
  }

  int delay = (device_delay_ms + used_ms) * rate_factor_ * 8 - RtcAec_system_delay(core) +
              kAecFrame * rate_factor_;
  if (far_is_resampled) --delay;
  const auto jitter = static_cast<float>(std::abs(delay - smoothed_delay_));
  const auto least = static_cast<float>(kMaxJitterMs * rate_factor_ * 8);
  if (jitter > std::max(least, kMaxJitter * usual_jitter_)) RtcAec_DoubtFilter(core);
  usual_jitter_ += 0.002f * (jitter - usual_jitter_);
  if (delay < kEchoBlock) {
    // After a correction all at once, else step by step: the devices may only have been late.
    const bool is_corrected = shift_ms != 0;
    const int blocks = is_corrected ? (2 * kEchoBlock - 1 - delay) / kEchoBlock : 1;
    delay += RtcAec_MoveFarReadPtr(core, blocks) * kEchoBlock;
    if (is_corrected) {
      smoothed_delay_ = delay;
      known_delay_ = std::max(known_delay_, 0);
    }
  }
  FollowBuffer(delay);
}

void DelayTracker::FollowBuffer(int delay) {
  smoothed_delay_ = std::max(0, (8 * smoothed_delay_ + 2 * delay) / 10);
  const int difference = smoothed_delay_ - known_delay_;
  if (difference > kTooMuch) {
    change_blocks_ = last_difference_ < kTooLittle ? 0 : change_blocks_ + 1;
  } else if (difference < kTooLittle && known_delay_ > 0) {
    change_blocks_ = last_difference_ > kTooMuch ? 0 : change_blocks_ + 1;
  } else {
    change_blocks_ = 0;
  }
  last_difference_ = difference;
  if (change_blocks_ <= kMaxChangeBlocks) return;
  // The smoothed delay still shows a moment in which the devices were late: what is changed is what
  // the delay at hand agrees with.
  if (difference > kTooMuch && delay - known_delay_ > kTooMuch) {
    known_delay_ = std::min(smoothed_delay_, delay) - kKeptDelay;
  } else if (difference < kTooLittle && delay - known_delay_ < kTooLittle) {
    known_delay_ = std::max(0, std::max(smoothed_delay_, delay) - kKeptDelay);
  }
}

int DelayTracker::FindCorrection(AecCore* core, int delay_ms, int return_loss_db) {
  int estimate_ms = 0;
  if (corrects_ && RtcAec_TakeMovedEcho(core, &estimate_ms)) {
    // A tone that repeats seems to be heard before it is played.
    return delay_ms + estimate_ms < 0 ? 0 : estimate_ms - kKeptDelayMs;
  }
  if (!CheckEstimate(core, delay_ms, return_loss_db, &estimate_ms)) return 0;
  return estimate_ms < 0 || estimate_ms >= 20 ? estimate_ms - kKeptDelayMs : 0;
}

// The estimate says by how much the echo lies behind the far end as the core reads it now.
bool DelayTracker::CheckEstimate(AecCore* core, int delay_ms, int return_loss_db,
                                 int* estimate_ms) {
  bool is_wanted = false;
  if (corrects_early_ && !first_check_done_) {
    int quality = 0;
    RtcAec_GetDelayEstimate(core, estimate_ms, &quality);
    is_wanted = *estimate_ms > 20 && *estimate_ms < 400 && quality > kGoodQuality &&
                RtcAec_MissesEcho(core);
    first_check_done_ = is_wanted;
  }
  if (check_blocks_ < kCheckBlocks) {
    ++check_blocks_;
    return is_wanted;
  }
  check_blocks_ = 0;

  int quality = 0, deviation_ms = -1;
  float fraction_poor = 0;
  RtcAec_GetDelayEstimate(core, estimate_ms, &quality);
  // Without a log the values stay as they are.
  RtcAec_GetDelayMetricsCore(core, estimate_ms, &deviation_ms, &fraction_poor);
  // The early correction stays ahead until two checks, which have to agree, have heard the far end.
  if (fraction_poor >= 0 && last_fraction_poor_ >= 0) first_check_done_ = true;
  if (AgreesWithLastCheck(*estimate_ms, deviation_ms, fraction_poor, quality)) is_wanted = true;

  if (checks_on_hold_ > 0) {
    --checks_on_hold_;
    return false;
  }
  const int total_ms = delay_ms + *estimate_ms;
  const bool has_strong_loss = return_loss_db >= 35 || return_loss_db == -100;
  const bool is_vague = has_strong_loss && fraction_poor > 0.5f && deviation_ms > 8;
  return is_wanted && corrects_ && total_ms >= 0 && total_ms <= 800 && !is_vague &&
         RtcAec_MayHaveEchoAt(core, *estimate_ms);
}

bool DelayTracker::AgreesWithLastCheck(int estimate_ms, int deviation_ms, float fraction_poor,
                                       int quality) {
  const bool is_steady = deviation_ms < 5;
  const bool is_unchanged =
      std::abs(estimate_ms - last_estimate_ms_) < 5 && fraction_poor == last_fraction_poor_;
  const bool is_far_off = estimate_ms < 0 || estimate_ms > 23;
  bool agrees = fraction_poor == 1 && is_steady && last_quality_ > kBetterQuality;
  if (is_far_off && is_unchanged && is_steady) {
    const bool is_unanimous = fraction_poor == 0 || fraction_poor == 1;
    const bool is_certain = last_quality_ > kGoodQuality && quality > kGoodQuality;
    agrees = is_unanimous && (is_certain || agrees);
  }
  last_estimate_ms_ = estimate_ms;
  last_quality_ = quality;
  last_fraction_poor_ = fraction_poor;
  return agrees;
}

}  // namespace OrvanRTC
