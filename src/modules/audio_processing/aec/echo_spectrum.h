// The spectrum of 128 samples as the echo canceller works on it, real and imaginary parts apart.
#ifndef MODULES_AUDIO_PROCESSING_AEC_ECHO_SPECTRUM_H_
#define MODULES_AUDIO_PROCESSING_AEC_ECHO_SPECTRUM_H_

#include "modules/audio_processing/utility/echo_gains.h"

namespace OrvanRTC {

constexpr int kEchoBlock = 64;  // samples; 8 ms at 8000 Hz, else 4 ms
constexpr int kEchoSpan = 2 * kEchoBlock;

// Smoothed powers and cross spectra stop here in silence: numbers much smaller than this would slow
// the processor down.
constexpr float kSpectrumFloor = 1e-15f;

struct EchoSpectrum {
  float re[kEchoBins] = {};
  float im[kEchoBins] = {};

  float Power(int bin) const { return re[bin] * re[bin] + im[bin] * im[bin]; }
};

enum class Window { kNone, kRounded };
void TimeToFrequency(const float time[kEchoSpan], Window window, EchoSpectrum* spectrum);
// The exact way back from a spectrum without window.
void FrequencyToTime(const EchoSpectrum& spectrum, float time[kEchoSpan]);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AEC_ECHO_SPECTRUM_H_
