// Played blocks that came while the module's lock was taken. Whoever has it next analyses them
// first, so that the playout never waits for a captured block.
#ifndef MODULES_AUDIO_PROCESSING_WAITING_PLAYOUT_H_
#define MODULES_AUDIO_PROCESSING_WAITING_PLAYOUT_H_

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <mutex>

#include "common_audio/audio_frame.h"

namespace OrvanRTC {

class WaitingPlayout {
 public:
  // False when there is no room: the capture has stood still for long.
  bool Put(const AudioFrame& frame) {
    const int32_t samples = frame.samples_per_channel_ * frame.num_channels_;
    std::lock_guard<std::mutex> guard(lock_);
    if (count_ == kMostBlocks || samples < 0 || samples > kMostSamples) return false;
    Block& block = blocks_[(first_ + count_++) % kMostBlocks];
    block.sample_rate_hz = frame.sample_rate_hz_;
    block.num_channels = frame.num_channels_;
    block.samples_per_channel = frame.samples_per_channel_;
    std::copy_n(frame.data_, samples, block.samples);
    return true;
  }

  // The oldest one; false when none waits.
  bool Take(AudioFrame* frame) {
    std::lock_guard<std::mutex> guard(lock_);
    if (count_ == 0) return false;
    const Block& block = blocks_[first_];
    frame->sample_rate_hz_ = block.sample_rate_hz;
    frame->num_channels_ = block.num_channels;
    frame->samples_per_channel_ = block.samples_per_channel;
    std::copy_n(block.samples, block.samples_per_channel * block.num_channels, frame->data_);
    first_ = (first_ + 1) % kMostBlocks;
    --count_;
    return true;
  }

 private:
  static constexpr size_t kMostBlocks = 20;
  static constexpr int32_t kMostSamples = 2 * 480;

  struct Block {
    int32_t sample_rate_hz;
    int32_t num_channels;
    int32_t samples_per_channel;
    int16_t samples[kMostSamples];
  };

  std::mutex lock_;  // for a copy at a time; taken alone or within the module's
  Block blocks_[kMostBlocks];
  size_t first_ = 0;
  size_t count_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_WAITING_PLAYOUT_H_
