#include "chat_engine/video/sources/capture_overuse_detector.h"

#include <algorithm>
#include <cmath>

#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr float kNormalUseMs = 10;  // standard deviations
constexpr float kOveruseMs = 17;
constexpr float kInitialVariance = 13.5f * 13.5f;
constexpr float kUsualIntervalMs = 33;
constexpr int64_t kProcessIntervalMs = 5000;
constexpr int32_t kChecksForOveruse = 2;
constexpr int32_t kQuickRampUpDelayMs = 10000;
constexpr int32_t kRampUpDelayMs = 30000;
constexpr int32_t kMaxRampUpDelayMs = 120000;

}  // namespace

void CaptureDeltaStatistics::Reset() {
  sum_ = 0;
  count_ = 0;
}

void CaptureDeltaStatistics::AddSample(float interval_ms) {
  sum_ += interval_ms;
  ++count_;
  if (!EnoughData()) {
    mean_.Reset(0.98f);
    mean_.Apply(1, sum_ / static_cast<float>(count_));
    variance_.Reset(0.997f);
    variance_.Apply(1, kInitialVariance);
    return;
  }
  const float exponent = std::min(interval_ms / kUsualIntervalMs, 7.0f);
  mean_.Apply(exponent, interval_ms);
  const float difference = interval_ms - mean_.Value();
  variance_.Apply(exponent, difference * difference);
}

float CaptureDeltaStatistics::StandardDeviation() const {
  return std::sqrt(std::max(variance_.Value(), 0.0f));
}

CaptureOveruseDetector::CaptureOveruseDetector(Clock* clock)
    : clock_(clock), next_process_ms_(clock->NowMs()), ramp_up_delay_ms_(kRampUpDelayMs) {}

void CaptureOveruseDetector::FrameCaptured(int32_t width, int32_t height) {
  std::lock_guard<std::mutex> guard(lock_);
  const int64_t pixels = int64_t{width} * height;
  if (pixels != pixels_) {
    pixels_ = pixels;
    intervals_.Reset();
    last_capture_ms_ = 0;
  }
  const int64_t now_ms = clock_->NowMs();
  if (last_capture_ms_ != 0) intervals_.AddSample(static_cast<float>(now_ms - last_capture_ms_));
  last_capture_ms_ = now_ms;
}

int32_t CaptureOveruseDetector::TimeUntilNextProcess() {
  std::lock_guard<std::mutex> guard(lock_);
  return static_cast<int32_t>(next_process_ms_ - clock_->NowMs());
}

int32_t CaptureOveruseDetector::Process() {
  std::lock_guard<std::mutex> guard(lock_);
  const int64_t now_ms = clock_->NowMs();
  if (now_ms < next_process_ms_) return 0;
  next_process_ms_ = now_ms + kProcessIntervalMs;
  if (!intervals_.EnoughData()) return 0;

  if (IsOverusing()) {
    // Whoever ramps up too early waits longer the next time.
    if (last_ramp_up_ms_ > last_overuse_ms_) {
      ramp_up_delay_ms_ = now_ms - last_ramp_up_ms_ >= kRampUpDelayMs
                              ? kRampUpDelayMs
                              : std::min(2 * ramp_up_delay_ms_, kMaxRampUpDelayMs);
    }
    last_overuse_ms_ = now_ms;
    in_quick_ramp_up_ = false;
    checks_above_threshold_ = 0;
  } else if (IsUnderusing(now_ms)) {
    last_ramp_up_ms_ = now_ms;
    in_quick_ramp_up_ = true;
  }
  Tracer(kModuleVideoEngine)
      .DebugInfo(
          "Capture input stats: avg: %.2fms, std_dev: %.2fms (rampup delay: %dms, overuse: "
          ">=%.2fms, underuse: <%.2fms)",
          static_cast<double>(intervals_.Mean()),
          static_cast<double>(intervals_.StandardDeviation()), RampUpDelayMs(),
          static_cast<double>(kOveruseMs), static_cast<double>(kNormalUseMs));
  return 0;
}

bool CaptureOveruseDetector::IsOverusing() {
  if (intervals_.StandardDeviation() >= kOveruseMs) {
    ++checks_above_threshold_;
  } else {
    checks_above_threshold_ = 0;
  }
  return checks_above_threshold_ >= kChecksForOveruse;
}

bool CaptureOveruseDetector::IsUnderusing(int64_t now_ms) const {
  return now_ms >= last_ramp_up_ms_ + RampUpDelayMs() &&
         intervals_.StandardDeviation() < kNormalUseMs;
}

int32_t CaptureOveruseDetector::RampUpDelayMs() const {
  return in_quick_ramp_up_ ? kQuickRampUpDelayMs : ramp_up_delay_ms_;
}

}  // namespace OrvanRTC
