// A sine wave, and what is left of one in a recording.
#ifndef TESTS_PLATFORM_TONE_H_
#define TESTS_PLATFORM_TONE_H_

#include <cmath>
#include <cstdint>
#include <vector>

namespace OrvanRTC {

inline std::vector<int16_t> Tone(int hz, int rate, int frames, int amplitude = 10000) {
  std::vector<int16_t> samples;
  for (int i = 0; i < frames; ++i) {
    samples.push_back(
        static_cast<int16_t>(std::lrint(amplitude * std::sin(2 * M_PI * hz * i / rate))));
  }
  return samples;
}

// From the distance of the first and the last upward zero crossing.
inline double Pitch(const std::vector<int16_t>& samples, int rate) {
  double first = -1;
  double last = -1;
  int crossings = 0;
  for (size_t i = 1; i < samples.size(); ++i) {
    if (samples[i - 1] >= 0 || samples[i] < 0) continue;
    last = static_cast<double>(i) - samples[i] / static_cast<double>(samples[i] - samples[i - 1]);
    if (crossings++ == 0) first = last;
  }
  return crossings < 2 ? 0 : (crossings - 1) * rate / (last - first);
}

inline int Peak(const std::vector<int16_t>& samples) {
  int peak = 0;
  for (const int16_t sample : samples) peak = std::max(peak, std::abs(sample));
  return peak;
}

}  // namespace OrvanRTC

#endif  // TESTS_PLATFORM_TONE_H_
