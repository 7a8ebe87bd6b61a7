// Local sources: the shape of their pictures, their pace, and what the host hears of them.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <random>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "chat_engine/video/sources/capture_overuse_detector.h"
#include "chat_engine/video/sources/picture_crop.h"
#include "platform/sim_camera.h"
#include "system_wrappers/trace.h"
#include "tests/chat_engine/video/video_loop.h"

namespace OrvanRTC {
namespace {

TEST(PictureCrop, KeepsTheLargestPartOfTheWantedShape) {
  const struct {
    PictureSize captured, target, crop;
  } cases[] = {{{640, 480}, {640, 360}, {640, 360}},
               {{1280, 720}, {640, 480}, {960, 720}},
               {{1280, 720}, {640, 360}, {1280, 720}},
               {{640, 480}, {}, {}},
               {{}, {640, 360}, {}},
               {{480, 640}, {360, 640}, {360, 640}}};
  for (const auto& c : cases) EXPECT_EQ(CropSize(c.captured, c.target), c.crop);
}

TEST(PictureCrop, TakesTheMiddle) {
  I420VideoFrame source, cut;
  ASSERT_EQ(source.AllocateEmpty(21, 15, 32, 16, 16), 0);
  for (int y = 0; y < 15; ++y) {
    for (int x = 0; x < 21; ++x)
      source.Buffer(kYPlane)[32 * y + x] = static_cast<uint8_t>(10 * y + x);
  }
  for (int i = 0; i < 16 * 8; ++i) source.Buffer(kUPlane)[i] = source.Buffer(kVPlane)[i] = i & 0xFF;
  source.SetTimestamp(5);
  source.SetRenderTimeMs(6);
  ASSERT_TRUE(CropCenter(source, {16, 12}, &cut));  // odd differences
  EXPECT_EQ(cut.Buffer(kYPlane)[0], 10 * 1 + 2);
  EXPECT_EQ(cut.Buffer(kYPlane)[cut.Stride(kYPlane) * 11 + 15], 10 * 12 + 17);
  EXPECT_EQ(cut.Buffer(kUPlane)[0], 16 * 1 + 1);
  EXPECT_EQ(cut.Buffer(kVPlane)[cut.Stride(kVPlane) * 5 + 7], 16 * 6 + 8);
  EXPECT_EQ(cut.Timestamp(), 5u);
  EXPECT_EQ(cut.RenderTimeMs(), 6);
}

class RampUpDelays : public TraceCallback {
 public:
  void Print(uint32_t, const char* text, int) override {
    if (const char* found = strstr(text, "rampup delay: ")) last = atoi(found + 14);
  }
  int last = 0;
};

TEST(CaptureOveruseDetector, WaitsLongerAfterEachRampUpThatFailed) {
  RampUpDelays delays;
  Trace::Acquire();
  Trace::SetTraceCallback(&delays);
  const uint32_t levels = Trace::LevelFilter();
  Trace::SetLevelFilter(kTraceDebugInfo);
  SettableClock clock(100000);
  CaptureOveruseDetector detector(&clock);
  const auto capture = [&](int seconds, bool evenly) {
    for (int i = 0; i < 30 * seconds; ++i) {
      clock.AdvanceMs(evenly ? 33 : i % 2 ? 20 : 100);
      detector.FrameCaptured(640, 360);
      if (detector.TimeUntilNextProcess() <= 0) detector.Process();
    }
    Trace::Flush();
    return delays.last;
  };
  EXPECT_EQ(capture(15, true), 10000) << "ramps up quickly at first";
  std::vector<int> after_overuse;
  for (int i = 0; i < 4; ++i) {
    after_overuse.push_back(capture(25, false));
    for (int k = 0; k < 40 && capture(5, true) != 10000;) ++k;  // until it dares again
  }
  EXPECT_EQ(after_overuse, (std::vector<int>{60000, 120000, 120000, 120000}));
  Trace::SetLevelFilter(levels);
  Trace::SetTraceCallback(nullptr);
  Trace::Release();
}

TEST(CaptureControl, SourcesStartStopAndRefuseWithAnEventEach) {
  VideoLoop loop;
  EXPECT_EQ(loop.engine->startCapture(nullptr), -1) << "not inited";
  ASSERT_EQ(loop.engine->init(), 0);
  SetExternalVideoSource(nullptr);
  loop.Begin();
  const auto heard = [&](int32_t event) { return std::ranges::count(loop.TakeEvents(), event); };
  loop.engine->setPreferCaptureSize(false);
  for (int i = 0; i < 50; ++i) {
    ASSERT_EQ(loop.engine->setCaptureDevice(2049), 0);  // without a window
    ASSERT_EQ(loop.engine->startCapture(nullptr), -1);
    ASSERT_FALSE(loop.engine->isCapturing());
  }
  loop.TakeEvents();
  EXPECT_EQ(loop.engine->stopCapture(), 0);
  EXPECT_EQ(heard(0x200000C), 1);

  loop.engine->setCaptureDevice(1024);
  ASSERT_EQ(loop.engine->startCapture(nullptr), 0);
  EXPECT_TRUE(loop.engine->isCapturing());
  EXPECT_EQ(loop.engine->startCapture(nullptr), 0);
  EXPECT_EQ(heard(0x2000004), 1);
  EXPECT_TRUE(loop.WaitFor([](const SeenPictures& seen) { return seen.count >= 3; }));
  EXPECT_EQ(loop.Seen().luma, 16) << "black, as nothing is fed";
  EXPECT_EQ(loop.Seen().width, 640);

  EXPECT_EQ(loop.engine->stopCapture(), 0);
  EXPECT_FALSE(loop.engine->isCapturing());

  ASSERT_EQ(loop.engine->startCapture(nullptr), 0);
  EXPECT_EQ(loop.engine->setCaptureDevice(7), -1);
  EXPECT_TRUE(loop.engine->isCapturing()) << "the former one goes on";
  const int before = loop.Seen().count;
  EXPECT_TRUE(loop.WaitFor([&](const SeenPictures& seen) { return seen.count > before + 1; }));
  loop.End();
}

// One of them starts and stops sources for all. In the end what was wished last is true.
TEST(CaptureControl, ManyThreadsMayChangeTheSource) {
  VideoLoop loop;
  VideoEngineControl& engine = *loop.engine;
  ASSERT_EQ(engine.init(), 0);
  SetExternalVideoSource(nullptr);
  loop.Begin();
  const std::function<void()> kWishes[] = {
      [&] { engine.startCapture(nullptr); },     [&] { engine.stopCapture(); },
      [&] { engine.setCaptureDevice(0); },       [&] { engine.setCaptureDevice(1024); },
      [&] { engine.startScreenCapture(false); }, [&] { engine.stopScreenCapture(); },
      [&] { engine.setReceiveOnly(true); },      [&] { engine.setReceiveOnly(false); }};
  for (int round = 0; round < 5; ++round) {
    std::vector<std::thread> threads;
    for (uint32_t seed = 0; seed < 4; ++seed) {
      threads.emplace_back([&, random = std::mt19937(seed)]() mutable {
        for (int i = 0; i < 20; ++i) {
          kWishes[random() % std::size(kWishes)]();
          std::this_thread::sleep_for(std::chrono::milliseconds(random() % 10));
        }
      });
    }
    for (std::thread& thread : threads) thread.join();
    const auto sees_more = [&](int timeout_ms) {
      return loop.WaitFor([before = loop.Seen().count](
                              const SeenPictures& seen) { return seen.count > before + 3; },
                          timeout_ms);
    };
    EXPECT_EQ(sees_more(engine.isCapturing() ? 20000 : 1000), engine.isCapturing());
  }
  EXPECT_EQ(engine.stopCapture(), 0);
  loop.EndEngine();
  EXPECT_EQ(SimCamera_Reset(), 0) << "no camera is open";
}

// What is pushed is cut to the shape that is sent, as a camera's pictures are.
TEST(CaptureControl, ASquareStaysASquare) {
  std::atomic<int> width{0}, height{0};
  VideoLoopHooks hooks;
  hooks.on_picture = [&](uint32_t, const VideoFrameInfo& frame) {
    int across = 0, down = 0;
    for (int x = 0; x < frame.width; ++x) {
      across += frame.y[frame.height / 2 * frame.y_stride + x] > 128;
    }
    for (int y = 0; y < frame.height; ++y)
      down += frame.y[y * frame.y_stride + frame.width / 2] > 128;
    width = across;
    height = down;
  };
  VideoLoop loop("", hooks);
  ASSERT_EQ(loop.engine->init(), 0);
  loop.Begin();
  std::vector<uint8_t> picture(640 * 480 * 3 / 2, 16);
  for (int y = 180; y < 300; ++y) std::fill_n(&picture[640 * y + 260], 120, 235);
  loop.source().push(loop.source().context, picture.data(), 640, 480, 0, TickTime::NowMs());
  EXPECT_TRUE(loop.WaitFor([](const SeenPictures& seen) { return seen.count > 0; }));
  EXPECT_EQ(width, 120);
  EXPECT_EQ(height, 120);
  loop.EndEngine();
}

TEST(CaptureControl, ACeilingOnlyLowersTheHostsRate) {
  const std::pair<int32_t, const char*> kCases[] = {{93000, " bpscfg 93000 "},
                                                    {900000, " bpscfg 460000 "}};
  for (const auto& [wanted, text] : kCases) {
    VideoLoop loop(R"("maxBitRateSupported": 460000)");
    ASSERT_EQ(loop.engine->init(), 0);
    loop.engine->setCaptureDevice(1024);
    EXPECT_EQ(loop.engine->setMaxVideoBitrate(wanted), 0);
    EXPECT_EQ(loop.engine->startCapture(nullptr), 0);
    EXPECT_NE(std::string(loop.engine->getStatusText()).find(text), std::string::npos);
  }
}

}  // namespace
}  // namespace OrvanRTC
