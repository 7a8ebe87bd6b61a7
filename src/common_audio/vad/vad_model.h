// The detector's judgement: two Gaussians for noise and two for speech in each band, which learn
// from every frame.
#ifndef COMMON_AUDIO_VAD_VAD_MODEL_H_
#define COMMON_AUDIO_VAD_VAD_MODEL_H_

#include <cstdint>

#include "common_audio/vad/vad_features.h"

namespace OrvanRTC {

constexpr int kVadGaussians = 2;
constexpr int kVadTrackedMinima = 16;

// Means and deviations in Q7.
struct VadMixture {
  int16_t means[kVadGaussians][kVadChannels];
  int16_t deviations[kVadGaussians][kVadChannels];
};

// The smallest energies of the last 100 frames, rising.
struct VadMinimum {
  int16_t ages[kVadTrackedMinima];
  int16_t values[kVadTrackedMinima];
  int16_t smoothed;
};

// Limits for one frame length.
struct VadThresholds {
  int16_t hangover_short;  // frames after a short burst of speech
  int16_t hangover_long;
  int16_t local;
  int16_t global;
};

struct VadModel {
  VadMixture noise;
  VadMixture speech;
  int32_t frame_counter;
  int16_t hangover;
  int16_t speech_frames;  // in a row, counted up to 6
  VadMinimum minima[kVadChannels];
};

void InitVadModel(VadModel* model);

// Above 0 for speech.
int DecideVad(VadModel* model, const int16_t* features, int32_t total_power,
              const VadThresholds& thresholds);

}  // namespace OrvanRTC

#endif  // COMMON_AUDIO_VAD_VAD_MODEL_H_
