// A host that does everything at once: users come and go, windows are bound, swapped and cleared,
// the codec changes. Runs for BUSY_SECONDS in each codec mode.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <fstream>
#include <random>
#include <thread>

#include "platform/sim_desktop.h"
#include "tests/chat_engine/video/video_loop.h"
#include "tests/fuzz/fuzz_setting.h"

namespace OrvanRTC {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

// Keeps eight looped users sending while random host actions hit the engine, then checks that
// pictures still arrive. A tick pushes a picture, and every third tick also draws one action and
// times it. The flags in sends are shared with the packet loop's thread, which drops the packets
// of users who are switched off. At the end all users are switched on again, so a lack of pictures
// can only come from what the actions left behind.
int ResidentMegabytes() {
  std::ifstream status("/proc/self/statm");
  int64_t pages = 0;
  // The second number, the resident pages, overwrites the first.
  status >> pages >> pages;
  // 256 pages of 4 KiB make a megabyte: 51200 pages give 200.
  return static_cast<int>(pages / 256);
}

class BusyHost : public testing::TestWithParam<const char*> {};

TEST_P(BusyHost, PicturesGoOnWhateverItDoes) {
  constexpr uint32_t kUsers = 8;
  SimDesktop_Reset();
  // One window more than users, so a draw can also hit one that nobody uses.
  std::array<void*, kUsers + 1> windows;
  for (void*& window : windows) {
    window = reinterpret_cast<void*>(static_cast<intptr_t>(SimWindow_Open("", 0, 0, 160, 90)));
  }
  std::array<std::atomic<bool>, kUsers> sends;
  for (auto& user : sends) user = true;
  const auto on_packet = [&](LoopedPacket& packet) -> bool {
    // Messages pass before the index is computed; a packet's uid less kFirstUser gives 0 to 7.
    return packet.is_message || sends[packet.uid - VideoLoop::kFirstUser];
  };
  VideoLoop loop(GetParam(), {on_packet}, kUsers);
  ASSERT_EQ(loop.engine->init(), 0);
  ASSERT_EQ(loop.engine->setCodecResolution(320, 180), 0);
  loop.Begin();
  loop.engine->startRemoteRender(0);

  // The fixed seed repeats the draws, though not their timing against the engine's threads.
  std::mt19937 random(7);
  steady_clock::duration longest{};
  int memory_after_warm_up = 0;
  const auto begin = steady_clock::now();
  const auto duration = std::chrono::seconds(FuzzSetting("BUSY_SECONDS", 4));
  for (int tick = 0; steady_clock::now() - begin < duration; ++tick) {
    loop.Push(320, 180, static_cast<uint8_t>(tick));
    std::this_thread::sleep_for(milliseconds(66));
    if (tick % 3 != 0) continue;
    const uint32_t user = random() % kUsers;
    const uint32_t uid = VideoLoop::kFirstUser + user;
    // Of 16 values 3 stop a user, 4 let one send again, 2 bind, 2 swap, 1 each clears views,
    // changes the codec or checks users, and 2 ask for a key frame.
    const uint32_t action = random() % 16;
    const auto start = steady_clock::now();
    if (action < 3) {
      sends[user] = false;
      loop.engine->stopRemoteVideo(uid);
    } else if (action < 7) {
      // The engine isn't told; it learns of the user's return from the packets.
      sends[user] = true;
    } else if (action < 9) {
      void* const window = windows[random() % windows.size()];
      PendingUserView(window, uid);
      BindUserView(uid, window, 2, 0);
      loop.engine->EnableRemoteVideo(uid, true);
    } else if (action < 11) {
      loop.engine->SwitchViewByUid(uid, VideoLoop::kFirstUser + random() % kUsers);
    } else if (action == 11) {
      ClearUserViews();
    } else if (action == 12) {
      constexpr int32_t kCodecs[] = {0, 1, 6, 7};
      EXPECT_EQ(loop.engine->setCodec(kCodecs[random() % 4]), 0);
    } else if (action == 13) {
      loop.engine->checkRemoteUsers();
    } else {
      loop.engine->requestRemoteKeyFrame(uid);
    }
    longest = std::max(longest, steady_clock::now() - start);
    // Overwritten until half the time is over, so the last value of the first half is what the end
    // is compared with.
    if (steady_clock::now() - begin < duration / 2) memory_after_warm_up = ResidentMegabytes();
  }
  for (auto& user : sends) user = true;
  const int before = loop.Seen().count;
  // Up to 150 pictures 66 ms apart, about 10 s, for 20 to be seen.
  for (int i = 0; i < 150 && loop.Seen().count < before + 20; ++i) {
    loop.Push(320, 180, 50);
    std::this_thread::sleep_for(milliseconds(66));
  }
  EXPECT_GE(loop.Seen().count, before + 20);
  EXPECT_LT(longest, milliseconds(6000));  // 2 s at most, and longer on a busy machine
  // The default of 4 seconds skips this; only runs of more than a minute compare memory.
  if (duration > std::chrono::seconds(60)) {
    EXPECT_LT(ResidentMegabytes(), memory_after_warm_up + 50);
  }
  ClearUserViews();
  loop.EndEngine();
  SimDesktop_Reset();
}

INSTANTIATE_TEST_SUITE_P(Modes, BusyHost, testing::Values("", R"("standardVP8": true)"));

}  // namespace
}  // namespace OrvanRTC
