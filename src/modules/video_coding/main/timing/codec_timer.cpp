#include "modules/video_coding/main/timing/codec_timer.h"

#include <algorithm>

namespace OrvanRTC {
namespace {

constexpr int32_t kIgnoredSamples = 5;
constexpr int64_t kShortWindowMs = 1000;
constexpr int64_t kHistoryMs = 10000;

}  // namespace

void VCMCodecTimer::AddDecodeTime(int32_t decode_ms, int64_t now_ms) {
  if (ignored_samples_ < kIgnoredSamples) {
    ++ignored_samples_;
    return;
  }
  UpdateHistory(decode_ms, now_ms);
  UpdateMaximum(now_ms);
}

void VCMCodecTimer::UpdateHistory(int32_t decode_ms, int64_t now_ms) {
  const bool first = history_[0].time_ms < 0;
  if (!first && now_ms - history_[0].time_ms < kShortWindowMs) {
    short_max_ms_ = std::max(short_max_ms_, decode_ms);
    return;
  }
  if (first) {
    short_max_ms_ = decode_ms;
  } else {
    std::copy_backward(history_.begin(), history_.end() - 1, history_.end());
    if (short_max_ms_ == 0) short_max_ms_ = decode_ms;
  }
  history_[0] = {short_max_ms_, now_ms};
  short_max_ms_ = 0;
}

void VCMCodecTimer::UpdateMaximum(int64_t now_ms) {
  filtered_max_ms_ = short_max_ms_;
  for (const Second& second : history_) {
    if (second.time_ms < 0 || now_ms - second.time_ms > kHistoryMs) break;
    filtered_max_ms_ = std::max(filtered_max_ms_, second.max_ms);
  }
}

}  // namespace OrvanRTC
