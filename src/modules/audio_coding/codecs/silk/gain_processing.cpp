// Fits the gains to the energy that the predictors leave, and weighs rate against distortion.
#include <algorithm>
#include <cmath>

#include "modules/audio_coding/codecs/silk/constant_tables.h"
#include "modules/audio_coding/codecs/silk/encoder_analysis.h"
#include "modules/audio_coding/codecs/silk/float_routines.h"
#include "modules/audio_coding/codecs/silk/gain_quantizer.h"

namespace OrvanRTC {
namespace {

// Gains fall by four levels a subframe at most. After a click they stay far above the signal, and a
// sharp shaping filter would raise the noise of such steps above the click itself.
constexpr float kMostExcessGain = 4.0f;

void SoftenShaping(float* shaping, int order, float wanted_gain, float quantized_gain) {
  const float chirp = kMostExcessGain * wanted_gain / quantized_gain;
  if (chirp < 1.0f) SilkBandwidthExpand(shaping, order, chirp);
}

}  // namespace

void SilkEnc_ProcessGains(SilkEncoderState* state, SilkFrameControl* control) {
  const bool voiced = control->signal_type == kSilkVoiced;
  if (voiced) {
    const float factor = 1.0f - 0.5f * SilkSigmoid(0.25f * (control->ltp_coding_gain - 12.0f));
    for (float& gain : control->gains) gain *= factor;
  }

  // Where prediction fails, the pulses must reach further.
  const float share = std::exp2(0.33f * (21.0f - control->current_snr_dB)) /
                      static_cast<float>(state->subframe_length);
  float wanted[4];
  int32_t gains_Q16[4];
  for (int k = 0; k < 4; ++k) {
    wanted[k] = std::min(
        std::sqrt(control->gains[k] * control->gains[k] + control->residual_energy[k] * share),
        32767.0f);
    gains_Q16[k] = static_cast<int32_t>(wanted[k] * 65536.0f);
  }
  SilkEnc_QuantizeGains(control->gain_indices, gains_Q16, &state->last_gain_index,
                        state->frames_in_packet > 0);
  for (int k = 0; k < 4; ++k) {
    control->gains[k] = static_cast<float>(gains_Q16[k]) / 65536.0f;
    SoftenShaping(control->shaping_ar2[k], state->shaping_order, wanted[k], control->gains[k]);
  }

  if (voiced) control->offset_type = control->ltp_coding_gain + control->input_tilt > 1.0f ? 0 : 1;

  const float offset = kSilkOffsets_Q10[control->signal_type][control->offset_type];
  control->lambda = 1.2f - 0.05f * static_cast<float>(state->delayed_decision_states) -
                    0.3f * state->speech_activity - 0.2f * control->input_quality -
                    0.1f * control->coding_quality + 1.5f * offset / 1024.0f;
}

}  // namespace OrvanRTC
