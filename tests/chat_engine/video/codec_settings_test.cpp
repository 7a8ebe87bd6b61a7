// Codec, size and mode of what is sent, and the encoder's wishes.
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <iterator>
#include <string>
#include <thread>

#include "blocking_loop.h"
#include "chat_engine/video/engine/video_engine_impl.h"
#include "modules/vbfec/back_channel/bc_manager.h"
#include "video_loop.h"

namespace OrvanRTC {
namespace {

VideoEngineImpl& Impl(VideoLoop& loop) { return dynamic_cast<VideoEngineImpl&>(*loop.engine); }

TEST(VideoCodecSettings, OnlyKnownIndexesChangeSomething) {
  VideoLoop loop;
  EXPECT_EQ(loop.engine->setCodec(0), -1) << "before init";
  ASSERT_EQ(loop.engine->init(), 0);
  EXPECT_EQ(loop.engine->init(), 0) << "once more";
  ASSERT_TRUE(CustomCodecModeFlag);
  const struct {
    int32_t index, result;
    bool custom_afterwards;
  } kCases[] = {{-1, -1, true}, {2, -1, true},  {5, -1, true}, {8, -1, true}, {6, 0, true},
                {0, 0, false},  {3, -1, false}, {1, 0, false}, {7, 0, true}};
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.index);
    EXPECT_EQ(loop.engine->setCodec(test.index), test.result);
    EXPECT_EQ(CustomCodecModeFlag, test.custom_afterwards);
  }
}

TEST(VideoCodecSettings, PicturesGoOnAfterAModeSwitch) {
  VideoLoop loop;
  ASSERT_EQ(loop.engine->init(), 0);
  loop.Begin();
  for (const int32_t index : {7, 0, 6, 1, 7}) {
    SCOPED_TRACE(index);
    EXPECT_EQ(loop.engine->setCodec(index), 0);
    const int before = loop.Seen().count;
    for (int i = 0; i < 100 && loop.Seen().count == before; ++i) {
      loop.Push(64, 48, 100);
      loop.WaitFor([&](const SeenPictures& seen) { return seen.count > before; }, 50);
    }
    EXPECT_GT(loop.Seen().count, before);
  }
}

TEST(VideoCodecSettings, SizesAreSwappedAndKept) {
  VideoLoop loop;
  ASSERT_EQ(loop.engine->init(), 0);
  const struct {
    int32_t width, height, result, width_afterwards, height_afterwards;
  } kCases[] = {
      {360, 640, 0, 640, 360},     {320, 240, 0, 320, 240},      {0, 240, -1, 320, 240},
      {70000, 100, -1, 320, 240},  {-5, -5, -1, 320, 240},       {1280, 720, 0, 1280, 720},
      {641, 361, 0, 640, 360},  // H.264 has no odd ones
      {4096, 2304, 0, 4096, 2304}, {4098, 2304, -1, 4096, 2304}, {16383, 16383, -1, 4096, 2304}};
  for (const auto& test : kCases) {
    SCOPED_TRACE(testing::Message() << test.width << " x " << test.height);
    EXPECT_EQ(loop.engine->setCodecResolution(test.width, test.height), test.result);
    // A smaller size of the same shape is always accepted, a new shape never.
    EXPECT_EQ(
        Impl(loop).onRequestVideoFrameResize(test.width_afterwards / 2, test.height_afterwards / 2),
        0);
    EXPECT_EQ(Impl(loop).onRequestVideoFrameResize(test.height_afterwards / 2,
                                                   test.height_afterwards / 2),
              -1);
    EXPECT_EQ(
        Impl(loop).onRequestVideoFrameResize(test.width_afterwards * 2, test.height_afterwards * 2),
        -1);
  }
  loop.engine->EnableAutoVideoResize(false);
  EXPECT_EQ(Impl(loop).onRequestVideoFrameResize(640, 360), -1);
  EXPECT_EQ(Impl(loop).onRequestVideoFrameResize(4096, 2304), 0) << "they don't stay small";
  EXPECT_EQ(Impl(loop).onRequestVideoFrameResize(2048, 1152), -1);
}

TEST(VideoCodecSettings, PicturesGoOnAfterARefusedChange) {
  struct Host final : VideoLoop {
    ~Host() { EndEngine(); }
    // On the encoder's own thread, where it cannot be replaced.
    int32_t SendVideoPacket(const VideoPacketInfo* packet) override {
      if (engine->setCodecResolution(32, 24) == -1 && engine->setCodecRates(0, 5) == -1 &&
          engine->setCodec(0) == -1) {
        ++refused;
      }
      return VideoLoop::SendVideoPacket(packet);
    }
    std::atomic<int> refused{0};
  } loop;
  ASSERT_EQ(loop.engine->init(), 0);
  ASSERT_EQ(loop.engine->setCodecResolution(64, 48), 0);
  loop.Begin();
  for (int i = 0; i < 100 && loop.Seen().count < 5; ++i) loop.PushInTime(64, 48, 100);
  loop.End();
  EXPECT_GE(loop.Seen().count, 5);
  EXPECT_GT(loop.refused, 0);
  EXPECT_EQ(loop.Seen().width, 64);
  EXPECT_TRUE(CustomCodecModeFlag);
  const std::string status = loop.engine->getStatusText();
  EXPECT_NE(status.find("fpscfg 15 sizecfg 64 x 48"), std::string::npos) << status;
}

