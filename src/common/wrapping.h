// Comparisons of numbers that wrap. "Newer" is less than half the range ahead.
#ifndef COMMON_WRAPPING_H_
#define COMMON_WRAPPING_H_

#include <cstdint>

namespace OrvanRTC {

// How far `number` lies ahead of `previous`; negative when it lies behind.
constexpr int16_t SequenceNumberDifference(uint16_t number, uint16_t previous) {
  return static_cast<int16_t>(static_cast<uint16_t>(number - previous));
}

constexpr int32_t TimestampDifference(uint32_t timestamp, uint32_t previous) {
  return static_cast<int32_t>(timestamp - previous);
}

constexpr bool IsNewerSequenceNumber(uint16_t number, uint16_t previous) {
  return SequenceNumberDifference(number, previous) > 0;
}

constexpr bool IsNewerTimestamp(uint32_t timestamp, uint32_t previous) {
  return TimestampDifference(timestamp, previous) > 0;
}

constexpr uint16_t LatestSequenceNumber(uint16_t a, uint16_t b) {
  return IsNewerSequenceNumber(a, b) ? a : b;
}

}  // namespace OrvanRTC

#endif  // COMMON_WRAPPING_H_
