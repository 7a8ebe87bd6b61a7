/*
 * Hands key presses on in the order they were added, each call a single step under the lock.
 */
#include "modules/rtp_rtcp/audio/dtmf_queue.h"

namespace OrvanRTC {

int32_t DtmfQueue::AddDTMF(uint8_t key, uint16_t duration_ms, uint8_t level) {
  constexpr size_t kCapacity = 20;
  std::lock_guard guard(lock_);
  // A full queue refuses the new event and keeps those waiting.
  if (events_.size() >= kCapacity) return -1;
  events_.push_back({key, duration_ms, level});
  return 0;
}

int32_t DtmfQueue::NextDTMF(uint8_t* key, uint16_t* duration_ms, uint8_t* level) {
  std::lock_guard guard(lock_);
  if (events_.empty()) return -1;
  *key = events_.front().key;
  *duration_ms = events_.front().duration_ms;
  *level = events_.front().level;
  events_.pop_front();
  return 0;
}

}  // namespace OrvanRTC
