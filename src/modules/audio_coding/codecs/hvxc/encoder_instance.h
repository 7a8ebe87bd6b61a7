// The frame layer of the encoder: configuration, and the bytes of each frame.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_ENCODER_INSTANCE_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_ENCODER_INSTANCE_H_

#include <cstdint>

#include "modules/audio_coding/codecs/hvxc/encoder_core.h"

namespace OrvanRTC {

struct HvxcEncoderConfig {
  int32_t sample_rate;  // 8000
  int32_t bit_rate;     // 2000 or 4000
  // The codec speaks only plain frames of a fixed rate, at normal delay.
  int32_t layered;        // 0
  int32_t extension;      // 0
  int32_t delay_mode;     // 1
  int32_t variable_rate;  // 0
};

struct HvxcEncoderInstance {
  HvxcEncoderCore* core;  // null before EncHvxcInit
  int32_t rate_mode;
};

// Completes the header byte. 0, or -1 for settings that this codec does not speak; the instance
// then stays as it was.
int32_t EncHvxcInit(HvxcEncoderInstance* encoder, const HvxcEncoderConfig& config, uint8_t* header);

// Encodes 160 samples; returns the bytes written, 5 or 10.
int32_t EncHvxcRunFrame(HvxcEncoderInstance* encoder, const int16_t* samples, uint8_t* output);

void EncHvxcRelease(HvxcEncoderInstance* encoder);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_ENCODER_INSTANCE_H_
