/*
 * Checks the rules that turn the state of an AecmDetector into gains per bin, a status and a gain
 * for the high band. MakeDetector builds the state from a few flags and a Scene, whose defaults
 * put each level at the middle of its range, so a row names just what differs. The rules change
 * the gains, the status and the detector in place, so the big table starts each row from fresh
 * copies, while the latch test passes one detector through hundreds of calls to let its block
 * counter grow.
 */
#include "modules/audio_processing/aecm/aecm_gains.h"

#include <gtest/gtest.h>

#include <array>

namespace OrvanRTC {
namespace {

using Gains = std::array<float, 7>;
constexpr Gains kBefore{0.03f, 0.07f, 0.15f, 0.25f, 0.4f, 0.6f, 0.9f};
constexpr Gains kMuted{}, kOpen{1, 1, 1, 1, 1, 1, 1};
constexpr Gains kWithoutLowest{0, 0.07f, 0.15f, 0.25f, 0.4f, 0.6f, 0.9f};
// The values of kBefore lie between the limits in these names, so the first bin that opens tells
// which limit was applied: a tenth opens 0.15 and above, a fifth 0.25 and above, a half 0.6 and
// above.
constexpr Gains kOpenFromTenth{0.03f, 0.07f, 1, 1, 1, 1, 1};
constexpr Gains kOpenFromFifth{0.03f, 0.07f, 0.15f, 1, 1, 1, 1};
constexpr Gains kOpenFromHalf{0.03f, 0.07f, 0.15f, 0.25f, 0.4f, 1, 1};
constexpr Gains kTenth{0.003f, 0.007f, 0.015f, 0.025f, 0.04f, 0.06f, 0.09f};

// What a block is like, other than usual: all levels run from 1000 to 3000, and are at their
// middle.
struct Scene {
  // With levels from 1000 to 3000, a far of 1799 stands at 0.3995 of its range and 1800 at 0.4;
  // likewise a residual of 1499 is just under a quarter. Rows use such neighbours to pin a limit
  // from both sides.
  int far = 2000, far_slow = 2000, low_near = 2000, residual = 2000;
  int blocks = 1000;
  bool latch = false;
  AecmRemainder remainder = {};
};

AecmDetector MakeDetector(bool far_active, bool double_talk, int echo_mode, int magic_id,
                          float coherence, const Scene& scene) {
  AecmDetector detector;
  for (AecmLevel* level : {&detector.far, &detector.low_near, &detector.residual}) {
    // The width is stored beside its ends, so all three must be changed together to keep range
    // equal to max minus min.
    level->range = {.min = 1000, .max = 3000, .range = 2000};
  }
  detector.far.smoothed = scene.far;
  detector.far.slow = scene.far_slow;
  detector.low_near.smoothed = scene.low_near;
  detector.residual.smoothed = scene.residual;
  detector.blocks = scene.blocks;
  detector.echo_latch = scene.latch;
  detector.far_active = far_active;
  detector.double_talk = double_talk;
  detector.echo_mode = echo_mode;
  detector.magic_id = magic_id;
  detector.mean_coherence = coherence;
  return detector;
}

TEST(AecmGainsTest, DecidesByWhoTalksRouteModelAndCoherence) {
  constexpr AecmStatus kNone = kAecmUndecided, kFar = kAecmFarEnd, kNear = kAecmNearEnd,
                       kBoth = kAecmBothEnds;
  constexpr AecmStatus kKept = kNone;  // as it is set before
  const AecmRemainder kDull{.high_band_level = 99, .high_to_low = 0.7f};
  const AecmRemainder kBright{.high_to_low = 0.9f};
  const AecmRemainder kLoudHigh{.high_band_level = 101, .high_to_low = 0.5f};
  const AecmRemainder kLoudNear{.near_to_far = 1.2f};
  // double_talk without far_active stands for the near end alone, and both flags together for both
  // ends. Rows for both ends also show conditions that must meet: in echo modes 3 and 4 a far
  // level of 3001 at coherence 0.31 cuts the gains to a tenth, but 3000 at 0.31, or 3001 at 0.3,
  // opens them from a half.
  const struct {
    int line;
    bool far_active, double_talk;
    int echo_mode, magic_id;
    float coherence;
    Scene scene;
    Gains gains;
    AecmStatus status;
  } kRows[] = {
      // Somebody here.
      {__LINE__, 0, 1, 2, 0, 0.3f, {}, {0.1f, 0.1f, 1, 1, 1, 1, 1}, kNear},
      {__LINE__, 0, 1, 0, 0, 0.31f, {}, kBefore, kNear},
      {__LINE__, 0, 1, 3, 1, 0.9f, {}, kOpenFromTenth, kNear},
      {__LINE__, 0, 1, 4, 15, 0.9f, {.far = 1999, .low_near = 1500}, kOpenFromFifth, kNear},
      {__LINE__, 0, 1, 3, 0, 0.9f, {.far = 2000, .low_near = 1500}, kOpenFromHalf, kNear},
      {__LINE__, 0, 1, 3, 2, 0.9f, {.far = 1799}, kOpen, kNear},
      {__LINE__, 0, 1, 4, 14, 0.29f, {.far = 1800}, kOpenFromTenth, kNear},
      {__LINE__, 0, 1, 3, 9, 0.3f, {.far = 1800}, kBefore, kNear},
      // The far end.
      {__LINE__, 1, 0, 0, 0, 0.4f, {}, kWithoutLowest, kFar},
      {__LINE__, 1, 0, 0, 0, 0.41f, {}, kMuted, kFar},
      {__LINE__, 1, 0, 3, 0, 0.1f, {}, kMuted, kFar},
      {__LINE__, 1, 0, 1, 0, 0.3f, {.residual = 1499}, kMuted, kFar},
      {__LINE__, 1, 0, 1, 0, 0.2f, {.residual = 1499}, kWithoutLowest, kFar},
      {__LINE__, 1, 0, 1, 0, 0.3f, {.far = 2500}, kMuted, kFar},
      {__LINE__, 1, 0, 1, 0, 0.3f, {.far = 2500, .blocks = 2501}, kWithoutLowest, kFar},
      {__LINE__, 1, 0, 1, 0, 0.3f, {.far = 2500, .remainder = kLoudNear}, kWithoutLowest, kFar},
      {__LINE__, 1, 0, 1, 0, 0.3f, {.residual = 0, .remainder = kLoudNear}, kWithoutLowest, kFar},
      {__LINE__, 1, 0, 0, 0, 0.3f, {.residual = 0, .remainder = kLoudNear}, kMuted, kFar},
      // Both.
      {__LINE__, 1, 1, 3, 1, 0.1f, {.remainder = kBright}, kMuted, kBoth},
      {__LINE__, 1, 1, 4, 19, 0.1f, {.remainder = kLoudHigh}, kMuted, kBoth},
      {__LINE__, 1, 1, 3, 0, 0.9f, {.remainder = kDull}, kOpenFromHalf, kBoth},
      {__LINE__, 1, 1, 3, 18, 0.31f, {.far = 3001}, kTenth, kBoth},
      {__LINE__, 1, 1, 4, 2, 0.31f, {.far_slow = 3001}, kTenth, kBoth},
      {__LINE__, 1, 1, 3, 2, 0.31f, {.far = 3000}, kOpenFromHalf, kBoth},
      {__LINE__, 1, 1, 3, 2, 0.3f, {.far = 3001}, kOpenFromHalf, kBoth},
      {__LINE__, 1, 1, 0, 0, 0.51f, {}, kMuted, kKept},
      {__LINE__, 1, 1, 1, 15, 0.3f, {}, {0.5f, 0.5f, 0.5f, 0.5f, 0.5f, 0.6f, 1}, kKept},
      {__LINE__, 1, 1, 2, 0, 0.4f, {}, kBefore, kKept},
      {__LINE__, 1, 1, 2, 14, 0.9f, {}, {0.3f, 0.3f, 0.3f, 0.3f, 0.4f, 0.6f, 1}, kBoth},
      // Nobody.
      {__LINE__, 0, 0, 3, 0, 0.9f, {.far = 1799}, kOpen, kNear},
      {__LINE__, 0, 0, 4, 0, 0.1f, {.far = 1799, .latch = true}, kMuted, kFar},
      {__LINE__, 0, 0, 3, 0, 0.41f, {}, kMuted, kNone},
      {__LINE__, 0, 0, 3, 0, 0.4f, {}, {0, 0, 1, 1, 1, 1, 1}, kNone},
      {__LINE__, 0, 0, 0, 3, 0.51f, {}, kTenth, kFar},
      {__LINE__, 0, 0, 0, 4, 0.51f, {}, kMuted, kFar},
      {__LINE__, 0, 0, 1, 0, 0.5f, {}, kBefore, kNone},
      {__LINE__, 0, 0, 2, 0, 0.3f, {.latch = true}, {0, 0, 0, 0.25f, 0.4f, 0.6f, 0.9f}, kNone},
      {__LINE__, 0, 0, 2, 0, 0.3f, {}, kOpenFromTenth, kNone},
  };
  for (const auto& row : kRows) {
    SCOPED_TRACE(row.line);
    AecmDetector detector = MakeDetector(row.far_active, row.double_talk, row.echo_mode,
                                         row.magic_id, row.coherence, row.scene);
    float gains[kAecmBins] = {};
    std::copy(kBefore.begin(), kBefore.end(), gains);
    // Rows without far activity start from kAecmBothEnds, which none of them expects, so a status
    // left unwritten fails there, also where kNone is expected. Rows with far activity start
    // undecided, so that kKept asks for the initial value to survive.
    AecmStatus status = row.far_active ? kKept : kBoth;  // what no row expects of the rules
    RtcAecm_DecideGains(row.scene.remainder, &detector, &status, gains);
    // The bins beyond these seven start at 0 and are not checked.
    for (size_t i = 0; i < kBefore.size(); ++i) EXPECT_FLOAT_EQ(gains[i], row.gains[i]) << i;
    EXPECT_EQ(status, row.status);
  }
}

TEST(AecmGainsTest, LatchedEchoEndsWithTheRoomQuiet) {
  AecmDetector detector = MakeDetector(false, false, 3, 0, 0.2f, {.latch = true});
  detector.far.range = {.min = 1000, .max = 2499, .range = 1499};
  float gains[kAecmBins] = {};
  AecmStatus status = kAecmUndecided;
  // The counter lives in the detector, so the same one goes into each call. After 625 calls the
  // latch still holds; the next call releases it and sets the counter back to 0.
  for (int i = 0; i < 625; ++i) RtcAecm_DecideGains({}, &detector, &status, gains);
  EXPECT_TRUE(detector.echo_latch);
  RtcAecm_DecideGains({}, &detector, &status, gains);
  EXPECT_FALSE(detector.echo_latch);
  EXPECT_EQ(detector.echo_latch_blocks, 0);
}

TEST(AecmGainsTest, LetsTheHighBandThroughOnlyForSomebodyHere) {
  // The first case opens the band, and each of the others differs from it in one value: the
  // magic_id, one block too few, an active far end, or no double_talk.
  const struct {
    bool far_active, double_talk;
    int magic_id, blocks;
    float gain;
  } kCases[] = {{0, 1, 0, 1000, 1},
                {0, 1, 9, 1000, 0.1f},
                {0, 1, 0, 999, 0},
                {1, 1, 0, 1000, 0},
                {0, 0, 0, 1000, 0}};
  for (const auto& c : kCases) {
    EXPECT_EQ(RtcAecm_HighBandGain(MakeDetector(c.far_active, c.double_talk, 3, c.magic_id, 0,
                                                {.blocks = c.blocks})),
              c.gain);
  }
}

}  // namespace
}  // namespace OrvanRTC