// An encoder may refuse all pictures of another size than its own.
TEST(VideoCodecSettings, PicturesKeepTheirSizeWhenTwoThreadsAreRefusedAtOnce) {
  BlockingLoop loop;
  ASSERT_EQ(loop.engine->init(), 0);
  ASSERT_EQ(loop.engine->setCodecResolution(64, 48), 0);
  loop.Begin();
  loop.Block();
  while (!loop.IsSending()) loop.PushInTime(64, 48, 100);
  const auto change = [&](int32_t width) {
    EXPECT_EQ(loop.engine->setCodecResolution(width, 48), -1);
  };
  std::thread other(change, 80);
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  change(96);
  other.join();
  loop.Unblock();
  for (int i = 0; i < 100 && loop.Seen().count < 3; ++i) loop.PushInTime(64, 48, 100);
  EXPECT_GE(loop.Seen().count, 3);
  EXPECT_EQ(loop.Seen().width, 64);
}

// VP8's encoder takes smaller pictures as they come, and must not be asked for the size.
TEST(VideoCodecSettings, Vp8GetsItsFormerSizeBack) {
  VideoLoop loop;
  ASSERT_EQ(loop.engine->init(), 0);
  ASSERT_EQ(loop.engine->setCodec(0, 128, 96), 0);
  ASSERT_EQ(loop.engine->setCaptureDevice(1024), 0);
  ASSERT_EQ(loop.engine->startCapture(nullptr), 0);
  loop.Begin();
  const std::function<int32_t()> kSizes[] = {
      [&] { return loop.engine->setCodecResolution(64, 48); },
      [&] { return loop.engine->setCodec(6); }, [&] { return loop.engine->setCodec(0, 128, 96); }};
  const int32_t kWidths[] = {64, 64, 128};
  for (size_t i = 0; i < std::size(kWidths); ++i) {
    SCOPED_TRACE(i);
    EXPECT_EQ(kSizes[i](), 0);
    for (int tries = 0; tries < 100 && loop.Seen().width != kWidths[i]; ++tries) {
      loop.PushInTime(128, 96, 100);
    }
    EXPECT_EQ(loop.Seen().width, kWidths[i]);
    EXPECT_EQ(Impl(loop).onRequestVideoFrameResize(128, 96), kWidths[i] < 128 ? -1 : 0);
  }
  loop.End();
}

// The encoder may refuse all others.
TEST(VideoCodecSettings, AFrameRateLeavesTheSizeThatTheEncoderAskedFor) {
  VideoLoop loop;
  ASSERT_EQ(loop.engine->init(), 0);
  ASSERT_EQ(loop.engine->setCodec(0, 128, 96), 0);
  ASSERT_EQ(loop.engine->setCaptureDevice(1024), 0);
  ASSERT_EQ(loop.engine->startCapture(nullptr), 0);
  loop.Begin();
  ASSERT_EQ(Impl(loop).onRequestVideoFrameResize(64, 48), 0);
  EXPECT_EQ(loop.engine->setCodecRates(0, 10), 0);
  for (int i = 0; i < 100 && loop.Seen().count == 0; ++i) loop.PushInTime(128, 96, 100);
  EXPECT_EQ(loop.Seen().width, 64);
  loop.End();
}

// The encoder may have begun with the rate that comes back.
TEST(VideoCodecSettings, AFormerFrameRateComesBackWhileNothingIsCaptured) {
  for (const char* const settings : {R"("videoCodecIndex": 0)", R"("videoCodecIndex": 1)"}) {
    SCOPED_TRACE(settings);
    VideoLoop loop(settings);
    ASSERT_EQ(loop.engine->init(), 0);
    ASSERT_EQ(loop.engine->setCodecResolution(64, 48), 0);
    ASSERT_EQ(loop.engine->setCaptureDevice(1024), 0);
    ASSERT_EQ(loop.engine->startCapture(nullptr), 0);
    EXPECT_EQ(loop.engine->setCodecRates(0, 1), 0);
    EXPECT_EQ(loop.engine->stopCapture(), 0);
    EXPECT_EQ(loop.engine->setCodecRates(0, 15), 0);
    loop.Begin();
    int pushed = 0;
    for (; pushed < 60 && loop.Seen().count < 10; ++pushed) loop.PushInTime(64, 48, 100);
    EXPECT_LT(pushed, 40);
    loop.End();
  }
}

