#include "modules/audio_processing/audio_buffer.h"

#include <algorithm>

#include "common_audio/audio_frame.h"
#include "common_audio/signal_processing/signal_processing.h"
#include "system_wrappers/check.h"

namespace OrvanRTC {
namespace {

// The mean rounds down; out may be left.
void MixTwoChannels(const int16_t* left, const int16_t* right, int32_t count, int16_t* out) {
  for (int32_t i = 0; i < count; ++i) out[i] = static_cast<int16_t>((left[i] + right[i]) >> 1);
}

}  // namespace

AudioBuffer::AudioBuffer(int32_t max_num_channels, int32_t samples_per_channel)
    : max_num_channels_(max_num_channels),
      samples_per_channel_(samples_per_channel),
      samples_per_split_channel_(std::min(samples_per_channel, kMaxSamplesPerSplitChannel)),
      activity_(AudioFrame::kVoiceUndetermined),
      channels_(max_num_channels > 1 ? max_num_channels : 0),
      split_channels_(samples_per_channel == kMaxSamplesPerChannel ? max_num_channels : 0),
      low_band_reference_(max_num_channels) {
  ENGINE_CHECK(samples_per_channel > 0 && samples_per_channel <= kMaxSamplesPerChannel);
}

void AudioBuffer::DeinterleaveFrom(AudioFrame* frame) {
  ENGINE_CHECK(frame->num_channels_ > 0 && frame->num_channels_ <= max_num_channels_);
  ENGINE_CHECK(frame->samples_per_channel_ == samples_per_channel_);
  num_channels_ = frame->num_channels_;
  data_was_mixed_ = false;
  has_mixed_low_band_ = false;
  reference_copied_ = false;
  activity_ = frame->vad_activity_;
  is_muted_ = frame->energy_ == 0;
  if (num_channels_ == 1) {
    data_ = frame->data_;
    return;
  }
  data_ = nullptr;
  for (int32_t channel = 0; channel < num_channels_; ++channel) {
    const int16_t* in = frame->data_ + channel;
    int16_t* out = channels_[channel].samples;
    for (int32_t i = 0; i < samples_per_channel_; ++i) out[i] = in[i * num_channels_];
  }
}

void AudioBuffer::InterleaveTo(AudioFrame* frame, bool data_changed) const {
  ENGINE_CHECK(frame->num_channels_ == num_channels_);
  ENGINE_CHECK(frame->samples_per_channel_ == samples_per_channel_);
  frame->vad_activity_ = activity_;
  if (!data_changed) return;
  if (num_channels_ == 1) {
    if (data_was_mixed_) {
      std::copy_n(channels_[0].samples, samples_per_channel_, frame->data_);
    } else {
      ENGINE_CHECK(data_ == frame->data_);
    }
    return;
  }
  for (int32_t channel = 0; channel < num_channels_; ++channel) {
    const int16_t* in = channels_[channel].samples;
    int16_t* out = frame->data_ + channel;
    for (int32_t i = 0; i < samples_per_channel_; ++i) out[i * num_channels_] = in[i];
  }
}

void AudioBuffer::MixToMono() {
  ENGINE_CHECK(num_channels_ == 2);
  MixTwoChannels(channels_[0].samples, channels_[1].samples, samples_per_channel_,
                 channels_[0].samples);
  num_channels_ = 1;
  data_was_mixed_ = true;
}

void AudioBuffer::MixLowPassToMono() {
  ENGINE_CHECK(num_channels_ == 2);
  MixTwoChannels(low_band(0), low_band(1), samples_per_split_channel_, mixed_low_band_.samples);
  has_mixed_low_band_ = true;
}

void AudioBuffer::CopyLowPassToReference() {
  for (int32_t channel = 0; channel < num_channels_; ++channel) {
    std::copy_n(low_band(channel), samples_per_split_channel_,
                low_band_reference_[channel].samples);
  }
  reference_copied_ = true;
}

void AudioBuffer::SplitIntoBands() {
  ENGINE_CHECK(!split_channels_.empty());
  for (int32_t channel = 0; channel < num_channels_; ++channel) {
    SplitChannel& split = split_channels_[channel];
    SplQmfAnalysis(data(channel), split.low_band, split.high_band, split.analysis_state1,
                   split.analysis_state2);
  }
}

void AudioBuffer::MergeBands() {
  ENGINE_CHECK(!split_channels_.empty());
  for (int32_t channel = 0; channel < num_channels_; ++channel) {
    SplitChannel& split = split_channels_[channel];
    SplQmfSynthesis(split.low_band, split.high_band, data(channel), split.synthesis_state1,
                    split.synthesis_state2);
  }
}

int16_t* AudioBuffer::data(int32_t channel) {
  ENGINE_CHECK(channel >= 0 && channel < num_channels_);
  return data_ != nullptr ? data_ : channels_[channel].samples;
}

int16_t* AudioBuffer::low_band(int32_t channel) {
  ENGINE_CHECK(channel >= 0 && channel < num_channels_);
  return split_channels_.empty() ? data(channel) : split_channels_[channel].low_band;
}

int16_t* AudioBuffer::high_band(int32_t channel) {
  ENGINE_CHECK(channel >= 0 && channel < num_channels_);
  return split_channels_.empty() ? nullptr : split_channels_[channel].high_band;
}

const int16_t* AudioBuffer::mixed_low_band() const {
  ENGINE_CHECK(has_mixed_low_band_);
  return mixed_low_band_.samples;
}

const int16_t* AudioBuffer::low_band_reference(int32_t channel) const {
  ENGINE_CHECK(channel >= 0 && channel < num_channels_);
  return reference_copied_ ? low_band_reference_[channel].samples : nullptr;
}

}  // namespace OrvanRTC
