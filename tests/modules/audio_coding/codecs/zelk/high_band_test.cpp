// The filter bank and the upper band's 32 bits.
#include <gtest/gtest.h>
#include <speex/speex_bits.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "modules/audio_coding/codecs/silk/decoder.h"
#include "modules/audio_coding/codecs/zelk/high_band.h"
#include "modules/audio_coding/codecs/zelk/zelk.h"

namespace OrvanRTC {
namespace {

constexpr int kFrame = 640;
constexpr int kBand = kFrame / 2;
constexpr int kSubframe = kBand / 4;

double Rms(const int16_t* x, int n) {
  double sum = 0;
  for (int i = 0; i < n; ++i) sum += static_cast<double>(x[i]) * x[i];
  return std::sqrt(sum / n);
}

TEST(ZelkFilterBankTest, BandsJoinToWhatTheyCameFrom) {
  ZelkQmfSplitState split = {};
  ZelkQmfMergeState merge = {};
  std::mt19937 random(1);
  std::vector<int16_t> input(20 * kFrame), output(20 * kFrame);
  for (int16_t& sample : input) sample = static_cast<int16_t>(random() % 60000 - 30000);
  for (size_t at = 0; at < input.size(); at += kFrame) {
    int16_t low[kBand], high[kBand];
    ZelkQmfSplit(&split, &input[at], kFrame, low, high);
    ZelkQmfMerge(&merge, low, high, kFrame, &output[at]);
  }
  double error = 0, energy = 0;
  for (size_t i = 0; i + 63 < input.size(); ++i) {
    error += std::pow(output[i + 63] - input[i], 2);
    energy += std::pow(input[i], 2);
  }
  EXPECT_LT(error, 0.001 * energy);
}

TEST(ZelkFilterBankTest, LoudestBandsEndAtTheLimit) {
  // Bands that meet every tap of the filter with full scale and its sign.
  int16_t low[kBand] = {16384}, high[kBand] = {}, output[kFrame];
  ZelkQmfMergeState merge = {};
  ZelkQmfMerge(&merge, low, high, kFrame, output);
  for (int q = 0; q < 32; ++q) {
    low[31 - q] = output[2 * q] > 0 ? 32767 : -32767;
    high[31 - q] = static_cast<int16_t>(-low[31 - q]);
  }
  merge = {};
  ZelkQmfMerge(&merge, low, high, kFrame, output);
  EXPECT_EQ(32767, output[62]);
}

TEST(ZelkHighBandTest, LoudSynthesisStaysAtTheLimit) {
  // A resonance with a gain of 16 at the bottom of the band.
  const int16_t a_Q12[8] = {6144, -2304};
  int16_t history[8] = {};
  std::vector<int16_t> excitation(kSubframe, 20000), output(kSubframe);
  ZelkHighBandSynthesis(output.data(), excitation.data(), history, a_Q12, kSubframe);
  EXPECT_EQ(INT16_MAX, output[2]);
  EXPECT_EQ(kSubframe - 1, std::count(output.begin(), output.end(), INT16_MAX));
  int16_t residual[kSubframe];
  std::fill_n(output.begin(), kSubframe / 2, INT16_MIN);
  ZelkHighBandResidual(residual, a_Q12, output.data(), kSubframe);
  EXPECT_EQ(INT16_MAX, residual[kSubframe / 2]);
}

// Two frequencies that nearly touch are a whistle.
TEST(ZelkHighBandTest, NoEnvelopeWhistles) {
  for (int index = 0; index < 4096; ++index) {
    int32_t nlsf_Q15[8];
    ZelkEnvelopeLookup(nlsf_Q15, index);
    for (int k = 1; k < 8; ++k) ASSERT_GE(nlsf_Q15[k] - nlsf_Q15[k - 1], 1000) << index;
  }
}

// Noise with a burst that fills one subframe of the last frame. The upper band is coded 5 ms behind
// the input, as the core codes the lower one, and the filter bank adds 32 samples.
TEST(ZelkHighBandTest, TailTellsEnvelopeAndWhereABurstIs) {
  constexpr double kQuiet = 80;
  constexpr double kLoud = 1600;
  for (int burst = 0; burst < 4; ++burst) {
    std::mt19937 random(1);
    std::normal_distribution<double> noise;
    ZelkHighBandEncoder state = {};
    state.frame_length = kFrame;
    const int start = 2 * kFrame + (burst - 1) * 2 * kSubframe - 32;
    for (int frame = 0; frame < 3; ++frame) {
      int16_t input[kFrame], low[kBand];
      for (int i = 0; i < kFrame; ++i) {
        const int at = frame * kFrame + i;
        const bool loud = at >= start && at < start + 2 * kSubframe;
        input[i] = static_cast<int16_t>((loud ? kLoud : kQuiet) * noise(random));
      }
      ZelkSplitBands(&state, input, low);
    }
    char tail[16];
    SpeexBits bits;
    speex_bits_init_buffer(&bits, tail, sizeof(tail));
    const int32_t excitation_levels_Q15[4] = {32768, 32768, 32768, 32768};
    ZelkHighBandEncode(state, excitation_levels_Q15, &bits);
    ASSERT_EQ(32, bits.nbBits);

    int32_t quantised_Q15[8], looked_up_Q15[8];
    ZelkEnvelopeAnalysis(quantised_Q15, state.history + kBand - 8, kSubframe);
    ZelkEnvelopeQuantize(quantised_Q15);
    speex_bits_rewind(&bits);
    ZelkEnvelopeLookup(looked_up_Q15, speex_bits_unpack_unsigned(&bits, 12));
    EXPECT_TRUE(std::equal(quantised_Q15, quantised_Q15 + 8, looked_up_Q15));
    for (int k = 0; k < 4; ++k) {
      const double level = ZelkGainLookup(speex_bits_unpack_unsigned(&bits, 5)) / 32768.0;
      const double expected = (k == burst ? kLoud : kQuiet) / std::sqrt(2);  // half the spectrum
      EXPECT_GT(level, expected / 2) << "burst " << burst << ", subframe " << k;
      EXPECT_LT(level, expected * 2) << "burst " << burst << ", subframe " << k;
    }
  }
}

// At low bit rates the core's own rate drops below the band's, and its excitation has to last for
// the whole frame all the same. A lost frame sounds like the one before it.
TEST(ZelkHighBandTest, UpperBandIsEvenAtEveryRate) {
  constexpr int kFrames = 200;
  constexpr int kDelay = 31;  // of the filter bank, in band samples
  for (int bit_rate : {8000, 14000, 18000, 40000}) {
    ZelkEncoderInstance* encoder = nullptr;
    ZelkDecoderInstance* decoder = nullptr;
    ASSERT_EQ(0, Zelk_CreateEncoder(&encoder, 32000, bit_rate, 0));
    ASSERT_EQ(0, Zelk_CreateDecoder(&decoder, 32000));
    std::mt19937 random(1);
    ZelkQmfSplitState split = {};
    double heard[2][3] = {};  // received and lost frames, by subframe; the last one is cut
    int frames[2] = {};
    for (int frame = 0; frame < kFrames; ++frame) {
      int16_t input[kFrame], output[kFrame], low[kBand], high[kBand];
      for (int16_t& sample : input) sample = static_cast<int16_t>(random() % 6000 - 3000);
      uint8_t payload[1300];
      int16_t refresh, type;
      const int bytes = Zelk_Encode(encoder, input, kFrame, sizeof(payload), payload, &refresh);
      ASSERT_GT(bytes, 0);
      const bool lost = frame % 10 == 9;
      ASSERT_EQ(kFrame, Zelk_Decode(decoder, payload, lost ? 1 : bytes, output, &type));
      ZelkQmfSplit(&split, output, kFrame, low, high);
      const int last = kBand - kSubframe;
      heard[lost][0] += Rms(high + kDelay, kSubframe);
      heard[lost][1] += Rms(high + kDelay + 2 * kSubframe, kSubframe);
      heard[lost][2] += Rms(high + kDelay + last, kSubframe - kDelay);
      ++frames[lost];
    }
    const double level = heard[0][0] / frames[0];
    EXPECT_GT(level, 400) << bit_rate;
    for (int lost = 0; lost < 2; ++lost) {
      for (double sum : heard[lost]) {
        EXPECT_NEAR(level, sum / frames[lost], (lost ? 0.25 : 0.1) * level)
            << bit_rate << ", lost " << lost;
      }
    }
    Zelk_FreeEncoder(encoder);
    Zelk_FreeDecoder(decoder);
  }
}

}  // namespace
}  // namespace OrvanRTC
