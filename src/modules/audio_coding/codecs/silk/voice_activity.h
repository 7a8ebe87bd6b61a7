// The encoders' voice activity detector: speech activity, quality of four bands, spectral tilt.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_VOICE_ACTIVITY_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_VOICE_ACTIVITY_H_

#include <cstdint>

namespace OrvanRTC {

struct SilkVadState {
  int32_t filter_bank[3][2];
  int32_t last_subframe_energy[4];
  int32_t smoothed_ratio_Q8[4];
  int32_t noise_level[4];
  int32_t inverse_noise_level[4];
  int32_t noise_bias[4];
  int32_t counter;
  int16_t high_pass_memory;
};

struct SilkVadResult {
  int32_t activity_Q8;     // 0 to 255
  int32_t quality_Q15[4];  // by band, lowest first
  int32_t tilt_Q15;
  int32_t snr_dB_Q7;
};

void SilkVadInit(SilkVadState* state);
// Takes 20 ms at 8 to 24 kHz.
void SilkVad(SilkVadState* state, const int16_t* input, int frame_length, SilkVadResult* result);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_VOICE_ACTIVITY_H_
