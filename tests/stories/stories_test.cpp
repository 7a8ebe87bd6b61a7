// What happened in a call half a minute ago can't be noticed any more.
#include <gtest/gtest.h>

#include "tests/stories/story.h"

namespace OrvanRTC {
namespace {

struct Story {
  const char* name;
  const char* options;
};

class Stories : public testing::TestWithParam<Story> {};

// Plays the same options twice, the second time as the twin that begins after the events, and
// fails for each figure in which the story is worse by 1 or more.
TEST_P(Stories, EndAsWellAsACallThatBeginsThen) {
  const std::string options = GetParam().options;
  for (const Loss& loss : LossesOf(PlayCall(options), PlayCall(options + " --twin"))) {
    EXPECT_LT(loss.by, 1) << loss.figure << ": " << loss.is << ", in a call that begins then "
                          << loss.was << "\n./run call " << options;
  }
}

// Each story leaves its last seconds for judging: 24 s with --last 8 are judged from second 16,
// which is 10.2 s after the last change at 5.8. In the last story the final change falls on the
// very second where judging begins. The names become names of tests, so they may hold only
// letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(
    , Stories,
    testing::Values(
        Story{"DevicesStandStill",
              "--video off --seconds 24 --last 8 --change 3:1:mic=still --change 3.8:1:mic=on "
              "--change 5:1:speaker=still --change 5.8:1:speaker=on"},
        Story{"AFanStarts", "--video off --users 5 --seconds 35 --last 18 --change 5:1:noise=-30"},
        Story{"ComesBackToSmallPictures",
              "--users 4 --video 192x112 --seconds 21 --last 8 --change 10:1:leave "
              "--change 12:1:join"},
        Story{"SmallPicturesInPlainRtp",
              "--users 3 --video 192x112 --seconds 16 --last 8 --change 0:all:VP8 "
              "--change 6:all:rtp"},
        Story{"MorePicturesAfterAShare",
              "--video 320x180 --seconds 16 --last 8 --change 3:1:fps=5 --change 5:1:share "
              "--change 7:1:on --change 8:1:fps=15"}),
    [](const auto& story) { return story.param.name; });

}  // namespace
}  // namespace OrvanRTC
