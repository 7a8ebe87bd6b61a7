/*
 * Finds five pitch taps for each of four subframes and then replaces them by codebook rows. For a
 * subframe, ZelkEnc_FindLtp sets up a Regression, damps it, solves it with Factors and turns its
 * matrix into error weights; once the four are done, Smooth pulls their taps together.
 * ZelkEnc_QuantizeLtpGains expects those taps and weights, and searches for the rows whose
 * weighted error and bit cost are lowest. No state outlives a call.
 */
#include "modules/audio_coding/codecs/zelk/ltp_analysis.h"

#include <algorithm>
#include <bit>

#include "modules/audio_coding/codecs/silk/integer_routines.h"
#include "modules/audio_coding/codecs/zelk/signal_routines.h"

namespace OrvanRTC {
namespace {

constexpr int kTaps = kZelkLtpTaps;
constexpr int32_t kDamping_Q16 = 218;
constexpr int32_t kMinTap_Q14 = -16000;
constexpr int32_t kMaxTap_Q14 = 28000;
// A fit below this (Q14) ends the low-complexity search.
constexpr int32_t kGoodEnough_Q14 = 11010;

using Matrix = int32_t[kTaps][kTaps];

// Column j of the regression is the residual delayed by lag - 2 + j; `earliest` is column 4.
// Energies miss their lowest `shift` bits.
struct Regression {
  Matrix w;
  int32_t c[kTaps];
  int32_t energy;  // of the target
  int shift;

  Regression(const int16_t* target, int lag, int n) {
    // A lag of 50 makes columns delayed by 48 to 52 samples, so the signal must reach back lag + 2
    // samples before the target.
    const int16_t* const earliest = target - lag - 2;
    const int16_t* const latest = earliest + kTaps - 1;
    int32_t block_energy = 0;
    int block_shift = 0;
    SumSqrShift(&energy, &shift, target, n);
    SumSqrShift(&block_energy, &block_shift, earliest, n + kTaps - 1);
    const int target_shift = shift;
    // The target and the columns come with shifts of their own. The larger one is used throughout,
    // so that energy, c and w can be compared and added.
    shift = std::max(target_shift, block_shift);
    energy >>= shift - target_shift;

    for (int j = 0; j < kTaps; ++j) c[j] = Sum(latest - j, target, n);
    // Along a diagonal both columns move back by one sample at a time.
    for (int distance = 0; distance < kTaps; ++distance) {
      const int16_t* const other = latest - distance;
      int32_t sum = Sum(latest, other, n);
      w[0][distance] = w[distance][0] = sum;
      // One step down the diagonal brings in the product just before the range and drops the last
      // one, which saves summing n products again. The matrix is symmetric, so both halves are
      // written.
      for (int j = 1; j + distance < kTaps; ++j) {
        sum += ((latest[-j] * other[-j]) >> shift) - ((latest[n - j] * other[n - j]) >> shift);
        w[j][j + distance] = w[j + distance][j] = sum;
      }
    }
  }

  void Damp() {
    // About 1/300 of the target's energy and of the outer columns', plus 1 so that silence is
    // damped too. Three energies of 3000 give 3 * 9 + 1 = 28. The target is raised as well, as if
    // the same noise lay on it.
    const int32_t amount = 1 + SMULWB(energy, kDamping_Q16) + SMULWB(w[0][0], kDamping_Q16) +
                           SMULWB(w[kTaps - 1][kTaps - 1], kDamping_Q16);
    AddToDiagonal(amount);
    energy += amount;
  }

  void AddToDiagonal(int32_t amount) {
    for (int i = 0; i < kTaps; ++i) w[i][i] += amount;
  }

  // What the taps leave of the target's energy.
  int32_t Remaining(const int16_t b_Q14[kTaps]) const {
    // Computes energy - 2 c'b + b'Wb. The two shifts by 7 take the product from Q28 to Q14 without
    // overflowing on the way. The result is at least 1, as callers divide by sums built from it.
    int64_t remaining_Q14 = int64_t{energy} * (1 << 14);
    for (int i = 0; i < kTaps; ++i) {
      int64_t row_Q14 = -2 * int64_t{c[i]} * (1 << 14);
      for (int j = 0; j < kTaps; ++j) row_Q14 += int64_t{w[i][j]} * b_Q14[j];
      remaining_Q14 += (row_Q14 >> 7) * b_Q14[i] >> 7;
    }
    return static_cast<int32_t>(std::clamp<int64_t>(remaining_Q14 >> 14, 1, (1 << 30) - 1));
  }

