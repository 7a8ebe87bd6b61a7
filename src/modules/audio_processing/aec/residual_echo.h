// Tells a voice at the microphone from the echo that the filter leaves behind: the rest of an echo
// rises and falls with it, a voice does not.
#ifndef MODULES_AUDIO_PROCESSING_AEC_RESIDUAL_ECHO_H_
#define MODULES_AUDIO_PROCESSING_AEC_RESIDUAL_ECHO_H_

#include "modules/audio_processing/aec/echo_spectrum.h"

namespace OrvanRTC {

class ResidualEcho {
 public:
  explicit ResidualEcho(int mult);  // rate / 8000

  // Once a block: the microphone, the filter's output, and the latter's smoothed power.
  void Update(const EchoSpectrum& near, const EchoSpectrum& filtered,
              const float filtered_power[kEchoBins]);

  bool near_talks() const { return blocks_to_talk_ > 0; }
  // Lets through what stands out from the rest of the echo.
  void RaiseGains(const float filtered_power[kEchoBins], float gains[kEchoBins]) const;

 private:
  static constexpr int kBands = 16, kBandBins = 4;

  struct Band {
    float leak_db = 0;    // power left by the filter in relation to that of the echo
    float leak = 1;       // the same, as a factor
    float quiet = 1e12f;  // power in the quietest moments
  };

  void Smooth(const EchoSpectrum& near, const EchoSpectrum& filtered);
  void FollowLikeness(const float filtered_power[kEchoBins]);
  void FollowLeak(float filtered_power, float echo_power, Band* band) const;
  void Decide(float excess_db);
  // What is sure to be echo, after a change of its path: the filter's output is like its estimate.
  float CoherentPower(int bin) const { return cross_.Power(bin) / echo_power_[bin]; }

  float memory_;
  float blocks_per_ms_;
  int voice_bands_;  // up to 4000 Hz; they tell whether somebody talks

  float echo_power_[kEchoBins];  // as the filter estimates it
  EchoSpectrum cross_;           // of output and estimate
  Band bands_[kBands];
  int blocks_to_talk_ = 0;

  // The loudness of output and estimate, and how alike their movements are: 0..1.
  float output_mean_ = 0, echo_mean_ = 0;
  float output_variance_ = 0, echo_variance_ = 0, covariance_ = 0;
  float likeness_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AEC_RESIDUAL_ECHO_H_
