// Codes one frame, and the redundant copy of it that follows the next packet.
#include <algorithm>

#include "modules/audio_coding/codecs/silk/encoder_analysis.h"
#include "modules/audio_coding/codecs/silk/float_routines.h"
#include "modules/audio_coding/codecs/silk/silk_encoder.h"

namespace OrvanRTC {
namespace {

// Puts the frame behind the look-ahead of the analysis buffer. The faint signal that is added keeps
// silence from decaying into denormal numbers.
void AppendToAnalysisBuffer(SilkEncoderState* state, const int16_t* frame) {
  constexpr float kFaint[8] = {1e-6f, 1e-6f, -1e-6f, -1e-6f, 1e-6f, 1e-6f, -1e-6f, -1e-6f};
  // The buffer starts with one past frame and the 5 ms look-ahead. At 16 kHz the new samples go to
  // 400 and end at 720, which is 45 ms.
  float* to = state->analysis + state->frame_length + state->subframe_length;
  SilkInt16ToFloat(to, frame, state->frame_length);
  for (int i = 0; i < 8; ++i) to[i * state->frame_length / 8] += kFaint[i];
}

void SilkEnc_EncodeLbrr(SilkEncoderState* state, SilkFrameControl* control,
                        const float* prefiltered) {
  if (!state->lbrr_enabled) return;
  // Works on a copy so that the raised gain index and the gains of the redundant version do not
  // reach the frame itself.
  SilkFrameControl copy = *control;
  int32_t gains_Q16[4];
  if (SilkEnc_BeginLbrr(state, &copy, gains_Q16)) {
    for (int k = 0; k < 4; ++k) copy.gains[k] = static_cast<float>(gains_Q16[k]) / 65536.0f;
    SilkEnc_NsqWrapper(state, &copy, prefiltered, true);
    control->seed = copy.seed;  // the frame itself starts from the copy's
  }
  SilkEnc_WriteLbrr(state, copy);
}

}  // namespace

int SilkEnc_EncodeFrame(SilkEncoderState* state, uint8_t* output, int32_t* byte_count,
                        int32_t* primary_bytes) {
  if (primary_bytes != nullptr) *primary_bytes = 0;
  SilkFrameControl control{};
  // The seed runs through 0 to 3.
  control.seed = state->frame_counter++ & 3;

  SilkEnc_Vad(state, &control, state->input);
  int16_t filtered[kSilkMaxFrame];
  SilkEnc_HighPassVariableCutoff(state, control, filtered, state->input);
  SilkEnc_LowPassTransition(&state->transition, filtered, filtered, state->frame_length);
  AppendToAnalysisBuffer(state, filtered);

  // The coded frame starts one frame into the buffer, so its last sample lies 5 ms before the
  // newest input. `residual` uses the same offset and stays aligned with it.
  const float* x = state->analysis + state->frame_length;
  float whitened[kSilkMaxPitchBuffer];
  const float* residual = whitened + state->frame_length;
  float prefiltered[kSilkMaxFrame];
  SilkEnc_FindPitchLags(state, &control, whitened, x);
  SilkEnc_NoiseShapeAnalysis(state, &control, residual, x);
  SilkEnc_Prefilter(state, control, prefiltered, x);
  SilkEnc_FindPredCoefs(state, &control, residual);
  SilkEnc_ProcessGains(state, &control);
  // Comes before the frame's own quantization, because the copy starts from the quantizer state
  // that this would change.
  SilkEnc_EncodeLbrr(state, &control, prefiltered);
  SilkEnc_NsqWrapper(state, &control, prefiltered, false);
  // Moves the coded frame and the look-ahead to the front, where the next call expects its
  // history.
  std::copy_n(x, state->frame_length + state->subframe_length, state->analysis);

  // The vad_flag set here is what SilkEnc_SelectInternalRate() takes as a pause before the next
  // frame.
  SilkEnc_UpdateDtx(state);
  const int status = SilkEnc_WriteFrame(state, control, output, byte_count, primary_bytes);
  const float sent_ms =
      8000.0f * static_cast<float>(state->frame_bytes) / static_cast<float>(state->target_rate);
  // Tracks how far sending lags behind: 50 bytes at 20000 bit/s take 20 ms, just what one frame
  // drains, so the level stays.
  state->channel_buffer_ms = std::clamp(state->channel_buffer_ms + sent_ms - 20.0f, 0.0f, 100.0f);
  return status;
}

}  // namespace OrvanRTC
