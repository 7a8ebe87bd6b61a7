// The ZELK core encoder: a SILK encoder that works in integers alone. Its packets are SILK packets.
#ifndef MODULES_AUDIO_CODING_CODECS_ZELK_CORE_ENCODER_H_
#define MODULES_AUDIO_CODING_CODECS_ZELK_CORE_ENCODER_H_

#include <cstdint>

#include "modules/audio_coding/codecs/silk/silk_encoder.h"
#include "modules/audio_coding/codecs/zelk/core_encoder_state.h"

namespace OrvanRTC {

// The caller's settings, applied before each frame. The first six, inband_fec and dtx are those of
// SilkEncoderControl; status codes are SilkEncoderStatus.
struct ZelkEncoderControl {
  int32_t api_Hz;
  int32_t max_internal_Hz;
  int32_t packet_size;
  int32_t bit_rate;
  int32_t loss_percent;
  int32_t complexity;
  int32_t warping;  // at complexity 0: shape the noise on a warped frequency scale
  int32_t inband_fec;
  int32_t dtx;
};

int ZelkEnc_GetStateSize(int32_t* size);
int ZelkEnc_ResetState(ZelkCoreEncoderState* state);
// Resets the state and reports its settings; `warping` is left alone.
int ZelkEnc_Init(ZelkCoreEncoderState* state, ZelkEncoderControl* control);
int ZelkEnc_QueryControl(const ZelkCoreEncoderState* state, ZelkEncoderControl* control);

// Takes whole 10 ms blocks, one packet at most. *byte_count holds the output's size on entry and
// the packet's on return, 0 if none was completed or the encoder pauses. *dtx_refresh becomes 1
// when the frame interrupts a long pause.
int ZelkEnc_Encode(ZelkCoreEncoderState* state, const ZelkEncoderControl& control,
                   const int16_t* input, int32_t sample_count, uint8_t* output, int16_t* byte_count,
                   int16_t* dtx_refresh);

// Brings the settings into effect, once per frame (core_control.cpp).
int ZelkEnc_Control(ZelkCoreEncoderState* state, int packet_ms, int32_t bit_rate, int loss_percent,
                    int dtx, int complexity, int warping);

// Codes the frame in state->input (frame_encoder.cpp).
int ZelkEnc_EncodeFrame(ZelkCoreEncoderState* state, uint8_t* output, int16_t* byte_count,
                        int16_t* dtx_refresh);

// Rebuilds the excitation as a decoder does and stores its levels.
void ZelkEnc_ExcitationLevels(const ZelkFrameControl& control, ZelkCoreEncoderState* state);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_ZELK_CORE_ENCODER_H_
