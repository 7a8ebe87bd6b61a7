// Linear prediction by the autocorrelation method.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_LPC_ANALYSIS_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_LPC_ANALYSIS_H_

#include "modules/audio_coding/codecs/hvxc/lsp.h"

namespace OrvanRTC {

// r[lag] = sum of x[i] * x[i + lag], lags 0..10.
void lpc_autocorrelation(const double* x, int count, double* r);

enum class LevinsonStatus {
  kComplete,
  kUnstable,  // stopped; the coefficients that are missing are 0
  kSilent,    // all coefficients are 0
};

// From the autocorrelation r[0..10] to the predictor alpha_1..alpha_10 of
// A(z) = 1 - sum alpha_k z^-k, and its reflection coefficients.
LevinsonStatus levinson_durbin(const double* r, double* alpha, double* reflection);

// alpha_1..alpha_10 of 256 samples, with their bandwidth expanded a little. The samples count as
// lying in white noise of the given rms.
void abs_lpc_analysis(const float* signal, float noise, float* alpha);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_LPC_ANALYSIS_H_
