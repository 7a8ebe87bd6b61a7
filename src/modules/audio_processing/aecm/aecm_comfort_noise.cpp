/*
 * Follows the quietest magnitude of each bin over time and adds noise of that level, at a random
 * phase, in proportion to what the gains took away. Add first renews the level of a bin with
 * FollowLevel, then reads it for the noise; levels, counters and the random seed last from block
 * to block.
 */
#include "modules/audio_processing/aecm/aecm_comfort_noise.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "common/numbers.h"

namespace OrvanRTC {
namespace {

constexpr int kQuickBlocks = 100;  // in which the level falls quickly
constexpr int kQuickShift = 6, kSlowShift = 9;
constexpr int kSmallStepBlocks = 5;
constexpr int kFirstFlatBin = 31;

struct Phase {
  int16_t cosine, sine;  // Q13
};
constexpr int kPhases = 360;
const std::array<Phase, kPhases> kPhaseTable = [] {
  std::array<Phase, kPhases> table;
  for (int i = 0; i < kPhases; ++i) {
    const double angle = 2 * std::numbers::pi * i / kPhases;
    table[i] = {static_cast<int16_t>(8192 * std::cos(angle)),
                static_cast<int16_t>(8192 * std::sin(angle))};
  }
  return table;
}();

int16_t AddSaturated(int16_t a, int32_t b) { return SaturateToInt16(int64_t{a} + b); }

}  // namespace

// Pink at first, and flat further up.
AecmComfortNoise::AecmComfortNoise() {
  for (int i = 0; i < kAecmBins; ++i) {
    const int slope = kAecmBins - std::min(i, kFirstFlatBin);
    level_[i] = (slope * slope) << 8;
  }
}

void AecmComfortNoise::FollowLevel(int bin, int32_t magnitude, int min_shift) {
  int32_t& level = level_[bin];
  int8_t& below = below_count_[bin];
  int8_t& above = above_count_[bin];
  if (magnitude < level) {
    above = 0;
    // Under 1 << min_shift the shifted difference would be 0 and the level would never fall, so it
    // loses 1 every fifth such block instead.
    if (level >= 1 << min_shift) {
      level -= (level - magnitude) >> min_shift;
    } else if (++below == kSmallStepBlocks) {
      --level;
      below = 0;
    }
    return;
  }
  below = 0;
  // By a 2048th, or as much of it as the numbers allow.
  if (level >= 1 << 19) {
    level = (level >> 11) * 2049;
  } else if (level >= 1 << 11) {
    level = (level * 2049) >> 11;
  } else if (++above == kSmallStepBlocks) {
    level += (level >> 9) + 1;
    above = 0;
  }
}

void AecmComfortNoise::Add(const FixedSpectrum& near, const int16_t gains[kAecmBins],
                           FixedSpectrum* suppressed) {
  const int shift = 15 - near.q;
  const int min_shift = blocks_ < kQuickBlocks ? kQuickShift : kSlowShift;
  blocks_ = std::min(blocks_ + 1, kQuickBlocks);

  int16_t random[kAecmBlock];
  SplRandUniformArray(random, kAecmBlock, &seed_);
  for (int i = 0; i < kAecmBins; ++i) {
    FollowLevel(i, near.magnitude[i] << shift, min_shift);
    level_[i] = std::min(level_[i], INT16_MAX << shift);
    if (i == 0) continue;
    // A gain of 16384 gives no noise, a gain of 0 the full level. The cap above keeps the level
    // within 16 bits, so the product fits in 32.
    const int32_t noise = ((16384 - gains[i]) * (level_[i] >> shift)) >> 14;
    const Phase& phase = kPhaseTable[((kPhases - 1) * random[i - 1]) >> 15];
    suppressed->re[i] = AddSaturated(suppressed->re[i], (noise * phase.cosine) >> 13);
    // The last bin of a real signal's spectrum has no imaginary part.
    if (i == kAecmBlock) continue;
    suppressed->im[i] = AddSaturated(suppressed->im[i], (-noise * phase.sine) >> 13);
  }
}

}  // namespace OrvanRTC
