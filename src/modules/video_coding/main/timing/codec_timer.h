// How long the slowest frames of the last seconds took to decode.
#ifndef MODULES_VIDEO_CODING_MAIN_TIMING_CODEC_TIMER_H_
#define MODULES_VIDEO_CODING_MAIN_TIMING_CODEC_TIMER_H_

#include <cstdint>

#include "modules/video_coding/main/recent_maximum.h"

namespace OrvanRTC {

class VCMCodecTimer {
 public:
  void Reset() { *this = {}; }
  void AddDecodeTime(int32_t decode_ms, int64_t now_ms);
  int32_t RequiredDecodeTimeMs() const { return required_ms_; }

 private:
  int32_t required_ms_ = 0;      // as of the newest frame
  int32_t ignored_samples_ = 0;  // the first frames wait for memory and caches
  RecentMaximum slowest_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_TIMING_CODEC_TIMER_H_
