// The samples of one channel, growable at both ends.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_AUDIO_VECTOR_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_AUDIO_VECTOR_H_

#include <cstdint>
#include <vector>

namespace OrvanRTC {

class AudioVector {
 public:
  AudioVector() = default;
  explicit AudioVector(int initial_size) : samples_(initial_size) {}

  int Size() const { return static_cast<int>(samples_.size()); }
  bool Empty() const { return samples_.empty(); }
  int16_t& operator[](int index) { return samples_[index]; }
  const int16_t& operator[](int index) const { return samples_[index]; }
  int16_t* data() { return samples_.data(); }
  const int16_t* data() const { return samples_.data(); }

  // Memory stays reserved, so that a vector used over and over no longer allocates.
  void Clear() { samples_.clear(); }
  void Reserve(int size) { samples_.reserve(size); }
  void CopyTo(AudioVector* target) const { target->samples_ = samples_; }

  void PushFront(const int16_t* samples, int length) { InsertAt(samples, length, 0); }
  void PushFront(const AudioVector& other) { PushFront(other.data(), other.Size()); }
  void PushBack(const int16_t* samples, int length);
  void PushBack(const AudioVector& other) { PushBack(other.data(), other.Size()); }
  void PopFront(int length);
  void PopBack(int length);
  void Extend(int extra_length);  // by zeros

  // A position beyond the end means the end.
  void InsertAt(const int16_t* samples, int length, int position);
  void InsertZerosAt(int length, int position);
  void OverwriteAt(const int16_t* samples, int length, int position);  // grows when needed

  // Mixes the last samples with the first ones of other, and appends the rest of it.
  void CrossFade(const AudioVector& other, int fade_length);

 private:
  std::vector<int16_t> samples_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_AUDIO_VECTOR_H_
