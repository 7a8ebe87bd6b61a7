// The module without a device, fed by hand.
#include <gtest/gtest.h>

#include <atomic>
#include <vector>

#include "common_video/pixel_formats.h"
#include "picture_recorder.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

std::atomic<int64_t> now_ms = 0;

class FeedbackRecorder final : public VideoCaptureFeedback {
 public:
  void OnCaptureFrameRate(int32_t, uint32_t frame_rate) override { rates.push_back(frame_rate); }
  void OnNoPictureAlarm(int32_t, CaptureAlarm alarm) override { alarms.push_back(alarm); }

  std::vector<uint32_t> rates;
  std::vector<CaptureAlarm> alarms;
};

struct OwnTime {
  OwnTime() {
    now_ms = 1000000;
    TickTime::SetSource([] { return now_ms.load(); });
  }
  ~OwnTime() { TickTime::SetSource(nullptr); }
};

class CaptureModuleTest : public testing::Test {
 protected:
  int32_t Feed(int32_t raw_type, int32_t width, int32_t height, int32_t length,
               int64_t capture_time = 0) {
    ++now_ms;
    CaptureCapability info;
    info.width = width;
    info.height = height;
    info.rawType = raw_type;
    const std::vector<uint8_t> bytes(static_cast<size_t>(length), 90);
    return input_->IncomingFrame(bytes.data(), length, info, capture_time);
  }

  const OwnTime own_time_;  // from before the module's creation on
  VideoCaptureInput* input_ = nullptr;
  ModuleHolder module_{VideoCaptureFactory::CreateExternal(5, &input_)};
};

TEST_F(CaptureModuleTest, TakesOnlyWholeFrames) {
  module_->EnableFrameDecimation(false);
  constexpr struct {
    int32_t raw_type, width, height, length;
    bool delivered;
  } kCases[] = {
      {kRawYUY2, 640, 480, 614399, false},   {kRawYUY2, 640, 480, 614400, true},
      {kRawYUY2, 640, 480, 700000, true},    {kRawUYVY, 641, 480, 641 * 480 * 2, false},
      {kRawUYVY, 641, 480, 642 * 960, true}, {kRawI420, 641, 481, 641 * 481 + 2 * 321 * 241, true},
      {kRawRGB24, 640, -480, 921600, true},  {kRawRGB24, 640, -480, 921599, false},
      {kRawMJPEG, 640, 480, 5000, false},  // no JPEG
      {kRawI420, 0, 480, 5000, false},       {kRawTypeUnknown, 640, 480, 5000000, false},
  };
  for (const auto& test : kCases) {
    const int before = module_.pictures.Count();
    EXPECT_EQ(Feed(test.raw_type, test.width, test.height, test.length), test.delivered ? 0 : -1)
        << test.raw_type << " " << test.width << " " << test.length;
    EXPECT_EQ(module_.pictures.Count() - before, test.delivered);
    if (!test.delivered) continue;
    EXPECT_EQ(module_.pictures.Last()->Width(), test.width);
    EXPECT_EQ(module_.pictures.Last()->Height(), std::abs(test.height));
  }
}

TEST_F(CaptureModuleTest, NoTwoPicturesShareATime) {
  module_->EnableFrameDecimation(false);
  const int64_t start_ms = now_ms;
  const int64_t ntp_ms = Clock::SystemClock()->NowNtpMs();
  Feed(kRawYUY2, 64, 48, 64 * 96, ntp_ms + 40);
  EXPECT_EQ(module_.pictures.Last()->RenderTimeMs(), start_ms + 40);
  Feed(kRawYUY2, 64, 48, 64 * 96, ntp_ms + 40);
  EXPECT_EQ(module_.pictures.Count(), 1);
  Feed(kRawYUY2, 64, 48, 64 * 96, ntp_ms + 80);
  EXPECT_EQ(module_.pictures.Count(), 2);
}

// A lower rate and then a higher one again.
TEST_F(CaptureModuleTest, ThinsOutToTheWantedRate) {
  for (const int rate : {30, 15, 10, 30, 20}) {
    CaptureCapability wanted;
    wanted.maxFPS = rate;
    ASSERT_EQ(module_->StartCapture(wanted), 0);
    EXPECT_TRUE(module_->CaptureStarted());
    int before = 0;
    for (int i = 0; i < 30 * 6; ++i) {
      if (i == 30 * 3) before = module_.pictures.Count();
      now_ms += i % 3 == 0 ? 33 : 32;  // and one in Feed
      ASSERT_EQ(Feed(kRawYUY2, 64, 48, 64 * 96), 0);
    }
    EXPECT_NEAR((module_.pictures.Count() - before) / 3.0, rate, 1) << rate;
  }
}

TEST_F(CaptureModuleTest, ReportsRateAndMissingPictures) {
  FeedbackRecorder feedback;
  module_->RegisterFeedbackCallback(feedback);
  module_->EnableNoPictureAlarm(true);
  module_->EnableFrameRateCallback(true);
  EXPECT_EQ(module_->TimeUntilNextProcess(), 300);
  const auto process = [&] {
    now_ms += 300;
    module_->Process();
  };
  process();
  EXPECT_TRUE(feedback.alarms.empty());
  process();
  process();
  EXPECT_EQ(feedback.alarms, std::vector{CaptureAlarm::kRaised});
  Feed(kRawYUY2, 64, 48, 64 * 96);
  process();
  EXPECT_EQ(feedback.alarms, (std::vector{CaptureAlarm::kRaised, CaptureAlarm::kCleared}));

  now_ms += 5000;
  for (int i = 0; i < 31; ++i) {
    now_ms += 49;
    Feed(kRawYUY2, 64, 48, 64 * 96);
  }
  feedback.rates.clear();
  module_->Process();
  EXPECT_EQ(feedback.rates, std::vector<uint32_t>{20});
  module_->DeRegisterFeedbackCallback();
}

}  // namespace
}  // namespace OrvanRTC
