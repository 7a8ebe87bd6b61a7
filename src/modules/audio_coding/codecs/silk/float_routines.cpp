/*
 * Computes energies, correlations, linear predictors, windows and number conversions on plain
 * arrays. Nothing is kept between calls, and results go into buffers that the caller provides. The
 * predictor routines fit together as a chain: autocorrelation feeds the Schur recursion, its
 * reflection coefficients become predictor coefficients, and these can be damped by bandwidth
 * expansion before the analysis filter subtracts the prediction. Inner products are summed in
 * double, which the energies and correlations rely on.
 */
#include "modules/audio_coding/codecs/silk/float_routines.h"

#include <algorithm>
#include <cmath>

#include "common/numbers.h"
#include "modules/audio_coding/codecs/silk/tables.h"

namespace OrvanRTC {
namespace {

// Independent partial sums, so that the compiler can keep them in vector lanes.
constexpr int kLanes = 8;

// The order is a template argument so that the inner loop has a fixed length. The first kOrder
// outputs are not written, since they lack a full history.
template <int kOrder>
void AnalysisFilter(float* out, const float* a, const float* x, int n) {
  for (int i = kOrder; i < n; ++i) {
    float prediction = 0.0f;
    for (int j = 0; j < kOrder; ++j) prediction += a[j] * x[i - 1 - j];
    out[i] = x[i] - prediction;
  }
}

void ApplySineSlope(float* out, const float* x, bool rising, int n) {
  const float frequency = static_cast<float>(M_PI) / static_cast<float>(n + 1);
  // Each new sine value is c times the last minus the one before. The square approximates the
  // cosine well because the frequency is small.
  const float c = 2.0f - frequency * frequency;  // about 2 cos(frequency)
  float s0 = rising ? 0.0f : 1.0f;
  float s1 = rising ? frequency : 0.5f * c;
  for (int i = 0; i + 3 < n; i += 4) {
    // The recursion advances once for two samples; those in between take the mean of their
    // neighbours. Over n samples the sine therefore covers about a quarter period.
    out[i] = x[i] * 0.5f * (s0 + s1);
    out[i + 1] = x[i + 1] * s1;
    s0 = c * s1 - s0;
    out[i + 2] = x[i + 2] * 0.5f * (s1 + s0);
    out[i + 3] = x[i + 3] * s0;
    s1 = c * s0 - s1;
  }
}

}  // namespace

double SilkInnerProduct(const float* x, const float* y, int n) {
  double sums[kLanes] = {};
  int i = 0;
  for (; i + kLanes <= n; i += kLanes) {
    for (int lane = 0; lane < kLanes; ++lane) {
      sums[lane] += static_cast<double>(x[i + lane]) * y[i + lane];
    }
  }
  // Fewer than 8 products are left, so each gets a lane of its own.
  for (int lane = 0; i < n; ++i, ++lane) sums[lane] += static_cast<double>(x[i]) * y[i];
  double sum = 0.0;
  for (double partial : sums) sum += partial;
  return sum;
}

double SilkEnergy(const float* x, int n) { return SilkInnerProduct(x, x, n); }

void SilkAutocorrelation(float* r, const float* x, int n, int count) {
  for (int k = 0; k < std::min(n, count); ++k) {
    r[k] = static_cast<float>(SilkInnerProduct(x, x + k, n - k));
  }
}

float SilkSchur(float* reflection, const float* r, int order) {
  float c[kSilkMaxOrder + 1][2] = {};
  for (int k = 0; k <= order; ++k) c[k][0] = c[k][1] = r[k];
  for (int k = 0; k < order; ++k) {
    // The floor avoids a division by zero: silence gives coefficients of 0.
    const float rc = -c[k + 1][0] / std::max(c[0][1], 1e-9f);
    reflection[k] = rc;
    for (int n = 0; n < order - k; ++n) {
      const float forward = c[n + k + 1][0];
      const float backward = c[n][1];
      c[n + k + 1][0] = forward + backward * rc;
      c[n][1] = backward + forward * rc;
    }
  }
  return c[0][1];
}

void SilkReflectionToPredictor(float* a, const float* reflection, int order) {
  float previous[kSilkMaxOrder];
  for (int k = 0; k < order; ++k) {
    // The update reads the coefficients in reverse order, so it needs their values from before
    // this step.
    std::copy(a, a + k, previous);
    for (int n = 0; n < k; ++n) a[n] += previous[k - n - 1] * reflection[k];
    a[k] = -reflection[k];
  }
}

void SilkBandwidthExpand(float* a, int order, float chirp) {
  float factor = chirp;
  for (int i = 0; i < order; ++i) {
    a[i] *= factor;
    factor *= chirp;
  }
}

void SilkLpcAnalysisFilter(float* out, const float* a, const float* x, int n, int order) {
  switch (order) {
    case 6:
      AnalysisFilter<6>(out, a, x, n);
      break;
    case 8:
      AnalysisFilter<8>(out, a, x, n);
      break;
    case 10:
      AnalysisFilter<10>(out, a, x, n);
      break;
    case 12:
      AnalysisFilter<12>(out, a, x, n);
      break;
    default:
      AnalysisFilter<16>(out, a, x, n);
      break;
  }
  // Done after the filter, which leaves these outputs untouched; min() covers inputs shorter than
  // the order.
  std::fill(out, out + std::min(order, n), 0.0f);
}

void SilkAnalysisWindow(float* out, const float* x, int n, int slope_length) {
  const int end = n - slope_length;
  ApplySineSlope(out, x, true, slope_length);
  std::copy(x + slope_length, x + end, out + slope_length);
  ApplySineSlope(out + end, x + end, false, slope_length);
}

void SilkSortDecreasing(float* values, int* index, int n, int keep) {
  for (int i = 0; i < n; ++i) {
    const float value = values[i];
    int place = std::min(i, keep);
    // Once `keep` values are held, a new one must beat the smallest, which it then pushes out.
    // With keep 2, {3, 5, 4, 6} ends as 6, 5 at positions 3 and 1. `keep` must be at least 1.
    if (i >= keep && !(value > values[keep - 1])) continue;
    if (place == keep) --place;
    while (place > 0 && value > values[place - 1]) {
      values[place] = values[place - 1];
      index[place] = index[place - 1];
      --place;
    }
    values[place] = value;
    index[place] = i;
  }
}

void SilkFloatToInt16(int16_t* out, const float* in, int n) {
  constexpr float kRounder = 12582912.0f;  // 1.5 * 2^23: leaves no bits behind the point
  for (int i = 0; i < n; ++i) {
    // The comparisons are written so that NaN gives the lower limit instead of an undefined result.
    const float limited = in[i] > -32768.0f ? std::min(in[i], 32767.0f) : -32768.0f;
    // Near kRounder floats are 1 apart, so the addition itself rounds: 2.5 gives 2 and 3.5 gives
    // 4. Compiler options that let the two steps cancel would break it.
    out[i] = static_cast<int16_t>((limited + kRounder) - kRounder);
  }
}

void SilkInt16ToFloat(float* out, const int16_t* in, int n) {
  for (int i = 0; i < n; ++i) out[i] = static_cast<float>(in[i]);
}

int32_t SilkRoundToInt(float x) { return FloatToInt32(std::round(static_cast<double>(x))); }

float SilkSigmoid(float x) { return 1.0f / (1.0f + std::exp(-x)); }

}  // namespace OrvanRTC
