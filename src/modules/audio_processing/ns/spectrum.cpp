#include "modules/audio_processing/ns/spectrum.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

#include "common/numbers.h"

namespace OrvanRTC {
namespace {

// Of 1 + i / 256, Q12.
const std::array<int16_t, 256> kLog2Table = [] {
  std::array<int16_t, 256> table;
  for (int i = 0; i < 256; ++i) {
    table[i] = static_cast<int16_t>(std::lround(4096 * std::log2(1 + i / 256.0)));
  }
  return table;
}();

// For steps of 1/32, up to where nothing changes any more.
constexpr int kSigmoidEntries = 160;
const std::array<int16_t, kSigmoidEntries + 1> kSigmoidTable = [] {
  std::array<int16_t, kSigmoidEntries + 1> table;
  for (int i = 0; i <= kSigmoidEntries; ++i) {
    table[i] = static_cast<int16_t>(std::lround(kQ14One * 0.5 * (1 + std::tanh(i / 32.0))));
  }
  return table;
}();

}  // namespace

int32_t NsLog2(uint32_t value) {
  if (value == 0) return 0;
  const int zeros = std::countl_zero(value);
  return (31 - zeros) * 4096 + kLog2Table[((value << zeros) >> 23) & 255];
}

uint32_t NsPower2(int32_t exponent) {
  const int32_t whole = exponent >> 12;
  if (whole > 30) return 1u << 31;
  // Two terms are near enough between the powers.
  return ShiftLeftU32(4096 + (exponent & 4095), whole - 12);
}

int32_t NsSigmoid(int32_t value) {
  const int32_t distance = std::min(std::abs(value) / 8, kSigmoidEntries);
  return value < 0 ? kQ14One - kSigmoidTable[distance] : kSigmoidTable[distance];
}

}  // namespace OrvanRTC
