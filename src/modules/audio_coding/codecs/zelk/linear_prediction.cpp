/*
 * Fits a short-term predictor to a frame and hands it on as NLSFs. ZelkEnc_FindLpc runs ZelkBurg
 * over the whole frame and, if allowed, over its second half, then tests with ResidualEnergy
 * whether NLSFs between the previous frame's and the new ones serve the first half well enough.
 * ZelkEnc_NlsfWeights stands apart and rates finished NLSFs for the quantiser. Nothing is kept
 * between calls.
 */
#include "modules/audio_coding/codecs/zelk/linear_prediction.h"

#include <algorithm>
#include <bit>

#include "modules/audio_coding/codecs/silk/integer_routines.h"
#include "modules/audio_coding/codecs/silk/nlsf.h"
#include "modules/audio_coding/codecs/zelk/signal_routines.h"

namespace OrvanRTC {
namespace {

constexpr int kMaxBlock = kSilkMaxSubframe + kSilkMaxOrder;
constexpr int32_t kConditioning_Q32 = 107374;  // white noise, as a share of the energy
constexpr int32_t kPredictorChirp_Q16 = 65533;

int Headroom64(int64_t x) { return std::countl_zero(static_cast<uint64_t>(x)); }

// a / b in Q30 for |a| <= b.
int32_t FractionQ30(int64_t a, int64_t b) {
  // Shifts both so that b fits in 32 bits, which leaves a room for the 30 fraction bits in 64. A b
  // of 40 bits has 24 leading zeros and is shifted by 8.
  const int shift = std::max(0, 32 - Headroom64(b));
  return static_cast<int32_t>(((a >> shift) * (int64_t{1} << 30)) /
                              std::max<int64_t>(b >> shift, 1));
}

int32_t MultiplyQ30(int32_t a, int32_t b_Q30) {
  return static_cast<int32_t>((int64_t{a} * b_Q30 + (1 << 29)) >> 30);
}

// The energy that the prediction leaves, without what it cannot reach at the start of each block.
int64_t ResidualEnergy(const int16_t* x, int length, int blocks, const int16_t* a_Q12, int order) {
  int16_t residual[2 * kMaxBlock];
  MaPredictionFilter(x, a_Q12, residual, blocks * length, order);
  int64_t energy = 0;
  for (int b = 0; b < blocks; ++b) {
    // The filter runs across the block border, so the first `order` outputs of a block lean on
    // samples that are not its own history. They are left out.
    const int16_t* const predicted = residual + b * length + order;
    energy += InnerProduct64(predicted, predicted, length - order);
  }
  return energy;
}

}  // namespace

int64_t ZelkBurg(int32_t* a_Q16, const int16_t* x, int length, int blocks, int order) {
  std::fill_n(a_Q16, order, 0);
  const int64_t energy = InnerProduct64(x, x, blocks * length);
  if (energy == 0) return 0;
  // No error sample can outgrow the root of twice the energy, which these bits leave room for.
  const int scale = (Headroom64(energy) - 4) / 2;
  // An energy of 1000000 has 44 leading zeros, so scale is 20. The largest possible error, about
  // 1414 * 2^20, still fits in 32 bits. Zero energy has to return earlier, as it has no meaningful
  // scale.
  int32_t forward[4 * kMaxBlock];
  int32_t backward[4 * kMaxBlock];
  for (int i = 0; i < blocks * length; ++i) forward[i] = backward[i] = x[i] * (1 << scale);

  const int64_t noise = ((energy << (2 * scale)) >> 32) * kConditioning_Q32;
  int32_t a_Q23[kSilkMaxOrder] = {};  // below 200, thanks to the noise
  for (int n = 0; n < order; ++n) {
    int64_t cross = 0;
    int64_t total = 0;
    for (int b = 0; b < blocks; ++b) {
      const int32_t* const f = forward + b * length;
      const int32_t* const g = backward + b * length;
      // Starts at n + 1 in each block, so no product reaches into the block before. As 2fg is at
      // most f^2 + g^2, the reflection stays within -1 to 1.
      for (int i = n + 1; i < length; ++i) {
        cross += int64_t{f[i]} * g[i - 1];
        total += int64_t{f[i]} * f[i] + int64_t{g[i - 1]} * g[i - 1];
      }
    }
    // What white noise would add to both sums after passing through the error filter built so far,
    // whose leading 1 is the 2^46. The pieces are shifted by 16 and 30 before multiplying to stay
    // within 64 bits.
    int64_t noise_cross_Q46 = 0;
    int64_t noise_gain_Q46 = int64_t{1} << 46;
    for (int k = 0; k < n; ++k) {
      noise_cross_Q46 += int64_t{a_Q23[k]} * a_Q23[n - 1 - k];
      noise_gain_Q46 += int64_t{a_Q23[k]} * a_Q23[k];
    }
    cross += (noise >> 16) * (noise_cross_Q46 >> 30);
    total += 2 * (noise >> 16) * (noise_gain_Q46 >> 30);
    const int32_t reflection_Q30 = FractionQ30(-2 * cross, total);

    // Updates the coefficients in place, in pairs from both ends. For n = 3 these are 0 with 2,
    // then 1 with itself, where both writes give the same value.
    for (int low = 0, high = n - 1; low <= high; ++low, --high) {
      const int32_t a_low = a_Q23[low];
      const int32_t a_high = a_Q23[high];
      a_Q23[low] = a_low + MultiplyQ30(a_high, reflection_Q30);
      a_Q23[high] = a_high + MultiplyQ30(a_low, reflection_Q30);
    }
    a_Q23[n] = reflection_Q30 >> 7;

    for (int b = 0; b < blocks; ++b) {
      int32_t* const f = forward + b * length;
      int32_t* const g = backward + b * length;
      // g[i] is overwritten with a value made from the old g[i - 1], so the old one has to be
      // carried along.
      int32_t delayed = g[n];
      for (int i = n + 1; i < length; ++i) {
        const int32_t ahead = f[i];
        const int32_t behind = delayed;
        delayed = g[i];
        f[i] = ahead + MultiplyQ30(behind, reflection_Q30);
        g[i] = behind + MultiplyQ30(ahead, reflection_Q30);
      }
    }
  }
  int64_t remaining = 0;
  for (int i = 0; i < blocks * length; ++i) {
    if (i % length >= order) remaining += int64_t{forward[i]} * forward[i];
  }
  // The recursion builds the error filter, which adds its terms; a predictor has the opposite
  // sign.
  for (int k = 0; k < order; ++k) a_Q16[k] = -RSHIFT_ROUND(a_Q23[k], 7);
  return remaining >> (2 * scale);
}

void ZelkEnc_FindLpc(int32_t* nlsf_Q15, int32_t* interpolation, const int32_t* previous_Q15,
                     bool interpolation_allowed, int order, const int16_t* x, int length) {
  *interpolation = 4;
  int32_t whole_Q16[kSilkMaxOrder];
  int64_t energy = ZelkBurg(whole_Q16, x, length, 4, order);

  if (interpolation_allowed) {
    // The second half sets the frame's NLSFs when the first half does well on the way to them.
    int32_t second_half_Q16[kSilkMaxOrder];
    // Now the error that the first half may leave at most: the whole frame's minus the second
    // half's own. A candidate below it makes the split better than one predictor for the frame.
    energy -= ZelkBurg(second_half_Q16, x + 2 * length, length, 2, order);
    BwExpand32(second_half_Q16, order, kPredictorChirp_Q16);
    A2Nlsf(nlsf_Q15, second_half_Q16, order);
    for (int k = 3; k >= 0; --k) {
      int32_t between_Q15[kSilkMaxOrder];
      int16_t a_Q12[kSilkMaxOrder];
      InterpolateNlsf(between_Q15, previous_Q15, nlsf_Q15, k, order);
      Nlsf2AStable(a_Q12, between_Q15, order);
      const int64_t candidate = ResidualEnergy(x, length, 2, a_Q12, order);
      if (candidate < energy) {
        energy = candidate;
        *interpolation = k;
      }
    }
  }
  // nlsf_Q15 may hold the second half's values at this point, which must not stand for the whole
  // frame.
  if (*interpolation == 4) {
    BwExpand32(whole_Q16, order, kPredictorChirp_Q16);
    A2Nlsf(nlsf_Q15, whole_Q16, order);
  }
}

void ZelkEnc_NlsfWeights(int16_t* weights_Q6, const int32_t* nlsf_Q15, int order) {
  // 2^21 over a Q15 gap is its inverse in Q6: a gap of 3277 (0.1) gives 639, about 10. The floor
  // of 3 also covers zero and negative gaps. The outer neighbours are 0 and 32768.
  const auto closeness = [](int32_t gap) { return (1 << 21) / std::max(gap, 3); };
  int32_t below = closeness(nlsf_Q15[0]);
  for (int i = 0; i < order; ++i) {
    const int32_t next = i + 1 < order ? nlsf_Q15[i + 1] : 32768;
    const int32_t above = closeness(next - nlsf_Q15[i]);
    weights_Q6[i] = static_cast<int16_t>(std::min<int32_t>(below + above, INT16_MAX));
    below = above;
  }
}

}  // namespace OrvanRTC
