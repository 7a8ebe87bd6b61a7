// Calls without end, and a host that does everything at once.
// An hour of calls runs by hand: life_cycle_test --gtest_also_run_disabled_tests
//   --gtest_filter='*OneHour'
#include <gtest/gtest.h>
#include <malloc.h>

#include <atomic>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <thread>

#include "call_room.h"
#include "platform/sim_audio.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

constexpr const char* kCodecs[] = {"SILKWB", "OPUS", "ZELK",   "G722",   "TALV", "L16",
                                   "SILK",   "DRIM", "G7221c", "OPUSFB", "OPUSSWB"};
constexpr int kRates[] = {16000, 48000, 44100, 8000, 32000};

const std::vector<int16_t>& Speech() {
  static const std::vector<int16_t>& speech = *new std::vector<int16_t>(RecordedSpeech("en", 30));
  return speech;
}

struct Footprint {
  int threads;
  size_t memory;  // bytes allocated
  size_t pages;   // of memory in use
};

Footprint Measure() {
  malloc_trim(0);
  size_t size = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> size >> resident;
  const auto threads = std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
  return {static_cast<int>(threads), mallinfo2().uordblks, resident};
}

std::string Profile(int call) {
  const char* codec = kCodecs[static_cast<size_t>(call) % std::size(kCodecs)];
  const int mode = call % 3 == 0 ? 0 : call % 4;
  return R"({"audioEngine": {"applicationMode": )" + std::to_string(mode) + R"(, "codec": ")" +
         codec + R"(", "aecMode": )" + std::to_string(3 + call % 3) + "}}";
}

// One call: two to four users, each with other devices than in the call before; in mid-call one of
// them changes the codec, takes another microphone, is mute for a while and restarts.
void HoldCall(int call, double seconds) {
  std::vector<int> rates;
  for (int i = 0; i < 2 + call % 3; ++i) {
    rates.push_back(kRates[static_cast<size_t>(call + i) % std::size(kRates)]);
  }
  CallRoom room(Profile(call), rates);
  for (const auto& caller : room.callers) {
    caller->said = Speech();
    ASSERT_TRUE(caller->Start()) << "call " << call << ", user " << caller->uid;
  }
  room.Run(seconds / 4);
  Caller& restless = *room.callers[static_cast<size_t>(call) % rates.size()];
  Caller& other = *room.callers[static_cast<size_t>(call + 1) % rates.size()];
  restless.engine->setStringParameter("che.audio.codec.name",
                                      kCodecs[static_cast<size_t>(call + 5) % std::size(kCodecs)]);
  restless.audio()->setRecordingDevice("sim-microphone");
  restless.engine->setBoolParameter("che.audio.mute_me", true);
  room.Run(seconds / 4);
  restless.engine->setBoolParameter("che.audio.mute_me", false);
  restless.audio()->setRecordingDevice(restless.microphone.c_str());
  // Its speaker is pulled out and put back.
  SimAudio_SetState(other.speaker.c_str(), SIM_UNPLUGGED);
  room.Run(seconds / 4);
  SimAudio_SetState(other.speaker.c_str(), SIM_ACTIVE);
  EXPECT_EQ(restless.engine->setBoolParameter("che.audio.restart", true), 0);
  const int packets = restless.packets_sent;
  room.Run(seconds / 4);
  EXPECT_GT(restless.packets_sent, packets) << "call " << call;
}

void HoldCalls(int calls, int calls_before, double seconds) {
  Footprint before{};
  for (int call = 0; call < calls; ++call) {
    HoldCall(call, seconds);
    if (testing::Test::HasFatalFailure()) return;
    const Footprint now = Measure();
    if (call == calls_before) before = now;
    if (call % 10 == 0 || call == calls - 1) {
      printf("call %d: %d threads, %zu kB allocated, %zu kB resident\n", call, now.threads,
             now.memory / 1024, now.pages * 4);
      fflush(stdout);
    }
  }
  const Footprint after = Measure();
  EXPECT_EQ(after.threads, before.threads);
  EXPECT_LT(after.memory, before.memory + 1000000);
  EXPECT_LT(after.pages, before.pages + 5000);
}

TEST(LifeCycle, ManyKindsOfCalls) { HoldCalls(18, 14, 0.8); }

TEST(LifeCycle, DISABLED_OneHour) { HoldCalls(200, 15, 18); }

}  // namespace
}  // namespace OrvanRTC
