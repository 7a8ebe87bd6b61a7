/*
 * Keeps a running sum beside the ring, so that the mean costs the same at any size; whatever
 * changes a value must adjust the sum too.
 */
#include "modules/audio_processing/vad/vad_circular_buffer.h"

namespace OrvanRTC {

void VadCircularBuffer::Insert(double value) {
  if (is_full_) sum_ -= buffer_[index_];
  buffer_[index_] = value;
  sum_ += value;
  if (++index_ < static_cast<int>(buffer_.size())) return;
  index_ = 0;
  is_full_ = true;
}

double VadCircularBuffer::Mean() const { return Count() == 0 ? 0 : sum_ / Count(); }

double& VadCircularBuffer::At(int age) {
  const int position = index_ - 1 - age;
  return buffer_[position < 0 ? position + buffer_.size() : position];
}

void VadCircularBuffer::Set(int age, double value) {
  sum_ += value - At(age);
  At(age) = value;
}

void VadCircularBuffer::RemoveTransient(int width, double threshold) {
  // With a width of 7, ages 1 to 8 are searched, so 9 values have to be present.
  if (Count() < width + 2 || At(0) >= threshold) return;
  Set(0, 0);
  int oldest = width + 1;
  while (oldest > 0 && At(oldest) >= threshold) --oldest;
  for (int age = oldest; age > 0; --age) Set(age, 0);
}

}  // namespace OrvanRTC
