// First looks at the core encoder's input: speech activity, and the high-pass that follows the
// pitch.
#include <algorithm>

#include "modules/audio_coding/codecs/silk/integer_routines.h"
#include "modules/audio_coding/codecs/zelk/core_analysis.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kLog80Hz_Q7 = 809;
constexpr int32_t kMinCutoffHz = 80;
constexpr int32_t kMaxCutoffHz = 150;

void FollowPitch(ZelkCoreEncoderState* state, int32_t quality_Q15) {
  const int32_t pitch_Hz_Q16 = state->fs_kHz * 65536000 / state->previous_lag;
  int32_t log_pitch_Q7 = ApproxLog2(pitch_Hz_Q16) - 2048;
  const int32_t squared_Q16 = SMULWB(quality_Q15 << 2, quality_Q15);
  // + 0.5 (0.6 - quality) - quality^2 (log2 pitch - log2 80)
  log_pitch_Q7 += ((19661 - quality_Q15) >> 9) - SMULWB(squared_Q16, log_pitch_Q7 - kLog80Hz_Q7);
  int32_t delta_Q7 = log_pitch_Q7 - (state->high_pass_smoother1_Q15 >> 8);
  if (delta_Q7 < 0) delta_Q7 *= 3;           // quick to let a lower voice through
  delta_Q7 = std::clamp(delta_Q7, -51, 51);  // 0.4 octaves
  state->high_pass_smoother1_Q15 += SMULWB(2 * state->speech_activity_Q8 * delta_Q7, 6554);
}

}  // namespace

void ZelkEnc_Vad(ZelkCoreEncoderState* state, ZelkFrameControl* control, const int16_t* input) {
  SilkVadResult result;
  SilkVad(&state->vad, input, state->frame_length, &result);
  state->speech_activity_Q8 = result.activity_Q8;
  std::copy_n(result.quality_Q15, 4, control->band_quality_Q15);
  control->input_tilt_Q15 = result.tilt_Q15;
}

void ZelkEnc_HighPassVariableCutoff(ZelkCoreEncoderState* state, const ZelkFrameControl& control,
                                    int16_t* out, const int16_t* in) {
  if (state->previous_signal_type == kSilkVoiced) FollowPitch(state, control.band_quality_Q15[0]);
  state->high_pass_smoother2_Q15 +=
      SMULWB(state->high_pass_smoother1_Q15 - state->high_pass_smoother2_Q15, 983);
  const int32_t cutoff_Hz =
      std::clamp(Log2Lin(state->high_pass_smoother2_Q15 >> 8), kMinCutoffHz, kMaxCutoffHz);

  const int32_t cutoff_Q19 = 1482 * cutoff_Hz / state->fs_kHz;  // 0.45 of it, in radians
  // A double zero at 0 Hz, and poles at radius r = 1 - 0.92 cutoff.
  const int32_t r_Q28 = (1 << 28) - 471 * cutoff_Q19;
  const int32_t r_Q22 = r_Q28 >> 6;
  const int32_t b_Q28[3] = {r_Q28, -2 * r_Q28, r_Q28};
  const int32_t a_Q28[2] = {SMULWW(r_Q22, SMULWW(cutoff_Q19, cutoff_Q19) - (2 << 22)),
                            SMULWW(r_Q22, r_Q22)};
  Silk_BiquadAlt(in, b_Q28, a_Q28, state->high_pass_filter, out, state->frame_length);
}

}  // namespace OrvanRTC
