// How loud captured sound is, and how likely it is a voice.
#ifndef MODULES_AUDIO_PROCESSING_VAD_VOICE_ACTIVITY_DETECTOR_H_
#define MODULES_AUDIO_PROCESSING_VAD_VOICE_ACTIVITY_DETECTOR_H_

#include <cstdint>
#include <memory>
#include <vector>

#include "common_audio/resampler/resampler.h"
#include "modules/audio_processing/vad/pitch_based_vad.h"
#include "modules/audio_processing/vad/standalone_vad.h"
#include "modules/audio_processing/vad/vad_audio_proc.h"

namespace OrvanRTC {

// Belongs to the capture thread.
class VoiceActivityDetector {
 public:
  static constexpr int32_t kMaxLength = 320;  // 10 ms at 32 kHz

  explicit VoiceActivityDetector(const MixtureModel& noise = kNoiseModel,
                                 const MixtureModel& speech = kSpeechModel);

  // 10 ms, at most kMaxLength samples. Every third call has results, for three chunks at once.
  void ProcessChunk(const int16_t* audio, int32_t length, int32_t sample_rate_hz);

  const std::vector<double>& chunkwise_voice_probabilities() const { return probabilities_; }
  const std::vector<double>& chunkwise_rms() const { return rms_; }
  float last_voice_probability() const { return last_voice_probability_; }

 private:
  std::vector<double> probabilities_;
  std::vector<double> rms_;
  float last_voice_probability_ = 1;
  Resampler resampler_;
  VadAudioProc audio_processing_;
  const std::unique_ptr<StandaloneVad> standalone_vad_ = StandaloneVad::Create();
  PitchBasedVad pitch_based_vad_;
  VoiceFeatures features_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_VAD_VOICE_ACTIVITY_DETECTOR_H_
