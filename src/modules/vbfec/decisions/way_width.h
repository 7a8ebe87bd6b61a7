// How fast single pictures have passed the way: as fast as they left, or as it is wide.
#ifndef MODULES_VBFEC_DECISIONS_WAY_WIDTH_H_
#define MODULES_VBFEC_DECISIONS_WAY_WIDTH_H_

#include <cstdint>

namespace OrvanRTC {

class WayWidth {
 public:
  // bits: of the packets that complete the picture. ms: from the first one until the report,
  // without the time that any report takes.
  void OnPassed(double bits, double ms) {
    if (bits < kFewestBits) return;
    if (bits_ == 0) {
      bits_ = bits;
      ms_ = ms;
    }
    bits_ += (bits - bits_) / 8;
    ms_ += (ms - ms_) / 8;
  }
  // A long picture did not get through: most likely the queue had no room for all of it.
  void OnLongLost() { ms_ *= 1.5; }

  int32_t Kbps() const { return static_cast<int32_t>(bits_ / (ms_ + 1)); }  // 0: not known

 private:
  static constexpr double kFewestBits = 12000;  // what takes no time tells nothing

  // Decaying averages. The quotient gives large pictures more weight.
  double bits_ = 0, ms_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_DECISIONS_WAY_WIDTH_H_
