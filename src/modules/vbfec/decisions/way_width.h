// How fast single pictures have passed the way: as fast as they left, or as it is wide.
#ifndef MODULES_VBFEC_DECISIONS_WAY_WIDTH_H_
#define MODULES_VBFEC_DECISIONS_WAY_WIDTH_H_

#include <cstdint>

#include "modules/vbfec/decisions/sent_picture.h"

namespace OrvanRTC {

class WayWidth {
 public:
  // ms: from its first packet until it came, without the way's length.
  void OnPassed(const SentPicture& picture, double ms) {
    const double bits = picture.NeededBits();
    if (bits < kFewestBits) return;
    const auto leaving_ms = static_cast<double>(picture.left_ms - picture.start_ms);
    if (ms < 1.1 * leaving_ms + kSomeMs) {
      // It came as fast as it left, so the way may be wider. As long as no long picture has found
      // its end, the next one tries.
      const bool tries_more = picture.IsLong() && !is_measured_;
      const double least_ms = tries_more ? ms / kNextIsFaster : ms;
      if (bits <= least_ms * Kbps()) return;
      if (tries_more) {
        bits_ = bits;
        ms_ = least_ms;
        return;
      }
    } else if (picture.IsLong()) {
      is_measured_ = true;
    }
    if (bits_ == 0) {
      bits_ = bits;
      ms_ = ms;
    }
    bits_ += (bits - bits_) / 8;
    ms_ += (ms - ms_) / 8;
  }
  // A long picture did not get through: most likely the queue had no room for all of it.
  void OnLongLost() {
    ms_ *= 1.5;
    is_measured_ = true;
  }

  int32_t Kbps() const { return static_cast<int32_t>(bits_ / (ms_ + 1)); }  // 0: not known

 private:
  static constexpr double kFewestBits = 12000;  // what takes no time tells nothing
  static constexpr double kSomeMs = 30;
  static constexpr double kNextIsFaster = 1.5;

  // Decaying averages. The quotient gives large pictures more weight.
  double bits_ = 0, ms_ = 0;
  bool is_measured_ = false;  // a long picture took longer than it left; else it may be wider
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_DECISIONS_WAY_WIDTH_H_
