// Takes two sources apart, one 2x2 matrix a frequency: the first output is to hold the target, the
// second one all else.
#ifndef MODULES_AUDIO_PROCESSING_BSS_SEPARATION_H_
#define MODULES_AUDIO_PROCESSING_BSS_SEPARATION_H_

#include "modules/audio_processing/bss/bss_spectrum.h"

namespace OrvanRTC {

class Separation {
 public:
  Separation();

  // The second output starts from the difference of the microphones in which a sound from this
  // angle vanishes. Spacing in metres.
  void Steer(float degrees, float spacing);
  // out is the target as mic0 hears it. While the target speaks, the matrices learn little.
  void Process(const BssSpectrum& mic0, const BssSpectrum& mic1, bool target_speaks,
               BssSpectrum* out);

 private:
  void Learn(const BssSpectrum& mic0, const BssSpectrum& mic1, bool target_speaks);
  void Project(const BssSpectrum& mic0, const BssSpectrum& mic1, BssSpectrum* out);

  BssSpectrum steering_;  // what mic0 is multiplied with before it is taken from mic1
  BssSpectrum a00_, a01_, a10_, a11_;
  float power_[kBssBins] = {};
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_BSS_SEPARATION_H_
