/*
 * Rates each frame as voice or noise by weighing two mixture models against each other with Bayes'
 * rule, then merges the result with the probability already in the caller's array. The merged
 * values go into a ring whose mean becomes the prior of the next frame. Frames therefore have to
 * come in time order, and one object serves one stream.
 */
#include "modules/audio_processing/vad/pitch_based_vad.h"

#include <algorithm>
#include <cmath>

namespace OrvanRTC {
namespace {

// A prior of 0 or 1 would outweigh both models whatever they say.
constexpr double kMinProbability = 0.01, kMaxProbability = 0.99;

double Limit(double probability) {
  return std::clamp(probability, kMinProbability, kMaxProbability);
}

}  // namespace

double MixtureModel::Density(const double* features) const {
  double density = 0;
  for (int component = 0; component < kComponents; ++component) {
    double difference[kDimensions], distance = 0;
    for (int i = 0; i < kDimensions; ++i) difference[i] = features[i] - mean[component][i];
    for (int i = 0; i < kDimensions; ++i) {
      for (int j = 0; j < kDimensions; ++j) {
        distance += difference[i] * inverse_covariance[component][i][j] * difference[j];
      }
    }
    density += std::exp(log_weight[component] - 0.5 * distance);
  }
  return density;
}

double PitchBasedVad::FrameProbability(const VoiceFeatures& features, int frame) const {
  constexpr double kMinPeakHz = 200, kMaxPeakHz = 2000;
  constexpr double kMinLogGain = -2, kSureLogGain = -0.9;
  constexpr double kNoDensity = 1e-300;

  const double gain = features.log_pitch_gain[frame];
  const double peak = features.spectral_peak_hz[frame];
  // Outside these limits the models have no say: the other density counts as 1e-12 of the one.
  if (peak < kMinPeakHz || peak > kMaxPeakHz || gain < kMinLogGain) return kMinProbability;
  if (gain > kSureLogGain) return kMaxProbability;

  const double values[] = {gain, peak, features.pitch_frequency_hz[frame]};
  const double speech = speech_.Density(values), noise = noise_.Density(values);
  // Far from both models the densities underflow and the ratio could become 0 / 0; the NaN would
  // then stick in the running sum behind the prior.
  if (speech <= kNoDensity && noise <= kNoDensity) return prior_probability_;
  const double weighted = prior_probability_ * speech;
  return Limit(weighted / (weighted + (1 - prior_probability_) * noise));
}

void PitchBasedVad::VoicingProbability(const VoiceFeatures& features, double* probabilities) {
  for (int i = 0; i < features.num_frames; ++i) {
    const double own = FrameProbability(features, i), other = probabilities[i];
    const double both = own * other;
    // The odds of the two multiply: 0.5 from the other detector leaves 0.8 at 0.8, while 0.01
    // pulls it down to about 0.04.
    probabilities[i] = both / (both + (1 - own) * (1 - other));
    UpdatePrior(probabilities[i]);
  }
}

void PitchBasedVad::UpdatePrior(double probability) {
  constexpr int kTransientWidth = 7;
  constexpr double kTransientThreshold = 0.2;
  // Insert comes first, because RemoveTransient judges by the newest value and may change the
  // mean.
  posteriors_.Insert(probability);
  posteriors_.RemoveTransient(kTransientWidth, kTransientThreshold);
  prior_probability_ = Limit(posteriors_.Mean());
}

}  // namespace OrvanRTC
