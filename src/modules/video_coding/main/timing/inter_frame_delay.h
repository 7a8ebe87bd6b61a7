// How much later a frame arrived than its timestamp says, compared with the frame before.
#ifndef MODULES_VIDEO_CODING_MAIN_TIMING_INTER_FRAME_DELAY_H_
#define MODULES_VIDEO_CODING_MAIN_TIMING_INTER_FRAME_DELAY_H_

#include <cstdint>

namespace OrvanRTC {

class VCMInterFrameDelay {
 public:
  void Reset() { *this = {}; }
  // False, with a delay of 0 and nothing kept, for a frame that was overtaken.
  bool CalculateDelay(uint32_t timestamp, int64_t* delay_ms, int64_t arrival_ms);

 private:
  uint32_t previous_timestamp_ = 0;
  int64_t previous_arrival_ms_ = 0;  // 0: no frame yet
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_TIMING_INTER_FRAME_DELAY_H_
