// What is learned from the background, and the noise that is made of it.
#include <gtest/gtest.h>

#include "common_audio/signal_processing/signal_processing.h"
#include "modules/audio_coding/jitter_buffer/background_generator.h"
#include "modules/audio_coding/jitter_buffer/background_noise.h"
#include "modules/audio_coding/jitter_buffer/post_decode_vad.h"
#include "modules/audio_coding/jitter_buffer/sync_buffer.h"
#include "tests/modules/audio_coding/jitter_buffer/test_signals.h"

namespace OrvanRTC {
namespace {

// The share of the energy below a frequency, by a steep filter.
double LowShare(const std::vector<int16_t>& signal, double hz, int rate) {
  // Four one-pole low-pass filters in a row, each working in place on the output of the one
  // before. A single pass would fall off too gently to tell the two colours in the tests apart.
  std::vector<double> low(signal.begin(), signal.end());
  const double weight = 1 - std::exp(-2 * std::numbers::pi * hz / rate);
  for (int pass = 0; pass < 4; ++pass) {
    double state = 0;
    for (double& sample : low) sample = state += weight * (sample - state);
  }
  double energy = 0;
  for (const double sample : low) energy += sample * sample;
  const double all = Rms(signal.data(), static_cast<int>(signal.size()));
  // The squared RMS times the length is the energy of the whole signal. The small addend keeps a
  // silent signal from dividing by zero.
  return energy / (all * all * static_cast<double>(signal.size()) + 1e-9);
}

AudioMultiVector Block(const int16_t* samples, int length) {
  AudioMultiVector block(1);
  block.AppendInterleaved(samples, length);
  return block;
}

// Runs at each rate with one second of playout history in sync_. Learn feeds the generator with
// background, and Make then draws noise from the same generator and history.
class BackgroundGeneratorTest : public testing::TestWithParam<int> {
 protected:
  // rate_ has to be declared before sync_, whose length is computed from it. The voice class is
  // set to no speech here because audio classed as speech is not learned from so readily.
  BackgroundGeneratorTest() : rate_(GetParam()), sync_(1, rate_) {
    SplInit();
    EXPECT_EQ(generator_.Init(), 0);
    generator_.SetVoiceClass(PostDecodeVad::kNoSpeech);
  }

  void Learn(const std::vector<int16_t>& signal) {
    // Blocks of 10 ms; a remainder shorter than a block is dropped.
    const int block = rate_ / 100;
    for (size_t i = 0; i + block <= signal.size(); i += block) {
      generator_.Analyze(&signal[i], block, rate_);
    }
  }

  // Collects blocks of 10 ms into one signal. The fade length grows with the rate: 5 samples at 8
  // kHz, 10 at 16 kHz, 20 at 32 kHz.
  std::vector<int16_t> Make(int blocks) {
    std::vector<int16_t> noise;
    for (int i = 0; i < blocks; ++i) {
      AudioMultiVector output(1);
      EXPECT_EQ(generator_.GenerateNoise(rate_ / 100, 5 * rate_ / 8000, &output, &sync_), 0);
      EXPECT_EQ(output.Size(), rate_ / 100);
      noise.insert(noise.end(), output[0].data(), output[0].data() + output.Size());
    }
    return noise;
  }

