// Rate, size and content of pictures on their way to the encoder.
#include <gtest/gtest.h>

#include <memory>

#include "modules/video_processing/video_processing.h"
#include "pictures.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

// Sends pictures through the preprocessing module under a clock the tests move by hand, and checks
// which are dropped, how they are scaled and what is measured on them. The time is a global so
// that the function given to TickTime can read it without capturing anything. Each test gets a new
// module, sets it up and calls PreprocessFrame once per picture, advancing the clock where rate
// matters.
int64_t now_ms;

class PreprocessingTest : public testing::Test {
 protected:
  void SetUp() override {
    now_ms = 1000000;
    TickTime::SetSource([] { return now_ms; });
  }
  // The source outlives the fixture, so it is taken away again for the tests that follow.
  void TearDown() override { TickTime::SetSource(nullptr); }

  std::unique_ptr<VideoProcessingModule, void (*)(VideoProcessingModule*)> module_{
      VideoProcessingModule::Create(1), VideoProcessingModule::Destroy};
};

TEST_F(PreprocessingTest, PicturesComeInTheWantedSizeAndRate) {
  I420VideoFrame frame;
  Draw(&frame, 1280, 720, [](int x, int y) { return (x + y) / 8; });
  ASSERT_EQ(module_->SetMaxFrameRate(30), 0);
  for (const int rate : {25, 20, 15, 10, 30}) {
    SCOPED_TRACE(rate);
    ASSERT_EQ(module_->SetTargetResolution(640, 360, static_cast<uint32_t>(rate)), 0);
    for (int second = 0; second < 5; ++second) {
      int passed = 0;
      for (int i = 0; i < 30; ++i) {
        // Steps of 34, 33 and 33 ms make thirty pictures last exactly 1000 ms.
        now_ms += 33 + (i % 3 == 0);
        frame.SetTimestamp(static_cast<uint32_t>(now_ms * 90));
        frame.SetRenderTimeMs(now_ms);
        I420VideoFrame* processed = nullptr;
        const int32_t result = module_->PreprocessFrame(frame, &processed);
        // A dropped picture is a normal result here, not an error, and has no output to look at.
        if (result == kVideoProcessingFrameDropped) continue;
        ASSERT_EQ(result, 0);
        ++passed;
        ASSERT_NE(processed, nullptr);
        EXPECT_EQ(processed->Width(), 640);
        EXPECT_EQ(processed->Height(), 360);
        EXPECT_EQ(processed->Timestamp(), frame.Timestamp());
        EXPECT_EQ(processed->RenderTimeMs(), now_ms);
        // Row 100 and column 639 come from around row 200 and column 1279 of the source, where
        // (1279 + 200) / 8 is 184. At the right edge, padding drawn into the scaling would show as
        // a brighter sample.
        EXPECT_NEAR(processed->Buffer(kYPlane)[processed->Stride(kYPlane) * 100 + 639], 184, 1);
      }
      // The first second after a change of rate is left for the module to adapt.
      if (second > 0) {
        EXPECT_NEAR(passed, rate, 1) << "second " << second;
      }
    }
  }
}

TEST_F(PreprocessingTest, RefusedSettingsChangeNothing) {
  ASSERT_EQ(module_->SetTargetResolution(640, 360, 15), 0);
  EXPECT_EQ(module_->SetTargetResolution(0, 360, 15), -3);
  EXPECT_EQ(module_->SetTargetResolution(320, 0, 15), -3);
  EXPECT_EQ(module_->SetTargetResolution(320, 180, 0), -3);
  EXPECT_EQ(module_->SetMaxFrameRate(0), -3);
  EXPECT_EQ(module_->DecimatedWidth(), 640u);
  EXPECT_EQ(module_->DecimatedHeight(), 360u);
  I420VideoFrame empty;
  // Starts out non-null to show that a failed call clears it.
  I420VideoFrame* processed = &empty;
  EXPECT_EQ(module_->PreprocessFrame(empty, &processed), -3);
  EXPECT_EQ(processed, nullptr);

  // Before a size is set, and without scaling, pictures pass as they are.
  module_->Reset();
  module_->SetResampleMode(0);
  EXPECT_EQ(module_->SetTargetResolution(320, 180, 15), 0);
  I420VideoFrame frame;
  Draw(&frame, 64, 48, [](int, int) { return 50; });
  EXPECT_EQ(module_->PreprocessFrame(frame, &processed), 0);
  // Success with a null output tells the caller to go on with its own picture.
  EXPECT_EQ(processed, nullptr);
}

TEST_F(PreprocessingTest, ContentIsMeasuredOnEverySecondFrame) {
  // Dropped pictures would upset the count of every second one.
  module_->EnableTemporalDecimation(false);
  module_->EnableContentAnalysis(true);
  const auto analyse = [&](const I420VideoFrame& frame) {
    I420VideoFrame* processed = nullptr;
    now_ms += 33;
    module_->PreprocessFrame(frame, &processed);
    return module_->ContentMetrics();
  };
  I420VideoFrame small, black, columns, moved;
  Draw(&small, 32, 32, [](int, int) { return 50; });
  Draw(&black, 100, 80, [](int, int) { return 0; });
  Draw(&columns, 100, 80, [](int x, int) { return x % 2 ? 200 : 100; });
  Draw(&moved, 100, 80, [](int x, int) { return x % 2 ? 100 : 200; });

  // Too small to be measured.
  EXPECT_EQ(analyse(small), nullptr);
  EXPECT_EQ(analyse(black), nullptr);  // skipped
  const VideoContentMetrics* metrics = analyse(black);
  ASSERT_NE(metrics, nullptr);
  EXPECT_EQ(metrics->spatial_prediction_error, 0);
  EXPECT_EQ(metrics->motion_magnitude, 0);
  analyse(black);
  metrics = analyse(columns);
  // Beside each sample of 100 lie two of 200 and the reverse, so the prediction from left and
  // right is wrong by 100, divided by the mean of 150. Above and below are equal, which gives 0.
  // All four neighbours together average 150, which is wrong by 50.
  EXPECT_FLOAT_EQ(metrics->spatial_prediction_error_horizontal, 100.0f / 150);
  EXPECT_FLOAT_EQ(metrics->spatial_prediction_error, 50.0f / 150);
  EXPECT_EQ(metrics->spatial_prediction_error_vertical, 0);
  analyse(columns);
  // Every sample changes by 100, and values of 100 and 200 deviate from their mean by 50.
  EXPECT_FLOAT_EQ(analyse(moved)->motion_magnitude, 2);  // 100 of a deviation of 50
}

}  // namespace
}  // namespace OrvanRTC
