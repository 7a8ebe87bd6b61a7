// Conversions between predictors and normalised line spectral frequencies (NLSF, Q15), and the
// decoding half of the NLSF quantiser.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_NLSF_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_NLSF_H_

#include <cstdint>

#include "modules/audio_coding/codecs/silk/tables.h"

namespace OrvanRTC {

// 1 if the predictor is unstable; otherwise 0 and the inverse prediction gain in Q30.
int LpcInversePredGain(int32_t* inverse_gain_Q30, const int16_t* a_Q12, int order);

// Widens the bandwidth until the predictor is stable.
void Nlsf2AStable(int16_t* a_Q12, const int32_t* nlsf_Q15, int order);

// The root search. Widens a_Q16 in place when it does not find all roots.
void A2Nlsf(int32_t* nlsf_Q15, int32_t* a_Q16, int order);

void NlsfStabilize(int32_t* nlsf_Q15, const int16_t* min_spacing_Q15, int order);
void NlsfMsvqDecode(int32_t* nlsf_Q15, const SilkNlsfCodebook& codebook, const int32_t* indices);

// out = x0 + factor / 4 * (x1 - x0), factor 0 to 4.
void InterpolateNlsf(int32_t* out, const int32_t* x0, const int32_t* x1, int factor, int order);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_NLSF_H_
