// How long each picture lasts, by when they come: a camera gives fewer in the dark.
#ifndef MODULES_VIDEO_CODING_CODECS_VP8_FRAME_PACE_H_
#define MODULES_VIDEO_CODING_CODECS_VP8_FRAME_PACE_H_

#include <algorithm>
#include <cstdint>
#include <optional>

namespace OrvanRTC {

class FramePace {
 public:
  explicit FramePace(double frame_rate) : interval_ms_(1000 / frame_rate) {}

  // Answers the interval in ms.
  double OnFrame(int64_t now_ms) {
    if (last_ms_) {
      double interval_ms = static_cast<double>(std::clamp<int64_t>(now_ms - *last_ms_, 5, 2000));
      // One long interval is a pause, two are a pace.
      const bool is_long = interval_ms > 3 * interval_ms_;
      if (is_long && !last_was_long_) interval_ms = interval_ms_;
      last_was_long_ = is_long;
      interval_ms_ += (interval_ms - interval_ms_) / 8;
    }
    last_ms_ = now_ms;
    return interval_ms_;
  }

 private:
  double interval_ms_;
  bool last_was_long_ = false;
  std::optional<int64_t> last_ms_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_VP8_FRAME_PACE_H_
