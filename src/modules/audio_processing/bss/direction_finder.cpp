/*
 * Turns the time difference between two microphones into an angle. Update smooths their cross
 * spectrum, keeps only its phases, transforms them into a correlation over time and looks for the
 * peak in steps of a quarter sample. When the peak is too weak, the last good lag stays in use and
 * the block is marked as not valid. Both spectra must belong to the same block, and the
 * transform's work areas are shared with the caller.
 */
#include "modules/audio_processing/bss/direction_finder.h"

#include <cmath>
#include <numbers>

namespace OrvanRTC {
namespace {

constexpr int32_t kFirstBin = 4, kLastBin = 48;  // 300 to 3000 Hz
constexpr int32_t kMaxLags = 2 * 17;
constexpr float kLeastCorrelation = 0.22f;  // of 0.35

// Values at each lag and a quarter, a half and three quarters of a sample after it. The middle tap
// is that of the lag itself.
constexpr int32_t kTaps = 5;
constexpr float kInterpolation[4][kTaps] = {
    {4.4607e-05f, 0.000246118f, 1.0012151f, 0.000246118f, 4.4607e-05f},
    {-0.0144356f, 0.2175948f, 0.8707345f, -0.0683230f, 0},
    {-0.0486823f, 0.5532556f, 0.5532556f, -0.0486823f, 0},
    {-0.0683230f, 0.8707345f, 0.2175948f, -0.0144356f, 0},
};

}  // namespace

void DirectionFinder::Update(const BssSpectrum& mic0, const BssSpectrum& mic1, float spacing,
                             BssTransform* transform) {
  BssSpectrum phases;
  for (int32_t i = kFirstBin; i <= kLastBin; ++i) {
    const BssComplex cross = mic1[i] * mic0[i].Conjugate();
    cross_spectrum_.Set(i, cross * 0.9f + cross_spectrum_[i] * 0.1f);
    // Every bin gets a size of about 1, so timing counts and loudness does not. With 45 bins in
    // phase the peak reaches 45 * 2 / 256 = 0.35.
    phases.Set(i, cross_spectrum_[i] * (1 / std::sqrt(cross_spectrum_[i].Energy() + 1e-6f)));
  }
  float correlation[kBssSize];
  transform->Inverse(phases, correlation);

  // The longest possible delay plus two samples: 9 for 0.13 m, and 16 for 0.3 m, whose 32 lags fit
  // into kMaxLags.
  const int32_t half = static_cast<int32_t>(std::ceil(kBssRate * spacing / kSpeedOfSound)) + 2;
  float lags[kMaxLags + 2 * (kTaps / 2)] = {};  // with zeros at both ends
  for (int32_t i = 0; i < 2 * half; ++i) {
    // Negative lags lie at the end of the correlation, so lag -1 is read from 255.
    lags[kTaps / 2 + i] = correlation[(i - half + kBssSize) % kBssSize];
  }
  float largest = -1;
  int32_t position = 0;
  for (int32_t i = 0; i < 8 * half; ++i) {
    float value = 0;
    for (int32_t tap = 0; tap < kTaps; ++tap) {
      value += kInterpolation[i % 4][tap] * lags[i / 4 + kTaps - 1 - tap];
    }
    if (value > largest) {
      largest = value;
      position = i;
    }
  }
  is_valid_ = largest > kLeastCorrelation;
  if (is_valid_) quarter_samples_ = position - 4 * half;
  // With 0.13 m and 12 quarter samples this is 12 * 343 / 8320 = 0.49, about 60 degrees.
  const float cosine =
      static_cast<float>(quarter_samples_) * kSpeedOfSound / (kBssRate * spacing * 4);
  // The search goes beyond the possible delays, so the cosine can exceed 1, for which acos has no
  // result.
  if (cosine >= 0.99f) {
    degrees_ = 0;
  } else if (cosine <= -0.99f) {
    degrees_ = 180;
  } else {
    degrees_ = std::acos(cosine) * 180 / std::numbers::pi_v<float>;
  }
}

}  // namespace OrvanRTC
