#include "modules/audio_processing/vad/linear_prediction.h"

#include <algorithm>

namespace OrvanRTC {

void PredictionPolynomial(const float* correlation, int order, float* polynomial) {
  std::fill_n(polynomial, order + 1, 0.0f);
  polynomial[0] = 1;
  double error = correlation[0];
  const double floor = 1e-9 * error;  // where rounding takes over
  for (int m = 1; m <= order && error > floor; ++m) {
    double sum = 0;
    for (int k = 0; k < m; ++k) sum += static_cast<double>(polynomial[k]) * correlation[m - k];
    const double reflection = -sum / error;
    // Both ends towards the middle, since each needs the old value of the other.
    for (int k = 0, opposite = m; k <= opposite; ++k, --opposite) {
      const double low = polynomial[k], high = polynomial[opposite];
      polynomial[k] = static_cast<float>(low + reflection * high);
      polynomial[opposite] = static_cast<float>(high + reflection * low);
    }
    error *= 1 - reflection * reflection;
  }
}

}  // namespace OrvanRTC
