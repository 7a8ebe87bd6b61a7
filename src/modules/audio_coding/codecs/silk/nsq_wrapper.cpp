// Takes a frame from the floating-point analysis to the integer quantisers.
#include <algorithm>

#include "modules/audio_coding/codecs/silk/constant_tables.h"
#include "modules/audio_coding/codecs/silk/encoder_analysis.h"
#include "modules/audio_coding/codecs/silk/float_routines.h"

namespace OrvanRTC {
namespace {

// The largest single-precision value whose integer the quantisers take.
constexpr float kMaxGain_Q16 = 2147483008.0f;

template <typename Integer>
void ToFixed(Integer* out, const float* in, int count, float scale) {
  // Nothing saturates here, so the scaled value has to fit Integer. The scale is two to the power
  // of the Q format: 0.5 at 4096 becomes 2048.
  for (int i = 0; i < count; ++i) out[i] = static_cast<Integer>(SilkRoundToInt(in[i] * scale));
}

}  // namespace

// Scales the floating-point controls to integers, then runs one of two quantisers over the frame.
// `lbrr` switches both the quantiser state and the pulse buffer, so that coding the frame a second
// time leaves the main stream's history alone.
void SilkEnc_NsqWrapper(SilkEncoderState* state, SilkFrameControl* control,
                        const float* prefiltered, bool lbrr) {
  SilkNsqParameters parameters = {};
  SilkEnc_DescribeFrame(*state, *control, &parameters);
  for (int half = 0; half < 2; ++half) {
    ToFixed(parameters.prediction_Q12[half], control->prediction[half], state->lpc_order, 4096.0f);
  }
  for (int k = 0; k < 4; ++k) {
    ToFixed(parameters.shaping_Q13[k], control->shaping_ar2[k], state->shaping_order, 8192.0f);
    ToFixed(parameters.ltp_Q14[k], control->ltp[k], 5, 16384.0f);
    // Two 16-bit coefficients share a word, the autoregressive one on top. The mask keeps the sign
    // bits of a negative lower half out of the upper one: 0.5 and -0.25 give 0x2000F000.
    parameters.lf_shaping_Q14[k] = (SilkRoundToInt(control->lf_ar[k] * 16384.0f) << 16) |
                                   (SilkRoundToInt(control->lf_ma[k] * 16384.0f) & 0xFFFF);
    // Clamped while still a float, because a gain of 32768 would scale to 2^31, which int32_t
    // cannot hold.
    parameters.gains_Q16[k] =
        SilkRoundToInt(std::clamp(control->gains[k] * 65536.0f, -kMaxGain_Q16, kMaxGain_Q16));
  }
  ToFixed(parameters.tilt_Q14, control->tilt, 4, 16384.0f);
  ToFixed(parameters.harmonic_gain_Q14, control->harmonic_gain, 4, 16384.0f);
  parameters.lambda_Q10 = SilkRoundToInt(control->lambda * 1024.0f);
  // The index is chosen on the voiced path of SilkEnc_FindPredCoefs, so it is not read for other
  // frames.
  if (control->signal_type == kSilkVoiced) {
    parameters.ltp_scale_Q14 = kSilkLtpScales_Q14[control->ltp_scale_index];
  }

  int16_t input[kSilkMaxFrame];
  SilkFloatToInt16(input, prefiltered, state->frame_length);
  SilkNsqState* nsq = lbrr ? &state->lbrr_nsq : &state->nsq;
  int8_t* pulses = lbrr ? state->lbrr_pulses : state->pulses;
  // The delayed-decision quantiser gets the seed by pointer and can replace it; the plain one
  // takes it by value.
  if (state->delayed_decision_states > 1 || state->warping_Q16 > 0) {
    SilkEnc_NsqDelayedDecision(parameters, &control->seed, input, nsq, pulses);
  } else {
    SilkEnc_Nsq(parameters, control->seed, input, nsq, pulses);
  }
}

}  // namespace OrvanRTC
