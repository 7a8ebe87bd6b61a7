/*
 * Tests that speech sampled at 8 kHz gains an upper band at 16 kHz while its lower band stays as
 * it was. Extend sends a signal through a fresh AcmBwe in blocks of 10 ms, first through Upsample
 * and then, with that result, through Process. It keeps both outputs, so that a test can tell what
 * the extension added. Process delivers its sound one wide block late, and the comparisons shift
 * by that.
 */
#include "modules/audio_coding/band_extension/acm_bwe.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "tests/modules/audio_coding/sound_measures.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

constexpr int kNarrowBlock = 80;
constexpr int kWideBlock = 160;

struct Result {
  std::vector<int16_t> upsampled;
  std::vector<int16_t> extended;
};

// Both outputs get 160 samples for each whole block of 80; a shorter rest at the end of the input
// is dropped.
Result Extend(const std::vector<int16_t>& narrow) {
  AcmBwe bwe;
  Result result;
  for (size_t start = 0; start + kNarrowBlock <= narrow.size(); start += kNarrowBlock) {
    int16_t upsampled[kWideBlock];
    int16_t extended[kWideBlock];
    EXPECT_EQ(kWideBlock, bwe.Upsample(&narrow[start], kNarrowBlock, upsampled));
    EXPECT_EQ(0, bwe.Process(upsampled, kWideBlock, extended));
    result.upsampled.insert(result.upsampled.end(), upsampled, upsampled + kWideBlock);
    result.extended.insert(result.extended.end(), extended, extended + kWideBlock);
  }
  return result;
}

class SpeechOf : public testing::TestWithParam<const char*> {};

TEST_P(SpeechOf, GetsAnUpperBandLikeTheOriginal) {
  const std::vector<int16_t> wide = RecordedSpeech(GetParam(), 60);
  const Result result = Extend(Resampled(wide, 16000, 8000));
  const double original = BandLevelDb(wide, 16000, 4500, 8000);
  const double before = BandLevelDb(result.upsampled, 16000, 4500, 8000);
  const double after = BandLevelDb(result.extended, 16000, 4500, 8000);
  RecordProperty("original_db", std::to_string(original));
  RecordProperty("before_db", std::to_string(before));
  RecordProperty("after_db", std::to_string(after));
  EXPECT_LT(before, -50);
  EXPECT_GT(after, -34);
  EXPECT_LT(after, original);

  // Below it the sound is the same, 10 ms later.
  std::vector<int16_t> added(result.extended.size() - kWideBlock);
  // The difference leaves just what the extension added. Below 3500 Hz that may hold a
  // ten-thousandth of the speech's energy, which is 40 dB less.
  for (size_t i = 0; i < added.size(); ++i) {
    added[i] = static_cast<int16_t>(result.extended[i + kWideBlock] - result.upsampled[i]);
  }
  EXPECT_LT(BandEnergy(added, 16000, 0, 3500), 1e-4 * BandEnergy(wide, 16000, 0, 3500));
}

INSTANTIATE_TEST_SUITE_P(Voices, SpeechOf, testing::Values("en", "fr", "it", "ru"));

TEST(AcmBweTest, SurvivesEverySignal) {
  struct Case {
    const char* name;
    int16_t (*sample)(int n);
  };
  // Static, because a lambda that captures nothing can still use it and so converts to the plain
  // function pointer in Case.
  static uint32_t random;
  const Case cases[] = {
      {"square wave at full scale", [](int n) -> int16_t { return n % 16 < 8 ? 32767 : -32768; }},
      {"fast square wave", [](int n) -> int16_t { return n % 2 ? 32767 : -32768; }},
      {"constant", [](int) -> int16_t { return 32767; }},
      {"sine", [](int n) { return static_cast<int16_t>(30000 * std::sin(n * 0.7)); }},
      {"single clicks", [](int n) -> int16_t { return n % 997 ? 0 : -32768; }},
      {"noise at full scale",
       [](int) { return static_cast<int16_t>((random = random * 69069 + 1) >> 16); }},
      {"noise of one bit",
       [](int) { return static_cast<int16_t>((random = random * 69069 + 1) >> 31); }},
  };
  const std::vector<int16_t> speech = Resampled(RecordedSpeech("en", 2), 16000, 8000);
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    std::vector<int16_t> input(8000);
    for (int n = 0; n < 8000; ++n) input[n] = c.sample(n);
    input.insert(input.end(), speech.begin(), speech.end());
    const Result result = Extend(input);

    int most_added = 0;
    // The first block of the extended sound has no counterpart because of the delay.
    for (size_t i = kWideBlock; i < result.extended.size(); ++i) {
      most_added =
          std::max(most_added, std::abs(result.extended[i] - result.upsampled[i - kWideBlock]));
    }
    // The limit comes to 9831.4, so a sample may move by 9831 at most, even where the input is at
    // full scale.
    EXPECT_LE(most_added, 2 * 0.15 * 32768 + 1);
    // What came before leaves no trace in the state.
    EXPECT_GT(
        BandLevelDb({result.extended.end() - 16000, result.extended.end()}, 16000, 4500, 8000),
        -45);
  }
}

TEST(AcmBweTest, DigitalSilenceStaysSilent) {
  // The comparison is exact: a single sample of 1 from rounding or added noise would fail it.
  const Result result = Extend(std::vector<int16_t>(16000));
  EXPECT_TRUE(std::all_of(result.extended.begin(), result.extended.end(),
                          [](int16_t sample) { return sample == 0; }));
}

}  // namespace
}  // namespace OrvanRTC
