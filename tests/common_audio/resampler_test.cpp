/*
 * Tests the two resamplers of the library with sine tones, fed in blocks of 10 ms as a stream. The
 * level of the tone in the output shows the gain, and whatever else is there shows aliasing,
 * block-border steps or crosstalk. A resampler object carries its history between blocks, so each
 * stream gets an object of its own. Further tables cover return values, refused set-ups and the
 * ends of the output buffer.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "common_audio/resampler/push_resampler.h"
#include "common_audio/resampler/push_sinc_resampler.h"
#include "common_audio/resampler/resampler.h"
#include "common_audio/signal_processing/signal_processing.h"
#include "tests/common_audio/tones.h"

namespace OrvanRTC {
namespace {

using Samples = std::vector<int16_t>;

// Mono, in blocks of 10 ms.
Samples ConvertBlocks(PushResampler* resampler, const Samples& in, int in_hz, int out_hz) {
  const int in_block = in_hz / 100;
  const int out_block = out_hz / 100;
  // Only whole blocks are converted; a remainder at the end of the input is dropped.
  const int blocks = static_cast<int>(in.size()) / in_block;
  Samples out(blocks * out_block);
  for (int block = 0; block < blocks; ++block) {
    EXPECT_EQ(out_block, Resample(&in[block * in_block], in_block, 1, in_hz,
                                  &out[block * out_block], out_block, 1, out_hz, resampler));
  }
  return out;
}

// A step at a block border or a kernel off by one shows as something beside the tone.
TEST(PushResampler, PassesATone) {
  for (int in_hz : {16000, 32000, 44100, 48000}) {
    for (int out_hz : {16000, 32000, 44100, 48000}) {
      PushResampler resampler;
      const Samples out = ConvertBlocks(&resampler, Tone(1000, in_hz, 16000, in_hz), in_hz, out_hz);
      const ToneLevels levels = Measure(out, 1000, out_hz, 16000);
      EXPECT_NEAR(0, levels.tone_db, 0.05) << in_hz << " to " << out_hz;
      EXPECT_LT(levels.rest_db, -80) << in_hz << " to " << out_hz;
    }
  }
}

TEST(PushResampler, FrequencyResponse) {
  const struct {
    double hz;
    double db;
    // Levels are after both conversions, down to 16 kHz and up again, so the 0.5 dB lost at 5000
    // Hz is the sum of two passes.
    double tolerance;
  } cases[] = {{300, 0, 0.05}, {1000, 0, 0.05}, {3000, 0, 0.05}, {5000, -0.5, 0.1}};
  for (const auto& c : cases) {
    PushResampler down, up;
    const Samples at_16 = ConvertBlocks(&down, Tone(c.hz, 48000, 8000, 48000), 48000, 16000);
    const Samples back = ConvertBlocks(&up, at_16, 16000, 48000);
    EXPECT_NEAR(c.db, Measure(back, c.hz, 48000, 8000).tone_db, c.tolerance) << c.hz << " Hz";
  }
  PushResampler down;
  // 12000 Hz lies above half of the 16 kHz rate and would fold to 16000 - 12000 = 4000 Hz. The
  // alias and everything beside it must both be faint.
  const Samples at_16 = ConvertBlocks(&down, Tone(12000, 48000, 8000, 48000), 48000, 16000);
  EXPECT_LT(Measure(at_16, 4000, 16000, 8000).tone_db, -75);
  EXPECT_LT(Measure(at_16, 4000, 16000, 8000).rest_db, -75);
}

TEST(PushResampler, Delay) {
  // 16 source samples, and what two rates that do not divide the block cut off.
  const struct {
    int in_hz, out_hz;
    double source_samples;
  } cases[] = {{16000, 48000, 16}, {48000, 16000, 18}};
  for (const auto& c : cases) {
    // Short enough a tone that its phase tells the delay.
    const double hz = 200;
    PushResampler resampler;
    const Samples out =
        ConvertBlocks(&resampler, Tone(hz, c.in_hz, 16000, c.in_hz), c.in_hz, c.out_hz);
    double sine = 0, cosine = 0;
    // The second half of the output is past the start-up and holds 100 whole periods, so the
    // products of sine and cosine cancel out.
    for (size_t i = out.size() / 2; i < out.size(); ++i) {
      const double angle = 2 * std::numbers::pi * hz * static_cast<double>(i) / c.out_hz;
      sine += out[i] * std::sin(angle);
      cosine += out[i] * std::cos(angle);
    }
    // A tone delayed by d is sin(wt)cos(wd) - cos(wt)sin(wd), so the two sums are proportional to
    // cos(wd) and -sin(wd), and the arc tangent gives wd.
    const double delay_s = std::atan2(-cosine, sine) / (2 * std::numbers::pi * hz);
    EXPECT_NEAR(c.source_samples, delay_s * c.in_hz, 0.05) << c.in_hz << " to " << c.out_hz;
  }
}

TEST(PushResampler, ResultsAndErrors) {
  const struct {
    const char* what;
    // The sample count is per channel, while the capacity counts samples of all channels: 10 ms of
    // stereo at 48 kHz need 960.
    int samples, in_channels, in_hz, capacity, out_channels, out_hz;
    // From mono to stereo the result counts both channels, 960, but from stereo to stereo it
    // counts one, 160. Errors are negative and tell the kinds apart.
    int result;
  } cases[] = {
      {"same rate", 160, 1, 16000, 160, 1, 16000, 160},
      {"mono to stereo", 160, 1, 16000, 960, 2, 48000, 960},
      {"stereo to mono", 480, 2, 48000, 160, 1, 16000, 160},
      {"stereo", 480, 2, 48000, 320, 2, 16000, 160},
      {"no source rate", 160, 1, 0, 480, 1, 48000, -2},
      {"no destination rate", 160, 1, 16000, 480, 1, 0, -3},
      {"three channels", 160, 3, 16000, 1440, 3, 48000, -4},
      {"a source rate below the kernel's", 48, 1, 4800, 160, 1, 16000, -4},
      {"one sample short", 159, 1, 16000, 480, 1, 48000, -5},
      {"a block above 960 samples", 1920, 1, 192000, 480, 1, 48000, -5},
      {"too little room", 160, 1, 16000, 479, 1, 48000, -5},
      {"too little room for stereo", 160, 1, 16000, 480, 2, 48000, -5},
  };
  for (const auto& c : cases) {
    PushResampler resampler;
    const Samples in(c.samples * c.in_channels, 1000);
    // One sample more than the resampler is told of, and a filling that shows whether anything was
    // written.
    Samples out(c.capacity + 1, -7);
    EXPECT_EQ(c.result, Resample(in.data(), c.samples, c.in_channels, c.in_hz, out.data(),
                                 c.capacity, c.out_channels, c.out_hz, &resampler))
        << c.what;
    // On success the expected value is out[0] itself, so this only bites for errors.
    EXPECT_EQ(c.result < 0 ? -7 : out[0], out[0]) << c.what << ": written in spite of the error";
    EXPECT_EQ(-7, out[c.capacity]) << c.what << ": written behind the end";
  }
}

TEST(PushResampler, KeepsChannelsApart) {
  PushResampler resampler;
  // The two channels carry different tones, so a leak from one into the other raises the rest
  // beside the expected tone.
  const Samples left = Tone(500, 48000, 8000, 48000);
  const Samples right = Tone(2000, 48000, 8000, 48000);
  Samples heard_left, heard_right;
  for (int block = 0; block < 100; ++block) {
    int16_t in[960], out[320];
    for (int i = 0; i < 480; ++i) {
      in[2 * i] = left[480 * block + i];
      in[2 * i + 1] = right[480 * block + i];
    }
    ASSERT_EQ(160, Resample(in, 480, 2, 48000, out, 320, 2, 16000, &resampler));
    for (int i = 0; i < 160; ++i) {
      heard_left.push_back(out[2 * i]);
      heard_right.push_back(out[2 * i + 1]);
    }
  }
  EXPECT_LT(Measure(heard_left, 500, 16000, 8000).rest_db, -75);
  EXPECT_LT(Measure(heard_right, 2000, 16000, 8000).rest_db, -75);
}

TEST(Resampler, PassesTonesAtEveryRatio) {
  const int rates[][2] = {
      {16000, 16000}, {8000, 16000},  {16000, 48000}, {8000, 32000},  {8000, 48000},
      {8000, 96000},  {32000, 48000}, {8000, 44000},  {8000, 22000},  {16000, 22000},
      {22000, 32000}, {22000, 64000}, {16000, 8000},  {48000, 16000}, {32000, 8000},
      {48000, 8000},  {96000, 8000},  {48000, 32000}, {44000, 8000},  {22000, 8000},
      {22000, 16000},
  };
  for (const auto& [in_hz, out_hz] : rates) {
    // The highest tone stays below 4000 Hz, half of the lowest rate in the table, so no pair may
    // filter it out.
    for (double hz : {500, 1000, 3000}) {
      Resampler resampler;
      ASSERT_EQ(0, resampler.Reset(in_hz, out_hz, kResamplerSynchronous));
      const Samples in = Tone(hz, in_hz, 16000, in_hz);
      Samples out(out_hz);
      // One second passes through one object, and each push must deliver exactly 10 ms, with no
      // block short or long.
      for (int block = 0; block < 100; ++block) {
        int length = 0;
        ASSERT_EQ(0, resampler.Push(&in[in_hz / 100 * block], in_hz / 100,
                                    &out[out_hz / 100 * block], out_hz / 100, &length))
            << in_hz << " to " << out_hz;
        ASSERT_EQ(out_hz / 100, length);
      }
      const ToneLevels levels = Measure(out, hz, out_hz, 16000);
      EXPECT_NEAR(0, levels.tone_db, 0.1) << in_hz << " to " << out_hz << " at " << hz;
      EXPECT_LT(levels.rest_db, -70) << in_hz << " to " << out_hz << " at " << hz;
    }
  }
}

TEST(Resampler, SetUpsAndErrors) {
  Samples in(960), out(1920);
  int length = 0;
  Resampler resampler;
  // Without a set-up there is nothing to push through.
  EXPECT_EQ(-1, resampler.Push(in.data(), 160, out.data(), 1920, &length));

  EXPECT_EQ(-1, resampler.Reset(44100, 16000, kResamplerSynchronous));
  // After a refused set-up pushing fails as well.
  EXPECT_EQ(-1, resampler.Push(in.data(), 441, out.data(), 1920, &length));
  EXPECT_EQ(-1, resampler.Reset(32000, 22000, kResamplerSynchronous));
  EXPECT_EQ(-1, resampler.Reset(0, 0, kResamplerSynchronous));

  // 16001 Hz is 16 kHz too, but a set-up that failed is not kept.
  EXPECT_EQ(-1, resampler.Reset(16000, 16001, kResamplerSynchronous));
  EXPECT_EQ(0, resampler.ResetIfNeeded(16000, 16000, kResamplerSynchronous));

  ASSERT_EQ(0, resampler.Reset(48000, 16000, kResamplerSynchronous));
  // 470 samples are no length this ratio accepts. Output room is checked exactly: 480 samples need
  // 160, and 159 is refused.
  EXPECT_EQ(-1, resampler.Push(in.data(), 470, out.data(), 1920, &length));
  EXPECT_EQ(-1, resampler.Push(in.data(), 480, out.data(), 159, &length));
  EXPECT_EQ(0, resampler.Push(in.data(), 480, out.data(), 160, &length));
  EXPECT_EQ(160, length);

  // The asynchronous type can be set up, but pushing into it is an error.
  ASSERT_EQ(0, resampler.Reset(32000, 16000, kResamplerAsynchronous));
  EXPECT_EQ(-1, resampler.Push(in.data(), 320, out.data(), 1920, &length));
}

TEST(Resampler, StereoIsTwoMonoStreams) {
  // 960 samples per channel are 30 ms at 32 kHz.
  const Samples left = Tone(500, 32000, 8000, 960), right = Tone(900, 32000, 5000, 960);
  for (int out_hz : {16000, 48000}) {
    Resampler stereo(32000, out_hz, kResamplerSynchronousStereo);
    Resampler mono[2] = {{32000, out_hz, kResamplerSynchronous},
                         {32000, out_hz, kResamplerSynchronous}};
    Samples both(1920), joined(2880), single[2] = {Samples(1440), Samples(1440)};
    for (int i = 0; i < 960; ++i) {
      both[2 * i] = left[i];
      both[2 * i + 1] = right[i];
    }
    int length = 0;
    ASSERT_EQ(0, stereo.Push(both.data(), 1920, joined.data(), 2880, &length));
    // Stereo lengths count both channels: at 48 kHz, 30 ms are 1440 samples per channel and 2880
    // together.
    EXPECT_EQ(out_hz * 6 / 100, length);
    int mono_length = 0;
    ASSERT_EQ(0, mono[0].Push(left.data(), 960, single[0].data(), 1440, &mono_length));
    ASSERT_EQ(0, mono[1].Push(right.data(), 960, single[1].data(), 1440, &mono_length));
    // Interleaved output: an even index is the left channel, an odd one the right. The match has
    // to be exact, not just close.
    for (int i = 0; i < length; ++i) ASSERT_EQ(single[i % 2][i / 2], joined[i]) << i;
  }
}

}  // namespace
}  // namespace OrvanRTC
