// The decoder behind the frame layer: one parameter frame in, 0 to 5 output frames out.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_DECODER_CORE_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_DECODER_CORE_H_

#include <cstdint>

#include "modules/audio_coding/codecs/hvxc/output_frame.h"
#include "modules/audio_coding/codecs/hvxc/parameter_decoder.h"
#include "modules/audio_coding/codecs/hvxc/random_source.h"

namespace OrvanRTC {

struct HvxcDecoderState {
  int32_t error_test_share;  // percent of the frames that are decoded as bad ones
  uint32_t error_test_state;
  HvxcRandomState random;
  // Of the next output frame, in frames after the newest decoded one.
  double output_position;
  HvxcParameterDecoder parameters;
  HvxcOutputStage output;
};

// Null when memory runs out.
HvxcDecoderState* hvxc_decode_init(int32_t error_test_share);

inline constexpr float kHvxcMinSpeed = 0.2f;
inline constexpr int kHvxcMaxOutputFrames = 5;  // at the lowest speed

// speed is at least 0.2. Returns the samples written, up to 5 * 160.
int32_t hvxc_decode_frame(HvxcDecoderState* state, const uint8_t* frame, float speed,
                          float pitch_factor, int32_t rate_mode, int16_t* output);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_DECODER_CORE_H_