 private:
  // Relies on `shift`, so the constructor has to settle that first.
  int32_t Sum(const int16_t* x, const int16_t* y, int n) const {
    return static_cast<int32_t>(InnerProduct64(x, y, n) >> shift);
  }
};

// The triangular factors of W = L D L'.
class Factors {
 public:
  // Lifts the diagonal when the matrix is nearly singular. False if that does not help.
  bool Factor(Regression* regression) {
    const Matrix& w = regression->w;
    // Five millionths of the outer columns' energy, but at least 512.
    const int32_t floor =
        std::max(SMMUL(AddSaturated(w[0][0], w[kTaps - 1][kTaps - 1]), 21475), 512);
    for (int attempt = 1; attempt <= 5; ++attempt) {
      const int32_t missing = TryToFactor(w, floor);
      if (missing == 0) return true;
      // The first lift is just what was missing, and later ones add a growing multiple of the
      // floor. w refers to the regression's own matrix, so the next attempt sees the lift, and so
      // do Remaining and the error weights afterwards.
      regression->AddToDiagonal(missing + (attempt - 1) * floor);
    }
    return false;
  }

  void Solve(const int32_t c[kTaps], int32_t x_Q16[kTaps]) const {
    // Forward through L, division by D, then backward through L', all in place. Valid only after
    // Factor has returned true. Values are on the scale of c until Divide makes them Q16.
    for (int i = 0; i < kTaps; ++i) {
      x_Q16[i] = c[i];
      for (int j = 0; j < i; ++j) x_Q16[i] -= SMULWW(l_Q16_[i][j], x_Q16[j]);
    }
    for (int i = 0; i < kTaps; ++i) x_Q16[i] = Divide(x_Q16[i], i);
    for (int i = kTaps - 1; i >= 0; --i) {
      for (int j = i + 1; j < kTaps; ++j) x_Q16[i] -= SMULWW(l_Q16_[j][i], x_Q16[j]);
    }
  }

 private:
  // Returns 0, or by how much a diagonal element falls short of the floor.
  int32_t TryToFactor(const Matrix& w, int32_t floor) {
    int32_t d[kTaps];
    for (int j = 0; j < kTaps; ++j) {
      int32_t v[kTaps];
      d[j] = w[j][j];
      for (int i = 0; i < j; ++i) {
        v[i] = SMULWW(d[i], l_Q16_[j][i]);
        d[j] -= SMULWW(v[i], l_Q16_[j][i]);
      }
      // The shortfall is above 0 here, so a return of 0 can stand for success.
      if (d[j] < floor) return floor - d[j];
      inverse_Q36_[j] = Inverse32VarQ(d[j], 36);
      // The first inverse is rounded. Its error, 1 - d * inverse in Q24, times the inverse itself
      // gives the correction in Q48 that Divide adds.
      const int32_t inverse_Q40 = inverse_Q36_[j] << 4;
      const int32_t error_Q24 = (1 << 24) - SMULWW(d[j], inverse_Q40);
      inverse_Q48_[j] = SMULWW(error_Q24, inverse_Q40);
      for (int i = j + 1; i < kTaps; ++i) {
        int32_t q = w[i][j];
        for (int k = 0; k < j; ++k) q -= SMULWW(v[k], l_Q16_[i][k]);
        l_Q16_[i][j] = Divide(q, j);
      }
    }
    return 0;
  }

  // value / D[i] in Q16. The second inverse holds what the first one is short of.
  int32_t Divide(int32_t value, int i) const {
    return SMMUL(value, inverse_Q48_[i]) + (SMULWW(value, inverse_Q36_[i]) >> 4);
  }

