// How likely it is that somebody speaks, in the whole block and at every frequency. Three features
// tell: how far the spectrum stands out from the noise, how peaked it is, and how far its shape is
// from that of the noise. Histograms of the last blocks set what counts as much.
#ifndef MODULES_AUDIO_PROCESSING_NS_SPEECH_PRESENCE_H_
#define MODULES_AUDIO_PROCESSING_NS_SPEECH_PRESENCE_H_

#include <cstdint>

#include "modules/audio_processing/ns/spectrum.h"

namespace OrvanRTC {

class SpeechPresence {
 public:
  explicit SpeechPresence(int32_t bins);

  // noise is what the spectrum's shape is compared with; the ratios are in Q11.
  void Update(const NsSpectrum& spectrum, const uint32_t* noise, const int32_t* posterior_snr,
              const int32_t* prior_snr);

  int32_t probability(int32_t bin) const { return probability_[bin]; }  // Q14
  int32_t absence() const { return absence_; }                          // of the whole block, Q14

 private:
  static constexpr int32_t kHistogramBins = 1000;
  using Histogram = uint16_t[kHistogramBins];

  void UpdateLikelihood(const NsSpectrum& spectrum, const int32_t* posterior_snr,
                        const int32_t* prior_snr);
  void UpdateFlatness(const NsSpectrum& spectrum);
  void UpdateDifference(const NsSpectrum& spectrum, const uint32_t* noise);
  void CountFeatures();
  void SetThresholds();
  int32_t Indicator() const;

  const int32_t likelihood_one_;  // a mean log likelihood ratio of 1, as the sum over the bins
  int32_t log_likelihood_[kMaxNsBins] = {};  // Q12
  int32_t likelihood_;                       // sum of these
  int32_t likelihood_threshold_;
  int32_t flatness_ = 20480;  // 40960 is a flat spectrum
  int32_t flatness_threshold_ = 20480;
  int32_t difference_ = 50 << 8;  // 25600 is the mean energy of the blocks
  int32_t difference_threshold_ = 50;
  double mean_energy_ = 0;
  int32_t energy_blocks_ = 0;  // that it is the mean of
  int32_t likelihood_weight_ = 6, flatness_weight_ = 0, difference_weight_ = 0;

  Histogram likelihood_histogram_ = {}, flatness_histogram_ = {}, difference_histogram_ = {};
  int32_t counted_blocks_ = 0;
  int32_t absence_ = kQ14One / 2;
  int32_t probability_[kMaxNsBins] = {};
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_NS_SPEECH_PRESENCE_H_
