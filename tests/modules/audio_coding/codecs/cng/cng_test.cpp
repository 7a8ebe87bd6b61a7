/*
 * Tests comfort noise: an encoder sums up background noise in a few bytes, and a decoder makes
 * similar noise from them. The fixture creates both but leaves them uninitialised, so a test calls
 * the Init functions itself, and the one on misuse first tries them without. sid_ and length_
 * carry a description from Cng_Encode to Cng_UpdateSid. Noise is compared by level and by the
 * correlation of neighbouring samples, since the samples themselves can't match.
 */
#include "modules/audio_coding/codecs/cng/cng.h"

#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <random>
#include <vector>

namespace OrvanRTC {
namespace {

constexpr int kBlock = 160;

class CngTest : public testing::Test {
 protected:
  CngTest() {
    CngEncoder* encoder = nullptr;
    CngDecoder* decoder = nullptr;
    EXPECT_EQ(Cng_CreateEncoder(&encoder), 0);
    EXPECT_EQ(Cng_CreateDecoder(&decoder), 0);
    encoder_.reset(encoder);
    decoder_.reset(decoder);
  }

  // White noise through one pole: positive poles make it dull, negative ones sharp.
  std::vector<int16_t> Background(double pole, double rms, int length) {
    std::mt19937 random(3);
    // The filter raises the variance by 1 / (1 - pole * pole), and scaling the input by the root
    // of the inverse makes the output come out at rms. For a pole of 0.95 and an rms of 900 the
    // input has a deviation of about 281. Neighbouring samples then correlate by about the pole.
    std::normal_distribution<double> normal(0, rms * std::sqrt(1 - pole * pole));
    std::vector<int16_t> noise(length);
    double state = 0;
    for (int16_t& sample : noise) {
      state = pole * state + normal(random);
      sample = static_cast<int16_t>(std::lround(state));
    }
    return noise;
  }

