/*
 * Recognises long gaps between packets that keep coming back, so that the target level can cover
 * them. Update stores each peak's height with the time since the previous one, which
 * IncrementCounter has to keep running between calls. The first peak just starts that clock, so it
 * takes a third to fill the two entries needed.
 */
#include "modules/audio_coding/jitter_buffer/delay_peak_detector.h"

#include <algorithm>
#include <cstddef>

namespace OrvanRTC {
namespace {

constexpr size_t kMaxNumPeaks = 8;
constexpr size_t kMinPeaksToTrigger = 2;
constexpr int kPeakHeightMs = 78;
constexpr int kMaxPeakPeriodMs = 10000;
constexpr int kExceptional = 3;  // times the next highest peak

}  // namespace

void DelayPeakDetector::Reset() {
  peak_period_counter_ms_ = -1;
  peak_found_ = false;
  peak_history_.clear();
}

void DelayPeakDetector::SetPacketAudioLength(int length_ms) {
  // In whole packets: 78 ms is 3 packets of 20 ms.
  if (length_ms > 0) peak_detection_threshold_ = kPeakHeightMs / length_ms;
}

int DelayPeakDetector::MaxPeakHeight() const {
  int highest = -1, next = -1;
  for (const Peak& peak : peak_history_) {
    // Keeps the second highest value. Heights 5, 20 and 6 end with 20 and 6; as 20 is more than 3
    // times 6, the result is 6.
    next = std::max(next, std::min(highest, peak.peak_height_packets));
    highest = std::max(highest, peak.peak_height_packets);
  }
  // A standstill among small peaks is no rule yet.
  return next > 0 && highest > kExceptional * next ? next : highest;
}

int DelayPeakDetector::MaxPeakPeriod() const {
  int period = -1;
  for (const Peak& peak : peak_history_) period = std::max(period, peak.period_ms);
  return period;
}

bool DelayPeakDetector::Update(int inter_arrival_time, int target_level) {
  if (inter_arrival_time > target_level + peak_detection_threshold_ ||
      inter_arrival_time > 2 * target_level) {
    if (peak_period_counter_ms_ == -1) {
      peak_period_counter_ms_ = 0;
    } else if (peak_period_counter_ms_ <= kMaxPeakPeriodMs) {
      peak_history_.push_back({peak_period_counter_ms_, inter_arrival_time});
      if (peak_history_.size() > kMaxNumPeaks) peak_history_.pop_front();
      peak_period_counter_ms_ = 0;
    } else if (peak_period_counter_ms_ <= 2 * kMaxPeakPeriodMs) {
      peak_period_counter_ms_ = 0;  // too long for a period; the next one counts from here
    } else {
      Reset();
    }
  }
  // The finding lapses without new peaks: with a longest period of 3000 ms, it holds until 6000 ms
  // after the last peak.
  peak_found_ =
      peak_history_.size() >= kMinPeaksToTrigger && peak_period_counter_ms_ <= 2 * MaxPeakPeriod();
  return peak_found_;
}

void DelayPeakDetector::IncrementCounter(int elapsed_ms) {
  // -1 means that no peak has started the clock yet, and it must stay so.
  if (peak_period_counter_ms_ >= 0) peak_period_counter_ms_ += elapsed_ms;
}

}  // namespace OrvanRTC
