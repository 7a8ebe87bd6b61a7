// The encoder's view of its input: the newest 256 samples, filtered and transformed once for all
// stages.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_ANALYSIS_WINDOW_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_ANALYSIS_WINDOW_H_

#include <cstdint>

namespace OrvanRTC {

inline constexpr int kHvxcWindowSamples = 256;
inline constexpr int kHvxcCodedStart = 48;  // a window's own frame is its samples 48..207
inline constexpr int kHvxcBins = 128;       // of 31.25 Hz

struct HvxcAnalysisWindow {
  float samples[kHvxcWindowSamples];
  float filtered[kHvxcWindowSamples];  // samples without hum
  float magnitudes[kHvxcBins];         // spectrum of the filtered samples
};

struct HvxcHighPass {
  double memories[2][4];  // by section: two inputs, two outputs
};

// Moves the window on by one frame of 160 samples.
void AdvanceWindow(const int16_t* frame, HvxcHighPass* filter, HvxcAnalysisWindow* window);

// 256 samples under the Hamming window of unit energy, whose spectrum all magnitudes go by.
const float* HvxcUnitWindow();
void WindowedMagnitudes(const float* samples, float* magnitudes);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_ANALYSIS_WINDOW_H_
