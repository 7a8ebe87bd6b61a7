// Filters on a warped frequency scale, and the linear prediction from which they are made.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_SHAPING_FILTERS_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_SHAPING_FILTERS_H_

#include "modules/audio_coding/codecs/silk/tables.h"

namespace OrvanRTC {

constexpr int kSilkAnalysisWindows = 4;
constexpr int kSilkMaxWindowLength = 3 * kSilkMaxSubframe;

// The windows of a frame's four subframes.
using SilkAnalysisWindows = float[kSilkAnalysisWindows][kSilkMaxWindowLength];
using SilkWindowCorrelations = float[kSilkAnalysisWindows][kSilkMaxOrder + 1];

// The autocorrelations, lags 0 to `order` (even), of n samples of each window after an all-pass
// chain with coefficient `warping` in place of unit delays.
void SilkWarpedAutocorrelation(SilkWindowCorrelations& r, const SilkAnalysisWindows& windows,
                               float warping, int n, int order);

// Returns the residual energy.
float SilkLevinsonDurbin(float* a, const float* r, int order);

// For an unstable filter the product of the stages up to the one that shows it.
float SilkInversePredictionGain(const float* a, int order);

// out = x minus its prediction from the warped delay line `state` (order + 1 values, kept).
void SilkWarpedAnalysisFilter(float* state, float* out, const float* a, const float* x,
                              float warping, int n, int order);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_SHAPING_FILTERS_H_