  struct Free {
    void operator()(CngEncoder* instance) const { Cng_Free(instance); }
    void operator()(CngDecoder* instance) const { Cng_Free(instance); }
  };
  std::unique_ptr<CngEncoder, Free> encoder_;
  std::unique_ptr<CngDecoder, Free> decoder_;
  uint8_t sid_[kCngMaxSidBytes] = {};
  int length_ = -1;
};

struct Shape {
  double rms;
  double correlation;  // of neighbouring samples
};

Shape Measure(const std::vector<int16_t>& signal) {
  double energy = 0;
  double cross = 0;
  // Starts at 1 because a sample is multiplied by the one before. A silent signal would divide by
  // zero.
  for (size_t i = 1; i < signal.size(); ++i) {
    energy += static_cast<double>(signal[i]) * signal[i];
    cross += static_cast<double>(signal[i]) * signal[i - 1];
  }
  return {std::sqrt(energy / static_cast<double>(signal.size())), cross / energy};
}

TEST_F(CngTest, GeneratesNoiseOfTheLevelAndColourThatWasEncoded) {
  for (const int order : {5, 12}) {
    for (const double pole : {0.95, 0.5, -0.6, -0.9}) {
      for (const double rms : {60.0, 900.0}) {
        SCOPED_TRACE(testing::Message() << order << ' ' << pole << ' ' << rms);
        const std::vector<int16_t> background = Background(pole, rms, 100 * kBlock);
        ASSERT_EQ(Cng_InitEncoder(encoder_.get(), 16000, 100, order), 0);
        ASSERT_EQ(Cng_InitDecoder(decoder_.get()), 0);
        std::vector<int16_t> noise;
        for (int block = 0; block < 100; ++block) {
          Cng_Encode(encoder_.get(), &background[block * kBlock], kBlock, sid_, &length_, false);
          // With an interval of 100 ms most blocks yield no description and a length of 0, which
          // the decoder has to accept without an error.
          EXPECT_EQ(Cng_UpdateSid(decoder_.get(), sid_, length_), 0);
          int16_t output[kBlock];
          ASSERT_EQ(Cng_Generate(decoder_.get(), output, kBlock, false), 0);
          // The first half is left out, while the level and the spectrum settle.
          if (block >= 50) noise.insert(noise.end(), output, output + kBlock);
        }
        const Shape expected = Measure(background);
        const Shape actual = Measure(noise);
        EXPECT_GT(actual.rms, 0.5 * expected.rms);
        EXPECT_LT(actual.rms, 1.5 * expected.rms);
        EXPECT_NEAR(actual.correlation, expected.correlation, 0.15);
      }
    }
  }
}

TEST_F(CngTest, SendsOnTimeAndOnDemand) {
  ASSERT_EQ(Cng_InitEncoder(encoder_.get(), 16000, 100, 5), 0);
  const std::vector<int16_t> silence(kBlock);
  // Blocks of 10 ms at an interval of 100 ms make a description due after ten of them, so at 11,
  // 21 and 31. Its 6 bytes are the level and one for each of the 5 coefficients.
  for (int block = 1; block <= 31; ++block) {
    const bool due = block == 11 || block == 21 || block == 31;
    EXPECT_EQ(Cng_Encode(encoder_.get(), silence.data(), kBlock, sid_, &length_, false),
              due ? 6 : 0);
    EXPECT_EQ(length_, due ? 6 : 0) << block;
  }
  EXPECT_EQ(sid_[0], 94);
  // Block 32 is not due; the last argument forces a description.
  EXPECT_EQ(Cng_Encode(encoder_.get(), silence.data(), kBlock, sid_, &length_, true), 6);
}

// A hum or a hiss at the edge of the band drives a coefficient to the end of its byte.
TEST_F(CngTest, ExtremeSpectraKeepTheirSign) {
  for (const int order : {5, 12}) {
    // At 16 kHz these steps are about 25 Hz and 7970 Hz, close to both ends of the band.
    for (const double step : {0.01, 3.13}) {
      std::vector<int16_t> tone(kBlock);
      for (int i = 0; i < kBlock; ++i) tone[i] = static_cast<int16_t>(5000 * std::cos(step * i));
      Cng_InitEncoder(encoder_.get(), 16000, 100, order);
      Cng_Encode(encoder_.get(), tone.data(), kBlock, sid_, &length_, true);
      if (length_ == 0) continue;  // no stable model
      // Order 12 stores a signed byte, order 5 one with 127 added, so a byte of 20 means -107
      // there. A value that ran over the end of its byte would come back with the wrong sign.
      const int first = order == 12 ? static_cast<int8_t>(sid_[1]) : sid_[1] - 127;
      EXPECT_GT(step < 1 ? -first : first, 100) << order << ' ' << step;
    }
  }
}

TEST_F(CngTest, RefusesMisuseWithItsCode) {
  std::vector<int16_t> samples(641);
  EXPECT_EQ(Cng_Encode(encoder_.get(), samples.data(), kBlock, sid_, &length_, true), -1);
  EXPECT_EQ(Cng_EncoderError(encoder_.get()), kCngEncoderNotInitialized);
  for (const int order : {0, 13}) {
    EXPECT_EQ(Cng_InitEncoder(encoder_.get(), 16000, 100, order), -1);
    EXPECT_EQ(Cng_EncoderError(encoder_.get()), kCngDisallowedLpcOrder);
  }
  // A valid order makes the encoder usable again, so the next refusal is due to the 641 samples
  // alone.
  Cng_InitEncoder(encoder_.get(), 16000, 100, 5);
  EXPECT_EQ(Cng_Encode(encoder_.get(), samples.data(), 641, sid_, &length_, true), -1);
  EXPECT_EQ(Cng_EncoderError(encoder_.get()), kCngDisallowedFrameSize);

  EXPECT_EQ(Cng_UpdateSid(decoder_.get(), sid_, 1), -1);
  EXPECT_EQ(Cng_DecoderError(decoder_.get()), kCngDecoderNotInitialized);
  Cng_InitDecoder(decoder_.get());
  EXPECT_EQ(Cng_Generate(decoder_.get(), samples.data(), 641, false), -1);
  EXPECT_EQ(Cng_DecoderError(decoder_.get()), kCngDisallowedFrameSize);
  // Any bytes are a description; the level is limited in place.
  uint8_t garbage[20];
  std::fill_n(garbage, 20, 0xFF);
  EXPECT_EQ(Cng_UpdateSid(decoder_.get(), garbage, 20), 0);
  EXPECT_EQ(garbage[0], 93);
  EXPECT_EQ(Cng_Generate(decoder_.get(), samples.data(), 640, true), 0);
}

}  // namespace
}  // namespace OrvanRTC
