// How long the slowest frames of the last seconds took to decode.
#ifndef MODULES_VIDEO_CODING_MAIN_TIMING_CODEC_TIMER_H_
#define MODULES_VIDEO_CODING_MAIN_TIMING_CODEC_TIMER_H_

#include <array>
#include <cstdint>

namespace OrvanRTC {

class VCMCodecTimer {
 public:
  void Reset() { *this = {}; }
  void AddDecodeTime(int32_t decode_ms, int64_t now_ms);
  int32_t RequiredDecodeTimeMs() const { return filtered_max_ms_; }

 private:
  struct Second {
    int32_t max_ms = 0;
    int64_t time_ms = -1;  // -1: empty
  };

  void UpdateHistory(int32_t decode_ms, int64_t now_ms);
  void UpdateMaximum(int64_t now_ms);

  int32_t filtered_max_ms_ = 0;
  int32_t ignored_samples_ = 0;     // the first frames wait for memory and caches
  int32_t short_max_ms_ = 0;        // of the second that has begun
  std::array<Second, 10> history_;  // newest first
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_TIMING_CODEC_TIMER_H_
