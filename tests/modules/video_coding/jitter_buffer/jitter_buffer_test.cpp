// Which frame comes next out of packets that are late, lost, repeated or made up.
#include <gtest/gtest.h>

#include "modules/video_coding/main/jitter_buffer/jitter_buffer.h"
#include "tests/modules/video_coding/jitter_buffer/received_packets.h"

namespace OrvanRTC {
namespace {

// Feeds packets to a jitter buffer and checks which frame it offers next and how it recovers from
// bad input. The helpers number frames from 0 and translate between that number, the timestamp and
// the sequence numbers, so the tests can speak of frame 2 or of its packet 1. Next just asks,
// whereas Decode takes the frame out and thereby moves on the point that later packets are
// measured against. A stream has to begin with a key frame, here and after each flush.
constexpr uint32_t kInterval = 6000;  // 15 pictures a second
constexpr int kPackets = 3;           // of each frame

class JitterBuffer : public ::testing::Test {
 protected:
  VCMFrameBufferResult Insert(const ReceivedPacket& packet) {
    bool retransmitted;
    const std::vector<uint8_t> payload = packet.Payload();
    return buffer_.InsertPacket(VCMPacket(payload, packet.Header()), &retransmitted);
  }
  // Frame i of a stream, whole or without one of its packets.
  static std::vector<ReceivedPacket> Packets(int i, bool key_frame = false) {
    // Frame 0 has timestamp 6000 and numbers 0 to 2, frame 1 has 12000 and 3 to 5. Next undoes
    // this: 12000 / 6000 - 1 is 1.
    return FrameOfPackets({.timestamp = kInterval * static_cast<uint32_t>(i + 1),
                           .number = static_cast<uint16_t>(kPackets * i),
                           .type = key_frame ? kVideoFrameKey : kVideoFrameDelta},
                          kPackets);
  }
  void InsertFrame(int i, bool key_frame = false, int without = -1) {
    const std::vector<ReceivedPacket> packets = Packets(i, key_frame);
    for (int p = 0; p < kPackets; ++p) {
      if (p != without) Insert(packets[static_cast<size_t>(p)]);
    }
  }

  // The next frame's number in the stream, or -1; `at_once` when nothing can come before it.
  int Next(bool* at_once = nullptr) {
    const std::optional<VCMNextFrame> next = buffer_.NextComplete({});
    if (!next) return -1;
    if (at_once) *at_once = next->follows_directly;
    return static_cast<int>(next->timestamp / kInterval) - 1;
  }
  // Takes the next frame out and gives it back at once, as a decoder would when it is done.
  // Returns -1 and takes nothing when no frame is ready.
  int Decode() {
    const int next = Next();
    if (next < 0) return -1;
    VCMFrameBuffer* const frame = buffer_.ExtractFrame(kInterval * static_cast<uint32_t>(next + 1));
    EXPECT_NE(frame, nullptr);
    buffer_.ReleaseFrame(frame);
    return next;
  }

