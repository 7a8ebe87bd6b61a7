// Brightness, flicker, noise and colour of pictures.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <random>

#include "modules/video_processing/video_processing.h"
#include "pictures.h"

namespace OrvanRTC {
namespace {

// Draws synthetic pictures, runs them through the brightness, deflickering, denoising and colour
// functions, and compares samples or statistics before and after. Statistics are gathered from a
// picture first and handed on with it. The module remembers earlier pictures, so the tests feed
// sequences and call Reset where a case must start fresh. Rows carry padding with a known value,
// which shows whether a function wrote or read beyond the visible width.
class PictureQualityTest : public testing::Test {
 protected:
  // Statistics first, as every caller does.
  int32_t Brightness(const I420VideoFrame& frame) {
    FrameStats stats;
    EXPECT_EQ(VideoProcessingModule::GetFrameStats(&stats, frame), 0);
    return module_->DetectBrightness(frame, stats);
  }

  std::unique_ptr<VideoProcessingModule, void (*)(VideoProcessingModule*)> module_{
      VideoProcessingModule::Create(1), VideoProcessingModule::Destroy};
};

TEST_F(PictureQualityTest, StatisticsSampleLargePictures) {
  // Width and height are each sampled in steps of 1 << shift: 352x288 with a shift of 2 gives 88 *
  // 72 = 6336 samples. An exact mean of 77 also proves that no padding, which is 0xEE, was
  // counted.
  const struct {
    int width, height, shift;
    uint32_t pixels;
  } cases[] = {{100, 80, 0, 8000}, {176, 144, 1, 6336}, {352, 288, 2, 6336}, {640, 480, 3, 4800}};
  for (const auto& c : cases) {
    I420VideoFrame frame;
    Draw(&frame, c.width, c.height, [](int x, int) { return x < 0 ? 0 : 77; });
    FrameStats stats;
    ASSERT_EQ(VideoProcessingModule::GetFrameStats(&stats, frame), 0);
    EXPECT_EQ(stats.subsampling_width, c.shift);
    EXPECT_EQ(stats.num_pixels, c.pixels);
    EXPECT_EQ(stats.mean, 77u);
    EXPECT_EQ(stats.hist[77], c.pixels);
  }
}

TEST_F(PictureQualityTest, WarnsOfTheThirdBadPictureInARow) {
  I420VideoFrame dark, bright, white, good;
  Draw(&dark, 320, 240, [](int x, int) { return 10 + x % 30; });
  Draw(&bright, 320, 240, [](int x, int) { return 190 + x % 30; });
  Draw(&white, 320, 240, [](int x, int) { return x % 2 ? 20 : 240; });  // half of it blown out
  Draw(&good, 320, 240, [](int x, int) { return x % 200; });
  const struct {
    const I420VideoFrame& frame;
    int32_t warning;
  } cases[] = {
      {dark, kDarkWarning}, {bright, kBrightWarning}, {white, kBrightWarning}, {good, kNoWarning}};
  for (const auto& c : cases) {
    // Clears the count of bad pictures, so that each case needs its own three.
    module_->Reset();
    EXPECT_EQ(Brightness(c.frame), kNoWarning);
    EXPECT_EQ(Brightness(c.frame), kNoWarning);
    EXPECT_EQ(Brightness(c.frame), c.warning);
    // One good picture ends the warning at once.
    EXPECT_EQ(Brightness(good), kNoWarning);
  }
  // Statistics that were never gathered are refused.
  EXPECT_EQ(module_->DetectBrightness(good, FrameStats()), -3);
}

// A picture lit by lamps at 100 Hz, taken 15 times a second.
void TakePicture(I420VideoFrame* frame, int number, double swing) {
  // Between two pictures the lamps go through 100 / 15 = 6 2/3 periods, so the phase repeats every
  // third picture and the light seems to pulse at 5 Hz. The factors are about 1.10, 0.75 and 1.15
  // for a swing of 0.25.
  const double light = 1 + swing * std::sin(2 * M_PI * 100 * number / 15.0 + 0.4);
  Draw(frame, 320, 240,
       [&](int x, int y) { return std::min(255.0, (40 + x * 0.3 + (y % 16) * 4) * light); });
  frame->SetTimestamp(static_cast<uint32_t>(5000 + 6000 * number));
}

TEST_F(PictureQualityTest, LampsDoNotPulse) {
  double lowest[2] = {255, 255}, highest[2] = {0, 0};
  for (int i = 0; i < 150; ++i) {
    I420VideoFrame frame;
    TakePicture(&frame, i, 0.25);
    double mean[2];
    // Round 0 measures the picture as taken and then corrects it in place with those statistics;
    // round 1 measures the result.
    for (const int corrected : {0, 1}) {
      FrameStats stats;
      ASSERT_EQ(VideoProcessingModule::GetFrameStats(&stats, frame), 0);
      mean[corrected] = static_cast<double>(stats.sum) / stats.num_pixels;
      if (!corrected) {
        ASSERT_EQ(module_->Deflickering(&frame, &stats), 0);
      }
    }
    // The first 2 s are left out while the correction gathers its history.
    if (i < 30) continue;
    for (const int k : {0, 1}) {
      lowest[k] = std::min(lowest[k], mean[k]);
      highest[k] = std::max(highest[k], mean[k]);
    }
    const std::vector<uint8_t> luma = Luma(frame);
    // The first sample after the visible 320 of row 0: the correction must stop at the width.
    ASSERT_EQ(luma[320], kPadding);
  }
  EXPECT_GT(highest[0] - lowest[0], 40);
  EXPECT_LT(highest[1] - lowest[1], 3);
}

TEST_F(PictureQualityTest, SteadyLightIsLeftAlone) {
  // Two reasons to do nothing: a swing of only 2 percent, or a strong one whose pictures share a
  // timestamp, so that no frequency can be told. Luma copies whole rows, so the padding is
  // compared too.
  for (const int step : {1, 0}) {  // 0: all pictures of one moment
    module_->Reset();
    for (int i = 0; i < 60; ++i) {
      I420VideoFrame frame;
      TakePicture(&frame, i, step ? 0.02 : 0.25);
      if (!step) frame.SetTimestamp(5000);
      const std::vector<uint8_t> before = Luma(frame);
      FrameStats stats;
      ASSERT_EQ(VideoProcessingModule::GetFrameStats(&stats, frame), 0);
      ASSERT_EQ(module_->Deflickering(&frame, &stats), 0);
      ASSERT_EQ(Luma(frame), before);
    }
  }
  I420VideoFrame line;
  // A picture of a single row is refused.
  Draw(&line, 64, 1, [](int x, int) { return x; });
  FrameStats stats;
  ASSERT_EQ(VideoProcessingModule::GetFrameStats(&stats, line), 0);
  EXPECT_EQ(module_->Deflickering(&line, &stats), -1);
}

TEST_F(PictureQualityTest, NoiseFadesAndChangesStay) {
  std::minstd_rand random(5);
  std::normal_distribution<double> noise(0, 4);
  // Mean absolute distance from the level over the visible samples only; for noise with a
  // deviation of 4 it is about 3.2.
  const auto error = [](const I420VideoFrame& frame, int level) {
    double sum = 0;
    for (int y = 0; y < 48; ++y) {
      for (int x = 0; x < 64; ++x) {
        sum += std::abs(frame.Buffer(kYPlane)[y * frame.Stride(kYPlane) + x] - level);
      }
    }
    return sum / (64 * 48);
  };
  I420VideoFrame frame;
  for (int i = 0; i < 30; ++i) {
    Draw(&frame, 64, 48, [&](int, int) { return std::lround(100 + noise(random)); });
    const double before = error(frame, 100);
    EXPECT_GE(module_->Denoising(&frame), 0);
    // Only the last nine pictures are judged, when the filter has seen enough of them to average.
    if (i > 20) {
      EXPECT_LT(error(frame, 100), 0.6 * before);
    }
  }
  // A leap from 100 to 180 is a change, not noise: it must come through whole, without a trace of
  // the old level.
  Draw(&frame, 64, 48, [](int, int) { return 180; });
  EXPECT_EQ(module_->Denoising(&frame), 0);
  EXPECT_EQ(error(frame, 180), 0);
  EXPECT_EQ(frame.Buffer(kYPlane)[64], kPadding);
}

TEST_F(PictureQualityTest, FaintColoursGetStronger) {
  const auto enhance = [](uint8_t u, uint8_t v) {
    I420VideoFrame frame;
    Draw(&frame, 3, 3, [](int, int) { return 0; });
    // A picture of 3x3 has 2x2 colour samples, as halves round up. This is the last of them,
    // second row and second column, which exists only because of the rounding.
    const int last = frame.Stride(kUPlane) + 1;
    frame.Buffer(kUPlane)[last] = u;
    frame.Buffer(kVPlane)[last] = v;
    EXPECT_EQ(VideoProcessing::ColorEnhancement(&frame), 0);
    // The first padding sample of row 0. The pair 100 and 150 would be changed if it were visible.
    EXPECT_EQ(frame.Buffer(kUPlane)[2], 100);  // padding
    return std::pair<int, int>(frame.Buffer(kUPlane)[last], frame.Buffer(kVPlane)[last]);
  };
  EXPECT_EQ(enhance(128, 128), std::make_pair(127, 127));
  EXPECT_EQ(enhance(144, 128), std::make_pair(149, 128));
  // Colours this strong stay as they are.
  EXPECT_EQ(enhance(57, 197), std::make_pair(57, 197));
  const struct {
    // With u at 100 the push away from grey is strongest for v near 128 and fades to both sides.
    int v, change;
  } row100[] = {{68, -1}, {96, -5}, {120, -8}, {134, -8}, {158, -5}, {186, -1}};
  for (const auto& c : row100) {
    EXPECT_NEAR(enhance(100, static_cast<uint8_t>(c.v)).first, 100 + c.change, 1) << c.v;
  }
  I420VideoFrame empty;
  EXPECT_EQ(VideoProcessing::ColorEnhancement(&empty), -1);
}

}  // namespace
}  // namespace OrvanRTC
