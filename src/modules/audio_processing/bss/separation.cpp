/*
 * Separates the target from other sound, each frequency on its own. Steer sets the phase turn that
 * makes the target vanish from the difference of the microphones. Process then lets Learn adjust
 * one column of each matrix, depending on whether the target speaks, and Project uses the new
 * matrices to compute the target as mic0 hears it. The matrices carry over from block to block and
 * are not reset by steering.
 */
#include "modules/audio_processing/bss/separation.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace OrvanRTC {
namespace {

// Bins 0 and 127 are never written, so the output spectrum has to come in zeroed there, as a new
// BssSpectrum is.
constexpr int32_t kLastBin = kBssBins - 2;
constexpr float kStep = 0.2f;
constexpr float kRateWithTarget = 0.005f, kRateWithoutTarget = 0.3f;

BssComplex Phase(BssComplex value) { return value * (1 / std::sqrt(value.Energy() + 1e-6f)); }

}  // namespace

Separation::Separation() {
  // Together with the zeros of a01_ and a10_ this is the identity: at first the output is mic0
  // itself.
  std::fill_n(a00_.re, kBssBins, 1.0f);
  std::fill_n(a11_.re, kBssBins, 1.0f);
}

void Separation::Steer(float degrees, float spacing) {
  const float pi = std::numbers::pi_v<float>;
  // Phase turn per bin. At 90 degrees it is practically 0 and mic0 is subtracted as it is; at 0
  // degrees and 0.13 m it is about 0.149 radians.
  const float turn =
      std::cos(degrees * pi / 180) * 2 * pi * spacing * kBssRate / (kBssSize * kSpeedOfSound);
  for (int32_t i = 0; i < kBssBins; ++i) {
    const float phase = turn * static_cast<float>(i);
    steering_.Set(i, {std::cos(phase), std::sin(phase)});
  }
}

void Separation::Process(const BssSpectrum& mic0, const BssSpectrum& mic1, bool target_speaks,
                         BssSpectrum* out) {
  Learn(mic0, mic1, target_speaks);
  Project(mic0, mic1, out);
}

void Separation::Learn(const BssSpectrum& mic0, const BssSpectrum& mic1, bool target_speaks) {
  // With the target the way it comes through is learnt, without it the way the others do.
  BssSpectrum& changed0 = target_speaks ? a00_ : a01_;
  BssSpectrum& changed1 = target_speaks ? a10_ : a11_;
  // Without the target, learning is 60 times as fast.
  const float rate = target_speaks ? kRateWithTarget : kRateWithoutTarget;
  for (int32_t i = 1; i <= kLastBin; ++i) {
    const BssComplex difference = mic1[i] - steering_[i] * mic0[i];
    const BssComplex y0 = a00_[i] * mic0[i] + a01_[i] * difference;
    const BssComplex y1 = a10_[i] * mic0[i] + a11_[i] * difference;
    power_[i] = 0.5f * power_[i] + 0.25f * (y0.Energy() + y1.Energy());
    const float step = -rate * kStep / std::sqrt(power_[i] + 1e-6f);
    // Both old values are read before either is written, because each update needs the other one
    // as it was.
    const BssComplex old0 = changed0[i], old1 = changed1[i];
    changed0.Set(i, old0 + Phase(y0) * y1.Conjugate() * old1 * step);
    changed1.Set(i, old1 + Phase(y1) * y0.Conjugate() * old0 * step);
  }
}

void Separation::Project(const BssSpectrum& mic0, const BssSpectrum& mic1, BssSpectrum* out) {
  float energy[kBssBins];
  for (int32_t i = 1; i <= kLastBin; ++i) {
    const BssComplex x0 = mic0[i];
    const BssComplex y0 = a00_[i] * x0 + a01_[i] * (mic1[i] - steering_[i] * x0);
    const BssComplex determinant = a00_[i] * a11_[i] - a01_[i] * a10_[i];
    // Multiplies y0 by the first element of the inverse matrix, which undoes whatever scale the
    // learning gave it. With a00 = 2, a11 = 1 and zeros elsewhere, y0 is 2 * x0, the determinant
    // is 2, and the result is x0 again.
    const BssComplex projected =
        a11_[i] * determinant.Conjugate() * y0 * (1 / determinant.Energy());
    energy[i] = projected.Energy();
    const float most = x0.Energy();
    out->Set(i, projected * (energy[i] > most ? std::sqrt(most / energy[i]) : 1));  // no louder
  }
  for (int32_t i = 1; i <= kLastBin; ++i) {
    // A determinant of 0 makes the energy infinite or NaN. The comparison above does not catch
    // that, so such bins are replaced here before they reach the inverse transform.
    if (std::isfinite(energy[i])) continue;
    // A matrix without an inverse: the microphone passes, and learning starts afresh.
    out->Set(i, mic0[i]);
    a00_.Set(i, {1, 0});
    a01_.Set(i, {0, 0});
    a10_.Set(i, {0, 0});
    a11_.Set(i, {1, 0});
  }
}

}  // namespace OrvanRTC