  const int rate_;
  SyncBuffer sync_;
  BackgroundGenerator generator_;
};
INSTANTIATE_TEST_SUITE_P(Rates, BackgroundGeneratorTest, testing::Values(8000, 16000, 32000));

TEST_P(BackgroundGeneratorTest, NoiseHasTheColourAndLevelOfTheBackground) {
  // One colour lies on each side of the 1000 Hz at which LowShare divides the energy.
  for (const double colour_hz : {400.0, 2500.0}) {
    SCOPED_TRACE(colour_hz);
    // Drops what was learned from the colour before, which would otherwise mix into this one.
    generator_.Init();
    const std::vector<int16_t> background =
        ScaledToPeak(Resonate(WhiteNoise(6 * rate_), colour_hz, 300, rate_), 1500);
    Learn(background);
    const std::vector<int16_t> noise = Make(200);
    const double level = Rms(background.data(), rate_);
    // The minimum of a spectrum lies below its mean.
    EXPECT_GT(Rms(noise.data(), rate_), 0.2 * level);
    EXPECT_LT(Rms(noise.data(), rate_), 1.2 * level);
    // 0.65 and 0.01 in the background; white noise would have 0.03 to 0.12.
    const double share = LowShare(noise, 1000, rate_);
    EXPECT_TRUE(colour_hz < 1000 ? share > 0.35 : share < 0.05) << share;
    // The lags run from 10 to 20 ms. Blocks are 10 ms long, so noise that repeated itself from
    // block to block would show here as a high periodicity.
    EXPECT_LT(Periodicity(noise.data(), rate_ / 10, rate_ / 100, rate_ / 50), 0.7);
  }
}

TEST_P(BackgroundGeneratorTest, SilenceComesOutUntilEnoughWasHeard) {
  const std::vector<int16_t> background = ScaledToPeak(WhiteNoise(2 * rate_), 2000);
  // 100 ms, or ten blocks, is too little to learn from. The five blocks made afterwards are rate_
  // / 20 samples, exactly what Rms looks at.
  Learn({background.begin(), background.begin() + rate_ / 10});
  EXPECT_EQ(Rms(Make(5).data(), rate_ / 20), 0);
  // A few words teach nothing either.
  generator_.Init();
  generator_.SetVoiceClass(PostDecodeVad::kNormalSpeech);
  Learn({background.begin(), background.begin() + rate_ / 2});
  EXPECT_EQ(Rms(Make(5).data(), rate_ / 20), 0);
  generator_.SetVoiceClass(PostDecodeVad::kNoSpeech);
  // The generator can still learn after the speech: the same signal, now classed as background and
  // two seconds long, gives audible noise.
  Learn(background);
  EXPECT_GT(Rms(Make(5).data(), rate_ / 20), 0);
}

TEST_P(BackgroundGeneratorTest, JoinsWhatWasPlayedWithoutAStep) {
  // The noise is faint, with a peak of 100, so that the shape of the fade can be measured against
  // a level of 20000 with a tolerance of 150.
  Learn(ScaledToPeak(WhiteNoise(2 * rate_), 100));
  const int overlap = 5 * rate_ / 8000;
  for (const int fade : {overlap, 4 * overlap}) {
    AudioMultiVector tone(1, rate_);
    for (int i = 0; i < rate_; ++i) tone[0][i] = 20000;
    // The tone is as long as the buffer and so replaces all that the previous round left in it.
    sync_.PushBack(tone);
    // After a reset the next noise counts as a new start, and the fade is worked into the last
    // samples already lying in the sync buffer.
    generator_.Reset();
    AudioMultiVector output(1);
    generator_.GenerateNoise(rate_ / 100, fade, &output, &sync_);
    const int16_t* const end = sync_[0].data() + rate_;
    // The sample just before the fade must be untouched.
    EXPECT_EQ(end[-fade - 1], 20000);
    for (int i = 1 - fade; i < 0; ++i) {
      // The level falls in equal steps of 1 / (fade + 1). With a fade of 5 a step is 3333, going
      // from 16667 down to 3333 at the last sample.
      ASSERT_NEAR(end[i - 1] - end[i], 20000 / (fade + 1), 150);
    }
    EXPECT_LT(std::abs(end[-1]), 20000 / fade + 150);
  }
}

// 32000 plus noise of up to 8000 exceeds the 16-bit range: a sum of 40000 would wrap to -25536.
// The limit of 15000 catches this as well as a signal that is turned down too far.
TEST_P(BackgroundGeneratorTest, NoiseUnderConcealmentNeitherMutesNorWraps) {
  Learn(ScaledToPeak(WhiteNoise(2 * rate_), 8000));
  AudioMultiVector concealment(1, rate_ / 50);
  AudioMultiVector played(1, rate_);
  for (int i = 0; i < rate_ / 50; ++i) concealment[0][i] = 32000;
  for (int i = 0; i < rate_; ++i) played[0][i] = 32000;
  sync_.PushBack(played);
  generator_.Reset();
  generator_.AddNoise(rate_ / 50, 5 * rate_ / 8000, &concealment, &sync_);
  for (int i = 0; i < rate_ / 50; ++i) ASSERT_GT(concealment[0][i], 15000);
  // The last 50 samples cover the longest fade used here, 20 samples at 32 kHz, and some untouched
  // audio before it.
  for (int i = rate_ - 50; i < rate_; ++i) ASSERT_GT(sync_[0][i], 15000);
  // Proves that noise was added at all; the checks above would also pass without it.
  EXPECT_NE(concealment[0][5], 32000);
}

TEST_P(BackgroundGeneratorTest, FadesAwayOnRequestUntilReset) {
  Learn(ScaledToPeak(WhiteNoise(2 * rate_), 2000));
  generator_.SetFade(true);
  generator_.Reset();
  // The fade is gradual, so the first block is still audible. Another 2.2 seconds bring the noise
  // down to exact zeros, and the reset below restores its level.
  EXPECT_GT(Rms(Make(1).data(), rate_ / 100), 0);
  Make(220);
  EXPECT_EQ(Rms(Make(1).data(), rate_ / 100), 0);
  generator_.Reset();
  EXPECT_GT(Rms(Make(1).data(), rate_ / 100), 0);
}

TEST(BackgroundGenerator, HighRatesStaySilentAndShortBlocksAreRefused) {
  BackgroundGenerator generator;
  ASSERT_EQ(generator.Init(), 0);
  const std::vector<int16_t> noise = ScaledToPeak(WhiteNoise(480), 2000);
  // 160 samples at 32 kHz are only 5 ms, less than the 10 ms an analysis needs.
  EXPECT_EQ(generator.Analyze(noise.data(), 160, 32000), -1);
  EXPECT_EQ(generator.Analyze(nullptr, 160, 16000), -1);
  // At 48 kHz five seconds of noise are accepted without an error but not learned from, so the
  // output has its full length and is all zeros.
  for (int i = 0; i < 500; ++i) EXPECT_EQ(generator.Analyze(noise.data(), 480, 48000), 0);
  SyncBuffer sync(1, 4800);
  AudioMultiVector output(1);
  EXPECT_EQ(generator.GenerateNoise(480, 30, &output, &sync), 0);
  EXPECT_EQ(Rms(output[0].data(), 480), 0);
  EXPECT_EQ(generator.GenerateNoise(480, 30, nullptr, &sync), -1);
}

class BackgroundNoiseTest : public testing::Test {
 protected:
  BackgroundNoiseTest() : noise_(1), sync_(1, 1000) { SplInit(); }

