/*
 * Keeps frame times in a ring and finds them by timestamp, provided frames enter and leave in
 * order.
 */
#include "modules/video_coding/main/receiving/timestamp_map.h"

#include "common/wrapping.h"

namespace OrvanRTC {

int32_t VCMTimestampMap::Add(uint32_t timestamp, const VCMFrameInformation& information) {
  entries_[next_add_] = {timestamp, information};
  next_add_ = After(next_add_);
  if (next_add_ != next_pop_) return 0;
  // With 31 frames inside, one more Add drops the oldest.
  next_pop_ = After(next_pop_);
  return -1;
}

std::optional<VCMFrameInformation> VCMTimestampMap::Pop(uint32_t timestamp) {
  while (next_pop_ != next_add_) {
    const Entry& entry = entries_[next_pop_];
    // A newer entry stays for its own picture.
    if (IsNewerTimestamp(entry.timestamp, timestamp)) return std::nullopt;
    next_pop_ = After(next_pop_);
    if (entry.timestamp == timestamp) return entry.information;
  }
  return std::nullopt;
}

}  // namespace OrvanRTC
