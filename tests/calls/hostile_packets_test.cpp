// Damaged and made-up packets in a running call. They must neither harm the engine nor reach the
// voice of somebody else.
// A million runs by hand, in the address-sanitized build: --gtest_also_run_disabled_tests
#include <gtest/gtest.h>

#include <atomic>
#include <random>
#include <thread>

#include "call_room.h"
#include "platform/sim_audio.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kGoodUser = 1, kFirstHostileUser = 100;
constexpr int kHostileUsers = 5;

// Hears the good user before all are mixed.
class Ear final : public AudioFrameObserver {
 public:
  Ear() { registerAudioFrameObserver(this); }
  ~Ear() { registerAudioFrameObserver(nullptr); }
  bool OnRecordedFrame(AudioFrameInfo&) override { return true; }
  bool OnPlayoutFrame(AudioFrameInfo&) override { return true; }
  bool OnUserFrame(uint32_t uid, AudioFrameInfo& frame) override {
    if (uid != kGoodUser) return true;
    if (heard.samples.empty()) {
      // Begins with the first packet, and on a busy machine some blocks are never asked for. So
      // that it still lies behind what was said:
      heard.rate = frame.sample_rate_hz;
      heard.samples.resize(static_cast<size_t>(heard.rate * 7 / 10));
    }
    heard.samples.insert(heard.samples.end(), frame.samples,
                         frame.samples + frame.samples_per_channel);
    return true;
  }
  Sound heard;  // read it after the call
};

std::vector<RoomPacket> PacketsOfAllCodecs() {
  std::vector<RoomPacket> packets;
  for (const char* codec : {"SILKWB", "OPUS", "OPUSFB", "ZELK", "G722", "G7221c", "TALV", "L16"}) {
    std::mutex lock;
    CallRoom room(
        R"({"audioEngine": {"applicationMode": 1, "codec": ")" + std::string(codec) + "\"}}",
        {16000}, {}, [&](const RoomPacket& packet) {
          std::lock_guard guard(lock);
          packets.push_back(packet);
        });
    Caller& caller = *room.callers[0];
    caller.Say("en", -20, 0, 1);
    if (caller.Start()) room.Run(0.5);
  }
  return packets;
}

class Attacker {
 public:
  explicit Attacker(const std::vector<RoomPacket>* packets) : packets_(*packets) {}

  RoomPacket Next() {
    RoomPacket packet = packets_[next_ = Chance(10) ? Below(packets_.size()) : next_ + 1];
    next_ = std::min(next_, packets_.size() - 2);
    packet.from = kFirstHostileUser + static_cast<uint32_t>(Below(kHostileUsers));
    packet.timestamp = timestamp_ += Chance(20) ? static_cast<uint32_t>(random_()) : 320;
    packet.sequence_number = number_ += Chance(20) ? static_cast<uint16_t>(random_()) : 1;
    std::vector<uint8_t>& data = packet.data;
    if (Chance(3)) packet.payload_type = static_cast<uint8_t>(random_());
    if (Chance(4)) data.resize(Below(Chance(5) ? 4000 : 60));
    if (Chance(4)) {
      for (uint8_t& byte : data) byte = static_cast<uint8_t>(random_());
    }
    for (size_t i = Below(4); i > 0 && !data.empty(); --i) {
      data[Below(Chance(2) ? std::min<size_t>(data.size(), 8) : data.size())] =
          static_cast<uint8_t>(random_());
    }
    return packet;
  }

 private:
  size_t Below(size_t limit) { return limit ? random_() % limit : 0; }
  bool Chance(size_t one_of) { return Below(one_of) == 0; }

  const std::vector<RoomPacket>& packets_;
  std::mt19937 random_{1};
  size_t next_ = 0;
  uint32_t timestamp_ = 0;
  uint16_t number_ = 0;
};

void Attack(int count, double seconds) {
  const std::vector<RoomPacket> packets = PacketsOfAllCodecs();
  ASSERT_GT(packets.size(), 100u);
  Ear ear;
  std::atomic<int> sent{0};
  double spoken = 0;
  int lost_blocks = 0;
  Sound said;
  {
    CallRoom room("{}", {16000, 16000}, {.delay_ms = 20});
    Caller &talker = *room.callers[0], &victim = *room.callers[1];
    talker.Say("en", -20, 0.5, 120);
    ASSERT_TRUE(talker.Start() && victim.Start());
    std::thread attack([&] {
      Attacker attacker(&packets);
      for (; sent < count; ++sent) {
        const RoomPacket packet = attacker.Next();
        victim.audio()->receivePacket(
            packet.from, packet.data.data(), static_cast<uint32_t>(packet.data.size()),
            packet.payload_type, packet.timestamp, packet.sequence_number);
        if (sent % (count / 100) == 0) std::this_thread::sleep_for(std::chrono::milliseconds(10));
      }
    });
    for (; spoken < seconds || sent < count; spoken += 1) room.Run(1);
    attack.join();
    said = talker.Said();
    lost_blocks = SimAudio_Gaps(victim.speaker.c_str());
  }
  // The whole time, in pieces in which the delay stays what it is.
  int understood = 0, pieces = 0;
  for (double from = 2; from + 3 < std::min(spoken, 119.0); from += 2, ++pieces) {
    understood += CompareSpeech(said, ear.heard, from, 2).is_understood;
  }
  printf("%d packets, %d of %d pieces understood, %d blocks lost to other programs\n", sent.load(),
         understood, pieces, lost_blocks);
  // With more than that, what was heard no longer lies behind what was said.
  if (lost_blocks < 50) {
    EXPECT_GE(understood, pieces * 9 / 10);
  }
}

TEST(HostilePackets, DoNotReachTheOthers) { Attack(20000, 8); }
TEST(HostilePackets, DISABLED_AMillion) { Attack(1000000, 60); }

}  // namespace
}  // namespace OrvanRTC
