// Takes a frame from the floating-point analysis to the integer quantisers.
#include <algorithm>

#include "modules/audio_coding/codecs/silk/constant_tables.h"
#include "modules/audio_coding/codecs/silk/float_routines.h"
#include "modules/audio_coding/codecs/silk/silk_encoder_state.h"

namespace OrvanRTC {
namespace {

// The largest single-precision value whose integer the quantisers take.
constexpr float kMaxGain_Q16 = 2147483008.0f;

template <typename Integer>
void ToFixed(Integer* out, const float* in, int count, float scale) {
  for (int i = 0; i < count; ++i) out[i] = static_cast<Integer>(SilkRoundToInt(in[i] * scale));
}

}  // namespace

void SilkEnc_NsqWrapper(SilkEncoderState* state, SilkFrameControl* control,
                        const float* prefiltered, int8_t* pulses, bool lbrr) {
  SilkNsqParameters parameters = {};
  parameters.frame_length = state->frame_length;
  parameters.subframe_length = state->subframe_length;
  parameters.lpc_order = state->lpc_order;
  parameters.shaping_order = state->shaping_order;
  parameters.warping_Q16 = state->warping_Q16;
  parameters.delayed_decision_states = state->delayed_decision_states;
  parameters.signal_type = control->signal_type;
  parameters.offset_type = control->offset_type;
  parameters.nlsf_interpolation = control->nlsf_interpolation;
  std::copy_n(control->pitch_lags, 4, parameters.pitch_lags);
  for (int half = 0; half < 2; ++half) {
    ToFixed(parameters.prediction_Q12[half], control->prediction[half], state->lpc_order, 4096.0f);
  }
  for (int k = 0; k < 4; ++k) {
    ToFixed(parameters.shaping_Q13[k], control->shaping_ar2[k], state->shaping_order, 8192.0f);
    ToFixed(parameters.ltp_Q14[k], control->ltp[k], 5, 16384.0f);
    parameters.lf_shaping_Q14[k] = (SilkRoundToInt(control->lf_ar[k] * 16384.0f) << 16) |
                                   (SilkRoundToInt(control->lf_ma[k] * 16384.0f) & 0xFFFF);
    parameters.gains_Q16[k] =
        SilkRoundToInt(std::clamp(control->gains[k] * 65536.0f, -kMaxGain_Q16, kMaxGain_Q16));
  }
  ToFixed(parameters.tilt_Q14, control->tilt, 4, 16384.0f);
  ToFixed(parameters.harmonic_gain_Q14, control->harmonic_gain, 4, 16384.0f);
  parameters.lambda_Q10 = SilkRoundToInt(control->lambda * 1024.0f);
  if (control->signal_type == kSilkVoiced) {
    parameters.ltp_scale_Q14 = kSilkLtpScales_Q14[control->ltp_scale_index];
  }

  int16_t input[kSilkMaxFrame];
  SilkFloatToInt16(input, prefiltered, state->frame_length);
  SilkNsqState* nsq = lbrr ? &state->lbrr_nsq : &state->nsq;
  if (state->delayed_decision_states > 1 || state->warping_Q16 > 0) {
    SilkEnc_NsqDelayedDecision(parameters, &control->seed, input, nsq, pulses);
  } else {
    SilkEnc_Nsq(parameters, control->seed, input, nsq, pulses);
  }
}

}  // namespace OrvanRTC
