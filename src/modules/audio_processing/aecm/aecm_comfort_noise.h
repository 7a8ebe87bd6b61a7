// Fills what echo suppression takes away with noise like that of the room.
#ifndef MODULES_AUDIO_PROCESSING_AECM_AECM_COMFORT_NOISE_H_
#define MODULES_AUDIO_PROCESSING_AECM_AECM_COMFORT_NOISE_H_

#include <cstdint>

#include "modules/audio_processing/aecm/fixed_spectrum.h"

namespace OrvanRTC {

class AecmComfortNoise {
 public:
  AecmComfortNoise();

  // near is the block before suppression, gains (Q14) what it was multiplied with, and suppressed
  // the result, to which the noise is added.
  void Add(const FixedSpectrum& near, const int16_t gains[kAecmBins], FixedSpectrum* suppressed);

 private:
  void FollowLevel(int bin, int32_t magnitude, int min_shift);

  uint32_t seed_ = 666;
  int32_t level_[kAecmBins];  // Q15, the quietest that the near end has been
  // Blocks in which a small level should have changed by less than 1.
  int8_t above_count_[kAecmBins] = {}, below_count_[kAecmBins] = {};
  int blocks_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AECM_AECM_COMFORT_NOISE_H_
