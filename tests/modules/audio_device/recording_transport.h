// An engine for device tests: notes what devices hand over and answers with a fixed sample.
#ifndef TESTS_MODULES_AUDIO_DEVICE_RECORDING_TRANSPORT_H_
#define TESTS_MODULES_AUDIO_DEVICE_RECORDING_TRANSPORT_H_

#include <algorithm>
#include <atomic>
#include <functional>
#include <vector>

#include "modules/audio_device/audio_device_defines.h"

namespace OrvanRTC {

class RecordingTransport : public AudioTransport {
 public:
  int32_t OnRecordedData(const void* samples, uint32_t samples_per_channel,
                         uint8_t bytes_per_sample, uint8_t channels, uint32_t sample_rate_hz,
                         uint32_t delay_ms, int32_t, uint32_t current_mic_level, bool,
                         uint32_t& new_mic_level) override {
    const auto* first = static_cast<const int16_t*>(samples);
    // Reads as much as it is told, so that a wrong count shows.
    recorded.assign(first, first + samples_per_channel * channels);
    recorded_bytes_per_sample = bytes_per_sample;
    recorded_channels = channels;
    recorded_rate_hz = sample_rate_hz;
    recorded_delay_ms = delay_ms;
    new_mic_level = current_mic_level + 1;
    ++recorded_blocks;
    return result;
  }

  int32_t NeedMorePlayData(uint32_t samples_per_channel, uint8_t, uint8_t channels,
                           uint32_t sample_rate_hz, void* samples, uint32_t& samples_out) override {
    played_rate_hz = sample_rate_hz;
    played_samples = samples_per_channel;
    ++played_blocks;
    before_play();
    if (result != 0) return result;
    std::fill_n(static_cast<int16_t*>(samples), samples_per_channel * channels, int16_t{1000});
    samples_out = samples_per_channel;
    return 0;
  }

  int32_t OnLoopbackData(const void*, uint32_t samples_per_channel, uint8_t, uint8_t channels,
                         uint32_t) override {
    loopback_samples = samples_per_channel * channels;
    return 0;
  }

  int32_t result = 0;
  std::function<void()> before_play = [] {};
  std::vector<int16_t> recorded;  // the last block
  int recorded_bytes_per_sample = 0;
  int recorded_channels = 0;
  uint32_t recorded_rate_hz = 0;
  uint32_t recorded_delay_ms = 0;
  uint32_t played_rate_hz = 0;
  uint32_t played_samples = 0;
  uint32_t loopback_samples = 0;
  std::atomic<int> recorded_blocks = 0;
  std::atomic<int> played_blocks = 0;
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_AUDIO_DEVICE_RECORDING_TRANSPORT_H_
