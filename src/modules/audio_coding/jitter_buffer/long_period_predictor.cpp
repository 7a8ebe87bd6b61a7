/*
 * Looks for delay peaks that come back at a regular interval and asks for extra delay shortly
 * before the next one is due. UpdatePeaks gathers peaks into groups; when a group ends, its
 * distance to earlier groups creates or confirms a period, and a confirmed period adds a
 * prediction. PredictedDelay then reads those predictions by the clock. Both do nothing while the
 * packet length is below 1 ms.
 */
#include "modules/audio_coding/jitter_buffer/long_period_predictor.h"

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <iterator>
#include <vector>

#include "system_wrappers/clock.h"

namespace OrvanRTC {
namespace {

constexpr int kMinPeakMs = 100;        // above the target level
constexpr int64_t kGroupGapMs = 1500;  // separates two groups of peaks
constexpr size_t kMaxGroups = 3;
constexpr int kMinPeriodMs = 12001;
constexpr int kMaxPeriodMs = 34999;
constexpr int kMaxPeriodAgeMs = 100000;
constexpr int kLeadMs = 4000;
constexpr int kHoldMs = 5000;
// Applied before a quarter is added, so a prediction reaches 875 ms at most.
constexpr int kMaxLevelMs = 700;
constexpr size_t kMaxPredictions = 10;

// Times are compared by their low halves, which wrap after 49 days.
int32_t Age(int64_t now_ms, int64_t time_ms) {
  return static_cast<int32_t>(static_cast<uint32_t>(now_ms) - static_cast<uint32_t>(time_ms));
}

int32_t Blend(int32_t newest, int32_t old) {
  return static_cast<int32_t>(0.3f * static_cast<float>(newest) + 0.7f * static_cast<float>(old));
}

}  // namespace

int LongPeriodPredictor::SetPacketLengthMs(int length_ms) {
  if (length_ms < 1) return -1;
  packet_length_ms_ = length_ms;
  return 0;
}

// Arrival time and target level are in packets. With 20 ms packets and a target of 4, an interval
// of 9 is high: it is at least 8, and the excess of 5 packets makes 100 ms. A negative
// last_high_ms_ means that no group is open.
void LongPeriodPredictor::UpdatePeaks(int inter_arrival_time, int target_level) {
  if (packet_length_ms_ < 1) return;
  const int64_t now_ms = clock_->NowMs();
  const bool high = inter_arrival_time >= 2 * target_level &&
                    int64_t{inter_arrival_time - target_level} * packet_length_ms_ >= kMinPeakMs;
  const bool group_ended = last_high_ms_ >= 0 && now_ms - last_high_ms_ >= kGroupGapMs;
  // Closing comes before the new peak is recorded, so that a peak after the gap opens a group of
  // its own.
  if (group_ended) CloseGroup();
  if (high) {
    const int32_t level_ms = packet_length_ms_ * inter_arrival_time;
    if (last_high_ms_ < 0) {
      first_high_ms_ = now_ms;
      group_level_ms_ = level_ms;
    }
    last_high_ms_ = now_ms;
    group_level_ms_ = std::max(group_level_ms_, level_ms);
  }
  if (group_ended) AnalyzePeakGroups();
}

void LongPeriodPredictor::CloseGroup() {
  peak_group_list_.push_front({(first_high_ms_ + last_high_ms_) / 2, group_level_ms_});
  last_high_ms_ = -1;
}

void LongPeriodPredictor::AnalyzePeakGroups() {
  if (peak_group_list_.size() < 2) return;
  // One group is added between calls, so removing one is enough. The newest is then compared with
  // two older ones at most.
  if (peak_group_list_.size() > kMaxGroups) peak_group_list_.pop_back();
  const PeakGroup& newest = peak_group_list_.front();
  // Read before the loop, which may itself add periods.
  const bool periods_known = !periods_.empty();

  std::vector<int32_t> matched_periods;
  for (auto group = std::next(peak_group_list_.begin()); group != peak_group_list_.end(); ++group) {
    const int32_t candidate = Age(newest.time_ms, group->time_ms);
    if (candidate < kMinPeriodMs || candidate > kMaxPeriodMs) continue;

    int32_t nearest_distance = 10000;
    Period* nearest = nullptr;
    for (Period& period : periods_) {
      const int32_t distance = std::abs(candidate - period.period_ms);
      if (distance < nearest_distance) {
        nearest_distance = distance;
        nearest = &period;
      }
    }
    // A candidate of 22000 against a period of 20000 is 10% off and matches, moving the period to
    // about 20600.
    if (nearest && static_cast<float>(nearest_distance) / nearest->period_ms < 0.15f) {
      nearest->period_ms = Blend(candidate, nearest->period_ms);
      nearest->level_ms = Blend(newest.level_ms, nearest->level_ms);
      ++nearest->count;
      nearest->time_ms = newest.time_ms;
      matched_periods.push_back(nearest->period_ms);
    } else {
      const int32_t level_ms =
          periods_known ? newest.level_ms : (newest.level_ms + group->level_ms) / 2;
      periods_.push_back({candidate, level_ms, 1, newest.time_ms});
    }
  }

  const int64_t now_ms = clock_->NowMs();
  periods_.remove_if([now_ms](const Period& period) {
    const int32_t age = Age(now_ms, period.time_ms);
    // A period of 20 s is forgotten after 60 s without a match; the fixed limit matters only above
    // 33.3 s.
    return age >= kMaxPeriodAgeMs || age >= 3 * period.period_ms;
  });
  if (matched_periods.empty() || periods_.empty()) return;

  const Period& best =
      *std::max_element(periods_.begin(), periods_.end(), [](const Period& a, const Period& b) {
        return a.count != b.count ? a.count < b.count : a.time_ms < b.time_ms;
      });
  const bool confirmed_now =
      std::any_of(matched_periods.begin(), matched_periods.end(),
                  [&best](int32_t period) { return std::abs(best.period_ms - period) < 2500; });
  // A new period has a count of 1, so regular peaks need a third group: at 0, 20 and 40 s, the
  // second creates the period and the third confirms it.
  if (best.count < 2 || !confirmed_now) return;
  // With that period last seen at 40 s, the extra delay runs from 56 s until just before 61 s. A
  // level of 400 ms asks for 500.
  predictions_.push_back(
      {best.time_ms + best.period_ms - kLeadMs, std::min(best.level_ms, kMaxLevelMs) * 5 / 4});
}

int LongPeriodPredictor::PredictedDelay() {
  if (predictions_.empty() || packet_length_ms_ < 1) return 0;
  const int64_t now_ms = clock_->NowMs();
  predictions_.remove_if(
      [now_ms](const Prediction& prediction) { return now_ms >= prediction.start_ms + kHoldMs; });
  int32_t extra_delay_ms = 0;
  for (const Prediction& prediction : predictions_) {
    if (prediction.start_ms <= now_ms) {
      extra_delay_ms = std::max(extra_delay_ms, prediction.extra_delay_ms);
    }
  }
  // Drops the oldest only after it has counted for this call.
  if (predictions_.size() > kMaxPredictions) predictions_.pop_front();
  // Whole packets, rounded down: 500 ms in packets of 30 ms gives 16.
  return extra_delay_ms / packet_length_ms_;
}

}  // namespace OrvanRTC
