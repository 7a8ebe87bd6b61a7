// Codes one frame, and the redundant copy of it that follows the next packet.
#include <algorithm>

#include "modules/audio_coding/codecs/silk/constant_tables.h"
#include "modules/audio_coding/codecs/silk/integer_routines.h"
#include "modules/audio_coding/codecs/zelk/core_analysis.h"
#include "modules/audio_coding/codecs/zelk/core_encoder.h"
#include "modules/audio_coding/codecs/zelk/signal_routines.h"

namespace OrvanRTC {
namespace {

// Works on a copy, so that other gains or another seed do not reach the main frame, and quantises
// into a state and pulses of its own. It has to run before the main quantiser, which may change
// control.seed and moves state->nsq on.
void ZelkEnc_EncodeLbrr(ZelkCoreEncoderState* state, const ZelkFrameControl& control,
                        const int16_t* prefiltered) {
  if (!state->lbrr_enabled) return;
  ZelkFrameControl copy = control;
  if (SilkEnc_BeginLbrr(state, &copy, copy.nsq.gains_Q16)) {
    SilkEnc_NsqDelayedDecision(copy.nsq, &copy.seed, prefiltered, &state->lbrr_nsq,
                               state->lbrr_pulses);
  }
  SilkEnc_WriteLbrr(state, copy);
}

// Rebuilds the excitation as a decoder does and stores its levels.
void ZelkEnc_ExcitationLevels(const ZelkFrameControl& control, ZelkCoreEncoderState* state) {
  constexpr int32_t kFloor_Q30 = 10737418;  // 0.01
  const int32_t offset_Q10 = kSilkOffsets_Q10[control.signal_type][control.offset_type];
  const int length = state->subframe_length;
  const int8_t* pulse = state->pulses;
  int32_t seed = control.seed;
  for (int32_t& level_Q15 : state->excitation_levels_Q15) {
    int64_t energy_Q20 = 0;
    for (int i = 0; i < length; ++i, ++pulse) {
      seed = RAND(seed);
      const int32_t value = *pulse * 1024 + offset_Q10;
      const int64_t excitation_Q10 = SAT16(seed < 0 ? -value : value);
      energy_Q20 += excitation_Q10 * excitation_Q10;
      seed += *pulse;
    }
    // Q20 less 6 bits is Q14, times 1 / length in Q16 is Q30, whose root is Q15. The floor keeps
    // the level at about 0.1 or more, even without any excitation.
    const int64_t mean_Q30 = (energy_Q20 >> 6) * Inverse32VarQ(length, 16) + kFloor_Q30;
    level_Q15 = static_cast<int32_t>(SquareRoot(static_cast<uint64_t>(mean_Q30)));
  }
}

}  // namespace

// The analysis steps hand their results on through `control`, so their order is fixed. The frame
// coded lags the input by one subframe, which serves as look-ahead.
int ZelkEnc_EncodeFrame(ZelkCoreEncoderState* state, uint8_t* output, int32_t* byte_count,
                        int16_t* dtx_refresh) {
  const int frame_length = state->frame_length;
  const int kept = frame_length + state->subframe_length;
  ZelkFrameControl control{};
  control.seed = state->frame_counter++ & 3;

  ZelkEnc_Vad(state, &control, state->input);
  int16_t filtered[kSilkMaxFrame];
  ZelkEnc_HighPassVariableCutoff(state, control, filtered, state->input);
  // With frames of 320 and subframes of 80, new samples go to 400..719, and 320..639 are coded.
  SilkEnc_LowPassTransition(&state->transition, state->analysis + kept, filtered, frame_length);

  const int16_t* const x = state->analysis + frame_length;
  int16_t whitened[kSilkMaxPitchBuffer];
  const int16_t* const residual = whitened + frame_length;
  ZelkEnc_FindPitchLags(state, &control, whitened, x);
  ZelkEnc_NoiseShapeAnalysis(state, &control, residual, x);
  ZelkEnc_FindPredCoefs(state, &control, residual);
  ZelkEnc_ProcessGains(state, &control);
  SilkEnc_DescribeFrame(*state, control, &control.nsq);

  // Delayed decision takes a signal that the prefilter has shaped; the error-feedback quantiser
  // takes x itself and shapes the noise on its own.
  if (state->delayed_decision_states > 1) {
    int16_t prefiltered[kSilkMaxFrame];
    ZelkEnc_Prefilter(state, control, prefiltered, x);
    ZelkEnc_EncodeLbrr(state, control, prefiltered);
    SilkEnc_NsqDelayedDecision(control.nsq, &control.seed, prefiltered, &state->nsq, state->pulses);
  } else {
    ZelkEnc_EncodeLbrr(state, control, nullptr);
    ZelkEnc_NsqErrorFeedback(control, x, state);
  }
  // Needs the final pulses and the seed as the quantiser left it.
  ZelkEnc_ExcitationLevels(control, state);
  // Current frame and look-ahead move to the front as the next call's past.
  std::copy_n(x, kept, state->analysis);

  *dtx_refresh = SilkEnc_UpdateDtx(state);
  const int status = SilkEnc_WriteFrame(state, control, output, byte_count, nullptr);
  // Time the frame takes at the target rate, against the 20 ms that drain meanwhile: at 16000
  // bit/s, 40 bytes take 20 ms and change nothing, 60 bytes add 10.
  const int32_t sent_ms = 8000 * state->frame_bytes / state->target_rate;
  state->channel_buffer_ms = std::clamp(state->channel_buffer_ms + sent_ms - 20, 0, 100);
  return status;
}

}  // namespace OrvanRTC
