// One audio vector a channel, all of the same size, with interleaved input and output.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_AUDIO_MULTI_VECTOR_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_AUDIO_MULTI_VECTOR_H_

#include <cstdint>
#include <vector>

#include "modules/audio_coding/jitter_buffer/audio_vector.h"

namespace OrvanRTC {

class AudioMultiVector {
 public:
  explicit AudioMultiVector(int num_channels, int initial_size = 0);
  virtual ~AudioMultiVector() = default;

  int Channels() const { return static_cast<int>(channels_.size()); }
  int Size() const { return channels_[0].Size(); }  // samples per channel
  bool Empty() const { return channels_[0].Empty(); }
  AudioVector& operator[](int channel) { return channels_[channel]; }
  const AudioVector& operator[](int channel) const { return channels_[channel]; }

  void Clear();
  void Reserve(int size);
  void FillZeros(int length);  // replaces what is there
  void CopyTo(AudioMultiVector* target) const;

  // length counts the samples of all channels and is a multiple of their number.
  void AppendInterleaved(const int16_t* samples, int length);
  virtual void PushBack(const AudioMultiVector& other);
  void AppendFrom(const AudioMultiVector& other, int index);
  void PopFront(int length);
  void PopBack(int length);

  // These return the number of samples written over all channels.
  int ReadInterleaved(int length, int16_t* destination) const;
  int ReadInterleavedAt(int start, int length, int16_t* destination) const;
  int ReadInterleavedTail(int length, int16_t* destination) const;

  void OverwriteAt(const AudioMultiVector& other, int length, int position);
  void CrossFade(const AudioMultiVector& other, int fade_length);
  void EnsureSize(int required_size);  // appends zeros

 private:
  std::vector<AudioVector> channels_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_AUDIO_MULTI_VECTOR_H_
