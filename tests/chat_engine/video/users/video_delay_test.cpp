// Pictures are held back as long as the host says, who hears how long they waited.
#include <gtest/gtest.h>

#include <array>
#include <atomic>

#include "platform/sim_desktop.h"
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
  // Raises luma before it is used, so that each picture is known by a number of its own from 1 up.
  // The loops stop at 190, inside the 200 entries and before uint8_t would wrap.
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

TEST(VideoDelay, IsWhatTheStatisticsSay) {
  struct Host final : VideoLoop {
    // The base destructor would end the engine too late: by then delay_ms is gone and OnStatistics
    // no longer leads here.
    ~Host() { EndEngine(); }
    void OnStatistics(const VideoSendStats*, const VideoReceiverStats* received,
                      int32_t count) override {
      if (count > 0) delay_ms = received[0].largest_render_delay_ms;
    }
    std::atomic<int32_t> delay_ms{0};
  } loop;
  constexpr int32_t kDelayMs = 300;
  void* const window =
      reinterpret_cast<void*>(static_cast<intptr_t>(SimWindow_Open("", 0, 0, 160, 90)));
  PendingUserView(window, VideoLoop::kFirstUser);
  BindUserView(VideoLoop::kFirstUser, window, 2, 0);
  ASSERT_EQ(loop.engine->init(), 0);
  loop.Begin();
  // Gives up after 200 pushes, about 16 s.
  for (int i = 0; i < 200 && loop.delay_ms < kDelayMs - 100; ++i) {
    loop.PushInTime(64, 48, 50);
    loop.engine->setVideoDelay(VideoLoop::kFirstUser, kDelayMs);  // once there is a renderer
    if (i % 10 == 9) loop.engine->checkRemoteUsers();
  }
  EXPECT_GE(loop.delay_ms, kDelayMs - 100);
  loop.EndEngine();
  // Views and desktop aren't part of loop and would outlive it, so they are cleared by hand after
  // the engine has ended.
  ClearUserViews();
  SimDesktop_Reset();
}

}  // namespace
}  // namespace OrvanRTC
