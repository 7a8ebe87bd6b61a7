// Energy, correlation and linear prediction.
#include "common/numbers.h"
#include "common_audio/signal_processing/routine_table.h"
#include "system_wrappers/check.h"

namespace OrvanRTC {
namespace {

// Measures the energy and correlation of signals in 32-bit sums and derives a linear predictor
// from them. One right shift is chosen from the peak sample and the number of terms, and the dot
// product applies it to each product so that the sum fits. The autocorrelation feeds a
// Levinson-Durbin recursion, which works on 32-bit values split into two halves and renormalises
// its prediction error after each order.
constexpr int kMaxPredictionOrder = 20;

// A 32-bit value as 16 high and 15 low bits; products of two keep 31 bits.
struct HiLow {
  int16_t hi = 0;
  int16_t low = 0;

  static HiLow Of(int32_t value) {
    const int16_t hi = static_cast<int16_t>(value >> 16);
    return {hi, static_cast<int16_t>((value - hi * 65536) >> 1)};
  }
  int32_t Value() const { return hi * 65536 + low * 2; }
};

int32_t Multiply(HiLow a, HiLow b) {
  return (a.hi * b.hi + ((a.hi * b.low) >> 15) + ((a.low * b.hi) >> 15)) * 2;
}

// 1 - k * k in Q31
int32_t OneMinusSquare(HiLow k) {
  const int32_t square = Multiply(k, k);
  // Multiply rounds its cross terms down, so the square of a tiny negative k can fall below 0: hi
  // -1 and low 32767 give (1 - 1 - 1) * 2 = -2. Without the sign change the subtraction would
  // overflow.
  return INT32_MAX - (square < 0 ? -square : square);
}

int32_t NegatedQuotient(int32_t num, HiLow den) {
  const int32_t quotient = SplDivW32HiLow(num < 0 ? -num : num, den.hi, den.low);
  return num > 0 ? -quotient : quotient;
}

}  // namespace

namespace portable {

void CrossCorrelation(int32_t* out, const int16_t* seq1, const int16_t* seq2, int samples, int lags,
                      int shift, int step) {
  for (int lag = 0; lag < lags; ++lag) {
    out[lag] = SplDotProductScaled(seq1, seq2 + lag * step, samples, shift);
  }
}

}  // namespace portable

int32_t SplDotProductScaled(const int16_t* a, const int16_t* b, int length, int shift) {
  int32_t sum = 0;
  for (int i = 0; i < length; ++i) sum += (a[i] * b[i]) >> shift;
  return sum;
}

int SplGetScalingSquare(const int16_t* vector, int length, int times) {
  const int largest = SplMaxAbsW16(vector, length);
  if (largest <= 0) return 0;
  const int bits = SplGetSizeInBits(static_cast<uint32_t>(times));
  const int headroom = NormShiftW32(largest * largest);
  // A peak of 32767 leaves its square 1 bit of headroom; 160 terms need 8 bits, so the shift is 7.
  return headroom > bits ? 0 : bits - headroom;
}

int32_t SplEnergy(const int16_t* vector, int length, int* shift) {
  *shift = SplGetScalingSquare(vector, length, length);
  return SplDotProductScaled(vector, vector, length, *shift);
}

int SplAutoCorrelation(const int16_t* in, int length, int order, int32_t* out, int* scale) {
  if (order > length) return -1;
  if (order < 0) order = length;
  *scale = SplGetScalingSquare(in, length, length);
  for (int lag = 0; lag <= order; ++lag) {
    out[lag] = SplDotProductScaled(in, in + lag, length - lag, *scale);
  }
  return order + 1;
}

int SplLevinsonDurbin(const int32_t* autocorrelation, int16_t* coefficients, int16_t* reflection,
                      int order) {
  constexpr int kLargestStableReflection = 32750;
  ENGINE_CHECK(order <= kMaxPredictionOrder);

  HiLow r[kMaxPredictionOrder + 1];
  HiLow a[kMaxPredictionOrder + 1];  // Q27
  HiLow updated[kMaxPredictionOrder + 1];
  const int norm = NormShiftW32(autocorrelation[0]);
  for (int i = 0; i <= order; ++i) r[i] = HiLow::Of(autocorrelation[i] << norm);

  // Prediction error, normalised; its true value is alpha >> alpha_exponent.
  HiLow alpha = r[0];
  int alpha_exponent = 0;

  for (int i = 1; i <= order; ++i) {
    int32_t sum = 0;
    for (int j = 1; j < i; ++j) sum += Multiply(r[j], a[i - j]);
    // Q31 times Q27 leaves Q27, so four shifts bring the sum to the Q31 of r[i], whose own factor
    // is an implied 1.
    sum = r[i].Value() + (sum << 4);

    int32_t k = NegatedQuotient(sum, alpha);
    // The divisor was the normalised alpha, so the quotient still needs alpha_exponent left
    // shifts. Without room for them k saturates, and the stability test below then ends the
    // recursion.
    if (k != 0 && alpha_exponent > NormShiftW32(k)) {
      k = k > 0 ? INT32_MAX : INT32_MIN;
    } else {
      k = ShiftLeftW32(k, alpha_exponent);
    }
    const HiLow k_parts = HiLow::Of(k);
    reflection[i - 1] = k_parts.hi;
    if (k_parts.hi > kLargestStableReflection || k_parts.hi < -kLargestStableReflection) return 0;

    for (int j = 1; j < i; ++j) {
      // Needs a[j] and a[i - j] of the previous order, so the results wait in updated until the
      // loop is done.
      updated[j] = HiLow::Of(a[j].Value() + Multiply(k_parts, a[i - j]));
    }
    updated[i] = HiLow::Of(k >> 4);
    for (int j = 1; j <= i; ++j) a[j] = updated[j];

    const int32_t error = Multiply(alpha, HiLow::Of(OneMinusSquare(k_parts)));
    const int error_norm = NormShiftW32(error);
    alpha = HiLow::Of(error << error_norm);
    alpha_exponent += error_norm;
  }

  coefficients[0] = 4096;
  for (int i = 1; i <= order; ++i) {
    coefficients[i] = static_cast<int16_t>(((a[i].Value() << 1) + 32768) >> 16);
  }
  return 1;
}

}  // namespace OrvanRTC
