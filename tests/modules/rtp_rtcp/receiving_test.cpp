// What the receive side tells its owner, and the statistics that it keeps.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "modules/rtp_rtcp/receive_statistics.h"
#include "modules/rtp_rtcp/rtp_payload_registry.h"
#include "modules/rtp_rtcp/rtp_receiver.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {
namespace {

using Bytes = std::vector<uint8_t>;

// Drives the payload registry, the video receiver and the receive statistics directly, mostly with
// headers filled in by hand. The registry tests compare return values and output arguments. The
// receiver tests use a fixture that is itself the receiver's data and feedback target and writes
// the callbacks into one string, so that their order is checked as well as their content. The
// statistics tests move a settable clock by hand to hit time limits to the millisecond. Steps
// within a test build on the state left by earlier ones, so they cannot be reordered freely.
TEST(RtpPayloadRegistry, RegistersEachTypeOnce) {
  RTPPayloadRegistry registry(0, RTPPayloadStrategy::Create(false));
  // The rows share one registry and depend on their order. Type 96 is first created as VP8, then
  // "vp8" only updates its rate to 200, and H264 on the same number returns 0 but changes nothing.
  // The types for red and ulpfec are accepted without counting as created.
  const struct {
    const char* name;
    int8_t type;
    uint32_t rate;
    int32_t result;
    bool created;
  } cases[] = {{"VP8", 64, 0, -1, false},    {"VP8", 75, 0, -1, false},   {"VP8", -1, 0, -1, false},
               {"VP8", 96, 100, 0, true},    {"vp8", 96, 200, 0, false},  {"H264", 96, 9, 0, false},
               {"red", 97, 0, 0, false},     {"ulpfec", 98, 0, 0, false}, {"H264", 99, 0, 0, true},
               {"VP8-other", 90, 0, 0, true}};
  for (const auto& one : cases) {
    // Reset for each row, so that a value left by the row before cannot pass for a result.
    bool created = false;
    EXPECT_EQ(registry.RegisterReceivePayload(one.name, one.type, 90000, 0, one.rate, &created),
              one.result)
        << one.name << int{one.type};
    EXPECT_EQ(created, one.created) << one.name << int{one.type};
  }
  Payload payload;
  ASSERT_TRUE(registry.PayloadTypeToPayload(96, &payload));
  // The rate is 200 from the second registration and not 9 from the H264 row, which shows that the
  // taken number kept its codec.
  EXPECT_TRUE(payload.specific.video_codec == kRtpVideoVP8 && payload.specific.rate == 200);
  int8_t type = 0;
  // The lookup by name ignores case too: "h264" finds the type registered as "H264".
  EXPECT_TRUE(registry.ReceivePayloadType("h264", 0, 0, 0, &type) == 0 && type == 99);
  EXPECT_EQ(registry.ReceivePayloadType("VP9", 0, 0, 0, &type), -1);
  EXPECT_TRUE(registry.red_payload_type() == 97 && registry.ulpfec_payload_type() == 98);
  EXPECT_TRUE(registry.DeRegisterReceivePayload(96) == 0);
  EXPECT_TRUE(registry.DeRegisterReceivePayload(96) == -1);

  // For audio a codec has one type.
  RTPPayloadRegistry audio(0, RTPPayloadStrategy::Create(true));
  bool created;
  EXPECT_EQ(audio.RegisterReceivePayload("PCMU", 0, 8000, 1, 0, &created), 0);
  // Unlike the video registry above, which returns 0 for another codec on a taken number, the
  // audio registry refuses it.
  EXPECT_EQ(audio.RegisterReceivePayload("PCMA", 0, 8000, 1, 0, &created), -1);
  // Registering PCMU again under 5 moves it, so type 0 is free afterwards.
  EXPECT_EQ(audio.RegisterReceivePayload("PCMU", 5, 8000, 1, 0, &created), 0);
  EXPECT_FALSE(audio.PayloadTypeToPayload(0, &payload));
}

TEST(RtpPayloadRegistry, RestoresRetransmittedPackets) {
  RTPPayloadRegistry registry(0, RTPPayloadStrategy::Create(false));
  // Twelve bytes of header with sequence number 1 and SSRC 3, then the original sequence number
  // 0x1234 in two bytes, then the payload 7, 8.
  const Bytes packet{0x80, 0xE0, 0, 1, 0, 0, 0, 2, 0, 0, 0, 3, 0x12, 0x34, 7, 8};
  RTPHeader header;
  header.headerLength = 12;
  header.payloadType = 96;
  uint8_t restored[16];
  size_t length = 0;
  // The original number replaces the one in the header, 0x55 replaces the SSRC, and the two bytes
  // that carried the number drop out: 16 bytes become 14. The marker bit and payload type in 0xE0
  // stay.
  ASSERT_TRUE(registry.RestoreRtxPacket(restored, packet, &length, 0x55, header));
  EXPECT_EQ(Bytes(restored, restored + length),
            (Bytes{0x80, 0xE0, 0x12, 0x34, 0, 0, 0, 2, 0, 0, 0, 0x55, 7, 8}));
  // With 13 bytes only one is left behind the header, too few for the two byte sequence number.
  EXPECT_FALSE(
      registry.RestoreRtxPacket(restored, std::span(packet).first(13), &length, 0, header));
  // Here the packet is whole, but the result needs 14 bytes and the buffer offers 13.
  EXPECT_FALSE(
      registry.RestoreRtxPacket(std::span(restored).first(13), packet, &length, 0, header));
}

// Plays both roles that the receiver calls back, and keeps a textual trace of the calls together
// with the last header delivered.
class Receiving : public testing::Test, protected RtpData, protected RtpFeedback {
 protected:
  Receiving() {
    for (const auto& [name, type] :
         {std::pair{"VP8", 100}, {"H264", 127}, {"I420", 90}, {"red", 116}}) {
      receiver->RegisterReceivePayload(name, static_cast<int8_t>(type), 90000, 0, 0);
    }
  }

