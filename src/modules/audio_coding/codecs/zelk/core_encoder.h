// The ZELK core encoder: a SILK encoder that works in integers alone. Its packets are SILK packets.
#ifndef MODULES_AUDIO_CODING_CODECS_ZELK_CORE_ENCODER_H_
#define MODULES_AUDIO_CODING_CODECS_ZELK_CORE_ENCODER_H_

#include <cstdint>

#include "modules/audio_coding/codecs/zelk/core_encoder_state.h"

namespace OrvanRTC {

struct ZelkEncoderControl : SilkEncoderControl {
  int32_t warping;  // at complexity 0: shape the noise on a warped frequency scale
};

// Resets the state and reports its settings; `warping` is left alone.
void ZelkEnc_Init(ZelkCoreEncoderState* state, ZelkEncoderControl* control);

// Takes whole 10 ms blocks, one packet at most, and returns a SilkEncoderStatus. *byte_count holds
// the output's size on entry and the packet's on return, 0 if none was completed or the encoder
// pauses. *dtx_refresh becomes 1 when the frame interrupts a long pause.
int ZelkEnc_Encode(ZelkCoreEncoderState* state, const ZelkEncoderControl& control,
                   const int16_t* input, int32_t sample_count, uint8_t* output, int32_t* byte_count,
                   int16_t* dtx_refresh);

// Codes the frame in state->input (frame_encoder.cpp).
int ZelkEnc_EncodeFrame(ZelkCoreEncoderState* state, uint8_t* output, int32_t* byte_count,
                        int16_t* dtx_refresh);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_ZELK_CORE_ENCODER_H_
