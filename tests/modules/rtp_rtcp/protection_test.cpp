// RED and ULPFEC, from the sender's packets to what the receiver repairs.
#include <gtest/gtest.h>

#include <bit>

#include "modules/rtp_rtcp/protection/producer_fec.h"
#include "tests/modules/rtp_rtcp/protected_stream.h"
#include "tests/modules/rtp_rtcp/receive_side.h"

namespace OrvanRTC {
namespace {

using Bytes = std::vector<uint8_t>;
using Fec = ForwardErrorCorrection;
using MediaPackets = std::vector<std::shared_ptr<Fec::Packet>>;

// Tests loss protection from the bottom up: the packets and masks of the generator, the grouping
// of frames, the unpacking of RED, and last the way from a sending module to a receiving one. The
// lower tests build RTP packets by hand, drop some and let a fresh decoder restore them, comparing
// every repair with what was sent. The upper ones drop packets of a real stream and look for the
// whole frame in the payloads that come out. Random choices start from fixed seeds, so a failure
// can be repeated.
std::shared_ptr<Fec::Packet> MediaPacket(uint16_t sequence_number, size_t length) {
  Bytes packet(length, static_cast<uint8_t>(sequence_number * 31));
  packet[0] = 0x80;
  packet[1] = 100;
  packet[2] = static_cast<uint8_t>(sequence_number >> 8);
  packet[3] = static_cast<uint8_t>(sequence_number);
  // One SSRC, zero, for all packets. The bound keeps a packet of 11 bytes, which one test needs,
  // inside its buffer.
  for (size_t i = 8; i < std::min<size_t>(length, 12); ++i) packet[i] = 0;
  if (length > 12) packet[length - 1] = static_cast<uint8_t>(length);
  return Fec::CopyPacket(packet);
}

// Loses the packets at `lost`, numbered as sent, and answers how many came back as they were.
int Repaired(const MediaPackets& media, std::span<const Fec::Packet* const> fec_packets,
             const std::vector<size_t>& lost) {
  Fec decoder(0);
  std::vector<Fec::ReceivedPacket> received;
  std::vector<Fec::RecoveredPacket> recovered;
  uint16_t number = 0;
  const auto sequence_number = [](const Fec::Packet& packet) {
    return static_cast<uint16_t>(packet.data[2] << 8 | packet.data[3]);
  };
  for (size_t i = 0; i < media.size(); ++i) {
    // Read before the loss is decided, so that protection packets are numbered behind the last
    // media packet even if that one is lost: with 17 lost, the first of them is 18.
    number = sequence_number(*media[i]);
    if (std::find(lost.begin(), lost.end(), i) != lost.end()) continue;
    received.push_back({number, 0, false, media[i]});
  }
  for (const Fec::Packet* fec : fec_packets) {
    // Wraps like the sender's numbers: behind 65534, 65535 and 0 come 1, 2 and 3.
    received.push_back({++number, 0, true, Fec::CopyPacket(fec->Bytes())});
  }
  decoder.DecodeFEC(&received, &recovered);
  int repaired = 0;
  for (const Fec::RecoveredPacket& packet : recovered) {
    // Packets that simply arrived come out of the decoder as well and are no repairs.
    if (!packet.was_recovered) continue;
    const auto same = [&](const std::shared_ptr<Fec::Packet>& one) {
      return sequence_number(*one) == packet.sequence_number &&
             std::ranges::equal(one->Bytes(), packet.packet->Bytes());
    };
    EXPECT_TRUE(std::any_of(media.begin(), media.end(), same)) << packet.sequence_number;
    ++repaired;
  }
  return repaired;
}

TEST(Ulpfec, ProtectsPacketsOfAnyLengthWithGapsBetweenTheirNumbers) {
  // The factor counts in 256ths of the media packets: three at 255 make 2.99 and get 3, four at 26
  // make 0.41 and still get 1, and only 0 gives none. A short mask spans 16 sequence numbers and a
  // long one 48, gaps included: 10 to 31 needs the long one though it is four packets. 80 lies
  // more than 48 behind 10, so it stays unprotected and the short mask does for the other two.
  const struct {
    const char* name;
    std::vector<int> numbers;
    int factor;
    size_t fec_packets;
    bool long_mask;
    std::vector<size_t> lost;
    int repaired;
  } cases[] = {
      {"one", {5}, 255, 1, false, {0}, 1},
      {"smallest factor", {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}, 1, 1, false, {6}, 1},
      {"no factor", {1, 2, 3}, 0, 0, false, {1}, 0},
      {"over the wrap, one repair makes the other possible",
       {65534, 65535, 0},
       255,
       3,
       false,
       {0, 1},
       2},
      {"two lost, one protection packet", {1, 2, 3, 4}, 26, 1, false, {0, 1}, 0},
      {"a gap", {10, 11, 14}, 80, 1, false, {2}, 1},
      {"a gap that needs the long mask", {10, 11, 30, 31}, 64, 1, true, {2}, 1},
      {"a packet behind the mask", {10, 11, 80}, 255, 3, false, {0, 1}, 2},
      {"17", {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17}, 20, 1, true, {16}, 1},
  };
  for (const auto& one : cases) {
    MediaPackets media;
    for (const int number : one.numbers) {
      // The size is read before the packet is added, so lengths go 12, 92, 172 and on to 1292 for
      // the 17th. The first is a bare header without payload.
      media.push_back(MediaPacket(static_cast<uint16_t>(number), 12 + media.size() * 80));
    }
    Fec generator(0);
    std::vector<const Fec::Packet*> fec_packets;
    ASSERT_EQ(generator.GenerateFEC(media, one.factor, 0, false, kFecMaskRandom, &fec_packets), 0);
    ASSERT_EQ(fec_packets.size(), one.fec_packets) << one.name;
    if (!fec_packets.empty()) {
      // Bit 0x40 announces the long mask; the bit above it must be clear in either case.
      EXPECT_EQ(fec_packets[0]->data[0] & 0xC0, one.long_mask ? 0x40 : 0) << one.name;
    }
    EXPECT_EQ(Repaired(media, fec_packets, one.lost), one.repaired) << one.name;
  }
}

TEST(Ulpfec, RefusesWhatItCannotProtect) {
  const struct {
    size_t count, length;
    // One fault a row: no packets, one more than 48, packets too long, packets shorter than the 12
    // bytes of an RTP header, more important packets than there are, and a negative number of
    // them.
    int important;
  } cases[] = {{0, 0, 0}, {49, 100, 0}, {2, 1355, 0}, {2, 11, 0}, {2, 100, 3}, {2, 100, -1}};
  for (const auto& one : cases) {
    MediaPackets media;
    for (size_t i = 0; i < one.count; ++i) {
      media.push_back(MediaPacket(static_cast<uint16_t>(i), one.length));
    }
    std::vector<const Fec::Packet*> fec_packets;
    EXPECT_EQ(Fec(0).GenerateFEC(media, 128, one.important, true, kFecMaskRandom, &fec_packets),
              -1);
  }
}

TEST(Ulpfec, MasksRepairWhatTheyShould) {
  const auto repaired_share = [](FecMaskType type, int media, int fec, int losses) {
    const PacketMask& mask = GetPacketMask(type, media, fec);
    std::mt19937 random(3);
    int whole = 0;
    constexpr int kTrials = 4000;
    for (int trial = 0; trial < kTrials; ++trial) {
      // Drawn until enough different bits are set, as the same packet may be drawn twice. This
      // would never end with more losses than media packets.
      uint64_t lost = 0;
      while (std::popcount(lost) < losses) lost |= MaskBit(static_cast<int>(random() % media));
      // Repairs as a decoder would: a row with exactly one lost packet gives it back. That may
      // leave another row with a single loss, so the rows are gone through until a pass changes
      // nothing. With A and B lost, a row of A alone frees A, and then a row of both frees B.
      for (uint64_t before = 0; lost != before;) {
        before = lost;
        for (const uint64_t row : mask) {
          if (std::popcount(row & lost) == 1) lost &= ~row;
        }
      }
      whole += lost == 0;
    }
    return 100.0 * whole / kTrials;
  };
  // Ten and five are also what ProtectedStream sends, so the test of any two losses further down
  // rests on this share being complete.
  EXPECT_EQ(repaired_share(kFecMaskRandom, 10, 5, 2), 100);
  EXPECT_GE(repaired_share(kFecMaskRandom, 24, 12, 6), 95);
  EXPECT_GE(repaired_share(kFecMaskRandom, 48, 12, 5), 97);
  for (int media = 1; media <= 48; media += 3) {
    for (int fec = 1; fec <= media; fec += 2) {
      // Starts at the most packets a row can cover, so the first row always replaces it.
      int emptiest = 48, fullest = 0;
      for (const uint64_t row : GetPacketMask(kFecMaskRandom, media, fec)) {
        emptiest = std::min(emptiest, std::popcount(row));
        fullest = std::max(fullest, std::popcount(row));
      }
      // No protection packet may be wasted on an empty row, and the load must be spread evenly, to
      // within two packets.
      EXPECT_TRUE(emptiest > 0 && fullest - emptiest <= 2) << media << " " << fec;
    }
  }
  // A burst as long as there are protection packets.
  for (int first = 0; first + 4 <= 12; ++first) {
    MediaPackets media;
    for (uint16_t i = 0; i < 12; ++i) media.push_back(MediaPacket(i, 200));
    Fec generator(0);
    std::vector<const Fec::Packet*> fec_packets;
    // 12 * 85 / 256 is 3.98, which gives the four protection packets expected below.
    generator.GenerateFEC(media, 85, 0, false, kFecMaskBursty, &fec_packets);
    ASSERT_EQ(fec_packets.size(), 4u);
    // The start runs from 0 to 8, so every run of four neighbours among the twelve is tried.
    const size_t at = static_cast<size_t>(first);
    EXPECT_EQ(Repaired(media, fec_packets, {at, at + 1, at + 2, at + 3}), 4) << first;
  }
}

TEST(Ulpfec, ImportantPacketsSurviveWhatOthersDoNot) {
  MediaPackets media;
  for (uint16_t i = 0; i < 20; ++i) media.push_back(MediaPacket(i, 200));
  // One of the four important packets is lost with six others, far more than can be repaired.
  const auto important_repaired = [&](bool unequal) {
    Fec generator(0);
    std::vector<const Fec::Packet*> fec_packets;
    generator.GenerateFEC(media, 52, 4, unequal, kFecMaskRandom, &fec_packets);
    EXPECT_EQ(fec_packets.size(), 4u);
    std::mt19937 random(5);
    int count = 0;
    for (int trial = 0; trial < 200; ++trial) {
      // Braces make this a list of one index from 0 to 3, not a size. The six that follow come
      // from 4 to 19 and may repeat, so sometimes fewer than seven different packets are lost.
      std::vector<size_t> lost{random() % 4};
      while (lost.size() < 7) lost.push_back(4 + random() % 16);
      // A trial counts once, however many packets came back.
      count += Repaired(media, fec_packets, lost) > 0;
    }
    return count;
  };
  EXPECT_EQ(important_repaired(true), 200);
  EXPECT_LT(important_repaired(false), 150);
}

TEST(ProducerFec, GroupsFramesUntilProtectionPaysOff) {
  const struct {
    const char* name;
    FecProtectionParams parameters;
    int packets_a_frame;
    int frames;  // until protection comes
  } cases[] = {
      {"single frames", {81, false, 1, kFecMaskRandom}, 1, 1},
      {"small frames wait for four packets", {81, false, 9, kFecMaskRandom}, 1, 4},
      {"larger ones for five", {81, false, 9, kFecMaskRandom}, 2, 3},
      {"as many frames as allowed", {81, false, 3, kFecMaskRandom}, 1, 3},
      {"little protection: until it is not too much", {10, false, 48, kFecMaskRandom}, 1, 5},
      {"none", {0, false, 1, kFecMaskRandom}, 1, 0}};
  for (const auto& one : cases) {
    ProducerFec producer(0);
    producer.SetFecParameters(one.parameters, 0);
    uint16_t number = 0;
    int frame = 0;
    // The limit ends the case that never gets protection; it lies above all the counts expected.
    while (!producer.FecAvailable() && frame < 10) {
      ++frame;
      for (int i = 1; i <= one.packets_a_frame; ++i) {
        auto packet = MediaPacket(number++, 100);
        // The call passes no frame boundary, so the marker on the last packet is what ends a frame
        // for the producer.
        if (i == one.packets_a_frame) packet->data[1] |= 0x80;
        EXPECT_EQ(producer.AddRtpPacketAndGenerateFec(packet->Bytes(), 12), 0);
      }
    }
    EXPECT_EQ(producer.FecAvailable() ? frame : 0, one.frames) << one.name;
    while (producer.FecAvailable()) {
      const Bytes red = producer.GetFecPacket(116, 117, 0xABCD);
      EXPECT_EQ(Bytes(red.begin(), red.begin() + 4), (Bytes{0x80, 116, 0xAB, 0xCD}));
      // The first byte behind the RTP header is the block's payload type. Its high bit is clear,
      // so no other block follows.
      EXPECT_EQ(red[12], 117);
    }
  }
}

// Always the same RTP header, with the marker set and sequence number 9, so that only the RED part
// differs between cases.
Bytes Red(const Bytes& behind_header) {
  Bytes packet{0x80, 116 | 0x80, 0, 9, 0, 0, 0, 1, 0, 0, 0, 77};
  for (const uint8_t byte : behind_header) packet.push_back(byte);
  return packet;
}

TEST(FecReceiver, TakesRedApart) {
  struct Owner : RtpData {
    int32_t OnPayloadData(std::span<const uint8_t>, const ReceivedRtpHeader&) override { return 0; }
    bool OnRecoveredPacket(std::span<const uint8_t> packet) override {
      last.assign(packet.begin(), packet.end());
      return accepts;
    }
    Bytes last;
    bool accepts = true;
  };
  // A first byte with 0x80 opens a block header of four bytes: payload type, 14 bits of timestamp
  // offset and 10 bits of length. So 0, 0, 2 means no offset and two bytes, here 7 and 8, while
  // 0x10 in the third byte makes an offset of 4, which is refused. A length of 0 hands on all that
  // follows the four bytes as media.
  const struct {
    const char* name;
    Bytes behind_header;
    int32_t result;
    Bytes media;  // its payload; empty: none
  } cases[] = {
      {"media", {100, 1, 2, 3}, 0, {1, 2, 3}},
      {"nothing", {}, -1, {}},
      {"empty protection", {117}, 0, {}},
      {"media, then protection", {0x80 | 100, 0, 0, 2, 117, 7, 8, 9, 9}, 0, {7, 8}},
      {"an empty first block", {0x80 | 100, 0, 0, 0, 7, 8}, 0, {7, 8}},
      {"timestamp offset", {0x80 | 100, 0, 0x10, 2, 117, 7, 8}, -1, {}},
      {"three blocks", {0x80 | 100, 0, 0, 1, 0x80 | 100, 0, 0, 1, 117, 7, 8}, -1, {}},
      {"block longer than the packet", {0x80 | 100, 0, 0, 9, 117, 7, 8}, -1, {}},
      {"headers alone", {0x80 | 100, 0, 0}, -1, {}},
      {"RED inside RED", {116, 100, 1, 2}, -1, {}},
      {"too long", Bytes(1400, 100), -1, {}},
  };
  for (const auto& one : cases) {
    Owner owner;
    const auto receiver = FecReceiver::Create(0, &owner);
    const Bytes packet = Red(one.behind_header);
    RTPHeader header;
    ASSERT_TRUE(ParseRtpHeader(packet, nullptr, &header));
    EXPECT_EQ(receiver->AddReceivedRedPacket(header, packet, 117), one.result) << one.name;
    EXPECT_EQ(receiver->ProcessReceivedFec(), 0);
    if (one.media.empty()) {
      EXPECT_TRUE(owner.last.empty()) << one.name;
    } else {
      ASSERT_GE(owner.last.size(), 12u) << one.name;
      EXPECT_EQ(Bytes(owner.last.begin() + 12, owner.last.end()), one.media) << one.name;
      // The marker comes from the RED packet's own header, the payload type from the block inside.
      EXPECT_EQ(owner.last[1], 0x80 | 100) << one.name;
    }
    // What the owner refuses is not offered again.
    owner.accepts = false;
    // Runs after every row, so a receiver that has just refused a broken packet must still take a
    // good one. It carries sequence number 9 again and reaches the owner all the same.
    receiver->AddReceivedRedPacket(header, Red({100, 5}), 117);
    EXPECT_EQ(receiver->ProcessReceivedFec(), -1);
    EXPECT_EQ(receiver->ProcessReceivedFec(), 0);
  }
}

// The whole way: of every frame another two packets get lost.
TEST(Protection, AnyTwoLossesOfAFrameAreRepaired) {
  ProtectedStream stream;
  std::vector<Bytes> payloads;
  ReceiveSide receive_side([&](std::span<const uint8_t> payload, const ReceivedRtpHeader&) {
    payloads.emplace_back(payload.begin(), payload.end());
    return 0;
  });
  // Each pair of the ten media packets once, 45 frames in all; protection packets are never
  // dropped.
  for (size_t first = 0; first < ProtectedStream::kMediaPackets; ++first) {
    for (size_t second = first + 1; second < ProtectedStream::kMediaPackets; ++second) {
      const auto& packets = stream.SendFrame();
      ASSERT_EQ(packets.size(), 15u);
      payloads.clear();
      size_t media = 0;
      for (const SentPacket& packet : packets) {
        EXPECT_EQ(packet.PayloadType(), 116);
        // Byte 12 is the payload type inside RED, 100 for media. `media` is raised only
        // afterwards, so here it is the packet's index from 0.
        const bool lost = packet.data[12] == 100 && (media == first || media == second);
        media += packet.data[12] == 100;
        // For a lost packet the right side is not evaluated, and that is what drops it.
        EXPECT_TRUE(lost || receive_side.Receive(packet.data));
      }
      EXPECT_TRUE(IsWhole(stream.Frame(), payloads)) << first << " " << second;
      // A repaired packet must come out once, not in addition to one already delivered.
      EXPECT_EQ(payloads.size(), ProtectedStream::kMediaPackets);
    }
  }
}

// As many as are stored, with numbers far ahead of the stream.
TEST(Protection, InventedPacketsDoNotEndTheRepair) {
  ProtectedStream stream;
  std::vector<Bytes> payloads;
  ReceiveSide receive_side([&](std::span<const uint8_t> payload, const ReceivedRtpHeader&) {
    payloads.emplace_back(payload.begin(), payload.end());
    return 0;
  });
  // A copy, as the next SendFrame() clears the packets. The last one of a frame is a protection
  // packet, which the check below makes sure of.
  Bytes invented = stream.SendFrame().back().data;
  ASSERT_EQ(invented[12], 117);
  const int last = invented[2] << 8 | invented[3];
  for (int i = 0; i < 48; ++i) {
    // 20000 is less than half of the 65536 numbers, so these count as ahead of the stream and not
    // as old. The casts below wrap the sum.
    const int number = last + 20000 + i;
    invented[2] = static_cast<uint8_t>(number >> 8);
    invented[3] = static_cast<uint8_t>(number);
    receive_side.Receive(invented);
  }
  for (int frame = 0; frame < 100; ++frame) {
    payloads.clear();
    const auto& packets = stream.SendFrame();
    for (size_t i = 0; i < packets.size(); ++i) {
      // Packet 3 is among the ten media packets that come first, so each frame needs a repair to
      // be whole.
      if (i != 3) receive_side.Receive(packets[i].data);
    }
    ASSERT_TRUE(IsWhole(stream.Frame(), payloads)) << frame;
  }
}

TEST(Protection, PacketsFitWhateverTheirHeadersHold) {
  ProtectedStream stream;
  stream.module().RegisterRtpHeaderExtension(RTPExtensionType::VideoOrientation, 4);
  stream.module().RegisterRtpHeaderExtension(RTPExtensionType::AbsoluteSendTime, 3);
  // Frames have 12100 to 13299 bytes, so each of ten packets carries up to 1330, with the
  // extensions, RED and protection headers on top. Several frames are sent because their size is
  // random.
  for (int frame = 0; frame < 20; ++frame) {
    for (const SentPacket& packet : stream.SendFrame()) {
      ASSERT_LE(packet.data.size(), stream.module().MaxPayloadLength());
    }
  }
}

}  // namespace
}  // namespace OrvanRTC
