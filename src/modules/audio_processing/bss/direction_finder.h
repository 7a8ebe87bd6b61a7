// Finds where the loudest talker is from the time between the microphones.
#ifndef MODULES_AUDIO_PROCESSING_BSS_DIRECTION_FINDER_H_
#define MODULES_AUDIO_PROCESSING_BSS_DIRECTION_FINDER_H_

#include "modules/audio_processing/bss/bss_spectrum.h"

namespace OrvanRTC {

class DirectionFinder {
 public:
  // Spacing in metres, up to 0.3.
  void Update(const BssSpectrum& mic0, const BssSpectrum& mic1, float spacing,
              BssTransform* transform);

  bool is_valid() const { return is_valid_; }  // in the last block
  float degrees() const { return degrees_; }   // of the last valid one

 private:
  BssSpectrum cross_spectrum_;   // smoothed
  int32_t quarter_samples_ = 0;  // by which the sound reaches mic1 later
  bool is_valid_ = false;
  float degrees_ = 90;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_BSS_DIRECTION_FINDER_H_
