// The low-pass that widens or narrows slowly while the encoder changes its internal rate.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_TRANSITION_FILTER_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_TRANSITION_FILTER_H_

#include <cstdint>

namespace OrvanRTC {

inline constexpr int kSilkTransitionDownFrames = 128;
inline constexpr int kSilkTransitionUpFrames = 256;

struct SilkTransitionState {
  int32_t filter[2];
  int32_t frame_number;  // 0 is off
  int32_t mode;          // 0 down, 1 up
};

// Filters or copies one frame, and advances frame_number. May run in place.
void SilkEnc_LowPassTransition(SilkTransitionState* state, int16_t* out, const int16_t* in,
                               int length);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_TRANSITION_FILTER_H_
