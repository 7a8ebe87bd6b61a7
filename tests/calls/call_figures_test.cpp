/*
 * Checks the figures that CompareSpeech draws from what was said and heard, with a recording whose
 * delay is known because the test puts it together from speech and silence.
 */
#include "examples/call_figures.h"

#include <gtest/gtest.h>

#include "tools/recorded_speech.h"

namespace {

TEST(CallFigures, FollowADelayThatChangesAndFindWhatIsMissing) {
  constexpr int kRate = 16000, kMs = kRate / 1000;
  const Sound said{kRate, OrvanRTC::RecordedSpeech("en", 5)};
  // 100 ms late, and 180 ms later on.
  Sound heard{kRate, std::vector<int16_t>(100 * kMs)};
  heard.samples.insert(heard.samples.end(), said.samples.begin(), said.samples.begin() + 2 * kRate);
  // Another 80 ms of silence after two seconds of speech: what follows is 100 + 80 = 180 ms late.
  heard.samples.resize(heard.samples.size() + 80 * kMs);
  heard.samples.insert(heard.samples.end(), said.samples.begin() + 2 * kRate, said.samples.end());

  Hearing hearing = CompareSpeech(said, heard, 0, 4);
  EXPECT_TRUE(hearing.is_understood);
  EXPECT_NEAR(100, hearing.least_delay_ms, 3);
  EXPECT_NEAR(180, hearing.most_delay_ms, 3);
  EXPECT_LE(hearing.longest_gap_ms, 80);

  // Holes in loud and in quiet places.
  for (size_t second = 1; second < 4; ++second) {
    std::fill_n(heard.samples.begin() + static_cast<ptrdiff_t>(second * kRate), 150 * kMs, 0);
  }
  hearing = CompareSpeech(said, heard, 0, 4);
  EXPECT_TRUE(hearing.is_understood);
  // Accepts 100 to 160 ms for holes of 150 ms.
  EXPECT_NEAR(130, hearing.longest_gap_ms, 30);

  const Sound other{kRate, OrvanRTC::RecordedSpeech("it", 5)};
  EXPECT_FALSE(CompareSpeech(other, heard, 0, 4).is_understood);
}

}  // namespace
