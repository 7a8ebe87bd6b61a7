// Hostile packets and messages for a whole video engine: random ones, and recorded ones with
// changed bytes. A good stream afterwards has to show its pictures again.
#include <gtest/gtest.h>

#include <chrono>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "../../chat_engine/video/video_loop.h"
#include "../fuzz_setting.h"
#include "../hostile_video.h"

namespace OrvanRTC {
namespace {

constexpr size_t kMostRecorded = 400;
constexpr uint32_t kUsers = 3;

class Recorder {
 public:
  bool operator()(const LoopedPacket& packet) {
    std::lock_guard<std::mutex> guard(lock_);
    if (packets_.size() < kMostRecorded) packets_.push_back(packet);
    return true;
  }
  std::vector<LoopedPacket> Packets() {
    std::lock_guard<std::mutex> guard(lock_);
    return packets_;
  }

 private:
  std::mutex lock_;
  std::vector<LoopedPacket> packets_;
};

// Pictures of the engine itself, as it sends them in the present codec mode.
void SendPictures(VideoLoop* loop) {
  for (int i = 0; i < 40; ++i) {
    loop->Push(64 + 2 * i, 48, static_cast<uint8_t>(i));
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
}

void Attack(VideoLoop* loop, const std::vector<LoopedPacket>& recorded) {
  const uint64_t count = FuzzSetting("FUZZ_PAYLOADS", 30000);
  HostileVideo attacker(loop->engine, recorded, FuzzSetting("FUZZ_SEED", 1));
  for (uint64_t i = 0; i < count; ++i) {
    attacker.Send(VideoLoop::kFirstUser + static_cast<uint32_t>(i) % kUsers);
  }
}

// No recorded picture is as bright.
bool ShowsPicturesAgain(VideoLoop* loop) {
  constexpr int kBright = 222;
  // Six seconds at most, and more on a machine with too much to do.
  const int64_t end_ms = TickTime::NowMs() + 20000;
  while (TickTime::NowMs() < end_ms) {
    loop->Push(64, 48, kBright);
    if (loop->WaitFor([](const SeenPictures& seen) { return seen.luma == kBright; }, 66)) {
      return true;
    }
  }
  return false;
}

void ExpectRecovery(const std::string& settings) {
  Recorder recorder;
  VideoLoop loop(settings, {std::ref(recorder)});
  ASSERT_EQ(loop.engine->init(), 0);
  loop.Begin();
  SendPictures(&loop);
  const std::vector<LoopedPacket> recorded = recorder.Packets();
  ASSERT_FALSE(recorded.empty());
  Attack(&loop, recorded);
  EXPECT_TRUE(ShowsPicturesAgain(&loop));
}

TEST(VideoEngineFuzz, SurvivesHostilePacketsAndRecovers) { ExpectRecovery(""); }

TEST(VideoEngineFuzz, SurvivesHostilePacketsInTheStandardMode) {
  for (const char* codec : {"0", "1"}) {
    SCOPED_TRACE(codec);
    ExpectRecovery(std::string(R"("standardVP8": true, "videoCodecIndex": )") + codec);
  }
}

}  // namespace
}  // namespace OrvanRTC
