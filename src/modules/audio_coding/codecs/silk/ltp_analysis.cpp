/*
 * Fits five prediction taps per subframe to a whitened voiced frame at known pitch lags, then
 * swaps them for codebook rows. SilkEnc_FindLtp builds the normal equations of each subframe,
 * damps and solves them, measures the error left over, and finally evens out the tap sums across
 * the four subframes. The matrices it leaves in w are more than scratch: rescaled by subframe
 * weight and remaining error, they are the metric by which SilkEnc_QuantizeLtpGains compares rows,
 * so the fit must run first and hand over both b and w.
 */
#include "modules/audio_coding/codecs/silk/ltp_analysis.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "modules/audio_coding/codecs/silk/float_routines.h"

namespace OrvanRTC {
namespace {

constexpr int kTaps = kSilkLtpTaps;
constexpr float kDamping = 0.01f / 3.0f;
constexpr float kSmoothing = 0.1f;
// Tap values are scaled by this constant, not by exactly 2^-14.
constexpr float kTapScale = 6.1035e-5f;
// A fit below this (Q14) ends the low-complexity search.
constexpr float kGoodEnough = 11010.0f;

using Matrix = float[kTaps][kTaps];

// Column j of the regression is the residual delayed by lag - 2 + j; `earliest` is column 4.
void Correlate(Matrix& w, float c[kTaps], const float* earliest, const float* target, int n) {
  for (int j = 0; j < kTaps; ++j) {
    c[j] = static_cast<float>(SilkInnerProduct(earliest + kTaps - 1 - j, target, n));
  }
  // Along a diagonal both columns move back by one sample at a time.
  for (int distance = 0; distance < kTaps; ++distance) {
    const float* row = earliest + kTaps - 1;
    const float* column = row - distance;
    // Only the first element of a diagonal needs a full inner product; each later one adds the
    // product just before the window and drops the last one. The running sum is a double so that
    // rounding does not build up over these updates.
    double sum = SilkInnerProduct(row, column, n);
    w[0][distance] = w[distance][0] = static_cast<float>(sum);
    for (int j = 1; j + distance < kTaps; ++j) {
      sum += static_cast<double>(row[-j]) * column[-j] -
             static_cast<double>(row[n - j]) * column[n - j];
      w[j][j + distance] = w[j + distance][j] = static_cast<float>(sum);
    }
  }
}

void AddToDiagonal(Matrix& m, float amount) {
  for (int i = 0; i < kTaps; ++i) m[i][i] += amount;
}

// Solves m * x = v through m = L D L', lifting the diagonal when m is nearly singular.
void Solve(Matrix& m, const float v[kTaps], float x[kTaps]) {
  constexpr int kAttempts = 5;
  float l[kTaps][kTaps] = {};
  float d[kTaps];
  // The smallest pivot accepted scales with the signal, so loud and quiet subframes are judged
  // alike.
  const float floor = 5e-6f * (m[0][0] + m[kTaps - 1][kTaps - 1]);
  bool factored = false;
  for (int attempt = 0; attempt < kAttempts && !factored; ++attempt) {
    factored = true;
    for (int j = 0; j < kTaps && factored; ++j) {
      d[j] = m[j][j];
      for (int i = 0; i < j; ++i) d[j] -= l[j][i] * l[j][i] * d[i];
      if (d[j] < floor) {
        // Lifts the pivot to (attempt + 1) times the floor: on the first attempt a pivot of 0.4
        // floor gains 0.6 floor. Earlier pivots used the old diagonal, so the factorisation starts
        // again. The caller's matrix keeps the lift.
        AddToDiagonal(m, static_cast<float>(attempt + 1) * floor - d[j]);
        factored = false;
        break;
      }
      for (int i = j + 1; i < kTaps; ++i) {
        float sum = m[i][j];
        for (int k = 0; k < j; ++k) sum -= l[i][k] * l[j][k] * d[k];
        l[i][j] = sum / d[j];
      }
    }
  }
  if (!factored) {
    // Zero taps mean no prediction, which leaves the whole subframe energy as residual.
    std::fill(x, x + kTaps, 0.0f);
    return;
  }
  // Forward substitution with L, division by D, then back substitution with L', all in place in x.
  for (int i = 0; i < kTaps; ++i) {
    x[i] = v[i];
    for (int j = 0; j < i; ++j) x[i] -= l[i][j] * x[j];
  }
  for (int i = 0; i < kTaps; ++i) x[i] /= d[i];
  for (int i = kTaps - 1; i >= 0; --i) {
    for (int j = i + 1; j < kTaps; ++j) x[i] -= l[j][i] * x[j];
  }
}

// x' m x
float QuadraticForm(const Matrix& m, const float x[kTaps]) {
  float sum = 0.0f;
  for (int i = 0; i < kTaps; ++i) {
    float row = 0.0f;
    for (int j = 0; j < kTaps; ++j) row += m[i][j] * x[j];
    sum += x[i] * row;
  }
  return sum;
}

// Evaluates energy - 2 c'b + b'wb. Rounding can push this to zero or below, so the diagonal of w
// is lifted by doubling amounts until the result is positive; the caller divides by it and takes a
// logarithm.
float ResidualEnergy(Matrix& w, const float c[kTaps], float energy, const float b[kTaps]) {
  float predicted = 0.0f;
  for (int i = 0; i < kTaps; ++i) predicted += c[i] * b[i];
  float lift = 1e-8f * (w[0][0] + w[kTaps - 1][kTaps - 1]);
  for (int attempt = 0; attempt < 10; ++attempt) {
    const float residual = energy - 2.0f * predicted + QuadraticForm(w, b);
    if (residual > 0.0f) return residual;
    AddToDiagonal(w, lift);
    lift *= 2.0f;
  }
  return 1.0f;
}

// Draws the sums of the taps together, most where a subframe says little about them.
void Smooth(SilkLtpFilters& b, const float weights[4]) {
  float sums[4];
  float weighted = 0.0f;
  // The small start keeps the mean defined when all four weights are zero.
  float total = 1e-3f;
  for (int k = 0; k < 4; ++k) {
    sums[k] = 0.0f;
    for (float tap : b[k]) sums[k] += tap;
    weighted += sums[k] * weights[k];
    total += weights[k];
  }
  const float mean = weighted / total;
  for (int k = 0; k < 4; ++k) {
    // A weight of 0.1 moves the sum half way to the mean, a weight of 0.9 only a tenth of the way.
    const float step = kSmoothing / (kSmoothing + weights[k]) * (mean - sums[k]);
    float shares[kTaps];
    float share_sum = 0.0f;
    for (int j = 0; j < kTaps; ++j) {
      // Taps share the step by size, but none counts for less than 0.1, so share_sum stays
      // positive and negative taps take part as well.
      shares[j] = std::max(b[k][j], 0.1f);
      share_sum += shares[j];
    }
    for (int j = 0; j < kTaps; ++j) b[k][j] += shares[j] * step / share_sum;
  }
}

}  // namespace

void SilkEnc_FindLtp(SilkLtpFilters& b, SilkLtpWeights& w, float* coding_gain_dB,
                     const float* residual, const int32_t lags[4], const float weights[4],
                     int subframe_length) {
  float before = 0.0f;
  float after = 1e-6f;
  float smoothing_weights[4];
  for (int k = 0; k < 4; ++k) {
    const float* target = residual + k * subframe_length;
    float c[kTaps];
    Correlate(w[k], c, target - lags[k] - 2, target, subframe_length);
    float energy = static_cast<float>(SilkEnergy(target, subframe_length));
    // Acts like a little white noise added to the signal, hence the same amount on the diagonal
    // and on the energy. The constant 1 keeps the system solvable in silence.
    const float damping = kDamping * (1.0f + energy + w[k][0][0] + w[k][kTaps - 1][kTaps - 1]);
    AddToDiagonal(w[k], damping);
    energy += damping;
    Solve(w[k], c, b[k]);

    const float remaining = ResidualEnergy(w[k], c, energy, b[k]);
    before += energy * weights[k];
    after += remaining * weights[k];
    // Errors count relative to what the fit leaves. With weight 1, 3.2 remaining and 80 samples,
    // the scale is 1 / (3.2 + 0.8) = 0.25.
    const float scale =
        weights[k] / (remaining * weights[k] + 0.01f * static_cast<float>(subframe_length));
    for (auto& row : w[k]) {
      for (float& value : row) value *= scale;
    }
    smoothing_weights[k] = w[k][kTaps / 2][kTaps / 2];
  }
  *coding_gain_dB = 3.0f * std::log2(before / after);
  Smooth(b, smoothing_weights);
}

// One codebook serves all four subframes, so each book is tried as a whole: the cheapest row is
// found per subframe, and the book with the smallest total cost wins.
void SilkEnc_QuantizeLtpGains(const SilkTables& tables, SilkLtpFilters& b, int32_t indices[4],
                              int32_t* periodicity, const SilkLtpWeights& w, float mu,
                              bool low_complexity) {
  float best_sum = std::numeric_limits<float>::max();
  for (int p = 0; p < 3; ++p) {
    const SilkLtpCodebook codebook = GetSilkLtpCodebook(tables, p);
    int32_t chosen[4] = {};
    float sum = 0.0f;
    for (int k = 0; k < 4; ++k) {
      float best = std::numeric_limits<float>::max();
      for (int v = 0; v < codebook.size; ++v) {
        float error[kTaps];
        for (int j = 0; j < kTaps; ++j) {
          error[j] = b[k][j] - static_cast<float>(codebook.taps_Q14[v][j]) * kTapScale;
        }
        const float cost =
            QuadraticForm(w[k], error) + mu * static_cast<float>(codebook.bits_Q6[v]) / 64.0f;
        if (cost < best) {
          best = cost;
          chosen[k] = v;
        }
      }
      sum += best;
    }
    if (sum < best_sum) {
      best_sum = sum;
      *periodicity = p;
      std::copy(chosen, chosen + 4, indices);
    }
    // Earlier books did not reach this limit, about 0.672 unscaled, so the book that ends the
    // search is also the best so far.
    if (low_complexity && sum * 16384.0f < kGoodEnough) break;
  }
  const SilkLtpCodebook codebook = GetSilkLtpCodebook(tables, *periodicity);
  for (int k = 0; k < 4; ++k) {
    for (int j = 0; j < kTaps; ++j) {
      // From here on b holds exactly the taps that the indices stand for.
      b[k][j] = static_cast<float>(codebook.taps_Q14[indices[k]][j]) * kTapScale;
    }
  }
}

}  // namespace OrvanRTC
