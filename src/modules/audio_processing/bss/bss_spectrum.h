// Spectra of the source separation: 256 samples at 16000 Hz, real and imaginary parts apart, and
// the few complex operations that its loops need.
#ifndef MODULES_AUDIO_PROCESSING_BSS_BSS_SPECTRUM_H_
#define MODULES_AUDIO_PROCESSING_BSS_BSS_SPECTRUM_H_

#include <cstdint>

#include "common_audio/real_dft.h"

namespace OrvanRTC {

constexpr int32_t kBssSize = 256;
constexpr int32_t kBssBins = kBssSize / 2;
constexpr int32_t kBssRate = 16000;
constexpr float kSpeedOfSound = 343;  // m/s

struct BssComplex {
  float re = 0, im = 0;

  BssComplex operator+(BssComplex b) const { return {re + b.re, im + b.im}; }
  BssComplex operator-(BssComplex b) const { return {re - b.re, im - b.im}; }
  BssComplex operator*(BssComplex b) const {
    return {re * b.re - im * b.im, re * b.im + im * b.re};
  }
  BssComplex operator*(float b) const { return {re * b, im * b}; }
  BssComplex Conjugate() const { return {re, -im}; }
  float Energy() const { return re * re + im * im; }
};

// A sound that arrives t seconds later has its phases turned by +2 pi f t.
struct BssSpectrum {
  float re[kBssBins] = {};
  float im[kBssBins] = {};

  BssComplex operator[](int32_t bin) const { return {re[bin], im[bin]}; }
  void Set(int32_t bin, BssComplex value) {
    re[bin] = value.re;
    im[bin] = value.im;
  }
};

// The transform with its work areas. Bin 0 is left out both ways.
class BssTransform {
 public:
  void Forward(float* samples, BssSpectrum* spectrum) {  // overwrites the samples
    RealDft(kBssSize, 1, samples, ip_, w_);
    for (int32_t i = 1; i < kBssBins; ++i) spectrum->Set(i, {samples[2 * i], samples[2 * i + 1]});
  }
  void Inverse(const BssSpectrum& spectrum, float* samples) {
    samples[0] = samples[1] = 0;
    for (int32_t i = 1; i < kBssBins; ++i) {
      samples[2 * i] = spectrum.re[i];
      samples[2 * i + 1] = spectrum.im[i];
    }
    RealDft(kBssSize, -1, samples, ip_, w_);
    for (int32_t i = 0; i < kBssSize; ++i) samples[i] *= 2.0f / kBssSize;
  }

 private:
  int ip_[2 + 16] = {};
  float w_[kBssBins] = {};
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_BSS_BSS_SPECTRUM_H_
