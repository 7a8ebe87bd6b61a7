// Short-term prediction in floating point: the predictor that fits a signal, and its conversion
// from line spectral frequencies (NLSF, here 0 to 1).
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_LINEAR_PREDICTION_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_LINEAR_PREDICTION_H_

namespace OrvanRTC {

// Burg's method over `blocks` blocks of `length` samples that lie one behind the other. Returns the
// residual energy.
float SilkBurg(float* a, const float* x, int length, int blocks, float conditioning, int order);

void SilkNlsfToPredictor(float* a, const float* nlsf, int order);

// out = x0 + factor * (x1 - x0), with factor a multiple of a quarter.
void SilkInterpolateNlsf(float* out, const float* x0, const float* x1, float factor, int order);

// The frame's NLSFs, from four blocks of `length` samples, each led by `order` samples of history.
// *interpolation becomes 0 to 4: in the first half of the frame the NLSFs lie that many quarters of
// the way from `previous` to `nlsf`. It is always 4 unless interpolation_allowed.
void SilkEnc_FindLpc(float* nlsf, int* interpolation, const float* previous,
                     bool interpolation_allowed, int order, const float* x, int length);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_LINEAR_PREDICTION_H_