  // The order matters: Update looks at the end of the sync buffer, so each block has to be pushed
  // before it. The buffer holds 1000 samples, a little over six blocks.
  void Play(const std::vector<int16_t>& signal) {
    for (size_t i = 0; i + 160 <= signal.size(); i += 160) {
      sync_.PushBack(Block(&signal[i], 160));
      noise_.Update(sync_, vad_);
    }
  }

  PostDecodeVad vad_;
  BackgroundNoise noise_;
  SyncBuffer sync_;
};

TEST_F(BackgroundNoiseTest, LearnsFlatNoiseButNeitherTonesNorSilence) {
  Play(std::vector<int16_t>(16000));
  EXPECT_FALSE(noise_.initialized());
  // Until something is learned, the energy reads as a fixed starting value.
  EXPECT_EQ(noise_.Energy(0), 2500);
  std::vector<int16_t> tone(16000);
  for (int i = 0; i < 16000; ++i) {
    // Two sines make a signal that is steady but far from flat in its spectrum. Their sum stays
    // within 800, so the level alone does not set it apart from noise.
    tone[i] = static_cast<int16_t>(500 * std::sin(0.31 * i) + 300 * std::sin(0.5 * i));
  }
  Play(tone);
  EXPECT_FALSE(noise_.initialized());

  const std::vector<int16_t> background = ScaledToPeak(WhiteNoise(16000), 600);
  Play(background);
  ASSERT_TRUE(noise_.initialized());
  // The squared RMS is the mean energy per sample, the same measure that Energy gives.
  const double energy = std::pow(Rms(background.data(), 16000), 2);
  // The threshold follows the quietest stretch.
  EXPECT_GT(noise_.Energy(0), 0.5 * energy);
  EXPECT_LT(noise_.Energy(0), 1.1 * energy);
  noise_.Reset();
  EXPECT_FALSE(noise_.initialized());
}

TEST_F(BackgroundNoiseTest, LoudNoiseIsTakenInAfterSomeSeconds) {
  Play(ScaledToPeak(WhiteNoise(3200), 600));
  const int32_t quiet = noise_.Energy(0);
  const std::vector<int16_t> louder = ScaledToPeak(WhiteNoise(16000), 1500);
  Play(louder);
  // 100 blocks of the louder noise change nothing yet, so a short burst cannot replace what was
  // learned.
  EXPECT_EQ(noise_.Energy(0), quiet);
  for (int second = 0; second < 6; ++second) Play(louder);
  // The peak rises from 600 to 1500, which is 2.5 times the level and about 6 times the energy.
  // More than 4 times shows that the new level was really taken over.
  EXPECT_GT(noise_.Energy(0), 4 * quiet);
}

}  // namespace
}  // namespace OrvanRTC