TEST(VideoCodecSettings, AProfileWithoutSenseKeepsTheDefaults) {
  const struct {
    const char* settings;
    int32_t codec;  // of the packets: 3 VP8, 4 H.264
  } kCases[] = {{R"("videoCodecIndex": 0)", 3},
                {R"("videoCodecIndex": 6)", 4},
                {R"("videoCodecIndex": -1)", 4},
                {R"("maxVideoFrameRate": 0)", 4},
                {R"("maxVideoFrameRate": 256)", 4}};
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.settings);
    std::atomic<int32_t> codec{0};
    VideoLoop loop(test.settings, {[&](LoopedPacket& packet) {
                     if (!packet.is_message) codec = packet.info.codec;
                     return true;
                   }});
    ASSERT_EQ(loop.engine->init(), 0);
    loop.Begin();
    for (int i = 0; i < 100 && loop.Seen().count == 0; ++i) loop.PushInTime(64, 48, 100);
    loop.End();
    EXPECT_GT(loop.Seen().count, 0);
    EXPECT_EQ(codec, test.codec);
  }
}

TEST(VideoCodecSettings, ACapInKilobitsIsRefused) {
  VideoLoop loop(R"("maxBitRateSupported": 500)");
  ASSERT_EQ(loop.engine->init(), 0);
  const struct {
    int32_t bits_per_second, result;
  } kCases[] = {{300000, 0}, {800, -1}, {0, 0}, {-1, 0}, {10000, 0}};
  for (const auto& test : kCases) {
    EXPECT_EQ(loop.engine->setMaxVideoBitrate(test.bits_per_second), test.result)
        << test.bits_per_second;
  }
  const std::string status = loop.engine->getStatusText();
  EXPECT_NE(status.find("bpscfg 10000 "), std::string::npos) << status;
}

// Nobody reports there what the way carries.
TEST(VideoCodecSettings, ThePlainRateIsTheHosts) {
  VideoLoop loop;
  ASSERT_EQ(loop.engine->init(), 0);
  BcManager::GetInstance()->SetTotalRate(777);
  EXPECT_EQ(loop.engine->getSendTargetBitRate(), 777);
  EXPECT_EQ(loop.engine->setCodec(0), 0);
  EXPECT_EQ(loop.engine->getSendTargetBitRate(), 200);
  EXPECT_EQ(loop.engine->setMaxVideoBitrate(300000), 0);
  EXPECT_EQ(loop.engine->getSendTargetBitRate(), 300);
  EXPECT_EQ(loop.engine->setMaxVideoBitrate(0), 0);
  EXPECT_EQ(loop.engine->getSendTargetBitRate(), 200);
}

TEST(VideoCodecSettings, LowStreamMayBeAskedForBeforeTheFirstPacket) {
  VideoLoop loop;
  ASSERT_EQ(loop.engine->init(), 0);
  BcManager::SetDualStreamMode(false);
  EXPECT_EQ(loop.engine->setRemoteLowStreamRequest(7, 0), 0);
  EXPECT_FALSE(BcManager::IsDualStreamMode());
  EXPECT_EQ(loop.engine->setRemoteLowStreamRequest(7, 1), 0);
  EXPECT_TRUE(BcManager::IsDualStreamMode());
  ASSERT_EQ(loop.engine->startCapture(nullptr), 0);
  EXPECT_TRUE(BcManager::IsDualStreamMode()) << "who takes it sees nothing else";
  BcManager::SetDualStreamMode(false);
}

std::atomic<int64_t> now_ms;

TEST(VideoCodecSettings, LoadStateFollowsTheRateOnceItLasts) {
  struct Host final : HostVideoTransport {
    int32_t SendVideoPacket(const VideoPacketInfo*) override { return 0; }
    int32_t SendVideoMessage(uint32_t, const uint8_t*, uint32_t) override { return 0; }
    void OnLoadState(int32_t state) override { states.push_back(state); }
    std::vector<int32_t> states;
  } host;
  VideoLoop loop;
  loop.engine->setHostVideoTransport(&host);
  now_ms = 1000;
  TickTime::SetSource([] { return now_ms.load(); });
  const struct {
    int64_t time_ms;
    int32_t kbps;
    size_t reports;
  } kSteps[] = {{1000, 50, 0}, {1400, 50, 0}, {1450, 0, 0},  {1499, 80, 0}, {1500, 80, 1},
                {1600, 30, 1}, {1700, 81, 2}, {1800, 50, 2}, {2299, 50, 2}, {2300, 50, 3}};
  for (const auto& step : kSteps) {
    SCOPED_TRACE(step.time_ms);
    now_ms = step.time_ms;
    Impl(loop).OnSendBitrate(step.kbps);
    EXPECT_EQ(host.states.size(), step.reports);
  }
  TickTime::SetSource(nullptr);
  EXPECT_EQ(host.states, (std::vector<int32_t>{0, 1, 0}));
  loop.engine->setHostVideoTransport(nullptr);
}

}  // namespace
}  // namespace OrvanRTC
