/*
 * Models a magnitude spectrum as copies of the analysis window's own spectrum, one at each
 * multiple of the pitch frequency, each scaled to fit its band. HarmonicBands lays out the bands,
 * and the squared error of the fit ranks candidate lags. fine_pitch_search tries whole steps
 * first, then quarter steps with the low and high bins judged apart, and finally measures the
 * magnitudes with the lag found for each part.
 */
#include "modules/audio_coding/codecs/hvxc/harmonic_analysis.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "modules/audio_coding/codecs/hvxc/analysis_window.h"
#include "modules/audio_coding/codecs/hvxc/dsp_kernels.h"

namespace OrvanRTC {
namespace {

constexpr int kLowBins = 50;  // the two parts of the spectrum have a fine pitch each

// The spectrum of the analysis window itself, 8 points a bin, with its peak in the middle.
constexpr int kTemplateLog2 = 11;
constexpr int kTemplateSize = 1 << kTemplateLog2;
using Template = std::array<float, kTemplateSize + 1>;

// Padding the 256 window samples with zeros to 2048 gives 8 points for each bin. Rotating by half
// the size moves the peak from index 0 to 1024, and the one extra entry repeats the first, so both
// sides are equally long.
Template MakeTemplate() {
  std::array<float, kTemplateSize> real = {};
  std::array<float, kTemplateSize> imaginary = {};
  std::copy_n(HvxcUnitWindow(), kHvxcWindowSamples, real.begin());
  hvxc_fft(real.data(), imaginary.data(), kTemplateLog2);
  Template values;
  for (int i = 0; i <= kTemplateSize; ++i) {
    const int bin = (i + kTemplateSize / 2) % kTemplateSize;
    values[i] = std::sqrt(real[bin] * real[bin] + imaginary[bin] * imaginary[bin]);
  }
  return values;
}

// The least-squares scale of the shape over the band. An empty band has no energy and gives 0.
float Magnitude(const HvxcHarmonicBand& band, const float* spectrum) {
  float match = 0;
  float energy = 0;
  for (int bin = band.first; bin <= band.last; ++bin) {
    const float shape = band.Shape(bin);
    match += spectrum[bin] * shape;
    energy += shape * shape;
  }
  return energy > 0 ? match / energy : 0;
}

struct FitError {
  float low;
  float high;
};

FitError harmonic_fit_error(const float* spectrum, float pitch) {
  HvxcHarmonicBand bands[kHvxcHarmonics];
  const int count = HarmonicBands(pitch, bands);
  FitError error = {};
  for (int i = 0; i < count; ++i) {
    const float magnitude = Magnitude(bands[i], spectrum);
    for (int bin = bands[i].first; bin <= bands[i].last; ++bin) {
      const float difference = spectrum[bin] - magnitude * bands[i].Shape(bin);
      (bin < kLowBins ? error.low : error.high) += difference * difference;
    }
  }
  return error;
}

// The magnitudes of the harmonics whose bands are centred between the two bins.
void HarmonicMagnitudes(const float* spectrum, float pitch, float first_centre, float last_centre,
                        float* magnitudes) {
  HvxcHarmonicBand bands[kHvxcHarmonics];
  const int count = HarmonicBands(pitch, bands);
  for (int i = 0; i < count; ++i) {
    const float centre = static_cast<float>(bands[i].first + bands[i].last) / 2;
    if (centre < first_centre || centre > last_centre) continue;
    magnitudes[i] = Magnitude(bands[i], spectrum);
  }
}

}  // namespace

int HarmonicBands(float pitch, HvxcHarmonicBand* bands) {
  static const Template window_shape = MakeTemplate();
  const int count = static_cast<int>(pitch / 2) + 1;
  const float bins_per_harmonic = kHvxcWindowSamples / pitch;
  int first = 0;
  for (int i = 0; i < count; ++i) {
    const float harmonic = static_cast<float>(i);
    // The limit keeps bands inside the spectrum. Once a band has reached bin 127, a later one
    // starts at 128 and is empty.
    const int last = std::min(hvxc_round((harmonic + 0.5f) * bins_per_harmonic), kHvxcBins - 1);
    // Lines up the template's peak with the harmonic. At a lag of 64 harmonics are 4 bins apart;
    // harmonic 1 has first = 3, so start is 24 + 1024 - 32 = 1016, and bin 4 reads 1024, the peak.
    const int start = 8 * first + hvxc_round(kTemplateSize / 2 - harmonic * 8 * bins_per_harmonic);
    bands[i] = {first, last, window_shape.data() + start};
    first = last + 1;
  }
  return count;
}

float fine_pitch_search(const float* spectrum, float pitch, float* magnitudes) {
  float low_pitch = pitch;
  float high_pitch = pitch;
  // A lag of 148, which stands for no pitch, skips the search and is used as it is for both parts.
  if (pitch <= 143.5f) {
    float middle = pitch;
    FitError middle_error = {1e30f, 1e30f};
    for (int step = -1; step <= 1; ++step) {
      const float candidate = pitch + static_cast<float>(step);
      const FitError error = harmonic_fit_error(spectrum, candidate);
      if (error.low + error.high < middle_error.low + middle_error.high) {
        middle = candidate;
        middle_error = error;
      }
    }
    float best_low = 1e30f;
    float best_high = middle_error.low + middle_error.high;
    // From a lag of 60 the two passes together reach 58.25 to 61.75. On equal errors the later,
    // larger lag wins, unlike in the first pass, which keeps the earlier one.
    for (int step = -3; step <= 3; ++step) {
      const float candidate = middle + 0.25f * static_cast<float>(step);
      const FitError error = step == 0 ? middle_error : harmonic_fit_error(spectrum, candidate);
      if (error.low <= best_low) {
        low_pitch = candidate;
        best_low = error.low;
      }
      if (error.high <= best_high) {
        high_pitch = candidate;
        best_high = error.high;
      }
    }
  }
  std::fill_n(magnitudes, kHvxcHarmonics, 0.0f);
  // The ranges overlap from 50 to 54 because a harmonic's centre can differ between the two lags.
  // There the second call overwrites the first, so the order matters.
  HarmonicMagnitudes(spectrum, low_pitch, 0, 54, magnitudes);
  HarmonicMagnitudes(spectrum, high_pitch, 50, kHvxcBins, magnitudes);
  return std::max(low_pitch, static_cast<float>(kHvxcMinPitch));
}

}  // namespace OrvanRTC
