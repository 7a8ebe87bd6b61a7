/*
 * Checks the order, replacement, flushing and counting of packets in PacketBuffer, and the
 * matching behaviour of LbrStream. Most tests insert packets with chosen timestamps and then drain
 * the buffer to see what stayed and in which order. The fixture adds a codec database and the
 * current payload types, which carry over from one list insertion to the next and decide when a
 * change of codec flushes.
 */
#include "modules/audio_coding/jitter_buffer/packet_buffer.h"

#include <gtest/gtest.h>

#include "modules/audio_coding/jitter_buffer/decoder_database.h"
#include "modules/audio_coding/jitter_buffer/lbr_stream.h"
#include "tests/modules/audio_coding/jitter_buffer/packets.h"

namespace OrvanRTC {
namespace {

// Drains the buffer: the loop ends when GetNextPacket returns null, so nothing is left for later
// checks.
std::vector<uint32_t> TakeAllTimestamps(PacketBuffer* buffer) {
  std::vector<uint32_t> timestamps;
  while (const auto packet = buffer->GetNextPacket(nullptr)) {
    timestamps.push_back(packet->header.timestamp);
  }
  return timestamps;
}

TEST(PacketBufferTest, SortsAcrossTheWrapOfTimestamps) {
  PacketBuffer buffer(10);
  // Across the wrap 0xFFFFFE00 is the oldest and 0x100 the newest; a plain numeric comparison
  // would put 0 first.
  for (const uint32_t timestamp : {0xFFFFFF00u, 0x00000100u, 0xFFFFFE00u, 0x00000000u}) {
    buffer.InsertPacket(MakePacket(0, 1, timestamp));
  }
  EXPECT_EQ(TakeAllTimestamps(&buffer),
            (std::vector<uint32_t>{0xFFFFFE00, 0xFFFFFF00, 0x00000000, 0x00000100}));
}

TEST(PacketBufferTest, OfOneTimeThePrimaryPacketIsTakenAndTheOthersAreCounted) {
  PacketBuffer buffer(10);
  auto redundant = MakePacket(0, 5, 800, {1});
  redundant->primary = false;
  auto placeholder = MakePacket(0, 5, 800, {2});
  placeholder->sync_packet = true;
  // The least wanted packet goes in first and the primary one last, so the result can't come from
  // the order of insertion.
  buffer.InsertPacket(std::move(placeholder));
  buffer.InsertPacket(std::move(redundant));
  buffer.InsertPacket(MakePacket(0, 5, 800, {3}));
  // Starts at -1 so that the 2 below must have been written by the call; it counts the placeholder
  // and the redundant packet.
  int discarded = -1;
  const auto packet = buffer.GetNextPacket(&discarded);
  EXPECT_EQ(packet->payload[0], 3);
  EXPECT_EQ(discarded, 2);
  EXPECT_TRUE(buffer.Empty());
}

TEST(PacketBufferTest, AFullBufferKeepsOnlyTheNewPacket) {
  PacketBuffer buffer(3);
  LbrStream copies(3);
  for (uint16_t i = 0; i < 4; ++i) {
    // The fourth insertion finds three packets in a buffer for three, so the old ones are dropped
    // and kFlushed is reported, yet the new packet is stored.
    const int expected = i < 3 ? PacketBuffer::kOK : PacketBuffer::kFlushed;
    EXPECT_EQ(buffer.InsertPacket(MakePacket(0, i, i)), expected);
    EXPECT_EQ(copies.InsertPacket(MakePacket(0, i, i)), expected);
  }
  EXPECT_EQ(TakeAllTimestamps(&buffer), std::vector<uint32_t>{3});
  EXPECT_EQ(copies.NextRtpHeader()->timestamp, 3u);
  EXPECT_EQ(buffer.InsertPacket(nullptr), PacketBuffer::kInvalidPacket);
}

TEST(PacketBufferTest, DiscardsOnlyWhatIsOlderThanTheLimit) {
  PacketBuffer buffer(10);
  for (const uint32_t timestamp : {0xFFFFFF00u, 0u, 256u}) {
    buffer.InsertPacket(MakePacket(0, 1, timestamp));
  }
  // The limit is exclusive: the packet at 0 stays, while 0xFFFFFF00 counts as 256 before it and
  // goes.
  buffer.DiscardOldPackets(0);
  EXPECT_EQ(TakeAllTimestamps(&buffer), (std::vector<uint32_t>{0, 256}));
}

TEST(PacketBufferTest, TheCursorWalksInStepsAndLeavesThePackets) {
  PacketBuffer buffer(10);
  const uint32_t start = 0xFFFFFF60;  // wraps after the first packet
  for (uint32_t i = 0; i < 4; ++i) buffer.InsertPacket(MakePacket(7, 1, start + 160 * i));
  buffer.ResetCursor();
  std::vector<uint32_t> offsets;
  // Packets lie at offsets 0, 160, 320 and 480. Steps of 320 hit the first and third, and the next
  // step to 640 finds nothing, which ends the loop.
  while (const auto packet = buffer.CopyPacketAtCursor(320)) {
    // Unsigned subtraction undoes the wrap: the second packet has timestamp 0, and 0 - 0xFFFFFF60
    // gives 160.
    offsets.push_back(packet->header.timestamp - start);
  }
  EXPECT_EQ(offsets, (std::vector<uint32_t>{0, 320}));
  EXPECT_EQ(buffer.NumPacketsInBuffer(), 4);
}

class PacketBufferWithCodecsTest : public testing::Test {
 protected:
  static constexpr uint8_t kSpeech = 100;
  static constexpr uint8_t kOtherSpeech = 101;
  static constexpr uint8_t kNoise = 98;
  static constexpr uint8_t kEvents = 106;

