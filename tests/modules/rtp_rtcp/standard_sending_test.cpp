// Video as standard RTP: payloads, headers, what is stored, sent again, paced and padded.
#include <gtest/gtest.h>

#include <set>

#include "modules/rtp_rtcp/rtp_rtcp.h"
#include "modules/rtp_rtcp/rtp_utility.h"
#include "modules/rtp_rtcp/sending/bitrate.h"
#include "modules/rtp_rtcp/sending/rtp_packet_history.h"
#include "modules/rtp_rtcp/sending/rtp_sender.h"
#include "modules/rtp_rtcp/sending/rtp_sender_video.h"
#include "modules/rtp_rtcp/sending/vp8_packetizer.h"
#include "system_wrappers/clock.h"
#include "tests/modules/rtp_rtcp/noting_transport.h"

namespace OrvanRTC {
namespace {

using enum RTPExtensionType;
using Bytes = std::vector<uint8_t>;

struct NoPacerCallback : PacedSenderCallback {
  bool TimeToSendPacket(uint32_t, uint16_t, int64_t) override { return true; }
  int32_t TimeToSendPadding(int32_t) override { return 0; }
};

class StandardSending : public testing::Test {
 protected:
  StandardSending() {
    sender.RegisterSendPayload("VP8", 100, 90000, 0, 0);
    sender.RegisterSendPayload("H264", 127, 90000, 0, 0);
  }

  // The 5 is the frame number, which the transport notes and the retransmission test expects to
  // see again on resent packets.
  int32_t Send(int8_t payload_type, size_t size, int32_t frame_type = kVideoFrameKey,
               const RTPVideoHeader* header = nullptr, int64_t capture_time_ms = 0) {
    return sender.SendOutgoingData(frame_type, payload_type, 3000, capture_time_ms, Bytes(size, 7),
                                   nullptr, header, 5, 0);
  }
  std::vector<size_t> Sizes() const {
    std::vector<size_t> sizes;
    for (const SentPacket& packet : transport.packets) sizes.push_back(packet.data.size());
    return sizes;
  }

