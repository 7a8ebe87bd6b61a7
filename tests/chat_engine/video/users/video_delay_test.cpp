// Pictures that come as plain RTP are held back as long as the host says.
#include <gtest/gtest.h>

#include <array>
#include <atomic>

#include "tests/chat_engine/video/video_loop.h"

namespace OrvanRTC {
namespace {

TEST(VideoDelay, HoldsPlainRtpBack) {
  constexpr int32_t kDelayMs = 800;
  std::array<std::atomic<int64_t>, 200> pushed_ms{};  // by luma
  std::atomic<int64_t> waited_ms{0};
  VideoLoopHooks hooks;
  hooks.on_picture = [&](uint32_t, const VideoFrameInfo& frame) {
    waited_ms = TickTime::NowMs() - pushed_ms.at(frame.y[0]);
  };
  VideoLoop loop(R"("standardVP8": true)", hooks);
  ASSERT_EQ(loop.engine->init(), 0);
  loop.Begin();
  uint8_t luma = 0;
  const auto push = [&] {
    pushed_ms.at(++luma) = TickTime::NowMs();
    loop.PushInTime(64, 48, luma);
  };
  while (loop.Seen().count < 2 && luma < 100) push();  // the user is there
  EXPECT_EQ(loop.engine->setVideoDelay(VideoLoop::kFirstUser, kDelayMs), 0);
  while (waited_ms < kDelayMs - 100 && luma < 190) push();
  EXPECT_GE(waited_ms, kDelayMs - 100);
  loop.EndEngine();
}

}  // namespace
}  // namespace OrvanRTC
