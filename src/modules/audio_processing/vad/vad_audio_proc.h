// Collects 30 ms of sound and measures what tells a voice from noise.
#ifndef MODULES_AUDIO_PROCESSING_VAD_VAD_AUDIO_PROC_H_
#define MODULES_AUDIO_PROCESSING_VAD_VAD_AUDIO_PROC_H_

#include <cstdint>
#include <memory>

#include "modules/audio_processing/vad/pitch_analysis.h"
#include "modules/audio_processing/vad/pole_zero_filter.h"
#include "modules/audio_processing/vad/voice_features.h"

namespace OrvanRTC {

class VadAudioProc {
 public:
  VadAudioProc();

  // 10 ms at 16 kHz. Every third call has results; 0, or -1 for another length.
  int32_t ExtractFeatures(const int16_t* samples, int32_t length, VoiceFeatures* features);

 private:
  static constexpr int kNumPastSamples = 80;
  static constexpr int kBufferLength = kNumPastSamples + kMaxNumFrames * kLength10Ms;
  static constexpr int kFftSize = 512;

  void MeasurePitch(VoiceFeatures* features);
  // Of the 15 ms from `samples` on.
  double FirstSpectralPeak(const float* samples);

  const std::unique_ptr<PoleZeroFilter> high_pass_filter_;
  float audio_buffer_[kBufferLength] = {};  // begins with the end of the last block
  int32_t num_buffer_samples_ = kNumPastSamples;
  PitchAnalysis pitch_analysis_;
  double log_old_gain_ = -2;
  double old_lag_ = 50;
  int fft_indices_[2 + kFftSize / 2] = {};
  float fft_factors_[kFftSize / 2] = {};
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_VAD_VAD_AUDIO_PROC_H_
