/*
 * Builds and applies linear predictors on a warped frequency scale. A row of correlations from the
 * first function has the layout the Levinson recursion expects, and the coefficients from that
 * recursion have the sign the analysis filter subtracts. The gain function runs the recursion
 * backwards to judge a set of coefficients. Of the four, just the analysis filter carries memory
 * from call to call.
 */
#include "modules/audio_coding/codecs/silk/shaping_filters.h"

#include <algorithm>
#include <cmath>

namespace OrvanRTC {

void SilkWarpedAutocorrelation(SilkWindowCorrelations& r, const SilkAnalysisWindows& windows,
                               float warping, int n, int order) {
  constexpr int kLanes = kSilkAnalysisWindows;
  const double lambda = warping;
  // Each section waits for the one before it, so the four windows run side by side.
  double state[kSilkMaxOrder + 1][kLanes] = {};
  double sums[kSilkMaxOrder + 1][kLanes] = {};
  for (int i = 0; i < n; ++i) {
    double input[kLanes];
    double carried[kLanes];
    for (int lane = 0; lane < kLanes; ++lane) {
      input[lane] = carried[lane] = windows[lane][i];
    }
    for (int section = 0; section < order; ++section) {
      for (int lane = 0; lane < kLanes; ++lane) {
        // state[section + 1] still holds this section's output for the previous sample. With
        // lambda 0 this is a plain delay, and the sums become the ordinary autocorrelation.
        const double next =
            state[section][lane] + lambda * (state[section + 1][lane] - carried[lane]);
        state[section][lane] = carried[lane];
        sums[section][lane] += input[lane] * carried[lane];
        carried[lane] = next;
      }
    }
    for (int lane = 0; lane < kLanes; ++lane) {
      state[order][lane] = carried[lane];
      sums[order][lane] += input[lane] * carried[lane];
    }
  }
  for (int lane = 0; lane < kLanes; ++lane) {
    for (int k = 0; k <= order; ++k) r[lane][k] = static_cast<float>(sums[k][lane]);
  }
}

float SilkLevinsonDurbin(float* a, const float* r, int order) {
  // The floor stays above zero for an all-zero r, so the divisions by energy are defined and
  // silence gives zero coefficients.
  const float floor = 1e-12f * r[0] + 1e-9f;
  float energy = std::max(r[0], floor);
  a[0] = r[1] / energy;
  energy = std::max(energy - a[0] * r[1], floor);
  for (int m = 1; m < order; ++m) {
    float error = r[m + 1];
    for (int i = 0; i < m; ++i) error -= a[i] * r[m - i];
    const float k = error / energy;
    energy = std::max(energy - k * error, floor);
    // Updates the coefficients in place from both ends; a middle one gets the same value twice.
    // For r = {1, 0.5, 0.25} the result is a = {0.5, 0} with energy 0.75.
    for (int i = 0, j = m - 1; i <= j; ++i, --j) {
      const float low = a[i];
      const float high = a[j];
      a[i] = low - k * high;
      a[j] = high - k * low;
    }
    a[m] = k;
  }
  return energy;
}

float SilkInversePredictionGain(const float* a, int order) {
  double current[kSilkMaxOrder];
  std::copy(a, a + order, current);
  double product = 1.0;
  for (int k = order - 1; k >= 0; --k) {
    const double rc = -current[k];
    // Stopping here also keeps the divisor below away from zero. A single coefficient of 0.5 gives
    // 1 - 0.25 = 0.75.
    if (!(std::abs(rc) <= 0.9999)) break;  // also for NaN
    const double remaining = 1.0 - rc * rc;
    product *= remaining;
    for (int i = 0, j = k - 1; i <= j; ++i, --j) {
      const double low = current[i];
      const double high = current[j];
      current[i] = (low - high * rc) / remaining;
      current[j] = (high - low * rc) / remaining;
    }
  }
  return static_cast<float>(product);
}

void SilkWarpedAnalysisFilter(float* state, float* out, const float* a, const float* x,
                              float warping, int n, int order) {
  for (int i = 0; i < n; ++i) {
    // Uses past samples alone, as state[0] is still the previous input; it must be read before
    // x[i] replaces it.
    float carried = state[0] + warping * state[1];
    state[0] = x[i];
    float prediction = a[0] * carried;
    for (int section = 1; section < order; ++section) {
      const float next = state[section] + warping * (state[section + 1] - carried);
      state[section] = carried;
      prediction += a[section] * next;
      carried = next;
    }
    state[order] = carried;
    out[i] = x[i] - prediction;
  }
}

}  // namespace OrvanRTC
