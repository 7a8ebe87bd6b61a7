// The excitation of voiced speech: harmonics with running phases, and noise shaped to the upper
// ones.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_VOICED_EXCITATION_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_VOICED_EXCITATION_H_

#include <cstdint>

#include "modules/audio_coding/codecs/hvxc/hvxc.h"
#include "modules/audio_coding/codecs/hvxc/random_source.h"

namespace OrvanRTC {

// One pitch period, whatever its length.
inline constexpr int kHvxcPeriodPoints = 128;

struct HvxcVoicedExcitation {
  float phases[kHvxcPeriodPoints / 2 + 1];   // of the harmonics at the end of the last frame
  float period_waveform[kHvxcPeriodPoints];  // the last frame's harmonics, from its end on
  int32_t previous_older_vuv;
  float noise_tail[kHvxcFrameSamples];  // windowed noise that reaches into the next frame
};

// Voicing and pitch lag of two output frames.
struct HvxcVoicingPair {
  int32_t older_vuv;
  int32_t newer_vuv;
  float older_pitch;
  float newer_pitch;
};

// The harmonics alone; amplitudes are the newer frame's.
void IPC_vExt_fft(const HvxcVoicingPair& pair, const float* amplitudes, int32_t rate_mode,
                  HvxcRandomState* random, HvxcVoicedExcitation* state, float* excitation);

// Adds the noise component.
void AddHarmonicNoise(const HvxcVoicingPair& pair, const float* amplitudes, int32_t rate_mode,
                      HvxcRandomState* random, HvxcVoicedExcitation* state, float* excitation);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_VOICED_EXCITATION_H_
