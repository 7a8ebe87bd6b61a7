// Mean level of sound since the last reading: 127 is full scale, and 1 a decibel.
#ifndef MODULES_AUDIO_PROCESSING_LOUDNESS_METER_H_
#define MODULES_AUDIO_PROCESSING_LOUDNESS_METER_H_

#include <cstdint>

namespace OrvanRTC {

class LoudnessMeter {
 public:
  void Add(double sum_of_squares, int32_t count) {
    sum_of_squares_ += sum_of_squares;
    count_ += count;
  }
  // Leaves out blocks that are too quiet to be meant.
  void AddBlock(const int16_t* samples, int32_t count);
  // Bin 0 and the last one stand for themselves, the others also for their mirror images.
  void AddSpectrum(const float* magnitudes, int32_t count);

  int32_t TakeLevel();  // 0..127; starts anew

 private:
  double sum_of_squares_ = 0;
  int64_t count_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_LOUDNESS_METER_H_
