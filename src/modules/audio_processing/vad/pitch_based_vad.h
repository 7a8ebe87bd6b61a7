// Tells a voice from noise by its pitch and its lowest formant.
#ifndef MODULES_AUDIO_PROCESSING_VAD_PITCH_BASED_VAD_H_
#define MODULES_AUDIO_PROCESSING_VAD_PITCH_BASED_VAD_H_

#include "modules/audio_processing/vad/vad_circular_buffer.h"
#include "modules/audio_processing/vad/voice_features.h"
#include "modules/audio_processing/vad/voice_models.h"

namespace OrvanRTC {

class PitchBasedVad {
 public:
  explicit PitchBasedVad(const MixtureModel& noise = kNoiseModel,
                         const MixtureModel& speech = kSpeechModel)
      : noise_(noise), speech_(speech) {}

  // Combines its own findings with the probabilities that another detector has put there, one for
  // each frame.
  void VoicingProbability(const VoiceFeatures& features, double* probabilities);

 private:
  double FrameProbability(const VoiceFeatures& features, int frame) const;
  void UpdatePrior(double probability);

  const MixtureModel& noise_;
  const MixtureModel& speech_;
  double prior_probability_ = 0.3;
  VadCircularBuffer posteriors_{500};  // 5 s
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_VAD_PITCH_BASED_VAD_H_
