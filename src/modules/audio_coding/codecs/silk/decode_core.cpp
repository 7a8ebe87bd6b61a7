// Excitation, long-term and short-term synthesis of one frame.
#include <algorithm>

#include "modules/audio_coding/codecs/silk/constant_tables.h"
#include "modules/audio_coding/codecs/silk/decoder.h"
#include "modules/audio_coding/codecs/silk/integer_routines.h"
#include "modules/audio_coding/codecs/silk/long_term_state.h"

namespace OrvanRTC {
namespace {

// Scales each pulse to Q10, adds the offset for the frame's type and negates the sum when the
// pseudo-random seed is negative. Each pulse is also added to the seed, so a wrong pulse can
// change the signs of all samples after it.
void MakeExcitation(SilkDecoderState* state, const SilkFrameParams& params, const int32_t* pulses) {
  const int32_t offset = kSilkOffsets_Q10[params.signal_type][params.offset_type];
  int32_t seed = params.seed;
  for (int i = 0; i < state->frame_length; ++i) {
    seed = RAND(seed);
    const int32_t value = pulses[i] * 1024 + offset;
    state->excitation_Q10[i] = seed < 0 ? -value : value;
    seed += pulses[i];
  }
}

}  // namespace

void SilkShortTermSynthesis(int32_t* v_Q10, const int32_t* residual_Q10, const int16_t* a_Q12,
                            int32_t* lpc_state_Q14, int length, int order) {
  // The order arrives as a type, which makes the inner loop's bound a compile-time constant. Any
  // order other than 16 runs as 10.
  const auto synthesize = [&](auto constant_order) {
    for (int i = 0; i < length; ++i) {
      const int32_t* history = lpc_state_Q14 + kSilkMaxOrder + i - 1;
      int32_t v = residual_Q10[i];
      // Q14 times Q12, less the 16 bits that SMULWB drops, gives Q10 like the residual. The
      // history runs backwards from the newest sample, which for i = 0 is the last of the
      // carried-over entries.
      for (int j = 0; j < constant_order; ++j) v += SMULWB(history[-j], a_Q12[j]);
      v_Q10[i] = v;
      lpc_state_Q14[kSilkMaxOrder + i] = v << 4;
    }
  };
  if (order == 16) {
    synthesize(std::integral_constant<int, 16>());
  } else {
    synthesize(std::integral_constant<int, 10>());
  }
}

void SilkDecodeCore(SilkDecoderState* state, const SilkFrameParams& params, int16_t* out,
                    const int32_t* pulses) {
  const int frame_length = state->frame_length;
  const int subframe_length = state->subframe_length;
  const bool interpolated = params.nlsf_interpolation < 4;
  MakeExcitation(state, params, pulses);

  for (int k = 0; k < 4; ++k) {
    const int position = frame_length + k * subframe_length;
    const int16_t* lpc_Q12 = params.lpc_Q12[k >> 1];
    const int32_t gain_Q16 = params.gains_Q16[k];
    // The lower bound keeps zero out of the division. The cap lets the shift by 16 below fit into
    // 32 bits: 32767 << 16 is 2147418112.
    const int32_t inverse_gain_Q16 = std::min(Inverse32VarQ(std::max(gain_Q16, 1), 32), 32767);
    // Filter memories are held divided by the gain, so they must be rescaled when it changes. If
    // the inverse gain falls from 16384 to 8192, the factor is 32768 and the memories are halved.
    const int32_t gain_adjustment_Q16 =
        inverse_gain_Q16 == state->previous_inverse_gain_Q16
            ? 65536
            : Div32VarQ(inverse_gain_Q16, state->previous_inverse_gain_Q16, 16);

    bool voiced = params.signal_type == kSilkVoiced;
    int lag = params.pitch_lags[k];
    int16_t taps[5];
    std::copy_n(params.ltp_Q14[k], 5, taps);
    // loss_count still tells of the concealed frames here, because DecodeFrame clears it only
    // after this function.
    if (state->loss_count != 0 && state->last_good_signal_type == kSilkVoiced && !voiced && k < 2) {
      // Let the pitch of the concealed frames die away softly.
      voiced = true;
      lag = state->previous_pitch_lag;
      std::fill_n(taps, 5, int16_t{0});
      taps[2] = 4096;
    }

    if (voiced) {
      // Subframe 0 rebuilds the history from past output, and so does subframe 2 when the halves
      // of the frame have different coefficients. That second rebuild needs the output of
      // subframes 0 and 1, so each subframe must be stored before the next begins.
      if ((k & (interpolated ? 1 : 3)) == 0) {
        const int32_t scale =
            k == 0 ? (inverse_gain_Q16 * params.ltp_scale_Q14) << 2 : inverse_gain_Q16 << 16;
        RebuildLongTermState(state->ltp_Q16 + position, scale, state->output, position, lpc_Q12,
                             state->lpc_order, lag);
      } else if (gain_adjustment_Q16 != 65536) {
        // Starts at the oldest sample that the five taps reach, lag + 2 before the subframe.
        for (int i = position - lag - 2; i < position; ++i) {
          state->ltp_Q16[i] = SMULWW(gain_adjustment_Q16, state->ltp_Q16[i]);
        }
      }
    }
    for (int i = 0; i < kSilkMaxOrder; ++i) {
      state->lpc_Q14[i] = SMULWW(gain_adjustment_Q16, state->lpc_Q14[i]);
    }
    state->previous_inverse_gain_Q16 = inverse_gain_Q16;

    const int32_t* excitation = state->excitation_Q10 + k * subframe_length;
    int32_t residual[kSilkMaxSubframe];
    if (voiced) {
      for (int i = 0; i < subframe_length; ++i) {
        const int32_t* past = state->ltp_Q16 + position + i - lag + 2;
        int32_t prediction_Q14 = 0;
        for (int j = 0; j < 5; ++j) prediction_Q14 += SMULWB(past[-j], taps[j]);
        // The prediction goes from Q14 to Q10 to match the excitation; the sum is then stored in
        // Q16 for later samples, which may lie within the same subframe.
        residual[i] = excitation[i] + RSHIFT_ROUND(prediction_Q14, 4);
        state->ltp_Q16[position + i] = residual[i] << 6;
      }
      excitation = residual;
    }

    int32_t synthesis[kSilkMaxSubframe];
    SilkShortTermSynthesis(synthesis, excitation, lpc_Q12, state->lpc_Q14, subframe_length,
                           state->lpc_order);
    // The last 16 samples become the history of the next subframe, or of the next frame.
    std::copy_n(state->lpc_Q14 + subframe_length, kSilkMaxOrder, state->lpc_Q14);
    for (int i = 0; i < subframe_length; ++i) {
      state->output[position + i] = SAT16(RSHIFT_ROUND(SMULWW(synthesis[i], gain_Q16), 10));
    }
  }
  std::copy_n(state->output + frame_length, frame_length, out);
}

}  // namespace OrvanRTC
