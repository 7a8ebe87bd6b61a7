// Divisions and square roots in fixed point.
#include "common_audio/signal_processing/signal_processing.h"

namespace OrvanRTC {
namespace {

constexpr int16_t High(int32_t value) { return static_cast<int16_t>(value >> 16); }
constexpr int16_t Low(int32_t value) {
  return static_cast<int16_t>((value - High(value) * 65536) >> 1);
}

constexpr uint32_t Magnitude(int32_t value) {
  return value < 0 ? 0 - static_cast<uint32_t>(value) : static_cast<uint32_t>(value);
}

}  // namespace

uint32_t SplDivU32ByU16(uint32_t num, uint16_t den) { return den == 0 ? UINT32_MAX : num / den; }

int32_t SplDivW32ByW16(int32_t num, int16_t den) {
  if (den == 0) return INT32_MAX;
  // The only quotient without a 32-bit value; the processor would stop the program.
  if (den == -1) return -num;
  return num / den;
}

int16_t SplDivW32ByW16Sat16(int32_t num, int16_t den) {
  return den == 0 ? INT16_MAX : static_cast<int16_t>(SplDivW32ByW16(num, den));
}

int32_t SplDivToQ31(int32_t num, int32_t den) {
  if (num == 0) return 0;
  const uint32_t divisor = Magnitude(den);
  uint32_t remainder = Magnitude(num);
  uint32_t quotient = 0;
  for (int bit = 0; bit < 31; ++bit) {
    quotient <<= 1;
    remainder <<= 1;
    if (remainder >= divisor) {
      remainder -= divisor;
      ++quotient;
    }
  }
  return static_cast<int32_t>((num < 0) != (den < 0) ? 0 - quotient : quotient);
}

int32_t SplDivW32HiLow(int32_t num, int16_t den_hi, int16_t den_low) {
  // One step of Newton's method on a first guess of 1 / den in Q14.
  const int16_t guess = static_cast<int16_t>(SplDivW32ByW16(0x1FFFFFFF, den_hi));
  const int32_t product = den_hi * guess * 2 + ((den_low * guess) >> 15) * 2;
  const int32_t error = INT32_MAX - product;
  const int32_t inverse = (High(error) * guess + ((Low(error) * guess) >> 15)) * 2;  // Q29
  return (High(num) * High(inverse) + ((High(num) * Low(inverse)) >> 15) +
          ((Low(num) * High(inverse)) >> 15))
         << 3;
}

int32_t SplSqrtFloor(int32_t value) {
  int32_t rest = value;
  int32_t root = 0;
  for (int bit = 15; bit >= 0; --bit) {
    const int32_t bit_value = 1 << bit;
    const int32_t trial = (2 * root + bit_value) << bit;  // (root + bit)^2 - root^2
    if (rest >= trial) {
      rest -= trial;
      root += bit_value;
    }
  }
  return root;
}

int32_t SplSqrt(int32_t value) {
  if (value == 0) return 0;
  if (value == INT32_MIN) value = INT32_MAX;
  if (value < 0) value = -value;

  const int shift = NormShiftW32(value);
  const int32_t normalised = value << shift;
  const int32_t rounded = normalised < INT32_MAX - 32767 ? normalised + 32768 : INT32_MAX;

  // Series of sqrt(1 + 2h) for the value in 0.5 .. 1, h in Q15.
  const int64_t half = int64_t{High(rounded)} * 32768 - 0x40000000;
  const int64_t h = half >> 16;
  const int64_t h2 = h * h * 2;  // Q31, as the powers below
  const int64_t h3 = (h2 >> 16) * h * 2;
  const int64_t h4 = (h2 >> 16) * (h2 >> 16) * 2;
  const int64_t h5 = (h4 >> 16) * h * 2;
  const int64_t series = (int64_t{1} << 31) + half - (h2 >> 1) + (h3 >> 1) -
                         (((h4 >> 16) * 20480 * 2)) + (h5 >> 16) * 28672 * 2;
  int32_t root = static_cast<int32_t>((series + 32768) >> 16);  // Q15

  // Half of an odd shift leaves a factor of the square root of 2 in place; an even one needs it.
  if (shift % 2 == 0) root = (root * 23170 + 8192) >> 14;
  return root >> (shift / 2);
}

}  // namespace OrvanRTC
