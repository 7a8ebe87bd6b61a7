// The SILK encoder: buffers and resamples 16-bit input into 20 ms frames and returns packets.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_SILK_ENCODER_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_SILK_ENCODER_H_

#include <cstdint>

#include "modules/audio_coding/codecs/silk/silk_encoder_state.h"

namespace OrvanRTC {

// Resets the state and reports its settings.
void SilkEnc_Init(SilkEncoderState* state, SilkEncoderControl* control);

// Takes whole 10 ms blocks, one packet at most, and returns a SilkEncoderStatus. *byte_count holds
// the output's size on entry and the packet's on return, 0 if none was completed. *primary_bytes,
// which may be absent, receives the size without a redundant copy; a call that completes no frame
// leaves it alone.
int SilkEnc_Encode(SilkEncoderState* state, const SilkEncoderControl& control, const int16_t* input,
                   int32_t sample_count, uint8_t* output, int32_t* byte_count,
                   int32_t* primary_bytes);

// Codes the frame in state->input (frame_encoder.cpp).
int SilkEnc_EncodeFrame(SilkEncoderState* state, uint8_t* output, int32_t* byte_count,
                        int32_t* primary_bytes);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_SILK_ENCODER_H_
