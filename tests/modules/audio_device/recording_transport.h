// An engine for device tests: notes what devices hand over and answers with a fixed sample.
#ifndef TESTS_MODULES_AUDIO_DEVICE_RECORDING_TRANSPORT_H_
#define TESTS_MODULES_AUDIO_DEVICE_RECORDING_TRANSPORT_H_

#include <algorithm>
#include <atomic>
#include <functional>
#include <mutex>
#include <utility>
#include <vector>

#include "modules/audio_device/audio_device_defines.h"

namespace OrvanRTC {

// The blocks that came last.
struct MovedBlocks {
  std::vector<int16_t> recorded;
  int recorded_bytes_per_sample = 0;
  int recorded_channels = 0;
  uint32_t recorded_rate_hz = 0;
  uint32_t recorded_delay_ms = 0;
  uint32_t played_rate_hz = 0;
  uint32_t played_samples = 0;
  uint32_t loopback_samples = 0;
};

class RecordingTransport final : public AudioTransport {
 public:
  // before_play runs on the playout thread.
  explicit RecordingTransport(std::function<void(int played_blocks)> before_play = {})
      : before_play_(std::move(before_play)) {}

  int32_t OnRecordedData(const void* samples, uint32_t samples_per_channel,
                         uint8_t bytes_per_sample, uint8_t channels, uint32_t sample_rate_hz,
                         uint32_t delay_ms, int32_t, uint32_t current_mic_level, bool,
                         uint32_t& new_mic_level) override {
    const auto* first = static_cast<const int16_t*>(samples);
    std::lock_guard guard(lock_);
    // Reads as much as it is told, so that a wrong count shows.
    last_.recorded.assign(first, first + samples_per_channel * channels);
    last_.recorded_bytes_per_sample = bytes_per_sample;
    last_.recorded_channels = channels;
    last_.recorded_rate_hz = sample_rate_hz;
    last_.recorded_delay_ms = delay_ms;
    new_mic_level = current_mic_level + 1;
    ++recorded_blocks;
    return result;
  }

  int32_t NeedMorePlayData(uint32_t samples_per_channel, uint8_t, uint8_t channels,
                           uint32_t sample_rate_hz, void* samples, uint32_t& samples_out) override {
    {
      std::lock_guard guard(lock_);
      last_.played_rate_hz = sample_rate_hz;
      last_.played_samples = samples_per_channel;
    }
    ++played_blocks;
    if (before_play_) before_play_(played_blocks);
    if (result != 0) return result;
    std::fill_n(static_cast<int16_t*>(samples), samples_per_channel * channels, int16_t{1000});
    samples_out = samples_per_channel;
    return 0;
  }

  int32_t OnLoopbackData(const void*, uint32_t samples_per_channel, uint8_t, uint8_t channels,
                         uint32_t) override {
    std::lock_guard guard(lock_);
    last_.loopback_samples = samples_per_channel * channels;
    return 0;
  }

  MovedBlocks Last() {
    std::lock_guard guard(lock_);
    return last_;
  }

  std::atomic<int32_t> result = 0;
  std::atomic<int> recorded_blocks = 0;
  std::atomic<int> played_blocks = 0;

 private:
  const std::function<void(int)> before_play_;
  std::mutex lock_;
  MovedBlocks last_;
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_AUDIO_DEVICE_RECORDING_TRANSPORT_H_
