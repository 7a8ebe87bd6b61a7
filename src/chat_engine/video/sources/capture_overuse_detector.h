// Measures how unevenly pictures come out of a source, and traces when the machine seems too busy.
#ifndef CHAT_ENGINE_VIDEO_SOURCES_CAPTURE_OVERUSE_DETECTOR_H_
#define CHAT_ENGINE_VIDEO_SOURCES_CAPTURE_OVERUSE_DETECTOR_H_

#include <cstdint>
#include <mutex>

#include "common_video/exponential_filter.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/module.h"

namespace OrvanRTC {

// The intervals between pictures, in ms.
class CaptureDeltaStatistics {
 public:
  void Reset();
  void AddSample(float interval_ms);
  bool EnoughData() const { return count_ >= 15; }
  float Mean() const { return mean_.Value(); }
  float StandardDeviation() const;

 private:
  float sum_ = 0;
  uint64_t count_ = 0;
  ExponentialFilter mean_{0.98f};
  ExponentialFilter variance_{0.997f};
};

class CaptureOveruseDetector final : public Module {
 public:
  explicit CaptureOveruseDetector(Clock* clock);

  void FrameCaptured(int32_t width, int32_t height);

  int32_t ChangeId(int32_t) override { return 0; }
  int32_t TimeUntilNextProcess() override;
  int32_t Process() override;

 private:
  bool IsOverusing();
  bool IsUnderusing(int64_t now_ms) const;
  int32_t RampUpDelayMs() const;

  Clock* const clock_;
  std::mutex lock_;  // guards all that follows
  int64_t next_process_ms_;
  CaptureDeltaStatistics intervals_;
  int64_t last_capture_ms_ = 0;  // 0: none
  int64_t last_overuse_ms_ = 0;
  int32_t checks_above_threshold_ = 0;
  int64_t last_ramp_up_ms_ = 0;
  bool in_quick_ramp_up_ = false;
  int32_t ramp_up_delay_ms_;
  int64_t pixels_ = 0;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_SOURCES_CAPTURE_OVERUSE_DETECTOR_H_
