// The containers of samples, and the signal functions that work on them.
#include <gtest/gtest.h>

#include <numeric>

#include "common_audio/signal_processing/signal_processing.h"
#include "modules/audio_coding/jitter_buffer/dsp_utils.h"
#include "modules/audio_coding/jitter_buffer/sync_buffer.h"
#include "tests/modules/audio_coding/jitter_buffer/test_signals.h"

namespace OrvanRTC {
namespace {

// Copies the channel out, so that a failing comparison prints the whole content and not just one
// sample.
std::vector<int16_t> Samples(const AudioVector& vector) {
  return {vector.data(), vector.data() + vector.Size()};
}

// The vector gets its full length first, because iota writes straight into the channel and does
// not grow it. Ramp(50, 5) holds 50, 51, 52, 53, 54, so a sample's value tells where it came from.
AudioMultiVector Ramp(int first, int length) {
  AudioMultiVector vector(1, length);
  std::iota(vector[0].data(), vector[0].data() + length, static_cast<int16_t>(first));
  return vector;
}

// Counts and positions past the end are cut to what is there: taking 7 samples from a vector of 3
// leaves it empty, and an insertion at position 9 becomes an append.
TEST(AudioVector, EditsWithinItsBounds) {
  using Edit = void (*)(AudioVector&);
  // Being static, this can be used in the lambdas without a capture. A lambda with a capture would
  // not convert to the function pointer Edit.
  static constexpr int16_t kNew[] = {8, 9};
  const struct {
    const char* name;
    Edit edit;
    std::vector<int16_t> expected;
  } cases[] = {
      {"front", [](AudioVector& v) { v.PushFront(kNew, 2); }, {8, 9, 1, 2, 3}},
      {"back", [](AudioVector& v) { v.PushBack(kNew, 2); }, {1, 2, 3, 8, 9}},
      {"pop front", [](AudioVector& v) { v.PopFront(2); }, {3}},
      {"pop all", [](AudioVector& v) { v.PopFront(7); }, {}},
      {"pop back", [](AudioVector& v) { v.PopBack(7); }, {}},
      {"insert beyond the end", [](AudioVector& v) { v.InsertAt(kNew, 2, 9); }, {1, 2, 3, 8, 9}},
      {"insert zeros", [](AudioVector& v) { v.InsertZerosAt(2, 1); }, {1, 0, 0, 2, 3}},
      {"overwrite and grow", [](AudioVector& v) { v.OverwriteAt(kNew, 2, 2); }, {1, 2, 8, 9}},
      {"overwrite inside", [](AudioVector& v) { v.OverwriteAt(kNew, 2, 0); }, {8, 9, 3}},
  };
  // Each case edits a fresh vector of 1, 2, 3, so the cases do not depend on their order.
  for (const auto& test : cases) {
    AudioVector vector;
    const int16_t start[] = {1, 2, 3};
    vector.PushBack(start, 3);
    test.edit(vector);
    EXPECT_EQ(Samples(vector), test.expected) << test.name;
  }
}

TEST(AudioVector, CrossFadesOverWhatBothHave) {
  AudioVector high(4);
  for (int i = 0; i < 4; ++i) high[i] = 1000;
  AudioVector low(3);
  high.CrossFade(low, 100);
  // The 100 samples asked for shrink to the 3 that low has. Over 3 samples the weight falls in
  // steps of 1/4, giving 750, 500 and 250, and the first sample lies before the fade and keeps its
  // 1000.
  EXPECT_EQ(Samples(high), (std::vector<int16_t>{1000, 750, 500, 250}));
  AudioVector tail(2);
  high.CrossFade(tail, 0);
  // With no overlap the two are simply joined: 4 + 2 samples.
  EXPECT_EQ(high.Size(), 6);
}

TEST(AudioMultiVector, KeepsChannelsApart) {
  AudioMultiVector vector(2);
  const int16_t stereo[] = {1, -1, 2, -2, 3, -3};
  // The 6 counts the values of both channels together, so each channel grows by 3.
  vector.AppendInterleaved(stereo, 6);
  EXPECT_EQ(Samples(vector[0]), (std::vector<int16_t>{1, 2, 3}));
  EXPECT_EQ(Samples(vector[1]), (std::vector<int16_t>{-1, -2, -3}));
  int16_t read[6] = {};
  // The length asked for is per channel, the result is the total: 2 samples from each of 2
  // channels make 4 values, here 2, -2, 3, -3.
  EXPECT_EQ(vector.ReadInterleavedTail(2, read), 4);
  EXPECT_EQ(read[0], 2);
  EXPECT_EQ(read[3], -3);
  // Position 3 is just behind the last sample, so nothing is read.
  EXPECT_EQ(vector.ReadInterleavedAt(3, 1, read), 0);
}

TEST(SyncBuffer, KeepsItsSizeAndFollowsItsIndices) {
  SyncBuffer buffer(1, 10);
  EXPECT_EQ(buffer.UnplayedLength(), 0);
  // The buffer never grows: 4 samples fall out at the front, and the next index moves back from 10
  // to 6 to stay on the same audio.
  buffer.PushBack(Ramp(1, 4));
  EXPECT_EQ(buffer.Size(), 10);
  EXPECT_EQ(buffer.UnplayedLength(), 4);
  int16_t played[10];
  // Reading moves the next index from 6 to 9, where the 4 is still waiting.
  EXPECT_EQ(buffer.ReadNextInterleaved(3, played), 3);
  EXPECT_EQ(played[2], 3);
  buffer.SetDtmfIndex(8);

  buffer.InsertZerosAt(1, 9);  // pushes the 4 out
  EXPECT_EQ(buffer.Size(), 10);
  EXPECT_EQ(buffer[0][9], 0);
  EXPECT_EQ(buffer.next_index(), 10);
  // Position 10 is the end of the buffer, where no zero fits, so the 3 stays at index 8.
  buffer.InsertZerosAt(3, 10);
  EXPECT_EQ(buffer[0][8], 3);

  buffer.ReplaceAt(Ramp(50, 5), 8);  // only two fit
  EXPECT_EQ(buffer.Size(), 10);
  EXPECT_EQ(buffer[0][9], 51);

  // Of the 25 new samples only the last 10 remain, 115 to 124. Both indices would fall below zero
  // by this shift and stop at 0.
  buffer.PushBack(Ramp(100, 25));
  EXPECT_EQ(buffer.Size(), 10);
  EXPECT_EQ(buffer[0][0], 115);
  EXPECT_EQ(buffer.next_index(), 0);
  EXPECT_EQ(buffer.dtmf_index(), 0);

  // The timestamp counts modulo 2^32, so 0xFFFFFFFF + 3 gives 2.
  buffer.AdvanceEndTimestamp(0xFFFFFFFF);
  buffer.AdvanceEndTimestamp(3);
  EXPECT_EQ(buffer.end_timestamp(), 2u);
  buffer.Flush();
  EXPECT_EQ(buffer.UnplayedLength(), 0);
  EXPECT_EQ(buffer[0][5], 0);
}

// A parabola sampled at 4 kHz has its peak between the samples.
TEST(DspUtils, FindsPeaksAtTheFullRate) {
  // The search runs on data at 4 kHz but answers in samples of the full rate, 2 * fs_mult for each
  // data sample. With fs_mult 2, an expected index of 21 puts the peak at 5.25, between two
  // samples.
  for (const int fs_mult : {1, 2, 4, 6}) {
    for (int expected = 10 * fs_mult; expected < 60 * fs_mult; ++expected) {
      int16_t data[51] = {};
      const double peak = expected / (2.0 * fs_mult);
      for (int i = 0; i < 50; ++i) {
        // The parabola reaches zero less than 2 samples from its peak, so just a few values around
        // it are left to interpolate from.
        data[i] = static_cast<int16_t>(std::max(0.0, 20000 - 5500 * (i - peak) * (i - peak)));
      }
      data[45] = 9000;  // a second, lower one
      int indices[2];
      int16_t values[2];
      DspUtils::FindPeaks(data, 51, 2, fs_mult, indices, values);
      EXPECT_NEAR(indices[0], expected, 1) << fs_mult;
      EXPECT_NEAR(values[0], 20000, 400);
      // Sample 45 at 4 kHz is index 90 * fs_mult at the full rate. It must come second, as the
      // peaks are ordered by height.
      EXPECT_NEAR(indices[1], 90 * fs_mult, fs_mult);
    }
  }
}

TEST(DspUtils, FindsThePeakAtEitherEndOfTheSearch) {
  const struct {
    std::vector<int16_t> data;  // the last value lies behind the search
    int index;
    // In the second case the 9 inside the search and the 9 behind it put the peak halfway between
    // them, at 2.5, which times 4 is index 10.
    int16_t value;
  } cases[] = {{{9, 5, 1, 0}, 0, 9}, {{1, 5, 9, 9}, 10, 9}, {{0, 0, 0, 0}, 0, 0}, {{7, 7}, 0, 7}};
  for (const auto& test : cases) {
    std::vector<int16_t> data = test.data;
    int index;
    int16_t value;
    DspUtils::FindPeaks(data.data(), static_cast<int>(data.size()) - 1, 1, 2, &index, &value);
    EXPECT_EQ(index, test.index) << testing::PrintToString(test.data);
    EXPECT_EQ(value, test.value);
  }
}

TEST(DspUtils, RampsStopAtTheirLimits) {
  const int16_t input[4] = {10000, 10000, 10000, 10000};
  int16_t output[4];
  EXPECT_EQ(DspUtils::ApplyGainRamp(input, 4, 16384, 1000, output), 16384);
  EXPECT_EQ(output[3], 10000);
  EXPECT_EQ(DspUtils::ApplyGainRamp(input, 4, 0, -1000, output), 0);
  EXPECT_EQ(output[3], 0);
  // An empty block hands back the gain it was given, so a ramp can go on over blocks of any
  // length.
  EXPECT_EQ(DspUtils::ApplyGainRamp(input, 0, 123, 1000, output), 123);
  int16_t muted[4] = {10000, 10000, 10000, 10000};
  // The gain goes 1, 0.5, 0 and then stays at 0 instead of turning negative, which would bring the
  // signal back inverted.
  DspUtils::MuteSignal(muted, 1 << 19, 4);  // half a unit a sample
  EXPECT_EQ(muted[0], 10000);
  EXPECT_EQ(muted[1], 5000);
  EXPECT_EQ(muted[3], 0);
}

TEST(DspUtils, ComparesLagsByDistortion) {
  const std::vector<int16_t> vowel = Vowel(8000, 50, 800);
  int32_t distortion;
  // The pointer needs at least 110 samples of history before it, the longest lag. A lag of 100
  // spans two whole periods, yet the single period of 50 has to win.
  EXPECT_EQ(DspUtils::LagOfMinDistortion(&vowel[600], 40, 110, 100, &distortion), 50);
  const int16_t silence[200] = {};
  // In silence all lags fit equally well, and the shortest is kept.
  EXPECT_EQ(DspUtils::LagOfMinDistortion(&silence[150], 40, 110, 20, &distortion), 40);
  EXPECT_EQ(distortion, 0);
  // A range whose lower end is above its upper end holds no lag, which -1 reports.
  EXPECT_EQ(DspUtils::LagOfMinDistortion(&silence[150], 41, 40, 20, &distortion), -1);
}

}  // namespace
}  // namespace OrvanRTC