  int32_t OnPayloadData(std::span<const uint8_t> payload,
                        const ReceivedRtpHeader& header) override {
    last = header;
    notes += "payload " + std::to_string(payload.size()) + "; ";
    // Lets a test refuse a payload after it was noted, to see whether the refusal reaches the
    // caller of IncomingRtpPacket.
    return accept ? 0 : -1;
  }
  bool OnRecoveredPacket(std::span<const uint8_t>) override { return true; }
  int32_t InitializeDecoder(int32_t, int8_t type, const char* name, int32_t frequency, uint8_t,
                            uint32_t) override {
    notes +=
        "decoder " + std::to_string(type) + " " + name + " " + std::to_string(frequency) + "; ";
    return 0;
  }
  void OnSsrcChanged(int32_t, uint32_t ssrc) override {
    notes += "ssrc " + std::to_string(ssrc) + "; ";
  }
  void OnCsrcChanged(int32_t, uint32_t csrc, bool added) override {
    notes += (added ? "+" : "-") + std::to_string(csrc) + "; ";
  }
  void ResetStatistics(uint32_t ssrc) override { notes += "reset " + std::to_string(ssrc) + "; "; }

  // A "!" at the end: refused.
  std::string Receive(uint32_t ssrc, uint8_t type, const Bytes& payload, uint8_t padding = 0,
                      const std::vector<uint32_t>& csrcs = {}) {
    // Cleared first, so the returned text covers this one packet.
    notes.clear();
    RTPHeader header;
    header.ssrc = ssrc;
    header.payloadType = type;
    header.paddingLength = padding;
    header.payloadFrequency = 90000;
    // Every packet gets a new timestamp, which the test can later compare with the one the
    // receiver remembers.
    header.timestamp = ++timestamp;
    header.numCSRCs = static_cast<uint8_t>(csrcs.size());
    // The list must fit into the fixed array of the header.
    std::copy(csrcs.begin(), csrcs.end(), header.csrcs);
    // The packet counts as in order, and 77 is the arrival time that the payload header test looks
    // for.
    if (!receiver->IncomingRtpPacket(header, payload, {}, true, 77)) notes += "!";
    return notes;
  }