  SettableClock clock_{1000};
  VCMJitterBuffer buffer_{&clock_, 1, 1, true};
};

TEST_F(JitterBuffer, KnowsWhetherAFrameHasOvertakenAnother) {
  InsertFrame(1);
  EXPECT_EQ(Next(), -1) << "a stream begins with a key frame";
  InsertFrame(0, true);
  EXPECT_EQ(Decode(), 0);
  EXPECT_EQ(Decode(), 1) << "it had waited for the key frame";

  // Frame 2 lacks number 7. Without picture ids the gap is borne, so frame 3 is offered, but not
  // as one that follows directly, since 2 may still become whole.
  InsertFrame(2, false, 1);
  InsertFrame(3);
  bool at_once = true;
  EXPECT_EQ(Next(&at_once), 3);
  EXPECT_FALSE(at_once);
  Insert(Packets(2)[1]);
  EXPECT_EQ(Next(&at_once), 2);
  EXPECT_TRUE(at_once);
  EXPECT_EQ(Decode(), 2);
  EXPECT_EQ(Decode(), 3);
}

// The picture ids run from 125 to 129, across 127, where ids of 7 bits would wrap. With ids the
// gap is not borne: frames 2 to 4 wait until number 4 completes frame 1.
TEST_F(JitterBuffer, ALateVp8PacketFreesAllThatWaited) {
  const auto insert = [this](int i, int without = -1) {
    const ReceivedPacket first = {.timestamp = kInterval * static_cast<uint32_t>(i + 1),
                                  .number = static_cast<uint16_t>(kPackets * i),
                                  .type = i == 0 ? kVideoFrameKey : kVideoFrameDelta,
                                  .codec = kRtpVideoVP8,
                                  .vp8 = {.pictureId = static_cast<int16_t>(125 + i)}};
    const std::vector<ReceivedPacket> packets = FrameOfPackets(first, kPackets);
    for (int p = 0; p < kPackets; ++p) {
      if (p != without) Insert(packets[static_cast<size_t>(p)]);
    }
    return packets;
  };
  insert(0);
  EXPECT_EQ(Decode(), 0);
  const std::vector<ReceivedPacket> late = insert(1, 1);
  for (const int i : {2, 3, 4}) insert(i);
  EXPECT_EQ(Next(), -1);
  Insert(late[1]);
  for (const int i : {1, 2, 3, 4}) EXPECT_EQ(Decode(), i);
}

TEST_F(JitterBuffer, NothingPassesADamagedKeyFrameButTheNextOne) {
  InsertFrame(0, true);
  EXPECT_EQ(Decode(), 0);
  // As long as nothing of frame 1 has come, frame 2 may be shown. Once frame 1 proves to be a key
  // frame with its end missing, the offer is withdrawn.
  InsertFrame(2);
  EXPECT_EQ(Next(), 2);
  InsertFrame(1, true, 2);
  InsertFrame(3);
  EXPECT_EQ(Next(), -1) << "both refer to what has not come";
  InsertFrame(5);
  InsertFrame(4, true);
  // A whole key frame needs nothing before it and may pass the damaged one. Next does not take it
  // out, so the late packet can still bring back the proper order from 1 to 5.
  EXPECT_EQ(Next(), 4);
  Insert(Packets(1, true)[2]);
  for (int i = 1; i <= 5; ++i) EXPECT_EQ(Decode(), i);

  // Here frame 8 is really taken out before 6 is repaired, which gives up 6 and also 7, which
  // depended on it.
  InsertFrame(6, true, 0);
  InsertFrame(7);
  InsertFrame(8, true);
  InsertFrame(9);
  EXPECT_EQ(Decode(), 8);
  EXPECT_EQ(Decode(), 9);
}

TEST_F(JitterBuffer, PaddingDoesNotDropPicturesThatItOvertook) {
  InsertFrame(0, true);
  EXPECT_EQ(Decode(), 0);
  const auto padding = [](int frame, uint16_t number) {
    return ReceivedPacket{.timestamp = kInterval * static_cast<uint32_t>(frame + 1),
                          .number = number,
                          .type = kFrameEmpty,
                          .bytes = 0};
  };
  // Number 9 comes right after frame 2, which ends with 8, but its timestamp is that of frame 5.
  // If it moved the decoded position on by its timestamp, frames 1 and 2 would be dropped as old.
  EXPECT_EQ(Insert(padding(5, 9)), kIncomplete);
  InsertFrame(1);
  EXPECT_EQ(Decode(), 1);
  InsertFrame(2);
  EXPECT_EQ(Decode(), 2);
  // After frame 2, number 10 leaves room for 9 and is held as incomplete; 9 itself leaves no room.
  EXPECT_EQ(Insert(padding(6, 10)), kIncomplete);
  EXPECT_EQ(Insert(padding(7, 9)), kNoError) << "nothing can come before it";
}

// Each of these once stopped the video for good.
TEST_F(JitterBuffer, GoesOnAfterImpossiblePackets) {
  const struct {
    const char* name;
    std::function<void(int frame)> send;
  } kCases[] = {
      {"one packet more than a frame may have",
       [this](int frame) {
         const ReceivedPacket first = Packets(frame)[0];
         // 800 packets are still accepted; the one after them is refused. Their numbers, 3 to 802,
         // also cover the 6 to 8 of the key frame that must get through afterwards.
         for (const ReceivedPacket& packet : FrameOfPackets(first, 800)) Insert(packet);
         ReceivedPacket one_more = first;
         one_more.number += 800;
         EXPECT_EQ(Insert(one_more), kSizeError);
       }},
      {"an empty payload twice in a frame",
       [this](int frame) {
         std::vector<ReceivedPacket> packets = Packets(frame);
         packets[1].bytes = 0;
         for (const ReceivedPacket& packet : packets) Insert(packet);
         EXPECT_EQ(Insert(packets[1]), kDuplicatePacket);
         EXPECT_EQ(Next(), frame);
       }},
      {"a packet behind the last one of a new frame",
       [this](int frame) {
         InsertFrame(frame);
         ReceivedPacket behind = Packets(frame)[2];
         // It has the timestamp of this frame but the number that the next frame begins with.
         ++behind.number;
         EXPECT_EQ(Insert(behind), kOutOfBoundsPacket);
       }},
      {"timestamps half the range apart",
       [this](int frame) {
         // Exactly 0x80000000 apart, neither of two timestamps is the newer one; the other two
         // values lie one tick to either side. Two packets of three leave these frames incomplete.
         for (const uint32_t far : {0x80000000u, 0x7FFFFFFFu, 0x80000001u}) {
           std::vector<ReceivedPacket> packets = Packets(frame);
           for (ReceivedPacket& packet : packets) packet.timestamp += far;
           Insert(packets[0]);
           Insert(packets[1]);
         }
       }},
  };
  // Each case uses four frames: a key frame, the troubled one, a key frame that must get through,
  // and a delta frame that shows the stream goes on. The first case takes 0 to 3, the second
  // begins at 4. Frames still usable before the second key frame are decoded first.
  int frame = 0;
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    buffer_.Flush();
    InsertFrame(frame, true);
    EXPECT_EQ(Decode(), frame);
    test.send(++frame);
    InsertFrame(++frame, true);
    while (Next() >= 0 && Next() < frame) Decode();
    EXPECT_EQ(Decode(), frame);
    InsertFrame(++frame);
    EXPECT_EQ(Decode(), frame);
    ++frame;
  }
}

TEST_F(JitterBuffer, FindsFramesHalfTheRangeApart) {
  std::vector<uint32_t> timestamps;
  // The products wrap: 0, 0x80000001, 2, 0x80000003 and so on, two groups half the range apart.
  // Comparing them pairwise with wrap gives no consistent order, so a search that relies on one
  // could miss a frame.
  for (uint32_t i = 0; i < 60; ++i) timestamps.push_back(i * 0x80000001u);
  // The first packets of all 60 frames come before any second one, so each second packet has to
  // find its frame among the 60.
  for (int packet = 0; packet < 2; ++packet) {
    for (size_t i = 0; i < timestamps.size(); ++i) {
      const std::vector<ReceivedPacket> frame =
          FrameOfPackets({.timestamp = timestamps[i] + 1,
                          .number = static_cast<uint16_t>(2 * i),
                          .type = kVideoFrameKey},
                         2);
      EXPECT_EQ(Insert(frame[static_cast<size_t>(packet)]),
                packet == 0 ? kIncomplete : kCompleteSession)
          << i;
    }
  }
}

TEST_F(JitterBuffer, BeginsAnewWhenOnlyOldPacketsCome) {
  const auto begin = [this] {
    buffer_.Flush();
    InsertFrame(100, true);
    EXPECT_EQ(Decode(), 100);
  };
  begin();
  // The clock stands still here, so the count alone brings the flush: 300 old packets are borne
  // and the next one flushes. It is counted as discarded too, hence 301.
  for (int i = 0; i < 300; ++i) ASSERT_EQ(Insert(Packets(50)[0]), kOldPacket);
  EXPECT_EQ(Insert(Packets(50)[0]), kFlushIndicator);
  EXPECT_EQ(buffer_.DiscardedPackets(), 301u);

  begin();  // a slow stream would take ages to send so many
  EXPECT_EQ(Insert(Packets(50)[0]), kOldPacket);
  // After more than 500 ms the second old packet is enough.
  clock_.AdvanceMs(501);
  EXPECT_EQ(Insert(Packets(51)[0]), kFlushIndicator);

  begin();
  EXPECT_EQ(Insert(Packets(99)[0]), kOldPacket);
  // New packets end the run of old ones, so the time counts afresh from the next old packet.
  InsertFrame(101);
  clock_.AdvanceMs(501);
  EXPECT_EQ(Insert(Packets(99)[1]), kOldPacket) << "new ones had come between";
}

TEST_F(JitterBuffer, RecyclesWhenItIsFull) {
  // With one packet each, the 300 frames can neither be decoded nor leave, and they fill the
  // buffer. The next packet makes room by dropping what lies before key frame 280, whose other two
  // packets must still find it.
  for (int i = 0; i < 300; ++i) ASSERT_EQ(Insert(Packets(i, i == 280)[0]), kIncomplete);
  EXPECT_EQ(Insert(Packets(300)[0]), kIncomplete);
  // What lay before the key frame has gone.
  EXPECT_EQ(Insert(Packets(280, true)[1]), kIncomplete);
  EXPECT_EQ(Insert(Packets(280, true)[2]), kCompleteSession);
  EXPECT_EQ(Decode(), 280);
}

TEST_F(JitterBuffer, KeepsItsMemoryInBounds) {
  size_t most = 0;
  for (int i = 0; i < 80; ++i) {
    ReceivedPacket first = Packets(i)[0];
    // Each frame has two packets of 900000 bytes, so 80 frames would need 144 MB. As delta frames
    // without a key frame they are never decoded, and memory falls just when the buffer throws
    // some away.
    first.number = 0;
    first.bytes = 900000;
    for (const ReceivedPacket& packet : FrameOfPackets(first, 2)) Insert(packet);
    most = std::max(most, buffer_.MemoryBytes());
  }
  EXPECT_LT(most, 64u << 20);
  EXPECT_GT(most, 50u << 20) << "the test fills nothing";
  InsertFrame(80, true);
  EXPECT_EQ(Decode(), 80);
}

TEST_F(JitterBuffer, ReportsRatesAndCounts) {
  uint32_t frame_rate, bitrate;
  const auto second = [&](int frames) {
    static int next = 0;
    for (int i = 0; i < frames; ++i, ++next) {
      InsertFrame(next, next % 10 == 0);
      Decode();
    }
    clock_.AdvanceMs(1000);
    buffer_.IncomingRateStatistics(&frame_rate, &bitrate);
  };
  second(15);
  // The 15 frames are averaged with a rate of 0 before them: 7.5, cut to 7. The bit rate is not
  // averaged: 15 frames of 3 packets of 100 bytes are 36000 bits.
  EXPECT_EQ(frame_rate, 7u) << "half of it is the time before";
  EXPECT_EQ(bitrate, 15u * kPackets * 100 * 8);
  second(15);
  EXPECT_EQ(frame_rate, 15u);
  clock_.AdvanceMs(500);
  buffer_.IncomingRateStatistics(&frame_rate, &bitrate);
  EXPECT_EQ(frame_rate, 15u) << "asked again too early";
  // A period without frames reports 0 at once, not the half of the 15 before.
  second(0);
  EXPECT_EQ(frame_rate, 0u);
  const VCMFrameCount count = buffer_.FrameStatistics();
  // Of frames 0 to 29, the key frames are 0, 10 and 20.
  EXPECT_EQ(count.key_frames, 3u);
  EXPECT_EQ(count.delta_frames, 27u);
}

}  // namespace
}  // namespace OrvanRTC
