#include "modules/audio_processing/exception_detection/howling_control.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>

#include "modules/audio_processing/utility/real_fft128.h"

namespace OrvanRTC {
namespace {

constexpr int kBlock = 64;

class HowlingControlTest : public testing::Test {
 protected:
  HowlingControlTest() { Start(16000); }
  void Start(int rate) {
    rate_ = rate;
    howling_.Reset(rate);
    howling_.Enable(true);
  }

  // Two blocks, of which the first was analysed before.
  void Analyze(const int16_t* span, float voice_probability) {
    float spectrum[2 * kBlock], magnitudes[kBlock] = {};
    std::copy_n(span, 2 * kBlock, spectrum);
    RealFft128Forward(spectrum);
    for (int i = 1; i < kBlock; ++i) {
      magnitudes[i] = std::hypot(spectrum[2 * i], spectrum[2 * i + 1]);
    }
    howling_.Analyze(magnitudes, voice_probability);
  }
  void Tone(double hz, int blocks, float voice_probability = 0, double peak = 8000) {
    for (; blocks > 0; --blocks, ++block_) {
      int16_t span[2 * kBlock];
      for (int i = 0; i < 2 * kBlock; ++i) {
        const double time = (block_ * kBlock + i) / static_cast<double>(rate_);
        const double sample = peak * std::sin(2 * std::numbers::pi * hz * time);
        span[i] = static_cast<int16_t>(std::lround(sample + noise_(random_)));
      }
      Analyze(span, voice_probability);
    }
  }
  void Silence(int blocks, float voice_probability = 0) { Tone(0, blocks, voice_probability); }

  HowlingControl howling_;
  int rate_ = 16000, block_ = 0;
  std::mt19937 random_{1};
  std::normal_distribution<double> noise_{0, 5};
};

TEST_F(HowlingControlTest, CatchesAToneThatStays) {
  Tone(2000, 5);
  EXPECT_TRUE(howling_.is_tone_detected());
  EXPECT_EQ(howling_.TakeState(), 0);
  Tone(2000, 1);
  EXPECT_EQ(howling_.TakeState(), 1024);
  EXPECT_NEAR(howling_.gain(), std::pow(0.92, 6), 1e-5);
  Tone(2000, 100);
  EXPECT_FLOAT_EQ(howling_.gain(), 0.01f);

  // Far up it takes longer to be certain, and then the gain falls more quickly.
  Start(16000);
  Tone(5000, 31);
  EXPECT_NEAR(howling_.gain(), std::pow(0.92, 31), 1e-5);
  Tone(5000, 2);
  EXPECT_NEAR(howling_.gain(), std::pow(0.92, 31) / 4, 1e-5);
}

TEST_F(HowlingControlTest, GivesTheSoundBackAndForgetsSlowly) {
  Tone(2000, 106);  // the second level
  Silence(100);
  const float gain = howling_.gain();
  Silence(100);
  EXPECT_NEAR(howling_.gain(), gain * std::pow(1.002, 100), 1e-4);
  Silence(1, 0.96f);
  EXPECT_EQ(howling_.gain(), 1);

  Silence(2290);
  EXPECT_EQ(howling_.TakeState(), 1024);
  Silence(30);
  EXPECT_EQ(howling_.TakeState(), 0);
}

TEST_F(HowlingControlTest, TellsOfEachStepAndOfThePitch) {
  for (int rate : {8000, 16000}) {
    Start(rate);
    float hz = 0;
    EXPECT_FALSE(howling_.TakeEvent(&hz));
    Tone(2000, 10);
    EXPECT_TRUE(howling_.TakeEvent(&hz));
    EXPECT_EQ(hz, 2000);
    EXPECT_FALSE(howling_.TakeEvent(&hz));
    Tone(2000, 100);
    EXPECT_TRUE(howling_.TakeEvent(&hz));
  }
}

TEST_F(HowlingControlTest, TakesNothingElseForHowling) {
  const auto expect_none = [&](const char* what) {
    EXPECT_EQ(howling_.TakeState(), 0) << what;
    EXPECT_EQ(howling_.gain(), 1) << what;
    Start(16000);
  };
  Tone(2000, 200, 0.91f);
  expect_none("speech");
  Tone(2000, 200, 0, 2000);
  expect_none("quiet");
  Tone(300, 200);
  expect_none("low");
  for (int i = 0; i < 200; ++i) Tone(1000 + 500 * (i % 4), 1);
  EXPECT_EQ(howling_.TakeState(), 0) << "melody";

  // A tone with harmonics is a voice or an instrument.
  Start(16000);
  int16_t span[2 * kBlock];
  for (int i = 0; i < 2 * kBlock; ++i) span[i] = i % 16 < 4 ? 8000 : 0;
  for (int i = 0; i < 200; ++i) Analyze(span, 0);
  expect_none("harmonics");

  howling_.Enable(false);
  Tone(2000, 200);
  EXPECT_EQ(howling_.TakeState(), 0);
}

}  // namespace
}  // namespace OrvanRTC
