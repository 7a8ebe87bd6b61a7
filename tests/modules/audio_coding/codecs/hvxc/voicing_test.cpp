// Voiced or unvoiced.
#include <gtest/gtest.h>

#include <string>

#include "modules/audio_coding/codecs/hvxc/vuv_decision.h"
#include "modules/audio_coding/codecs/hvxc/vuv_rule.h"

namespace OrvanRTC {
namespace {

// The code is not a count of voiced bands: the upper eight alone give 0, the upper nine give 12,
// and the third band alone gives 1.
TEST(HvxcVoicingTest, BandsGiveTheirCode) {
  const struct {
    std::string bands;
    int32_t code;
  } cases[] = {
      {"000000000000", 0},  {"111111111111", 12}, {"111000000000", 3}, {"011111111111", 12},
      {"000111111111", 12}, {"000011111111", 0},  {"111011110000", 8}, {"110000000010", 3},
      {"001000000000", 1},  {"010100000000", 4},  {"010000000001", 3},
  };
  for (const auto& c : cases) {
    bool voiced[kHvxcVoicingBands];
    // The leftmost character is band 0, and a string needs one character for each band.
    for (int i = 0; i < kHvxcVoicingBands; ++i) voiced[i] = c.bands[i] == '1';
    EXPECT_EQ(c.code, band_voicing_code(voiced)) << c.bands;
  }
}

TEST(HvxcVoicingTest, RulesApplyInTheirOrder) {
  // The decision before an uncertain frame counts; so do steps of the level.
  const HvxcVoicingRule fresh = {};
  // The three states after this one are copies of it with only the previous decision, level or
  // score changed, so a different outcome for the same evidence comes from those fields.
  HvxcVoicingRule after_voiced = {};
  after_voiced.previous_voiced = true;
  after_voiced.previous_score = 0.9f;
  after_voiced.previous_level = 1000;
  HvxcVoicingRule after_quiet = after_voiced;
  after_quiet.previous_voiced = false;
  after_quiet.previous_level = 100;
  HvxcVoicingRule after_loud = after_voiced;
  after_loud.previous_level = 3000;
  HvxcVoicingRule after_unsure = after_voiced;
  after_unsure.previous_score = 0.5f;
  // The pairs of cases close in on a limit. After a level of 100, 1400 leaves the frame unvoiced
  // and 1700 makes it voiced; after 3000, the same 1400 ends the voicing. Twice unsure, a fraction
  // of 0.1 is enough and 0.05 is not.
  const struct {
    const char* name;
    HvxcVoicingEvidence evidence;  // class, level, crossings, correlation, bands, fraction
    HvxcVoicingRule before;
    bool voiced;
  } cases[] = {
      {"no voicing in the class", {0, 5000, 5, 0.9f, 12, 1}, fresh, false},
      {"too quiet", {1, 34, 5, 0.9f, 12, 1}, fresh, false},
      {"loud and low", {1, 701, 17, 0, 0, 0}, fresh, true},
      {"clearly periodic", {1, 101, 89, 0.66f, 0, 0}, fresh, true},
      {"quiet and low", {1, 349, 13, 0.6f, 12, 1}, fresh, false},
      {"low without period", {1, 619, 11, 0.39f, 12, 1}, fresh, false},
      {"score is high", {1, 1500, 30, 0.6f, 12, 1}, fresh, true},
      {"score is low", {1, 1500, 120, 0.2f, 3, 1}, fresh, false},
      {"no crossings, no score", {1, 660, 0, 0.6f, 12, 1}, fresh, false},
      {"unsure after voiced", {1, 1400, 68, 0.5f, 12, 1}, after_voiced, true},
      {"unsure after unvoiced", {1, 1400, 68, 0.5f, 12, 1}, after_quiet, false},
      {"unsure and much louder", {1, 1700, 68, 0.5f, 12, 1}, after_quiet, true},
      {"unsure and much quieter", {1, 1400, 68, 0.5f, 12, 1}, after_loud, false},
      {"twice unsure, harmonics", {1, 1400, 68, 0.5f, 12, 0.1f}, after_unsure, true},
      {"twice unsure, none", {1, 1400, 68, 0.5f, 12, 0.05f}, after_unsure, false},
  };
  for (const auto& c : cases) {
    // A copy, because vuv_decide() gets the state through a pointer that allows changes, and
    // several cases start from the same one.
    HvxcVoicingRule rule = c.before;
    EXPECT_EQ(c.voiced, vuv_decide(c.evidence, &rule)) << c.name;
  }
}

TEST(HvxcVoicingTest, FloorRisesOnlyToALevelThatStays) {
  // One state goes through all the feeds below, so each expectation depends on those before it.
  HvxcLevelFloor floor = {};
  const auto feed = [&](float level, int frames) {
    for (int i = 0; i < frames; ++i) vuv_level_floor(level, &floor);
    return floor.floor;
  };
  // Ten frames at 300 are too few to raise the floor, and the next ten complete the rise.
  EXPECT_EQ(0, feed(300, 10));
  EXPECT_EQ(300, feed(300, 10));
  EXPECT_EQ(300, feed(5000, 30));  // speech
  // Downwards a single frame is enough.
  EXPECT_EQ(120, feed(120, 1));
  // Lasts longer than the 30 frames above: the floor is given up and returns to 0, but does not
  // rise to 5000.
  EXPECT_EQ(0, feed(5000, 45));
}

}  // namespace
}  // namespace OrvanRTC
