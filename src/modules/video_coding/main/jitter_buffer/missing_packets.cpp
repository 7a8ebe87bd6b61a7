/*
 * Keeps absent sequence numbers in a queue that is sorted only because callers add later gaps
 * after earlier ones.
 */
#include "modules/video_coding/main/jitter_buffer/missing_packets.h"

#include <algorithm>

#include "common/wrapping.h"

namespace OrvanRTC {

void MissingPackets::AddBetween(uint16_t previous, uint16_t next) {
  // The counter wraps by itself: 65534 and 1 add 65535 and 0. Equal arguments would add 65535
  // numbers.
  for (uint16_t number = previous + 1; number != next; ++number) numbers_.push_back(number);
}

bool MissingPackets::Contains(uint16_t number) const {
  return std::find(numbers_.begin(), numbers_.end(), number) != numbers_.end();
}

void MissingPackets::Remove(uint16_t number) {
  const auto found = std::find(numbers_.begin(), numbers_.end(), number);
  if (found != numbers_.end()) numbers_.erase(found);
}

void MissingPackets::RemoveUpTo(uint16_t number) {
  while (!numbers_.empty() && !IsNewerSequenceNumber(Oldest(), number)) numbers_.pop_front();
}

}  // namespace OrvanRTC
