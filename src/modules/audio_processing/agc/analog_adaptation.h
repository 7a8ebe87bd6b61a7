// Finds the microphone level at which speech is as loud as wanted.
#ifndef MODULES_AUDIO_PROCESSING_AGC_ANALOG_ADAPTATION_H_
#define MODULES_AUDIO_PROCESSING_AGC_ANALOG_ADAPTATION_H_

#include <cstdint>

#include "modules/audio_processing/agc/agc_vad.h"

namespace OrvanRTC {

// What 10 ms of the microphone's signal tell.
struct MicFrame {
  int32_t envelope[10] = {};  // largest squared sample of each ms
  int32_t energy[5] = {};     // of 16 samples each, shifted right by 4
};

class AnalogAdaptation {
 public:
  void Init(int32_t min_level, int32_t max_level, bool has_slider);

  // One frame. -1 for a level outside the device's range.
  int32_t Process(const MicFrame& frame, const AgcVad& vad_mic, int32_t level_in, bool echo,
                  int32_t* level_out, bool* saturated);

  // The level in force; above max_analog() the signal itself has to be raised.
  int32_t level() const { return level_; }
  int32_t max_analog() const { return max_analog_; }
  int32_t max_level() const { return max_level_; }
  void set_level(int32_t level) { level_ = level; }
  void ResetLimits() { limits_ = kStartLimits; }

 private:
  // A range of the long-term energy, and how long speech may stay outside.
  struct Limits {
    int32_t upper, lower;
  };
  static constexpr Limits kStartLimits = {16895980, 10660640};     // +-1 dB around the target
  static constexpr Limits kPrimaryLimits = {21270780, 8468050};    // +-2 dB
  static constexpr Limits kSecondaryLimits = {42440780, 4244080};  // +-5 dB

  void TakeLevel(int32_t level_in);
  void LowerWhenSaturated(const MicFrame& frame, bool* saturated);
  void RaiseInSilence(const MicFrame& frame);
  void UpdateSpeechThreshold(const AgcVad& vad_mic);
  void FollowSpeech();
  void Lower(int32_t factor, int32_t least_step);  // factor in Q15
  void Raise(const int32_t* slopes, const int32_t* offsets, int32_t least_step);
  void ForgetSpeech();

  bool has_slider_ = true;  // else the level is that of a gain
  int32_t min_level_ = 0;
  int32_t max_analog_ = 0;      // the top of the device's range
  int32_t max_level_ = 0;       // with what the signal can be raised by
  int32_t max_init_ = 0;        // its first value
  int32_t min_output_ = 0;      // the lowest level to propose
  int32_t recovery_level_ = 0;  // silence raises the level up to here
  int32_t level_ = 0;
  bool is_first_call_ = true;

  int32_t envelope_sum_ = 0;  // of very large squares
  Limits limits_ = kStartLimits;
  int32_t inner_change_time_ = 520, outer_change_time_ = 340;  // ms outside before a change
  int32_t speech_threshold_ = 400;                             // for the log ratio of the estimator
  int32_t energy_ring_[10] = {};
  int32_t ring_position_ = 0;
  int32_t ring_sum_ = 1250;  // an eighth of the ring's energies
  int32_t short_term_energy_ = 16284;
  int32_t long_term_energy_ = 0;
  int32_t max_short_term_energy_ = 0;  // since speech began

  // Milliseconds.
  int32_t too_high_ = 0, too_low_ = 0, inside_ = 0;
  int32_t zero_signal_ = 0, mute_guard_ = 0, active_speech_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AGC_ANALOG_ADAPTATION_H_
