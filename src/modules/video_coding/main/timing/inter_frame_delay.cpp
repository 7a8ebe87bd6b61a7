/*
 * Subtracts the time between two timestamps from the time between their arrivals, in whole
 * milliseconds.
 */
#include "modules/video_coding/main/timing/inter_frame_delay.h"

#include "common/numbers.h"
#include "modules/video_coding/main/timing/timestamp_wrap.h"

namespace OrvanRTC {

bool VCMInterFrameDelay::CalculateDelay(uint32_t timestamp, int64_t* delay_ms, int64_t arrival_ms) {
  constexpr double kTicksPerMs = 90;
  constexpr int64_t kLargestLeadMs = 1000;  // beyond it the sender counts anew
  *delay_ms = 0;
  if (previous_arrival_ms_ != 0) {
    const int32_t wrap = TimestampWrap(timestamp, previous_timestamp_);
    if (wrap < 0 || (wrap == 0 && timestamp < previous_timestamp_)) return false;
    // The wrap makes the step positive: from 4294964596 to 300 it is 3000 ticks, or 33 ms. If the
    // frames arrived 40 ms apart, the delay is 7.
    const int64_t ticks = timestamp + (int64_t{wrap} << 32) - previous_timestamp_;
    *delay_ms = arrival_ms - previous_arrival_ms_ -
                FloatTo<int64_t>(static_cast<double>(ticks) / kTicksPerMs + 0.5);
    if (*delay_ms < -kLargestLeadMs) *delay_ms = 0;
  }
  previous_timestamp_ = timestamp;
  previous_arrival_ms_ = arrival_ms;
  return true;
}

}  // namespace OrvanRTC
