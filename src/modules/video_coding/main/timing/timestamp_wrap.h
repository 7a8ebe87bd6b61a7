// Counts how often 32-bit timestamps have wrapped.
#ifndef MODULES_VIDEO_CODING_MAIN_TIMING_TIMESTAMP_WRAP_H_
#define MODULES_VIDEO_CODING_MAIN_TIMING_TIMESTAMP_WRAP_H_

#include <cstdint>

#include "common/wrapping.h"

namespace OrvanRTC {

// What a timestamp adds to the count: 1 when it lies ahead of the previous one but is smaller, -1
// when it lies behind but is larger.
constexpr int32_t TimestampWrap(uint32_t timestamp, uint32_t previous) {
  if (timestamp < previous) return IsNewerTimestamp(timestamp, previous) ? 1 : 0;
  return IsNewerTimestamp(previous, timestamp) ? -1 : 0;
}

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_TIMING_TIMESTAMP_WRAP_H_
