/*
 * Decides from logarithmic levels, 256 steps to a doubling, whether the far end is heard and
 * whether somebody here talks, and separately whether an earpiece gives any echo.
 * CalcEnergiesAndDetect runs once a block: it measures levels, smooths them, follows their ranges
 * and feeds two counters that count as proof at five. The two decisions influence each other
 * through double_talk, far_active and echo_latch, so their order matters.
 */
#include "modules/audio_processing/aecm/aecm_detector.h"

#include <algorithm>
#include <bit>

#include "common/numbers.h"

namespace OrvanRTC {
namespace {

constexpr int kProof = 5;  // blocks in a row
constexpr int kMaxTalkHoldBlocks = 50;
constexpr int kQuietFar = 1025;
constexpr int kLeastFarHigh = 2000;
constexpr int kPathQ = 12;

// 256 log2 of a sum of 64 values.
int LogEnergy(int64_t sum, int q) {
  constexpr int kOffset = 896;
  if (sum <= 0) return kOffset;
  const int zeros = std::countl_zero(static_cast<uint64_t>(sum));
  const int fraction = static_cast<int>(static_cast<uint64_t>(sum) << zeros >> 55) & 0xFF;
  return kOffset + 256 * (63 - zeros - q) + fraction;
}

int Mix(int old, int in, float share) {
  // The cast drops the fraction, so small rises are lost: 100 towards 110 with a share of 0.07 is
  // 100.7 and stays 100.
  return static_cast<int>((1 - share) * static_cast<float>(old) + share * static_cast<float>(in));
}

// Rises quickly, from the given factor on, and falls slowly.
void Smooth(AecmLevel* level, float factor) {
  // Above the old value but within the factor it still moves slowly: with 1.5 and a smoothed 2000,
  // a level of 2900 leads to about 2063, but 3100 to 2550.
  const bool rises = static_cast<float>(level->now) > factor * static_cast<float>(level->smoothed);
  level->smoothed = Mix(level->smoothed, level->now, rises ? 0.5f : 0.07f);
}

struct Shifts {
  int up, down;
};

void FollowRange(AecmRange* range, int level, Shifts min, Shifts max) {
  // With shifts that are small downwards and large upwards the minimum clings to quiet moments;
  // the maximum gets them the other way round.
  range->min = RtcAecm_AsymFilt(range->min, level, min.up, min.down);
  range->max = RtcAecm_AsymFilt(range->max, level, max.up, max.down);
  range->range = range->max - range->min;
}

}  // namespace

int RtcAecm_AsymFilt(int old, int in, int up_shift, int down_shift) {
  // An unset limit takes the first level whole. Later, differences under 1 << shift move nothing:
  // with an up_shift of 8, 2000 stays at an input of 2255 and becomes 2001 at 2256.
  if (old == AecmRange::kUnsetMin || old == AecmRange::kUnsetMax) return in;
  return old > in ? old - ((old - in) >> down_shift) : old + ((in - old) >> up_shift);
}

void AecmDetector::CalcEnergiesAndDetect(const FixedSpectrum& aligned_far,
                                         const FixedSpectrum& near_end, float coherence,
                                         AecmEchoPath* path) {
  if (echo_mode == 1 && previous_echo_mode_ == kAecmSpeakerphone) {
    far.range = near.range = low_near.range = residual.range = {};
  }
  previous_echo_mode_ = echo_mode;
  coherence_drops_.Add(mean_coherence - coherence);
  mean_coherence = coherence;

  const AecmEchoPath::LinearEnergies energies = path->CalcLinearEnergies(aligned_far);
  near.now = LogEnergy(near_end.magnitude_sum, near_end.q);
  low_near.now = LogEnergy(near_end.magnitude[0] + near_end.magnitude[1], near_end.q);
  far.now = LogEnergy(energies.far, aligned_far.q);
  far_high.now = LogEnergy(energies.far_high, aligned_far.q);
  stored_echo.now = LogEnergy(energies.stored_echo, aligned_far.q + kPathQ);
  const int adaptive_echo = LogEnergy(energies.adaptive_echo, aligned_far.q + kPathQ);
  path->AddLogEnergies(near.now, adaptive_echo, stored_echo.now);

  // Ranges need the smoothed levels, and double talk needs far_active of this block, while the far
  // end still goes by double_talk of the block before.
  FollowLevels();
  FollowRanges();
  DetectFarEnd();
  DetectDoubleTalk();

  if (far_active && path_may_be_too_loud_) {
    // The first active block whose estimate does not exceed the near end clears the flag, and then
    // the path is no longer scaled down here.
    path_may_be_too_loud_ = near.now < adaptive_echo;
    if (path_may_be_too_loud_) path->ScaleDown();
  }
}

void AecmDetector::FollowLevels() {
  for (AecmLevel* level : {&low_near, &far, &residual}) level->previous_smoothed = level->smoothed;
  if (blocks == 1) {
    for (AecmLevel* level : {&near, &low_near, &far, &far_high, &stored_echo}) {
      level->smoothed = level->slow = level->now;
    }
    far.previous_smoothed = far.now;
    residual.previous_smoothed = near.now - stored_echo.now;
  } else {
    for (AecmLevel* level : {&near, &low_near, &stored_echo}) Smooth(level, 1.5f);
    for (AecmLevel* level : {&far, &far_high}) Smooth(level, 1);
    far_high.smoothed = std::max(far_high.smoothed, kLeastFarHigh);
    for (AecmLevel* level : {&near, &far}) level->slow = Mix(level->slow, level->now, 0.03f);
  }
  residual.now = std::max(0, near.now - stored_echo.now);
  residual.smoothed = std::max(0, near.smoothed - stored_echo.smoothed);
}

void AecmDetector::FollowRanges() {
  const bool starting = is_starting();
  const Shifts far_min = starting ? Shifts{8, 2} : Shifts{11, 3};
  const Shifts near_min = starting ? Shifts{8, 2} : Shifts{10, 3};
  const Shifts max = starting ? Shifts{2, 10} : Shifts{3, 10};
  // Silence measures 896. Once the smoothed level has sunk to this limit, a pause no longer pulls
  // the far range down.
  if (far.smoothed > kQuietFar) {
    FollowRange(&far.range, far.slow, far_min, max);
    FollowRange(&far_high.range, far_high.smoothed, {11, 3}, {3, 10});
  }
  if (near.smoothed != 0) FollowRange(&near.range, near.smoothed, near_min, max);
  if (low_near.smoothed != 0) FollowRange(&low_near.range, low_near.smoothed, near_min, max);
  if (residual.smoothed != 0) FollowRange(&residual.range, residual.smoothed, far_min, max);

  const int far_excess = far.smoothed - far.range.min;
  const int near_excess = near.smoothed - near.range.min;
  far_excess_ = blocks == 1 ? far_excess : Mix(far_excess_, far_excess, 0.01f);
  near_excess_ = blocks == 1 ? near_excess : Mix(near_excess_, near_excess, 0.01f);
}

// The blocks in a row that speak for the far end, this one included.
int AecmDetector::CountFarBlocks() const {
  const bool is_speakerphone = echo_mode == kAecmSpeakerphone;
  if (is_speakerphone && is_starting()) {
    const bool rises = far_rises_.CountPositive() == kProof && far_rises_.Sum() > 30;
    return rises && far.now > far.range.middle() && far.range.range > 500 ? far_active_blocks_ + 1
                                                                          : 0;
  }
  if (double_talk) {
    const bool is_loud = far_high.now > far_high.range.At(0.7) && far.now > far.range.At(0.7) &&
                         far.range.range > 600 && far.smoothed > 3000;
    return is_loud ? far_active_blocks_ + 1 : 0;
  }
  const bool is_heard = far.now > far.range.middle() && far_high.now > far_high.range.middle() &&
                        far.range.range > 400 && far.smoothed > (is_speakerphone ? 3000 : 2500);
  if (!is_heard) return 0;
  return is_speakerphone ? kProof : far_active_blocks_ + 1;
}

void AecmDetector::DetectFarEnd() {
  far_rises_.Add(far.rise());
  // Once the count is 5 it stays there until the exit below clears it, so the conditions for a
  // start need not hold any longer.
  if (far_active_blocks_ < kProof) far_active_blocks_ = CountFarBlocks();
  far_active = far_active_blocks_ == kProof;
  if (!far_active) return;

  if (far_rises_.CountPositive() == 0) far_was_falling_ = true;
  // On the speakerphone one block can end the activity, though not while starting; elsewhere it
  // takes five in a row. Either way a stretch without any rise must have been seen before.
  if (echo_mode == kAecmSpeakerphone) {
    const bool has_ended =
        far.smoothed < far.range.middle() && far_was_falling_ && mean_coherence < 0.6f;
    far_exit_blocks_ = has_ended ? kProof : 0;
    if (is_starting()) return;
  } else {
    const double quiet = echo_mode == 1 ? far.range.middle() : far.range.At(0.3);
    const bool has_ended = far.slow < quiet && far_was_falling_ && mean_coherence < 0.4f;
    far_exit_blocks_ = has_ended ? far_exit_blocks_ + 1 : 0;
  }
  if (far_exit_blocks_ < kProof) return;
  // Stays set until double talk ends. On the speakerphone it keeps models 2 to 16 wary of echo
  // after far_active is gone.
  echo_latch = true;
  far_active = far_was_falling_ = false;
  far_active_blocks_ = far_exit_blocks_ = 0;
}

// The blocks in a row that speak for somebody here, this one included.
int AecmDetector::CountTalkBlocks() const {
  const bool is_incoherent = mean_coherence < 0.3f;
  const bool is_loud = near.now > near.range.middle();
  const bool has_voice =  // which the loudspeaker of a telephone lacks
      low_near.now > low_near.range.At(0.7) && low_near.smoothed > low_near.range.middle();
  const bool is_clear = has_voice && is_incoherent && is_loud && low_near.range.range > 600;
  const bool is_low_loud = low_near.range.max > 2000;
  const bool coherence_falls = coherence_drops_.Sum() > 1;
  const bool far_is_quiet = far.now < far.range.middle() && far_high.now < far_high.range.middle();

  if (echo_mode != kAecmSpeakerphone) {
    const bool far_ends = far.now < far.range.middle() && far.slow < far.range.middle();
    if (is_clear && is_low_loud && far_is_quiet && far_ends && low_near_rises_.Sum() >= 1 &&
        residual.now > residual.range.middle()) {
      return kProof;
    }
    const bool is_likely = is_loud && is_incoherent && far_excess_ < 50 && far_ends &&
                           is_low_loud && low_near.now > low_near.range.middle();
    return is_likely ? talk_blocks_ + 1 : 0;
  }

  // For these models the evidence further down does not count, and single blocks do not add up:
  // proof comes at once or not at all.
  if (magic_id >= 2 && magic_id <= 16) {
    if (is_clear && is_low_loud) {
      const bool may_be_echo = echo_latch || far_active;
      return !may_be_echo || (far_is_quiet && far.smoothed < far.range.middle()) ? kProof : 0;
    }
    return far_active && has_voice && coherence_falls && is_incoherent &&
                   mean_residual_rise_ > 30 && is_low_loud
               ? kProof
               : 0;
  }

  const bool rises = low_near_rises_.CountPositive() == kProof &&
                     residual_rises_.CountPositive() == kProof && low_near_rises_.Sum() > 160;
  if (rises && (coherence_drops_.Sum() > 0 || is_incoherent)) return kProof;
  if (is_clear && low_near_rises_.Sum() >= 1 && residual.now > residual.range.middle()) {
    return kProof;
  }
  // far_excess_ is a slow average, so this way is open when the far end has long stayed near its
  // minimum; five such blocks in a row are proof.
  if (is_loud && is_incoherent && far_excess_ < 50) return talk_blocks_ + 1;
  return far_active && has_voice && coherence_falls && mean_residual_rise_ > 30 ? kProof : 0;
}

void AecmDetector::DetectDoubleTalk() {
  low_near_rises_.Add(low_near.rise());
  residual_rises_.Add(residual.rise());
  const int rise = residual_rises_.Sum();
  mean_residual_rise_ = blocks == 1 ? rise : Mix(mean_residual_rise_, rise, 0.07f);

  if (talk_blocks_ < kProof) talk_blocks_ = CountTalkBlocks();
  double_talk = talk_blocks_ == kProof;
  if (!double_talk) return;

  // A near end that on average stays within 200 of its minimum ends double talk after 50 blocks,
  // 400 ms at 8000 Hz, even if the conditions below do not hold.
  talk_hold_blocks_ = near_excess_ < 200 ? talk_hold_blocks_ + 1 : 0;
  const bool has_ended =
      echo_mode == kAecmSpeakerphone
          ? far.now > far.range.middle() && far_high.now > far_high.range.middle() &&
                low_near.smoothed < low_near.range.quarter()
          : near.smoothed < near.range.At(0.3) && low_near.smoothed < low_near.range.middle();
  if (!has_ended && talk_hold_blocks_ < kMaxTalkHoldBlocks) return;
  double_talk = echo_latch = false;
  talk_blocks_ = talk_hold_blocks_ = 0;
}

void AecmEarpieceDetector::Update(int delay_quality, bool far_active) {
  constexpr int kCheckBlocks = 512, kQualityBlocks = 16;
  constexpr int kLeastQuality = 1024, kGoodQuality = 8192;
  constexpr int kGoodChecks = 5, kPoorChecks = 15;

  ++blocks_;
  // At most every 17th block counts, and only with the far end active. Qualities up to 1024 are
  // passed over rather than averaged in.
  if (blocks_ - last_quality_block_ > kQualityBlocks && far_active) {
    last_quality_block_ = blocks_;
    if (delay_quality > kLeastQuality) {
      average_quality_ = Mix(average_quality_, delay_quality, 0.1f);
    }
  }
  if (blocks_ % kCheckBlocks != 0) return;
  // Five good checks settle it. They need not be consecutive, but 16 poor ones in a row wipe them
  // out before that. Once settled, only RtcAecm_SetConfigCore or RtcAecm_InitCore opens the
  // question again.
  if (good_checks_ >= kGoodChecks) {
    state_ = kEcho;  // for good
  } else if (average_quality_ < kGoodQuality) {
    state_ = kNoEcho;
    if (++poor_checks_ > kPoorChecks) good_checks_ = 0;
  } else {
    state_ = kEcho;
    ++good_checks_;
    poor_checks_ = 0;
  }
}

}  // namespace OrvanRTC
