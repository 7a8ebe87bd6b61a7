/*
 * Spares the peer repeated requests for packets that may still be on their way: between two whole
 * lists, only numbers behind the last requested one go out.
 */
#include "modules/rtp_rtcp/rtcp/nack_list.h"

#include <algorithm>

#include "common/wrapping.h"

namespace OrvanRTC {

std::span<const uint16_t> NackList::Select(std::span<const uint16_t> missing,
                                           uint16_t round_trip_ms, uint32_t now_ms) {
  constexpr size_t kMostInOnePacket = 253;
  if (missing.empty()) return {};
  // A round trip of 100 ms gives 155.
  const int32_t wait_ms = round_trip_ms == 0 ? 100 : 5 + round_trip_ms * 3 / 2;
  if (last_full_list_ms_ == 0 || TimestampDifference(now_ms, last_full_list_ms_) > wait_ms) {
    last_full_list_ms_ = std::max<uint32_t>(now_ms, 1);
  } else {
    if (missing.back() == last_sequence_number_) return {};
    const auto asked = std::find(missing.begin(), missing.end(), last_sequence_number_);
    if (asked != missing.end()) missing = {asked + 1, missing.end()};
  }
  // What is cut off stays behind last_sequence_number_ and can go out with the next call.
  missing = missing.first(std::min(missing.size(), kMostInOnePacket));
  last_sequence_number_ = missing.back();
  return missing;
}

}  // namespace OrvanRTC
