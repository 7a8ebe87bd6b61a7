// The SILK decoder: one call makes one 20 ms frame at the caller's rate.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_DECODER_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_DECODER_H_

#include <cstdint>

#include "modules/audio_coding/codecs/silk/decoder_state.h"

namespace OrvanRTC {

enum SilkDecoderStatus : int {
  kSilkDecOk = 0,
  kSilkDecIllegalApiRate = -10,  // the frame was decoded, but nothing is delivered
  kSilkDecPayloadTooLarge = -11,
  kSilkDecPayloadError = -12,
};

struct SilkDecoderControl {
  int32_t api_Hz;      // 8000 to 48000; the others are written by the decoder
  int32_t frame_size;  // samples at api_Hz
  int32_t frames_per_packet;
  int32_t more_frames;  // the next call continues this packet
  int32_t redundancy_offset;
};

int SilkDec_Init(SilkDecoderState* state);

// The output needs room for 20 ms at the caller's rate. The payload is read on the first frame of
// a packet only. A frame that cannot be decoded is concealed, whatever the status.
int SilkDec_Decode(SilkDecoderState* state, SilkDecoderControl* control, bool lost,
                   const uint8_t* payload, int length, int16_t* output, int16_t* sample_count);

// The steps of one frame.

// Does nothing when the rate stays.
void SilkDecoderSetRate(SilkDecoderState* state, int fs_kHz);
// Reads the next frame of the packet; errors are left in the range coder.
void SilkDecodeParams(SilkDecoderState* state, SilkFrameParams* params, int32_t* pulses);
void SilkDecodeCore(SilkDecoderState* state, const SilkFrameParams& params, int16_t* out,
                    const int32_t* pulses);

// v[i] = residual[i] + prediction from the lpc_state, which v enters as v << 4.
void SilkShortTermSynthesis(int32_t* v_Q10, const int32_t* residual_Q10, const int16_t* a_Q12,
                            int32_t* lpc_state_Q14, int length, int order);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_DECODER_H_
