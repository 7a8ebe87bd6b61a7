/*
 * Checks the arithmetic on audio frames: mixing, scaling, shifting, copying and changing the
 * channel count. Most cases start from a helper that fills a frame with one constant value, so a
 * single sample shows the result. The inputs sit at the edges of the 16-bit range and at sizes the
 * sample array cannot hold.
 */
#include "common_audio/audio_frame.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace OrvanRTC {
namespace {

AudioFrame Frame(int16_t value, int samples, int channels = 1) {
  AudioFrame frame;
  frame.samples_per_channel_ = samples;
  frame.num_channels_ = channels;
  frame.speech_type_ = AudioFrame::kNormalSpeech;
  frame.vad_activity_ = AudioFrame::kVoicePassive;
  frame.energy_ = 5;
  // The count is capped, so a test may ask for more samples than the array has without the fill
  // running past it.
  std::fill_n(frame.data_, std::min(samples * channels, kMaxDataSizeSamples), value);
  return frame;
}

TEST(AudioFrame, Mixes) {
  const struct {
    int16_t a, b, sum;
  } cases[] = {{30000, 10000, 32767}, {-30000, -10000, -32768}, {5, -7, -2}};
  for (const auto& c : cases) {
    AudioFrame frame = Frame(c.a, 160);
    frame += Frame(c.b, 160);
    EXPECT_EQ(c.sum, frame.data_[0]);
    EXPECT_EQ(c.sum, frame.data_[159]);
    EXPECT_EQ(AudioFrame::kEnergyNotComputed, frame.energy_);
  }

  AudioFrame empty;
  empty += Frame(9, 160);
  EXPECT_EQ(160, empty.samples_per_channel_);
  EXPECT_EQ(9, empty.data_[159]);

  // A frame of another length or channel count is not mixed in: the samples stay 7 and the stored
  // energy stays 5.
  for (const AudioFrame& other : {Frame(1, 320), Frame(1, 160, 2)}) {
    AudioFrame frame = Frame(7, 160);
    frame += other;
    EXPECT_EQ(7, frame.data_[0]);
    EXPECT_EQ(5u, frame.energy_);
  }
}

TEST(AudioFrame, MixesClassifications) {
  using F = AudioFrame;
  // Active wins from either side, and undetermined wins over passive. The differing speech types
  // leave the sum undefined.
  const struct {
    int32_t a, b, activity;
  } cases[] = {{F::kVoiceActive, F::kVoicePassive, F::kVoiceActive},
               {F::kVoicePassive, F::kVoiceActive, F::kVoiceActive},
               {F::kVoicePassive, F::kVoiceUndetermined, F::kVoiceUndetermined},
               {F::kVoicePassive, F::kVoicePassive, F::kVoicePassive}};
  for (const auto& c : cases) {
    AudioFrame a = Frame(0, 80), b = Frame(0, 80);
    a.vad_activity_ = c.a;
    b.vad_activity_ = c.b;
    b.speech_type_ = F::kComfortNoise;
    a += b;
    EXPECT_EQ(c.activity, a.vad_activity_);
    EXPECT_EQ(F::kUndefinedSpeech, a.speech_type_);
  }
}

TEST(AudioFrame, ScalesAndShifts) {
  AudioFrame frame = Frame(-3, 2);
  frame.data_[1] = 3;
  frame *= 0.5f;
  // Scaling truncates toward zero: -1.5 becomes -1 and 1.5 becomes 1.
  EXPECT_EQ(-1, frame.data_[0]);
  EXPECT_EQ(1, frame.data_[1]);
  frame >>= 1;
  // The shift rounds down, so -1 stays -1 where a division by two would give 0.
  EXPECT_EQ(-1, frame.data_[0]);
  frame *= 1e9f;  // defined, whatever comes out
  frame.num_channels_ = 3;
  frame.data_[0] = 8;
  // With three channels the shift leaves the samples alone.
  frame >>= 1;
  EXPECT_EQ(8, frame.data_[0]);
}

TEST(AudioFrame, CopyStaysWithinTheArray) {
  AudioFrame bad = Frame(4, 3000);
  bad.num_channels_ = 2;
  bad.mix_weight_ = 0.5f;
  AudioFrame copy;
  copy.CopyFrom(bad);
  EXPECT_EQ(1920, copy.samples_per_channel_);
  EXPECT_EQ(0.5f, copy.mix_weight_);
  bad.samples_per_channel_ = -1;
  copy.CopyFrom(bad);
  EXPECT_EQ(0, copy.samples_per_channel_);
}

TEST(AudioFrame, ChangesChannels) {
  AudioFrame frame = Frame(0, 960);
  for (int i = 0; i < 960; ++i) frame.data_[i] = static_cast<int16_t>(i);
  ASSERT_EQ(0, AudioFrameOps::MonoToStereo(&frame));
  // The expansion is done in place, so no source sample may be overwritten before it is read:
  // sample 959 ends up at 1918 and 1919.
  for (int i = 0; i < 1920; ++i) ASSERT_EQ(i / 2, frame.data_[i]);
  EXPECT_EQ(-1, AudioFrameOps::MonoToStereo(&frame));
  AudioFrame full = Frame(0, 1920);
  EXPECT_EQ(-1, AudioFrameOps::MonoToStereo(&full));

  // The mean of -1 and 0 rounds down to -1, and 32767 + 32767 needs a sum wider than 16 bits.
  // Source and destination are the same array.
  int16_t pairs[] = {-1, 0, 32767, 32767};
  EXPECT_EQ(2, AudioFrameOps::StereoToMonoSamples(pairs, 2, pairs));
  EXPECT_EQ(-1, pairs[0]);
  EXPECT_EQ(32767, pairs[1]);
}

}  // namespace
}  // namespace OrvanRTC
