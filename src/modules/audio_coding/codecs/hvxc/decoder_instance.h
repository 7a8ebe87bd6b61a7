// The frame layer of the decoder: configuration, payload bytes, speed and pitch.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_DECODER_INSTANCE_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_DECODER_INSTANCE_H_

#include <cstdint>

#include "modules/audio_coding/codecs/hvxc/bit_stream.h"
#include "modules/audio_coding/codecs/hvxc/decoder_core.h"

namespace OrvanRTC {

struct HvxcDecoderConfig {
  int32_t sample_rate;  // 8000
  float bit_rate;       // 2000 or 4000
  int32_t error_test_share;
  int32_t delay_mode;  // 1
};

struct HvxcDecoderInstance {
  HvxcDecoderState* core;  // null before DecHvxcInit
  BsBuffer* payload;
  int32_t rate_mode;  // from the header
  float bit_rate;
};

// Configuration headers of the two rates.
inline constexpr uint8_t kHvxcHeader2000 = 0x00;
inline constexpr uint8_t kHvxcHeader4000 = 0x20;

// 0, or -1 for settings that this codec does not speak; the instance then stays as it was.
int32_t DecHvxcInit(HvxcDecoderInstance* decoder, const HvxcDecoderConfig& config, uint8_t header);

// Decodes the frame at the start of the payload. The output has room for 800 samples, or for 160 at
// speed 1. 0, or -1 with the decoder as it was.
int32_t DecHvxcFrame(HvxcDecoderInstance* decoder, const uint8_t* payload, int32_t payload_bytes,
                     int16_t* output, int32_t* bits_consumed, int32_t* output_samples, float speed,
                     float pitch_factor);

void DecHvxcFree(HvxcDecoderInstance* decoder);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_DECODER_INSTANCE_H_
