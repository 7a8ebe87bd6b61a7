// The voice estimator inside the gain control: how far the level of 10 ms lies above what is usual.
#ifndef MODULES_AUDIO_PROCESSING_AGC_AGC_VAD_H_
#define MODULES_AUDIO_PROCESSING_AGC_AGC_VAD_H_

#include <cstdint>

#include "common_audio/signal_processing/signal_processing.h"

namespace OrvanRTC {

// Levels count 2048 for every doubling of the energy, in Q10.
struct AgcVad {
  int32_t high_pass_state = 0;
  int32_t log_ratio = 0;  // Q10, -2048..2048; above 0 the sound is louder than usual
  int32_t mean_long_term = 15 << 10;
  int32_t variance_long_term = 500;  // Q8
  int32_t deviation_long_term = 0;   // Q10
  int32_t mean_short_term = 15 << 10;
  int32_t variance_short_term = 500;  // Q8
  int32_t deviation_short_term = 0;   // Q10
  int32_t updates = 3;                // up to 250
  int32_t downsampling_state[kSplByTwoStateSize] = {};
};

// 10 ms: 80 samples at 8 kHz or 160 at 16 kHz.
void AgcVad_Process(AgcVad* vad, const int16_t* samples, int32_t count);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AGC_AGC_VAD_H_
