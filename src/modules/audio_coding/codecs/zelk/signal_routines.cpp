/*
 * Integer steps of a linear prediction analysis, with helpers for sums of products and square
 * roots. Data can run from the window through the autocorrelation and one of the two Schur
 * recursions to the matching step-up, which turns reflection coefficients into predictor
 * coefficients. The Schur versions write different types, int16_t in Q15 and int32_t in Q16, and
 * that type picks the overload of the step-up. Nothing is kept between calls.
 */
#include "modules/audio_coding/codecs/zelk/signal_routines.h"

#include <algorithm>
#include <bit>

#include "modules/audio_coding/codecs/silk/integer_routines.h"
#include "modules/audio_coding/codecs/silk/tables.h"

namespace OrvanRTC {
namespace {

// Adds to each coefficient what the mirrored one contributes through the reflection.
template <typename Scaled>
void StepUp(int32_t* a, int k, const Scaled& scaled) {
  int32_t old[kSilkMaxOrder];
  // The copy is needed because the mirrored coefficient may already be overwritten in a.
  std::copy_n(a, k, old);
  for (int n = 0; n < k; ++n) a[n] = old[n] + scaled(old[k - n - 1]);
}

void ApplySineSlope(int16_t* out, const int16_t* in, bool rising, int n) {
  constexpr int32_t kPi_Q24 = 52707179;
  // The recursion below advances by pi / (n + 1) for every two samples, so n samples cover about a
  // quarter period. For n = 16 the step is 12111, about 0.185 in Q16.
  const int32_t step_Q16 = ((kPi_Q24 / (n + 1)) + 128) >> 8;
  const int32_t c_Q16 = SMULWB(step_Q16, -step_Q16);  // 2 cos(step) - 2
  int32_t s0 = rising ? 0 : 65536;
  int32_t s1 = rising ? step_Q16 + (n >> 3) : 65536 + (c_Q16 >> 1) + (n >> 4);
  // Every other value is the mean of its neighbours.
  for (int i = 0; i < n; i += 4) {
    out[i] = static_cast<int16_t>(SMULWB((s0 + s1) >> 1, in[i]));
    out[i + 1] = static_cast<int16_t>(SMULWB(s1, in[i + 1]));
    // Follows sin(a + s) = 2 cos(s) sin(a) - sin(a - s). c_Q16 is 2 cos(s) less 2, and the term 2
    // * s1 puts that back. The limit keeps rounding from lifting the gain above 1.
    s0 = std::min(SMULWB(s1, c_Q16) + 2 * s1 - s0 + 1, 65536);
    out[i + 2] = static_cast<int16_t>(SMULWB((s0 + s1) >> 1, in[i + 2]));
    out[i + 3] = static_cast<int16_t>(SMULWB(s0, in[i + 3]));
    s1 = std::min(SMULWB(s0, c_Q16) + 2 * s0 - s1, 65536);
  }
}

}  // namespace

int32_t InnerProduct(const int16_t* x, const int16_t* y, int n) {
  int32_t sum = 0;
  for (int i = 0; i < n; ++i) sum += x[i] * y[i];
  return sum;
}

int64_t InnerProduct64(const int16_t* x, const int16_t* y, int n) {
  int64_t sum = 0;
  for (int i = 0; i < n; ++i) sum += x[i] * y[i];
  return sum;
}

uint32_t SquareRoot(uint64_t x) {
  uint64_t root = 0;
  // Finds one bit of the root per round. For x = 10 the first hit is at bit 4, leaving x = 6 and
  // root = 4; then 6 >= 4 + 1 makes the root 3.
  for (uint64_t bit = uint64_t{1} << 62; bit != 0; bit >>= 2) {
    if (x >= root + bit) {
      x -= root + bit;
      root = (root >> 1) + bit;
    } else {
      root >>= 1;
    }
  }
  return static_cast<uint32_t>(root);
}

void ZelkAnalysisWindow(int16_t* out, const int16_t* in, int n, int slope_length) {
  const int end = n - slope_length;
  ApplySineSlope(out, in, true, slope_length);
  std::copy(in + slope_length, in + end, out + slope_length);
  ApplySineSlope(out + end, in + end, false, slope_length);
}

int ZelkAutocorrelation(int32_t* r, const int16_t* x, int n, int count) {
  // The added 1 gives even silence a positive r[0]: an energy of 1 has 63 leading zeros, so shift
  // is -28 and r[0] is 2^28.
  const int64_t energy = InnerProduct64(x, x, n) + 1;
  const int shift = 35 - std::countl_zero(static_cast<uint64_t>(energy));
  if (shift > 0) {
    r[0] = static_cast<int32_t>(energy >> shift);
    for (int k = 1; k < count; ++k) {
      r[k] = static_cast<int32_t>(InnerProduct64(x, x + k, n - k) >> shift);
    }
  } else {
    r[0] = static_cast<int32_t>(energy << -shift);
    // The energy is below 2^29 here and no lag can exceed it in size, so 32-bit sums are enough.
    for (int k = 1; k < count; ++k) r[k] = InnerProduct(x, x + k, n - k) << -shift;
  }
  return shift;
}

int32_t ZelkSchur(int16_t* reflection_Q15, const int32_t* r, int order) {
  const int zeros = Clz32(static_cast<uint32_t>(r[0]));
  int32_t forward[kSilkMaxOrder + 1] = {};
  int32_t backward[kSilkMaxOrder + 1] = {};
  for (int k = 0; k <= order; ++k) {
    // Leaves r[0] two leading zeros, as headroom for the doubling in the recursion; the return
    // value is shifted back.
    forward[k] = backward[k] = zeros < 2 ? r[k] >> 1 : r[k] << (zeros - 2);
  }
  for (int k = 0; k < order; ++k) {
    // Dropping 15 bits from the divisor makes the quotient Q15. The floor of 1 prevents a division
    // by zero, and SAT16 limits ratios of 1 and beyond.
    const int16_t rc = SAT16(-forward[k + 1] / std::max(backward[0] >> 15, 1));
    reflection_Q15[k] = rc;
    for (int n = 0; n < order - k; ++n) {
      const int32_t f = forward[n + k + 1];
      const int32_t b = backward[n];
      forward[n + k + 1] = SMLAWB(f, b << 1, rc);
      backward[n] = SMLAWB(b, f << 1, rc);
    }
  }
  return zeros < 2 ? backward[0] << 1 : backward[0] >> (zeros - 2);
}

int32_t ZelkSchur64(int32_t* reflection_Q16, const int32_t* r, int order) {
  std::fill_n(reflection_Q16, order, 0);
  if (r[0] <= 0) return 0;
  int32_t forward[kSilkMaxOrder + 1] = {};
  int32_t backward[kSilkMaxOrder + 1] = {};
  std::copy_n(r, order + 1, forward);
  std::copy_n(r, order + 1, backward);
  for (int k = 0; k < order; ++k) {
    const int32_t rc_Q31 = Div32VarQ(-forward[k + 1], backward[0], 31);
    reflection_Q16[k] = RSHIFT_ROUND(rc_Q31, 15);
    for (int n = 0; n < order - k; ++n) {
      const int32_t f = forward[n + k + 1];
      const int32_t b = backward[n];
      forward[n + k + 1] = f + SMMUL(b << 1, rc_Q31);
      backward[n] = b + SMMUL(f << 1, rc_Q31);
    }
  }
  return backward[0];
}

void ZelkReflectionToPredictor(int32_t* a_Q24, const int16_t* reflection_Q15, int order) {
  for (int k = 0; k < order; ++k) {
    const int32_t rc = reflection_Q15[k];
    StepUp(a_Q24, k, [rc](int32_t a) { return SMULWB(a << 1, rc); });
    // Q15 to negated Q24: 16384 (0.5) becomes -8388608. StepUp has only touched the k coefficients
    // below this one.
    a_Q24[k] = -rc * 512;
  }
}

void ZelkReflectionToPredictor(int32_t* a_Q24, const int32_t* reflection_Q16, int order) {
  for (int k = 0; k < order; ++k) {
    const int32_t rc = reflection_Q16[k];
    StepUp(a_Q24, k, [rc](int32_t a) { return SMULWW(a, rc); });
    a_Q24[k] = -rc * 256;
  }
}

}  // namespace OrvanRTC
