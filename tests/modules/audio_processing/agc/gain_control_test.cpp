// The component as the module and the host use it.
#include <gtest/gtest.h>

#include <cmath>
#include <memory>

#include "common_audio/audio_frame.h"
#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/component_factories.h"
#include "tests/modules/audio_processing/frames.h"

namespace OrvanRTC {
namespace {

class GainControlTest : public ::testing::Test {
 protected:
  void TearDown() override { gain_control_->Destroy(); }

  void SetFormat(int32_t rate, int32_t channels) {
    context_.sample_rate_hz = rate;
    context_.split_sample_rate_hz = std::min(rate, 16000);
    context_.num_input_channels = context_.num_output_channels = channels;
  }

  // The way of one block through the component; the last result that is no success.
  int32_t Capture(AudioFrame* frame) {
    AudioBuffer audio(frame->num_channels_, frame->samples_per_channel_);
    audio.DeinterleaveFrom(frame);
    const bool is_split = frame->sample_rate_hz_ == 32000;
    if (is_split) audio.SplitIntoBands();
    const int32_t analyzed = gain_control_->AnalyzeCaptureAudio(&audio);
    const int32_t processed = gain_control_->ProcessCaptureAudio(&audio);
    if (is_split) audio.MergeBands();
    audio.InterleaveTo(frame, true);
    return analyzed != 0 ? analyzed : processed;
  }

  ProcessingContext context_;
  const std::unique_ptr<GainControlComponent> gain_control_ = CreateGainControl(&context_);
};

TEST_F(GainControlTest, ChecksItsSettings) {
  GainControl* gain_control = gain_control_.get();
  const struct {
    int32_t result, expected;
  } kCases[] = {
      {gain_control->set_mode(0), kApmBadParameterError},
      {gain_control->set_mode(4), kApmBadParameterError},
      {gain_control->set_target_level_dbfs(-1), kApmBadParameterError},
      {gain_control->set_target_level_dbfs(32), kApmBadParameterError},
      {gain_control->set_compression_gain_db(91), kApmBadParameterError},
      {gain_control->set_analog_level_limits(-1, 255), kApmBadParameterError},
      {gain_control->set_analog_level_limits(0, 65536), kApmBadParameterError},
      {gain_control->set_analog_level_limits(10, 9), kApmBadParameterError},
      {gain_control->set_stream_analog_level(256), kApmBadParameterError},
      {gain_control->set_compression_gain_db(90), kApmNoError},
      {gain_control->set_target_level_dbfs(31), kApmNoError},
  };
  for (size_t i = 0; i < std::size(kCases); ++i)
    EXPECT_EQ(kCases[i].result, kCases[i].expected) << i;
  for (int32_t mode : {1, 2, 3}) {
    EXPECT_EQ(gain_control->set_mode(mode), kApmNoError);
    EXPECT_EQ(gain_control->Enable(true), kApmNoError)
        << "the widest settings work in mode " << mode;
  }
}

TEST_F(GainControlTest, WorksInEveryFormatAndMode) {
  for (int32_t rate : {8000, 16000, 32000}) {
    for (int32_t channels : {1, 2}) {
      for (int32_t mode : {1, 2, 3}) {
        SCOPED_TRACE(rate + 10 * channels + mode);
        SetFormat(rate, channels);
        ASSERT_EQ(gain_control_->set_mode(mode), 0);
        ASSERT_EQ(gain_control_->Enable(true), 0);
        double power = 0;
        for (int32_t block = 0; block < 50; ++block) {
          AudioFrame frame = ToneFrame(rate, 500, 3000, block, channels);
          gain_control_->set_stream_analog_level(127);
          ASSERT_EQ(Capture(&frame), 0);
          power = Power(SamplesOf(frame));
        }
        EXPECT_NEAR(10 * std::log10(power / 4.5e6), 0, 3) << "no gain to begin with";
      }
    }
  }
}

TEST_F(GainControlTest, NeedsTheMicrophonesLevelInAnalogMode) {
  AudioFrame frame = MakeFrame(16000);
  EXPECT_EQ(Capture(&frame), kApmNoError) << "disabled";
  ASSERT_EQ(gain_control_->Enable(true), 0);
  EXPECT_EQ(Capture(&frame), kApmStreamParameterNotSetError);
  gain_control_->set_stream_analog_level(100);
  EXPECT_EQ(Capture(&frame), kApmNoError);
  EXPECT_EQ(gain_control_->stream_analog_level(), 100);
  EXPECT_EQ(Capture(&frame), kApmStreamParameterNotSetError) << "for every block anew";

  // A clipping microphone is turned down.
  for (int i = 0; i < 10; ++i) {
    frame = MakeFrame(16000, 1, 32767);
    gain_control_->set_stream_analog_level(gain_control_->stream_analog_level());
    ASSERT_EQ(Capture(&frame), kApmNoError);
  }
  EXPECT_LT(gain_control_->stream_analog_level(), 95);
}

// The virtual microphone does in the signal what a slider would.
TEST_F(GainControlTest, TurnsDownAClippingSignalInDigitalMode) {
  ASSERT_EQ(gain_control_->set_mode(GainControl::kAdaptiveDigital), 0);
  ASSERT_EQ(gain_control_->Enable(true), 0);
  double power = 0;
  for (int32_t block = 0; block < 300; ++block) {
    AudioFrame frame = ToneFrame(16000, 500, 32767, block);
    ASSERT_EQ(Capture(&frame), kApmNoError);
    power = Power(SamplesOf(frame));
  }
  EXPECT_LT(10 * std::log10(power / 32768 / 32768), -4.5) << "-3 came in";
}

TEST_F(GainControlTest, CompressesThePlayoutOnceTold) {
  AudioFrame frame = ToneFrame(16000, 500, 300, 0);
  AudioBuffer audio(1, 160);
  audio.DeinterleaveFrom(&frame);
  EXPECT_EQ(gain_control_->CompressRenderAudio(&audio), -1);
  EXPECT_EQ(gain_control_->set_render_compression_ratio(1), 0);
  EXPECT_EQ(gain_control_->CompressRenderAudio(&audio), -1);
  EXPECT_EQ(gain_control_->set_render_compression_ratio(8), 0);
  for (int32_t block = 0; block < 20; ++block) {
    frame = ToneFrame(16000, 500, 300, block);
    audio.DeinterleaveFrom(&frame);
    ASSERT_EQ(gain_control_->CompressRenderAudio(&audio), 0);
  }
  EXPECT_GT(Power(SamplesOf(frame)), 4 * 45000);
}

// The host reads back what the manager, not the component, has made of the level.
TEST_F(GainControlTest, TheWrapperKeepsTheLevel) {
  const std::unique_ptr<GainControlWithVolume> wrapper =
      CreateGainControlWrapper(gain_control_.get());
  EXPECT_EQ(wrapper->mode(), GainControl::kFixedDigital);
  EXPECT_EQ(wrapper->set_mode(GainControl::kAdaptiveAnalog), 0);
  EXPECT_EQ(wrapper->mode(), GainControl::kAdaptiveAnalog);
  wrapper->set_stream_analog_level(90);
  EXPECT_EQ(wrapper->GetMicVolume(), 90);
  EXPECT_EQ(gain_control_->stream_analog_level(), 90);
  wrapper->SetMicVolume(110);
  EXPECT_EQ(wrapper->stream_analog_level(), 110);
  EXPECT_EQ(gain_control_->stream_analog_level(), 90);
}

}  // namespace
}  // namespace OrvanRTC
