// The HVXC codec as the audio coding module uses it: 8000 Hz speech in frames of 20 ms, 5 bytes a
// frame at 2000 bit/s and 10 bytes at 4000 bit/s. Each instance belongs to one thread at a time.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_HVXC_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_HVXC_H_

#include <cstdint>

namespace OrvanRTC {

struct HvxcDecoderInstance;
struct HvxcEncoderInstance;

// A handle is a cell that holds one reference to its instance.
struct HvxcDecoderCell {
  HvxcDecoderInstance* instance;
};
struct HvxcEncoderCell {
  HvxcEncoderInstance* instance;
};

inline constexpr int kHvxcFrameSamples = 160;
inline constexpr int kHvxcMaxFrameBytes = 10;

// All return -1 for an invalid handle. Creation returns 0, or -1 with *cell null.
int32_t Hvxc_CreateDecoder(HvxcDecoderCell** cell);
int32_t Hvxc_CreateEncoder(HvxcEncoderCell** cell);

// 0 or -1. 4000 selects 4000 bit/s, everything else 2000 bit/s. May be repeated.
int32_t Hvxc_DecoderInit(HvxcDecoderCell* cell, int32_t bit_rate);
int32_t Hvxc_EncoderInit(HvxcEncoderCell* cell, int32_t bit_rate);

// Encodes the first 160 samples. Returns the bytes written (5 or 10), or -1 with nothing written.
int32_t Hvxc_Encode(HvxcEncoderCell* cell, const int16_t* input, int32_t input_samples,
                    int32_t capacity, uint8_t* output);

// Decodes one frame, which lies at the start of the payload. Returns the samples written (160), or
// -1; a bad payload leaves the decoder as it was. *speech_type is always 0.
int32_t Hvxc_Decode(HvxcDecoderCell* cell, const uint8_t* payload, int16_t payload_bytes,
                    int16_t* output, int16_t* speech_type);

// Both accept null and return 0.
int32_t Hvxc_FreeDecoder(HvxcDecoderCell* cell);
int32_t Hvxc_FreeEncoder(HvxcEncoderCell* cell);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_HVXC_H_
