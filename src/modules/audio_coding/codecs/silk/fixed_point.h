// The fixed-point notation of the SILK family. Values are two's complement and wrap; Qn means n
// fractional bits; W takes a 32-bit operand whole, B its low and T its high 16 bits.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_FIXED_POINT_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_FIXED_POINT_H_

#include <cstdint>

#include "common/numbers.h"

namespace OrvanRTC {

constexpr int32_t SMULBB(int32_t a, int32_t b) {
  return static_cast<int32_t>(static_cast<int16_t>(a)) * static_cast<int16_t>(b);
}

constexpr int32_t SMULWB(int32_t a, int32_t b) {
  return static_cast<int32_t>((static_cast<int64_t>(a) * static_cast<int16_t>(b)) >> 16);
}

constexpr int32_t SMULWT(int32_t a, int32_t b) { return SMULWB(a, b >> 16); }

constexpr int32_t SMLAWB(int32_t sum, int32_t a, int32_t b) { return sum + SMULWB(a, b); }

constexpr int32_t SMMUL(int32_t a, int32_t b) {
  return static_cast<int32_t>((static_cast<int64_t>(a) * b) >> 32);
}

// Halves go up; shift is at least 1.
constexpr int32_t RSHIFT_ROUND(int32_t value, int shift) {
  return ((value >> (shift - 1)) + 1) >> 1;
}

constexpr int64_t RSHIFT_ROUND64(int64_t value, int shift) {
  return ((value >> (shift - 1)) + 1) >> 1;
}

constexpr int32_t SMULWW(int32_t a, int32_t b) { return SMULWB(a, b) + a * RSHIFT_ROUND(b, 16); }

constexpr int16_t SAT16(int32_t value) { return SaturateToInt16(value); }

// The dither and noise generator that encoder and decoder share.
constexpr int32_t RAND(int32_t seed) { return 907633515 + 196314165 * seed; }

constexpr int Clz32(uint32_t value) { return value == 0 ? 32 : __builtin_clz(value); }

constexpr int Clz16(int16_t value) { return Clz32(static_cast<uint16_t>(value)) - 16; }

constexpr int32_t AddSaturated(int32_t a, int32_t b) {
  return SaturateToInt32(static_cast<int64_t>(a) + b);
}

template <typename Integer>
constexpr Integer Limit(Integer value, Integer low, Integer high) {
  return value < low ? low : value > high ? high : value;
}

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_FIXED_POINT_H_
