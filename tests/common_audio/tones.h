// Sine tones and how much of one is left in a signal.
#ifndef TESTS_COMMON_AUDIO_TONES_H_
#define TESTS_COMMON_AUDIO_TONES_H_

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <vector>

namespace OrvanRTC {

inline std::vector<int16_t> Tone(double frequency_hz, int rate_hz, double amplitude, int length) {
  std::vector<int16_t> samples(length);
  for (int i = 0; i < length; ++i) {
    const double angle = 2 * std::numbers::pi * frequency_hz * i / rate_hz;
    samples[i] = static_cast<int16_t>(std::lround(amplitude * std::sin(angle)));
  }
  return samples;
}

struct ToneLevels {
  double tone_db;  // level of the tone, relative to the given amplitude
  double rest_db;  // level of everything else, relative to the same
};

// Fits the tone to the samples behind the first tenth, where filters still fill up.
inline ToneLevels Measure(const std::vector<int16_t>& samples, double frequency_hz, int rate_hz,
                          double amplitude) {
  const size_t begin = samples.size() / 10;
  double cc = 0, ss = 0, cs = 0, xc = 0, xs = 0, xx = 0;
  for (size_t i = begin; i < samples.size(); ++i) {
    const double angle = 2 * std::numbers::pi * frequency_hz * static_cast<double>(i) / rate_hz;
    const double c = std::cos(angle), s = std::sin(angle), x = samples[i];
    cc += c * c;
    ss += s * s;
    cs += c * s;
    xc += x * c;
    xs += x * s;
    xx += x * x;
  }
  const double determinant = cc * ss - cs * cs;
  const double a = (xc * ss - xs * cs) / determinant;
  const double b = (xs * cc - xc * cs) / determinant;
  const double rest =
      std::max(xx - a * xc - b * xs, 1e-9) / static_cast<double>(samples.size() - begin);
  const double reference = amplitude * amplitude;
  return {10 * std::log10((a * a + b * b + 1e-9) / reference),
          10 * std::log10(2 * rest / reference)};
}

}  // namespace OrvanRTC

#endif  // TESTS_COMMON_AUDIO_TONES_H_
