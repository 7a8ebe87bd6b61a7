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
  // Noise at half level, then clicks and swings that reach full scale in both bands.
  for (bool loud : {false, true}) {
    ZelkQmfSplitState split = {};
    ZelkQmfMergeState merge = {};
    std::mt19937 random(1);
    std::vector<int16_t> input(20 * kFrame), output(20 * kFrame);
    for (size_t i = 0; i < input.size(); ++i) {
      input[i] = loud ? (random() % 8 < 4 ? INT16_MAX : INT16_MIN)
                      : static_cast<int16_t>(random() % 20000 - 10000);
    }
    for (size_t at = 0; at < input.size(); at += kFrame) {
      int16_t low[kBand], high[kBand];
      ZelkQmfSplit(&split, &input[at], kFrame, low, high);
      ZelkQmfMerge(&merge, low, high, kFrame, &output[at]);
    }
    double error = 0, energy = 0;
    int flipped = 0;
    for (size_t i = 0; i + 63 < input.size(); ++i) {
      error += std::pow(output[i + 63] - input[i], 2);
      energy += std::pow(input[i], 2);
      flipped += std::abs(output[i + 63] - input[i]) > 50000;
    }
    EXPECT_LT(error, (loud ? 0.05 : 0.001) * energy);
    EXPECT_EQ(0, flipped);
  }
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

// Feeds noise of the given level by subframe into the upper band; the first frame comes before.
struct Encoded {
  explicit Encoded(const double (&levels)[12]) {
    std::mt19937 random(1);
    std::normal_distribution<double> noise;
    state.frame_length = kFrame;
    for (int i = 0; i < 2 * kBand + kSubframe; ++i) {
      state.history[i] = static_cast<int16_t>(levels[i / kSubframe] * noise(random));
    }
    char buffer[16];
    SpeexBits bits;
    speex_bits_init_buffer(&bits, buffer, sizeof(buffer));
    const int32_t excitation_levels_Q15[4] = {32768, 32768, 32768, 32768};
    ZelkHighBandEncode(state, excitation_levels_Q15, &bits);
    EXPECT_EQ(32, bits.nbBits);
    std::copy_n(buffer, 4, tail);
  }
  ZelkHighBandEncoder state = {};
  char tail[4];
};

TEST(ZelkHighBandTest, TailTellsEnvelopeAndWhereABurstIs) {
  for (int burst = 0; burst < 4; ++burst) {
    double levels[12];
    std::fill_n(levels, 12, 50.0);
    levels[4 + burst] = 800;  // the frame begins behind one frame of history
    Encoded encoded(levels);

    int32_t nlsf_Q15[8], looked_up_Q15[8];
    ZelkEnvelopeAnalysis(nlsf_Q15, encoded.state.history + kBand - 8, kSubframe);
    ZelkEnvelopeQuantize(nlsf_Q15);
    SpeexBits bits;
    speex_bits_set_bit_buffer(&bits, encoded.tail, 4);
    ZelkEnvelopeLookup(looked_up_Q15, speex_bits_unpack_unsigned(&bits, 12));
    EXPECT_TRUE(std::equal(nlsf_Q15, nlsf_Q15 + 8, looked_up_Q15));
    for (int k = 0; k < 4; ++k) {
      const double level = ZelkGainLookup(speex_bits_unpack_unsigned(&bits, 5)) / 32768.0;
      EXPECT_GT(level, levels[4 + k] / 2) << "burst " << burst << ", subframe " << k;
      EXPECT_LT(level, levels[4 + k] * 2) << "burst " << burst << ", subframe " << k;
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
