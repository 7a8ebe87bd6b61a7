// Takes the pulsing out of pictures made under light that follows the mains.
#ifndef MODULES_VIDEO_PROCESSING_DEFLICKERING_H_
#define MODULES_VIDEO_PROCESSING_DEFLICKERING_H_

#include <array>
#include <cstdint>

#include "modules/video_processing/video_processing.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

class Deflickering {
 public:
  Deflickering() { Reset(); }
  void Reset();

  // The frame has at least two rows, the statistics are valid and the frame's own; they are cleared
  // when the frame was corrected. 0, or -1 for a picture that is too large.
  int32_t ProcessFrame(const Tracer& tracer, I420VideoFrame* frame, FrameStats* stats);

 private:
  static constexpr int kMeans = 32;
  static constexpr int kQuantiles = 14;
  using Quantiles = std::array<uint8_t, kQuantiles>;

  bool AddMean(uint32_t timestamp, const FrameStats& stats);
  bool DetectFlicker() const;

  uint32_t used_means_ = 0;                     // a second's worth; the newest ones count
  std::array<int32_t, kMeans> means_;           // luma x 16, newest first
  std::array<uint32_t, kMeans> timestamps_;     // of RTP; 0: none
  int32_t frame_rate_ = 0;                      // x 16
  std::array<Quantiles, 15> quantile_history_;  // of corrected frames, newest first
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_PROCESSING_DEFLICKERING_H_
