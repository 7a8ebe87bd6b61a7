// Tells a voice at the microphone from the echo that the filter leaves behind: the rest of an echo
// rises and falls with it, a voice does not.
#ifndef MODULES_AUDIO_PROCESSING_AEC_RESIDUAL_ECHO_H_
#define MODULES_AUDIO_PROCESSING_AEC_RESIDUAL_ECHO_H_

#include "modules/audio_processing/aec/echo_spectrum.h"

namespace OrvanRTC {

class ResidualEcho {
 public:
  explicit ResidualEcho(int mult);  // rate / 8000

  // Once a block: the microphone, the filter's output, and the smoothed powers of both.
  void Update(const EchoSpectrum& near, const EchoSpectrum& filtered,
              const float near_power[kEchoBins], const float filtered_power[kEchoBins],
              bool far_is_audible);

  // Sound was lost, so the echo may be elsewhere than the filter has it. Until the filter removes
  // it again, or has had its time to learn, nothing that is left counts as a voice.
  void DoubtFilter();
  // The filter has it, or follows it from now on.
  void FoundEcho(bool has_moved);
  bool doubts_filter() const { return doubtful_blocks_ > 0; }
  bool hides_echo() const { return doubts_filter() && echo_is_audible_; }

  bool near_talks() const { return blocks_to_talk_ > 0 && !doubts_filter(); }
  // Lets through what stands out from the rest of the echo.
  void RaiseGains(const float filtered_power[kEchoBins], float gains[kEchoBins]) const;

 private:
  static constexpr int kBands = 16, kBandBins = 4;

  struct Band {
    float leak_db = 0;    // power left by the filter in relation to that of the echo
    float leak = 1;       // the same, as a factor
    float quiet = 1e12f;  // power in the quietest moments

    void SetLeak(float db);
  };

  void Smooth(const EchoSpectrum& near, const EchoSpectrum& filtered);
  void FollowLikeness(const float filtered_power[kEchoBins]);
  void FollowLeak(float filtered_power, float echo_power, Band* band) const;
  void NoticeLoss(const EchoSpectrum& near, const EchoSpectrum& filtered,
                  const float near_power[kEchoBins], const float filtered_power[kEchoBins]);
  void FollowDoubt(bool far_is_audible, float output_power, float echo_power);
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
  int doubtful_blocks_ = 0;  // left, of those in which the far end is heard
  int most_doubtful_blocks_, proof_blocks_;
  int removing_blocks_ = 0;  // in which the filter did its work, up to proof_blocks_
  bool echo_is_audible_ = false;
  float misses_ = 0;  // see kMisses

  // The loudness of output and estimate, and how alike their movements are: 0..1.
  float output_mean_ = 0, echo_mean_ = 0;
  float output_variance_ = 0, echo_variance_ = 0, covariance_ = 0;
  float likeness_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AEC_RESIDUAL_ECHO_H_
