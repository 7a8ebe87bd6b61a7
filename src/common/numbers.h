// What all fixed-point code shares: shifts by a variable count, saturation, and conversions from
// floating point that are defined for every input.
#ifndef COMMON_NUMBERS_H_
#define COMMON_NUMBERS_H_

#include <cstdint>
#include <limits>

namespace OrvanRTC {

constexpr int32_t ShiftLeftW32(int32_t value, int count);

// 32 or more leaves the sign; a negative count shifts left.
constexpr int32_t ShiftRightW32(int32_t value, int count) {
  if (count < 0) return count <= -32 ? 0 : ShiftLeftW32(value, -count);
  return value >> (count > 31 ? 31 : count);
}

// 32 or more gives 0; a negative count shifts right.
constexpr int32_t ShiftLeftW32(int32_t value, int count) {
  if (count < 0) return count <= -32 ? value >> 31 : ShiftRightW32(value, -count);
  return count > 31 ? 0 : static_cast<int32_t>(static_cast<uint32_t>(value) << count);
}

constexpr uint32_t ShiftLeftU32(uint32_t value, int count) {
  if (count <= -32 || count > 31) return 0;
  return count < 0 ? value >> -count : value << count;
}

constexpr uint32_t ShiftRightU32(uint32_t value, int count) {
  if (count <= -32 || count > 31) return 0;
  return count < 0 ? value << -count : value >> count;
}

constexpr int16_t SaturateToInt16(int64_t value) {
  if (value > INT16_MAX) return INT16_MAX;
  if (value < INT16_MIN) return INT16_MIN;
  return static_cast<int16_t>(value);
}

constexpr int32_t SaturateToInt32(int64_t value) {
  if (value > INT32_MAX) return INT32_MAX;
  if (value < INT32_MIN) return INT32_MIN;
  return static_cast<int32_t>(value);
}

// Truncates towards zero; limits to the range of Integer, and NaN gives 0.
template <typename Integer>
constexpr Integer FloatTo(double value) {
  using Limits = std::numeric_limits<Integer>;
  if (value != value) return 0;
  // The upper limit of a 64-bit type rounds up to a double that is out of range itself.
  if (value >= static_cast<double>(Limits::max())) return Limits::max();
  if (value <= static_cast<double>(Limits::min())) return Limits::min();
  return static_cast<Integer>(value);
}

constexpr int16_t FloatToInt16(double value) { return FloatTo<int16_t>(value); }
constexpr int32_t FloatToInt32(double value) { return FloatTo<int32_t>(value); }

// For memories that decay: denormal numbers would make silence the slowest input.
template <typename Float>
void FlushDenormals(Float* memory, int count) {
  constexpr float kSmallest = 1e-20f;
  for (int i = 0; i < count; ++i) {
    if (memory[i] < kSmallest && memory[i] > -kSmallest) memory[i] = 0;
  }
}

}  // namespace OrvanRTC

#endif  // COMMON_NUMBERS_H_
