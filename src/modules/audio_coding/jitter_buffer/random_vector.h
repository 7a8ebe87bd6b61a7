// Noise samples with unit variance in Q13.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_RANDOM_VECTOR_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_RANDOM_VECTOR_H_

#include <cstdint>

namespace OrvanRTC {

class RandomVector {
 public:
  static constexpr int kTableSize = 256;
  static const int16_t kTable[kTableSize];

  void Reset();
  void Generate(int length, int16_t* output);
  void AddToIncrement(int16_t increase);
  void ResetIncrement() { increment_ = 1; }

 private:
  uint32_t seed_ = 777;
  int16_t increment_ = 1;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_RANDOM_VECTOR_H_
