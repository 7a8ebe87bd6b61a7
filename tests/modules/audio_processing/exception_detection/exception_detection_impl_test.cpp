#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>
#include <random>

#include "../frames.h"
#include "common/numbers.h"
#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/component_factories.h"

namespace OrvanRTC {
namespace {

class ExceptionDetectionImplTest : public testing::Test {
 protected:
  ~ExceptionDetectionImplTest() override { detection_->Destroy(); }

  int32_t Capture(AudioFrame* frame, float voice_probability = 0) {
    AudioBuffer audio(1, frame->samples_per_channel_);
    audio.DeinterleaveFrom(frame);
    if (frame->sample_rate_hz_ == 32000) audio.SplitIntoBands();
    const int32_t result = detection_->ProcessCaptureAudio(&audio, voice_probability);
    if (frame->sample_rate_hz_ == 32000) audio.MergeBands();
    return result;
  }
  int32_t Render(AudioFrame* frame) {
    AudioBuffer audio(1, frame->samples_per_channel_);
    audio.DeinterleaveFrom(frame);
    return detection_->ProcessRenderAudio(&audio);
  }

  ProcessingContext context_;
  std::unique_ptr<ExceptionDetectionComponent> detection_ = CreateExceptionDetection(&context_);
};

// A loudspeaker in front of its microphone, in a room that favours one pitch.
class Loop {
 public:
  AudioFrame Next() {
    AudioFrame frame = MakeFrame(16000);
    for (int i = 0; i < 160; ++i) {
      // A resonance at 2500 Hz, where the loop amplifies.
      const double in = played_[i] * 0.05 + noise_(random_);
      const double out = in + 2 * kRadius * std::cos(2 * std::numbers::pi * 2500 / 16000) * y1_ -
                         kRadius * kRadius * y2_;
      y2_ = y1_;
      y1_ = out;
      frame.data_[i] = SaturateToInt16(std::lround(out));
    }
    return frame;
  }
  void Play(const AudioFrame& frame) { std::copy_n(frame.data_, 160, played_); }

 private:
  static constexpr double kRadius = 0.98;
  int16_t played_[160] = {};
  double y1_ = 0, y2_ = 0;
  std::mt19937 random_{1};
  std::normal_distribution<double> noise_{0, 20};
};

TEST_F(ExceptionDetectionImplTest, BreaksAFeedbackLoop) {
  context_.was_stream_delay_set = true;
  ASSERT_EQ(detection_->Enable(true), 0);
  for (bool control : {false, true}) {
    EXPECT_EQ(detection_->enable_howling_control(control), 0);
    Loop loop;
    int peak = 0;
    for (int block = 0; block < 1000; ++block) {
      AudioFrame frame = loop.Next();
      ASSERT_EQ(Capture(&frame), 0);
      loop.Play(frame);
      if (block < 100) continue;
      for (int i = 0; i < 160; ++i) peak = std::max(peak, std::abs(int{frame.data_[i]}));
    }
    if (control) {
      EXPECT_LT(peak, 8000);
      EXPECT_EQ(detection_->howling_state(), 1024);
    } else {
      EXPECT_GT(peak, 32000);
      EXPECT_EQ(detection_->howling_state(), 0);
    }
  }
}

TEST_F(ExceptionDetectionImplTest, CountsSpeechThatWasLowered) {
  context_.sample_rate_hz = 32000;
  context_.was_stream_delay_set = true;
  context_.stream_delay_ms = 600;  // a warning, which is passed over
  ASSERT_EQ(detection_->Enable(true), 0);
  EXPECT_EQ(detection_->enable_howling_control(true), 0);
  std::vector<int16_t> last;
  for (int block = 0; block < 50; ++block) {
    AudioFrame frame = ToneFrame(32000, 5000, 8000, block);
    ASSERT_EQ(Capture(&frame), 0);
    last = SamplesOf(frame);
  }
  EXPECT_TRUE(detection_->tone_detected());
  EXPECT_LT(Power(last), 10000);  // by 35 dB
  EXPECT_EQ(detection_->howling_state(), 1024);
  for (int block = 50; block < 60; ++block) {
    AudioFrame frame = ToneFrame(32000, 5000, 8000, block);
    ASSERT_EQ(Capture(&frame, 0.92f), 0);
  }
  EXPECT_EQ(detection_->howling_state(), 1024 + 20);  // of 5 ms each
  EXPECT_EQ(detection_->howling_state(), 1024);
  float hz = 0;
  EXPECT_TRUE(detection_->howling_event(&hz));
  EXPECT_EQ(hz, 5000);

  // What is found is forgotten with a new format, the switch is not.
  EXPECT_EQ(detection_->Initialize(), 0);
  EXPECT_EQ(detection_->howling_state(), 0);
  for (int block = 0; block < 50; ++block) {
    AudioFrame frame = ToneFrame(32000, 5000, 8000, block);
    ASSERT_EQ(Capture(&frame), 0);
  }
  EXPECT_EQ(detection_->howling_state(), 1024);
}

TEST_F(ExceptionDetectionImplTest, MeasuresHowOftenBothEndsAreLoud) {
  context_.was_stream_delay_set = true;
  context_.stream_delay_ms = 40;
  ASSERT_EQ(detection_->Enable(true), 0);
  EXPECT_EQ(detection_->set_detection_mode(0, 3), 0);
  EXPECT_EQ(detection_->loudness_overlap_percent(), 1);
  // The far end speaks half of the time, the near end always. A level takes a quarter of a second
  // to fall.
  for (int block = 0; block < 1001; ++block) {
    AudioFrame far = ToneFrame(16000, 1000, block / 50 % 2 == 0 ? 5000 : 0, block);
    AudioFrame near = ToneFrame(16000, 1000, 5000, block);
    ASSERT_EQ(Render(&far), 0);
    ASSERT_EQ(Capture(&near), 0);
  }
  EXPECT_NEAR(detection_->loudness_overlap_percent(), 75, 3);
  for (int block = 0; block < 1001; ++block) {
    AudioFrame silence = MakeFrame(16000);
    ASSERT_EQ(Capture(&silence), 0);
  }
  EXPECT_EQ(detection_->loudness_overlap_percent(), 1);
}

TEST_F(ExceptionDetectionImplTest, AnswersWithoutFigures) {
  int32_t median, deviation;
  float third, hz;
  AudioFrame frame = MakeFrame(16000);
  EXPECT_EQ(Capture(&frame), 0);  // disabled
  EXPECT_EQ(detection_->enable_howling_control(true), 0);
  EXPECT_FALSE(detection_->howling_event(&hz));
  EXPECT_EQ(detection_->core_handle(), nullptr);
  EXPECT_EQ(detection_->GetDelayMetrics(&median, nullptr, &third), kApmNullPointerError);
  EXPECT_EQ(detection_->GetDelayMetrics(&median, &deviation, &third), kApmNotEnabledError);
  ASSERT_EQ(detection_->Enable(true), 0);
  EXPECT_EQ(detection_->GetDelayMetrics(&median, &deviation, &third), kApmNotEnabledError);
  EXPECT_EQ(detection_->set_delay_logging_status(true), 0);
  EXPECT_TRUE(detection_->metrics_status());
  EXPECT_EQ(detection_->GetDelayMetrics(&median, &deviation, &third), kApmUnsupportedFunctionError);
  EXPECT_EQ(Capture(&frame), kApmStreamParameterNotSetError);
  EXPECT_EQ(detection_->set_device_sample_rate_hz(96001), kApmBadParameterError);
  EXPECT_EQ(detection_->device_sample_rate_hz(), 48000);
}

}  // namespace
}  // namespace OrvanRTC
