#include "modules/audio_processing/agc/analog_adaptation.h"

#include <algorithm>
#include <iterator>
#include <numeric>

namespace OrvanRTC {
namespace {

constexpr int32_t kTargetEnergy = 13420950;

// How much a level that is too low rises, by its place in the range (Q14): the factor is a chain of
// lines, offset (Q14) - slope (Q13) * place. The first pair is for speech that is far too quiet.
constexpr int32_t kPlaces[] = {1311, 2622, 3933, 5244, 6555, 7865, 12125};
constexpr int32_t kFarSlopes[] = {21793, 12517, 7189, 4129, 2372, 1362, 472, 78};
constexpr int32_t kFarOffsets[] = {25395, 23911, 22206, 20737, 19612, 18805, 17951, 17367};
constexpr int32_t kNearSlopes[] = {2063, 1731, 1452, 1218, 1021, 857, 597, 337};
constexpr int32_t kNearOffsets[] = {18432, 18379, 18290, 18177, 18052, 17920, 17670, 17286};

}  // namespace

void AnalogAdaptation::Init(int32_t min_level, int32_t max_level, bool has_slider) {
  *this = {};
  has_slider_ = has_slider;
  min_level_ = min_level;
  max_analog_ = max_level;
  max_init_ = max_level_ = max_level + (max_level - min_level) / 4;
  min_output_ = min_level + static_cast<int32_t>(int64_t{max_level_ - min_level} * 10 >> 8);
  recovery_level_ = max_analog_;
  level_ = has_slider ? max_analog_ : 127;
  long_term_energy_ = kTargetEnergy;
  std::fill(std::begin(energy_ring_), std::end(energy_ring_), 1000);
}

void AnalogAdaptation::ForgetSpeech() {
  active_speech_ = 0;
  max_short_term_energy_ = 0;
}

void AnalogAdaptation::TakeLevel(int32_t level_in) {
  const int32_t start_level =
      min_level_ + static_cast<int32_t>(int64_t{max_level_ - min_level_} * 51 >> 9);
  if (is_first_call_) {
    is_first_call_ = false;
    level_ = has_slider_ ? std::max(level_in, start_level) : level_in;
    return;
  }
  // The slider cannot show more than its end.
  if (level_in == level_ || (level_in == max_analog_ && level_ > max_analog_)) return;
  // Somebody has moved it, perhaps so low that nothing would be heard again.
  level_ = has_slider_ && level_in < min_output_ ? start_level : level_in;
}

void AnalogAdaptation::Lower(int32_t factor, int32_t least_step) {
  const int64_t lowered = min_level_ + (int64_t{level_ - min_level_} * factor >> 15);
  level_ = static_cast<int32_t>(std::min<int64_t>(lowered, level_ - least_step));
}

void AnalogAdaptation::Raise(const int32_t* slopes, const int32_t* offsets, int32_t least_step) {
  const int64_t place = max_init_ == min_level_
                            ? 1 << 14
                            : (int64_t{level_ - min_level_} << 14) / (max_init_ - min_level_);
  const int64_t line =
      std::upper_bound(std::begin(kPlaces), std::end(kPlaces), place) - std::begin(kPlaces);
  const int64_t factor = offsets[line] - (slopes[line] * place >> 13);
  const int64_t raised = min_level_ + (factor * (level_ - min_level_) >> 14);
  level_ = static_cast<int32_t>(std::max<int64_t>(raised, level_ + least_step));
}

void AnalogAdaptation::LowerWhenSaturated(const MicFrame& frame, bool* saturated) {
  constexpr int32_t kLargeSquare = 918552575, kMostLargeSquares = 25000;
  for (int32_t envelope : frame.envelope) {
    if (envelope > kLargeSquare) envelope_sum_ += envelope >> 20;
  }
  if (envelope_sum_ > kMostLargeSquares) {
    envelope_sum_ = 0;
    long_term_energy_ = static_cast<int32_t>(int64_t{long_term_energy_} * 7 / 8);
    recovery_level_ = level_;
    Lower(29591, 2);
    if (level_ < min_output_) *saturated = true;
    too_high_ = -100;
    ForgetSpeech();
    inner_change_time_ = 520;
    outer_change_time_ = 340;
    inside_ = 0;
    mute_guard_ = 0;
    limits_ = kStartLimits;
  }
  envelope_sum_ = static_cast<int32_t>(int64_t{envelope_sum_} * 32440 >> 15);
}

// Some microphones are off at the low end of their slider.
void AnalogAdaptation::RaiseInSilence(const MicFrame& frame) {
  const int64_t sum =
      std::accumulate(std::begin(frame.envelope), std::end(frame.envelope), int64_t{0});
  zero_signal_ = sum < 500 ? zero_signal_ + 10 : 0;
  if (mute_guard_ > 0) mute_guard_ -= 10;
  if (zero_signal_ <= 500) return;
  zero_signal_ = 0;
  if (level_ < (max_analog_ + min_level_ + 1) >> 1) {
    const int32_t raised = static_cast<int32_t>(int64_t{level_} * 1126 >> 10);
    level_ = std::max(level_, std::min(raised, recovery_level_));
  }
  ForgetSpeech();
  mute_guard_ = 8000;
}

void AnalogAdaptation::UpdateSpeechThreshold(const AgcVad& vad_mic) {
  const int32_t deviation = vad_mic.deviation_long_term;
  if (deviation < 2500) {
    speech_threshold_ = 1500;
    return;
  }
  const int32_t wanted = 400 + std::max(0, (4500 - deviation) / 2);
  speech_threshold_ = (31 * speech_threshold_ + wanted) >> 5;
}

void AnalogAdaptation::FollowSpeech() {
  if (active_speech_ < 250) {
    active_speech_ += 2;
    max_short_term_energy_ = std::max(max_short_term_energy_, short_term_energy_);
  } else if (active_speech_ == 250) {
    active_speech_ += 2;
    long_term_energy_ = (max_short_term_energy_ >> 3) * 10;
  }
  long_term_energy_ += (ring_sum_ - long_term_energy_) >> 10;

  const bool far_too_high = long_term_energy_ > kSecondaryLimits.upper;
  const bool far_too_low = long_term_energy_ < kSecondaryLimits.lower;
  const int32_t change_time = far_too_high || far_too_low ? outer_change_time_ : inner_change_time_;
  if (far_too_high || long_term_energy_ > limits_.upper) {
    too_low_ = inside_ = 0;
    too_high_ += 2;
    if (too_high_ <= change_time) return;
    too_high_ = 0;
    long_term_energy_ = static_cast<int32_t>(int64_t{long_term_energy_} * 53 >> 6);
    max_level_ = std::max((15 * max_level_ + level_) >> 4, max_analog_);
    recovery_level_ = level_;
    Lower(far_too_high ? 31130 : 31621, 1);
    if (far_too_high) ForgetSpeech();
  } else if (far_too_low || long_term_energy_ < limits_.lower) {
    too_high_ = inside_ = 0;
    too_low_ += 2;
    if (too_low_ <= change_time) return;
    too_low_ = 0;
    long_term_energy_ = static_cast<int32_t>(int64_t{long_term_energy_} * 67 >> 6);
    if (far_too_low) {
      Raise(kFarSlopes, kFarOffsets, 2);
    } else {
      Raise(kNearSlopes, kNearOffsets, 1);
    }
  } else {
    too_high_ = too_low_ = 0;
    if (inside_ <= 4000) {
      inside_ += 2;
      return;
    }
    // The level fits: from here on it takes more to change it.
    inner_change_time_ = 1000;
    outer_change_time_ = 500;
    limits_ = kPrimaryLimits;
  }
}

int32_t AnalogAdaptation::Process(const MicFrame& frame, const AgcVad& vad_mic, int32_t level_in,
                                  bool echo, int32_t* level_out, bool* saturated) {
  if (level_in > max_analog_ || level_in < min_level_) return -1;
  TakeLevel(level_in);
  const int32_t last_level = level_;
  LowerWhenSaturated(frame, saturated);
  RaiseInSilence(frame);
  UpdateSpeechThreshold(vad_mic);
  for (int32_t energy : frame.energy) {
    ring_sum_ += (energy - energy_ring_[ring_position_]) >> 3;
    energy_ring_[ring_position_] = energy;
    ring_position_ = (ring_position_ + 1) % static_cast<int32_t>(std::size(energy_ring_));
    short_term_energy_ += (energy - short_term_energy_) >> 6;
    if (vad_mic.log_ratio > speech_threshold_) FollowSpeech();
  }

  const bool was_just_muted = mute_guard_ > 0 && mute_guard_ < 8000;
  if (echo || was_just_muted) level_ = std::min(level_, last_level);
  level_ = std::clamp(level_, min_output_, max_level_);
  if (level_ > 127) level_ = std::min(level_, last_level + 5);
  *level_out = std::min(level_, max_analog_);
  return 0;
}

}  // namespace OrvanRTC
