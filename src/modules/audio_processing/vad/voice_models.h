// How the features of voices and those of noise are distributed.
#ifndef MODULES_AUDIO_PROCESSING_VAD_VOICE_MODELS_H_
#define MODULES_AUDIO_PROCESSING_VAD_VOICE_MODELS_H_

namespace OrvanRTC {

// A mixture of Gaussians over log pitch gain, spectral peak in Hz and pitch frequency in Hz.
struct MixtureModel {
  static constexpr int kDimensions = 3;
  static constexpr int kComponents = 12;

  double log_weight[kComponents];  // with the normalisation of the component
  double mean[kComponents][kDimensions];
  double inverse_covariance[kComponents][kDimensions][kDimensions];

  double Density(const double* features) const;
};

extern const MixtureModel kNoiseModel;
extern const MixtureModel kSpeechModel;

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_VAD_VOICE_MODELS_H_
