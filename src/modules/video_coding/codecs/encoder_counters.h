// What an encoder counts between two reports. Any thread may take the report.
#ifndef MODULES_VIDEO_CODING_CODECS_ENCODER_COUNTERS_H_
#define MODULES_VIDEO_CODING_CODECS_ENCODER_COUNTERS_H_

#include <algorithm>
#include <mutex>
#include <utility>

#include "modules/video_coding/video_codec_interface.h"

namespace OrvanRTC {

class EncoderCounters {
 public:
  struct DeliveredFrame {
    int32_t round_trip_ms = 0;
    int32_t loss_percent = 0;
    int32_t quantiser = 0;
    int32_t target_rate_kbps = 0;
    int32_t fec_level = 0;  // 0: none that counts
    int32_t max_bandwidth_kbps = 0;
    int32_t interval_ms = 0;  // since the one before
    bool has_left = true;     // in the main stream; else its figures alone count
  };

  void OnCall() {
    std::lock_guard guard(lock_);
    ++sums_.encode_calls;
  }
  void OnWithheld() {
    std::lock_guard guard(lock_);
    ++sums_.withheld_frames;
  }
  void OnEncodeTime(int64_t ms) {
    std::lock_guard guard(lock_);
    sums_.encode_time_ms += static_cast<int32_t>(ms);
  }

  void OnDelivered(const DeliveredFrame& frame) {
    std::lock_guard guard(lock_);
    ++figures_;
    sums_.delivered_frames += frame.has_left;
    sums_.round_trip_ms = std::max(sums_.round_trip_ms, frame.round_trip_ms);
    sums_.loss_percent = std::max(sums_.loss_percent, frame.loss_percent);
    sums_.largest_interval_ms = std::max(sums_.largest_interval_ms, frame.interval_ms);
    sums_.quantiser += frame.quantiser;
    sums_.target_rate_kbps += frame.target_rate_kbps;
    sums_.max_bandwidth_kbps += frame.max_bandwidth_kbps;
    if (frame.fec_level > 0 &&
        (sums_.smallest_fec_level == 0 || frame.fec_level < sums_.smallest_fec_level)) {
      sums_.smallest_fec_level = frame.fec_level;
    }
  }

  // Leaves the errors, which the caller counts.
  void Take(VideoEncoderStatistics* statistics) {
    VideoEncoderStatistics taken;
    int32_t figures;
    {
      std::lock_guard guard(lock_);
      std::swap(taken, sums_);
      figures = std::exchange(figures_, 0);
    }
    if (figures > 0) {
      taken.quantiser /= figures;
      taken.target_rate_kbps /= figures;
      taken.max_bandwidth_kbps /= figures;
    }
    taken.encode_errors = statistics->encode_errors;
    *statistics = taken;
  }

 private:
  std::mutex lock_;
  VideoEncoderStatistics sums_;  // averages are sums until they are taken
  int32_t figures_ = 0;          // in those sums
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_ENCODER_COUNTERS_H_
