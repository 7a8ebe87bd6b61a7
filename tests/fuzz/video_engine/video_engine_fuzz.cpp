// Hostile packets and messages for a whole video engine: random ones, and recorded ones with
// changed bytes. A good stream afterwards has to show its pictures again.
#include <gtest/gtest.h>

#include <random>

#include "../../chat_engine/video/video_loop.h"
#include "../fuzz_setting.h"

namespace OrvanRTC {
namespace {

constexpr size_t kMostRecorded = 400;
constexpr int kLongest = 3000;
constexpr int kUsers = 3;

class Attacker {
 public:
  Attacker(VideoEngine* engine, std::vector<LoopedPacket> recorded, uint64_t seed)
      : engine_(engine), recorded_(std::move(recorded)), random_(seed) {}

  void Send() {
    LoopedPacket packet = OneIn(4) ? Random() : recorded_[Below(recorded_.size())];
    if (OneIn(8)) packet.is_message = !packet.is_message;
    Change(&packet);
    // Memory of its own size, so that sanitizers see every overrun.
    const std::unique_ptr<uint8_t[]> bytes(new uint8_t[packet.data.size()]);
    std::copy(packet.data.begin(), packet.data.end(), bytes.get());
    packet.info.data = bytes.get();
    packet.info.length = static_cast<uint16_t>(packet.data.size());
    const uint32_t uid = VideoLoop::kFirstUser + static_cast<uint32_t>(Below(kUsers));
    if (packet.is_message) {
      engine_->receiveNetMessage(uid, bytes.get(), static_cast<uint32_t>(packet.data.size()));
    } else {
      engine_->receiveNetPacket(uid, &packet.info);
    }
  }

 private:
  size_t Below(size_t limit) { return random_() % limit; }
  bool OneIn(size_t count) { return Below(count) == 0; }

  LoopedPacket Random() {
    LoopedPacket packet{0, OneIn(3), {}, std::vector<uint8_t>(Below(kLongest + 1))};
    for (uint8_t& byte : packet.data) byte = static_cast<uint8_t>(random_());
    packet.info.codec = static_cast<int32_t>(Below(6));
    packet.info.frame_kind = static_cast<int32_t>(Below(3));
    packet.info.stream = static_cast<int32_t>(Below(2));
    return packet;
  }

  void Change(LoopedPacket* packet) {
    std::vector<uint8_t>& data = packet->data;
    if (OneIn(10)) data.resize(Below(kLongest + 1));
    if (OneIn(100)) data.resize(Below(30));
    // The header: sequence number, time, then frame number, n, g and index in bytes 12 to 18.
    for (size_t changes = Below(4); changes > 0 && !data.empty(); --changes) {
      data[OneIn(5) ? Below(data.size()) : Below(std::min<size_t>(data.size(), 20))] =
          OneIn(2) ? static_cast<uint8_t>(random_()) : static_cast<uint8_t>(Below(3));
    }
    if (OneIn(50)) packet->info.stream = static_cast<int32_t>(Below(4));
    if (OneIn(200)) packet->info.codec = static_cast<int32_t>(Below(7));
  }

  VideoEngine* const engine_;
  const std::vector<LoopedPacket> recorded_;
  std::mt19937_64 random_;
};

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
  Attacker attacker(loop->engine, recorded, FuzzSetting("FUZZ_SEED", 1));
  for (uint64_t i = 0; i < count; ++i) attacker.Send();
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
