// Linear prediction in floating point.
#ifndef MODULES_AUDIO_PROCESSING_VAD_LINEAR_PREDICTION_H_
#define MODULES_AUDIO_PROCESSING_VAD_LINEAR_PREDICTION_H_

namespace OrvanRTC {

// correlation[k] = sum of samples[n] * samples[n + k] for k <= order; `order` more samples must be
// readable behind the last one, and be 0.
template <int order>
void Autocorrelation(const float* samples, int length, float* correlation) {
  float sums[order + 1] = {};
  for (int n = 0; n < length; ++n) {
    for (int k = 0; k <= order; ++k) sums[k] += samples[n] * samples[n + k];
  }
  for (int k = 0; k <= order; ++k) correlation[k] = sums[k];
}

// The polynomial of the prediction error, polynomial[0] = 1, by the Levinson-Durbin recursion;
// correlation[0] is positive. Both have order + 1 values.
void PredictionPolynomial(const float* correlation, int order, float* polynomial);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_VAD_LINEAR_PREDICTION_H_
