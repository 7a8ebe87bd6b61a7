// The rate that the host has set for plain RTP, where nobody reports how much arrives.
#ifndef MODULES_VIDEO_CODING_CODECS_HOST_RATE_H_
#define MODULES_VIDEO_CODING_CODECS_HOST_RATE_H_

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <utility>

#include "common_video/video_packet.h"

namespace OrvanRTC {

class HostRate {
 public:
  explicit HostRate(double frame_rate) : shortest_ms_(1000 / frame_rate) {}

  // For every picture that comes. False: it is left out, as those before it have taken more than
  // the rate, which happens where the coarsest quantiser isn't enough.
  bool Allows(int64_t now_ms, double kbps) {
    constexpr double kTolerance = 1.05;   // so much more isn't worth a picture
    constexpr double kMostSavedMs = 500;  // for those that come late and all at once
    MeasurePace(now_ms);
    // What an earlier rate allowed is no debt at a lower one.
    if (kbps < kbps_) owed_bits_ *= kbps / kbps_;
    kbps_ = kbps;
    const auto gap_ms = static_cast<double>(now_ms - last_ms_.value_or(now_ms));
    last_ms_ = now_ms;
    owed_bits_ = std::max(owed_bits_ - kTolerance * kbps * gap_ms, -kMostSavedMs * kbps);
    return owed_bits_ <= kMostOwedMs * kbps;
  }
  // Answers how its packets leave.
  PacketPlan OnSent(size_t bytes, bool key_picture) {
    constexpr double kLongestGapMs = 10000;  // whatever a single picture took
    // A key picture of a page lasts longer than any way's queue. This fast, nothing is lost where
    // the way carries half as much again as the rate, with the voice.
    constexpr double kPace = 1.15;       // headers come on top
    constexpr double kWithPause = 1.1;   // in which a full way becomes free for the voice
    constexpr double kManyShares = 2.5;  // of the rate, each as long as a picture lasts
    const double bits = 8 * static_cast<double>(bytes);
    const bool is_large = bits > kMostOwedMs * kbps_;
    owed_bits_ =
        std::min(owed_bits_ + (is_large ? kWithPause * bits : bits), kLongestGapMs * kbps_);
    if (key_picture) {
      key_bits_ = bits;
      costly_bits_ = 0;
    } else if (bits > kManyShares * interval_ms_ * kbps_) {
      costly_bits_ += bits;
    }
    const double pace_kbps = kPace * std::max(kbps_, bits / kLongestGapMs);
    return {.pace_kbps = std::max(static_cast<int32_t>(pace_kbps), 1),
            .begins_anew = std::exchange(is_first_, false)};
  }

  // Pictures are predicted from the last key picture alone. Where that shows another page or scene,
  // each costs as much as a key picture, which would serve all that follow.
  bool KeyPicturePays() const { return 2 * costly_bits_ > key_bits_; }

  // How long each picture lasts, by when they come: a camera gives fewer in the dark.
  double IntervalMs() const { return interval_ms_; }

 private:
  static constexpr double kMostOwedMs = 500;

  void MeasurePace(int64_t now_ms) {
    if (!last_ms_) return;
    double interval_ms = static_cast<double>(std::clamp<int64_t>(now_ms - *last_ms_, 5, 2000));
    // One long interval is a pause, two are a pace.
    const bool is_long = interval_ms > 3 * interval_ms_;
    if (is_long && !last_was_long_) interval_ms = interval_ms_;
    last_was_long_ = is_long;
    // A few short ones make up for a late one, or the camera has its full pace again.
    short_ones_ = interval_ms < interval_ms_ / 2 ? short_ones_ + 1 : 0;
    interval_ms_ = short_ones_ < 3 ? interval_ms_ + (interval_ms - interval_ms_) / 8 : shortest_ms_;
  }

  double shortest_ms_;
  double interval_ms_ = shortest_ms_;
  bool last_was_long_ = false;
  int short_ones_ = 0;  // in a row
  std::optional<int64_t> last_ms_;
  bool is_first_ = true;  // the next picture
  double kbps_ = 0;
  double owed_bits_ = 0;    // below 0: saved
  double key_bits_ = 0;     // of the last key picture
  double costly_bits_ = 0;  // of the costly pictures since
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_HOST_RATE_H_
