// Eight remote users at once, of whom now and then one is sent away, comes back or is asked for a
// key frame. Runs for CROWD_SECONDS; the thread sanitizer watches.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <random>
#include <thread>

#include "tests/chat_engine/video/video_loop.h"
#include "tests/fuzz/fuzz_setting.h"

namespace OrvanRTC {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

// Calls wait for 2 s at most, and longer on a busy machine.
constexpr milliseconds kLongestCall(6000);

TEST(Crowd, PicturesGoOnWhileUsersComeAndGo) {
  constexpr uint32_t kUsers = 8;
  std::array<std::atomic<bool>, kUsers> sends;
  std::array<std::atomic<int>, kUsers> pictures = {};
  for (auto& user : sends) user = true;
  const auto on_packet = [&](LoopedPacket& packet) -> bool {
    return sends[packet.uid - VideoLoop::kFirstUser];
  };
  const auto on_picture = [&](uint32_t uid, VideoFrameInfo&) {
    ++pictures[uid - VideoLoop::kFirstUser];
  };
  VideoLoop loop("", {on_packet, on_picture}, kUsers);
  loop.engine->init();
  loop.Begin();

  std::mt19937 random(1);
  steady_clock::duration longest{};
  const auto timed = [&](auto call) {
    const auto begin = steady_clock::now();
    call();
    longest = std::max(longest, steady_clock::now() - begin);
  };
  const auto end = steady_clock::now() + std::chrono::seconds(FuzzSetting("CROWD_SECONDS", 4));
  for (int tick = 0; steady_clock::now() < end; ++tick) {
    timed([&] { loop.Push(176, 144, static_cast<uint8_t>(tick)); });
    if (tick % 2 == 0) {
      const uint32_t user = random() % kUsers;
      const uint32_t uid = VideoLoop::kFirstUser + user;
      switch (random() % 3) {
        case 0:
          sends[user] = false;
          timed([&] { loop.engine->stopRemoteVideo(uid); });
          break;
        case 1:
          sends[user] = true;
          break;
        default:
          timed([&] { loop.engine->requestRemoteKeyFrame(uid); });
      }
    }
    if (tick % 30 == 0) timed([&] { loop.engine->checkRemoteUsers(); });
    std::this_thread::sleep_for(milliseconds(50));
  }

  for (uint32_t user = 0; user < kUsers; ++user) {
    sends[user] = true;
    const int before = pictures[user];
    for (int i = 0; i < 1500 && pictures[user] < before + 5; ++i) {
      loop.Push(176, 144, 50);
      std::this_thread::sleep_for(milliseconds(20));
      loop.AwaitPackets();
    }
    EXPECT_GE(pictures[user], before + 5) << user;
  }
  EXPECT_LT(longest, kLongestCall);
}

// A host that blocks where it gets the pictures of five users: those of the sixth go on, and the
// five are sent away in one wait of 2 s. They are seen again when they come back.
TEST(Crowd, ABlockingHostHoldsUpNobodyElse) {
  constexpr uint32_t kUsers = 6, kFree = kUsers - 1;
  std::array<std::atomic<int>, kUsers> pictures = {};
  std::atomic<bool> blocks{true};
  const auto on_picture = [&](uint32_t uid, VideoFrameInfo&) {
    const uint32_t user = uid - VideoLoop::kFirstUser;
    ++pictures[user];
    while (blocks && user != kFree) std::this_thread::sleep_for(milliseconds(5));
  };
  VideoLoop loop("", {.on_picture = on_picture}, kUsers);
  loop.engine->init();
  loop.Begin();
  const auto push_until = [&](auto condition) {
    for (int i = 0; i < 300 && !condition(); ++i) {
      loop.Push(64, 48, 50);
      std::this_thread::sleep_for(milliseconds(20));
      loop.AwaitPackets();
    }
    return condition();
  };
  EXPECT_TRUE(push_until([&] { return pictures[kFree] >= 20; }));
  for (uint32_t user = 0; user < kFree; ++user) EXPECT_LE(pictures[user], 1);

  const auto begin = steady_clock::now();
  EXPECT_EQ(loop.engine->stopRemoteRender(), 0);
  EXPECT_LT(steady_clock::now() - begin, kLongestCall);
  blocks = false;
  EXPECT_TRUE(push_until(
      [&] { return std::ranges::all_of(pictures, [](int count) { return count >= 5; }); }));
}

}  // namespace
}  // namespace OrvanRTC
