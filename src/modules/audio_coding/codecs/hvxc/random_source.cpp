/*
 * A linear congruential generator in the caller's state, restarted after a set number of draws if
 * wanted, with the polar method on top for normal values.
 */
#include "modules/audio_coding/codecs/hvxc/random_source.h"

#include <cmath>

namespace OrvanRTC {

void HvxcRandomSeed(HvxcRandomState* random, uint32_t seed, uint32_t period) {
  *random = {seed + 1, seed + 1, period, 0};
}

uint32_t HvxcRandom(HvxcRandomState* random) {
  if (random->period != 0 && ++random->draws >= random->period) {
    random->state = random->restart_state;
    random->draws = 0;
  }
  random->state = random->state * 1103515245u + 12345u;
  return random->state & 0x7fffffff;
}

float HvxcRandomGaussian(HvxcRandomState* random) {
  constexpr float kScale = 2.0f / 2147483648.0f;
  for (;;) {
    const float c = static_cast<float>(HvxcRandom(random)) * kScale - 1;
    const float b = static_cast<float>(HvxcRandom(random)) * kScale - 1;
    // Points outside the unit circle are redrawn, so one value costs two draws or more.
    const float s = b * b + c * c;
    // The logarithm of 0 would put a NaN into the filter memories for good.
    if (s > 0 && s <= 1) return c * std::sqrt(-2 * std::log(s) / s);
  }
}

}  // namespace OrvanRTC
