#include "call_figures.h"

#include <algorithm>
#include <cmath>
#include <functional>

namespace {

constexpr int kLongestDelayMs = 1500;

// Loudness of each millisecond, with its slow part taken out, so that gain and codec do not matter.
std::vector<float> Envelope(const Sound& sound, double from_seconds, double seconds) {
  const size_t step = static_cast<size_t>(sound.rate / 1000);
  const size_t begin = static_cast<size_t>(from_seconds * 1000) * step;
  std::vector<float> envelope;
  for (size_t i = begin; i + step <= sound.samples.size() && envelope.size() < seconds * 1000;
       i += step) {
    float sum = 0;
    for (size_t k = 0; k < step; ++k) sum += std::abs(static_cast<float>(sound.samples[i + k]));
    envelope.push_back(std::log10(sum / static_cast<float>(step) + 30));
  }
  float mean = 0;
  for (float value : envelope) mean += value / static_cast<float>(envelope.size());
  for (float& value : envelope) value -= mean;
  return envelope;
}

// Power of 10 ms relative to full scale; 0 outside the sound.
double Power(const Sound& sound, double from_seconds) {
  const size_t count = static_cast<size_t>(sound.rate / 100);
  const size_t begin = static_cast<size_t>(std::max(0.0, from_seconds) * sound.rate);
  if (begin + count > sound.samples.size()) return 0;
  double energy = 0;
  for (size_t i = begin; i < begin + count; ++i) {
    energy += static_cast<double>(sound.samples[i]) * sound.samples[i];
  }
  return energy / static_cast<double>(count) / (32768.0 * 32768.0);
}

}  // namespace

double SpeechLevel(const Sound& sound, double from_seconds, double seconds) {
  const size_t piece = static_cast<size_t>(sound.rate / 50);
  const size_t begin = static_cast<size_t>(from_seconds * sound.rate);
  const size_t end =
      std::min(sound.samples.size(), begin + static_cast<size_t>(seconds * sound.rate));
  std::vector<double> energies;
  for (size_t i = begin; i + piece <= end; i += piece) {
    double energy = 0;
    for (size_t k = 0; k < piece; ++k) {
      energy += static_cast<double>(sound.samples[i + k]) * sound.samples[i + k];
    }
    energies.push_back(energy / static_cast<double>(piece));
  }
  if (energies.empty()) return -100;
  std::sort(energies.begin(), energies.end(), std::greater<>());
  energies.resize((energies.size() + 1) / 2);
  double mean = 0;
  for (double energy : energies) mean += energy / static_cast<double>(energies.size());
  return std::max(-100.0, 10 * std::log10(mean / (32768.0 * 32768.0) + 1e-10));
}

double FindDelay(const Sound& said, const Sound& heard, double from_seconds, double seconds) {
  const std::vector<float> first = Envelope(said, from_seconds, seconds);
  const std::vector<float> second =
      Envelope(heard, from_seconds, seconds + kLongestDelayMs / 1000.0);
  double best = 0;
  int best_delay = -1;
  for (int delay = 0; delay < kLongestDelayMs; ++delay) {
    double product = 0, energy1 = 1e-9, energy2 = 1e-9;
    for (size_t i = 0; i < first.size(); ++i) {
      const size_t k = i + static_cast<size_t>(delay);
      if (k >= second.size()) break;
      product += first[i] * second[k];
      energy1 += first[i] * first[i];
      energy2 += second[k] * second[k];
    }
    const double similarity = product / std::sqrt(energy1 * energy2);
    if (similarity > best) {
      best = similarity;
      best_delay = delay;
    }
  }
  return best > 0.5 ? best_delay : -1;
}

int LongestGap(const Sound& said, const Sound& heard, double from_seconds, double seconds,
               double delay_ms) {
  constexpr double kClearlySaid = 0.06, kHardlyHeard = 0.015;  // -12 and -18 dB
  const double said_power =
      std::pow(10, SpeechLevel(said, from_seconds, seconds) / 10) * kClearlySaid;
  const double heard_power =
      std::pow(10, SpeechLevel(heard, from_seconds + delay_ms / 1000, seconds) / 10) * kHardlyHeard;
  int gap = 0, longest = 0;
  for (double time = from_seconds; time < from_seconds + seconds; time += 0.01) {
    const double then = time + delay_ms / 1000;
    // The delay may change by some milliseconds in between.
    const double loudest =
        std::max({Power(heard, then - 0.01), Power(heard, then), Power(heard, then + 0.01)});
    gap = Power(said, time) > said_power && loudest < heard_power ? gap + 1 : 0;
    longest = std::max(longest, gap);
  }
  return longest * 10;
}
