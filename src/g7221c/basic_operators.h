// The saturating arithmetic of the ITU-T's fixed-point codecs, under its usual names. Shift counts
// may be negative or reach the width.
#ifndef G7221C_BASIC_OPERATORS_H_
#define G7221C_BASIC_OPERATORS_H_

#include <algorithm>
#include <bit>
#include <cstdint>

#include "common/numbers.h"

namespace OrvanRTC {

constexpr int16_t add(int16_t a, int16_t b) { return SaturateToInt16(a + b); }
constexpr int16_t sub(int16_t a, int16_t b) { return SaturateToInt16(a - b); }
constexpr int16_t mult(int16_t a, int16_t b) { return SaturateToInt16(a * b >> 15); }
constexpr int16_t negate(int16_t a) { return SaturateToInt16(-a); }
constexpr int16_t abs_s(int16_t a) { return a < 0 ? negate(a) : a; }

constexpr int16_t shl(int16_t a, int count) {
  if (count < 0) return static_cast<int16_t>(a >> std::min(-count, 15));
  return SaturateToInt16(static_cast<int64_t>(a) << std::min(count, 16));
}
constexpr int16_t shr(int16_t a, int count) { return shl(a, -count); }

// The left shift that normalises a.
constexpr int norm_s(int16_t a) {
  if (a == 0) return 0;
  return std::countl_zero(static_cast<uint16_t>(a < 0 ? ~a : a)) - 1;
}

constexpr int32_t L_add(int32_t a, int32_t b) { return SaturateToInt32(int64_t{a} + b); }
constexpr int32_t L_mult(int16_t a, int16_t b) { return SaturateToInt32(int64_t{a} * b * 2); }
constexpr int32_t L_mac(int32_t sum, int16_t a, int16_t b) { return L_add(sum, L_mult(a, b)); }
constexpr int32_t L_mac0(int32_t sum, int16_t a, int16_t b) { return L_add(sum, a * b); }

constexpr int32_t L_shl(int32_t a, int count) {
  if (count < 0) return a >> std::min(-count, 31);
  return SaturateToInt32(static_cast<int64_t>(a) << std::min(count, 32));
}

// The upper half, rounded.
constexpr int16_t round(int32_t a) { return static_cast<int16_t>(L_add(a, 0x8000) >> 16); }

}  // namespace OrvanRTC

#endif  // G7221C_BASIC_OPERATORS_H_
