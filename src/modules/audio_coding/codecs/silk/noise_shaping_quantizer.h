// The noise-shaping quantisers: turn the prefiltered frame into pulses while running the decoder's
// prediction. Integer arithmetic; the floating-point encoder's wrapper is SilkEnc_NsqWrapper.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_NOISE_SHAPING_QUANTIZER_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_NOISE_SHAPING_QUANTIZER_H_

#include <cstdint>

#include "modules/audio_coding/codecs/silk/tables.h"

namespace OrvanRTC {

struct SilkNsqState {
  int16_t output[2 * kSilkMaxFrame];             // the previous frame, then the current one
  int32_t shaping_Q10[2 * kSilkMaxFrame];        // long-term shaping history
  int32_t synthesis_Q14[32 + kSilkMaxSubframe];  // the first 32 carry over
  int32_t feedback_Q14[16];
  int32_t lf_ar_Q12;
  int32_t previous_lag;
  int32_t previous_inverse_gain_Q16;
};

// What one frame is quantised with. Coefficients beyond the orders in use are 0.
struct SilkNsqParameters {
  int32_t frame_length;
  int32_t subframe_length;
  int32_t lpc_order;
  int32_t shaping_order;            // even
  int32_t warping_Q16;              // 0 is off
  int32_t delayed_decision_states;  // 1, 2 or 4
  int32_t signal_type;
  int32_t offset_type;
  int32_t nlsf_interpolation;  // 0 to 4; 4 is none
  int32_t pitch_lags[4];
  int16_t prediction_Q12[2][16];
  int16_t ltp_Q14[4][5];
  int16_t shaping_Q13[4][16];
  int32_t harmonic_gain_Q14[4];
  int32_t tilt_Q14[4];
  int32_t lf_shaping_Q14[4];  // AR coefficient in the high, MA coefficient in the low 16 bits
  int32_t gains_Q16[4];
  int32_t lambda_Q10;
  int32_t ltp_scale_Q14;
};

void SilkEnc_Nsq(const SilkNsqParameters& parameters, int32_t seed, const int16_t* input,
                 SilkNsqState* state, int8_t* pulses);

// *seed becomes the initial seed of the path that won; it is what the decoder needs.
void SilkEnc_NsqDelayedDecision(const SilkNsqParameters& parameters, int32_t* seed,
                                const int16_t* input, SilkNsqState* state, int8_t* pulses);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_NOISE_SHAPING_QUANTIZER_H_
