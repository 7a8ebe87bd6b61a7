#include "modules/audio_processing/audio_buffer.h"

#include <gtest/gtest.h>

#include "frames.h"

namespace OrvanRTC {
namespace {

TEST(AudioBuffer, WorksOnMonoInPlaceAndOnStereoApart) {
  AudioBuffer buffer(2, 160);
  AudioFrame mono = MakeFrame(16000, 1, 5);
  buffer.DeinterleaveFrom(&mono);
  EXPECT_EQ(buffer.data(0), mono.data_);
  EXPECT_EQ(buffer.low_band(0), mono.data_);
  EXPECT_EQ(buffer.high_band(0), nullptr);

  AudioFrame stereo = MakeFrame(16000, 2);
  for (int i = 0; i < 320; ++i) stereo.data_[i] = static_cast<int16_t>(i);
  buffer.DeinterleaveFrom(&stereo);
  EXPECT_EQ(buffer.data(0)[159], 318);
  EXPECT_EQ(buffer.data(1)[159], 319);
  buffer.data(1)[0] = -7;
  buffer.set_activity(AudioFrame::kVoiceActive);

  buffer.InterleaveTo(&stereo, false);
  EXPECT_EQ(stereo.data_[1], 1) << "unchanged samples are not written";
  EXPECT_EQ(stereo.vad_activity_, AudioFrame::kVoiceActive);
  buffer.InterleaveTo(&stereo, true);
  EXPECT_EQ(stereo.data_[0], 0);
  EXPECT_EQ(stereo.data_[1], -7);
  EXPECT_EQ(stereo.data_[319], 319);
}

TEST(AudioBuffer, MixesDownRoundingDown) {
  AudioBuffer buffer(2, 160);
  AudioFrame frame = MakeFrame(16000, 2);
  const int16_t samples[] = {1000, -1000, 3, 4, -1, 0, 32767, 32767};
  std::copy(std::begin(samples), std::end(samples), frame.data_);
  buffer.DeinterleaveFrom(&frame);
  buffer.MixLowPassToMono();
  EXPECT_EQ(buffer.mixed_low_band()[2], -1);
  EXPECT_EQ(buffer.num_channels(), 2);

  buffer.MixToMono();
  frame.num_channels_ = 1;
  buffer.InterleaveTo(&frame, true);
  EXPECT_EQ(frame.data_[0], 0);
  EXPECT_EQ(frame.data_[1], 3);
  EXPECT_EQ(frame.data_[3], 32767);
}

TEST(AudioBuffer, KeepsTheReferenceForOneBlock) {
  AudioBuffer buffer(1, 80);
  AudioFrame frame = MakeFrame(8000, 1, 9);
  buffer.DeinterleaveFrom(&frame);
  EXPECT_EQ(buffer.low_band_reference(0), nullptr);
  buffer.CopyLowPassToReference();
  buffer.low_band(0)[0] = 1;
  EXPECT_EQ(buffer.low_band_reference(0)[0], 9);
  buffer.DeinterleaveFrom(&frame);
  EXPECT_EQ(buffer.low_band_reference(0), nullptr);
}

// The bands of both channels hold what belongs there, and together they give the sound back.
TEST(AudioBuffer, SplitsAndMergesBands) {
  for (double hz : {1000.0, 12000.0}) {
    AudioBuffer buffer(2, 320);
    std::vector<int16_t> low, high, out;
    for (int32_t block = 0; block < 20; ++block) {
      AudioFrame frame = ToneFrame(32000, hz, 10000, block, 2);
      buffer.DeinterleaveFrom(&frame);
      buffer.SplitIntoBands();
      if (block >= 2) {
        low.insert(low.end(), buffer.low_band(1), buffer.low_band(1) + 160);
        high.insert(high.end(), buffer.high_band(1), buffer.high_band(1) + 160);
      }
      buffer.MergeBands();
      if (block >= 2) out.insert(out.end(), buffer.data(1), buffer.data(1) + 320);
    }
    EXPECT_GT(Power(hz < 8000 ? low : high), 1000 * Power(hz < 8000 ? high : low));
    EXPECT_NEAR(Power(out), 5e7, 5e5);
  }
}

}  // namespace
}  // namespace OrvanRTC
