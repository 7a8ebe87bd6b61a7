// Signals that show what concealment and time stretching do to speech: a held vowel and an "s".
#ifndef TESTS_MODULES_AUDIO_CODING_JITTER_BUFFER_TEST_SIGNALS_H_
#define TESTS_MODULES_AUDIO_CODING_JITTER_BUFFER_TEST_SIGNALS_H_

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <random>
#include <vector>

namespace OrvanRTC {

// One resonance, as the mouth has several.
inline std::vector<double> Resonate(const std::vector<double>& input, double hz,
                                    double bandwidth_hz, int rate) {
  const double radius = std::exp(-std::numbers::pi * bandwidth_hz / rate);
  const double feedback = 2 * radius * std::cos(2 * std::numbers::pi * hz / rate);
  std::vector<double> output(input.size());
  for (size_t i = 0; i < input.size(); ++i) {
    output[i] = input[i];
    if (i > 0) output[i] += feedback * output[i - 1];
    if (i > 1) output[i] -= radius * radius * output[i - 2];
  }
  return output;
}

inline std::vector<int16_t> ScaledToPeak(const std::vector<double>& signal, double peak) {
  double max = 1e-9;
  for (const double sample : signal) max = std::max(max, std::fabs(sample));
  std::vector<int16_t> output(signal.size());
  std::transform(signal.begin(), signal.end(), output.begin(), [&](double sample) {
    return static_cast<int16_t>(std::lround(sample / max * peak));
  });
  return output;
}

// One pulse every `period` samples.
inline std::vector<int16_t> Vowel(int rate, int period, int length, double peak = 12000) {
  std::vector<double> pulses(length);
  for (int i = 0; i < length; i += period) pulses[i] = 1;
  return ScaledToPeak(Resonate(Resonate(pulses, 700, 130, rate), 1220, 150, rate), peak);
}

inline std::vector<double> WhiteNoise(int length, uint32_t seed = 1) {
  std::mt19937 random(seed);
  std::vector<double> noise(length);
  for (double& sample : noise) sample = static_cast<int32_t>(random()) / 2147483648.0;
  return noise;
}

// Distances between the strongest samples of successive periods.
inline std::vector<int> PulseDistances(const std::vector<int16_t>& signal, int period) {
  std::vector<int> distances;
  auto pulse = std::max_element(signal.begin(), signal.begin() + period);
  while (signal.end() - pulse > period * 3 / 2) {
    const auto next = std::max_element(pulse + period / 2, pulse + period * 3 / 2);
    distances.push_back(static_cast<int>(next - pulse));
    pulse = next;
  }
  return distances;
}

inline double Rms(const int16_t* samples, int count) {
  double energy = 0;
  for (int i = 0; i < count; ++i) energy += static_cast<double>(samples[i]) * samples[i];
  return std::sqrt(energy / std::max(count, 1));
}

// The highest normalised correlation of a signal with itself, min_lag to max_lag samples later:
// near 1 for a tone or a voice, near 0 for noise.
inline double Periodicity(const int16_t* samples, int count, int min_lag, int max_lag) {
  double best = 0;
  for (int lag = min_lag; lag <= max_lag; ++lag) {
    double cross = 0;
    double energy1 = 1e-9;
    double energy2 = 1e-9;
    for (int i = lag; i < count; ++i) {
      cross += static_cast<double>(samples[i]) * samples[i - lag];
      energy1 += static_cast<double>(samples[i]) * samples[i];
      energy2 += static_cast<double>(samples[i - lag]) * samples[i - lag];
    }
    best = std::max(best, cross / std::sqrt(energy1 * energy2));
  }
  return best;
}

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_AUDIO_CODING_JITTER_BUFFER_TEST_SIGNALS_H_
