// Arithmetic on single frames.
#include "modules/audio_conference_mixer/frame_mixing.h"

#include <algorithm>

#include "common_audio/audio_frame.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kRamp = 80;

void Scale(AudioFrame* frame, int32_t sample, int32_t steps) {
  const float factor = static_cast<float>(steps) / (kRamp - 1);
  for (int32_t channel = 0; channel < frame->num_channels_; ++channel) {
    int16_t& value = frame->data_[sample * frame->num_channels_ + channel];
    value = static_cast<int16_t>(static_cast<float>(value) * factor);
  }
}

}  // namespace

void RampIn(AudioFrame* frame) {
  if (frame->samples_per_channel_ < kRamp) return;
  for (int32_t i = 0; i < kRamp; ++i) Scale(frame, i, i);
}

void RampOut(AudioFrame* frame) {
  const int32_t ramp = frame->samples_per_channel_ < kRamp ? 0 : kRamp;
  for (int32_t i = 0; i < ramp; ++i) Scale(frame, i, kRamp - 1 - i);
  std::fill(frame->data_ + ramp * frame->num_channels_,
            frame->data_ + frame->samples_per_channel_ * frame->num_channels_, int16_t{0});
}

uint64_t Energy(const AudioFrame& frame) {
  uint64_t energy = 0;
  for (int32_t i = 0; i < frame.samples_per_channel_ * frame.num_channels_; ++i) {
    const int32_t sample = frame.data_[i] / 10;
    energy += static_cast<uint64_t>(sample * sample);
  }
  return energy;
}

void ComputeMixGains(std::span<const float> weights, std::span<float> gains) {
  const float largest = *std::max_element(weights.begin(), weights.end());
  const float smallest = *std::min_element(weights.begin(), weights.end());
  float sum = 0;
  for (float weight : weights) sum += weight;
  sum = std::min(sum, std::max(1.1f * largest, 8.0f));
  const float best = 1 - smallest / sum;
  for (size_t i = 0; i < weights.size(); ++i) {
    gains[i] = std::max((1 - weights[i] / sum) / (best + 0.0001f), 0.01f);
  }
}

void AddToMix(AudioFrame* mix, AudioFrame* frame, float gain) {
  // Half of each, so that the sum of two does not clip; the limiter gives the level back.
  *frame >>= 1;
  if (mix->num_channels_ == 2) AudioFrameOps::MonoToStereo(frame);
  *frame *= gain;
  *mix += *frame;
}

}  // namespace OrvanRTC
