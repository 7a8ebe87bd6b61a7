/*
 * Feeds hand-made packet lists to the PayloadSplitter functions and checks the lists they leave
 * behind. SplitRed opens redundant payloads into blocks, CheckRedPayloads removes blocks of a
 * foreign speech codec, SplitAudio cuts long payloads, and SplitFec adds copies for in-band
 * redundancy. Each works on the list in place, so the tests check its length, order and timestamps
 * as well as the result code.
 */
#include "modules/audio_coding/jitter_buffer/payload_splitter.h"

#include <gtest/gtest.h>

#include <numeric>

#include "modules/audio_coding/jitter_buffer/decoder_database.h"
#include "tests/modules/audio_coding/jitter_buffer/packets.h"

namespace OrvanRTC {
namespace {

// SplitRed gets no codec database, so it can't look this type up; the caller decides which lists
// hold redundant payloads.
constexpr uint8_t kRed = 127;

// A redundant block header: payload type, offset in timestamps, bytes.
void AppendBlockHeader(uint8_t payload_type, int offset, int length, std::vector<uint8_t>* red) {
  // The top bit says another header follows. The offset takes 14 bits and the length 10, sharing
  // the third byte, so offsets must stay below 16384 and lengths below 1024. Type 11 with offset
  // 640 and length 3 becomes 0x8B, 10, 0, 3.
  red->push_back(0x80 | payload_type);
  red->push_back(static_cast<uint8_t>(offset >> 6));
  red->push_back(static_cast<uint8_t>(offset << 2 | length >> 8));
  red->push_back(static_cast<uint8_t>(length));
}

TEST(PayloadSplitterTest, OpensRedWithThePrimaryBlockFirst) {
  std::vector<uint8_t> red;
  AppendBlockHeader(11, 640, 3, &red);
  AppendBlockHeader(12, 320, 2, &red);
  // The primary header is a single byte with the top bit clear. It has no length, so its block is
  // whatever remains: four bytes here.
  red.push_back(13);
  red.insert(red.end(), {1, 1, 1, 2, 2, 3, 3, 3, 3});
  PacketList list;
  list.push_back(MakePacket(kRed, 9, 10000, red));
  ASSERT_EQ(PayloadSplitter::SplitRed(&list), PayloadSplitter::kOK);

  struct Expected {
    uint8_t payload_type;
    uint32_t timestamp;
    int length;
    bool primary;
    uint8_t content;
  };
  // Timestamps are the packet's own minus the block's offset: 10000 - 320 = 9680 and 10000 - 640 =
  // 9360.
  const Expected expected[] = {
      {13, 10000, 4, true, 3}, {12, 9680, 2, false, 2}, {11, 9360, 3, false, 1}};
  ASSERT_EQ(list.size(), std::size(expected));
  auto packet = list.begin();
  for (const Expected& block : expected) {
    EXPECT_EQ((*packet)->header.payloadType, block.payload_type);
    EXPECT_EQ((*packet)->header.timestamp, block.timestamp);
    EXPECT_EQ((*packet)->header.sequenceNumber, 9);
    EXPECT_EQ((*packet)->primary, block.primary);
    ASSERT_EQ((*packet)->payload_length, block.length);
    // Each block is filled with its own value, so a wrong last byte reveals a cut in the wrong
    // place.
    EXPECT_EQ((*packet)->payload[block.length - 1], block.content);
    ++packet;
  }
}

TEST(PayloadSplitterTest, OfDamagedRedTheCompleteBlocksStay) {
  struct Case {
    std::vector<uint8_t> payload;
    size_t complete_blocks;
  };
  const Case cases[] = {
      {{0xD3}, 0},                                   // a header that is cut off
      {{0xD3, 0, 0, 0}, 0},                          // no primary block
      {{0xD3, 0, 0, 9, 0x53, 1, 2}, 0},              // nine bytes promised, two there
      {{0xD3, 0, 0, 1, 0xD3, 0, 0, 9, 0x53, 7}, 1},  // the second block is too long
  };
  for (const Case& damaged : cases) {
    PacketList list;
    list.push_back(MakePacket(kRed, 1, 0, damaged.payload));
    EXPECT_EQ(PayloadSplitter::SplitRed(&list), PayloadSplitter::kRedLengthMismatch);
    // A count of 0 also means that the unopened packet itself has left the list.
    EXPECT_EQ(list.size(), damaged.complete_blocks);
  }
}

TEST(PayloadSplitterTest, DeletesBlocksOfASecondSpeechCodec) {
  DecoderDatabase codecs;
  codecs.RegisterPayload(10, kDecoderPCM16Bwb);
  codecs.RegisterPayload(11, kDecoderPCM16B);
  codecs.RegisterPayload(98, kDecoderCNGwb);
  PacketList list;
  for (const uint8_t payload_type : {98, 10, 11, 10})
    list.push_back(MakePacket(payload_type, 1, 0));
  // The noise packet doesn't settle the speech codec; type 10 does, so only the packet of type 11
  // is deleted and counted.
  EXPECT_EQ(PayloadSplitter::CheckRedPayloads(&list, codecs), 1);
  EXPECT_EQ(list.size(), 3u);
}

TEST(PayloadSplitterTest, CutsPlainSamplesIntoPiecesBelow40Ms) {
  struct Case {
    DecoderType codec;
    int payload_bytes;
    std::vector<int> piece_bytes;
    uint32_t timestamps_per_piece;
  };
  // The pieces follow from halving until each is below 40 ms: 800 bytes of PCMu are 100 ms, then
  // 50, then 25, hence four of 200. Half of 1282 is 641, which is rounded down to a whole sample,
  // and the last piece takes the rest. Where the step is 0 there is at most one piece, so it goes
  // unchecked.
  const Case cases[] = {
      {kDecoderPCMu, 240, {240}, 240},
      {kDecoderPCMu, 480, {240, 240}, 240},
      {kDecoderPCMu, 800, {200, 200, 200, 200}, 200},
      {kDecoderG722, 160, {160}, 320},
      {kDecoderPCM16Bwb, 1282, {640, 642}, 320},        // never half a sample
      {kDecoderPCM16Bwb_2ch, 2564, {1280, 1284}, 320},  // nor one channel of it
      {kDecoderPCM16Bwb, 1, {1}, 0},
      {kDecoderPCM16Bwb, 0, {}, 0},
      {kDecoderG722_2ch, 9000, {9000}, 0},  // not cut at all
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(testing::Message() << "codec " << test.codec << ", " << test.payload_bytes);
    DecoderDatabase codecs;
    codecs.RegisterPayload(10, test.codec);
    std::vector<uint8_t> payload(test.payload_bytes);
    // Counting bytes, rather than zeros, make lost or swapped pieces visible when they are joined
    // again.
    std::iota(payload.begin(), payload.end(), 0);
    PacketList list;
    list.push_back(MakePacket(10, 1, 0xFFFFFFF0, payload));
    ASSERT_EQ(PayloadSplitter::SplitAudio(&list, codecs), PayloadSplitter::kOK);

    std::vector<int> piece_bytes;
    std::vector<uint8_t> joined;
    // Starts 16 below the wrap, so the second piece already has a wrapped timestamp.
    uint32_t timestamp = 0xFFFFFFF0;
    for (const auto& piece : list) {
      EXPECT_EQ(piece->header.timestamp, timestamp);
      timestamp += test.timestamps_per_piece;
      piece_bytes.push_back(piece->payload_length);
      joined.insert(joined.end(), piece->payload.get(),
                    piece->payload.get() + piece->payload_length);
    }
    EXPECT_EQ(piece_bytes, test.piece_bytes);
    EXPECT_EQ(joined, payload);
  }
}

// Answers as a codec with in-band redundancy does.
class DecoderWithFec : public AudioDecoder {
 public:
  using AudioDecoder::AudioDecoder;
  int Decode(const uint8_t*, int, int16_t*, SpeechType*) override { return 0; }
  int Init() override { return 0; }
  // The first payload byte acts as the flag, so test packets for this decoder need at least one
  // byte.
  bool PacketHasFec(const uint8_t* encoded, int) override { return encoded[0] == 1; }
  int RedundantDuration(const uint8_t*, int) override { return 320; }
};

TEST(PayloadSplitterTest, PutsACopyInFrontOfPacketsWithInBandRedundancy) {
  // Declared before the database that is given its address, so it is destroyed after it.
  DecoderWithFec decoder(kDecoderOpus);
  DecoderDatabase codecs;
  codecs.InsertExternal(10, kDecoderOpus, 16000, &decoder);
  codecs.InsertExternal(11, kDecoderOpusSwb, 32000, &decoder);
  codecs.RegisterPayload(12, kDecoderArbitrary);
  PacketList list;
  list.push_back(MakePacket(10, 1, 1000, {0}));
  list.push_back(MakePacket(10, 2, 1320, {1}));
  ASSERT_EQ(PayloadSplitter::SplitFec(&list, &codecs), PayloadSplitter::kOK);
  ASSERT_EQ(list.size(), 3u);
  // Only the second packet is flagged. Its copy goes directly in front of it, dated 1320 - 320 =
  // 1000, the same time as the first packet.
  const Packet& copy = **std::next(list.begin());
  EXPECT_FALSE(copy.primary);
  EXPECT_EQ(copy.header.timestamp, 1000u);

  // Type 11 has the same decoder but is registered as another codec type, 12 is registered without
  // a usable codec, and 13 isn't registered.
  const std::pair<uint8_t, int> refused[] = {{11, PayloadSplitter::kFecSplitError},
                                             {12, PayloadSplitter::kUnknownPayloadType},
                                             {13, PayloadSplitter::kUnknownPayloadType}};
  for (const auto& [payload_type, result] : refused) {
    list.clear();
    list.push_back(MakePacket(payload_type, 1, 0, {1}));
    EXPECT_EQ(PayloadSplitter::SplitFec(&list, &codecs), result);
  }
}

}  // namespace
}  // namespace OrvanRTC
