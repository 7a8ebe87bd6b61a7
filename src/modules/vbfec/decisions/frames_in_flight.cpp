/*
 * Measures how long frames wait for their report, in a ring with the oldest at the front.
 * OnEncoded appends, OnReported removes from the front and learns the time over a free link, and
 * DelayMs sets the oldest frame's age against that time.
 */
#include "modules/vbfec/decisions/frames_in_flight.h"

#include <algorithm>

namespace OrvanRTC {

void FramesInFlight::DropOldest() {
  oldest_ = (oldest_ + 1) % kMostFrames;
  --count_;
}

void FramesInFlight::OnEncoded(uint32_t number, int64_t now_ms) {
  if (count_ > 0 && number <= frames_[oldest_].number) count_ = 0;  // an encoder that begins anew
  if (count_ == kMostFrames) DropOldest();
  frames_[(oldest_ + count_) % kMostFrames] = {number, now_ms, count_ == 0};
  ++count_;
}

void FramesInFlight::OnReported(uint32_t last, int64_t now_ms) {
  for (; count_ > 0 && frames_[oldest_].number <= last; DropOldest()) {
    const int64_t took_ms = now_ms - frames_[oldest_].encoded_ms;
    if (free_link_ms_ < 0 || took_ms < free_link_ms_) {
      free_link_ms_ = took_ms;
    } else if (frames_[oldest_].alone) {
      // From 80, a lone frame that took 120 leads to 85. One that followed others may have queued,
      // so it never raises a known time.
      free_link_ms_ += (took_ms - free_link_ms_) / 8;  // the way may have become longer
    }
  }
}

int64_t FramesInFlight::DelayMs(int64_t now_ms) const {
  if (count_ == 0 || free_link_ms_ < 0) return 0;
  return std::max<int64_t>(now_ms - frames_[oldest_].encoded_ms - free_link_ms_, 0);
}

}  // namespace OrvanRTC
