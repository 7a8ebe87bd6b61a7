// Frames and signals for the tests of audio processing.
#ifndef TESTS_MODULES_AUDIO_PROCESSING_FRAMES_H_
#define TESTS_MODULES_AUDIO_PROCESSING_FRAMES_H_

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <vector>

#include "common_audio/audio_frame.h"

namespace OrvanRTC {

inline AudioFrame MakeFrame(int32_t rate, int32_t channels = 1, int16_t value = 0) {
  AudioFrame frame;
  frame.sample_rate_hz_ = rate;
  frame.samples_per_channel_ = rate / 100;
  frame.num_channels_ = channels;
  std::fill_n(frame.data_, rate / 100 * channels, value);
  return frame;
}

// Continues the tone of the frames before it; every channel gets the same.
inline AudioFrame ToneFrame(int32_t rate, double hz, double peak, int32_t block,
                            int32_t channels = 1) {
  AudioFrame frame = MakeFrame(rate, channels);
  for (int32_t i = 0; i < rate / 100 * channels; ++i) {
    const double time = (block * (rate / 100) + i / channels) / static_cast<double>(rate);
    frame.data_[i] =
        static_cast<int16_t>(std::lround(peak * std::sin(2 * std::numbers::pi * hz * time)));
  }
  return frame;
}

inline std::vector<int16_t> SamplesOf(const AudioFrame& frame) {
  return {frame.data_, frame.data_ + frame.samples_per_channel_ * frame.num_channels_};
}

inline double Power(const std::vector<int16_t>& samples) {
  double sum = 0;
  for (double sample : samples) sum += sample * sample;
  return samples.empty() ? 0 : sum / static_cast<double>(samples.size());
}

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_AUDIO_PROCESSING_FRAMES_H_
