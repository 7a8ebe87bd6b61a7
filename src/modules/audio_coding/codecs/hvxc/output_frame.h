// An output frame: its parameters at a position between two decoded frames, and its 160 samples.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_OUTPUT_FRAME_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_OUTPUT_FRAME_H_

#include <cstdint>

#include "modules/audio_coding/codecs/hvxc/lpc_synthesis.h"
#include "modules/audio_coding/codecs/hvxc/parameter_decoder.h"

namespace OrvanRTC {

struct HvxcOutputParameters {
  int32_t vuv;
  float pitch;
  float amplitudes[kHvxcHarmonics];
  float lsp[kHvxcOrder];
  float noise[kHvxcFrameSamples];
};

// position, above 0 and up to 1, is the newer frame's weight.
void SelectParameters(const HvxcDecodedFrame& older, const HvxcDecodedFrame& newer, float position,
                      int32_t rate_mode, HvxcRandomState* random, HvxcOutputParameters* parameters);

struct HvxcOutputStage {
  bool started;
  HvxcVoicingPair voicing;
  HvxcLspPair lsps;
  HvxcVoicedExcitation voiced_excitation;
  HvxcSynthesisPath voiced;
  HvxcSynthesisPath unvoiced;
  float delayed_noise[kHvxcNoiseDelay];
  double filter_memories[4][4];  // by section: two inputs, two outputs
};

void SynthesiseFrame(const HvxcOutputParameters& parameters, int32_t rate_mode,
                     HvxcRandomState* random, HvxcOutputStage* stage, int16_t* output);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_OUTPUT_FRAME_H_
