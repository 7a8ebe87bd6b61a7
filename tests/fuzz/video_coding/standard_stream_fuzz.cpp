// Packets that a hostile peer makes by hand for the jitter buffer of the standard mode. After each
// kind of them a clean stream has to show its pictures again.
#include <gtest/gtest.h>

#include <atomic>
#include <functional>

#include "common/byte_order.h"
#include "tests/chat_engine/video/video_loop.h"

namespace OrvanRTC {
namespace {

constexpr uint8_t kKeyFrame = 1, kFirstPacket = 2;  // the payload's own header
constexpr int kWidth = 64, kHeight = 48;
constexpr int kMostPackets = 800;          // of a frame
constexpr int kOldPackets = 301;           // one more than are borne
constexpr uint32_t kFarAway = 0x80000000;  // neither newer nor older

// Packets that go on where the engine's own stream is.
class Attacker {
 public:
  // Reads the RTP header of a packet the engine sent itself: payload type without the marker bit,
  // sequence number, timestamp and source. The invented packets then continue that very stream.
  Attacker(VideoLoop* loop, const LoopedPacket& own) : loop_(loop), info_(own.info) {
    BigEndianReader reader(own.data);
    reader.Skip(1);
    payload_type_ = reader.Read8() & 0x7F;
    sequence_number_ = reader.Read16();
    timestamp = reader.Read32();
    ssrc_ = reader.Read32();
  }

  // Moves on by one sequence number per call, not per copy, so that copies arrive as true
  // duplicates.
  void Send(uint8_t header, size_t bytes, bool marked, int copies = 1) {
    ++sequence_number_;
    while (copies-- > 0) SendAs(sequence_number_, header, bytes, marked);
  }

  uint32_t timestamp;

 private:
  void SendAs(uint16_t sequence_number, uint8_t header, size_t bytes, bool marked) {
    // Twelve bytes of RTP header and one of the payload's own come before the filler. With bytes
    // at 0 the payload is therefore a single byte.
    std::vector<uint8_t> packet(13 + bytes, 0x55);
    BigEndianWriter writer(packet);
    // Version 2 of RTP, with no padding, extension or contributing sources.
    writer.Write8(0x80);
    writer.Write8(static_cast<uint8_t>(payload_type_ | (marked ? 0x80 : 0)));
    writer.Write16(sequence_number);
    writer.Write32(timestamp);
    writer.Write32(ssrc_);
    writer.Write8(header);
    // Points into the local packet, so it holds only until this function returns.
    info_.data = packet.data();
    info_.length = static_cast<uint16_t>(packet.size());
    loop_->engine->receiveNetPacket(VideoLoop::kFirstUser, &info_);
  }

  VideoLoop* const loop_;
  VideoPacketInfo info_;
  uint8_t payload_type_;
  uint16_t sequence_number_;
  uint32_t ssrc_;
};

// Whether a picture of this brightness comes through, at 30 a second.
bool ShowsPictures(VideoLoop* loop, uint8_t luma, int within_ms) {
  const int64_t end_ms = TickTime::NowMs() + within_ms;
  while (TickTime::NowMs() < end_ms) {
    loop->Push(kWidth, kHeight, luma);
    if (loop->WaitFor([&](const SeenPictures& seen) { return std::abs(seen.luma - luma) <= 2; },
                      33))
      return true;
  }
  return false;
}

TEST(StandardStreamFuzz, ShowsPicturesAgainAfterPacketsMadeByHand) {
  const struct {
    const char* name;
    std::function<void(Attacker&)> attack;
  } kCases[] = {
      {"one packet more than a frame may have",
       [](Attacker& attacker) {
         // Sends 801 packets with one timestamp. The marker is on the 800th, and the last one
         // comes behind the end of the frame.
         for (int i = 0; i <= kMostPackets; ++i) {
           attacker.Send(i == 0 ? kKeyFrame | kFirstPacket : kKeyFrame, 100, i == kMostPackets - 1);
         }
       }},
      {"a payload of one byte, twice",
       [](Attacker& attacker) {
         attacker.Send(kKeyFrame | kFirstPacket, 100, false);
         attacker.Send(kKeyFrame, 0, false, 2);
         attacker.Send(kKeyFrame, 100, true);
         attacker.Send(kKeyFrame, 0, false, 2);
       }},
      {"timestamps half the range apart",
       [](Attacker& attacker) {
         for (int i = 0; i < 50; ++i) {
           attacker.Send(kKeyFrame | kFirstPacket, 100, i & 1);
           // From a start of T the values run T + 0x80000001, T + 1, T + 0x80000001 and so on. One
           // more is added at every fifth packet, so that the stream does not swing between the
           // same two timestamps for good.
           attacker.timestamp += kFarAway + (i % 5 == 0 ? 1 : 0);
         }
       }},
      {"old packets without end",
       [](Attacker& attacker) {
         // One second back at the 90 kHz clock of RTP video. The sequence numbers still go
         // forward.
         attacker.timestamp -= 90000;
         for (int i = 0; i < kOldPackets; ++i) attacker.Send(kFirstPacket, 100, true);
       }},
      {"timestamp 0 in an empty frame",
       [](Attacker& attacker) {
         attacker.timestamp = 0;
         for (int i = 0; i < 50; ++i) attacker.Send(0, 0, false);
       }},
  };
  std::mutex lock;
  LoopedPacket newest{};
  const auto on_packet = [&](LoopedPacket& packet) {
    // The lock guards newest, which the packet hook writes and the test reads for each attack.
    std::lock_guard guard(lock);
    if (!packet.is_message) newest = packet;
    return true;
  };
  // Every other attack comes while a picture is being decoded.
  std::atomic<bool> attack_in_picture = false;
  std::function<void()> attack;
  const auto on_picture = [&](uint32_t, VideoFrameInfo&) {
    // The exchange lets one picture alone start the attack. It runs on a thread of its own, and
    // the join holds this hook until all its packets are in.
    if (attack_in_picture.exchange(false)) std::thread(attack).join();
  };
  VideoLoop loop(R"("standardVP8": true, "videoCodecIndex": 1)", {on_packet, on_picture});
  ASSERT_EQ(loop.engine->init(), 0);
  // The same size as the pictures that ShowsPictures pushes.
  ASSERT_EQ(loop.engine->setCodecResolution(kWidth, kHeight), 0);
  loop.Begin();
  uint8_t luma = 40;
  ASSERT_TRUE(ShowsPictures(&loop, luma, 5000));
  for (const bool in_picture : {false, true}) {
    for (const auto& test : kCases) {
      SCOPED_TRACE(test.name);
      std::unique_lock guard(lock);
      // Made anew for every case, because the engine's sequence numbers and timestamps have moved
      // on since the last one.
      Attacker attacker(&loop, newest);
      guard.unlock();
      // Refers to attacker and test, which end with this pass of the loop. It has to be set before
      // attack_in_picture, since the hook may call it as soon as the flag is true.
      attack = [&] { test.attack(attacker); };
      if (in_picture) {
        attack_in_picture = true;
        // The pictures pushed here set off the hook, and one of the new brightness must still come
        // through.
        ASSERT_TRUE(ShowsPictures(&loop, luma += 5, 2000));
        // A flag that is still set would mean that the attack never started.
        EXPECT_FALSE(attack_in_picture);
      } else {
        attack();
      }
      // The brightness rises by 5, more than the tolerance of 2, so an older picture is not taken
      // for a new one.
      ASSERT_TRUE(ShowsPictures(&loop, luma += 5, 2000)) << in_picture;
    }
  }
}

}  // namespace
}  // namespace OrvanRTC
