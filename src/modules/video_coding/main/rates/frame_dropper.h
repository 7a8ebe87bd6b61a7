// Decides which pictures are left out so that the encoder keeps to its rate: a leaky bucket that
// encoded frames fill, and a ratio of drops that follows its overflows.
#ifndef MODULES_VIDEO_CODING_MAIN_RATES_FRAME_DROPPER_H_
#define MODULES_VIDEO_CODING_MAIN_RATES_FRAME_DROPPER_H_

#include <cstddef>
#include <cstdint>

#include "common_video/exponential_filter.h"

namespace OrvanRTC {

// Not thread-safe. For every picture: Leak, DropFrame, and Fill when it was encoded.
class FrameDropper {
 public:
  FrameDropper() { Reset(); }

  void Reset();  // does not change whether it is enabled
  void Enable(bool enable) { enabled_ = enable; }
  void SetRates(float kbps, float frame_rate);
  void Leak(uint32_t frame_rate);
  bool DropFrame();
  void Fill(size_t bytes, bool delta_frame);
  float ActualFrameRate(uint32_t frame_rate) const;  // what is left of it

 private:
  void UpdateRatio();
  void Charge(float kbit);

  // Sizes are in kbit. A key frame's excess over the average is paid off over the next frames.
  ExponentialFilter key_frame_size_{0.9f};
  ExponentialFilter key_frame_ratio_{0.99f};
  float key_frame_spread_;  // frames
  int32_t key_frame_count_;
  float level_;
  float maximum_level_;
  float target_kbps_;
  bool drop_next_;
  ExponentialFilter drop_ratio_{0.9f, 0.96f};
  int32_t drop_count_;  // in a row; negative: frames kept in a row
  float frame_rate_;
  bool was_below_maximum_;
  bool enabled_ = true;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_RATES_FRAME_DROPPER_H_
