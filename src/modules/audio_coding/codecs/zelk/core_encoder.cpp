#include "modules/audio_coding/codecs/zelk/core_encoder.h"

#include <algorithm>
#include <iterator>

namespace OrvanRTC {
namespace {

constexpr int32_t kLog70Hz_Q15 = 200844;

void ResetPrefilter(ZelkCoreEncoderState* state) {
  state->prefilter = {};
  state->prefilter.previous_lag = 100;
}

// With another complexity, filters of another length or another quantiser go on. What is left in
// their states from an earlier time would come out as a click.
void RestartNoiseShaping(ZelkCoreEncoderState* state) {
  SilkNsqState& nsq = state->nsq;
  std::fill(std::begin(nsq.shaping_Q10), std::end(nsq.shaping_Q10), 0);
  std::reverse_copy(nsq.synthesis_Q14 + 16, nsq.synthesis_Q14 + 32, nsq.feedback_Q14);
  nsq.lf_ar_Q12 = 0;
  state->error_feedback = {};
  ResetPrefilter(state);
}

// Brings the settings into effect, once per frame.
int ZelkEnc_Control(ZelkCoreEncoderState* state, const ZelkEncoderControl& control) {
  const int fs_kHz = SilkEnc_SelectInternalRate(state, control);
  if (SilkEnc_ResamplerChanges(*state, fs_kHz)) {
    SilkEnc_SetupResamplers(state, fs_kHz, state->analysis);
  }
  if (fs_kHz != state->fs_kHz) {
    SilkEnc_SetupSampleRate(state, fs_kHz);
    state->error_feedback = {};
    state->noise_shaping = {};
    state->prediction = {};
    ResetPrefilter(state);
  }
  const int32_t complexity = state->complexity;
  const int status = SilkEnc_ApplySettings(state, control, control.warping != 0);
  if (state->complexity != complexity) RestartNoiseShaping(state);
  return status;
}

}  // namespace

void ZelkEnc_Init(ZelkCoreEncoderState* state, ZelkEncoderControl* control) {
  *state = {};
  SilkEnc_ResetBase(state);
  state->high_pass_smoother1_Q15 = state->high_pass_smoother2_Q15 = kLog70Hz_Q15;
  SilkEnc_QueryControl(*state, control);
}

int ZelkEnc_Encode(ZelkCoreEncoderState* state, const ZelkEncoderControl& control,
                   const int16_t* input, int32_t sample_count, uint8_t* output, int32_t* byte_count,
                   int16_t* dtx_refresh) {
  int status = SilkEnc_BeginCall(state, control, sample_count);
  if (status == kSilkEncOk) status = ZelkEnc_Control(state, control);
  if (status == kSilkEncOk) status = SilkEnc_BeginInput(state, control, input, sample_count);
  if (status != kSilkEncOk) return status;

  int32_t packet_bytes = 0;
  while (SilkEnc_FillFrame(state, &input, &sample_count)) {
    // A frame that follows a complete packet begins the next one and writes nothing.
    int32_t frame_bytes = *byte_count;
    status = ZelkEnc_EncodeFrame(state, output, &frame_bytes, dtx_refresh);
    if (packet_bytes == 0) packet_bytes = frame_bytes;
  }
  *byte_count = state->dtx && state->in_dtx ? 0 : packet_bytes;
  return status;
}

}  // namespace OrvanRTC
