/*
 * Derives a short-term predictor from a block of samples: window, autocorrelation, then the
 * Levinson-Durbin recursion. abs_lpc_analysis runs the chain in double precision, adds the noise
 * floor between the last two steps and narrows the result to float at the end.
 */
#include "modules/audio_coding/codecs/hvxc/lpc_analysis.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "modules/audio_coding/codecs/hvxc/analysis_window.h"

namespace OrvanRTC {
namespace {

constexpr double kBandwidthFactor = 0.9902;

// Periodic, unlike the window of the spectra.
std::array<float, kHvxcWindowSamples> MakeWindow() {
  std::array<float, kHvxcWindowSamples> window;
  for (int i = 0; i < kHvxcWindowSamples; ++i) {
    const double angle = 2 * std::numbers::pi * i / kHvxcWindowSamples;
    window[i] = static_cast<float>(0.54 - 0.46 * std::cos(angle));
  }
  return window;
}

}  // namespace

void lpc_autocorrelation(const double* x, int count, double* r) {
  for (int lag = 0; lag <= kHvxcOrder; ++lag) {
    // Four sums, so that no addition waits for the one before it.
    double sums[4] = {};
    int i = 0;
    for (; i + lag + 4 <= count; i += 4) {
      for (int lane = 0; lane < 4; ++lane) sums[lane] += x[i + lane] * x[i + lane + lag];
    }
    // Takes the products that do not fill a group of four. With 256 samples and lag 3 there are
    // 253; the loop above does 252 and leaves one.
    for (; i + lag < count; ++i) sums[0] += x[i] * x[i + lag];
    r[lag] = (sums[0] + sums[1]) + (sums[2] + sums[3]);
  }
}

LevinsonStatus levinson_durbin(const double* r, double* alpha, double* reflection) {
  std::fill_n(alpha, kHvxcOrder, 0.0);
  std::fill_n(reflection, kHvxcOrder, 0.0);
  // Written as a negation so that a value that is not a number also stops here, as in the test of
  // k below.
  if (!(r[0] > 0)) return LevinsonStatus::kSilent;
  double error = r[0];
  for (int i = 0; i < kHvxcOrder; ++i) {
    double sum = r[i + 1];
    for (int j = 0; j < i; ++j) sum -= alpha[j] * r[i - j];
    const double k = sum / error;
    if (!(std::abs(k) < 1)) return LevinsonStatus::kUnstable;
    double shorter[kHvxcOrder];
    // The update reads the old coefficients from both ends, so it needs a copy.
    std::copy_n(alpha, i, shorter);
    for (int j = 0; j < i; ++j) alpha[j] = shorter[j] - k * shorter[i - 1 - j];
    alpha[i] = k;
    reflection[i] = k;
    // With k below 1 in size the error stays above 0, ready to divide by in the next round.
    error *= 1 - k * k;
  }
  return LevinsonStatus::kComplete;
}

void abs_lpc_analysis(const float* signal, float noise, float* alpha) {
  static const std::array<float, kHvxcWindowSamples> window = MakeWindow();
  double block[kHvxcWindowSamples];
  for (int i = 0; i < kHvxcWindowSamples; ++i) {
    block[i] = static_cast<double>(window[i]) * signal[i];
  }
  double r[kHvxcOrder + 1];
  lpc_autocorrelation(block, kHvxcWindowSamples, r);
  constexpr double kWindowEnergy = kHvxcWindowSamples * (0.54 * 0.54 + 0.46 * 0.46 / 2);
  // White noise is uncorrelated between samples, so its expected energy under the window adds to
  // lag 0 alone.
  r[0] += kWindowEnergy * noise * noise;
  double predictor[kHvxcOrder];
  double reflection[kHvxcOrder];
  levinson_durbin(r, predictor, reflection);  // what it gives in the other cases is usable too
  double weight = 1;
  for (int i = 0; i < kHvxcOrder; ++i) {
    // Coefficient k is scaled by 0.9902 to the power k, about 0.906 for the tenth, which draws the
    // poles of the synthesis filter inwards.
    weight *= kBandwidthFactor;
    alpha[i] = static_cast<float>(predictor[i]) * static_cast<float>(weight);
  }
}

}  // namespace OrvanRTC
