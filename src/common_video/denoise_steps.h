// How far a denoised sample moves towards its neighbour, by their difference: the difference fades
// the less, the larger it is, so that edges stay.
#ifndef COMMON_VIDEO_DENOISE_STEPS_H_
#define COMMON_VIDEO_DENOISE_STEPS_H_

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace OrvanRTC {

constexpr int kDenoiseStepsCentre = 4096;  // the entry of no difference

// Entry: centre + difference / 16, where samples are 8.8 fixed point, as the steps are.
inline void FillDenoiseSteps(double strength, int16_t (&steps)[8192]) {
  constexpr int kLargestDifference = 4080;
  const double gamma = std::log(0.25) / std::log(1.0 - std::min(strength, 252.0) / 255.0 - 0.00001);
  for (int d = -kLargestDifference; d <= kLargestDifference; ++d) {
    const double difference = (32.0 * d + 15.0) / 512.0;
    const double closeness = std::max(1.0 - std::abs(difference) / 255.0, 0.0);
    const double step = std::pow(closeness, gamma) * 256.0 * difference;
    steps[kDenoiseStepsCentre + d] = static_cast<int16_t>(std::lrint(step));
  }
}

}  // namespace OrvanRTC

#endif  // COMMON_VIDEO_DENOISE_STEPS_H_
