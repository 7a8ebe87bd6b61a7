#include "modules/audio_coding/codecs/silk/integer_routines.h"

#include <algorithm>
#include <bit>

namespace OrvanRTC {
namespace {

// The 7 bits that follow the leading one of x > 0.
int32_t BitsBelowLeadingOne(int32_t x, int leading_zeros) {
  return static_cast<int32_t>(std::rotr(static_cast<uint32_t>(x), 24 - leading_zeros) & 127);
}

int Headroom(int32_t x) {
  const uint32_t magnitude = x < 0 ? 0u - static_cast<uint32_t>(x) : static_cast<uint32_t>(x);
  return Clz32(std::min<uint32_t>(magnitude, INT32_MAX)) - 1;
}

// To the right by shift, saturated where that means to the left.
int32_t ShiftQuotient(int32_t value, int shift) {
  if (shift >= 32) return 0;
  if (shift >= 0) return value >> shift;
  if (shift <= -32) return value == 0 ? 0 : value < 0 ? INT32_MIN : INT32_MAX;
  return SaturateToInt32(static_cast<int64_t>(value) * (int64_t{1} << -shift));
}

}  // namespace

int32_t ApproxLog2(int32_t x) {
  const int zeros = Clz32(static_cast<uint32_t>(x));
  const int32_t fraction = BitsBelowLeadingOne(x, zeros);
  return (31 - zeros) * 128 + fraction + ((fraction * (128 - fraction) * 179) >> 16);
}

int32_t Log2Lin(int32_t x) {
  if (x < 0) return 0;
  if (x >= 3968) return INT32_MAX;
  const int32_t power = 1 << (x >> 7);
  const int32_t fraction = x & 127;
  const int32_t curved = fraction + ((fraction * (128 - fraction) * -174) >> 16);
  return x < 2048 ? power + ((power * curved) >> 7) : power + (power >> 7) * curved;
}

int32_t SigmoidQ15(int32_t x) {
  static constexpr int32_t kSlope[] = {237, 153, 73, 30, 12, 7};
  static constexpr int32_t kPositive[] = {16384, 23955, 28861, 31213, 32178, 32548};
  static constexpr int32_t kNegative[] = {16384, 8812, 3906, 1554, 589, 219};
  if (x >= 0) {
    return x >= 192 ? 32767 : kPositive[x >> 5] + kSlope[x >> 5] * (x & 31);
  }
  if (x <= -192) return 0;
  return kNegative[-x >> 5] - kSlope[-x >> 5] * (-x & 31);
}

int32_t SqrtApprox(int32_t x) {
  if (x <= 0) return 0;
  const int zeros = Clz32(static_cast<uint32_t>(x));
  const int32_t root = ((zeros & 1) != 0 ? 32768 : 46214) >> (zeros >> 1);
  return root + SMULWB(root, 213 * BitsBelowLeadingOne(x, zeros));
}

int32_t Inverse32VarQ(int32_t b, int q) {
  if (b == 0) return INT32_MAX;
  const int headroom = Headroom(b);
  const int32_t normalised = b << headroom;
  const int32_t inverse = 0x1FFFFFFF / (normalised >> 16);
  const int32_t error = ((1 << 29) - SMULWB(normalised, inverse)) << 3;
  const int32_t result = (inverse << 16) + SMULWW(error, inverse);
  return ShiftQuotient(result, 61 - headroom - q);
}

int32_t Div32VarQ(int32_t a, int32_t b, int q) {
  if (b == 0) return a < 0 ? INT32_MIN : INT32_MAX;
  const int a_headroom = Headroom(a);
  const int b_headroom = Headroom(b);
  const int32_t dividend = a << a_headroom;
  const int32_t divisor = b << b_headroom;
  const int32_t inverse = 0x1FFFFFFF / (divisor >> 16);
  int32_t result = SMULWB(dividend, inverse);
  result += SMULWB(dividend - (SMMUL(divisor, result) << 3), inverse);
  return ShiftQuotient(result, 29 + a_headroom - b_headroom - q);
}

void SumSqrShift(int32_t* energy, int* shift, const int16_t* x, int length) {
  uint32_t sum = 0;
  int shifted = 0;
  for (int i = 0; i < length; i += 2) {
    uint32_t pair = static_cast<uint32_t>(x[i] * x[i]);
    if (i + 1 < length) pair += static_cast<uint32_t>(x[i + 1] * x[i + 1]);
    sum += ShiftRightU32(pair, shifted);
    if (sum > INT32_MAX) {
      sum >>= 2;
      shifted += 2;
    }
  }
  if ((sum & 0xC0000000u) != 0) {
    sum >>= 2;
    shifted += 2;
  }
  *energy = static_cast<int32_t>(sum);
  *shift = shifted;
}

void BwExpand(int16_t* coefficients, int order, int32_t chirp_Q16) {
  const int32_t step = chirp_Q16 - 65536;
  int32_t factor = chirp_Q16;
  for (int i = 0; i < order; ++i) {
    coefficients[i] = static_cast<int16_t>(RSHIFT_ROUND(factor * coefficients[i], 16));
    factor += RSHIFT_ROUND(factor * step, 16);
  }
}

void BwExpand32(int32_t* coefficients, int order, int32_t chirp_Q16) {
  int32_t factor = chirp_Q16;
  for (int i = 0; i < order; ++i) {
    coefficients[i] = SMULWW(coefficients[i], factor);
    factor = SMULWW(chirp_Q16, factor);
  }
}

void InsertionSortIncreasingAll(int32_t* values, int length) {
  for (int i = 1; i < length; ++i) {
    const int32_t value = values[i];
    int j = i;
    for (; j > 0 && value < values[j - 1]; --j) values[j] = values[j - 1];
    values[j] = value;
  }
}

void InsertionSortKSmallest(int32_t* values, int* positions, int length, int keep) {
  int kept = 0;
  for (int i = 0; i < length; ++i) {
    const int32_t value = values[i];
    if (kept == keep && value >= values[keep - 1]) continue;
    int j = kept < keep ? kept++ : keep - 1;
    for (; j > 0 && value < values[j - 1]; --j) {
      values[j] = values[j - 1];
      positions[j] = positions[j - 1];
    }
    values[j] = value;
    positions[j] = i;
  }
}

void MaPredictionFilter(const int16_t* in, const int16_t* coefficients_Q12, int16_t* out,
                        int length, int order) {
  // Reversed, so that history and taps run in the same direction.
  int16_t taps[16];
  std::reverse_copy(coefficients_Q12, coefficients_Q12 + order, taps);
  for (int i = 0; i < std::min(order, length); ++i) {
    int32_t prediction = 0;
    for (int j = 0; j < i; ++j) prediction += in[j] * taps[order - i + j];
    out[i] = SAT16(RSHIFT_ROUND((in[i] << 12) - prediction, 12));
  }
  const auto filter = [&](auto constant_order) {
    for (int i = constant_order; i < length; ++i) {
      int32_t prediction = 0;
      for (int j = 0; j < constant_order; ++j) prediction += in[i - constant_order + j] * taps[j];
      out[i] = SAT16(RSHIFT_ROUND((in[i] << 12) - prediction, 12));
    }
  };
  if (order == 16) {
    filter(std::integral_constant<int, 16>());
  } else if (order == 10) {
    filter(std::integral_constant<int, 10>());
  } else {
    filter(order);
  }
}

void Silk_Biquad(const int16_t* in, const int16_t ma_Q13[3], const int16_t ar_Q13[2],
                 int32_t state[2], int16_t* out, int length) {
  int32_t s0 = state[0];
  int32_t s1 = state[1];
  for (int i = 0; i < length; ++i) {
    const int32_t x = in[i];
    const int32_t y = s0 + x * ma_Q13[0];
    s0 = s1 + x * ma_Q13[1] + (SMULWB(y, -ar_Q13[0]) << 3);
    s1 = (SMULWB(y, -ar_Q13[1]) << 3) + x * ma_Q13[2];
    out[i] = SAT16(RSHIFT_ROUND(y, 13) + 1);
  }
  state[0] = s0;
  state[1] = s1;
}

void Silk_BiquadAlt(const int16_t* in, const int32_t b_Q28[3], const int32_t a_Q28[2],
                    int32_t state[2], int16_t* out, int length) {
  const int32_t a0_low = -a_Q28[0] & 0x3FFF;
  const int32_t a0_high = -a_Q28[0] >> 14;
  const int32_t a1_low = -a_Q28[1] & 0x3FFF;
  const int32_t a1_high = -a_Q28[1] >> 14;
  int32_t s0 = state[0];
  int32_t s1 = state[1];
  for (int i = 0; i < length; ++i) {
    const int32_t x = in[i];
    const int32_t y = 4 * (s0 + SMULWB(b_Q28[0], x));  // Q14
    s0 = s1 + RSHIFT_ROUND(SMULWB(y, a0_low), 14) + SMULWB(y, a0_high) + SMULWB(b_Q28[1], x);
    s1 = RSHIFT_ROUND(SMULWB(y, a1_low), 14) + SMULWB(y, a1_high) + SMULWB(b_Q28[2], x);
    out[i] = SAT16((y + (1 << 14) - 1) >> 14);
  }
  state[0] = s0;
  state[1] = s1;
}

}  // namespace OrvanRTC
