// Samples as 16-bit integers and as floats where 1 is full scale.
#ifndef MODULES_AUDIO_PROCESSING_SAMPLE_CONVERSION_H_
#define MODULES_AUDIO_PROCESSING_SAMPLE_CONVERSION_H_

#include <cstdint>

namespace OrvanRTC {

inline float SampleToFloat(int16_t sample) {
  return static_cast<float>(sample) * (sample > 0 ? 1.0f / 32767 : 1.0f / 32768);
}

// Rounds half away from zero and limits; NaN gives 0.
inline int16_t FloatToSample(float value) {
  if (value > 0) {
    return value >= 1 ? INT16_MAX : static_cast<int16_t>(value * 32767 + 0.5f);
  }
  if (value <= -1) return INT16_MIN;
  return value <= 0 ? static_cast<int16_t>(value * 32768 - 0.5f) : int16_t{0};
}

// The same for a value that is still on the scale of 16-bit samples.
inline int16_t RoundToSample(float value) {
  if (value >= 32766.5f) return INT16_MAX;
  if (value <= -32767.5f) return INT16_MIN;
  if (value > 0) return static_cast<int16_t>(value + 0.5f);
  return value <= 0 ? static_cast<int16_t>(value - 0.5f) : int16_t{0};
}

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_SAMPLE_CONVERSION_H_
