// The search half of the multi-stage NLSF quantiser, in integers.
#ifndef MODULES_AUDIO_CODING_CODECS_ZELK_NLSF_QUANTIZER_H_
#define MODULES_AUDIO_CODING_CODECS_ZELK_NLSF_QUANTIZER_H_

#include <cstdint>

#include "modules/audio_coding/codecs/silk/tables.h"

namespace OrvanRTC {

// How much each NLSF matters: more where neighbours are close. At most 32767.
void ZelkEnc_NlsfWeights(int16_t* weights_Q6, const int32_t* nlsf_Q15, int order);

struct ZelkNlsfSearch {
  const int16_t* weights_Q6;
  const int32_t* previous_Q15;     // the last frame's quantised NLSFs
  int32_t mu_Q15;                  // what a bit costs
  int32_t fluctuation_weight_Q16;  // what a step away from `previous` costs; 0 turns it off
  int survivors;                   // at most 16
};

// `nlsf` becomes its quantised value.
void ZelkEnc_NlsfMsvqEncode(int32_t* indices, int32_t* nlsf_Q15, const SilkNlsfCodebook& codebook,
                            const ZelkNlsfSearch& search);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_ZELK_NLSF_QUANTIZER_H_
