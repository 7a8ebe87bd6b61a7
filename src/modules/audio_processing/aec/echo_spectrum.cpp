/*
 * Converts between 128 samples and the split spectrum by way of the packed layout of the real
 * transform. Both ends of the spectrum are purely real, so the packed form keeps the last bin's
 * real part in slot 1, where the first bin's imaginary part would be.
 */
#include "modules/audio_processing/aec/echo_spectrum.h"

#include <algorithm>

#include "modules/audio_processing/utility/real_fft128.h"

namespace OrvanRTC {

void TimeToFrequency(const float time[kEchoSpan], Window window, EchoSpectrum* spectrum) {
  float a[kEchoSpan];
  if (window == Window::kRounded) {
    for (int i = 0; i < kEchoBlock; ++i) a[i] = time[i] * kSqrtHanning[i];
    for (int i = 0; i < kEchoBlock; ++i) {
      // Mirrors the rising half, starting at entry 64, so the table needs 65 entries.
      a[kEchoBlock + i] = time[kEchoBlock + i] * kSqrtHanning[kEchoBlock - i];
    }
  } else {
    std::copy_n(time, kEchoSpan, a);
  }
  RealFft128Forward(a);
  spectrum->re[0] = a[0];
  spectrum->im[0] = 0;
  for (int i = 1; i < kEchoBlock; ++i) {
    spectrum->re[i] = a[2 * i];
    spectrum->im[i] = a[2 * i + 1];
  }
  spectrum->re[kEchoBlock] = a[1];
  spectrum->im[kEchoBlock] = 0;
}

void FrequencyToTime(const EchoSpectrum& spectrum, float time[kEchoSpan]) {
  constexpr float kScale = 1.f / kEchoBlock;
  time[0] = spectrum.re[0] * kScale;
  time[1] = spectrum.re[kEchoBlock] * kScale;
  for (int i = 1; i < kEchoBlock; ++i) {
    time[2 * i] = spectrum.re[i] * kScale;
    time[2 * i + 1] = spectrum.im[i] * kScale;
  }
  RealFft128Inverse(time);
}

}  // namespace OrvanRTC
