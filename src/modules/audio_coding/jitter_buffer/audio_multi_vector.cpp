// Editing of all channels at once, and the way between them and interleaved samples.
#include "modules/audio_coding/jitter_buffer/audio_multi_vector.h"

#include <algorithm>

#include "system_wrappers/check.h"

namespace OrvanRTC {

// Applies each edit to every channel in turn, so that the channels stay equally long; Size()
// relies on this, as it looks at channel 0 only. At least one channel is made, even for a count of
// zero or less, so channel 0 is there to look at. In interleaved data, sample i of a channel lies
// at i * stride + channel.
AudioMultiVector::AudioMultiVector(int num_channels, int initial_size)
    : channels_(std::max(num_channels, 1), AudioVector(initial_size)) {}

void AudioMultiVector::Clear() {
  for (AudioVector& channel : channels_) channel.Clear();
}

void AudioMultiVector::Reserve(int size) {
  for (AudioVector& channel : channels_) channel.Reserve(size);
}

void AudioMultiVector::FillZeros(int length) {
  for (AudioVector& channel : channels_) {
    channel.Clear();
    channel.Extend(length);
  }
}

void AudioMultiVector::CopyTo(AudioMultiVector* target) const {
  if (target == nullptr) return;
  // A target with more channels is accepted, and its extra ones keep their old samples.
  ENGINE_CHECK(target->Channels() >= Channels());
  for (int i = 0; i < Channels(); ++i) channels_[i].CopyTo(&target->channels_[i]);
}

void AudioMultiVector::AppendInterleaved(const int16_t* samples, int length) {
  const int stride = Channels();
  ENGINE_CHECK(length % stride == 0);
  if (stride == 1) {
    channels_[0].PushBack(samples, length);
    return;
  }
  // Taken before EnsureSize, which changes Size(). The write pointers are taken after it, since
  // growing may move the samples. With two channels and length 6, each grows by 3, and samples 0,
  // 2 and 4 go to channel 0.
  const int old_size = Size();
  EnsureSize(old_size + length / stride);
  for (int channel = 0; channel < stride; ++channel) {
    int16_t* const target = channels_[channel].data() + old_size;
    for (int i = 0; i < length / stride; ++i) target[i] = samples[i * stride + channel];
  }
}

void AudioMultiVector::PushBack(const AudioMultiVector& other) {
  ENGINE_CHECK(other.Channels() == Channels());
  for (int i = 0; i < Channels(); ++i) channels_[i].PushBack(other.channels_[i]);
}

void AudioMultiVector::AppendFrom(const AudioMultiVector& other, int index) {
  // There must be at least one sample to append: an empty other fails even with index 0.
  ENGINE_CHECK(other.Channels() == Channels() && index < other.Size());
  for (int i = 0; i < Channels(); ++i) {
    channels_[i].PushBack(other.channels_[i].data() + index, other.Size() - index);
  }
}

void AudioMultiVector::PopFront(int length) {
  for (AudioVector& channel : channels_) channel.PopFront(length);
}

void AudioMultiVector::PopBack(int length) {
  for (AudioVector& channel : channels_) channel.PopBack(length);
}

int AudioMultiVector::ReadInterleaved(int length, int16_t* destination) const {
  return ReadInterleavedAt(0, length, destination);
}

int AudioMultiVector::ReadInterleavedAt(int start, int length, int16_t* destination) const {
  if (destination == nullptr) return 0;
  // Both limits are cut to what is there. With 100 samples a channel, start 90 and length 30, 10
  // are read from each, and two channels return 20.
  start = std::min(start, Size());
  length = std::min(length, Size() - start);
  const int stride = Channels();
  for (int channel = 0; channel < stride; ++channel) {
    const int16_t* const source = channels_[channel].data() + start;
    if (stride == 1) {
      std::copy_n(source, length, destination);
    } else {
      for (int i = 0; i < length; ++i) destination[i * stride + channel] = source[i];
    }
  }
  return length * stride;
}

int AudioMultiVector::ReadInterleavedTail(int length, int16_t* destination) const {
  // Without this, a request for more than is stored would give a negative start.
  length = std::min(length, Size());
  return ReadInterleavedAt(Size() - length, length, destination);
}

void AudioMultiVector::OverwriteAt(const AudioMultiVector& other, int length, int position) {
  ENGINE_CHECK(other.Channels() == Channels());
  length = std::min(length, other.Size());
  for (int i = 0; i < Channels(); ++i) {
    channels_[i].OverwriteAt(other.channels_[i].data(), length, position);
  }
}

void AudioMultiVector::CrossFade(const AudioMultiVector& other, int fade_length) {
  ENGINE_CHECK(other.Channels() == Channels());
  // The channels have equal sizes, so the fade is cut to the same length in each and they stay
  // equal.
  for (int i = 0; i < Channels(); ++i) channels_[i].CrossFade(other.channels_[i], fade_length);
}

void AudioMultiVector::EnsureSize(int required_size) {
  for (AudioVector& channel : channels_) {
    // Channels that are long enough are left alone; this never shortens one.
    if (channel.Size() < required_size) channel.Extend(required_size - channel.Size());
  }
}

}  // namespace OrvanRTC
