#include "modules/audio_device/win/wave_playout_pacer.h"

#include <algorithm>

#include "modules/audio_device/win/wave_counter.h"

namespace OrvanRTC {
namespace {

constexpr uint16_t kMaxThresholdMs = 150;
constexpr uint16_t kMaxMinThresholdMs = 65;
constexpr uint32_t kToleranceMs = 9;
constexpr int kLooksBetweenRises = 30;
constexpr int kLooksBeforeFall = 2000;
constexpr int kSlowCard = -200;  // of the drift filter
constexpr uint32_t kProbationMs = 10000;

}  // namespace

void WavePlayoutPacer::Reset() {
  check_interval_ms_ = 10;
  threshold_ms_ = 80;
  min_threshold_ms_ = 25;
  intro_ = true;
  looks_ = 1700;
  underruns_ = 0;
  distrust_ = 0;
  written_ = 0;
  last_written_ = 0;
  last_position_ = 0;
}

void WavePlayoutPacer::Start() {
  warning_ = false;
  drift_ = 0;
  last_difference_ms_ = 0;
  looks_until_filter_ = 20;
  last_filter_ms_ = 0;
}

void WavePlayoutPacer::FollowWrap(uint32_t position) {
  const int bits = CounterBits(last_position_);
  const bool has_wrapped = CounterHasWrapped(last_position_, position);
  if (has_wrapped) last_difference_ms_ = 0;  // the jump is not the card's clock
  if (has_wrapped && WrapNeedsCorrection(bits)) {
    trace_.Debug("msecleft() => wrap around occured: %d bits used by sound card)", bits);
    written_ -= uint32_t{1} << bits;
  } else if (last_written_ > 0x80000000 && written_ < 96000) {
    trace_.Debug("  msecleft() (wrap around occured after having used all 32 bits)");
  } else if (written_ < 96000 && position > 0x80000000) {
    trace_.Debug("  msecleft() (wrap around occured: correction of output is done)");
  }
  last_written_ = written_;
  last_position_ = position;
}

void WavePlayoutPacer::FilterDrift(uint32_t delay_ms, uint32_t position, uint32_t now_ms) {
  // After a dry card or a late look the figures say nothing about its clock for a while.
  if (delay_ms < 20 || now_ms - last_filter_ms_ > 40) looks_until_filter_ = 100;
  last_filter_ms_ = now_ms;
  if (position > 0) {
    const auto difference_ms = static_cast<int32_t>(position / kSamplesPerMs - now_ms);
    if (last_difference_ms_ != 0 && looks_until_filter_ == 0) {
      const auto step = static_cast<int32_t>(static_cast<uint32_t>(difference_ms) -
                                             static_cast<uint32_t>(last_difference_ms_));
      drift_ = drift_ * 990 / 1000 + std::clamp(step, -10000, 10000) * 10;
    }
    last_difference_ms_ = difference_ms;
  }
  if (looks_until_filter_ > 0) --looks_until_filter_;
  if (drift_ >= kSlowCard) {
    // One that only stood still for a moment looks slow once.
    if (distrusts_position() && now_ms - last_slow_ms_ > kProbationMs) {
      distrust_ = 0;
      min_threshold_ms_ = trusted_min_threshold_ms_;
    }
    return;
  }

  drift_ = 0;
  last_slow_ms_ = now_ms;
  if (!distrusts_position()) trusted_min_threshold_ms_ = min_threshold_ms_;
  ++distrust_;
  if (distrust_ == 1) {
    min_threshold_ms_ = 80;
  } else if (distrust_ == 2) {
    min_threshold_ms_ = 100;
  } else {
    trace_.Warning("further actions are required!");
  }
  if (warning_ || distrust_ == 1) {
    trace_.Warning("pending playout warning exists");
  }
  warning_ = true;
  trace_.Warning("kPlayoutWarning message posted: switching to alternative playout delay method");
}

uint32_t WavePlayoutPacer::MeasureDelay(uint32_t position, uint32_t queued_blocks,
                                        uint32_t now_ms) {
  FollowWrap(position);
  const uint32_t delay_ms = (written_ - position) / kSamplesPerMs;
  FilterDrift(delay_ms, position, now_ms);

  const uint32_t queued_ms = 10 * queued_blocks;
  if (int64_t{delay_ms} < int64_t{queued_ms} - 50 && delay_reports_++ % 20 == 0) {
    trace_.Warning("writtenSamples=%u, playedSamples=%u, msecInPlayoutBuffer=%u, ms_Header=%u",
                   written_, position, delay_ms, queued_ms);
  }
  if (distrusts_position()) return queued_ms;
  if (queued_ms >= delay_ms) return delay_ms;
  if (delay_reports_++ % 100 == 0) {
    trace_.Warning(
        "_no_of_msecleft_warnings=%i, msecInPlayoutBuffer=%u ms_Header=%u (minBuffer=%u "
        "buffersize=%u writtenSamples=%u playedSamples=%u)",
        delay_reports_, delay_ms, queued_ms, min_threshold_ms_, threshold_ms_, written_, position);
  }
  return queued_ms > 6 ? queued_ms - 6 : 0;
}

void WavePlayoutPacer::RaiseThresholds(uint16_t min_by_ms, uint16_t by_ms, uint16_t looks) {
  min_threshold_ms_ += min_by_ms;
  threshold_ms_ += by_ms;
  looks_ = looks;
  trace_.Debug("New playout states (er=0, erZero=%d): minPlayBufDelay=%u, playBufDelay=%u",
               underruns_, min_threshold_ms_, threshold_ms_);
}

bool WavePlayoutPacer::NeedsBlock(uint32_t delay_ms, uint16_t fixed_threshold_ms) {
  ++looks_;
  const uint32_t threshold_ms = fixed_threshold_ms > 0 ? fixed_threshold_ms : threshold_ms_;
  if (delay_ms >= threshold_ms + kToleranceMs) {
    if (delay_ms == threshold_ms + kToleranceMs) return false;
    underruns_ = 0;
    check_interval_ms_ = 2;
    trace_.Debug("Need to check playout buffer more often (dT=%u, remTimeMS=%u)",
                 check_interval_ms(), delay_ms);
    return false;
  }

  check_interval_ms_ = 5;
  const bool may_rise = looks_ > kLooksBetweenRises;
  if (delay_ms == 0) {
    if (!may_rise) return true;
    ++underruns_;
    if (underruns_ == 1) {
      RaiseThresholds(10, 15, 50);
    } else if (underruns_ == 2) {
      RaiseThresholds(20, 15, 50);
    } else {
      RaiseThresholds(25, 30, 0);
      underruns_ = 0;
    }
  } else if (delay_ms < min_threshold_ms_) {
    if (!may_rise) return true;
    threshold_ms_ += 10;
    if (!intro_) looks_ = 0;
    trace_.Debug("Playout threshold is increased: playBufDelay=%u", threshold_ms_);
  } else {
    underruns_ = 0;
    if (delay_ms + kToleranceMs >= threshold_ms) check_interval_ms_ = 10;
  }
  return true;
}

void WavePlayoutPacer::Adapt() {
  if (looks_ > kLooksBeforeFall) {
    intro_ = false;
    --threshold_ms_;
    looks_ = kLooksBeforeFall - 10;
    trace_.Debug("Playout threshold is decreased: playBufDelay=%u", threshold_ms_);
  }
  if (threshold_ms_ < min_threshold_ms_) {
    threshold_ms_ = min_threshold_ms_;
    trace_.Debug("Playout threshold is limited to %u", threshold_ms_);
  }
  if (threshold_ms_ > kMaxThresholdMs) {
    threshold_ms_ = kMaxThresholdMs;
    trace_.Debug("Playout threshold is limited to %d", kMaxThresholdMs);
  }
  if (min_threshold_ms_ > kMaxMinThresholdMs && !distrusts_position()) {
    min_threshold_ms_ = kMaxMinThresholdMs;
    trace_.Debug("Minimum playout threshold is limited to %d", kMaxMinThresholdMs);
  }
}

}  // namespace OrvanRTC
