// Short-term prediction in integers: the predictor that fits a signal, as line spectral frequencies
// (NLSF, Q15).
#ifndef MODULES_AUDIO_CODING_CODECS_ZELK_LINEAR_PREDICTION_H_
#define MODULES_AUDIO_CODING_CODECS_ZELK_LINEAR_PREDICTION_H_

#include <cstdint>

namespace OrvanRTC {

// Burg's method over `blocks` blocks (at most 4) of `length` samples (at most 136) that lie one
// behind the other. Returns the residual energy.
int64_t ZelkBurg(int32_t* a_Q16, const int16_t* x, int length, int blocks, int order);

// The frame's NLSFs, from four blocks of `length` samples, each led by `order` samples of history.
// *interpolation becomes 0 to 4: in the first half of the frame the NLSFs lie that many quarters of
// the way from `previous` to `nlsf`. It is always 4 unless interpolation_allowed.
void ZelkEnc_FindLpc(int32_t* nlsf_Q15, int32_t* interpolation, const int32_t* previous_Q15,
                     bool interpolation_allowed, int order, const int16_t* x, int length);

// How much each NLSF matters: more where neighbours are close. At most 32767.
void ZelkEnc_NlsfWeights(int16_t* weights_Q6, const int32_t* nlsf_Q15, int order);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_ZELK_LINEAR_PREDICTION_H_
