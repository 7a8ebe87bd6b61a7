// Fits the gains to the energy that the predictors leave, and weighs rate against distortion.
#include <algorithm>

#include "modules/audio_coding/codecs/silk/constant_tables.h"
#include "modules/audio_coding/codecs/silk/gain_quantizer.h"
#include "modules/audio_coding/codecs/silk/integer_routines.h"
#include "modules/audio_coding/codecs/zelk/core_analysis.h"

namespace OrvanRTC {
namespace {

// Gains fall by four levels a subframe at most. After a click they stay far above the signal, and a
// sharp shaping filter would raise the noise of such steps above the click itself.
constexpr int64_t kMostExcessGain = 4;

void SoftenShaping(int16_t* shaping_Q13, int order, int32_t wanted_gain, int32_t quantized_gain) {
  const int64_t chirp_Q16 = (kMostExcessGain * wanted_gain << 16) / quantized_gain;
  if (chirp_Q16 < 65536) BwExpand(shaping_Q13, order, static_cast<int32_t>(chirp_Q16));
}

// value with q fractional bits as an integer.
int32_t RoundToInteger(int32_t value, int q) {
  if (q >= 32) return 0;
  if (q > 0) return RSHIFT_ROUND(value, q);
  return SaturateToInt32(int64_t{value} * (int64_t{1} << std::min(-q, 31)));
}

// The root of gain^2 + energy, saturated.
int32_t AddEnergy(int32_t gain_Q16, int32_t energy) {
  const int32_t sum = AddSaturated(energy, SMMUL(gain_Q16, gain_Q16));
  if (sum < INT16_MAX) {
    const int32_t sum_Q16 = (energy << 16) + SMULWW(gain_Q16, gain_Q16);
    return SaturateToInt32(int64_t{SqrtApprox(sum_Q16)} << 8);
  }
  return SaturateToInt32(int64_t{SqrtApprox(sum)} << 16);
}

}  // namespace

void ZelkEnc_ProcessGains(ZelkCoreEncoderState* state, ZelkFrameControl* control) {
  SilkNsqParameters& nsq = control->nsq;
  const bool voiced = control->signal_type == kSilkVoiced;
  if (voiced) {
    // 1 - sigmoid((coding gain - 12) / 4) / 2
    const int32_t cut = -SigmoidQ15(RSHIFT_ROUND(control->ltp_coding_gain_Q7 - 1536, 4));
    for (int32_t& gain_Q16 : nsq.gains_Q16) gain_Q16 = SMLAWB(gain_Q16, gain_Q16, cut);
  }
  // Where prediction fails, the pulses must reach further: 2^(0.33 (21 - SNR)) per sample.
  const int32_t share_Q16 =
      Log2Lin(SMULWB(8960 - control->current_snr_Q7, 21627)) / state->subframe_length;
  for (int k = 0; k < 4; ++k) {
    const int32_t energy = SMULWW(control->residual_energy[k], share_Q16);
    nsq.gains_Q16[k] =
        AddEnergy(nsq.gains_Q16[k], RoundToInteger(energy, control->residual_energy_q[k]));
  }
  int32_t wanted_Q16[4];
  std::copy_n(nsq.gains_Q16, 4, wanted_Q16);
  SilkEnc_QuantizeGains(control->gain_indices, nsq.gains_Q16, &state->last_gain_index,
                        state->frames_in_packet > 0);
  for (int k = 0; k < 4; ++k) {
    SoftenShaping(nsq.shaping_Q13[k], state->shaping_order, wanted_Q16[k], nsq.gains_Q16[k]);
  }

  if (voiced) {
    control->offset_type =
        control->ltp_coding_gain_Q7 + (control->input_tilt_Q15 >> 8) > 128 ? 0 : 1;
  }
  // 1.2 - 0.05 paths - 0.3 activity - 0.2 input quality - 0.1 coding quality + 1.5 offset
  nsq.lambda_Q10 =
      1229 - 50 * state->delayed_decision_states + SMULWB(-78642, state->speech_activity_Q8) +
      SMULWB(-818, control->input_quality_Q14) + SMULWB(-409, control->coding_quality_Q14) +
      SMULWB(98304, kSilkOffsets_Q10[control->signal_type][control->offset_type]);
}

}  // namespace OrvanRTC
