// Damaged and made-up packets in a running call with voice and pictures. They must neither harm the
// engine nor reach what is heard and seen of somebody else.
// A million runs by hand, in the address-sanitized build: --gtest_also_run_disabled_tests
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdlib>
#include <fstream>
#include <random>
#include <thread>

#include "call_room.h"
#include "platform/sim_audio.h"
#include "tests/chat_engine/video/packet_loop.h"
#include "tests/fuzz/hostile_video.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kGoodUser = 1, kFirstHostileUser = 100;
constexpr uint32_t kHostileUsers = 5;

// Hears the good user before all are mixed.
class Ear final : public AudioFrameObserver {
 public:
  // Registers itself for the whole process, not for one engine. It must be made before the engines
  // whose sound it is to hear and outlive them, as Attack arranges.
  Ear() { registerAudioFrameObserver(this); }
  ~Ear() { registerAudioFrameObserver(nullptr); }
  bool OnRecordedFrame(AudioFrameInfo&) override { return true; }
  bool OnPlayoutFrame(AudioFrameInfo&) override { return true; }
  bool OnUserFrame(uint32_t uid, AudioFrameInfo& frame) override {
    // Sound of other users is passed on but not kept, so noise from made-up packets cannot spoil
    // or improve the comparison.
    if (uid != kGoodUser) return true;
    if (heard.samples.empty()) {
      // Begins with the first packet. So that it still lies behind what was said:
      heard.rate = frame.sample_rate_hz;
      // Puts 0.7 s of silence in front, 11200 samples at 16 kHz.
      heard.samples.resize(static_cast<size_t>(heard.rate * 7 / 10));
    }
    heard.samples.insert(heard.samples.end(), frame.samples,
                         frame.samples + frame.samples_per_channel);
    return true;
  }
  Sound heard;  // read it after the call
};

// Compares the pictures that come back with what was before the camera. It outlives the engine.
class Mirror final : public PacketLoop, public VideoFrameObserver {
 public:
  Mirror() : PacketLoop([this](const LoopedPacket& packet) { return Note(packet); }) {
    registerVideoFrameObserver(this);
  }
  // The loop ends before the lock and the list that its callback uses are destroyed.
  ~Mirror() {
    End();
    registerVideoFrameObserver(nullptr);
  }

  bool OnCaptureVideoFrame(VideoFrameInfo* frame) override {
    std::lock_guard guard(lock_);
    // Holds just the latest picture, against which whatever is shown next is compared.
    captured_ = LookAt(*frame);
    return true;
  }
  bool OnRenderVideoFrame(uint32_t uid, VideoFrameInfo* frame) override {
    // Pictures of the hostile users are not judged. What counts is whether they disturb those of
    // the first user.
    if (uid != kFirstUser) return true;
    const Sight shown = LookAt(*frame);
    std::lock_guard guard(lock_);
    // Adds up the differences at the 96 points. A picture is right if they average less than 12
    // steps of brightness, so if the sum is below 1152.
    int difference = 0;
    for (size_t i = 0; i < shown.size(); ++i) difference += std::abs(shown[i] - captured_[i]);
    // Something moves in a part of the scene.
    ++(difference < 12 * static_cast<int>(shown.size()) ? right_ : wrong_);
    return true;
  }

  std::vector<LoopedPacket> Recorded() {
    std::lock_guard guard(lock_);
    return recorded_;
  }
  // Pictures since the last time that showed the scene, and those that showed something else.
  std::pair<int, int> TakePictures() {
    std::lock_guard guard(lock_);
    // Reads and clears both counters under one lock, so no picture is lost or counted twice.
    return {std::exchange(right_, 0), std::exchange(wrong_, 0)};
  }

 private:
  using Sight = std::array<uint8_t, 12 * 8>;

  // Takes the brightness in the middle of each cell of a grid of 12 by 8. Positions are fractions
  // of the picture, so pictures of different sizes can be compared. In one 320 wide they run from
  // column 13 to 306.
  static Sight LookAt(const VideoFrameInfo& frame) {
    Sight sight;
    for (int i = 0; i < 12 * 8; ++i) {
      const int x = (2 * (i % 12) + 1) * frame.width / 24,
                y = (2 * (i / 12) + 1) * frame.height / 16;
      sight[static_cast<size_t>(i)] = frame.y[y * frame.y_stride + x];
    }
    return sight;
  }

