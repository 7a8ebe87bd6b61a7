/*
 * Turns smoothed powers into levels and follows one level from block to block, switching between
 * idle and active. Add widens the range seen, then passes the level to TrackSilence or
 * TrackActivity, which sum the moves since last_ and compare them with the limits; so last_ may
 * change only at the end of Add.
 */
#include "modules/audio_processing/aec/level_tracker.h"

#include <algorithm>
#include <cmath>

namespace OrvanRTC {
namespace {

// The range that levels of speech lie in; what is outside does not widen the range seen.
constexpr float kLoudest = 55, kQuietest = 18;
// After a first level of 30 the range is 30 - 50 = -20, so no rise can switch to active until
// other levels have opened it.
constexpr float kInitialMin = 50;

}  // namespace

float BinLevel(float power) { return 5 * std::log10(std::max(power, kPowerFloor)); }

float LowBandLevel(float power) {
  return 5 * std::log10(std::max(power, kPowerFloor) / kLevelBins);
}

void LevelTracker::SetActive(bool is_active) {
  is_active_ = is_active;
  rise_ = fall_ = 0;
}

void LevelTracker::TrackSilence(float level) {
  if (level <= last_) {
    fall_ += last_ - level;
    // Dips up to the margin keep the rise gathered so far.
    if (fall_ > limits_.margin) rise_ = fall_ = 0;
    return;
  }
  rise_ += level - last_;
  const float middle = (min_ + max_) / 2;
  const bool rose = (rise_ >= limits_.threshold && level >= middle) ||
                    (rise_ >= limits_.threshold / 2 && level >= limits_.floor && level > middle);
  if (rose && max_ - min_ > limits_.threshold) SetActive(true);
}

void LevelTracker::TrackActivity(float level) {
  if (level >= last_) {
    rise_ += level - last_;
    if (rise_ > limits_.margin) rise_ = fall_ = 0;
    return;
  }
  fall_ += last_ - level;
  const float middle = (min_ + max_) / 2;
  const bool fell = (fall_ >= limits_.threshold && level < middle) ||
                    (fall_ >= limits_.threshold / 2 && level < (min_ + max_) / 4) ||
                    level < min_ + limits_.margin;
  if (fell) SetActive(false);
}

void LevelTracker::Add(float level) {
  if (is_first_) {
    is_first_ = false;
    max_ = last_ = level;
    min_ = kInitialMin;
    return;
  }
  if (level > max_ && level < kLoudest) {
    max_ = level;
  } else if (level < min_ && level > kQuietest) {
    min_ = level;
  }
  if (is_active_) {
    TrackActivity(level);
  } else {
    TrackSilence(level);
  }
  last_ = level;
}

}  // namespace OrvanRTC
