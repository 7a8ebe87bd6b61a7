// A first guess from level, spectrum and steadiness whether a window holds voiced speech.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_FRAME_CLASSIFIER_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_FRAME_CLASSIFIER_H_

#include <cstdint>

namespace OrvanRTC {

struct HvxcFrameClassifier {
  int32_t steady_windows;  // in a row, up to 5
};

struct HvxcFrameClass {
  int32_t voicing;  // 0 none, 1 likely, 2 uncertain
  float level;      // of the spectrum
};

// 128 magnitudes and 256 samples.
HvxcFrameClass frame_classifier(const float* magnitudes, const float* samples,
                                HvxcFrameClassifier* classifier);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_FRAME_CLASSIFIER_H_
