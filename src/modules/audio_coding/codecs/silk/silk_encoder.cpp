/*
 * Drives the encoder: each call validates and applies the settings, takes in samples, and encodes
 * the frames that become full. A change of internal rate is handled before new input is accepted,
 * so the analysis history is converted and rate-dependent memories are cleared first. SilkEnc_Init
 * must precede the first call.
 */
#include "modules/audio_coding/codecs/silk/silk_encoder.h"

#include <cmath>
#include <initializer_list>

#include "modules/audio_coding/codecs/silk/encoder_analysis.h"
#include "modules/audio_coding/codecs/silk/float_routines.h"

namespace OrvanRTC {
namespace {

// Reads state->fs_kHz as the old rate, so it must run while that still holds. Going from 8 to 12
// kHz, 360 samples go in and 540 are read back.
void CarryAnalysisBufferOver(SilkEncoderState* state, int fs_kHz) {
  int16_t buffered[45 * 24] = {};  // 45 ms
  SilkFloatToInt16(buffered, state->analysis, 45 * state->fs_kHz);
  SilkEnc_SetupResamplers(state, fs_kHz, buffered);
  SilkInt16ToFloat(state->analysis, buffered, 45 * fs_kHz);
}

// Brings the settings into effect, once per frame.
int SilkEnc_Control(SilkEncoderState* state, const SilkEncoderControl& control) {
  const int fs_kHz = SilkEnc_SelectInternalRate(state, control);
  if (SilkEnc_ResamplerChanges(*state, fs_kHz)) CarryAnalysisBufferOver(state, fs_kHz);
  if (fs_kHz != state->fs_kHz) {
    SilkEnc_SetupSampleRate(state, fs_kHz);
    for (int type : {kSilkVoiced, kSilkUnvoiced}) {
      SilkFillFloatNlsfCodebook(&state->float_codebooks[type], state->nlsf_codebooks[type]);
    }
    // These memories hold samples and lags of the old rate, so they start afresh; previous_lag is
    // set after the clearing that would erase it.
    state->noise_shaping = {};
    state->prediction = {};
    state->prefilter = {};
    state->prefilter.previous_lag = 100;
  }
  return SilkEnc_ApplySettings(state, control, false);
}

}  // namespace

void SilkEnc_Init(SilkEncoderState* state, SilkEncoderControl* control) {
  *state = {};
  SilkEnc_ResetBase(state);
  state->high_pass_smoother1 = state->high_pass_smoother2 = std::log2(70.0f);
  SilkEnc_QueryControl(*state, control);
}

// On entry *byte_count is the room in output; on return it is the packet size, or 0 when no packet
// was completed. If a setup step fails, this function leaves it alone.
int SilkEnc_Encode(SilkEncoderState* state, const SilkEncoderControl& control, const int16_t* input,
                   int32_t sample_count, uint8_t* output, int32_t* byte_count,
                   int32_t* primary_bytes) {
  int status = SilkEnc_BeginCall(state, control, sample_count);
  if (status == kSilkEncOk) status = SilkEnc_Control(state, control);
  if (status == kSilkEncOk) status = SilkEnc_BeginInput(state, control, input, sample_count);
  if (status != kSilkEncOk) return status;

  int32_t packet_bytes = 0;
  // Input and count are passed by address, so one call can fill several frames; the first one that
  // yields bytes fixes packet_bytes.
  while (SilkEnc_FillFrame(state, &input, &sample_count)) {
    // A frame that follows a complete packet begins the next one and writes nothing.
    int32_t frame_bytes = *byte_count;
    status = SilkEnc_EncodeFrame(state, output, &frame_bytes,
                                 packet_bytes == 0 ? primary_bytes : nullptr);
    if (packet_bytes == 0) packet_bytes = frame_bytes;
  }
  *byte_count = state->dtx && state->in_dtx ? 0 : packet_bytes;
  return status;
}

}  // namespace OrvanRTC
