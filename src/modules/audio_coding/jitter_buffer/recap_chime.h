// The short tone that tells a listener that a replay begins.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_RECAP_CHIME_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_RECAP_CHIME_H_

#include <cstdint>

namespace OrvanRTC {

constexpr int kRecapChimeLength = 6398;  // 200 ms
constexpr int kRecapChimeRateHz = 32000;
extern const int16_t kRecapChime[kRecapChimeLength];

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_RECAP_CHIME_H_
