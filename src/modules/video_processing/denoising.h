// Averages every luma sample over time while it does not really change.
#ifndef MODULES_VIDEO_PROCESSING_DENOISING_H_
#define MODULES_VIDEO_PROCESSING_DENOISING_H_

#include <cstdint>
#include <vector>

#include "common_video/i420_video_frame.h"

namespace OrvanRTC {

class Denoising {
 public:
  void Reset() { history_ = {}; }
  int32_t ProcessFrame(I420VideoFrame* frame);  // the number of samples replaced

 private:
  struct Sample {
    uint32_t mean;    // x 256
    uint32_t moment;  // mean square x 256
  };
  std::vector<Sample> history_;  // one for each luma sample
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_PROCESSING_DENOISING_H_
