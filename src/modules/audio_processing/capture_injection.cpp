#include "modules/audio_processing/capture_injection.h"

#include <algorithm>
#include <utility>

#include "common/numbers.h"
#include "modules/audio_processing/audio_processing.h"

namespace OrvanRTC {

int32_t CaptureInjection::Push(const int16_t* samples, int32_t count, int32_t sample_rate_hz,
                               int32_t mode) {
  // Nobody empties the queue while the capture stands still.
  constexpr size_t kMaxQueue = 50;
  if (samples == nullptr) return kApmNullPointerError;
  if (count <= 0 || count > kMaxBlock || count != sample_rate_hz / 100)
    return kApmBadDataLengthError;
  mode_ = mode;
  if (queue_.size() == kMaxQueue) queue_.pop_front();
  Block& block = queue_.emplace_back();
  block.count = count;
  block.sample_rate_hz = sample_rate_hz;
  std::copy_n(samples, count, block.samples);
  return kApmNoError;
}

void CaptureInjection::MixInto(AudioFrame* frame) {
  constexpr size_t kBlocksToStart = 20;
  constexpr int64_t kStandstillMs = 500;
  // What waited meanwhile may be of the last call.
  const int64_t now_ms = TickTime::NowMs();
  if (now_ms - std::exchange(last_mix_ms_, now_ms) > kStandstillMs) queue_.clear();
  if (queue_.size() >= kBlocksToStart) started_ = true;
  if (queue_.empty()) started_ = false;
  if (!started_) return;

  const Block& block = queue_.front();
  const int written =
      Resample(block.samples, block.count, 1, block.sample_rate_hz, resampled_,
               std::size(resampled_), frame->num_channels_, frame->sample_rate_hz_, &resampler_);
  queue_.pop_front();
  if (written <= 0) return;
  const int32_t count = frame->num_channels_ * frame->samples_per_channel_;
  for (int32_t i = 0; i < count; ++i) {
    frame->data_[i] =
        mode_ == kAdd ? SaturateToInt16(frame->data_[i] + resampled_[i]) : resampled_[i];
  }
}

}  // namespace OrvanRTC
