// Ends and changes while pictures are under way.
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <future>
#include <thread>
#include <utility>

#include "chat_engine/video/users/participant_manager.h"
#include "modules/vbfec/back_channel/bc_manager.h"
#include "tests/chat_engine/video/video_loop.h"

namespace OrvanRTC {
namespace {

using Clock = std::chrono::steady_clock;

// Puts a running video loop under changes from a second thread, a transport that does not return,
// and a successor engine. The first test pushes pictures all the while, even through the engine's
// end. The second holds the encoder inside the host's callback and shows that the other calls
// still return. The third compares the bitrate, layout and stream mode that a new engine starts
// with, as these live in shared instances that outlast an engine.
double SecondsSince(Clock::time_point begin) {
  return std::chrono::duration<double>(Clock::now() - begin).count();
}

// The host pushes on one thread and changes its mind on another.
TEST(VideoLife, EverythingMayChangeWhilePicturesArePushed) {
  for (int round = 0; round < 5; ++round) {
    SCOPED_TRACE(round);
    // Declared before the loop, so that it still exists while the engine may hold its address.
    ExternalVideoSource other{};
    VideoLoop loop;
    loop.Begin();
    std::atomic<bool> stop{false};
    std::thread camera([&] {
      for (uint8_t luma = 0; !stop; ++luma) {
        loop.Push(64, 48, luma);
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
      }
    });
    ASSERT_EQ(loop.engine->init(), 0) << "after the first pictures";
    EXPECT_TRUE(loop.WaitFor([](const SeenPictures& seen) { return seen.count > 0; }));
    for (int i = 0; i < 10; ++i) {
      // The transport is away until the end of each pass, so the size, source and rate also change
      // while packets have nowhere to go.
      loop.engine->clearHostVideoTransport();
      loop.engine->setCodecResolution(i % 2 ? 320 : 640, i % 2 ? 240 : 360);
      SetExternalVideoSource(i % 2 ? nullptr : &other);
      loop.engine->setCodecRates(0, 10 + i);
      loop.engine->setHostVideoTransport(&loop);
      loop.engine->RequestEncodeKeyFrame();
    }
    // The last pass, i = 9, has left the source null.
    SetExternalVideoSource(&other);
    const int before = loop.Seen().count;
    EXPECT_TRUE(loop.WaitFor([&](const SeenPictures& seen) { return seen.count > before; }))
        << "pictures go on";
    // Odd rounds terminate while packets still come back; even ones end the loop first.
    if (round % 2) loop.engine->terminate();
    loop.End();
    const Clock::time_point begin = Clock::now();
    loop.EndEngine();
    EXPECT_LT(SecondsSince(begin), 2.5);
    // The camera stops only after the engine has ended, and is joined before the loop it pushes
    // into goes away.
    stop = true;
    camera.join();
  }
}

// A host that does not come back with a packet holds up the encoder, and nobody else.
TEST(VideoLife, ABlockedTransportHoldsUpOnlyTheEncoder) {
  struct BlockedHost final : HostVideoTransport {
    int32_t SendVideoPacket(const VideoPacketInfo*) override {
      // Only the first call blocks. A second one must not get to set_value, which throws when
      // repeated.
      if (was_called.exchange(true)) return 0;
      inside.set_value();
      // The limit lets a failing test end; the flag tells a release from a timeout.
      was_released =
          go_on.get_future().wait_for(std::chrono::seconds(30)) == std::future_status::ready;
      return 0;
    }
    int32_t SendVideoMessage(uint32_t, const uint8_t*, uint32_t) override { return 0; }
    std::promise<void> inside, go_on;
    std::atomic<bool> was_called{false}, was_released{false};
  } host;
  // Created after the host, so it is destroyed first and never holds a transport that is gone.
  VideoLoop loop;
  ASSERT_EQ(loop.engine->init(), 0);
  loop.engine->setHostVideoTransport(&host);
  loop.Push(16, 16, 1);
  // From here on the encoder is known to be inside the callback.
  host.inside.get_future().wait();
  // So often that also short waits would take longer than the host does.
  for (int i = 0; i < 30; ++i) {
    loop.Push(16, 16, 1);
    loop.engine->setMaxVideoBitrate(300000);
    loop.engine->RequestEncodeKeyFrame();
    const uint8_t message[] = {0xAA, 0xAA, 3, 0, 0};
    loop.engine->receiveNetMessage(7, message, sizeof(message));
    loop.engine->checkRemoteUsers();
  }
  host.go_on.set_value();
  loop.engine->clearHostVideoTransport();  // waits, so that the host may delete it
  EXPECT_TRUE(host.was_released);
}

TEST(VideoLife, ANewEngineKeepsNoSettingOfTheLastOne) {
  BcManager& own = *BcManager::GetInstance();
  const auto first_rate = [&] {
    int32_t fec_level = 0, adaptive_length = 0, loss_percent = 0;
    // A new user takes over the shared instance's settings, so its first rate shows what is set
    // there.
    BcManager user(own, 7);
    user.check_bandwidth(640 * 360, fec_level, adaptive_length, loss_percent);
    return std::pair(user.GetBitrate(), fec_level);
  };
  // The temporary engine lives to the end of the whole expression, so the rate is measured while
  // it exists.
  const auto of_first_engine = (VideoLoop(), first_rate());
  {
    VideoLoop loop;
    loop.engine->setLayoutType(3);
    own.SetMaxVideoBitrate(100);  // as its encoder does
    own.SetFecLevel(2);
    BcManager::SetDualStreamMode(true);
    // Makes sure that the settings do change the result; otherwise the equality below would prove
    // nothing.
    EXPECT_NE(first_rate(), of_first_engine);
  }
  VideoLoop loop;
  EXPECT_EQ(first_rate(), of_first_engine);
  EXPECT_EQ(ParticipantManager::Instance().GetLayoutType(), 0);
  EXPECT_FALSE(BcManager::IsDualStreamMode());
}

}  // namespace
}  // namespace OrvanRTC
