// The greatest of the values that came in the last ten seconds.
#ifndef MODULES_VIDEO_CODING_MAIN_RECENT_MAXIMUM_H_
#define MODULES_VIDEO_CODING_MAIN_RECENT_MAXIMUM_H_

#include <algorithm>
#include <array>
#include <cstdint>

namespace OrvanRTC {

// Values from 0 on. One that begins a new second is left out if others came in the second before.
class RecentMaximum {
 public:
  void Add(int32_t value, int64_t now_ms) {
    const bool is_empty = seconds_[0].time_ms < 0;
    if (!is_empty && now_ms - seconds_[0].time_ms < 1000) {
      since_newest_ = std::max(since_newest_, value);
      return;
    }
    if (!is_empty) std::shift_right(seconds_.begin(), seconds_.end(), 1);
    seconds_[0] = {since_newest_ == 0 ? value : since_newest_, now_ms};
    since_newest_ = 0;
  }

  int32_t Get(int64_t now_ms) const {
    int32_t greatest = since_newest_;
    for (const Second& second : seconds_) {
      if (second.time_ms < 0 || now_ms - second.time_ms > 10000) break;
      greatest = std::max(greatest, second.greatest);
    }
    return greatest;
  }

 private:
  struct Second {
    int32_t greatest = 0;
    int64_t time_ms = -1;  // -1: empty
  };
  std::array<Second, 10> seconds_;  // newest first
  int32_t since_newest_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_RECENT_MAXIMUM_H_