  // False for messages to the hostile users.
  bool Note(const LoopedPacket& packet) {
    std::lock_guard guard(lock_);
    // The first 400 packets are enough as material for the made-up ones; later ones are just
    // passed on.
    if (recorded_.size() < 400) recorded_.push_back(packet);
    return packet.uid == kFirstUser;
  }

  std::mutex lock_;  // guards the following
  std::vector<LoopedPacket> recorded_;
  Sight captured_{};
  int right_ = 0, wrong_ = 0;
};

int64_t MemoryMb() {
  int64_t pages = 0;
  // Reads two numbers into the same variable and keeps the second, the resident pages. With pages
  // of 4 KB, 256 of them are a megabyte.
  std::ifstream("/proc/self/statm") >> pages >> pages;
  return pages / 256;
}

// Collects genuine packets by running a short call with each codec in turn, as raw material to be
// damaged.
std::vector<RoomPacket> PacketsOfAllCodecs() {
  std::vector<RoomPacket> packets;
  for (const char* codec : {"SILKWB", "OPUS", "OPUSFB", "ZELK", "G722", "G7221c", "TALV", "L16"}) {
    // Declared before the room, so it still exists while the room ends and may yet deliver
    // packets.
    std::mutex lock;
    CallRoom room(
        R"({"audioEngine": {"applicationMode": 1, "codec": ")" + std::string(codec) + "\"}}",
        {16000}, {}, [&](const RoomPacket& packet) {
          std::lock_guard guard(lock);
          packets.push_back(packet);
        });
    Caller& caller = *room.callers[0];
    caller.Say("en", -20, 0, 1);
    // A codec that does not start adds nothing. The total is checked where the packets are used.
    if (caller.Start()) room.Run(0.5);
  }
  return packets;
}

class Attacker {
 public:
  // Keeps a reference to the packets, not a copy: they must outlive this object, and there must be
  // at least two.
  explicit Attacker(const std::vector<RoomPacket>* packets) : packets_(*packets) {}

  RoomPacket Next() {
    // Goes through the packets in order, so that a decoder gets runs of one codec, and jumps
    // elsewhere one time in ten.
    RoomPacket packet = packets_[next_ = Chance(10) ? Below(packets_.size()) : next_ + 1];
    // Keeps the next step within the list: of 200 packets the position ends at 198 at most, and
    // the step leads to 199.
    next_ = std::min(next_, packets_.size() - 2);
    packet.from = kFirstHostileUser + static_cast<uint32_t>(Below(kHostileUsers));
    // Mostly steps on as a real stream would, with a wild leap one time in twenty. The running
    // values are shared by the hostile users, so each of them also sees gaps.
    packet.timestamp = timestamp_ += Chance(20) ? static_cast<uint32_t>(random_()) : 320;
    packet.sequence_number = number_ += Chance(20) ? static_cast<uint16_t>(random_()) : 1;
    std::vector<uint8_t>& data = packet.data;
    if (Chance(3)) packet.payload_type = static_cast<uint8_t>(random_());
    // One packet in four is cut or lengthened with zeros, mostly to below 60 bytes, at times up to
    // 3999. It may become empty, which is a case worth sending.
    if (Chance(4)) data.resize(Below(Chance(5) ? 4000 : 60));
    if (Chance(4)) {
      for (uint8_t& byte : data) byte = static_cast<uint8_t>(random_());
    }
    // Changes up to three bytes, half of the time among the first eight, so that damage often hits
    // the start of the packet while the rest stays plausible.
    for (size_t i = Below(4); i > 0 && !data.empty(); --i) {
      data[Below(Chance(2) ? std::min<size_t>(data.size(), 8) : data.size())] =
          static_cast<uint8_t>(random_());
    }
    return packet;
  }

 private:
  // A limit of 0 gives 0 and avoids a division by zero.
  size_t Below(size_t limit) { return limit ? random_() % limit : 0; }
  bool Chance(size_t one_of) { return Below(one_of) == 0; }

  const std::vector<RoomPacket>& packets_;
  // The fixed seed makes the packets the same in each run, so a failure can be repeated.
  std::mt19937 random_{1};
  size_t next_ = 0;
  uint32_t timestamp_ = 0;
  uint16_t number_ = 0;
};

