// When received frames are to be shown, and how much delay the receiving side keeps for that.
#ifndef MODULES_VIDEO_CODING_MAIN_TIMING_TIMING_H_
#define MODULES_VIDEO_CODING_MAIN_TIMING_TIMING_H_

#include <cstdint>
#include <memory>
#include <mutex>

#include "modules/video_coding/main/timing/codec_timer.h"
#include "modules/video_coding/main/timing/timestamp_extrapolator.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

struct VCMTimings {  // ms
  int32_t last_decode;
  int32_t max_decode;
  int32_t current_delay;
  int32_t target_delay;
  int32_t jitter_delay;
  int32_t min_playout_delay;
  int32_t render_delay;
};

// Safe from any thread.
class VCMTiming {
 public:
  // With a master, both share what is known of the sender's clock.
  VCMTiming(const Clock* clock, int32_t vcm_id, int32_t timing_id,
            const VCMTiming* master = nullptr);

  void Reset();  // all but the minimum playout delay
  void ResetDecodeTime();

  void set_render_delay(uint32_t delay_ms);
  void set_min_playout_delay(uint32_t delay_ms);
  void SetJitterDelay(uint32_t delay_ms);

  // Moves the delay in use towards the target, slowly enough not to be seen.
  void UpdateCurrentDelay(uint32_t timestamp);
  // A frame that was decoded too late for its render time makes the delay longer at once.
  void UpdateCurrentDelay(int64_t render_time_ms, int64_t decode_time_ms);
  void StopDecodeTimer(uint32_t timestamp, int64_t start_ms, int64_t now_ms);
  void IncomingTimestamp(uint32_t timestamp, int64_t arrival_ms);

  int64_t RenderTimeMs(uint32_t timestamp, int64_t now_ms) const;
  uint32_t MaxWaitingTime(int64_t render_time_ms, int64_t now_ms) const;  // until decoding begins
  uint32_t TargetVideoDelay() const;
  VCMTimings GetTimings() const;

 private:
  uint32_t TargetDelayLocked() const;
  int64_t DecodeAndRenderMs() const;

  const Tracer trace_;
  const bool master_;
  const std::shared_ptr<VCMTimestampExtrapolator> extrapolator_;

  mutable std::mutex lock_;  // of all that follows; delays in ms
  VCMCodecTimer codec_timer_;
  uint32_t render_delay_;
  uint32_t min_playout_delay_ = 0;
  uint32_t jitter_delay_ = 0;
  uint32_t current_delay_ = 0;  // 0: none yet
  int32_t last_decode_ms_ = 0;
  uint32_t previous_timestamp_ = 0;  // of the last frame that moved the current delay
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_TIMING_TIMING_H_