  // The diagonal is 1 throughout and is not stored.
  int32_t l_Q16_[kTaps][kTaps];  // below the diagonal
  int32_t inverse_Q36_[kTaps];
  int32_t inverse_Q48_[kTaps];
};

// The error weights of a subframe relative to what it leaves unpredicted, limited to 28 bits.
void ScaleWeights(const Regression& regression, int32_t remaining, int32_t weight_Q15, int n,
                  int32_t (&w_Q18)[kTaps][kTaps]) {
  const int64_t noise_Q15 = 328 * n;  // a hundredth of a unit per sample
  // The noise is shifted like the energies to be on their scale, and the 1 keeps the divisor above
  // 0. Where the error dominates, a matrix entry equal to `remaining` comes out near 1.0, or
  // 262144.
  const int64_t total_Q15 = int64_t{remaining} * weight_Q15 + (noise_Q15 >> regression.shift) + 1;
  for (int i = 0; i < kTaps; ++i) {
    for (int j = 0; j < kTaps; ++j) {
      const int64_t weighted_Q33 = int64_t{regression.w[i][j]} * weight_Q15 * (1 << 18);
      w_Q18[i][j] =
          static_cast<int32_t>(std::clamp<int64_t>(weighted_Q33 / total_Q15, -(1 << 28), 1 << 28));
    }
  }
}

// Draws the sums of the taps together, most where a subframe says little about them.
void Smooth(ZelkLtpFilters& b_Q14, const ZelkLtpWeights& w_Q18) {
  int32_t sums_Q14[4];
  int64_t weighted_Q32 = 0;
  int64_t total_Q18 = 263;
  for (int k = 0; k < 4; ++k) {
    sums_Q14[k] = 0;
    for (int32_t tap : b_Q14[k]) sums_Q14[k] += tap;
    const int64_t weight_Q18 = w_Q18[k][kTaps / 2][kTaps / 2];
    weighted_Q32 += weight_Q18 * sums_Q14[k];
    total_Q18 += weight_Q18;
  }
  const auto mean_Q12 = static_cast<int32_t>((weighted_Q32 / total_Q18) >> 2);
  for (int k = 0; k < 4; ++k) {
    const int32_t weight_Q16 = w_Q18[k][kTaps / 2][kTaps / 2] >> 2;
    // The quotient is 0.1 / (0.1 + weight) in Q10. A weight of 0 gives 1024, the full way to the
    // mean; a weight of 0.9 gives 102, a tenth of it.
    const int32_t step_Q26 = 6710887 / (6553 + weight_Q16) * ((mean_Q12 - (sums_Q14[k] >> 2)) * 16);
    int32_t shares_Q14[kTaps];
    int32_t share_sum_Q14 = 0;
    for (int j = 0; j < kTaps; ++j) {
      // The floor of 0.1 lets small and negative taps take part in the step and keeps the sum that
      // divides it above 0.
      shares_Q14[j] = std::max<int32_t>(b_Q14[k][j], 1638);
      share_sum_Q14 += shares_Q14[j];
    }
    const int32_t step_Q12 = step_Q26 / share_sum_Q14;
    for (int j = 0; j < kTaps; ++j) {
      b_Q14[k][j] = static_cast<int16_t>(
          std::clamp(b_Q14[k][j] + SMULWB(step_Q12 * 16, shares_Q14[j]), kMinTap_Q14, kMaxTap_Q14));
    }
  }
}

// The weighted error of a codebook row and what its bits cost, Q14.
int32_t Cost(const int16_t taps_Q14[kTaps], const int16_t row_Q14[kTaps],
             const int32_t (&w_Q18)[kTaps][kTaps], int32_t rate_Q14) {
  // Computes d'Wd from the upper triangle, counted twice since W is symmetric. One tap off by 1638
  // (0.1) at a weight of 262144 (1.0) costs 163, which is 0.01 in Q14.
  int32_t d_Q14[kTaps];
  for (int j = 0; j < kTaps; ++j) d_Q14[j] = static_cast<int16_t>(taps_Q14[j] - row_Q14[j]);
  int64_t cost_Q14 = rate_Q14;
  for (int i = 0; i < kTaps; ++i) {
    int32_t sum_Q16 = 0;
    for (int j = i + 1; j < kTaps; ++j) sum_Q16 += SMULWB(w_Q18[i][j], d_Q14[j]);
    cost_Q14 += SMULWB(2 * sum_Q16 + SMULWB(w_Q18[i][i], d_Q14[i]), d_Q14[i]);
  }
  return SaturateToInt32(cost_Q14);
}

}  // namespace

int32_t ZelkEnc_FindLtp(ZelkLtpFilters& b_Q14, ZelkLtpWeights& w_Q18, const int16_t* residual,
                        const int32_t lags[4], const int32_t weights_Q15[4], int subframe_length) {
  int64_t before = 0;
  int64_t after = 0;
  for (int k = 0; k < 4; ++k) {
    Regression regression(residual + k * subframe_length, lags[k], subframe_length);
    regression.Damp();
    int32_t b_Q16[kTaps] = {};
    Factors factors;
    // If factoring fails the taps stay 0, and the subframe goes on without prediction.
    if (factors.Factor(&regression)) factors.Solve(regression.c, b_Q16);
    for (int j = 0; j < kTaps; ++j) b_Q14[k][j] = SAT16(RSHIFT_ROUND(b_Q16[j], 2));

    const int32_t remaining = regression.Remaining(b_Q14[k]);
    // Shifting back puts subframes with different shifts on one scale before they are summed.
    before += int64_t{regression.energy} * weights_Q15[k] << regression.shift;
    after += int64_t{remaining} * weights_Q15[k] << regression.shift;
    ScaleWeights(regression, remaining, weights_Q15[k], subframe_length, w_Q18[k]);
  }
  Smooth(b_Q14, w_Q18);

  const int64_t larger = std::max(before, after);
  // Brings the larger sum down to 31 bits, and the other by the same amount, so the ratio holds.
  const int shift = std::max(0, 33 - std::countl_zero(static_cast<uint64_t>(larger)));
  const int32_t gain_Q16 = Div32VarQ(static_cast<int32_t>(before >> shift),
                                     std::max(static_cast<int32_t>(after >> shift), 1), 16);
  // 2048 is the Q16 of the gain as a Q7 logarithm. Halving the error gives 17 * 128 - 2048 = 128,
  // times 3 is 384, or 3 dB in Q7.
  return 3 * (ApproxLog2(std::max(gain_Q16, 1)) - 2048);
}

void ZelkEnc_QuantizeLtpGains(const SilkTables& tables, ZelkLtpFilters& b_Q14, int32_t indices[4],
                              int32_t* periodicity, const ZelkLtpWeights& w_Q18, int32_t mu_Q8,
                              bool low_complexity) {
  int32_t best_sum = INT32_MAX;
  for (int p = 0; p < 3; ++p) {
    const SilkLtpCodebook codebook = GetSilkLtpCodebook(tables, p);
    int32_t chosen[4] = {};
    int32_t sum = 0;
    // Each subframe picks its own row, but the four share a codebook, so whole codebooks are
    // compared by their sums.
    for (int k = 0; k < 4; ++k) {
      int32_t best = INT32_MAX;
      for (int v = 0; v < codebook.size; ++v) {
        const int32_t rate_Q14 = SMULBB(mu_Q8, codebook.bits_Q6[v]);
        const int32_t cost = Cost(b_Q14[k], codebook.taps_Q14[v], w_Q18[k], rate_Q14);
        if (cost < best) {
          best = cost;
          chosen[k] = v;
        }
      }
      sum = AddSaturated(sum, best);
    }
    // Keeps a saturated sum below the starting best_sum, so the first codebook is accepted and the
    // outputs get set in any case.
    sum = std::min(sum, INT32_MAX - 1);
    if (sum < best_sum) {
      best_sum = sum;
      *periodicity = p;
      std::copy_n(chosen, 4, indices);
    }
    // Earlier sums were not below the limit, or the search would have ended there, so this
    // codebook is the best so far.
    if (low_complexity && sum < kGoodEnough_Q14) break;
  }
  // The taps are replaced only now, because the search compares every codebook with the
  // unquantised ones.
  const SilkLtpCodebook codebook = GetSilkLtpCodebook(tables, *periodicity);
  for (int k = 0; k < 4; ++k) std::copy_n(codebook.taps_Q14[indices[k]], kTaps, b_Q14[k]);
}

}  // namespace OrvanRTC
