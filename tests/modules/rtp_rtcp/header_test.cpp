// RTP headers and their extensions.
#include <gtest/gtest.h>

#include <vector>

#include "modules/rtp_rtcp/rtp_header_parser.h"
#include "modules/rtp_rtcp/rtp_utility.h"

namespace OrvanRTC {
namespace {

using enum RTPExtensionType;
using Bytes = std::vector<uint8_t>;

// A fixed header, then the given bytes.
Bytes Packet(uint8_t first, const Bytes& rest) {
  // 0xE4 is the marker bit with payload type 100. Sequence number 0x1234, timestamp 9 and source 5
  // follow; the tests read them back.
  Bytes packet{first, 0xE4, 0x12, 0x34, 0, 0, 0, 9, 0, 0, 0, 5};
  for (const uint8_t byte : rest) packet.push_back(byte);
  return packet;
}

TEST(RtpHeader, IsReadOnlyWhenItIsWhole) {
  // Each CSRC takes 4 bytes, so 15 of them end the header at 12 + 60 = 72. An extension adds 4
  // bytes and its length in words: with one word, 12 + 4 + 4 = 20. An unknown profile is skipped
  // by that length and not refused.
  const struct {
    const char* name;
    Bytes packet;
    int header_length;  // 0: not valid
  } cases[] = {
      {"nothing", {}, 0},
      {"11 bytes", Bytes(11, 0x80), 0},
      {"fixed header alone", Packet(0x80, {}), 12},
      {"version 3", Packet(0xC0, {}), 0},
      {"version 0", Packet(0, {}), 0},
      {"15 CSRCs", Packet(0x8F, Bytes(60)), 72},
      {"15 CSRCs announced, 14 there", Packet(0x8F, Bytes(59)), 0},
      {"extension cut off", Packet(0x90, {0xBE, 0xDE, 0}), 0},
      {"empty extension", Packet(0x90, {0xBE, 0xDE, 0, 0}), 16},
      {"other profile", Packet(0x90, {1, 2, 0, 1, 9, 9, 9, 9}), 20},
      {"extension longer than the packet", Packet(0x90, {0xBE, 0xDE, 0xFF, 0xFF, 0}), 0},
  };
  for (const auto& one : cases) {
    RTPHeader header;
    EXPECT_EQ(ParseRtpHeader(one.packet, nullptr, &header), one.header_length > 0) << one.name;
    if (one.header_length == 0) continue;
    EXPECT_EQ(header.headerLength, one.header_length) << one.name;
  }
  RTPHeader header;
  // 0xA1 is version 2 with the padding bit and one CSRC, which is the 7. The last byte of the
  // packet, 3, is the padding length.
  ASSERT_TRUE(ParseRtpHeader(Packet(0xA1, {0, 0, 0, 7, 3}), nullptr, &header));
  EXPECT_TRUE(header.markerBit && header.payloadType == 100 && header.sequenceNumber == 0x1234);
  EXPECT_TRUE(header.timestamp == 9 && header.ssrc == 5 && header.csrcs[0] == 7);
  EXPECT_EQ(header.paddingLength, 3);
}

TEST(RtpHeader, ExtensionsAreReadUpToTheFirstThatMakesNoSense) {
  const auto parser = RtpHeaderParser::Create();
  parser->RegisterExtension(TransmissionTimeOffset, 1);
  parser->RegisterExtension(AudioLevel, 2);
  parser->RegisterExtension(AbsoluteSendTime, 3);
  parser->RegisterExtension(VideoOrientation, 4);
  // The first byte of an element holds the id in its upper half and the length less one in the
  // lower: 0x12 is id 1 with three bytes. 0xFFFFFE is read as a signed 24-bit number, -2.
  const struct {
    const char* name;
    Bytes elements;
    int32_t offset;
    uint32_t send_time;
    uint8_t rotation;
  } cases[] = {
      {"all", {0x12, 0xFF, 0xFF, 0xFE, 0x32, 1, 2, 3, 0x40, 2, 0, 0}, -2, 0x010203, 2},
      {"padding and an audio level between", {0x20, 77, 0, 0, 0x40, 3, 0, 0}, 0, 0, 3},
      {"the reserved id first", {0xF0, 1, 0x40, 3}, 0, 0, 0},
      {"an unknown id between", {0x40, 3, 0x50, 1, 0x32, 1, 2, 3}, 0, 0, 3},
      {"wrong length", {0x40, 1, 0x11, 1, 2, 0x32, 1, 2}, 0, 0, 1},
      {"runs over the end", {0x40, 1, 0, 0x32}, 0, 0, 1},
  };
  for (const auto& one : cases) {
    // The length is counted in words of 4 bytes, so each list of elements above is filled up to a
    // multiple of 4.
    Bytes extension{0xBE, 0xDE, 0, static_cast<uint8_t>(one.elements.size() / 4)};
    for (const uint8_t byte : one.elements) extension.push_back(byte);
    RTPHeader header;
    // A senseless element ends the reading of extensions but does not make the packet invalid.
    // What was read before it stays, and the rest keeps its defaults.
    ASSERT_TRUE(parser->Parse(Packet(0x90, extension), &header)) << one.name;
    EXPECT_EQ(header.transmissionTimeOffset, one.offset) << one.name;
    EXPECT_EQ(header.absoluteSendTime, one.send_time) << one.name;
    EXPECT_EQ(header.videoRotation, one.rotation) << one.name;
  }
}

TEST(RtpHeader, ExtensionIdsBelongToOneType) {
  RtpHeaderExtensionMap map;
  EXPECT_EQ(map.GetTotalLengthInBytes(), 0);
  // Ids 0 and 15 are refused, as 0 is padding and 15 is reserved in one-byte headers.
  EXPECT_EQ(map.Register(AbsoluteSendTime, 0), -1);
  EXPECT_EQ(map.Register(AbsoluteSendTime, 15), -1);
  EXPECT_EQ(map.Register(AbsoluteSendTime, 3), 0);
  // Repeating the same pair is no error, but giving its id to another type is.
  EXPECT_EQ(map.Register(AbsoluteSendTime, 3), 0);
  EXPECT_EQ(map.Register(TransmissionTimeOffset, 3), -1);
  EXPECT_EQ(map.Register(TransmissionTimeOffset, 1), 0);
  EXPECT_EQ(map.Register(AudioLevel, 2), 0);
  EXPECT_EQ(map.GetTotalLengthInBytes(), 12);
  EXPECT_EQ(map.GetLengthUntilBlockStartInBytes(AbsoluteSendTime), 8);
  EXPECT_EQ(map.GetLengthUntilBlockStartInBytes(VideoOrientation),
            RtpHeaderExtensionMap::kNotRegistered);
  // The order goes by id and not by registration: AbsoluteSendTime was registered first but has id
  // 3 and comes last.
  EXPECT_TRUE(map.First() == TransmissionTimeOffset && map.Next(AudioLevel) == AbsoluteSendTime);
  EXPECT_TRUE(map.Next(AbsoluteSendTime) == None && map.Next(VideoOrientation) == None);

  RtpHeaderExtensionMap copy;
  copy.Register(VideoOrientation, 1);
  // Adds to what the target already has. Id 1 is in use there, so TransmissionTimeOffset stays out
  // while the others are taken over.
  map.GetCopy(&copy);
  uint8_t id = 0;
  EXPECT_TRUE(copy.GetId(AbsoluteSendTime, &id) == 0 && id == 3);
  EXPECT_EQ(copy.GetId(TransmissionTimeOffset, &id), -1) << "its id was taken";
  EXPECT_EQ(copy.Deregister(AbsoluteSendTime), 0);
  EXPECT_EQ(copy.GetId(AbsoluteSendTime, &id), -1);
}

TEST(RtpHeader, NtpTimeInTimestampUnits) {
  // The fraction 0x80000000 is half a second, so 1.5 seconds at 90000 make 135000.
  EXPECT_EQ(ConvertNtpTimeToRtp(1, 0x80000000, 90000), 135000u);
  // The product exceeds 32 bits. The literal is wide enough to hold it, and the cast keeps the low
  // 32 bits, as the timestamp wraps.
  EXPECT_EQ(ConvertNtpTimeToRtp(4000000000, 0, 90000), static_cast<uint32_t>(4000000000 * 90000));
}

}  // namespace
}  // namespace OrvanRTC
