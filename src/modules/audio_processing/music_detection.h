// State of a music detector: a frame and the transform that would look at it.
#ifndef MODULES_AUDIO_PROCESSING_MUSIC_DETECTION_H_
#define MODULES_AUDIO_PROCESSING_MUSIC_DETECTION_H_

#include <complex>
#include <cstdint>
#include <vector>

namespace OrvanRTC {

// How to take a transform of any length apart into short ones.
struct MixedRadixPlan {
  struct Stage {
    int16_t radix;
    int16_t remaining;  // length of the transforms that are left
  };

  int32_t size = 0;
  float scale = 0;  // 1 / size
  std::vector<Stage> stages;
  std::vector<int16_t> order;                 // input i goes to place order[i]
  std::vector<std::complex<float>> twiddles;  // e^(-j 2 pi k / size)
};
// False when the length has a prime factor above 5.
bool MakeMixedRadixPlan(int32_t size, MixedRadixPlan* plan);

struct MusicDetector;

// All return 0 or -1.
int32_t MusicDetection_Create(MusicDetector** detector);
int32_t MusicDetection_Free(MusicDetector* detector);
int32_t MusicDetection_Init(MusicDetector* detector, int32_t rate);  // 16000, 32000 or 48000

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_MUSIC_DETECTION_H_