  SettableClock clock{5000};
  RTPPayloadRegistry registry{0, RTPPayloadStrategy::Create(false)};
  std::string notes;
  ReceivedRtpHeader last;
  bool accept = true;
  uint32_t timestamp = 0;
  // Declared last, so it is destroyed first, while the notes and the registry it was given still
  // exist; its destructor makes callbacks that write to the notes.
  std::unique_ptr<RtpReceiver> receiver =
      RtpReceiver::CreateVideoReceiver(0, &clock, this, this, &registry);
};

TEST_F(Receiving, SourcesAndTypesAreFollowedInOrder) {
  const Bytes key{3, 1, 2};
  // A new source resets the old one, here 0 as there was none, and a new payload type then resets
  // the current one. The first payload byte is a header of its own, so two of the three bytes are
  // delivered.
  EXPECT_EQ(Receive(5, 127, key), "reset 0; ssrc 5; decoder 127 H264 90000; reset 5; payload 2; ");
  EXPECT_EQ(Receive(5, 127, key), "payload 2; ");
  // A new source with the same type sets the decoder up again, but the second reset is missing
  // because the type did not change.
  EXPECT_EQ(Receive(6, 127, key), "reset 5; ssrc 6; decoder 127 H264 90000; payload 2; ");
  EXPECT_EQ(Receive(6, 90, key), "decoder 90 I420 90000; reset 6; payload 2; ");
  EXPECT_EQ(Receive(7, 127, key), "reset 6; ssrc 7; decoder 127 H264 90000; reset 7; payload 2; ");
  EXPECT_EQ(receiver->SSRC(), 7u);
  EXPECT_EQ(receiver->Timestamp(), timestamp);
  EXPECT_EQ(Receive(7, 50, key), "!") << "unknown type";
  EXPECT_EQ(Receive(7, 50, {}), "") << "unknown, but empty";
  EXPECT_EQ(Receive(7, 116, {116, 1}), "!") << "RED inside RED";
  // Padding is part of the three bytes passed in, so 3 - 3 leaves an empty payload, which is still
  // delivered. No decoder note appears, so the refused types 50 and 116 did not replace 127 as the
  // current type.
  EXPECT_EQ(Receive(7, 127, {1, 2, 2}, 3), "payload 0; ") << "padding alone";
  EXPECT_EQ(Receive(7, 127, {1, 2, 9}, 9), "!") << "more padding than payload";
  accept = false;
  EXPECT_EQ(Receive(7, 127, key), "payload 2; !");
  accept = true;
  EXPECT_EQ(Receive(7, 127, key, 0, {1, 2}), "+1; +2; payload 2; ");
  // Newcomers are told before those that left: 3 is added, then 1 removed, and 2 is in both lists
  // and stays silent.
  EXPECT_EQ(Receive(7, 127, key, 0, {2, 3}), "+3; -1; payload 2; ");
  // No source is new or gone, yet the count rose from 2 to 3; this is told as an added source 0.
  EXPECT_EQ(Receive(7, 127, key, 0, {2, 3, 3}), "+0; payload 2; ");
  notes.clear();
  // Destroying the receiver reports the sources of its last list as removed, the doubled 3 twice.
  receiver.reset();
  EXPECT_EQ(notes, "-2; -3; -3; ");
}

TEST_F(Receiving, PayloadHeadersTellAboutTheFrame) {
  // Three bytes of frame tag, whose clear lowest bit means key frame, three of start code, then
  // the sizes in little endian. 0x4280 holds 640 in its lower 14 bits and a scale of 1 above them;
  // 0x01E0 is 480 without scale.
  const Bytes key_frame{0, 0, 0, 0x9D, 1, 0x2A, 0x80, 0x42, 0xE0, 1, 5};  // 640 x 480, scaled
  const auto with = [&](Bytes descriptor, const Bytes& frame) {
    for (const uint8_t byte : frame) descriptor.push_back(byte);
    return descriptor;
  };
  // In "VP8 with everything" 0x90 announces an extension and a partition start, and 0xF0 all four
  // optional fields. 0x81 0x2C is a 15 bit picture id, 1 x 256 + 44 = 300, then comes the index 7,
  // and 0x65 splits into layer 1, the sync bit and key index 5. The cut off key frame has 9 bytes
  // where its header needs 10. Where no picture id is sent, -1 is expected.
  const struct {
    const char* name;
    uint8_t type;
    Bytes payload;
    bool good;
    bool first, key;
    int16_t picture;
  } cases[] = {
      {"H.264 key", 127, {3, 1}, true, true, true, -1},
      {"H.264 later packet", 127, {0, 1}, true, false, false, -1},
      {"VP8 key frame", 100, with({0x10}, key_frame), true, true, true, -1},
      {"VP8 key frame cut off", 100, with({0x10}, Bytes(9)), false, false, false, -1},
      {"VP8 second partition", 100, with({0x11}, key_frame), true, false, false, -1},
      {"VP8 with everything", 100, {0x90, 0xF0, 0x81, 0x2C, 7, 0x65, 1}, true, true, false, 300},
      {"VP8 short picture id", 100, {0x80, 0x80, 0x05, 1}, true, false, false, 5},
      {"VP8 partition 9", 100, {0x19, 1}, false, false, false, -1},
      {"VP8 extension missing", 100, {0x90}, false, false, false, -1},
      {"VP8 without data", 100, {0x10}, false, false, false, -1},
  };
  for (const auto& one : cases) {
    // The text cannot be empty here, which back() requires: a good packet notes its payload and a
    // bad one ends in "!". Notes about changing decoders come earlier in the text and do not
    // matter.
    EXPECT_EQ(Receive(5, one.type, one.payload).back() != '!', one.good) << one.name;
    // A refused packet was not delivered, so the last header would still be that of an earlier
    // case.
    if (!one.good) continue;
    EXPECT_EQ(last.video.isFirstPacket, one.first) << one.name;
    EXPECT_EQ(last.frame_type, one.key ? kVideoFrameKey : kVideoFrameDelta) << one.name;
    EXPECT_EQ(last.video.vp8.pictureId, one.picture) << one.name;
    EXPECT_EQ(last.arrival_time_ms, 77);
    if (one.type == 100 && one.key) {
      EXPECT_TRUE(last.video.width == 640 && last.video.height == 480);
    }
    if (one.picture == 300) {
      const VP8PacketInfo& info = last.video.vp8;
      EXPECT_TRUE(info.tl0PicIdx == 7 && info.temporalIdx == 1 && info.layerSync &&
                  info.keyIdx == 5);
    }
  }
}

class Statistics : public testing::Test {
 protected:
  // Each packet counts as 100 bytes, which makes the byte totals easy to predict.
  void Receive(uint32_t ssrc, uint16_t number, uint32_t timestamp = 0, bool again = false) {
    statistics->IncomingPacket(Header(ssrc, number, timestamp), 100, again);
  }
  static RTPHeader Header(uint32_t ssrc, uint16_t number, uint32_t timestamp) {
    RTPHeader header;
    header.ssrc = ssrc;
    header.sequenceNumber = number;
    header.timestamp = timestamp;
    header.payloadFrequency = 90000;
    return header;
  }

