/*
 * Computes a gain for each bin from smoothed spectra of microphone, filter output and loudspeaker,
 * applies the gains to the filter output and turns the result back into samples. The order in
 * Process matters: smoothing comes before the coherences, the levels and the residual echo's
 * update, which read the smoothed powers. The gains are then chosen, shaped and averaged, and the
 * rules in Suppress change them last, before comfort noise fills what they took. Much state is
 * carried over, so blocks have to come in sequence.
 */
#include "modules/audio_processing/aec/echo_suppressor.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "common/numbers.h"
#include "common_audio/signal_processing/signal_processing.h"

namespace OrvanRTC {
namespace {

constexpr int kMaxBlocks = 1200000;
constexpr int kBlocksAfterRouteChange = 10;
constexpr int kLevelSettlingBlocks = 100;
constexpr int kEarlyBlocks = 1249;  // in which the filter still learns
constexpr int kNearLevelScale = 70;
constexpr float kGainInDoubt = 0.1f;
constexpr float kAudibleFarLevel = 30;  // dB, as far_level_

// By level: the natural logarithm of the gain to reach, and the least exponent of the gains.
constexpr float kTargetSuppression[] = {-6.9f, -11.5f, -18.4f};
constexpr float kMinOverdrive[] = {1, 2, 5};

// Approaches a new minimum or maximum quickly and leaves it slowly.
int16_t TrackExtreme(int16_t tracked, int16_t value, int down_shift, int up_shift) {
  // The shifts set the speed: with a down_shift of 3, a value 800 below moves the result by 100.
  // With an up_shift of 10, a rise of less than 1024, about 14.6 dB at 70 steps per dB, moves it
  // not at all.
  if (value < tracked) return static_cast<int16_t>(tracked - ((tracked - value) >> down_shift));
  return static_cast<int16_t>(tracked + ((value - tracked) >> up_shift));
}

}  // namespace

EchoSuppressor::EchoSuppressor(int rate_hz)
    : mult_(rate_hz / 8000), residual_echo_(rate_hz / 8000) {
  std::fill_n(near_power_, kEchoBins, 1.f);
  std::fill_n(far_power_, kEchoBins, 1.f);
}

// level indexes tables of three entries, so it must not exceed 2. Switched off, level_ becomes 0
// and not -1, because the gains are still computed with it. While switched on, Suppress may
// replace it after each block.
void EchoSuppressor::SetLevel(int level) {
  is_on_ = level >= 0;
  level_ = std::max(level, 0);
}

int EchoSuppressor::ExtraSuppression() const {
  if (!is_on_) return 0;
  const auto level = [](float power) {
    return power > kPowerFloor ? static_cast<int>(LowBandLevel(power)) : 0;
  };
  // Each level is cut to whole dB first: 45.7 without the rules and 30.2 with them give 15.
  return level(usual_output_power_) - level(output_power_);
}

void EchoSuppressor::Process(const SuppressorInput& input, const DeviceModel& device, int16_t* out,
                             int16_t* out_high, EchoSpectrum* suppressed) {
  EchoSpectrum near;
  TimeToFrequency(input.near, Window::kRounded, &near);
  TimeToFrequency(input.filtered, Window::kRounded, suppressed);

  FollowRoute(device);
  Smooth(near, *suppressed, *input.aligned_far);
  FollowNearLevel();
  residual_echo_.Update(near, *suppressed, near_power_, filtered_power_,
                        far_level_ > kAudibleFarLevel);
  // Has to come after Smooth and the residual echo's update, which need the filter's own output:
  // this may overwrite suppressed with near.
  CheckFilter(near, suppressed);

  Coherences coherence;
  for (int i = 0; i < kEchoBins; ++i) {
    // The squared cross spectrum over both powers, all smoothed alike; the small constant only
    // keeps the division defined when a power is almost nothing.
    coherence.near_filtered[i] =
        near_filtered_.Power(i) / (near_power_[i] * filtered_power_[i] + 1e-10f);
    coherence.near_far[i] = near_far_.Power(i) / (far_power_[i] * near_power_[i] + 1e-10f);
  }
  const PreferredGains preferred = ChooseGains(coherence);
  overdrive_.Update(preferred.middle, mult_, kTargetSuppression[level_], kMinOverdrive[level_]);
  // Forgets the far end slowly: from 0.4 back to 1 takes 1000 blocks at 8000 Hz or 2000 at 16000
  // Hz, 8 seconds either way. At exactly 1 ChooseGains takes the far end as not heard.
  far_coherence_min_ = std::min(far_coherence_min_ + 0.0006f / static_cast<float>(mult_), 1.f);

  // Who talks here would be lost together with the echo.
  const bool spares_voice = near_is_active_ && !residual_echo_.doubts_filter();
  // near_is_active_ is still that of the block before, as FollowNearActivity needs the gains of
  // this one. At level 1 a smoothed overdrive of 6 is held to 2 for a voice.
  const float exponent =
      spares_voice ? std::min(overdrive_.smoothed, kMinOverdrive[level_]) : overdrive_.smoothed;
  ShapeGains(gains_, preferred.upper, exponent);
  if (residual_echo_.hides_echo()) {
    for (float& gain : gains_) gain *= kGainInDoubt;
  }
  // Also while the filter is worse: it would learn from the voice and stay so.
  near_talks_ = residual_echo_.near_talks();
  if (near_talks_ && !filter_is_worse_) residual_echo_.RaiseGains(filtered_power_, gains_);
  // Both means are taken after the gains were raised and before ApplyRules changes them; the
  // activity decision and the rules go by these values.
  mean_gain_ = std::accumulate(gains_, gains_ + kEchoBins, 0.f) / (kEchoBins - 1);
  mean_low_gain_ = std::accumulate(gains_, gains_ + 8, 0.f) / 8;
  FollowNearActivity();
  Suppress(input, device, suppressed);
  // With the suppressor off the gains are not applied to the spectrum, so there is nothing to fill
  // up.
  if (is_on_ && !input.far_is_quiet) AddComfortNoise(input, suppressed);

  Synthesize(*suppressed, out);
  if (input.near_high != nullptr) AttenuateHighBand(input, device, out_high);
}

void EchoSuppressor::FollowRoute(const DeviceModel& device) {
  if (blocks_ < kMaxBlocks) ++blocks_;
  // Only the change to the speakerphone counts, not staying on it. Starting again from 10 pins the
  // near level's extremes for 90 blocks and lets the rule for early blocks apply again up to block
  // 1249.
  if (device.routing == kSpeakerphone && last_routing_ != kSpeakerphone) {
    blocks_ = kBlocksAfterRouteChange;
  }
  last_routing_ = device.routing;
}

void EchoSuppressor::Smooth(const EchoSpectrum& near, const EchoSpectrum& filtered,
                            const EchoSpectrum& far) {
  // Blocks at 16000 Hz last half as long, so each one weighs less in the smoothed value. Memory
  // and update add up to 1.
  const float memory = mult_ == 1 ? 0.9f : 0.93f;
  const float update = mult_ == 1 ? 0.1f : 0.07f;
  constexpr float kMinFarPower = 15;  // of rounding noise
  for (int i = 0; i < kEchoBins; ++i) {
    near_power_[i] = memory * near_power_[i] + update * near.Power(i) + kSpectrumFloor;
    filtered_power_[i] = memory * filtered_power_[i] + update * filtered.Power(i) + kSpectrumFloor;
    // With a silent far end this settles at 15 instead of nothing, which keeps the coherence with
    // the microphone low.
    far_power_[i] = memory * far_power_[i] + update * std::max(far.Power(i), kMinFarPower);
  }
  const auto smooth_cross = [=](const EchoSpectrum& a, const EchoSpectrum& b, EchoSpectrum* sum) {
    for (int i = 0; i < kEchoBins; ++i) {
      const float re = a.re[i] * b.re[i] + a.im[i] * b.im[i];
      const float im = a.re[i] * b.im[i] - a.im[i] * b.re[i];
      sum->re[i] = memory * sum->re[i] + update * re + kSpectrumFloor;
      sum->im[i] = memory * sum->im[i] + update * im + kSpectrumFloor;
    }
  };
  smooth_cross(near, filtered, &near_filtered_);
  smooth_cross(near, far, &near_far_);

  const float far_sum = std::accumulate(far_power_, far_power_ + kLevelBins, 0.f);
  far_power_sum_ = 0.9f * far_power_sum_ + 0.1f * far_sum;
  far_level_ = LowBandLevel(far_power_sum_);
  far_activity_.Add(far_level_);
}

void EchoSuppressor::FollowNearLevel() {
  near_level_ = BinLevel(near_power_[0]);
  const int16_t value = FloatToInt16(kNearLevelScale * near_level_);
  // Equal extremes mean a range of 0, so FollowNearActivity cannot find the near end loud until
  // the level has settled.
  if (blocks_ < kLevelSettlingBlocks) near_level_min_ = near_level_max_ = value;
  near_level_min_ = TrackExtreme(near_level_min_, value, 3, 10);
  near_level_max_ = TrackExtreme(near_level_max_, value, 10, 3);
}

// While the filter's output is louder than its input, the input is the better choice.
void EchoSuppressor::CheckFilter(const EchoSpectrum& near, EchoSpectrum* filtered) {
  const float near_sum = std::accumulate(near_power_, near_power_ + kEchoBins, 0.f);
  const float filtered_sum = std::accumulate(filtered_power_, filtered_power_ + kEchoBins, 0.f);
  // Leaving takes more than entering, so the choice does not flicker: with a near sum of 100 the
  // filter is worse above 100 and good again only from about 95 down.
  filter_is_worse_ = (filter_is_worse_ ? 1.05f : 1.f) * filtered_sum > near_sum;
  if (filter_is_worse_) *filtered = near;
  filter_has_diverged_ = filtered_sum > 19.95f * near_sum;  // 13 dB
}

// Picks the raw gains by one of three cases: echo, near end only, or a far end not heard so far.
// The bins averaged are 4 to 27 at 8000 Hz and 2 to 13 at 16000 Hz, the same frequencies. Outside
// the echo case both preferred gains are simply the mean of the measure in use.
PreferredGains EchoSuppressor::ChooseGains(const Coherences& coherence) {
  // 250..1700 Hz, where speech is strongest.
  const int first = 4 / mult_, count = 24 / mult_;
  const auto mean = [=](const float* values) {
    return std::accumulate(values + first, values + first + count, 0.f) / static_cast<float>(count);
  };
  const float far_difference = 1 - mean(coherence.near_far);
  const float filter_likeness = mean(coherence.near_filtered);

  if (far_difference < 0.75f) far_coherence_min_ = std::min(far_coherence_min_, far_difference);
  // Between the two pairs of limits the last decision stands: a likeness of 0.96 with a difference
  // of 0.85 changes nothing.
  if (filter_likeness > 0.98f && far_difference > 0.9f) {
    is_near_end_only_ = true;
  } else if (filter_likeness < 0.95f || far_difference < 0.8f) {
    is_near_end_only_ = false;
  }

  const bool far_was_heard = far_coherence_min_ != 1;
  if (!far_was_heard) overdrive_.target = kMinOverdrive[level_];
  has_echo_ = far_was_heard && !is_near_end_only_;
  if (has_echo_) {
    for (int i = 0; i < kEchoBins; ++i) {
      // The more pessimistic measure wins: 0.9 alike with the filter output but 0.6 alike with the
      // far end gives 0.4.
      gains_[i] = std::min(coherence.near_filtered[i], 1 - coherence.near_far[i]);
    }
    return FindPreferredGains(gains_ + first, count);
  }
  if (is_near_end_only_) {
    std::copy_n(coherence.near_filtered, kEchoBins, gains_);
    return {filter_likeness, filter_likeness};
  }
  for (int i = 0; i < kEchoBins; ++i) gains_[i] = 1 - coherence.near_far[i];
  return {far_difference, far_difference};
}

// Somebody talks here although the far end talks as well.
void EchoSuppressor::FollowNearActivity() {
  // The division is one of integers, so minimum and range are whole dB: a range of 875 steps
  // counts as 12 and is still too small. With a minimum of 30 and a range of 30, activity begins
  // above 54 and ends below 45, and stays as it is between them.
  const float min = static_cast<float>(near_level_min_ / kNearLevelScale);
  const float range = static_cast<float>((near_level_max_ - near_level_min_) / kNearLevelScale);
  const float output_level = LowBandLevel(usual_output_power_);
  const bool near_is_loud = near_level_ > min + 0.8f * range && range > 12 && near_level_ > 38;
  const bool gains_tell_so = mean_low_gain_ > mean_gain_ && mean_low_gain_ > 0.1f;
  const bool far_is_loud = far_level_ > 35 && far_level_ - output_level < 10;
  if (far_activity_.is_active() && near_is_loud && gains_tell_so && far_is_loud) {
    near_is_active_ = true;
  } else if (!far_activity_.is_active() || near_level_ < 25 || near_level_ < min + 0.5f * range) {
    near_is_active_ = false;
  }
}

void EchoSuppressor::Suppress(const SuppressorInput& input, const DeviceModel& device,
                              EchoSpectrum* spectrum) {
  const auto low_band_power = [&] {
    float sum = 0;
    for (int i = 0; i < kLevelBins; ++i) sum += gains_[i] * gains_[i] * spectrum->Power(i);
    return sum;
  };
  // Measured before the rules touch the gains; the difference to the power after them is what
  // ExtraSuppression reports. The lambda applies the gains itself, so both calls must come before
  // the spectrum is multiplied.
  const float usual_power = low_band_power();
  float power = 0;
  if (is_on_) {
    ApplyRules(input, device);
    power = low_band_power();
    for (int i = 0; i < kEchoBins; ++i) {
      spectrum->re[i] *= gains_[i];
      spectrum->im[i] *= gains_[i];
    }
    // Takes effect with the next block, since this one's gains are already shaped.
    level_ = SuppressionFor(device, input.return_loss_db, level_);
  }
  usual_output_power_ = 0.9f * usual_output_power_ + 0.1f * usual_power + kSpectrumFloor;
  output_power_ = 0.9f * output_power_ + 0.1f * power + kSpectrumFloor;
  output_activity_.Add(LowBandLevel(output_power_));
}

// Where the echo is loud, bins that look free of it are not trusted when the low ones say
// otherwise.
void EchoSuppressor::ApplyRules(const SuppressorInput& input, const DeviceModel& device) {
  // Bin 32 lies at 2000 Hz for a rate of 8000 and at 4000 Hz for 16000. This part holds even when
  // the near end talks or the return loss is unknown.
  const float upper_gain = UpperBinsGain(device);
  for (int i = 32; i < kEchoBins; ++i) gains_[i] *= upper_gain;

  const int return_loss = input.return_loss_db;
  if (near_talks_ || return_loss == -100 || return_loss > 19) return;

  const bool is_headset = device.routing == 0;
  const bool far_is_active = far_activity_.is_active();
  const bool only_far_talks = is_headset && mean_gain_ < 0.1f && return_loss >= -39 &&
                              return_loss <= 9 && far_is_active && !near_is_active_;
  const bool is_early = blocks_ <= kEarlyBlocks && mean_gain_ < 0.4f && far_level_ > 40;
  const bool low_bins_are_echo = !is_headset && mean_low_gain_ < 0.2f;
  const bool upper_bins_differ = low_bins_are_echo && mean_gain_ - mean_low_gain_ > 0.2f;

  // Off the headset and past the early blocks, with an active far end, a low mean of 0.05 and an
  // overall mean of 0.1 take another 40 dB from every bin. Were the overall mean 0.3, the bins
  // would differ too much, and each gain would only be capped at 0.05.
  if (low_bins_are_echo && !only_far_talks && !is_early && !upper_bins_differ &&
      mean_low_gain_ < 0.1f && far_is_active) {
    for (float& gain : gains_) gain *= 0.01f;
  } else if (only_far_talks || is_early || low_bins_are_echo) {
    for (float& gain : gains_) gain = std::min(gain, mean_low_gain_);
  }
}

// Instead of what was taken away, so that the line does not sound dead.
void EchoSuppressor::AddComfortNoise(const SuppressorInput& input, EchoSpectrum* spectrum) {
  int16_t random[kEchoBlock];
  SplRandUniformArray(random, kEchoBlock, &seed_);
  for (int i = 1; i < kEchoBins; ++i) {
    constexpr float kTurn = 2 * std::numbers::pi_v<float> / 32768;
    const float phase = kTurn * static_cast<float>(random[i - 1]);
    // Powers add up, not amplitudes: a gain of 0.6 leaves room for noise of 0.8. The limit at 0
    // keeps the root defined should a gain exceed 1.
    const float missing = std::sqrt(std::max(1 - gains_[i] * gains_[i], 0.f));
    const float amplitude = missing * std::sqrt(input.noise_power[i]);
    spectrum->re[i] += amplitude * std::cos(phase);
    // The last bin is real, so it gets no imaginary part.
    if (i < kEchoBlock) spectrum->im[i] += amplitude * std::sin(phase);
  }
}

void EchoSuppressor::Synthesize(const EchoSpectrum& spectrum, int16_t* out) {
  float time[kEchoSpan];
  FrequencyToTime(spectrum, time);
  for (int i = 0; i < kEchoBlock; ++i) {
    // The window was applied once before the transform and is applied again here; the squares of
    // its two halves add up to 1, so overlapping blocks restore the level. It also fades over when
    // CheckFilter switches between filter output and microphone. overlap_ has to be used before
    // the next line replaces it.
    out[i] = FloatToInt16(time[i] * kSqrtHanning[i] + overlap_[i]);
    overlap_[i] = time[kEchoBlock + i] * kSqrtHanning[kEchoBlock - i];
  }
}

void EchoSuppressor::AttenuateHighBand(const SuppressorInput& input, const DeviceModel& device,
                                       int16_t* out_high) const {
  const int mode = HighBandMode(device);
  if (mode == 0) {
    std::fill_n(out_high, kEchoBlock, int16_t{1});
    return;
  }
  const float gain = std::accumulate(gains_ + 32, gains_ + 64, 0.f) / 32 * kHighBandFactor[mode];
  // Reads the older half of the 128 samples, which keeps this band in step with the low one that
  // Synthesize gives out a block late.
  for (int i = 0; i < kEchoBlock; ++i) out_high[i] = FloatToInt16(input.near_high[i] * gain);
}

}  // namespace OrvanRTC
