// What the voice detector measures in 30 ms of sound, one value for each 10 ms.
#ifndef MODULES_AUDIO_PROCESSING_VAD_VOICE_FEATURES_H_
#define MODULES_AUDIO_PROCESSING_VAD_VOICE_FEATURES_H_

#include <cstdint>

namespace OrvanRTC {

constexpr int32_t kVadRateHz = 16000;
constexpr int32_t kLength10Ms = kVadRateHz / 100;
constexpr int32_t kMaxNumFrames = 3;

struct VoiceFeatures {
  double log_pitch_gain[kMaxNumFrames];      // from ln(1e-12) for none to ln(0.45) for a vowel
  double pitch_frequency_hz[kMaxNumFrames];  // 57..400
  double spectral_peak_hz[kMaxNumFrames];    // the lowest one, 0 for none
  double rms[kMaxNumFrames];                 // of 16-bit samples
  int32_t num_frames = 0;                    // kMaxNumFrames when a block is complete, else 0
  bool silence = false;                      // then only rms is measured
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_VAD_VOICE_FEATURES_H_
