// Extremes of vectors and element-by-element arithmetic.
#include <algorithm>
#include <cstdlib>
#include <limits>

#include "common/numbers.h"
#include "common_audio/signal_processing/routine_table.h"

namespace OrvanRTC {
namespace {

template <typename Sample>
int MaxIndex(const Sample* vector, int length) {
  if (vector == nullptr || length < 1) return -1;
  return static_cast<int>(std::max_element(vector, vector + length) - vector);
}

template <typename Sample>
Sample Largest(const Sample* vector, int length) {
  Sample largest = std::numeric_limits<Sample>::min();
  if (vector == nullptr) return largest;
  for (int i = 0; i < length; ++i) largest = std::max(largest, vector[i]);
  return largest;
}

template <typename Sample>
Sample Smallest(const Sample* vector, int length) {
  Sample smallest = std::numeric_limits<Sample>::max();
  if (vector == nullptr) return smallest;
  for (int i = 0; i < length; ++i) smallest = std::min(smallest, vector[i]);
  return smallest;
}

}  // namespace

namespace portable {

int16_t MaxAbsW16(const int16_t* vector, int length) {
  if (vector == nullptr || length < 1) return -1;
  int largest = 0;
  for (int i = 0; i < length; ++i) largest = std::max(largest, std::abs(int{vector[i]}));
  return static_cast<int16_t>(std::min(largest, int{INT16_MAX}));
}

int32_t MaxAbsW32(const int32_t* vector, int length) {
  if (vector == nullptr || length < 1) return -1;
  uint32_t largest = 0;
  for (int i = 0; i < length; ++i) {
    const uint32_t value = static_cast<uint32_t>(vector[i]);
    largest = std::max(largest, vector[i] < 0 ? 0 - value : value);
  }
  return static_cast<int32_t>(std::min(largest, uint32_t{INT32_MAX}));
}

int16_t MaxW16(const int16_t* vector, int length) { return Largest(vector, length); }
int32_t MaxW32(const int32_t* vector, int length) { return Largest(vector, length); }
int16_t MinW16(const int16_t* vector, int length) { return Smallest(vector, length); }
int32_t MinW32(const int32_t* vector, int length) { return Smallest(vector, length); }

int ScaleAndAddVectorsWithRound(const int16_t* in1, int16_t scale1, const int16_t* in2,
                                int16_t scale2, int shift, int16_t* out, int length) {
  if (in1 == nullptr || in2 == nullptr || out == nullptr || length <= 0 || shift < 0) return -1;
  const int32_t round = ShiftLeftW32(1, shift) >> 1;
  for (int i = 0; i < length; ++i) {
    const int32_t sum = in1[i] * scale1 + in2[i] * scale2 + round;
    out[i] = static_cast<int16_t>(ShiftRightW32(sum, shift));
  }
  return 0;
}

}  // namespace portable

int SplMaxIndexW16(const int16_t* vector, int length) { return MaxIndex(vector, length); }
int SplMaxIndexW32(const int32_t* vector, int length) { return MaxIndex(vector, length); }

int SplCopyFromEnd(const int16_t* in, int in_length, int samples, int16_t* out) {
  std::copy_n(in + in_length - samples, samples, out);
  return samples;
}

void SplFillW16(int16_t* vector, int16_t value, int length) { std::fill_n(vector, length, value); }
void SplFillW32(int32_t* vector, int32_t value, int length) { std::fill_n(vector, length, value); }

int SplZerosW16(int16_t* vector, int length) {
  SplFillW16(vector, 0, length);
  return length;
}

void SplShiftVectorW16(int16_t* out, int length, const int16_t* in, int shift) {
  for (int i = 0; i < length; ++i) out[i] = static_cast<int16_t>(ShiftRightW32(in[i], shift));
}

void SplShiftVectorW32ToW16(int16_t* out, int length, const int32_t* in, int shift) {
  for (int i = 0; i < length; ++i) out[i] = SaturateToInt16(ShiftRightW32(in[i], shift));
}

void SplScaleVectorShift(const int16_t* in, int16_t* out, int16_t gain, int length, int shift) {
  for (int i = 0; i < length; ++i) out[i] = static_cast<int16_t>((gain * in[i]) >> shift);
}

void SplScaleAndOffset(int16_t* out, const int16_t* in, int16_t gain, int32_t offset, int shift,
                       int length) {
  for (int i = 0; i < length; ++i) {
    out[i] = static_cast<int16_t>((in[i] * gain + offset) >> shift);
  }
}

void SplMultiplyElementwise(int16_t* out, const int16_t* a, const int16_t* b, int length,
                            int shift) {
  for (int i = 0; i < length; ++i) out[i] = static_cast<int16_t>((a[i] * b[i]) >> shift);
}

void AddInt16Saturated(int16_t* target, const int16_t* source, int length) {
  for (int i = 0; i < length; ++i) target[i] = SaturateToInt16(target[i] + source[i]);
}

}  // namespace OrvanRTC
