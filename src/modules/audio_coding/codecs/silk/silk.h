// The SILK codec as the audio coding module uses it: 16-bit speech in 20 ms frames, at 8000 Hz
// (SILK) or 16000 Hz (SILKWB). Each instance belongs to one thread at a time.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_SILK_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_SILK_H_

#include <cstdint>

namespace OrvanRTC {

struct SilkEncoderInstance;
struct SilkDecoderInstance;

// 0, or -1 with *encoder null.
int Silk_CreateEncoder(SilkEncoderInstance** encoder, int32_t api_Hz, int32_t bit_rate);

// Takes 10 or 20 ms. Returns the bytes of the packet, 0 if it is not complete, or -1.
// *primary_bytes, left alone when no packet is complete, is the size without a redundant copy.
int Silk_Encode(SilkEncoderInstance* encoder, const int16_t* input, int32_t sample_count,
                int32_t byte_budget, int32_t* primary_bytes, uint8_t* output);

// 0, or -1 with *decoder null.
int Silk_CreateDecoder(SilkDecoderInstance** decoder, int32_t api_Hz);

// Writes 20 ms and returns the sample count. On -1 the payload was bad; the output then holds a
// concealed frame and the next payload decodes normally.
int Silk_Decode(SilkDecoderInstance* decoder, const uint8_t* payload, int32_t length,
                int16_t* output, int16_t* speech_type);

// Conceals one 20 ms frame, whatever frame_count says.
int Silk_DecodePlc(SilkDecoderInstance* decoder, int16_t* output, int32_t frame_count);

int Silk_Free(SilkEncoderInstance* encoder);
int Silk_Free(SilkDecoderInstance* decoder);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_SILK_H_
