// Whether the way to this end is too narrow for the large streams of a group. Their senders follow
// the best way of all, so that one who has a worse one must take the small streams: they leave room
// for the voice and for some picture of everybody.
#ifndef CHAT_ENGINE_VIDEO_VIEWS_NARROW_WAY_H_
#define CHAT_ENGINE_VIDEO_VIEWS_NARROW_WAY_H_

#include <algorithm>
#include <cstdint>
#include <optional>

namespace OrvanRTC {

// Without a lock of its own. Times are in ms.
class NarrowWay {
 public:
  // Every second or two. lost_percent: of the packets, for good, on that large stream which comes
  // through best: a single bad one has another reason. None while there is no large stream.
  void Update(std::optional<int32_t> lost_percent, int64_t now_ms) {
    if (is_narrow_) {
      if (now_ms < until_ms_) return;
      is_narrow_ = false;
      lossy_since_ms_ = kNever;
      tried_ms_ = now_ms;
      return;
    }
    if (!lost_percent || *lost_percent <= kMostLostPercent) {
      lossy_since_ms_ = kNever;
      return;
    }
    if (lossy_since_ms_ == kNever) lossy_since_ms_ = now_ms;
    if (now_ms - lossy_since_ms_ < kLastsMs) return;
    // Each failed attempt costs some seconds of voice.
    const bool again = tried_ms_ != kNever && now_ms - tried_ms_ < kFirstRestMs;
    rest_ms_ = again ? std::min(2 * rest_ms_, kLongestRestMs) : kFirstRestMs;
    is_narrow_ = true;
    until_ms_ = now_ms + rest_ms_;
  }
  bool IsNarrow() const { return is_narrow_; }

 private:
  static constexpr int64_t kNever = -1;
  static constexpr int32_t kMostLostPercent = 12;
  static constexpr int64_t kLastsMs = 1000;
  static constexpr int64_t kFirstRestMs = 60000;
  static constexpr int64_t kLongestRestMs = 480000;

  bool is_narrow_ = false;
  int64_t lossy_since_ms_ = kNever;
  int64_t tried_ms_ = kNever;  // the large streams after a rest
  int64_t until_ms_ = 0;
  int64_t rest_ms_ = kFirstRestMs;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_VIEWS_NARROW_WAY_H_
