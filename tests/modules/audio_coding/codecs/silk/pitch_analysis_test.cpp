/*
 * Runs the pitch analysis on 40 ms of synthetic sound whose period is known. Voice builds the
 * signal: noise alone for period 0, otherwise noise with pulses on top. SilkEnc_PitchAnalysis
 * returns 0 for a voiced frame, whose lags must then lie near the period, and 1 for an unvoiced
 * one, whose results must be zero.
 */
#include "modules/audio_coding/codecs/silk/pitch_analysis.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <string>
#include <vector>

namespace OrvanRTC {
namespace {

// 40 ms of soft pulses; the period grows by `drift` samples a pulse. 0 is noise alone.
std::vector<float> Voice(int fs_kHz, double period, double drift) {
  std::vector<float> signal(40 * fs_kHz);
  std::mt19937 random(1);
  // Noise between -100 and 100, faint beside the pulses of 4000.
  for (float& sample : signal) sample = static_cast<float>(random() % 201) - 100.0f;
  if (period == 0) return signal;
  for (double at = 3; at < signal.size(); at += period, period += drift) {
    for (size_t i = 0; i < signal.size(); ++i) {
      // The width is fixed in time, not in samples: 0.2 ms, which is 3.2 samples at 16 kHz.
      const double distance = (static_cast<double>(i) - at) / (0.2 * fs_kHz);
      signal[i] += static_cast<float>(4000 * std::exp(-0.5 * distance * distance));
    }
  }
  return signal;
}

TEST(PitchAnalysisTest, FindsThePeriodOfAVoice) {
  const struct {
    int fs_kHz, complexity;
    double period, drift;
  } kCases[] = {{8, 2, 40, 0},  {8, 0, 97, 0},   {12, 1, 60, 0},   {16, 2, 70, 0},
                {16, 0, 97, 0}, {16, 2, 160, 0}, {16, 2, 90, 2.5}, {24, 2, 150, 0}};
  for (const auto& voice : kCases) {
    SCOPED_TRACE(std::to_string(voice.fs_kHz) + " kHz, period " + std::to_string(voice.period));
    const std::vector<float> signal = Voice(voice.fs_kHz, voice.period, voice.drift);
    int32_t lags[4], lag_index, contour_index;
    float correlation = 0;
    ASSERT_EQ(
        0, SilkEnc_PitchAnalysis(signal.data(), lags, &lag_index, &contour_index, &correlation, 0,
                                 0.7f, 0.4f, voice.fs_kHz, voice.complexity));
    EXPECT_GT(correlation, 0.8f);
    // The frame begins after 20 ms; its lags follow the drift.
    const double pulses = 20 * voice.fs_kHz / voice.period;
    // With a period of 90 and a drift of 2.5 at 16 kHz, 320 / 90 = 3.56 pulses come before the
    // frame, so the first lag should be near 98.9 and the last near 105.1.
    EXPECT_NEAR(voice.period + pulses * voice.drift, lags[0], 3);
    EXPECT_NEAR(voice.period + 1.7 * pulses * voice.drift, lags[3], 3);
    EXPECT_GE(lag_index, 0);
    EXPECT_LE(lag_index, 16 * voice.fs_kHz);
  }
}

TEST(PitchAnalysisTest, NoiseAndSilenceAreUnvoiced) {
  for (const std::vector<float>& signal : {Voice(16, 0, 0), std::vector<float>(640)}) {
    // Nothing starts at zero, so the zeros expected below must have been written by the call.
    int32_t lags[4] = {1, 1, 1, 1}, lag_index = 1, contour_index = 1;
    float correlation = 0.5f;
    EXPECT_EQ(1, SilkEnc_PitchAnalysis(signal.data(), lags, &lag_index, &contour_index,
                                       &correlation, 100, 0.7f, 0.4f, 16, 2));
    EXPECT_EQ(0, lags[0] + lags[3] + lag_index + contour_index);
    EXPECT_EQ(0.0f, correlation);
  }
}

}  // namespace
}  // namespace OrvanRTC