  SettableClock clock{1000000};
  NotingTransport transport;
  NoPacerCallback pacer_callback;
  PacedSender pacer{&pacer_callback, 2000, 1.5f};
  // Declared last because it gets pointers to the clock, the transport and the pacer: members are
  // destroyed in reverse order, so these outlive the sender.
  RTPSender sender{0, false, &clock, &transport, nullptr, &pacer};
};

// A frame is spread evenly instead of filling packet after packet. 3001 bytes in three packets are
// 1001, 1001 and 999, each behind 12 bytes of RTP header and one generic byte: 1014, 1014 and
// 1012.
TEST_F(StandardSending, GenericPayloadsAreEquallyLong) {
  const struct {
    size_t size;
    int32_t frame_type;
    std::vector<size_t> sizes;
    // The byte in front of each slice: bit 0 marks a key frame, bit 1 the first packet. A key
    // frame in three packets gives 3, 1, 1, a delta frame 2, 0, 0.
    Bytes generic_headers;
  } cases[] = {{3000, kVideoFrameKey, {1013, 1013, 1013}, {3, 1, 1}},
               {3001, kVideoFrameDelta, {1014, 1014, 1012}, {2, 0, 0}},
               {1, kVideoFrameDelta, {14}, {2}}};
  for (const auto& one : cases) {
    transport.packets.clear();
    ASSERT_EQ(Send(127, one.size, one.frame_type), 0);
    EXPECT_EQ(Sizes(), one.sizes);
    for (size_t i = 0; i < transport.packets.size(); ++i) {
      const SentPacket& packet = transport.packets[i];
      EXPECT_EQ(packet.data[12], one.generic_headers[i]);
      EXPECT_EQ(packet.Marker(), i + 1 == transport.packets.size());
      EXPECT_EQ(packet.packet_index, static_cast<int32_t>(i));
      EXPECT_EQ(packet.packet_count, static_cast<int32_t>(one.sizes.size()));
    }
  }
  EXPECT_EQ(Send(127, 0), -1);
  EXPECT_EQ(Send(55, 100), -1);
  EXPECT_EQ(sender.SetMaxPayloadLength(99), -1);
  EXPECT_EQ(sender.SetMaxPayloadLength(1401), -1);
  EXPECT_EQ(sender.SetMaxPayloadLength(1400), 0);
}

TEST(Vp8Packetizer, DescriptorsAndSlices) {
  // -1 for a number and 255 for the layer mean absent; such a field takes no bytes in the
  // descriptor.
  const auto info = [](int16_t picture, int16_t tl0, uint8_t layer, bool sync, int32_t key,
                       bool unused) {
    VP8PacketInfo all;
    all.pictureId = picture;
    all.tl0PicIdx = tl0;
    all.temporalIdx = layer;
    all.layerSync = sync;
    all.keyIdx = key;
    all.nonReference = unused;
    return all;
  };
  // In the first byte 0x80 announces more descriptor bytes, 0x20 a frame nobody refers to and 0x10
  // the start, which only the first packet has. The second byte says which fields follow. Picture
  // 300 is 0x012C and takes two bytes, marked by the top bit: 0x81, 0x2C. Layer 1 with sync gives
  // 0x40 + 0x20 = 0x60; layer 2 with key index 33, cut to five bits, gives 0x80 + 1 = 0x81.
  const struct {
    VP8PacketInfo info;
    size_t size, room;
    // The count is size / room + 1, so an exact multiple gets one packet more: 2000 bytes at 1000
    // each make three. The sizes are the rest divided by the packets left, rounded: 2500 / 3 gives
    // 833, 1667 / 2 gives 834, and 833 remain.
    std::vector<size_t> slices;
    Bytes first, other;  // descriptors
  } cases[] = {
      {info(-1, -1, 255, false, -1, true), 2500, 1000, {833, 834, 833}, {0x30}, {0x20}},
      {info(5, -1, 255, false, -1, false),
       2000,
       1000,
       {667, 667, 666},
       {0x90, 0x80, 5},
       {0x80, 0x80, 5}},
      {info(300, 7, 1, true, -1, false),
       1000,
       1000,
       {500, 500},
       {0x90, 0xE0, 0x81, 0x2C, 7, 0x60},
       {0x80, 0xE0, 0x81, 0x2C, 7, 0x60}},
      {info(-1, -1, 2, false, 33, false), 10, 1000, {10}, {0x90, 0x30, 0x81}, {}},
  };
  for (const auto& one : cases) {
    const Bytes frame(one.size, 9);
    Vp8Packetizer packetizer(frame, one.info, one.room + one.first.size());
    EXPECT_EQ(packetizer.PacketsRemaining(), static_cast<int32_t>(one.slices.size()));
    for (size_t i = 0; i < one.slices.size(); ++i) {
      const Bytes& descriptor = i == 0 ? one.first : one.other;
      uint8_t buffer[1400];
      ASSERT_EQ(packetizer.NextPacket(buffer), descriptor.size() + one.slices[i]);
      EXPECT_EQ(Bytes(buffer, buffer + descriptor.size()), descriptor);
    }
    EXPECT_EQ(packetizer.PacketsRemaining(), 0);
  }
  // This descriptor alone takes six bytes. A limit of six leaves nothing for the picture, so there
  // must be no packets at all.
  EXPECT_EQ(Vp8Packetizer(Bytes(10), info(300, 7, 1, true, -1, false), 6).PacketsRemaining(), 0);
}

TEST_F(StandardSending, HeaderExtensionsCarryTheTimeOfSending) {
  sender.RegisterRtpHeaderExtension(TransmissionTimeOffset, 1);
  sender.RegisterRtpHeaderExtension(AbsoluteSendTime, 3);
  sender.RegisterRtpHeaderExtension(VideoOrientation, 4);
  sender.RegisterRtpHeaderExtension(VideoOrientation, 6);
  sender.SetVideoRotation(2);
  const uint32_t csrcs[] = {11, 12};
  EXPECT_EQ(sender.SetCSRCs(csrcs, 2), 0);
  // The header counts CSRCs in four bits, so 15 is the limit. The refused call leaves the two from
  // before in place, as the first byte below shows.
  EXPECT_EQ(sender.SetCSRCs(csrcs, 16), -1);
  ASSERT_EQ(Send(127, 10, kVideoFrameKey, nullptr, 999990), 0);
  const SentPacket& packet = transport.packets.at(0);
  EXPECT_EQ(packet.data[0], 0x92);
  EXPECT_EQ(packet.Number(16, 4), 12u);
  EXPECT_EQ(packet.Number(20, 4), 0xBEDE0004);
  // An element starts with its id in the upper four bits and its length less one in the lower
  // four: 0x12 is id 1 with three bytes. The frame was captured 10 ms ago, which is 900 ticks at
  // 90 kHz.
  EXPECT_EQ(packet.Number(24, 4), 0x12000000u + 10 * 90);
  // Seconds with 18 bits of fraction, cut to 24 bits, wrap every 64 s: the clock's 1000 s leave 40
  // s, or 0xA00000.
  EXPECT_EQ(packet.Number(28, 4), 0x32000000u + (1000000ull * 262144 / 1000 & 0xFFFFFF));
  EXPECT_EQ(packet.Number(32, 4), 0x40020000u);
  EXPECT_EQ(packet.Number(36, 4), 0x60020000u) << "a type may have two ids";
  // Without a capture time the offset stays 0.
  ASSERT_EQ(Send(127, 10), 0);
  EXPECT_EQ(transport.packets.at(1).Number(24, 4), 0x12000000u);
  // A header too long for the packet size sends nothing, and does not hang.
  sender.SetMaxPayloadLength(100);
  const uint32_t many[15] = {};
  sender.SetCSRCs(many, 15);
  // 12 bytes of fixed header, 60 of CSRCs and 20 of extension make 92, which leaves 8 of 100.
  EXPECT_EQ(sender.MaxDataPayloadLength(), 8u);
  EXPECT_EQ(Send(127, 10), 0);
  EXPECT_LE(transport.packets.back().data.size(), 100u);
  // Three more ids take a word each, so the header grows to 104 bytes and no longer fits. The room
  // then has to be 0, not a negative number wrapped around.
  for (const uint8_t id : {7, 8, 9}) sender.RegisterRtpHeaderExtension(VideoOrientation, id);
  EXPECT_EQ(Send(127, 10), -1);
  EXPECT_EQ(Send(100, 10), -1);
  EXPECT_EQ(sender.MaxDataPayloadLength(), 0u);
}

TEST_F(StandardSending, LostPacketsAreSentAgain) {
  sender.SetStorePacketsStatus(true, 100);
  RTPVideoHeader header;
  header.vp8.temporalIdx = 1;  // not to be sent again
  ASSERT_EQ(Send(100, 500, kVideoFrameDelta, &header), 0);
  for (int i = 0; i < 20; ++i) ASSERT_EQ(Send(127, 987, kVideoFrameDelta), 0);
  const uint16_t first = transport.packets[0].SequenceNumber();
  const auto nack = [&](std::vector<int> offsets, uint16_t rtt_ms) {
    transport.packets.clear();
    std::vector<uint16_t> numbers;
    for (const int offset : offsets) numbers.push_back(static_cast<uint16_t>(first + offset));
    sender.OnReceivedNACK(numbers, rtt_ms);
    std::vector<int> sent;
    for (const SentPacket& packet : transport.packets) {
      EXPECT_TRUE(packet.frame_type == kVideoFrameDelta && packet.frame_number == 5);
      EXPECT_TRUE(packet.packet_count == 0 && packet.packet_index == 0);
      sent.push_back(static_cast<uint16_t>(packet.SequenceNumber() - first));
    }
    return sent;
  };
  // Neither the packet of the upper layer nor the unknown number 300 is sent, and they don't keep
  // the numbers after them from being served.
  EXPECT_EQ(nack({0, 1, 300, 2}, 100), (std::vector{1, 2}));
  EXPECT_EQ(nack({1, 2, 3}, 100), (std::vector{3})) << "the others were sent again just now";
  clock.AdvanceMs(105);
  EXPECT_EQ(nack({1}, 100), (std::vector{1})) << "a packet can be lost twice";
  // 500 kbit/s over 100 ms are 6250 bytes: the seventh packet exceeds them.
  clock.AdvanceMs(2000);
  sender.SetTargetSendBitrate(500000);
  // These packets have 1000 bytes. Six stay below the budget, so one more may go and overrun it;
  // the eighth may not.
  EXPECT_EQ(nack({1, 2, 3, 4, 5, 6, 7, 8, 9}, 100).size(), 7u);
  // And 500 kbit/s are 62500 bytes a second.
  size_t sent = 0;
  // The round trip of 1 ms is shorter than a step of 8 ms, so only the bitrate holds packets back.
  // A second has room for 62.5 packets. The seven from above still count, as the loop takes just
  // 800 ms, which leaves about 56.
  for (int i = 0; i < 100; ++i) {
    clock.AdvanceMs(8);
    sent += nack({1, 2, 3, 4, 5, 6, 7, 8, 9}, 1).size();
  }
  EXPECT_NEAR(static_cast<double>(sent), 56, 3);
}

TEST_F(StandardSending, RetransmissionsMayHaveAStreamOfTheirOwn) {
  sender.SetStorePacketsStatus(true, 100);
  sender.SetRtxStatus(kRtxRetransmitted, true, 0x12345678);
  sender.SetRtxPayloadType(96);
  ASSERT_EQ(sender.SetMaxPayloadLength(1372), 0);
  ASSERT_EQ(Send(127, 1359), 0);
  // A copy, because the transport adds packets while this one is still compared.
  const SentPacket media = transport.packets.at(0);
  EXPECT_EQ(media.data.size(), 1372u);
  for (const int round : {0, 1}) {
    clock.AdvanceMs(1000);
    const uint16_t lost[] = {media.SequenceNumber()};
    sender.OnReceivedNACK(lost, 0);
    const SentPacket& copy = transport.packets.at(static_cast<size_t>(round) + 1);
    EXPECT_EQ(copy.data.size(), media.data.size() + 2);
    EXPECT_TRUE(copy.Ssrc() == 0x12345678 && copy.PayloadType() == 96 && copy.Marker());
    // The original sequence number stands in two bytes right behind the RTP header, then the
    // original payload follows. The stream of copies counts for itself, so the same packet lost
    // twice gets two different numbers there.
    EXPECT_EQ(copy.Number(12, 2), media.SequenceNumber());
    EXPECT_EQ(Bytes(copy.data.begin() + 14, copy.data.end()),
              Bytes(media.data.begin() + 12, media.data.end()));
    if (round == 1) {
      EXPECT_EQ(copy.SequenceNumber(),
                static_cast<uint16_t>(transport.packets[1].SequenceNumber() + 1));
    }
  }
  // Mode 2 sends every stored packet twice.
  sender.SetRtxStatus(kRtxAll, true, 0x12345678);
  transport.packets.clear();
  ASSERT_EQ(Send(127, 10), 0);
  ASSERT_EQ(transport.packets.size(), 2u);
  EXPECT_TRUE(transport.packets[0].Ssrc() == 0x12345678 && transport.packets[0].frame_number == -1);
  // The history takes no packet above 1372 bytes, so the longest ones are sent without storing.
  // Their copies come all the same and need two bytes beyond the maximum of 1400.
  sender.SetStorePacketsStatus(false, 0);
  ASSERT_EQ(sender.SetMaxPayloadLength(1400), 0);
  ASSERT_EQ(Send(127, 1387), 0);
  EXPECT_EQ(transport.packets[2].data.size(), 1402u) << "the copy of the longest packet";
}

TEST_F(StandardSending, OnlyStoredPacketsWaitForThePacer) {
  EXPECT_EQ(sender.SetPacedSending(true), 0);
  ASSERT_EQ(Send(127, 100), 0);
  EXPECT_EQ(transport.packets.size(), 1u) << "the pacer could not get it back";
  sender.SetStorePacketsStatus(true, 10);
  ASSERT_EQ(Send(127, 100), 0);
  EXPECT_EQ(transport.packets.size(), 1u);
  const auto number = static_cast<uint16_t>(transport.packets[0].SequenceNumber() + 1);
  // The values are the total of packets after each call: the packet stays in the history, so
  // asking for it twice sends it twice.
  for (const size_t sent : {2, 3}) {
    EXPECT_TRUE(sender.TimeToSendPacket(number, 0));
    ASSERT_EQ(transport.packets.size(), sent);
    EXPECT_EQ(transport.packets.back().SequenceNumber(), number);
  }
  EXPECT_TRUE(sender.TimeToSendPacket(number + 1, 0)) << "no longer needed";
}

TEST_F(StandardSending, PaddingComesInWholeSteps) {
  ASSERT_EQ(Send(127, 10), 0);
  const auto padding = [&](auto send) {
    transport.packets.clear();
    send();
    std::vector<int> lengths;
    for (const SentPacket& packet : transport.packets) {
      // 0xA0 is RTP version 2 with the padding bit. The last byte of such a packet is the count of
      // padding bytes, itself included.
      EXPECT_EQ(packet.data[0], 0xA0);
      EXPECT_EQ(packet.data.size(), 12u + packet.data.back());
      lengths.push_back(packet.data.back());
    }
    return lengths;
  };
  EXPECT_EQ(padding([&] { EXPECT_EQ(sender.PadForPacer(100), 224); }), std::vector{224});
  // Empty frames pad up to the target: 300 kbit/s over 240 are 1250 bytes.
  clock.AdvanceMs(20000);
  sender.SetTargetSendBitrate(300000);
  // Five packets of 224 are 1120 bytes, and of the 130 that are left 128 are sent. Unlike an empty
  // key frame, an empty frame of this type is no error.
  EXPECT_EQ(padding([&] { EXPECT_EQ(Send(127, 0, kFrameEmpty), 0); }),
            (std::vector{224, 224, 224, 224, 224, 128}));
  sender.SetSendingMediaStatus(false);
  EXPECT_EQ(sender.PadForPacer(100), 0);
}

TEST(RtpPacketHistory, KeepsTheNewest) {
  SettableClock clock(5000);
  RtpPacketHistory history(&clock);
  const auto put = [&](uint16_t number, size_t length) {
    Bytes packet(length);
    packet[2] = static_cast<uint8_t>(number >> 8);
    packet[3] = static_cast<uint8_t>(number);
    return history.PutPacket(packet, 0, kAllowRetransmission, {});
  };
  uint8_t buffer[1400];
  RtpPacketHistory::Packet packet;
  EXPECT_EQ(put(1, 1373), RtpPacketHistory::PutResult::kNotStored);
  history.SetStorePacketsStatus(true, 150);
  EXPECT_EQ(put(1, 1373), RtpPacketHistory::PutResult::kRefused);
  // 151 packets for 150 places: number 0 is overwritten by the last one, and number 1 is the
  // oldest left.
  for (uint16_t i = 0; i < 151; ++i) EXPECT_EQ(put(i, 1372), RtpPacketHistory::PutResult::kStored);
  EXPECT_FALSE(history.GetPacket(0, 0, buffer, &packet));
  EXPECT_TRUE(history.GetPacket(1, 0, buffer, &packet) && packet.length == 1372);
  EXPECT_FALSE(history.GetPacket(1, 0, std::span(buffer).first(1371), &packet));
  history.MarkResent(1);
  // Found, but resent less than 100 ms ago: the result is true with a length of 0, so a caller has
  // to look at both.
  EXPECT_TRUE(history.GetPacket(1, 100, buffer, &packet) && packet.length == 0);
  EXPECT_EQ(history.ReplaceHeader(Bytes(12, 9), 1), 0);
  EXPECT_EQ(history.ReplaceHeader(Bytes(12, 9), 999), -1);
  history.SetStorePacketsStatus(false, 0);
  EXPECT_FALSE(history.GetPacket(2, 0, buffer, &packet));
}

TEST(Bitrate, IsMeasuredOverTenPeriods) {
  SettableClock clock(1000000);
  Bitrate bitrate(&clock);
  bitrate.Process();
  for (int i = 0; i < 100; ++i) {
    clock.AdvanceMs(10);
    bitrate.Update(1250);
    bitrate.Process();
    // The first value comes when 100 ms are full, in the tenth round: 1250 bytes every 10 ms are
    // 1000000 bit/s.
    ASSERT_EQ(bitrate.CurrentBitrate(), i < 9 ? 0u : 1000000u) << i;
  }
  clock.AdvanceMs(50);
  bitrate.Update(1250);
  bitrate.Process();
  // The open period is too short to be closed by Process, so it is weighed in: the average counts
  // as 1000 ms, the new 10000 bits as 50 ms, which gives 961904 bit/s.
  EXPECT_EQ(bitrate.InstantBitrate(), (1000000ull * 1000 + 1250 * 8000) / 1050);
  clock.AdvanceMs(15000);
  // After so long a pause the open period no longer counts, and closing it leaves the average as
  // it was.
  EXPECT_EQ(bitrate.InstantBitrate(), 1000000u);
  bitrate.Process();
  EXPECT_EQ(bitrate.CurrentBitrate(), 1000000u);
}

TEST(SSRCDatabase, NoTwoSendersShareANumber) {
  const auto database = SSRCDatabase::Acquire();
  std::set<uint32_t> drawn;
  for (int i = 0; i < 1000; ++i) {
    // The numbers are drawn through a new Acquire each time and released through the first one, so
    // all of these calls have to reach the same set.
    const uint32_t ssrc = SSRCDatabase::Acquire()->NewSSRC();
    EXPECT_TRUE(ssrc != 0 && (ssrc & 0x80008000) == 0 && drawn.insert(ssrc).second);
  }
  for (const uint32_t ssrc : drawn) database->ReleaseSSRC(ssrc);
}

}  // namespace
}  // namespace OrvanRTC
