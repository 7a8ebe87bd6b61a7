/*
 * Describes a windowed frame by prediction coefficients and converts such envelopes to cepstra and
 * back. BweLpc correlates the frame and lets BweLevinsonDurbin solve for the coefficients. The way
 * back from a cepstrum goes through the power spectrum to a correlation, which the same solver
 * takes. Apart from the transform tables that the caller holds, and a window computed once,
 * nothing is kept between calls.
 */
#include "modules/audio_coding/band_extension/bwe_envelope.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "common_audio/real_dft.h"

namespace OrvanRTC {

BweTransforms::BweTransforms() {
  // The first transform of a length builds its tables.
  float data[128] = {};
  // The arrays start out uninitialised, and a zero in the first element asks for new tables, so
  // both must be set before the first transform.
  ip64_[0] = 0;
  ip128_[0] = 0;
  Forward64(data);
  Forward128(data);
}

void BweTransforms::Forward64(float* data) { RealDft(64, 1, data, ip64_, w64_); }
void BweTransforms::Inverse64(float* data) { RealDft(64, -1, data, ip64_, w64_); }
void BweTransforms::Forward128(float* data) { RealDft(128, 1, data, ip128_, w128_); }

float BweToFloat(int16_t sample) { return sample > 0 ? sample / 32767.0f : sample / 32768.0f; }

int16_t BweToInt16(float value) {
  if (value >= 1) return 32767;
  if (value <= -1) return -32768;
  // The cast truncates, so the half rounds away from zero: 0.5 gives 16383.5 + 0.5 = 16384.
  return static_cast<int16_t>(value > 0 ? value * 32767 + 0.5f : value * 32768 - 0.5f);
}

const float* BweWindow() {
  static const auto window = [] {
    std::array<float, kBweNumSamples> values;
    for (int n = 0; n < kBweNumSamples; ++n) {
      const double angle = 2 * std::numbers::pi * n / (kBweNumSamples - 1);
      values[n] = static_cast<float>(std::sqrt(0.54 - 0.46 * std::cos(angle)));
    }
    return values;
  }();
  return window.data();
}

void BweLpc(const float* frame, int order, float* lpc) {
  // The zeros behind the frame let n + lag run past its end without a bounds test.
  float padded[kBweNumSamples + kBweWideOrder] = {};
  std::copy_n(frame, kBweNumSamples, padded);
  // All lags at once, so that the inner loop works on neighbours.
  float correlation[kBweWideOrder + 1] = {};
  for (int n = 0; n < kBweNumSamples; ++n) {
    for (int lag = 0; lag <= kBweWideOrder; ++lag) {
      correlation[lag] += padded[n] * padded[n + lag];
    }
  }
  BweLevinsonDurbin(correlation, order, lpc);
}

bool BwePlausible(const float* lpc, int order) {
  float sum = 0;
  for (int i = 0; i <= order; ++i) sum += std::fabs(lpc[i]);
  return sum <= 40;  // not so for what is not a number
}

void BweLevinsonDurbin(const float* correlation, int order, float* lpc) {
  std::fill_n(lpc, order + 1, 0.0f);
  lpc[0] = 1;
  float error = correlation[0];
  // A silent frame would divide by zero below; it gets the flat envelope 1, 0, 0 and so on.
  if (error == 0) return;
  for (int m = 1; m <= order; ++m) {
    float sum = correlation[m];
    for (int i = 1; i < m; ++i) sum += lpc[i] * correlation[m - i];
    const float k = sum / error;
    // Both ends change as a pair because each needs the old value of the other. For even m the
    // middle element meets itself and is written twice with the same result.
    for (int i = 1; i <= m / 2; ++i) {
      const float low = lpc[i];
      const float high = lpc[m - i];
      lpc[i] = low - k * high;
      lpc[m - i] = high - k * low;
    }
    lpc[m] = -k;
    // What is left to predict: correlations 1 and 0.5 give k = 0.5, a coefficient of -0.5 and an
    // error of 0.75.
    error *= 1 - k * k;
  }
}

void BweLpcToCepstrum(const float* lpc, int order, float* cepstrum) {
  for (int n = 1; n <= order; ++n) {
    float sum = 0;
    // cepstrum[k - 1] holds coefficient k. With lpc 1, -0.5, 0 the results are 0.5 and 0.125.
    for (int k = 1; k < n; ++k) sum += static_cast<float>(k) * cepstrum[k - 1] * lpc[n - k];
    cepstrum[n - 1] = -lpc[n] - sum / static_cast<float>(n);
  }
}

void BweWideCepstrumToLpc(const float* cepstrum, BweTransforms* transforms, float* lpc) {
  constexpr int kLength = 64;
  float data[kLength] = {};
  // Element 0, the overall level, stays zero, since the coefficients do not depend on it.
  std::copy_n(cepstrum, kBweWideOrder, data + 1);
  transforms->Forward64(data);
  // The power spectrum: its logarithm is twice the real part. Element 1 holds the last bin.
  data[0] = std::exp(2 * data[0]);
  data[1] = std::exp(2 * data[1]);
  for (int i = 2; i < kLength; i += 2) {
    data[i] = std::exp(2 * data[i]);
    data[i + 1] = 0;
  }
  transforms->Inverse64(data);
  for (float& value : data) value *= 2.0f / kLength;
  BweLevinsonDurbin(data, kBweWideOrder, lpc);
}

}  // namespace OrvanRTC
