// Takes away what the filter leaves of the echo: a gain for every bin, from how alike microphone,
// loudspeaker and filter output are, and from who seems to be talking; then fills up with noise.
#ifndef MODULES_AUDIO_PROCESSING_AEC_ECHO_SUPPRESSOR_H_
#define MODULES_AUDIO_PROCESSING_AEC_ECHO_SUPPRESSOR_H_

#include <cstdint>

#include "modules/audio_processing/aec/device_rules.h"
#include "modules/audio_processing/aec/echo_spectrum.h"
#include "modules/audio_processing/aec/level_tracker.h"
#include "modules/audio_processing/aec/residual_echo.h"

namespace OrvanRTC {

// One block and the one before it: 128 samples each.
struct SuppressorInput {
  const float* near;
  const float* filtered;            // near without the estimated echo
  const float* near_high;           // above 8000 Hz, or null
  const EchoSpectrum* aligned_far;  // with window, of the time that the echo comes from
  const float* noise_power;         // of the near end, for each bin
  bool far_is_quiet;                // for so long that nobody would miss the noise
  int return_loss_db;               // -100 when not known
};

class EchoSuppressor {
 public:
  // rate_hz is the one of the band, 8000 or 16000.
  explicit EchoSuppressor(int rate_hz = 16000);

  // Level -1 switches the suppressor off, 0..2 are weak to strong.
  void SetLevel(int level);

  // The echo may have moved within the filter, or out of it.
  void DoubtFilter() { residual_echo_.DoubtFilter(); }
  void FoundEcho(bool has_moved) { residual_echo_.FoundEcho(has_moved); }
  bool doubts_filter() const { return residual_echo_.doubts_filter(); }

  // 64 samples for each band, one block late; suppressed is their spectrum.
  void Process(const SuppressorInput& input, const DeviceModel& device, int16_t* out,
               int16_t* out_high, EchoSpectrum* suppressed);
  // The filter adds more than it takes away.
  bool filter_has_diverged() const { return filter_has_diverged_; }

  bool near_talks() const { return near_talks_; }
  bool has_echo() const { return has_echo_; }
  bool is_far_end_only() const {
    return far_activity_.is_active() && !near_is_active_ && !near_talks_;
  }
  bool has_output_activity() const { return output_activity_.is_active(); }
  int ExtraSuppression() const;  // by the rules, on top of the usual gains; dB

 private:
  struct Coherences {
    float near_filtered[kEchoBins];  // 1 where the filter had nothing to take away
    float near_far[kEchoBins];       // 1 where all is echo
  };

  void FollowRoute(const DeviceModel& device);
  void Smooth(const EchoSpectrum& near, const EchoSpectrum& filtered, const EchoSpectrum& far);
  void FollowNearLevel();
  void CheckFilter(const EchoSpectrum& near, EchoSpectrum* filtered);
  PreferredGains ChooseGains(const Coherences& coherence);
  void FollowNearActivity();
  void Suppress(const SuppressorInput& input, const DeviceModel& device, EchoSpectrum* spectrum);
  void ApplyRules(const SuppressorInput& input, const DeviceModel& device);
  void AddComfortNoise(const SuppressorInput& input, EchoSpectrum* spectrum);
  void Synthesize(const EchoSpectrum& spectrum, int16_t* out);
  void AttenuateHighBand(const SuppressorInput& input, const DeviceModel& device,
                         int16_t* out_high) const;

  int mult_;  // rate / 8000
  int level_ = 1;
  bool is_on_ = true;

  // Smoothed spectra.
  float near_power_[kEchoBins], far_power_[kEchoBins], filtered_power_[kEchoBins] = {};
  EchoSpectrum near_filtered_, near_far_;

  // Gains.
  float gains_[kEchoBins] = {};
  float mean_gain_ = 0, mean_low_gain_ = 0;  // of all bins, of bins 0..7
  float far_coherence_min_ = 1;              // 1 while the far end has not been heard
  Overdrive overdrive_;
  bool is_near_end_only_ = false;
  bool has_echo_ = false;
  bool filter_is_worse_ = false;
  bool filter_has_diverged_ = false;

  // Who is talking.
  LevelTracker far_activity_{{.threshold = 16, .floor = 40, .margin = 4}};
  LevelTracker output_activity_{{.threshold = 8, .floor = 50, .margin = 3}};
  ResidualEcho residual_echo_;
  bool near_talks_ = false;      // as the rest of the echo shows
  bool near_is_active_ = false;  // as the levels say
  int blocks_ = 0;               // since the start, or since the speakerphone was switched on
  int last_routing_ = 1;
  float far_level_ = 0, near_level_ = 0;             // dB
  int16_t near_level_min_ = 0, near_level_max_ = 0;  // 70 times the level
  float far_power_sum_ = 0;                          // low band
  float usual_output_power_ = 0, output_power_ = 0;  // low band, without and with the rules

  uint32_t seed_ = 777;
  float overlap_[kEchoBlock] = {};
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AEC_ECHO_SUPPRESSOR_H_
