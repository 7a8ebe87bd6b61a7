// First looks at the encoder's input: speech activity, and the high-pass that follows the pitch.
#include <algorithm>
#include <cmath>

#include "modules/audio_coding/codecs/silk/encoder_analysis.h"
#include "modules/audio_coding/codecs/silk/float_routines.h"
#include "modules/audio_coding/codecs/silk/integer_routines.h"

namespace OrvanRTC {
namespace {

constexpr float kMinCutoffHz = 80.0f;
constexpr float kMaxCutoffHz = 150.0f;
constexpr float kPi = 3.14159265f;

void FollowPitch(SilkEncoderState* state, float quality) {
  float log_pitch = std::log2(1000.0f * static_cast<float>(state->fs_kHz) /
                              static_cast<float>(state->previous_lag));
  log_pitch -= quality * quality * (log_pitch - std::log2(kMinCutoffHz));
  log_pitch += 0.5f * (0.6f - quality);
  float delta = log_pitch - state->high_pass_smoother1;
  if (delta < 0) delta *= 3.0f;  // quick to let a lower voice through
  delta = std::clamp(delta, -0.4f, 0.4f);
  state->high_pass_smoother1 += 0.1f * state->speech_activity * delta;
}

}  // namespace

void SilkEnc_Vad(SilkEncoderState* state, SilkFrameControl* control, const int16_t* input) {
  SilkVadResult result;
  SilkVad(&state->vad, input, state->frame_length, &result);
  state->speech_activity_Q8 = result.activity_Q8;
  state->speech_activity = static_cast<float>(result.activity_Q8) / 256.0f;
  for (int b = 0; b < 4; ++b) {
    control->band_quality[b] = static_cast<float>(result.quality_Q15[b]) / 32768.0f;
  }
  control->input_tilt = static_cast<float>(result.tilt_Q15) / 32768.0f;
}

void SilkEnc_HighPassVariableCutoff(SilkEncoderState* state, const SilkFrameControl& control,
                                    int16_t* out, const int16_t* in) {
  if (state->previous_signal_type == kSilkVoiced) FollowPitch(state, control.band_quality[0]);
  state->high_pass_smoother2 += 0.015f * (state->high_pass_smoother1 - state->high_pass_smoother2);
  const float cutoff_Hz =
      std::clamp(std::exp2(state->high_pass_smoother2), kMinCutoffHz, kMaxCutoffHz);

  const float cutoff =
      0.45f * 2.0f * kPi * cutoff_Hz / (1000.0f * static_cast<float>(state->fs_kHz));
  const float r = 1.0f - 0.92f * cutoff;
  constexpr float kQ28 = 268435456.0f;
  const int32_t b_Q28[3] = {SilkRoundToInt(r * kQ28), SilkRoundToInt(-2.0f * r * kQ28),
                            SilkRoundToInt(r * kQ28)};
  const int32_t a_Q28[2] = {SilkRoundToInt(-2.0f * r * (1.0f - 0.5f * cutoff * cutoff) * kQ28),
                            SilkRoundToInt(r * r * kQ28)};
  Silk_BiquadAlt(in, b_Q28, a_Q28, state->high_pass_filter, out, state->frame_length);
}

}  // namespace OrvanRTC
