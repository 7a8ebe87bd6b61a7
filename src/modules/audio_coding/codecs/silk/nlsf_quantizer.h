// The search half of the multi-stage NLSF quantiser.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_NLSF_QUANTIZER_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_NLSF_QUANTIZER_H_

#include <cstdint>

#include "modules/audio_coding/codecs/silk/silk_encoder_state.h"

namespace OrvanRTC {

inline constexpr int kSilkMaxNlsfSurvivors = 16;

void SilkFillFloatNlsfCodebook(SilkFloatNlsfCodebook* out, const SilkNlsfCodebook& codebook);

// How much each NLSF matters: more where neighbours are close.
void SilkNlsfWeights(float* weights, const float* nlsf, int order);

struct SilkNlsfSearch {
  const float* weights;
  const float* previous;     // the last frame's quantised NLSFs
  float mu;                  // what a bit costs
  float fluctuation_weight;  // what a step away from `previous` costs; 0 turns it off
  int survivors;
};

// `nlsf` becomes its quantised value.
void SilkEnc_NlsfMsvqEncode(int32_t* indices, float* nlsf, const SilkNlsfCodebook& codebook,
                            const SilkFloatNlsfCodebook& float_codebook,
                            const SilkNlsfSearch& search);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_NLSF_QUANTIZER_H_
