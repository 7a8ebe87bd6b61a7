// The decoder's pseudo-random numbers; every instance has its own sequence.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_RANDOM_SOURCE_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_RANDOM_SOURCE_H_

#include <cstdint>

namespace OrvanRTC {

struct HvxcRandomState {
  uint32_t state;
  uint32_t restart_state;
  uint32_t period;  // draws after which the sequence restarts; 0 is never
  uint32_t draws;
};

void HvxcRandomSeed(HvxcRandomState* random, uint32_t seed, uint32_t period);
uint32_t HvxcRandom(HvxcRandomState* random);  // 31 bits

// Normally distributed, variance 1.
float HvxcRandomGaussian(HvxcRandomState* random);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_RANDOM_SOURCE_H_
