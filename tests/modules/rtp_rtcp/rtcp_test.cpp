// Received RTCP, from bytes to what the module and its observers learn.
#include <gtest/gtest.h>

#include "modules/rtp_rtcp/rtcp/nack_list.h"
#include "modules/rtp_rtcp/rtcp/rtcp_receiver.h"
#include "modules/rtp_rtcp/rtcp/rtcp_sender.h"
#include "modules/rtp_rtcp/rtcp/tmmbr.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {
namespace {

using RTCPUtility::PacketKind;
using Bytes = std::vector<uint8_t>;

// Tests RTCP at several depths. Packets built as words by Rtcp go through RtcpPacketParser, which
// yields the kinds of items found, and then into RTCPReceiver, whose fixture acts as owner and
// observer and writes the calls down as text. The bounding set functions, NackList and RTCPSender
// are called directly. State lasts across the packets of a test and the clock moves only by
// AdvanceMs, so the order of cases is part of what is tested. The two constants are the SSRCs of
// the local and the remote side.
constexpr uint32_t kOwn = 0x11111111;
constexpr uint32_t kPeer = 0x22222222;

// Builds compound packets word by word.
struct Rtcp {
  // The first word holds version 2, the count or format, the type and the length. RTCP's length
  // leaves out the header word, so it equals the number of words given. The count has five bits;
  // from 32 on it would run into the padding and version bits. Returning the object lets calls be
  // chained into a compound packet.
  Rtcp& Packet(uint8_t type, uint8_t count, const std::vector<uint32_t>& words) {
    Word(0x80000000u | uint32_t{count} << 24 | uint32_t{type} << 16 |
         static_cast<uint32_t>(words.size()));
    for (const uint32_t word : words) Word(word);
    return *this;
  }
  // Highest byte first, the network order, whatever the order of the machine.
  void Word(uint32_t word) {
    for (int shift = 24; shift >= 0; shift -= 8)
      bytes.push_back(static_cast<uint8_t>(word >> shift));
  }
  Bytes bytes;
};

// Six words: the source reported on, the fraction lost above a total of 3, the highest sequence
// number, a jitter of 9, and the two values for the round trip time. A last_sr of 0 says that no
// sender report was received.
std::vector<uint32_t> Block(uint32_t source, uint8_t lost, uint32_t highest, uint32_t last_sr = 0,
                            uint32_t delay = 0) {
  return {source, uint32_t{lost} << 24 | 3, highest, 9, last_sr, delay};
}

// Joins word lists, so that a packet reads as its sender followed by its blocks.
std::vector<uint32_t> operator+(std::vector<uint32_t> a, const std::vector<uint32_t>& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

// Sender, NTP seconds and fraction (0x80000000 is half a second), RTP timestamp, 5 packets and 500
// octets. The 500 serves later to recognise this report.
const std::vector<uint32_t> kSenderReport = {kPeer, 1000, 0x80000000, 90000, 5, 500};
// Item type 1, length 2 and the two letters fill one word; the zero word ends the item list.
const std::vector<uint32_t> kCname = {kPeer, 0x01026869, 0};  // "hi"

TEST(RtcpParser, HandsOutItemsAndSkipsWhatMakesNoSense) {
  using enum PacketKind;
  // The third word spells REMB in ASCII. The next holds one SSRC, the exponent 2 and the mantissa
  // 1000.
  const std::vector<uint32_t> remb = {kPeer, 0, 0x52454D42, 0x01000000 | 2 << 18 | 1000, kOwn};
  // Block type 7 with a length of eight words: the SSRC and the seven numbers behind it.
  const std::vector<uint32_t> voip = {kPeer, 0x07000008, kOwn, 1, 2, 3, 4, 5, 6, 7};
  const std::vector<uint32_t> app = {kPeer, 0x41424344};
  // A bad item mostly costs only itself, and the PLI behind it is still found; a receiver report
  // without its SSRC ends the parsing. In the RPSI word 0x00640102 the first byte counts the
  // padding bits. 0x18 there claims 24 of them, more than the two data bytes have, so the second
  // kRpsi is missing. The 300 bytes of application data come out in three pieces.
  const struct {
    const char* name;
    Bytes packet;
    std::vector<PacketKind> kinds;
  } cases[] = {
      {"compound",
       Rtcp()
           .Packet(200, 1, kSenderReport + Block(kOwn, 1, 2))
           .Packet(202, 1, kCname)
           .Packet(206, 15, remb)
           .bytes,
       {kSr, kReportBlock, kSdes, kSdesChunk, kPsfbApp, kRemb, kRembItem}},
      {"RR without its SSRC", Rtcp().Packet(201, 0, {}).Packet(206, 1, {kPeer, kOwn}).bytes, {}},
      {"CNAME with a percent sign",
       Rtcp().Packet(202, 1, {kPeer, 0x01022569, 0}).Packet(206, 1, {kPeer, kOwn}).bytes,
       {kSdes, kPli}},
      {"CNAME that leaves its packet",
       Rtcp().Packet(202, 1, {kPeer, 0x01FF6869}).Packet(206, 1, {kPeer, kOwn}).bytes,
       {kSdes, kPli}},
      {"requests without items",
       Rtcp()
           .Packet(205, 5, {kPeer, kOwn})
           .Packet(206, 1, {kPeer, kOwn})
           .Packet(205, 1, {kPeer, kOwn, 5, 6})
           .bytes,
       {kSrRequest, kPli, kNack, kNackItem, kNackItem}},
      {"long application data",
       Rtcp().Packet(204, 3, app + std::vector<uint32_t>(75)).bytes,
       {kApp, kAppItem, kAppItem, kAppItem}},
      {"VoIP metrics", Rtcp().Packet(207, 0, voip).bytes, {kXrVoipMetrics}},
      {"other extended report",
       Rtcp().Packet(207, 0, {kPeer, 0x04000002, 1, 2}).Packet(206, 1, {kPeer, kOwn}).bytes,
       {kPli}},
      {"RPSI", Rtcp().Packet(206, 3, {kPeer, kOwn, 0x00640102}).bytes, {kRpsi, kRpsi}},
      {"RPSI without a whole byte",
       Rtcp().Packet(206, 3, {kPeer, kOwn, 0x18640102}).bytes,
       {kRpsi}},
      {"RPSI too long",
       Rtcp().Packet(206, 3, {kPeer, kOwn, 1, 2, 3, 4, 5, 6, 7, 8, 9}).bytes,
       {kRpsi}},
      {"BYE, jitter, FIR, SLI, unknown",
       Rtcp()
           .Packet(203, 2, {kPeer, 5})
           .Packet(195, 1, {7})
           .Packet(206, 4, {kPeer, 0, kOwn, 0x05000000})
           .Packet(206, 2, {kPeer, kOwn, 9})
           .Packet(210, 0, {1})
           .bytes,
       {kBye, kIj, kIjItem, kFir, kFirItem, kSli, kSliItem}},
      {"longer than it is",
       Rtcp().Packet(206, 1, {kPeer, kOwn}).Packet(206, 1, {kPeer}).bytes,
       {kPli}},
  };
  for (const auto& one : cases) {
    RTCPUtility::RtcpPacketParser parser(one.packet, true);
    std::vector<PacketKind> kinds;
    // kNotValid marks the end as well as a packet that cannot be parsed at all, so an empty list
    // is the expected result for the latter.
    for (auto kind = parser.Begin(); kind != kNotValid; kind = parser.Iterate())
      kinds.push_back(kind);
    EXPECT_EQ(kinds, one.kinds) << one.name;
  }
  // With false a packet that begins with a PLI is refused; the cases above pass true, and there
  // such a start is accepted.
  EXPECT_FALSE(RTCPUtility::RtcpPacketParser(Rtcp().Packet(206, 1, {1, 2}).bytes, false).IsValid());

  // Shifted out of every range, rates are as high as they can be.
  const Bytes high = Rtcp()
                         .Packet(206, 15, {kPeer, 0, 0x52454D42, 0x00FFFFFF})
                         .Packet(205, 3, {kPeer, kOwn, kOwn, 0xFFFFFFFF})
                         .bytes;
  RTCPUtility::RtcpPacketParser parser(high, true);
  // Runs to the end for its effect on the parser: the values of both packets are read from
  // CurrentPacket afterwards.
  for (auto kind = parser.Begin(); kind != kNotValid; kind = parser.Iterate()) {
  }
  // All bits of the exponent are set, giving 63, so shifting the mantissa would leave nothing of
  // it in 32 bits; the rate is held at the maximum instead.
  EXPECT_EQ(parser.CurrentPacket().remb_bitrate_bps, UINT32_MAX);
  EXPECT_EQ(parser.CurrentPacket().tmmbr.bit_rate_kbps, UINT32_MAX);
  EXPECT_EQ(parser.CurrentPacket().tmmbr.packet_overhead, 511u);
}

// Notes in words what the receiver tells its owner and its observers.
class RtcpReceiving : public testing::Test,
                      protected RtcpReceiverOwner,
                      protected RtcpIntraFrameObserver,
                      protected RtcpFeedbackObserver {
 protected:
  // A separate object because the receiver takes this observer as a unique_ptr, while the fixture
  // itself can only be lent.
  struct Bandwidth : RtcpBandwidthObserver {
    explicit Bandwidth(std::string* text) : notes(text) {}
    void OnReceivedEstimatedBitrate(uint32_t bitrate) override {
      *notes += "estimate " + std::to_string(bitrate) + "; ";
    }
    void OnReceivedRtcpReceiverReport(std::span<const RtcpReportBlock> blocks, uint16_t rtt,
                                      int64_t) override {
      *notes += "report " + std::to_string(blocks.size()) + " rtt " + std::to_string(rtt) + "; ";
    }
    // Points into the fixture, whose notes are declared before the receiver and so outlive it.
    std::string* notes;
  };

  RtcpReceiving() : receiver(0, &clock, this, {this, std::make_unique<Bandwidth>(&notes), this}) {
    receiver.SetLocalSsrcs(kOwn, {kOwn});
    receiver.SetRemoteSSRC(kPeer);
    // Drops whatever setting the SSRCs may have noted.
    notes.clear();
  }

  // Returns the time a test has set for a report block that names a sender report, and 0 for one
  // that names none. The round trip time is computed from it.
  int64_t SenderReportSendTime(uint32_t ntp) const override { return ntp ? send_time_ms : 0; }
  void HandleSendReportRequest() override { notes += "report wanted; "; }
  void HandleReceivedNack(std::span<const uint16_t> numbers) override {
    notes += "nack";
    for (const uint16_t number : numbers) notes += " " + std::to_string(number);
    notes += "; ";
  }
  void SetTMMBN(const TmmbrSet& set) override {
    notes += "bounding " + std::to_string(set.size()) + "; ";
  }
  void OnReceivedIntraFrameRequest(uint32_t) override { notes += "intra; "; }
  void OnReceivedSLI(uint32_t, uint8_t id) override { notes += "sli " + std::to_string(id) + "; "; }
  void OnReceivedRPSI(uint32_t, uint64_t id) override {
    notes += "rpsi " + std::to_string(id) + "; ";
  }
  void OnLocalSsrcChanged(uint32_t, uint32_t) override {}
  void OnApplicationData(int32_t, uint8_t, uint32_t, std::span<const uint8_t> data) override {
    notes += "app " + std::to_string(data.size()) + "; ";
  }
  void OnVoipMetrics(int32_t, const RtcpVoipMetrics& metrics) override {
    notes += "voip " + std::to_string(metrics.jb_absolute_maximum) + "; ";
  }
  void OnReceiveReport(int32_t, uint32_t) override {}

  std::string Receive(const Rtcp& rtcp) {
    notes.clear();
    RTCPUtility::RtcpPacketParser parser(rtcp.bytes, true);
    RtcpPacketSummary summary;
    // Two steps: processing fills the summary, and dispatching passes it on. The notes can thus
    // come in another order than the items of the packet.
    receiver.ProcessCompoundPacket(&summary, &parser);
    receiver.DispatchPacketInformation(summary);
    return notes;
  }

  SettableClock clock{1000000};
  int64_t send_time_ms = 0;
  std::string notes;
  RTCPReceiver receiver;
};

TEST_F(RtcpReceiving, TellsWhatEachPacketAsksFor) {
  const std::vector<uint32_t> both = {kPeer, kOwn};
  // The cases share one receiver. The first FIR comes before any report of its sender, so the same
  // number 5 still counts after the report; then its repetition is ignored, and so is number 6, as
  // no time has passed. A NACK item is a number and a mask of the next 16: 0xFFFF0001 asks for
  // 65535 and 0, 0x00058000 for 5 and 5 + 16 = 21. The RPSI bytes 0x81 0x02 carry seven bits each,
  // 1 x 128 + 2 = 130. The TMMBR asks for 500 x 1024 = 512000.
  const struct {
    const char* name;
    Rtcp packet;
    std::string notes;
  } cases[] = {
      {"FIR of a stranger", Rtcp().Packet(206, 4, {kPeer, 0, kOwn, 0x05000000}), "intra; "},
      {"report about us",
       Rtcp().Packet(201, 2, std::vector{kPeer} + Block(kOwn, 1, 2) + Block(5, 1, 2)),
       "report 1 rtt 0; "},
      {"FIR", Rtcp().Packet(206, 4, {kPeer, 0, kOwn, 0x05000000}), "intra; "},
      {"the same FIR", Rtcp().Packet(206, 4, {kPeer, 0, kOwn, 0x05000000}), ""},
      {"the next FIR at once", Rtcp().Packet(206, 4, {kPeer, 0, kOwn, 0x06000000}), ""},
      {"NACK over the wrap",
       Rtcp().Packet(205, 1, both + std::vector<uint32_t>{0xFFFF0001, 0x00058000}),
       "nack 65535 0 5 21; "},
      {"NACK for somebody else", Rtcp().Packet(205, 1, {kPeer, 5, 0xFFFF0001}), ""},
      {"PLI, SLI, SR request",
       Rtcp()
           .Packet(206, 1, both)
           .Packet(206, 2, both + std::vector<uint32_t>{9})
           .Packet(205, 5, both),
       "report wanted; intra; sli 9; "},
      {"RPSI", Rtcp().Packet(206, 3, both + std::vector<uint32_t>{0x00648102}), "rpsi 130; "},
      {"RPSI behind one that makes no sense",
       Rtcp()
           .Packet(206, 3, both + std::vector<uint32_t>{0x18640102})
           .Packet(206, 3, both + std::vector<uint32_t>{0x00648102}),
       "rpsi 130; "},
      {"REMB", Rtcp().Packet(206, 15, {kPeer, 0, 0x52454D42, 0x00000000 | 2 << 18 | 1000}),
       "estimate 4000; "},
      {"VoIP metrics", Rtcp().Packet(207, 0, {kPeer, 0x07000008, kOwn, 1, 2, 3, 4, 5, 6, 7}),
       "voip 7; "},
      {"application data",
       Rtcp().Packet(204, 1, std::vector<uint32_t>{kPeer, 1} + std::vector<uint32_t>(75)),
       "app 300; "},
      {"TMMBR",
       Rtcp().Packet(205, 3, both + std::vector<uint32_t>{kOwn, 500u << 9 | 10u << 26 | 40}),
       "bounding 1; estimate 512000; "},
      {"TMMBR for others and without a rate",
       Rtcp().Packet(205, 3, both + std::vector<uint32_t>{5, 500u << 9, kOwn, 40}), ""},
  };
  for (const auto& one : cases) EXPECT_EQ(Receive(one.packet), one.notes) << one.name;
}

TEST_F(RtcpReceiving, KeepsWhatSendersReport) {
  RtcpSenderInfo info;
  EXPECT_EQ(receiver.SenderInfoReceived(&info), -1);
  EXPECT_EQ(receiver.RTT(kPeer, nullptr, nullptr, nullptr, nullptr), -1);
  // Sent 300 ms ago, of which the peer kept it for 250.
  send_time_ms = clock.NowNtpMs() - 300;
  // The delay is counted in 1/65536 of a second, so 0x4000 is 250 ms and the first round trip is
  // 300 - 250 = 50 ms.
  const uint32_t quarter_second = 0x4000;
  Receive(Rtcp()
              .Packet(200, 1, kSenderReport + Block(kOwn, 1, 2, 77, quarter_second))
              .Packet(202, 1, kCname));
  // The send time now lies 400 ms back, which makes the second round trip 150 ms.
  send_time_ms -= 100;
  EXPECT_EQ(
      Receive(Rtcp().Packet(201, 1, std::vector{kPeer} + Block(kOwn, 1, 2, 77, quarter_second))),
      "report 1 rtt 150; ");
  uint16_t last, average, minimum, maximum;
  EXPECT_EQ(receiver.RTT(kPeer, &last, &average, &minimum, &maximum), 0);
  // The average of 50 and 150 is 100, and the smallest and largest values are kept beside it.
  EXPECT_TRUE(last == 150 && average == 100 && minimum == 50 && maximum == 150);
  // Room for the 255 bytes that an SDES item can hold and the closing zero.
  char name[256];
  EXPECT_EQ(receiver.RemoteCNAME(kPeer, name), 0);
  EXPECT_STREQ(name, "hi");
  EXPECT_TRUE(receiver.SenderInfoReceived(&info) == 0 && info.octet_count == 500);
  // A report of another sender changes nothing of it.
  Receive(Rtcp().Packet(200, 0, {5, 1, 2, 3, 4, 5}));
  EXPECT_TRUE(receiver.SenderInfoReceived(&info) == 0 && info.octet_count == 500);

  clock.AdvanceMs(3000);
  // Three intervals may pass without a report; the timeout begins with the first millisecond
  // beyond them.
  EXPECT_FALSE(receiver.ReportTimedOut(1000));
  clock.AdvanceMs(1);
  EXPECT_TRUE(receiver.ReportTimedOut(1000));
  EXPECT_FALSE(receiver.ReportTimedOut(1000)) << "once";
  // The stall of the sequence number is tracked apart from the timeout, so having told the one
  // does not silence the other.
  EXPECT_TRUE(receiver.SequenceStalled(1000));

  Receive(Rtcp().Packet(203, 1, {kPeer}));
  // The BYE removes what was kept about the peer, both its name and its round trip times.
  EXPECT_EQ(receiver.RemoteCNAME(kPeer, name), -1);
  EXPECT_EQ(receiver.ResetRTT(kPeer), -1);
}

TEST_F(RtcpReceiving, RequestsForALowerRateGrowOld) {
  // An empty receiver report, then a TMMBR with exponent 0, so the number passed in is the rate in
  // bit/s. It must fit the mantissa of 17 bits, at most 131071.
  const auto request = [](uint32_t sender, uint32_t kbps) {
    return Rtcp().Packet(201, 0, {sender}).Packet(205, 3, {sender, 0, kOwn, kbps << 9 | 40}).bytes;
  };
  EXPECT_EQ(Receive({request(7, 100000)}), "bounding 1; estimate 100000; report 0 rtt 0; ");
  clock.AdvanceMs(20000);
  // Both requests have an overhead of 40, so the lower rate alone limits and the set keeps one
  // entry.
  EXPECT_EQ(Receive({request(8, 50000)}), "bounding 1; estimate 50000; report 0 rtt 0; ");
  clock.AdvanceMs(5001);
  // Sender 7 was last heard 25001 ms ago and is dropped, while sender 8 is only 5001 ms old. The
  // second call finds nothing more to drop.
  EXPECT_TRUE(receiver.ExpireReceiveInformation());
  EXPECT_FALSE(receiver.ExpireReceiveInformation());
  clock.AdvanceMs(20000);
  notes.clear();
  // Now the request of sender 8 is 25001 ms old too. It no longer counts, although
  // ExpireReceiveInformation was not called again.
  receiver.RefreshBoundingSet();
  EXPECT_EQ(notes, "bounding 0; ");

  TmmbrSet set;
  bool owner = false;
  EXPECT_EQ(receiver.BoundingSet(&owner, &set), -1);
  Receive(Rtcp()
              .Packet(201, 0, {kPeer})
              .Packet(205, 4, {kPeer, 0, kOwn, 500000u << 9 | 40, 5, 1 << 9}));
  // Format 4 is the notification of the bounding set. It lists two entries, and the local SSRC is
  // one of them, which makes this side an owner.
  EXPECT_EQ(receiver.BoundingSet(&owner, &set), 2);
  EXPECT_TRUE(owner && set[0].packet_overhead == 40);
}

TEST_F(RtcpReceiving, AFloodOfSendersIsForgottenFromTheOldestOn) {
  // Ten thousand senders each leave a report block and a name. The clock stands still, so which
  // ones are oldest follows from their order and not from their times.
  for (uint32_t sender = 1000; sender < 11000; ++sender) {
    Receive(Rtcp()
                .Packet(201, 1, std::vector{sender} + Block(kOwn, 1, 2))
                .Packet(202, 1, {sender, 0x01026869, 0}));
  }
  std::vector<RtcpReportBlock> blocks;
  receiver.ReportBlocks(&blocks);
  EXPECT_EQ(blocks.size(), 256u);
  EXPECT_EQ(blocks.back().remote_ssrc, 10999u);
}

TEST(Tmmbr, OnlyTheRequestsThatLimitCount) {
  // An entry is a rate in kbit/s, an overhead in bytes per packet and an SSRC. What it leaves for
  // payload falls with the packet rate, and only entries that are lowest at some packet rate
  // limit. In the fourth case 200 with 20 bytes is lowest at first, but 500 with 100 bytes falls
  // faster and is lower from about 469 packets a second, so the set is {1, 0}.
  const struct {
    std::vector<TmmbrEntry> candidates;
    std::vector<size_t> bounding;  // indexes
    uint32_t minimum;
  } cases[] = {
      {{{500, 40, 1}}, {0}, 500},
      {{{300, 40, 1}, {300, 60, 2}}, {1}, 300},
      {{{200, 40, 1}, {400, 80, 2}, {1000, 80, 3}}, {0}, 200},
      {{{500, 100, 1}, {200, 20, 2}}, {1, 0}, 200},
      {{{10, 40, 1}}, {0}, 30},
      {{{500, 0, 1}, {0, 40, 2}}, {}, 30},
      {{{152, 100, 1}, {100, 10, 2}, {150, 60, 3}}, {1, 0}, 100},
      {{{100, 20, 1}, {120, 60, 2}, {110, 100, 3}}, {0, 2}, 100},
  };
  for (const auto& one : cases) {
    std::vector<uint32_t> ssrcs, expected;
    // The order is compared too: the set runs from low to high packet rates.
    for (const TmmbrEntry& entry : FindBoundingSet(one.candidates)) ssrcs.push_back(entry.ssrc);
    for (const size_t index : one.bounding) expected.push_back(one.candidates[index].ssrc);
    EXPECT_EQ(ssrcs, expected);
    uint32_t minimum = 0;
    EXPECT_TRUE(MinimumBitRate(one.candidates, &minimum));
    // The minimum does not go below 30, as the request for 10 shows. Without a usable request, in
    // the sixth case, it is 30 as well.
    EXPECT_EQ(minimum, one.minimum);
  }
  uint32_t minimum;
  // With no candidates at all there is no minimum, and only the return value says so.
  EXPECT_FALSE(MinimumBitRate({}, &minimum));
  const TmmbrSet set{{300, 40, 1}};
  EXPECT_EQ(LimitBitRates(set, 250)[0].bit_rate_kbps, 250u);
  // A limit of 0 means no limit, so the rate stays at 300.
  EXPECT_EQ(LimitBitRates(set, 0)[0].bit_rate_kbps, 300u);
}

TEST(NackList, AsksAgainOnlyAfterAnAnswerCouldHaveCome) {
  NackList list;
  // The selection is copied into a vector of its own, so that it can be compared after the call.
  const auto select = [&](std::vector<uint16_t> missing, uint16_t rtt_ms, uint32_t now_ms) {
    const auto selected = list.Select(missing, rtt_ms, now_ms);
    return std::vector<uint16_t>(selected.begin(), selected.end());
  };
  using Numbers = std::vector<uint16_t>;
  EXPECT_EQ(select({}, 0, 1000), Numbers());
  EXPECT_EQ(select({1, 2, 3}, 0, 1000), (Numbers{1, 2, 3}));
  EXPECT_EQ(select({1, 2, 3}, 0, 1050), Numbers());
  // Only 4 has not been asked for yet. With no round trip time known the whole list must wait
  // longer than 100 ms, and exactly 100 have passed.
  EXPECT_EQ(select({1, 2, 3, 4}, 0, 1100), (Numbers{4}));
  // 101 ms after the first request the whole list is due. The request for 4 alone, one millisecond
  // earlier, did not start the wait anew.
  EXPECT_EQ(select({2, 4}, 0, 1101), (Numbers{2, 4}));
  EXPECT_EQ(select({2, 4}, 40, 1166), Numbers()) << "5 + 1.5 x 40";
  EXPECT_EQ(select({2, 4}, 40, 1167), (Numbers{2, 4}));
  // A single request is limited to 253 numbers.
  EXPECT_EQ(select(Numbers(300), 40, 9999).size(), 253u);
}

TEST(RtcpSender, ChecksWhatItIsGiven) {
  SettableClock clock(1000);
  RTCPSender sender(0, false, &clock);
  EXPECT_FALSE(sender.TimeToSendRTCPReport(true));
  sender.SetRTCPStatus(kRtcpCompound);
  clock.AdvanceMs(399);
  EXPECT_FALSE(sender.TimeToSendRTCPReport(true));
  clock.AdvanceMs(1);
  // With true a report is due after 400 ms, with false only after 500, so the flag brings it
  // forward by 100.
  EXPECT_TRUE(sender.TimeToSendRTCPReport(true) && !sender.TimeToSendRTCPReport(false));
  clock.AdvanceMs(100);
  EXPECT_TRUE(sender.TimeToSendRTCPReport(false));

  // The limits of 1000 on both sides are themselves allowed.
  EXPECT_TRUE(sender.SetCameraDelay(1000) == 0 && sender.SetCameraDelay(-1000) == 0);
  EXPECT_TRUE(sender.SetCameraDelay(1001) == -1 && sender.SetCameraDelay(-1001) == -1);
  EXPECT_EQ(sender.SetApplicationSpecificData(1, 2, Bytes(8, 5).data(), 8), 0);
  // The length must be a multiple of four bytes. The refused call leaves the earlier data in
  // place, and that data was copied, as the vector it came from is gone by the next check.
  EXPECT_EQ(sender.SetApplicationSpecificData(1, 2, Bytes(8, 6).data(), 6), -1);
  EXPECT_EQ(sender.CurrentState().app_data, Bytes(8, 5));
  const RtcpReportBlock block;
  // The count field of a report has five bits, so 31 blocks are the most it can announce.
  for (uint32_t ssrc = 0; ssrc < 31; ++ssrc) EXPECT_EQ(sender.AddReportBlock(ssrc, &block), 0);
  EXPECT_EQ(sender.AddReportBlock(3, &block), -1);
  EXPECT_TRUE(sender.RemoveReportBlock(3) == 0 && sender.RemoveReportBlock(3) == -1);
  // An RTP header can name at most 15 contributing sources, and the sixteenth name is refused.
  for (uint32_t ssrc = 0; ssrc < 15; ++ssrc) EXPECT_EQ(sender.AddMixedCNAME(ssrc, "name"), 0);
  EXPECT_EQ(sender.AddMixedCNAME(20, "name"), -1);
  // A name that is too long is not refused but cut to 255 bytes, the most that the one byte length
  // of an SDES item can express.
  EXPECT_EQ(sender.SetCNAME(std::string(300, 'x').c_str()), 0);
  EXPECT_EQ(sender.CurrentState().cname.size(), 255u);
  EXPECT_EQ(sender.SetCNAME(nullptr), -1);
}

}  // namespace
}  // namespace OrvanRTC
