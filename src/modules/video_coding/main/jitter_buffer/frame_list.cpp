/*
 * Keeps pointers to frames, which it does not own, in a vector that Insert sorts by timestamp and
 * Find searches from the newest end.
 */
#include "modules/video_coding/main/jitter_buffer/frame_list.h"

#include <algorithm>

#include "common/wrapping.h"

namespace OrvanRTC {

void FrameList::Insert(VCMFrameBuffer* frame) {
  auto place = frames_.end();
  // Passes only strictly newer frames: among 100, 200 and 300, a new 250 lands behind 200.
  while (place != frames_.begin() &&
         IsNewerTimestamp((*std::prev(place))->Timestamp(), frame->Timestamp())) {
    --place;
  }
  frames_.insert(place, frame);
}

VCMFrameBuffer* FrameList::Find(uint32_t timestamp) const {
  const auto found =
      std::find_if(frames_.rbegin(), frames_.rend(),
                   [&](const VCMFrameBuffer* frame) { return frame->Timestamp() == timestamp; });
  return found == frames_.rend() ? nullptr : *found;
}

bool FrameList::Remove(const VCMFrameBuffer* frame) {
  const auto found = std::find(frames_.begin(), frames_.end(), frame);
  if (found == frames_.end()) return false;
  frames_.erase(found);
  return true;
}

VCMFrameBuffer* FrameList::TakeFront() {
  // The list must not be empty here; callers check that first.
  VCMFrameBuffer* const frame = frames_.front();
  frames_.erase(frames_.begin());
  return frame;
}

}  // namespace OrvanRTC
