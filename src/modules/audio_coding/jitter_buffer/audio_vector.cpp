// Editing of one channel's samples.
#include "modules/audio_coding/jitter_buffer/audio_vector.h"

#include <algorithm>

namespace OrvanRTC {

// Edits the samples of one channel in a single vector. Lengths to remove and positions are cut to
// the current size, so too large a value means everything, or the end.
void AudioVector::PushBack(const int16_t* samples, int length) {
  samples_.insert(samples_.end(), samples, samples + length);
}

void AudioVector::PopFront(int length) {
  samples_.erase(samples_.begin(), samples_.begin() + std::min(length, Size()));
}

void AudioVector::PopBack(int length) { samples_.resize(Size() - std::min(length, Size())); }

void AudioVector::Extend(int extra_length) { samples_.resize(Size() + extra_length); }

void AudioVector::InsertAt(const int16_t* samples, int length, int position) {
  samples_.insert(samples_.begin() + std::min(position, Size()), samples, samples + length);
}

void AudioVector::InsertZerosAt(int length, int position) {
  samples_.insert(samples_.begin() + std::min(position, Size()), length, 0);
}

void AudioVector::OverwriteAt(const int16_t* samples, int length, int position) {
  position = std::min(position, Size());
  if (position + length > Size()) samples_.resize(position + length);
  std::copy_n(samples, length, samples_.begin() + position);
}

void AudioVector::CrossFade(const AudioVector& other, int fade_length) {
  fade_length = std::min({fade_length, Size(), other.Size()});
  // Points at the last fade_length samples, and is used up before PushBack, which may move them.
  int16_t* const end = data() + Size() - fade_length;
  // A fade of 3 gives steps of 4096, so other gets a quarter, a half and three quarters. The added
  // 1 keeps a fade of 0 from dividing by zero; other is then just appended.
  const int step = 16384 / (fade_length + 1);  // Q14
  for (int i = 0; i < fade_length; ++i) {
    const int other_share = step * (i + 1);
    end[i] = static_cast<int16_t>(
        ((16384 - other_share) * end[i] + other_share * other[i] + 8192) >> 14);
  }
  PushBack(other.data() + fade_length, other.Size() - fade_length);
}

}  // namespace OrvanRTC
