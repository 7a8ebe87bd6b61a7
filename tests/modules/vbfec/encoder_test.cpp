/*
 * Puts frames through FecRtpEncoder and judges the packets that come out, then tries PacketCode by
 * itself. Encode returns the number of packets, Packets fetches them, and FEC_RTP_get_info reads
 * n, g and the index back from a header. Parity is compared with ReferenceCode, one word for each
 * column of bytes, and PacketCode has to compute the packets that it isn't given from those that
 * it is. Packets come from the encoder's last frame, so they are fetched before the next call of
 * Encode.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <vector>

#include "modules/vbfec/encoder/packet_code.h"
#include "tests/modules/vbfec/receiving_end.h"
#include "tests/modules/vbfec/reference_code.h"

namespace OrvanRTC {
namespace {

// The standard fixes what mt19937 yields for a seed, so a failing case fails again with the same
// bytes.
Bytes RandomBytes(size_t size, uint32_t seed) {
  std::mt19937 random(seed);
  Bytes bytes(size);
  for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(random());
  return bytes;
}

// Expected are n packets of data, then g of parity, with chunk bytes behind each header. The chunk
// is size / n rounded down, plus one, but at least 4: 5000 / 6 gives 833 and so 834, while 59 / 20
// gives 2 and so 3, which is raised to 4.
struct FrameCase {
  size_t size;
  int level;
  int n, g;
  size_t chunk;
};

TEST(FecRtpEncoderTest, CutsFramesIntoEqualPackets) {
  const FrameCase cases[] = {
      {1000, 0, 1, 0, 1001},
      {1000, -3, 1, 0, 1001},
      {5000, 3, 6, 2, 834},
      {1363, 0, 1, 0, 1364},  // the longest packets there are
      {200 * 1363, 5, 200, 40, 1364},
      {200 * 1363, 4, 200, 50, 1364},
      {250 * 1363, 9, 250, 0, 1364},   // 13 groups of 20 do not fit
      {128 * 1363, 1, 128, 64, 1364},  // 128 + 128 neither, but pairs do
      {347565, 1, 255, 0, 1364},
      {347566, 0, 0, 0, 0},  // more than 255 packets
      {0, 3, 0, 0, 0},
      {1, 9, 20, 1, 4},  // receivers refuse less than 24 bytes a packet
      {59, 9, 20, 1, 4},
      {1000, 10, 1, 0, 1001},  // groups of 255 never fit
      {1000, 1000000, 1, 0, 1001},
  };
  FecRtpEncoder encoder;
  int sent = 0;
  FecPacketInfo first;
  for (const FrameCase& frame_case : cases) {
    SCOPED_TRACE(testing::Message() << frame_case.size << " bytes, level " << frame_case.level);
    const Bytes frame = RandomBytes(frame_case.size, 1);
    const int count = encoder.Encode(frame, 0x81828384, 0xF1020304, frame_case.level);
    ASSERT_EQ(frame_case.n + frame_case.g, count);
    Bytes joined;
    for (int i = 0; i < count; ++i) {
      // Fetches the whole frame again for each i, so reading a packet repeatedly must not move its
      // sequence number on.
      const Bytes packet = Packets(encoder, count)[i];
      ASSERT_EQ(kFecHeaderSize + frame_case.chunk, packet.size());
      EXPECT_EQ(0x80, packet[0]);
      FecPacketInfo info;
      ASSERT_TRUE(FEC_RTP_get_info(packet, info));
      if (sent == 0) first = info;
      EXPECT_EQ(i == 0, info.marker);
      EXPECT_EQ(36, info.payload_type);
      // Sequence numbers run on from one frame to the next and wrap at 16 bits, hence the cast. A
      // refused frame uses up none.
      EXPECT_EQ(static_cast<uint16_t>(first.sequence_number + sent++), info.sequence_number);
      EXPECT_EQ(first.ssrc, info.ssrc);
      EXPECT_EQ(0x81828384, info.timestamp);
      EXPECT_EQ(0xF1020304, info.frame_number);
      EXPECT_EQ((std::array{frame_case.n, frame_case.g, i}),
                (std::array{info.n, info.g, info.index}));
      if (i < info.n) joined.insert(joined.end(), packet.begin() + kFecHeaderSize, packet.end());
    }
    ASSERT_EQ(frame_case.n * frame_case.chunk, joined.size());
    // A refused frame has no packets and joined is empty, so nothing of the frame may be compared;
    // otherwise this would read past the end of joined.
    EXPECT_TRUE(
        std::equal(frame.begin(), frame.begin() + (count ? frame.size() : 0), joined.begin()));
    EXPECT_EQ(joined.end(), std::find_if(joined.begin() + (count ? frame.size() : 0), joined.end(),
                                         [](uint8_t byte) { return byte != 0; }));
    Bytes room(kMaxFecPacketSize);
    // The indexes run from 0 to count - 1, and a packet that doesn't exist or doesn't fit into the
    // room has size 0.
    EXPECT_EQ(0u, encoder.GetPacket(room, count));
    EXPECT_EQ(0u, encoder.GetPacket(room, -1));
    EXPECT_EQ(0u, encoder.GetPacket(std::span(room).first(23), 0));
  }
  EXPECT_LE(first.ssrc, 0x7FFFu);
}

// Peers compute the parity by the textbook's shift register and repair with its decoder.
TEST(FecRtpEncoderTest, ParityAgreesWithTheTextbook) {
  const struct {
    size_t size;
    int level;
  } cases[] = {{1, 1}, {5000, 3}, {98000, 1}, {127 * 1363, 1}, {200 * 1363, 5}, {3000, 9}};
  FecRtpEncoder encoder;
  for (const auto& [size, level] : cases) {
    SCOPED_TRACE(testing::Message() << size << " bytes, level " << level);
    const int count = encoder.Encode(RandomBytes(size, 2), 0, 1, level);
    const std::vector<Bytes> packets = Packets(encoder, count);
    FecPacketInfo info;
    ASSERT_TRUE(FEC_RTP_get_info(packets[0], info));
    ASSERT_GT(info.g, 0);
    const ReferenceCode reference(info.g);
    for (size_t column = kFecHeaderSize; column < packets[0].size(); column += 97) {
      // Data packet k supplies the coefficient of x^k. Positions from n up to the parity stay
      // zero, as n + g may be less than 255.
      ReferenceCode::Word word = {};
      for (int k = 0; k < info.n; ++k) word[k] = packets[k][column];
      reference.Encode(word);
      for (int i = 0; i < info.g; ++i) {
        ASSERT_EQ(word[kGaloisOrder - info.g + i], packets[info.n + i][column])
            << "parity " << i << ", column " << column;
      }
      // The reference itself: as many erasures as parity symbols.
      ReferenceCode::Word damaged = word;
      std::vector<int> erasures;
      for (int k = 0; k < info.g; ++k) {
        // Takes even positions first, then odd ones: k = 127 gives 254 and k = 128 gives 1. So no
        // position comes twice, which would spoil the locator in Decode.
        erasures.push_back(2 * k < kGaloisOrder ? 2 * k : 2 * k - kGaloisOrder);
        damaged[erasures.back()] ^= 0x55;
      }
      ASSERT_EQ(info.g, reference.Decode(damaged, erasures));
      ASSERT_EQ(word, damaged);
    }
  }
}

TEST(PacketCodeTest, AnyPacketsGiveTheOthers) {
  std::mt19937 random(3);
  FecRtpEncoder encoder;
  for (int run = 0; run < 60; ++run) {
    const size_t size = 1 + random() % 120000;
    const int count = encoder.Encode(RandomBytes(size, run), 0, 1, 1 + random() % 9);
    std::vector<Bytes> packets = Packets(encoder, count);
    FecPacketInfo info;
    ASSERT_TRUE(FEC_RTP_get_info(packets[0], info));
    // Has to be taken before the packets grow by kGaloisBlock, or the filler would count as
    // payload.
    const size_t length = packets[0].size() - kFecHeaderSize;
    for (Bytes& packet : packets) packet.resize(packet.size() + kGaloisBlock, 0xEE);

    std::vector<int> order(count);
    std::iota(order.begin(), order.end(), 0);
    std::shuffle(order.begin(), order.end(), random);
    std::vector<PacketCode::Packet> known;
    for (int i = 0; i < info.n; ++i) {
      // Points into the packet's buffer, so packets must not be resized from here on.
      known.push_back({order[i], packets[order[i]].data() + kFecHeaderSize});
    }
    const PacketCode code(info.g, known);
    // The first n of the shuffled order are known, and the other g, be they data or parity, are
    // computed. With n = 6 and g = 2, any six packets have to yield the other two.
    for (int i = info.n; i < count; ++i) {
      Bytes computed(length + kGaloisBlock);
      code.Compute(order[i], computed.data(), length);
      ASSERT_TRUE(std::equal(computed.begin(), computed.begin() + length,
                             packets[order[i]].begin() + kFecHeaderSize))
          << "n " << info.n << ", g " << info.g << ", packet " << order[i];
    }
  }
}

TEST(FecPacketTest, RefusesPacketsWithoutAWholeHeader) {
  FecPacketInfo info;
  // A value that the refused header must leave as it is.
  info.n = 7;
  EXPECT_FALSE(FEC_RTP_get_info(Bytes(kFecHeaderSize - 1), info));
  EXPECT_EQ(7, info.n);
}

}  // namespace
}  // namespace OrvanRTC
