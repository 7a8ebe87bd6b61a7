#include "modules/audio_coding/codecs/hvxc/analysis_window.h"

#include <algorithm>
#include <array>

#include "common/numbers.h"
#include "modules/audio_coding/codecs/hvxc/dsp_kernels.h"
#include "modules/audio_coding/codecs/hvxc/hvxc.h"

namespace OrvanRTC {
namespace {

// y[n] = x[n] + b1 x[n-1] + b2 x[n-2] - a1 y[n-1] - a2 y[n-2]
struct Section {
  double b1, b2, a1, a2;
};
constexpr Section kSections[2] = {
    {-1.998066423746901, 1.0, -1.962822436245804, 0.9684991816600951},
    {-1.999633313803449, 0.9999999999999999, -1.858097918647416, 0.8654599838007603}};
constexpr double kDivisor = 1.1;

double Filter(const Section& section, double input, double* memory) {
  const double output = input + section.b1 * memory[0] + section.b2 * memory[1] -
                        section.a1 * memory[2] - section.a2 * memory[3];
  memory[1] = memory[0];
  memory[0] = input;
  memory[3] = memory[2];
  memory[2] = output;
  return output;
}

}  // namespace

void AdvanceWindow(const int16_t* frame, HvxcHighPass* filter, HvxcAnalysisWindow* window) {
  constexpr int kKept = kHvxcWindowSamples - kHvxcFrameSamples;
  std::copy_n(window->samples + kHvxcFrameSamples, kKept, window->samples);
  std::copy_n(window->filtered + kHvxcFrameSamples, kKept, window->filtered);
  for (int i = 0; i < kHvxcFrameSamples; ++i) {
    const double first = Filter(kSections[0], frame[i], filter->memories[0]);
    const double second = Filter(kSections[1], first, filter->memories[1]);
    window->samples[kKept + i] = frame[i];
    window->filtered[kKept + i] = static_cast<float>(second / kDivisor);
  }
  FlushDenormals(filter->memories[0], 4);
  FlushDenormals(filter->memories[1], 4);
  WindowedMagnitudes(window->filtered, window->magnitudes);
}

const float* HvxcUnitWindow() {
  static const std::array<float, kHvxcWindowSamples> window = [] {
    std::array<float, kHvxcWindowSamples> values;
    hvxc_hamming_window(values.data(), kHvxcWindowSamples);
    return values;
  }();
  return window.data();
}

void WindowedMagnitudes(const float* samples, float* magnitudes) {
  float block[kHvxcWindowSamples];
  hvxc_vector_mul(samples, HvxcUnitWindow(), block, kHvxcWindowSamples);
  float all_magnitudes[kHvxcWindowSamples];
  float phases[kHvxcWindowSamples];
  float real[kHvxcWindowSamples];
  float imaginary[kHvxcWindowSamples];
  hvxc_fft256_mag_phase(block, all_magnitudes, phases, real, imaginary);
  std::copy_n(all_magnitudes, kHvxcBins, magnitudes);
}

}  // namespace OrvanRTC
