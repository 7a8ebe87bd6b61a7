// The two paths of an output frame, voiced and unvoiced: each gives its excitation the formants of
// the speech and postfilters the result.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_LPC_SYNTHESIS_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_LPC_SYNTHESIS_H_

#include <cstdint>

#include "modules/audio_coding/codecs/hvxc/postfilter.h"
#include "modules/audio_coding/codecs/hvxc/voiced_excitation.h"

namespace OrvanRTC {

struct HvxcSynthesisPath {
  float outputs[kHvxcOrder];  // of the LPC filter
  HvxcPostfilter postfilter;
};

// The LSP sets of two output frames, fractions of the sampling rate.
struct HvxcLspPair {
  float older[kHvxcOrder];
  float newer[kHvxcOrder];
};

// Both filter 160 samples in place.
void SynthesiseVoiced(const HvxcVoicingPair& voicing, const HvxcLspPair& lsps, int32_t rate_mode,
                      HvxcSynthesisPath* path, float* samples);
void SynthesiseUnvoiced(const HvxcLspPair& lsps, HvxcSynthesisPath* path, float* samples);

// Half of a frame's noise sounds in the next frame.
inline constexpr int kHvxcNoiseDelay = kHvxcFrameSamples / 2;
// Delays the noise and fades it towards voiced neighbours.
void DelayNoise(const HvxcVoicingPair& voicing, const float* noise, float* delay_line,
                float* delayed);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_LPC_SYNTHESIS_H_
