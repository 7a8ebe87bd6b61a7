/*
 * Fixed-point arithmetic for prediction filters whose unit delays may be replaced by all-pass
 * sections. One function measures the correlations of a signal along such a warped delay line, two
 * derive gains from given coefficients, and the last rescales a pair of filters in place until
 * their coefficients are small enough. Nothing is kept between calls: results go into the caller's
 * arrays or come back as return values.
 */
#include "modules/audio_coding/codecs/zelk/shaping_filters.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "modules/audio_coding/codecs/silk/integer_routines.h"
#include "modules/audio_coding/codecs/silk/tables.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kOne_Q24 = 1 << 24;
constexpr int32_t kLargest_Q24 = 67092087;  // 3.999

// One filter of the pair, and the factor that made it monic.
struct WarpedFilter {
  int32_t* a_Q24;
  int32_t gain_Q16;

  void MakeMonic(int32_t warping_Q16, int order) {
    // Runs from the top down because each step needs the already changed a_Q24[i]. UndoMonic runs
    // upwards so that it reads a_Q24[i] before changing it, which reverses this step apart from
    // rounding.
    for (int i = order - 1; i > 0; --i) a_Q24[i - 1] += SMULWB(a_Q24[i], -warping_Q16);
    // 1 minus the square of the warping: 16384 (0.25) gives 65536 - 4096 = 61440, or 0.9375.
    const int32_t numerator_Q16 = SMLAWB(65536, -warping_Q16, warping_Q16);
    gain_Q16 = Div32VarQ(numerator_Q16, SMLAWB(kOne_Q24, a_Q24[0], warping_Q16), 24);
    Scale(gain_Q16, order);
  }

  void UndoMonic(int32_t warping_Q16, int order) {
    for (int i = 1; i < order; ++i) a_Q24[i - 1] += SMULWB(a_Q24[i], warping_Q16);
    Scale(Inverse32VarQ(gain_Q16, 32), order);
  }

  void Scale(int32_t factor_Q16, int order) {
    for (int i = 0; i < order; ++i) a_Q24[i] = SMULWW(factor_Q16, a_Q24[i]);
  }
};

}  // namespace

int ZelkWarpedAutocorrelation(int32_t* r, const int16_t* x, int32_t warping_Q16, int n, int order) {
  int32_t state_Q14[kSilkMaxOrder + 1] = {};
  int64_t sums_Q10[kSilkMaxOrder + 1] = {};
  for (int i = 0; i < n; ++i) {
    const int64_t newest_Q14 = x[i] * (1 << 14);
    int32_t carried = static_cast<int32_t>(newest_Q14);
    for (int k = 0; k < order; ++k) {
      // One all-pass section. state_Q14[k + 1] still holds the value of the previous sample here,
      // as it is overwritten only in the next round.
      const int32_t next = SMLAWB(state_Q14[k], state_Q14[k + 1] - carried, warping_Q16);
      state_Q14[k] = carried;
      sums_Q10[k] += (newest_Q14 * carried) >> 18;
      carried = next;
    }
    state_Q14[order] = carried;
    sums_Q10[order] += (newest_Q14 * carried) >> 18;
  }
  // Aims at 29 bits for r[0]: a sum of 2^40 has 23 leading zeros, so up is -12 and r[0] becomes
  // 2^28. The lags share one shift, and the clamp bounds it when the sum is 0.
  const int up = std::clamp(std::countl_zero(static_cast<uint64_t>(sums_Q10[0])) - 35, -22, 20);
  for (int k = 0; k <= order; ++k) {
    r[k] = static_cast<int32_t>(up >= 0 ? sums_Q10[k] << up : sums_Q10[k] >> -up);
  }
  return -(10 + up);
}

int32_t ZelkWarpedGain(const int32_t* a_Q24, int32_t warping_Q16, int order) {
  int32_t gain_Q24 = a_Q24[order - 1];
  for (int i = order - 2; i >= 0; --i) gain_Q24 = SMLAWB(a_Q24[i], gain_Q24, -warping_Q16);
  return Inverse32VarQ(SMLAWB(kOne_Q24, gain_Q24, warping_Q16), 40);
}

int32_t ZelkInversePredictionGain(const int32_t* a_Q24, int order) {
  constexpr int32_t kLargestReflection_Q16 = 65520;
  int32_t a[kSilkMaxOrder];  // Q16
  for (int i = 0; i < order; ++i) a[i] = RSHIFT_ROUND(a_Q24[i], 8);

  int32_t gain_Q30 = 1 << 30;
  for (int k = order - 1; k >= 0; --k) {
    // With the later stages removed, a[k] is the reflection coefficient of this one. Up to 65520
    // its Q31 form fits 32 bits, while -65536 would overflow. The break keeps the product of the
    // stages done so far.
    if (std::abs(int64_t{a[k]}) > kLargestReflection_Q16) break;
    const int32_t reflection_Q31 = -a[k] * 32768;
    const int32_t remaining_Q30 = (1 << 30) - SMMUL(reflection_Q31, reflection_Q31);
    gain_Q30 = SMMUL(gain_Q30, remaining_Q30) << 2;
    const int64_t inverse_Q20 = (int64_t{1} << 50) / remaining_Q30;
    // The filter without this stage; both ends of a mirrored pair at once.
    const auto step = [&](int32_t own, int32_t mirrored) {
      const int64_t stepped_Q16 = own - ((int64_t{mirrored} * reflection_Q31) >> 31);
      return SaturateToInt32((stepped_Q16 * inverse_Q20) >> 20);
    };
    for (int low = 0, high = k - 1; low <= high; ++low, --high) {
      // Both ends need the old values, so these are read before either is written.
      const int32_t a_low = a[low];
      const int32_t a_high = a[high];
      a[low] = step(a_low, a_high);
      a[high] = step(a_high, a_low);
    }
  }
  return std::max(gain_Q30, 1);
}

void ZelkLimitWarpedPair(int32_t* synthesis_Q24, int32_t* analysis_Q24, int32_t warping_Q16,
                         int order) {
  WarpedFilter filters[2] = {{synthesis_Q24, 0}, {analysis_Q24, 0}};
  for (WarpedFilter& filter : filters) filter.MakeMonic(warping_Q16, order);
  for (int round = 0; round < 10; ++round) {
    int32_t largest = 0;
    int index = 0;
    for (int i = 0; i < order; ++i) {
      const int32_t larger = std::max(std::abs(synthesis_Q24[i]), std::abs(analysis_Q24[i]));
      if (larger > largest) {
        largest = larger;
        index = i;
      }
    }
    if (largest <= kLargest_Q24) return;
    const int32_t excess = SMULWB(largest - kLargest_Q24, 819 + 102 * round);
    // The chirp acts on coefficient i with the power i + 1, so a large coefficient further up
    // needs a milder one; hence the division by index + 1.
    const int32_t chirp_Q16 = 64881 - Div32VarQ(excess, largest * (index + 1), 22);
    for (WarpedFilter& filter : filters) {
      // The chirp belongs on the coefficients from before MakeMonic, so that form is undone first
      // and restored for the next look at the sizes. Both filters get the same chirp.
      filter.UndoMonic(warping_Q16, order);
      BwExpand32(filter.a_Q24, order, chirp_Q16);
      filter.MakeMonic(warping_Q16, order);
    }
  }
}

}  // namespace OrvanRTC
