// The SILK encoder: buffers and resamples 16-bit input into 20 ms frames and returns packets.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_SILK_ENCODER_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_SILK_ENCODER_H_

#include <cstddef>
#include <cstdint>

#include "modules/audio_coding/codecs/silk/silk_encoder_state.h"

namespace OrvanRTC {

enum SilkEncoderStatus : int {
  kSilkEncOk = 0,
  kSilkEncBadSampleCount = -1,
  kSilkEncBadRate = -2,
  kSilkEncBadPacketSize = -3,
  kSilkEncBudgetTooSmall = -4,
  kSilkEncBadLoss = -5,
  kSilkEncBadComplexity = -6,
  kSilkEncBadInbandFec = -7,
  kSilkEncBadDtx = -8,
  kSilkEncRangeCoderOverflow = -9,
};

// The caller's settings, applied before each frame.
struct SilkEncoderControl {
  int32_t api_Hz;           // 8000, 12000, 16000, 24000, 32000, 44100 or 48000
  int32_t max_internal_Hz;  // 8000, 12000, 16000 or 24000
  int32_t packet_size;      // samples at api_Hz: 20, 40, 60, 80 or 100 ms
  int32_t bit_rate;         // limited to 5000 ... 100000 bit/s
  int32_t loss_percent;
  int32_t complexity;  // 0 to 2
  int32_t inband_fec;  // 0 or 1
  int32_t dtx;         // 0 or 1
};

int SilkEnc_GetStateSize(size_t* size);
int SilkEnc_ResetState(SilkEncoderState* state);
// Resets the state and reports its settings.
int SilkEnc_Init(SilkEncoderState* state, SilkEncoderControl* control);
int SilkEnc_QueryControl(const SilkEncoderState* state, SilkEncoderControl* control);

// Takes whole 10 ms blocks, one packet at most. *byte_count holds the output's size on entry and
// the packet's on return, 0 if none was completed. *primary_bytes, which may be absent, receives
// the size without a redundant copy; a call that completes no frame leaves it alone.
int SilkEnc_Encode(SilkEncoderState* state, const SilkEncoderControl& control, const int16_t* input,
                   int32_t sample_count, uint8_t* output, int32_t* byte_count,
                   int32_t* primary_bytes);

// Brings the settings into effect, once per frame (encoder_control.cpp).
int SilkEnc_Control(SilkEncoderState* state, int packet_ms, int32_t bit_rate, int loss_percent,
                    int dtx, int complexity);

// Codes the frame in state->input (frame_encoder.cpp).
int SilkEnc_EncodeFrame(SilkEncoderState* state, uint8_t* output, int32_t* byte_count,
                        int32_t* primary_bytes);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_SILK_ENCODER_H_
