// Fits the harmonics of a pitch to the spectrum of a residual: the exact pitch and one magnitude a
// harmonic.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_HARMONIC_ANALYSIS_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_HARMONIC_ANALYSIS_H_

#include "modules/audio_coding/codecs/hvxc/parameter_decoder.h"

namespace OrvanRTC {

// Where a harmonic stands in the 128 bins of the spectrum, and the shape that the window gives it.
struct HvxcHarmonicBand {
  int first;
  int last;            // below first when the band is empty
  const float* shape;  // for bin first; each further bin is 8 values on

  float Shape(int bin) const { return shape[8 * (bin - first)]; }
};

// Fills the bands of harmonics 0 to pitch / 2 and returns their number. The lag is at least 8.
int HarmonicBands(float pitch, HvxcHarmonicBand* bands);

// Refines an integer lag to a quarter of a sample, 20 at least, and gives the magnitudes; those of
// harmonics that the pitch does not have are 0. A lag of 148 (no pitch) stays.
float fine_pitch_search(const float* spectrum, float pitch, float* magnitudes);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_HARMONIC_ANALYSIS_H_
