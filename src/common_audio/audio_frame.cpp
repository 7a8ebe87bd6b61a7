#include "common_audio/audio_frame.h"

#include <algorithm>

#include "common/numbers.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

void ReportFailedAssertion(const char* condition) {
  Tracer(kModulePlatform).Error("Assertion failed: %s", condition);
}

// Samples in the frame; never more than the array holds.
int CountSamples(const AudioFrame& frame) {
  const int64_t count = int64_t{frame.num_channels_} * frame.samples_per_channel_;
  return static_cast<int>(std::clamp<int64_t>(count, 0, kMaxDataSizeSamples));
}

bool HasOneOrTwoChannels(const AudioFrame& frame) {
  if (frame.num_channels_ > 0 && frame.num_channels_ < 3) return true;
  ReportFailedAssertion("(num_channels_ > 0) && (num_channels_ < 3)");
  return false;
}

}  // namespace

void AudioFrame::CopyFrom(const AudioFrame& source) {
  if (this == &source) return;
  const int64_t length = int64_t{source.num_channels_} * source.samples_per_channel_;
  const int count = CountSamples(source);

  id_ = source.id_;
  timestamp_ = source.timestamp_;
  samples_per_channel_ = source.samples_per_channel_;
  sample_rate_hz_ = source.sample_rate_hz_;
  num_channels_ = source.num_channels_;
  speech_type_ = source.speech_type_;
  vad_activity_ = source.vad_activity_;
  energy_ = source.energy_;
  mix_weight_ = source.mix_weight_;
  if (length != count) {
    ReportFailedAssertion("length <= kMaxDataSizeSamples && length >= 0");
    samples_per_channel_ = num_channels_ > 0 ? count / num_channels_ : 0;
  }
  std::copy_n(source.data_, count, data_);
}

AudioFrame& AudioFrame::operator*=(float factor) {
  if (!HasOneOrTwoChannels(*this)) return *this;
  const int count = CountSamples(*this);
  for (int i = 0; i < count; ++i) {
    data_[i] = static_cast<int16_t>(FloatToInt32(data_[i] * factor));
  }
  return *this;
}

AudioFrame& AudioFrame::operator+=(const AudioFrame& other) {
  if (!HasOneOrTwoChannels(*this) || num_channels_ != other.num_channels_) return *this;
  bool copy = false;
  if (samples_per_channel_ != other.samples_per_channel_) {
    if (samples_per_channel_ != 0) return *this;
    samples_per_channel_ = other.samples_per_channel_;
    copy = true;
  }

  if (vad_activity_ == kVoiceActive || other.vad_activity_ == kVoiceActive) {
    vad_activity_ = kVoiceActive;
  } else if (vad_activity_ == kVoiceUndetermined || other.vad_activity_ == kVoiceUndetermined) {
    vad_activity_ = kVoiceUndetermined;
  }
  if (speech_type_ != other.speech_type_) speech_type_ = kUndefinedSpeech;

  const int count = CountSamples(*this);
  if (copy) {
    std::copy_n(other.data_, count, data_);
  } else {
    for (int i = 0; i < count; ++i) data_[i] = SaturateToInt16(data_[i] + other.data_[i]);
  }
  energy_ = kEnergyNotComputed;
  return *this;
}

AudioFrame& AudioFrame::operator>>=(int shift) {
  if (!HasOneOrTwoChannels(*this)) return *this;
  const int count = CountSamples(*this);
  for (int i = 0; i < count; ++i) data_[i] = static_cast<int16_t>(ShiftRightW32(data_[i], shift));
  return *this;
}

namespace AudioFrameOps {

int MonoToStereo(AudioFrame* frame) {
  if (frame->num_channels_ != 1 || frame->samples_per_channel_ >= kMaxDataSizeSamples / 2) {
    return -1;
  }
  // From the end, so that no sample is overwritten before it was read.
  for (int i = frame->samples_per_channel_ - 1; i >= 0; --i) {
    frame->data_[2 * i + 1] = frame->data_[i];
    frame->data_[2 * i] = frame->data_[i];
  }
  frame->num_channels_ = 2;
  return 0;
}

int MonoToStereoSamples(const int16_t* source, int samples_per_channel, int16_t* destination) {
  for (int i = 0; i < samples_per_channel; ++i) {
    destination[2 * i] = source[i];
    destination[2 * i + 1] = source[i];
  }
  return samples_per_channel;
}

int StereoToMonoSamples(const int16_t* source, int samples_per_channel, int16_t* destination) {
  for (int i = 0; i < samples_per_channel; ++i) {
    destination[i] = static_cast<int16_t>((source[2 * i] + source[2 * i + 1]) >> 1);
  }
  return samples_per_channel;
}

}  // namespace AudioFrameOps
}  // namespace OrvanRTC
