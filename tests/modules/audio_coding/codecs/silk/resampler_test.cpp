/*
 * Resamples tones and noise and checks level, continuity between blocks and refusals. Tone makes a
 * sine of amplitude 10000, Resample pushes it block by block through one SilkResamplerState, and
 * LevelAt measures what is left of it, with 0 dB for an unchanged tone. SilkResamplerInit must
 * succeed before SilkResample accepts a state. The two fixed downsamplers used for pitch are
 * measured in the same way.
 */
#include "modules/audio_coding/codecs/silk/resampler.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

namespace OrvanRTC {
namespace {

std::vector<int16_t> Tone(double hz, int rate_Hz, int length) {
  std::vector<int16_t> tone(length);
  for (int i = 0; i < length; ++i) {
    tone[i] = static_cast<int16_t>(std::lround(10000 * std::sin(2 * M_PI * hz * i / rate_Hz)));
  }
  return tone;
}

// Level of the component at hz against a full tone, in dB.
double LevelAt(const std::vector<int16_t>& x, double hz, int rate_Hz) {
  double real = 0;
  double imaginary = 0;
  // Leaves out the first quarter, where the filters are still filling.
  const size_t first = x.size() / 4;
  for (size_t i = first; i < x.size(); ++i) {
    // A Hann window scaled to a mean of 1, so the level needs no correction for it.
    const double window = 1 - std::cos(2 * M_PI * (i - first) / (x.size() - first));
    real += window * x[i] * std::cos(2 * M_PI * hz * i / rate_Hz);
    imaginary += window * x[i] * std::sin(2 * M_PI * hz * i / rate_Hz);
  }
  // A sine of amplitude 10000 over n samples gives a sum near 10000 * n / 2, hence 0 dB. The 1e-9
  // keeps the logarithm finite and puts the floor at -180 dB.
  return 20 * std::log10(2 * std::hypot(real, imaginary) / (x.size() - first) / 10000 + 1e-9);
}

std::vector<int16_t> Resample(const std::vector<int16_t>& in, int in_Hz, int out_Hz, int block) {
  SilkResamplerState state;
  EXPECT_EQ(0, SilkResamplerInit(&state, in_Hz, out_Hz));
  // Room for 16 samples more than expected, all filled with a marker that shows if the resampler
  // writes too far.
  std::vector<int16_t> out(in.size() * out_Hz / in_Hz + 16, 12345);
  size_t written = 0;
  for (size_t at = 0; at + block <= in.size(); at += block) {
    EXPECT_EQ(0, SilkResample(&state, out.data() + written, in.data() + at, block));
    // The blocks used here divide evenly: 882 samples at 44.1 kHz become 160 at 8 kHz.
    written += static_cast<size_t>(block) * out_Hz / in_Hz;
  }
  EXPECT_EQ(12345, out[written]) << "wrote more than the rates say";
  out.resize(written);
  return out;
}

TEST(SilkResamplerTest, TonesKeepTheirLevel) {
  const struct {
    int in_Hz, out_Hz;
    double edge;  // up to this share of the lower band
    double tolerance_dB;
  } kCases[] = {{16000, 12000, 0.8, 0.2}, {12000, 8000, 0.8, 0.2}, {16000, 8000, 0.8, 0.2},
                {12000, 16000, 0.8, 0.2}, {8000, 16000, 0.8, 0.3}, {24000, 16000, 0.8, 0.3},
                {24000, 8000, 0.6, 0.6},  {8000, 48000, 0.7, 0.5}, {48000, 16000, 0.6, 0.6},
                {48000, 8000, 0.7, 0.6},  {44100, 8000, 0.7, 0.5}, {44100, 16000, 0.7, 0.5},
                {32000, 12000, 0.7, 0.5}, {96000, 16000, 0.5, 1},  {16000, 96000, 0.5, 1}};
  for (const auto& row : kCases) {
    for (double share : {0.1, 0.5, row.edge}) {
      // A share of half the lower rate: 0.6 between 24 and 8 kHz is a tone of 2400 Hz.
      const double hz = share * std::min(row.in_Hz, row.out_Hz) / 2;
      const std::vector<int16_t> out =
          Resample(Tone(hz, row.in_Hz, row.in_Hz / 2), row.in_Hz, row.out_Hz, row.in_Hz / 50);
      EXPECT_NEAR(0, LevelAt(out, hz, row.out_Hz), row.tolerance_dB)
          << row.in_Hz << " to " << row.out_Hz << " at " << hz;
    }
  }
}

TEST(SilkResamplerTest, BlocksJoinWithoutSeams) {
  std::mt19937 random(1);
  for (int in_Hz : {8000, 12000, 16000, 24000, 44100, 48000}) {
    std::vector<int16_t> in(in_Hz / 50 * 6);
    for (int16_t& x : in) x = static_cast<int16_t>(random());
    for (int out_Hz : {8000, 12000, 16000, 24000, 48000}) {
      // The same six frames in blocks of 20 ms and of 10 ms must agree in every sample, so the
      // state has to carry all that the next block needs. Noise leaves no error a place to hide.
      EXPECT_EQ(Resample(in, in_Hz, out_Hz, in_Hz / 50), Resample(in, in_Hz, out_Hz, in_Hz / 100))
          << in_Hz << " to " << out_Hz;
    }
  }
}

TEST(SilkResamplerTest, RefusesWhatItCannotDo) {
  SilkResamplerState state = {};
  int16_t sample = 0;
  // A zeroed state that was never set up must be refused.
  EXPECT_EQ(-1, SilkResample(&state, &sample, &sample, 1));
  // One step outside the range on either side, for the input and for the output rate.
  const int kRefused[][2] = {{7999, 16000}, {16000, 7999}, {192001, 16000}, {16000, 192001}};
  for (const auto& rates : kRefused) {
    EXPECT_EQ(-1, SilkResamplerInit(&state, rates[0], rates[1]));
    EXPECT_EQ(-1, SilkResample(&state, &sample, &sample, 1));
  }
}

TEST(SilkResamplerTest, PitchDownsamplersKeepTheLowBand) {
  const std::vector<int16_t> at12 = Tone(1000, 12000, 480);
  const std::vector<int16_t> at24 = Tone(1000, 24000, 960);
  // 480 samples at 12 kHz and 960 at 24 kHz are both 40 ms, which makes 320 at 8 kHz.
  std::vector<int16_t> out(320);
  SilkDownsample12To8(out.data(), at12.data(), 480);
  EXPECT_NEAR(0, LevelAt(out, 1000, 8000), 0.5);
  SilkDownsample24To8(out.data(), at24.data(), 960);
  EXPECT_NEAR(0, LevelAt(out, 1000, 8000), 0.5);
}

}  // namespace
}  // namespace OrvanRTC
