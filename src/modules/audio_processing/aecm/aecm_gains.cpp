/*
 * Turns the likeness of microphone and loudspeaker into a Q14 gain for each bin. AecmCoherence
 * averages that likeness over blocks; SuppressionGains starts from its complement, shapes it with
 * the overdrive, measures what would be left and then applies one rule to all bins. The rule
 * follows from who talks, the route and the device id. Choosing it can also set the status and
 * change the echo latch in the detector, so it has to happen exactly once a block.
 */
#include "modules/audio_processing/aecm/aecm_gains.h"

#include <algorithm>
#include <cmath>

namespace OrvanRTC {
namespace {

constexpr int kFirstSpeechBin = 4, kLastSpeechBin = 24;
constexpr int kSpeechBins = kLastSpeechBin - kFirstSpeechBin + 1;
constexpr int kPreferredBins = 12;
constexpr int kSuppressionBins = 40;      // for the figure given out
constexpr float kTargetSuppression = -9;  // natural logarithm
constexpr float kMinOverdrive = 1;
constexpr float kMinFarPower = 0.00366211f;
// Smoothed values stop here on their way to 0: arithmetic below the normal numbers is slow.
constexpr float kFloor = 1e-12f;

constexpr int kMaxLatchBlocks = 625;
constexpr int kQuietFar = 1800;

float ScaleOf(const FixedSpectrum& spectrum) { return 1 / static_cast<float>(1 << spectrum.q); }

// With silent input this settles at 10 times the floor, not at 0, because 0.9 * 10 + 1 is 10
// again.
float Smooth(float old, float in) { return 0.9f * old + 0.1f * in + kFloor; }

// A gain below `below` becomes `low`, one of `open_from` or more becomes 1, any other is scaled.
struct GainRule {
  float below = 0, low = 0;
  float open_from = 2;
  float scale = 1;
};
// These count on gains from 0 to below 2: kKeep then meets neither limit, kMute takes everything
// to 0 and kOpen everything to 1.
constexpr GainRule kKeep{}, kMute{.below = 2}, kOpen{.open_from = 0}, kLower{.scale = 0.1f};

constexpr bool IsBetween(int value, int first, int last) { return value >= first && value <= last; }

GainRule ForNearEnd(const AecmDetector& d) {
  if (d.echo_mode < kAecmSpeakerphone) {
    // With little coherence no bin is shut completely: gains below 0.1 are raised to 0.1 and the
    // others open fully.
    return d.mean_coherence <= 0.3f ? GainRule{.below = 0.1f, .low = 0.1f, .open_from = 0.1f}
                                    : kKeep;
  }
  if (IsBetween(d.magic_id, 2, 14)) {
    if (d.far.smoothed < kQuietFar) return kOpen;
    return d.mean_coherence < 0.3f ? GainRule{.open_from = 0.1f} : kKeep;
  }
  if (d.low_near.smoothed > d.low_near.range.quarter()) return {.open_from = 0.1f};
  // A far end in the upper half of its range raises the bar for opening a bin from 0.2 to 0.5.
  return {.open_from = d.far.smoothed < d.far.range.middle() ? 0.2f : 0.5f};
}

// Mutes unless a quieter route, low coherence, a remaining near end and a moderate far end come
// together. Moderate means up to 70% of its range: with a minimum of 2000 and a range of 1000, up
// to 2700. A near end that is 1.1 times the far end on average meets the last two conditions by
// itself, except on route 0.
GainRule ForFarEnd(const AecmDetector& d, const AecmRemainder& remainder) {
  const bool near_is_louder = d.echo_mode != 0 && remainder.near_to_far >= 1.1f;
  const bool has_residual = d.residual.smoothed >= d.residual.range.quarter() ||
                            d.mean_coherence <= 0.2f || near_is_louder;
  const bool may_hold_speech =
      d.far.smoothed <= d.far.range.At(0.7) || near_is_louder ||
      (d.low_near.smoothed >= d.low_near.range.middle() && d.blocks > 2500);
  const bool lets_some_through = d.echo_mode < kAecmSpeakerphone && d.mean_coherence <= 0.4f &&
                                 has_residual && may_hold_speech;
  return lets_some_through ? GainRule{.below = 0.05f} : kMute;
}

GainRule ForBothEnds(const AecmDetector& d, const AecmRemainder& remainder, AecmStatus* status) {
  if (d.echo_mode >= kAecmSpeakerphone) {
    *status = kAecmBothEnds;
    if (!IsBetween(d.magic_id, 2, 18)) {
      // Much sound left in the upper half of the spectrum counts as echo here, although both sides
      // are flagged as talking.
      const bool is_echo = remainder.high_to_low > 0.8f || remainder.high_band_level > 100;
      return is_echo ? kMute : GainRule{.open_from = 0.5f};
    }
    // The middle of a quiet far end's range would be too low a bar: a minimum of 1000 and a range
    // of 2000 give 2000, so 3000 applies.
    const int loud = std::max(d.far.range.middle(), 3000);
    const bool is_echo = d.far.range.range > 1000 && d.mean_coherence > 0.3f &&
                         (d.far.smoothed > loud || d.far.slow > loud);
    return is_echo ? kLower : GainRule{.open_from = 0.5f};
  }
  if (IsBetween(d.magic_id, 2, 14)) {
    *status = kAecmBothEnds;
    return {.below = 0.3f, .low = 0.3f, .open_from = 0.8f};
  }
  if (d.mean_coherence > 0.5f) return kMute;
  return d.mean_coherence <= 0.3f ? GainRule{.below = 0.5f, .low = 0.5f, .open_from = 0.8f} : kKeep;
}

GainRule ForNobody(AecmDetector* d, AecmStatus* status) {
  *status = kAecmUndecided;
  if (d->echo_mode < kAecmSpeakerphone) {
    if (d->mean_coherence > 0.5f) {
      *status = kAecmFarEnd;
      return d->magic_id == 3 ? kLower : kMute;
    }
    if (d->mean_coherence > 0.3f) return kKeep;
    return d->echo_latch ? GainRule{.below = 0.2f} : GainRule{.open_from = 0.1f};
  }
  // The latch matters here because the echo may outlast a far end that is already quiet.
  if (d->far.smoothed < kQuietFar && !d->echo_latch) {
    *status = kAecmNearEnd;
    return kOpen;
  }
  GainRule rule = d->mean_coherence > 0.4f ? kMute : GainRule{.below = 0.1f, .open_from = 0.1f};
  if (d->echo_latch) {
    *status = kAecmFarEnd;
    ++d->echo_latch_blocks;
    rule = kMute;
  }
  // A long latch ends only if the far end also varies little and coherence is low. The rule is
  // already set to mute, so this block stays silent and the release can show in the next one at
  // the earliest.
  if (d->echo_latch_blocks > kMaxLatchBlocks && d->far.range.range < 1500 &&
      d->mean_coherence < 0.3f) {
    d->echo_latch = false;
    d->echo_latch_blocks = 0;
  }
  return rule;
}

GainRule FindRule(const AecmRemainder& remainder, AecmDetector* detector, AecmStatus* status) {
  // Has to come before the test of far_active alone, which would hand double talk to the far-end
  // rule and its muting.
  if (detector->far_active && detector->double_talk) {
    return ForBothEnds(*detector, remainder, status);
  }
  if (detector->far_active) {
    *status = kAecmFarEnd;
    return ForFarEnd(*detector, remainder);
  }
  if (detector->double_talk) {
    *status = kAecmNearEnd;
    return ForNearEnd(*detector);
  }
  return ForNobody(detector, status);
}

// Some devices repeat the echo in their highest frequencies.
void LowerForDevice(int magic_id, float gains[kAecmBins]) {
  // This gives bins 48 to 64 or 48 to 56; for other ids the end is 0 and the loop does not run.
  const int end = magic_id == 46 || magic_id == 51 ? kAecmBins : magic_id == 61 ? 57 : 0;
  for (int i = 48; i < end; ++i) gains[i] *= 0.3f;
}

}  // namespace

AecmCoherence::AecmCoherence() {
  std::fill_n(near_power_, kAecmBins, 1.f / 64);
  std::fill_n(far_power_, kAecmBins, 1.f / 64);
}

void AecmCoherence::Update(const FixedSpectrum& far, const FixedSpectrum& near) {
  const float far_scale = ScaleOf(far), near_scale = ScaleOf(near);
  for (int i = 0; i < kAecmBins; ++i) {
    const float far_re = far.re[i] * far_scale, far_im = far.im[i] * far_scale;
    const float near_re = near.re[i] * near_scale, near_im = near.im[i] * near_scale;
    // The limit applies to the power but not to the cross terms, so a nearly silent far end pulls
    // the coherence towards 0.
    const float far_power = std::max(far_re * far_re + far_im * far_im, kMinFarPower);
    const float near_power = near_re * near_re + near_im * near_im;
    cross_re_[i] = 0.93f * cross_re_[i] + 0.07f * (near_re * far_re + near_im * far_im) + kFloor;
    cross_im_[i] = 0.93f * cross_im_[i] + 0.07f * (near_re * far_im - near_im * far_re) + kFloor;
    far_power_[i] = 0.93f * far_power_[i] + 0.07f * far_power;
    near_power_[i] = 0.93f * near_power_[i] + 0.07f * near_power + kFloor;
    // A single block would give about 1 for any two spectra; only the average over blocks shows
    // whether their phases keep together. The three averages need the same weights, or the ratio
    // could rise well above 1.
    bins[i] = (cross_re_[i] * cross_re_[i] + cross_im_[i] * cross_im_[i]) /
              (near_power_[i] * far_power_[i] + 1e-10f);
  }
  mean = 0;
  for (int i = kFirstSpeechBin; i <= kLastSpeechBin; ++i) mean += bins[i] / kSpeechBins;
}

void RtcAecm_DecideGains(const AecmRemainder& remainder, AecmDetector* detector, AecmStatus* status,
                         float gains[kAecmBins]) {
  const GainRule rule = FindRule(remainder, detector, status);
  for (int i = 0; i < kAecmBins; ++i) {
    const float gain = gains[i];
    // The lower limit is tested first: if both are 0.1, a gain of 0.09 becomes low and 0.1 becomes
    // 1.
    gains[i] = gain < rule.below ? rule.low : gain >= rule.open_from ? 1 : gain * rule.scale;
  }
}

void AecmGains::MeasureRemainder(const FixedSpectrum& near, const AecmDetector& detector,
                                 const float gains[kAecmBins]) {
  constexpr int kHalf = kAecmBlock / 2, kBandBins = 8, kBands = 4;
  const float scale = ScaleOf(near);
  const auto level = [&](int first, int last) {
    float sum = 0;
    for (int i = first; i < last; ++i) sum += gains[i] * near.magnitude[i];
    return sum * scale / static_cast<float>(last - first);
  };
  // The mean of four bands; the lowest one does without its first two bins.
  const float low = (level(2, kBandBins) + (kBands - 1) * level(kBandBins, kHalf)) / kBands;
  low_band_level_ = Smooth(low_band_level_, low);
  remainder_.high_band_level = Smooth(remainder_.high_band_level, level(kHalf, kAecmBlock));
  // In silence both are at the floor, which tells nothing.
  if (low_band_level_ > 20 * kFloor) {
    remainder_.high_to_low =
        Smooth(remainder_.high_to_low, remainder_.high_band_level / low_band_level_);
  }
  // With a far level of 0 the earlier ratio stays.
  if (detector.far.slow != 0) {
    remainder_.near_to_far =
        static_cast<float>(detector.near.slow) / static_cast<float>(detector.far.slow);
  }
}

void AecmGains::SuppressionGains(const FixedSpectrum& near, const AecmCoherence& coherence,
                                 AecmDetector* detector, int16_t gains[kAecmBins]) {
  float shaped[kAecmBins];
  for (int i = 0; i < kAecmBins; ++i) shaped[i] = 1 - coherence.bins[i];
  const PreferredGains preferred = FindPreferredGains(shaped + kFirstSpeechBin, kPreferredBins);
  overdrive_.Update(preferred.middle, rate_factor_, kTargetSuppression, kMinOverdrive);
  ShapeGains(shaped, preferred.upper, overdrive_.smoothed);

  // Has to come before the rule, which reads the result; once the gains are muted nothing would be
  // left to measure.
  MeasureRemainder(near, *detector, shaped);
  RtcAecm_DecideGains(remainder_, detector, &status_, shaped);
  LowerForDevice(detector->magic_id, shaped);

  float before = 0, after = 0;
  for (int i = 0; i < kSuppressionBins; ++i) {
    before += near.magnitude[i];
    after += shaped[i] * near.magnitude[i];
  }
  power_before_ = Smooth(power_before_, before * ScaleOf(near));
  power_after_ = Smooth(power_after_, after * ScaleOf(near));

  for (int i = 0; i < kAecmBins; ++i) gains[i] = static_cast<int16_t>(shaped[i] * 16384);
  if (rate_factor_ == 1) return;
  int sum = 0;
  for (int i = 0; i < kAecmBins; ++i) {
    // Squares the gain within Q14: a half, 8192, becomes a quarter, 4096.
    gains[i] = static_cast<int16_t>((gains[i] * gains[i]) >> 14);
    if (IsBetween(i, kFirstSpeechBin, kLastSpeechBin)) sum += gains[i];
  }
  // What lies above speech is not louder than speech is.
  const int16_t mean = static_cast<int16_t>(sum / kSpeechBins);
  for (int i = kLastSpeechBin; i < kAecmBins; ++i) gains[i] = std::min(gains[i], mean);
}

int AecmGains::ExtraSuppressionLevel() const {
  // Each level is cut to a whole number before the subtraction: a mean of 100 gives 10, a mean of
  // 1 gives 0. Near silence counts as 0 too, which keeps zero out of the logarithm.
  const auto level = [](float power) {
    const float mean = power / kSuppressionBins;
    return mean > 1e-10f ? static_cast<int>(10 * std::log10(std::sqrt(mean))) : 0;
  };
  return level(power_before_) - level(power_after_);
}

float RtcAecm_HighBandGain(const AecmDetector& detector) {
  // Even double talk mutes this band, since there is no coherence for it that could tell the echo
  // from the talker.
  if (!detector.double_talk || detector.far_active || detector.blocks < 1000) return 0;
  return detector.magic_id == 9 || detector.magic_id == 14 ? 0.1f : 1;
}

}  // namespace OrvanRTC
