// Estimates the spectrum of steady noise while somebody may be speaking over it.
#ifndef MODULES_AUDIO_PROCESSING_NS_NOISE_TRACKER_H_
#define MODULES_AUDIO_PROCESSING_NS_NOISE_TRACKER_H_

#include <cstdint>

#include "modules/audio_processing/ns/spectrum.h"

namespace OrvanRTC {

constexpr int32_t kStartupBlocks = 50;  // in which the model has a say

// A quarter of the time the magnitude is below the noise that this finds. Three estimates learn at
// staggered times, each for 200 blocks. The lower one of the last two counts: when somebody speaks
// without a pause, one may lie inside the speech.
class QuantileNoise {
 public:
  QuantileNoise();
  void Update(const NsSpectrum& spectrum, int32_t block_index);
  const uint32_t* noise() const { return noise_; }

 private:
  struct Estimate {
    int32_t log_quantile[kMaxNsBins];  // natural, Q8
    int16_t density[kMaxNsBins];       // of log magnitudes at the quantile, Q9
    int32_t counter;                   // blocks learnt
  };
  static void Learn(const NsSpectrum& spectrum, int32_t least_step, Estimate* estimate);
  void Publish(const Estimate& estimate, int32_t bins);

  Estimate estimates_[3];
  uint32_t latest_[kMaxNsBins] = {};  // quantile
  uint32_t noise_[kMaxNsBins] = {};
};

// Until the quantiles mean something: white noise, or noise that falls with the frequency, fitted
// to the blocks so far.
class StartupNoise {
 public:
  explicit StartupNoise(int32_t bins);
  void Update(const NsSpectrum& spectrum, int32_t block_index);
  const uint32_t* noise() const { return noise_; }
  int32_t gain(int32_t bin) const;  // by which it would damp the mean spectrum so far, Q14

 private:
  static constexpr int32_t kFirstBin = 5;  // rumble is below

  int32_t log_bin_[kMaxNsBins] = {};  // distance of log2(bin) from the mean, Q12
  int64_t log_bin_energy_ = 0;        // Q24
  uint64_t white_sum_ = 0;
  int64_t pink_numerator_sum_ = 0;  // log2 of the magnitude at the mean bin, Q12
  int64_t pink_slope_sum_ = 0;      // Q12
  uint64_t magnitude_sum_[kMaxNsBins] = {};
  uint32_t noise_[kMaxNsBins] = {};
  int32_t blocks_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_NS_NOISE_TRACKER_H_