void Attack(const std::string& profile, int count, double seconds) {
  const std::vector<RoomPacket> packets = PacketsOfAllCodecs();
  ASSERT_GT(packets.size(), 100u);
  // Both observers stand outside the block with the room, so they outlive the engines that call
  // them.
  Ear ear;
  Mirror mirror;
  std::atomic<int> sent{0};
  double spoken = 0;
  int seconds_seen = 0, wrong_pictures = 0;
  Sound said;
  {
    CallRoom room(profile, {16000, 16000}, {.delay_ms = 20});
    Caller &talker = *room.callers[0], &victim = *room.callers[1];
    ASSERT_EQ(victim.engine->EnableVideo(), 0);
    VideoEngine* const video = victim.engine->GetVideoEngine();
    video->setCodecResolution(320, 180);
    video->setHostVideoTransport(&mirror);
    mirror.Begin(video);
    ASSERT_EQ(video->startCapture(nullptr), 0);
    talker.Say("en", -20, 0.5, 120);
    ASSERT_TRUE(talker.Start() && victim.Start());
    // Two undisturbed seconds first. They supply the video packets that are damaged later and let
    // voice and pictures get going.
    room.Run(2);
    spoken = 2;
    const std::vector<LoopedPacket> recorded = mirror.Recorded();
    ASSERT_FALSE(recorded.empty());
    // Forgets the pictures of the undisturbed start.
    mirror.TakePictures();
    std::thread attack([&] {
      Attacker attacker(&packets);
      HostileVideo video_attacker(video, recorded, 1);
      for (; sent < count; ++sent) {
        // Voice and video take turns. The halved count moves the video on to the next hostile
        // user: packet 1 comes from user 100, packet 3 from 101 and packet 11 from 100 again.
        if (sent % 2 == 0) {
          const RoomPacket packet = attacker.Next();
          victim.audio()->receivePacket(
              packet.from, packet.data.data(), static_cast<uint32_t>(packet.data.size()),
              packet.payload_type, packet.timestamp, packet.sequence_number);
        } else {
          video_attacker.Send(kFirstHostileUser + static_cast<uint32_t>(sent / 2) % kHostileUsers);
        }
        // A hundred short pauses spread over the run, after every 200 packets of 20000. The count
        // must be at least 100, or the divisor would be 0.
        if (sent % (count / 100) == 0) std::this_thread::sleep_for(std::chrono::milliseconds(10));
      }
    });
    // Goes on until both the time has passed and the last packet is sent, so a slow machine makes
    // the call longer rather than the attack smaller.
    for (int i = 0; spoken < seconds || sent < count; spoken += 1, ++i) {
      room.Run(1);
      video->checkRemoteUsers();
      const auto [right, wrong] = mirror.TakePictures();
      seconds_seen += right > 0;
      wrong_pictures += wrong;
      if (i % 10 == 0) {
        printf("%d packets, %d pictures in this second, %d MB\n", sent.load(), right,
               static_cast<int>(MemoryMb()));
      }
    }
    // The thread uses the victim's engine and must have ended before the room goes.
    attack.join();
    mirror.End();
    said = talker.Said();
  }
  // The whole time, in pieces in which the delay stays what it is.
  int understood = 0, pieces = 0;
  // Pieces that are too near the end of the call or of the 120 s of speech are left out. If 8 s
  // were spoken, two pieces are judged, from 2 and from 4 s.
  for (double from = 2; from + 3 < std::min(spoken, 119.0); from += 2, ++pieces) {
    understood += CompareSpeech(said, ear.heard, from, 2).is_understood;
  }
  printf("%d packets, %d of %d pieces understood, pictures in %d of %.0f seconds, %d wrong ones\n",
         sent.load(), understood, pieces, seconds_seen, spoken - 2, wrong_pictures);
  // Integer arithmetic: of ten pieces nine must be understood, of two pieces one.
  EXPECT_GE(understood, pieces * 9 / 10);
  // A second counts as seen if at least one right picture came in it. Missing pictures are
  // forgiven up to a fifth of the time, but a single wrong one is not.
  EXPECT_GE(seconds_seen, (spoken - 2) * 8 / 10);
  EXPECT_EQ(wrong_pictures, 0);
}

constexpr char kOwnMode[] = "{}";
constexpr char kStandardMode[] = R"({"audioEngine": {"standardVP8": true}})";

TEST(HostilePackets, DoNotReachTheOthers) { Attack(kOwnMode, 20000, 8); }
TEST(HostilePackets, DISABLED_AMillion) { Attack(kOwnMode, 1000000, 60); }
TEST(HostilePackets, DISABLED_AMillionInTheStandardMode) { Attack(kStandardMode, 1000000, 60); }

}  // namespace
}  // namespace OrvanRTC
