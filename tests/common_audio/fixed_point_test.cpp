// The fixed-point routines give known bits: jitter buffer, comfort noise and echo control are tuned
// on their rounding.
#include <gtest/gtest.h>

#include <vector>

#include "common_audio/resampler/block_converters.h"
#include "common_audio/signal_processing/signal_processing.h"
#include "common_audio/vad/vad.h"

namespace OrvanRTC {
namespace {

using Samples = std::vector<int16_t>;

// The seed is fixed, so equal lengths give equal noise. A first draw of 1 becomes -16383.
Samples Noise(int length) {
  uint32_t seed = 1;
  Samples noise(length);
  for (int16_t& sample : noise) sample = static_cast<int16_t>(SplRandUniform(&seed) - 16384);
  return noise;
}

// The order of the samples counts: {1, 2} gives 33 and {2, 1} gives 63. The arithmetic is unsigned
// so that overflow wraps in a defined way, and a negative sample is sign-extended first, so -1
// subtracts one.
uint32_t Digest(const Samples& samples) {
  uint32_t digest = 0;
  for (int16_t sample : samples) digest = digest * 31 + static_cast<uint32_t>(int32_t{sample});
  return digest;
}

// The other digests here rest on this generator, so when this test fails too, look here first.
TEST(FixedPoint, RandomNumbers) {
  const Samples noise = Noise(3200);
  EXPECT_EQ((Samples{-16383, -9127, 857, -4589}), Samples(noise.begin(), noise.begin() + 4));
  EXPECT_EQ(586240180u, Digest(noise));
}

TEST(FixedPoint, TwoBands) {
  const Samples noise = Noise(3200);
  Samples low(1600), high(1600), joined(3200);
  // Two states belong to the analysis and two to the synthesis. They start at zero and must last
  // through all ten blocks, since the filters carry their history from one block to the next.
  int32_t states[4][kSplQmfStateSize] = {};
  for (int block = 0; block < 10; ++block) {
    int16_t* low_block = &low[160 * block];
    int16_t* high_block = &high[160 * block];
    SplQmfAnalysis(&noise[320 * block], low_block, high_block, states[0], states[1]);
    SplQmfSynthesis(low_block, high_block, &joined[320 * block], states[2], states[3]);
  }
  EXPECT_EQ(1072554962u, Digest(low));
  EXPECT_EQ(3710452908u, Digest(high));
  EXPECT_EQ(2701389627u, Digest(joined));
}

TEST(FixedPoint, HalfAndDoubleRate) {
  const Samples noise = Noise(3200);
  Samples half(1600), twice(6400);
  int32_t down_state[kSplByTwoStateSize] = {};
  int32_t up_state[kSplByTwoStateSize] = {};
  SplDownsampleBy2(noise.data(), 3200, half.data(), down_state);
  SplUpsampleBy2(noise.data(), 3200, twice.data(), up_state);
  EXPECT_EQ(1165025770u, Digest(half));
  EXPECT_EQ(1346026620u, Digest(twice));
}

TEST(FixedPoint, RealFft) {
  SplInit();
  const Samples noise = Noise(256);
  // Order 8 means 256 real samples, which give 129 complex bins from zero to half the rate, or 258
  // values.
  Samples spectrum(258), back(256);
  SplRealFft* fft = SplRealFftCreate(8);
  ASSERT_NE(nullptr, fft);
  EXPECT_EQ(0, SplRealFftForward(fft, noise.data(), spectrum.data()));
  EXPECT_EQ(3300293690u, Digest(spectrum));
  EXPECT_EQ(1, SplRealFftInverse(fft, spectrum.data(), back.data()));
  EXPECT_EQ(1782846336u, Digest(back));
  SplRealFftFree(fft);

  // Orders outside the supported range give a null pointer instead of a transform.
  EXPECT_EQ(nullptr, SplRealFftCreate(11));
  EXPECT_EQ(nullptr, SplRealFftCreate(-1));
}

TEST(FixedPoint, BlockConverters) {
  // Lengths are samples per 10 ms block. The 22 kHz rate is exactly 22000 Hz here, hence 220
  // samples.
  const struct {
    const char* name;
    BlockConverter convert;
    int in;
    int out;
    uint32_t digest;
  } cases[] = {
      {"16 to 48", Convert16To48, 160, 480, 3584089043u},
      {"48 to 16", Convert48To16, 480, 160, 2350088307u},
      {"48 to 8", Convert48To8, 480, 80, 3670818001u},
      {"16 to 22", Convert16To22, 160, 220, 596814196u},
      {"22 to 16", Convert22To16, 220, 160, 313345837u},
      {"22 to 8", Convert22To8, 220, 80, 3033448117u},
      {"8 to 22", Convert8To22, 80, 220, 4143399760u},
  };
  for (const auto& c : cases) {
    const Samples noise = Noise(10 * c.in);
    Samples out(10 * c.out);
    // One size fits the state of whichever converter runs. It is cleared for each case but kept
    // between blocks, so the digest also covers the block borders.
    int32_t state[kMaxConverterState] = {};
    for (int block = 0; block < 10; ++block) {
      c.convert(&noise[block * c.in], &out[block * c.out], state);
    }
    EXPECT_EQ(c.digest, Digest(out)) << c.name;
  }
}

TEST(FixedPoint, VoiceDetector) {
  Samples noise = Noise(80 * 1000);
  // Brings the noise down to quiet levels: -16383 becomes -256.
  for (int16_t& sample : noise) sample = static_cast<int16_t>(sample >> 6);
  // Frames out of 1000 reported as speech, by mode. The two higher modes accept far less of the
  // noise.
  const int expected[] = {116, 116, 7, 7};
  for (int mode = 0; mode < 4; ++mode) {
    // A new detector for each mode, as what it has learned from earlier frames would change the
    // count.
    VadInst* vad = nullptr;
    ASSERT_EQ(0, RtcVad_Create(&vad));
    ASSERT_EQ(0, RtcVad_Init(vad));
    ASSERT_EQ(0, RtcVad_SetMode(vad, mode));
    int speech = 0;
    for (int frame = 0; frame < 1000; ++frame) {
      speech += RtcVad_Process(vad, 8000, &noise[80 * frame], 80);
    }
    EXPECT_EQ(expected[mode], speech) << "mode " << mode;
    RtcVad_Free(vad);
  }
}

}  // namespace
}  // namespace OrvanRTC
