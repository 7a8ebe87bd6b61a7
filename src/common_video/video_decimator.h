// Thins a stream of frames out to a wanted rate, evenly.
#ifndef COMMON_VIDEO_VIDEO_DECIMATOR_H_
#define COMMON_VIDEO_VIDEO_DECIMATOR_H_

#include <array>
#include <cstdint>

namespace OrvanRTC {

// For each frame: UpdateIncomingFrameRate, then DropFrame. Belongs to one thread or its owner's
// lock.
class VideoDecimator {
 public:
  void Reset() { *this = VideoDecimator(); }
  void EnableTemporalDecimation(bool enable) { enabled_ = enable; }

  // 0, or -3 for a rate of 0. A lower maximum lowers the target, a higher one does not raise it.
  int32_t SetMaxFrameRate(uint32_t rate);
  int32_t SetTargetFrameRate(uint32_t rate);

  void UpdateIncomingFrameRate();
  bool DropFrame();
  uint32_t DecimatedFrameRate();

 private:
  void MeasureIncomingFrameRate(int64_t now_ms);

  int32_t overshoot_modifier_ = 0;
  uint32_t drop_count_ = 0;
  uint32_t keep_count_ = 0;
  uint32_t target_frame_rate_ = 30;
  uint32_t max_frame_rate_ = 30;
  float incoming_frame_rate_ = 0;
  std::array<int64_t, 90> incoming_times_ms_ = {};  // newest first; 0: none
  bool enabled_ = true;
};

}  // namespace OrvanRTC

#endif  // COMMON_VIDEO_VIDEO_DECIMATOR_H_