  SettableClock clock{1000000};
  std::unique_ptr<ReceiveStatistics> statistics = ReceiveStatistics::Create(&clock);
  RtpReceptionReport report;
};

TEST_F(Statistics, CountLossBetweenReports) {
  for (uint16_t number = 100; number < 110; ++number) {
    if (number != 105) Receive(1, number);
  }
  const auto stream = statistics->GetStatistics(1);
  EXPECT_FALSE(stream->ReportStatistics(&report, false)) << "no report yet";
  ASSERT_TRUE(stream->ReportStatistics(&report, true));
  // One of ten expected packets is missing, and a tenth in RTCP's 8 bit fraction is 25, rounded
  // down.
  EXPECT_TRUE(report.fraction_lost == 25 && report.cumulative_lost == 1);
  EXPECT_EQ(report.extended_highest_sequence_number, 109u);
  Receive(1, 105, 0, true);  // sent again
  // Number 111 never arrives. Three packets are expected since the first report, 110 to 112, and
  // three came, counting the repeated 105, so the next fraction is 0.
  Receive(1, 110);
  Receive(1, 112);
  // Without the flag the stored report is returned again, and the packets since then do not show
  // in it.
  ASSERT_TRUE(stream->ReportStatistics(&report, false));
  EXPECT_EQ(report.cumulative_lost, 1u) << "still the first report";
  ASSERT_TRUE(stream->ReportStatistics(&report, true));
  EXPECT_TRUE(report.fraction_lost == 0 && report.extended_highest_sequence_number == 112);
  uint32_t bytes, packets;
  stream->DataCounters(&bytes, &packets);
  // Nine packets before the report and three after it; the repeated one counts in the totals.
  EXPECT_TRUE(bytes == 1200 && packets == 12);

  // The numbers wrap once, so the highest is 65536 + 1, and the wrap is not taken for loss.
  for (const uint16_t number : {65534, 65535, 0, 1}) Receive(2, number);
  ASSERT_TRUE(statistics->GetStatistics(2)->ReportStatistics(&report, true));
  EXPECT_TRUE(report.extended_highest_sequence_number == 65537 && report.cumulative_lost == 0);
}

TEST_F(Statistics, OrderRestartsFarBehind) {
  EXPECT_EQ(statistics->GetStatistics(1), nullptr);
  Receive(1, 1000);
  const auto stream = statistics->GetStatistics(1);
  // The next number is in order; a repeated one and one 40 behind are not.
  EXPECT_TRUE(stream->IsInOrder(1001) && !stream->IsInOrder(1000) && !stream->IsInOrder(960));
  // At 60 behind the default threshold is passed, and the number counts as a restart and not as
  // reordering.
  EXPECT_TRUE(stream->IsInOrder(940)) << "the sender began anew";
  statistics->SetReorderingThreshold(100);
  EXPECT_FALSE(stream->IsInOrder(940));
  Receive(2, 1000);
  // A source that first appears after the threshold was set takes it over as well.
  EXPECT_FALSE(statistics->GetStatistics(2)->IsInOrder(940)) << "set before it was there";
}

TEST_F(Statistics, JitterAndLatePackets) {
  uint32_t timestamp = 0;
  for (uint16_t number = 0; number < 200; ++number) {
    // 3000 units at 90 kHz are about 33 ms, the average gap between arrivals.
    Receive(1, number, timestamp += 3000);
    clock.AdvanceMs(number % 2 ? 23 : 43);  // 33 on average, 10 off
  }
  const auto stream = statistics->GetStatistics(1);
  ASSERT_TRUE(stream->ReportStatistics(&report, true));
  // Each gap is about 10 ms off, and 10 ms are 900 units.
  EXPECT_NEAR(report.jitter, 900, 60);
  // The timestamp jumps by a minute while the clock does not, and one such value would swamp the
  // average.
  Receive(1, 200, timestamp += 90000 * 60);  // a leap is no jitter
  ASSERT_TRUE(stream->ReportStatistics(&report, true));
  EXPECT_NEAR(report.jitter, 900, 60);

  // With a round trip of 30 ms a packet may be 11 ms late.
  const RTPHeader late = Header(1, 199, timestamp);
  // The late packet carries the timestamp of packet 200, which arrived at the current time, so the
  // clock's advance is exactly its delay.
  clock.AdvanceMs(11);
  EXPECT_FALSE(stream->IsOldRetransmission(late, 30));
  clock.AdvanceMs(1);
  EXPECT_TRUE(stream->IsOldRetransmission(late, 30));
  // Just as late, but its number is above the highest, so it cannot be a repetition.
  EXPECT_FALSE(stream->IsOldRetransmission(Header(1, 201, timestamp), 30)) << "in order";
}

TEST_F(Statistics, SilentSourcesAreNotActiveAndFloodsAreBounded) {
  Receive(1, 1);
  // The limit is 8 seconds: source 1 is still active after 7999 ms and no longer after one more.
  clock.AdvanceMs(7999);
  Receive(2, 1);
  EXPECT_EQ(statistics->ActiveStatistics().size(), 2u);
  clock.AdvanceMs(1);
  EXPECT_EQ(statistics->ActiveStatistics().size(), 1u);
  // The clock stands still in this loop, so none of these sources is silent. The count of 256 is
  // therefore a cap on those kept, and source 1 has been dropped entirely.
  for (uint32_t ssrc = 10; ssrc < 5000; ++ssrc) Receive(ssrc, 1);
  EXPECT_EQ(statistics->ActiveStatistics().size(), 256u);
  EXPECT_EQ(statistics->GetStatistics(1), nullptr);
}

}  // namespace
}  // namespace OrvanRTC
