// Playing slightly more or less audio than there is, a pitch period at a time.
#include <gtest/gtest.h>

#include "common_audio/signal_processing/signal_processing.h"
#include "modules/audio_coding/jitter_buffer/accelerate.h"
#include "modules/audio_coding/jitter_buffer/background_noise.h"
#include "modules/audio_coding/jitter_buffer/preemptive_expand.h"
#include "tests/modules/audio_coding/jitter_buffer/test_signals.h"

namespace OrvanRTC {
namespace {

std::vector<int16_t> Samples(const AudioMultiVector& vector) {
  std::vector<int16_t> samples(vector.Size() * vector.Channels());
  vector.ReadInterleaved(vector.Size(), samples.data());
  return samples;
}

class TimeStretchTest : public testing::TestWithParam<int> {
 protected:
  TimeStretchTest()
      : rate_(GetParam()),
        noise_(1),
        accelerate_(rate_, 1, noise_),
        preemptive_expand_(rate_, 1, noise_, 5 * rate_ / 8000) {
    SplInit();
  }

  // Members are built in this order, and both stretchers are constructed from the rate and the
  // noise, so those have to stay in front.
  const int rate_;
  BackgroundNoise noise_;
  Accelerate accelerate_;
  PreemptiveExpand preemptive_expand_;
};
INSTANTIATE_TEST_SUITE_P(Rates, TimeStretchTest, testing::Values(8000, 16000, 32000, 48000));

TEST_P(TimeStretchTest, PitchPulsesStayEvenlySpaced) {
  const int length = rate_ * 30 / 1000;
  for (const int pitch_hz : {90, 130, 210, 320}) {
    SCOPED_TRACE(pitch_hz);
    const int period = rate_ / pitch_hz;
    const std::vector<int16_t> vowel = Vowel(rate_, period, rate_ / 2);
    // Starts a quarter of a second in, where the vowel has settled and three periods exist on both
    // sides for the joints below.
    const int16_t* const block = &vowel[rate_ / 4];
    for (const bool shorten : {true, false}) {
      AudioMultiVector stretched(1);
      int change = 0;
      const auto result =
          shorten ? accelerate_.Process(block, length, &stretched, &change)
                  : preemptive_expand_.Process(block, length, rate_ / 200, &stretched, &change);
      ASSERT_EQ(result, TimeStretch::kSuccess);
      EXPECT_EQ(stretched.Size(), length + (shorten ? -change : change));
      // One or several whole periods.
      const int periods = (change + period / 2) / period;
      EXPECT_GE(periods, 1);
      EXPECT_NEAR(change, periods * period, rate_ / 4000 + 1);

      // In its place among the rest of the vowel.
      std::vector<int16_t> played(block - 3 * period, block);
      const std::vector<int16_t> middle = Samples(stretched);
      // With the real neighbours around it, a bad joint at either edge of the stretched block
      // shows as a wrong distance too.
      played.insert(played.end(), middle.begin(), middle.end());
      played.insert(played.end(), block + length, block + length + 3 * period);
      for (const int distance : PulseDistances(played, period)) {
        EXPECT_NEAR(distance, period, rate_ / 4000 + 1);
      }
    }
  }
}

// Noise has no period to cut out or repeat, so the hiss comes back unchanged. Silence has none
// either, but there low energy alone is reason enough to stretch.
TEST_P(TimeStretchTest, LeavesNoisySpeechAloneButStretchesPauses) {
  const int length = rate_ * 30 / 1000;
  const std::vector<int16_t> hiss = ScaledToPeak(WhiteNoise(length), 10000);
  const std::vector<int16_t> silence(length);
  AudioMultiVector output(1);
  int change = -1;
  EXPECT_EQ(accelerate_.Process(hiss.data(), length, &output, &change), TimeStretch::kNoStretch);
  EXPECT_EQ(change, 0);
  EXPECT_EQ(Samples(output), hiss);
  output.Clear();
  EXPECT_EQ(accelerate_.Process(silence.data(), length, &output, &change),
            TimeStretch::kSuccessLowEnergy);
  EXPECT_EQ(output.Size(), length - change);
  output.Clear();
  EXPECT_EQ(
      preemptive_expand_.Process(silence.data(), length, length - rate_ / 200, &output, &change),
      TimeStretch::kSuccessLowEnergy);
  // No more than what was not played yet.
  EXPECT_LE(change, rate_ / 200);
  EXPECT_EQ(output.Size(), length + change);
}

TEST_P(TimeStretchTest, RefusesWhatIsTooShortOrPlayedAlready) {
  // Just under 30 ms: 239 samples at 8 kHz, 478 at 16 kHz. One sample less is refused.
  const int least = 239 * rate_ / 8000;
  const std::vector<int16_t> vowel = Vowel(rate_, rate_ / 100, least);
  const int overlap = 5 * rate_ / 8000;
  int change = 77;
  // A refusal must pass the input through whole and leave `change` alone, 77 being a marker. Both
  // `change` and the output are read by reference inside the body, so it sees what Process wrote,
  // whichever argument is evaluated first.
  const auto expect_copy = [&](TimeStretch::ReturnCodes result, const AudioMultiVector& output,
                               int length) {
    EXPECT_EQ(result, TimeStretch::kError);
    EXPECT_EQ(change, 77);
    EXPECT_EQ(Samples(output), std::vector<int16_t>(vowel.begin(), vowel.begin() + length));
  };
  AudioMultiVector output(1);
  expect_copy(accelerate_.Process(vowel.data(), least - 1, &output, &change), output, least - 1);
  output.Clear();
  expect_copy(preemptive_expand_.Process(vowel.data(), least - 1, 0, &output, &change), output,
              least - 1);
  output.Clear();
  // At 8 kHz, 234 of 239 samples count as played, and the 5 that are left are no more than the
  // overlap, so the call is refused.
  expect_copy(preemptive_expand_.Process(vowel.data(), least, least - overlap, &output, &change),
              output, least);
  // Active speech of which more than half was played.
  output.Clear();
  // At 8 kHz this is 121 of 239 samples; unlike the cases above it is no error, there is just no
  // stretch.
  EXPECT_EQ(
      preemptive_expand_.Process(vowel.data(), least, 120 * rate_ / 8000 + 1, &output, &change),
      TimeStretch::kNoStretch);
}

TEST(TimeStretch, ChangesAllChannelsAlike) {
  SplInit();
  const BackgroundNoise noise(2);
  Accelerate accelerate(16000, 2, noise);
  const std::vector<int16_t> vowel = Vowel(16000, 123, 480);
  std::vector<int16_t> stereo(960);
  for (int i = 0; i < 480; ++i) {
    stereo[2 * i] = vowel[i];
    // The right channel is the left one upside down, so a cut or fade at another place in one
    // channel would break the mirror; 1 is left for rounding. The 960 passed to Process counts
    // both channels, Size() only one.
    stereo[2 * i + 1] = static_cast<int16_t>(-vowel[i]);
  }
  AudioMultiVector output(2);
  int change = 0;
  EXPECT_EQ(accelerate.Process(stereo.data(), 960, &output, &change), TimeStretch::kSuccess);
  EXPECT_EQ(output.Size(), 480 - change);
  for (int i = 0; i < output.Size(); ++i) ASSERT_NEAR(output[0][i], -output[1][i], 1);
}

TEST(TimeStretch, AcceptsThresholdsUpToTheLimit) {
  const BackgroundNoise noise(1);
  Accelerate accelerate(16000, 1, noise);
  // 14746 is the last value taken; the next one and -1 are refused.
  EXPECT_EQ(accelerate.SetCorrelationThreshold(14746), 0);
  EXPECT_EQ(accelerate.SetCorrelationThreshold(14747), -1);
  EXPECT_EQ(accelerate.SetCorrelationThreshold(-1), -1);
}

}  // namespace
}  // namespace OrvanRTC
