// What the voice detector measures: pitch, its strength and the lowest formant.
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>
#include <vector>

#include "modules/audio_processing/vad/pitch_filter.h"
#include "modules/audio_processing/vad/vad_audio_proc.h"

namespace OrvanRTC {
namespace {

// Reads the delay of a row of taps from the phase of its frequency response. Row 0 should delay by
// 3.5 samples, and the next rows by an eighth more each.
TEST(PitchFractions, DelayByEighthsOfASample) {
  for (int row = 0; row < kPitchFractions; ++row) {
    for (double hz = 100; hz <= 1000; hz += 100) {
      const double turn = 2 * std::numbers::pi * hz / 8000;
      double real = 0, imaginary = 0;
      for (int tap = 0; tap < kPitchFractionTaps; ++tap) {
        // Phases are counted from tap 4 to keep the angle small. At 1000 Hz a sample turns by
        // 0.785, so row 0 gives about -0.39. Counted from tap 0, a delay above 4 samples would
        // pass pi and atan2 would wrap.
        real += PitchFractions()[row][tap] * std::cos(turn * (tap - 4));
        imaginary += PitchFractions()[row][tap] * std::sin(turn * (tap - 4));
      }
      EXPECT_NEAR(4 + std::atan2(imaginary, real) / turn, 3.5 + row / 8.0, 0.05)
          << row << ", " << hz;
      // The length of the response is the gain: a row may delay a tone but must not change its
      // level by more than 3 percent.
      EXPECT_NEAR(std::hypot(real, imaginary), 1, 0.03) << row << ", " << hz;
    }
  }
}

// A second of pulses through one resonance.
std::vector<int16_t> Vowel(double pitch_hz, double formant_hz) {
  std::vector<int16_t> vowel(kVadRateHz);
  const double radius = 0.97;
  // With the line for value below, this is a two-pole resonator whose poles lie at the formant's
  // angle. The radius must stay below 1, or the ringing after a pulse would grow instead of dying
  // away.
  const double middle = 2 * radius * std::cos(2 * std::numbers::pi * formant_hz / kVadRateHz);
  double last = 0, before = 0, phase = 0;
  for (int16_t& sample : vowel) {
    phase += pitch_hz / kVadRateHz;
    const double pulse = phase >= 1 ? 2000 : 0;
    // Taking 1 off instead of setting zero keeps the remainder, so the average pitch is exact
    // although pulses fall on whole samples.
    if (phase >= 1) phase -= 1;
    const double value = pulse + middle * last - radius * radius * before;
    before = last;
    last = value;
    sample = static_cast<int16_t>(value);
  }
  return vowel;
}

// One extractor hears the whole sound in 10 ms chunks. Calls that complete no frames are skipped,
// so the result describes the last finished block, when the filters have long been running.
VoiceFeatures Measure(const std::vector<int16_t>& sound) {
  VadAudioProc extraction;
  VoiceFeatures features, last;
  for (size_t i = 0; i + kLength10Ms <= sound.size(); i += kLength10Ms) {
    extraction.ExtractFeatures(&sound[i], kLength10Ms, &features);
    if (features.num_frames > 0) last = features;
  }
  return last;
}

TEST(VadAudioProc, MeasuresVowels) {
  const struct {
    double pitch_hz, formant_hz;
  } kCases[] = {{75, 500}, {110, 700}, {150, 400}, {210, 800}, {300, 900}, {370, 1100}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.pitch_hz);
    const VoiceFeatures features = Measure(Vowel(c.pitch_hz, c.formant_hz));
    // Fatal, because the loop below reads three entries.
    ASSERT_EQ(features.num_frames, 3);
    ASSERT_FALSE(features.silence);
    for (int i = 0; i < 3; ++i) {
      // Four percent means 3 Hz either way at 75 Hz and 14.8 Hz at 370 Hz.
      EXPECT_NEAR(features.pitch_frequency_hz[i], c.pitch_hz, 0.04 * c.pitch_hz);
      EXPECT_GT(features.log_pitch_gain[i], -0.9);
      EXPECT_NEAR(features.spectral_peak_hz[i], c.formant_hz, 0.25 * c.formant_hz);
    }
  }
}

TEST(VadAudioProc, HearsThePitchThroughHum) {
  for (double pitch_hz : {110.0, 210.0, 300.0}) {
    std::vector<int16_t> sound = Vowel(pitch_hz, 700);
    for (size_t i = 0; i < sound.size(); ++i) {
      const double turn = 2 * std::numbers::pi * 50 * static_cast<double>(i) / kVadRateHz;
      // Halving the vowel makes room for the hum: at most 16384 + 10000 still fits in 16 bits.
      sound[i] = static_cast<int16_t>(sound[i] / 2 + 10000 * std::sin(turn));
    }
    const VoiceFeatures features = Measure(sound);
    for (double measured : features.pitch_frequency_hz) {
      EXPECT_NEAR(measured, pitch_hz, 0.04 * pitch_hz);
    }
    EXPECT_GT(features.log_pitch_gain[2], -0.9);
  }
}

TEST(VadAudioProc, FindsHardlyAnyPitchInNoise) {
  std::mt19937 random(1);
  std::normal_distribution<double> normal(0, 1000);
  std::vector<int16_t> noise(10 * kVadRateHz);
  for (int16_t& sample : noise) sample = static_cast<int16_t>(normal(random));
  VadAudioProc extraction;
  VoiceFeatures features;
  int frames = 0, with_pitch = 0;
  for (size_t i = 0; i + kLength10Ms <= noise.size(); i += kLength10Ms) {
    extraction.ExtractFeatures(&noise[i], kLength10Ms, &features);
    for (int j = 0; j < features.num_frames; ++j) {
      ++frames;
      with_pitch += features.log_pitch_gain[j] > -0.9;
    }
  }
  // Frames come in threes, so the 1000 chunks give 333 blocks and the last chunk stays unanswered.
  EXPECT_EQ(frames, 999);
  EXPECT_LT(with_pitch, frames / 10);
}

TEST(PoleZeroFilter, RefusesWhatIsNoFilter) {
  const double one[25] = {2}, zero[1] = {0};
  // An array of 25 has coefficients up to order 24. The next line has a leading denominator
  // coefficient of zero, by which nothing can be divided.
  EXPECT_EQ(PoleZeroFilter::Create(one, 25, one, 0), nullptr);
  EXPECT_EQ(PoleZeroFilter::Create(one, 0, zero, 0), nullptr);
  EXPECT_EQ(PoleZeroFilter::Create(nullptr, 0, one, 0), nullptr);

  // 2 y[n] = x[n] + x[n - 1] + y[n - 1]
  const double numerator[] = {1, 1}, denominator[] = {2, -1};
  const auto filter = PoleZeroFilter::Create(numerator, 1, denominator, 1);
  const int16_t in[] = {4, 0, 0, 8};
  float out[4];
  // Two calls check that the filter remembers its past. Divided by the leading 2, the outputs are
  // 4/2 = 2, then (0 + 4 + 2)/2 = 3, then in the second call (0 + 0 + 3)/2 = 1.5, which needs the
  // 3 from the first, and (8 + 0 + 1.5)/2 = 4.75.
  filter->Filter(in, 2, out);
  filter->Filter(in + 2, 2, out + 2);
  const float expected[] = {2, 3, 1.5f, 4.75f};
  for (int i = 0; i < 4; ++i) EXPECT_FLOAT_EQ(out[i], expected[i]) << i;
}

}  // namespace
}  // namespace OrvanRTC
