// A host that does everything at once: calls start and stop, devices, codecs and settings change,
// and packets arrive meanwhile. Says most in the thread-sanitized build.
#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <random>
#include <thread>

#include "call_room.h"
#include "platform/sim_audio.h"

namespace OrvanRTC {
namespace {

constexpr const char* kCodecs[] = {"SILKWB", "OPUS", "ZELK", "G722", "TALV", "L16"};

class Restless {
 public:
  ~Restless() { Stop(); }
  // Does one thing again and again; random numbers say how.
  void Do(std::function<void(uint32_t)> action, int pause_ms) {
    threads_.emplace_back([this, action = std::move(action), pause_ms] {
      std::mt19937 random(static_cast<uint32_t>(pause_ms));
      while (!stop_) {
        action(static_cast<uint32_t>(random()));
        std::this_thread::sleep_for(std::chrono::milliseconds(pause_ms));
      }
    });
  }
  void Stop() {
    stop_ = true;
    for (std::thread& thread : threads_) thread.join();
    threads_.clear();
  }

 private:
  std::atomic<bool> stop_{false};
  std::vector<std::thread> threads_;
};

void DoEverythingAtOnce(double seconds) {
  CallRoom room(R"({"audioEngine": {"applicationMode": 1, "codec": "SILKWB"}})",
                {16000, 48000, 16000});
  for (const auto& caller : room.callers) {
    caller->Say("en", -20, 0, 20);
    ASSERT_TRUE(caller->Start());
  }
  Caller& caller = *room.callers[0];
  {
    Restless host;
    host.Do([&](uint32_t random) { random % 2 ? caller.Stop() : (void)caller.Start(); }, 41);
    host.Do([&](uint32_t) { caller.engine->setBoolParameter("che.audio.restart", true); }, 97);
    host.Do(
        [&](uint32_t random) {
          caller.engine->setStringParameter("che.audio.codec.name",
                                            kCodecs[random % std::size(kCodecs)]);
          caller.audio()->setFrameNumAndInterleave(1 + random % 3, 0);
        },
        23);
    host.Do(
        [&](uint32_t random) {
          caller.audio()->setRecordingDevice(random % 2 ? caller.microphone.c_str()
                                                        : "sim-microphone");
          caller.audio()->setPlayoutDevice(random % 3 ? caller.speaker.c_str() : "sim-speakers");
        },
        53);
    host.Do(
        [&](uint32_t random) {
          SimAudio_SetState(caller.speaker.c_str(), random % 2 ? SIM_UNPLUGGED : SIM_ACTIVE);
        },
        150);
    host.Do(
        [&](uint32_t random) {
          caller.audio()->setEcMode(3 + static_cast<int32_t>(random % 3));
          caller.audio()->setNS(random % 2);
          caller.audio()->setAGC(random % 3);
          caller.audio()->setMuteStatus(random % 5 == 0);
          caller.audio()->setVolumeReportEnable(random % 2 ? 100 : 0, 3);
          ChatEngineStats stats;
          caller.engine->GetStatistics(&stats);
        },
        13);
    host.Do(
        [&](uint32_t random) {
          caller.audio()->setTransport(random % 4 ? &caller : nullptr);
          caller.audio()->setStatsObserver(random % 4 ? &caller : nullptr);
        },
        31);
    room.Run(seconds);
  }

  // Whatever state it was left in, the next call is like the first.
  SimAudio_SetState(caller.speaker.c_str(), SIM_ACTIVE);
  caller.Stop();
  caller.audio()->setTransport(&caller);
  caller.audio()->setMuteStatus(false);
  ASSERT_TRUE(caller.Start());
  const int packets = caller.packets_sent;
  room.Run(1);
  EXPECT_GT(caller.packets_sent, packets + 10);
}

TEST(LifeCycle, EverythingAtOnce) { DoEverythingAtOnce(4); }
TEST(LifeCycle, DISABLED_EverythingAtOnceForLong) { DoEverythingAtOnce(60); }

}  // namespace
}  // namespace OrvanRTC
