// What the detector measures in a frame: the energy of six bands.
#ifndef COMMON_AUDIO_VAD_VAD_FEATURES_H_
#define COMMON_AUDIO_VAD_VAD_FEATURES_H_

#include <cstdint>

namespace OrvanRTC {

// 80-250, 250-500, 500-1000, 1000-2000, 2000-3000 and 3000-4000 Hz.
constexpr int kVadChannels = 6;
constexpr int kVadMaxFrame = 240;      // samples at 8 kHz
constexpr int kVadMinTotalPower = 10;  // at or below, a frame is silent

struct VadFilterStates {
  int16_t split_upper[5];
  int16_t split_lower[5];
  int16_t high_pass[4];
};

// Log energies in Q4. Returns the total power, which is exact only up to kVadMinTotalPower.
int32_t CalculateVadFeatures(const int16_t* frame, int length, VadFilterStates* states,
                             int16_t* features);

// Halves the rate.
void VadDownsampleBy2(const int16_t* in, int length, int16_t* out, int32_t* state);

}  // namespace OrvanRTC

#endif  // COMMON_AUDIO_VAD_VAD_FEATURES_H_