  PacketBufferWithCodecsTest() {
    codecs_.RegisterPayload(kSpeech, kDecoderPCM16Bwb);
    codecs_.RegisterPayload(kOtherSpeech, kDecoderPCM16B);
    codecs_.RegisterPayload(kNoise, kDecoderCNGwb);
    codecs_.RegisterPayload(kEvents, kDecoderAVT);
  }

  // Goes through InsertPacketList, because only that call is given the codecs and the current
  // types. The payload is zero bytes; the default of two is one 16-bit sample.
  int Insert(uint8_t payload_type, uint32_t timestamp, int bytes = 2) {
    PacketList list;
    list.push_back(MakePacket(payload_type, 1, timestamp, std::vector<uint8_t>(bytes)));
    return buffer_.InsertPacketList(&list, codecs_, &current_, &current_cng_);
  }

  DecoderDatabase codecs_;
  PacketBuffer buffer_{10};
  // Both current types start as unset, so the first speech packet sets one without flushing.
  uint8_t current_ = DecoderDatabase::kNoPayloadType;
  uint8_t current_cng_ = DecoderDatabase::kNoPayloadType;
};

TEST_F(PacketBufferWithCodecsTest, AnotherSpeechCodecEmptiesTheBuffer) {
  EXPECT_EQ(Insert(kSpeech, 0), PacketBuffer::kOK);
  EXPECT_EQ(Insert(kNoise, 160), PacketBuffer::kOK);
  EXPECT_EQ(Insert(kEvents, 160), PacketBuffer::kOK);
  EXPECT_EQ(buffer_.NumPacketsInBuffer(), 3);
  // Noise and events sit beside speech without a flush, but a second speech type drops all three
  // packets. The new packet remains, and the remembered noise type is cleared along with the old
  // codec.
  EXPECT_EQ(Insert(kOtherSpeech, 320), PacketBuffer::kFlushed);
  EXPECT_EQ(buffer_.NumPacketsInBuffer(), 1);
  EXPECT_EQ(current_, kOtherSpeech);
  EXPECT_EQ(current_cng_, DecoderDatabase::kNoPayloadType);
}

TEST_F(PacketBufferWithCodecsTest, CountsTheSamplesOfPrimaryPackets) {
  // Two bytes make a sample: 640 bytes are 320 samples and the next 320 bytes are 160.
  Insert(kSpeech, 0, 640);
  Insert(kSpeech, 320, 320);
  auto redundant = MakePacket(kSpeech, 1, 480, std::vector<uint8_t>(640));
  redundant->primary = false;
  buffer_.InsertPacket(std::move(redundant));
  Insert(kEvents, 640);  // no duration of its own: that of the packet before it
  // The redundant packet's 320 samples are left out, and the event packet borrows 160 from the
  // speech before it. The fallback length 999 would show up in the sum if it were used.
  EXPECT_EQ(buffer_.NumSamplesInBuffer(&codecs_, 999), 320 + 160 + 160);
}

TEST(LbrStreamTest, KeepsOneCopyForEachTimestamp) {
  LbrStream stream(10);
  EXPECT_EQ(stream.InsertPacket(MakePacket(0, 1, 320, {1})), PacketBuffer::kOK);
  // The second packet has the same timestamp, so it is accepted with kOK but not kept; the first
  // one's payload comes out, and nothing is counted as discarded.
  EXPECT_EQ(stream.InsertPacket(MakePacket(0, 2, 320, {2})), PacketBuffer::kOK);
  int discarded = -1;
  EXPECT_EQ(stream.GetNextPacket(&discarded)->payload[0], 1);
  EXPECT_EQ(discarded, 0);
  EXPECT_TRUE(stream.Empty());
}

}  // namespace
}  // namespace OrvanRTC
