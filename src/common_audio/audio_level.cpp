// The meter's scale and its decay.
#include "common_audio/audio_level.h"

#include <algorithm>

#include "common_audio/audio_frame.h"
#include "common_audio/signal_processing/signal_processing.h"

namespace OrvanRTC {
namespace {

// ComputeLevel compares the count before raising it, so ten calls only gather the maximum and the
// next one updates the level.
constexpr int16_t kBlocksPerUpdate = 10;

// By thousands of the largest sample.
constexpr int8_t kLevels[33] = {0, 1, 2, 3, 4, 4, 5, 5, 5, 5, 6, 6, 6, 6, 6, 7, 7,
                                7, 7, 8, 8, 8, 9, 9, 9, 9, 9, 9, 9, 9, 9, 9, 9};

}  // namespace

void AudioLevel::ComputeLevel(const AudioFrame& frame) {
  const int16_t largest =
      SplMaxAbsW16(frame.data_, frame.samples_per_channel_ * frame.num_channels_);
  // The peak search above needs no lock, since it touches only the caller's frame.
  std::lock_guard<std::mutex> guard(lock_);
  largest_ = std::max(largest_, largest);
  if (blocks_++ < kBlocksPerUpdate) return;
  blocks_ = 0;
  // At most 32767 / 1000 = 32, the last index of kLevels.
  int position = largest_ / 1000;
  // Quiet sound from 251 to 999 still shows as level 1 instead of 0.
  if (position == 0 && largest_ > 250) position = 1;
  level_ = kLevels[position];
  // A quarter of the peak carries over, so the meter falls in steps: after 20000, silence gives
  // levels 8, 4, 1, 1, 0.
  largest_ >>= 2;
}

int32_t AudioLevel::Level() const {
  std::lock_guard<std::mutex> guard(lock_);
  return level_;
}

void AudioLevel::Clear() {
  std::lock_guard<std::mutex> guard(lock_);
  largest_ = blocks_ = 0;
  level_ = 0;
}

}  // namespace OrvanRTC
