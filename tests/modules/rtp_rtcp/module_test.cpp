// The module's interface: results, refusals, and what its parts hear of each other.
#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "modules/bitrate_controller/bitrate_controller.h"
#include "modules/rtp_rtcp/rtp_rtcp.h"
#include "system_wrappers/clock.h"
#include "tests/modules/rtp_rtcp/noting_transport.h"

namespace OrvanRTC {
namespace {

using Bytes = std::vector<uint8_t>;

// Builds video or audio modules which share one simulated clock and one transport. The fixture
// owns both, so they outlive the modules that the tests create as locals.
class RtpModule : public testing::Test {
 protected:
  std::unique_ptr<RtpRtcp> Create(bool audio = false, RtpRtcp* parent = nullptr) {
    RtpRtcpConfig configuration;
    configuration.audio = audio;
    configuration.clock = &clock;
    configuration.parent_module = parent;
    configuration.outgoing_transport = &transport;
    auto module = RtpRtcp::CreateRtpRtcp(std::move(configuration));
    // Video modules can send at once under payload type 127, the one that Send uses. Audio modules
    // start without a payload type.
    if (!audio) {
      VideoCodec codec;
      codec.payload_type = 127;
      snprintf(codec.payload_name, sizeof(codec.payload_name), "H264");
      EXPECT_EQ(module->RegisterSendPayload(codec), 0);
    }
    return module;
  }
  static int32_t Send(RtpRtcp& module, const RTPVideoHeader* header = nullptr) {
    return module.SendOutgoingData(kVideoFrameKey, 127, 0, 0, Bytes(10), nullptr, header, 3, 0);
  }

  SettableClock clock{1000000};
  NotingTransport transport;
};

TEST_F(RtpModule, PacketSizesFollowTheTransport) {
  const auto module = Create();
  EXPECT_EQ(module->SetMaxTransferUnit(1401), -1);
  EXPECT_EQ(module->SetMaxTransferUnit(10), -1);
  // 1400 less 28 bytes for the IPv4 and UDP headers; the 12 bytes of the RTP header then leave
  // 1360 for data.
  EXPECT_EQ(module->MaxPayloadLength(), 1372);
  EXPECT_EQ(module->MaxDataPayloadLength(), 1360);
  EXPECT_EQ(module->SetTransportOverhead(true, true, 10), 0);
  // 1400 less 70: 40 for IPv6, 20 for TCP and the 10 given.
  EXPECT_EQ(module->MaxPayloadLength(), 1330);
  EXPECT_EQ(module->SetMaxTransferUnit(1400), 0);
  // Setting the packet size anew doesn't forget the overhead.
  EXPECT_EQ(module->MaxPayloadLength(), 1330);
  EXPECT_EQ(module->SetTransportOverhead(false, false, 0), 0);
  EXPECT_EQ(module->MaxPayloadLength(), 1372);
  EXPECT_EQ(module->SetMaxTransferUnit(150), 0);
  EXPECT_EQ(module->SetTransportOverhead(true, true, 10), -1);
  // 150 less 28. An overhead of 70 would leave too little, and the refusal must not leave half of
  // the new settings in force.
  EXPECT_EQ(module->MaxPayloadLength(), 122) << "refused whole";
}

TEST_F(RtpModule, KeyFramesAreAskedForInEightBytes) {
  const auto module = Create();
  EXPECT_EQ(module->RequestKeyFrame(), 0);
  const SentPacket& request = transport.packets.at(0);
  ASSERT_EQ(request.data.size(), 8u);
  // 0x80 is version 2, 0xC0 packet type 192, and the length of 1 means two words, as RTCP counts
  // them less one. The second word is the source of the request.
  EXPECT_TRUE(request.Number(0, 4) == 0x80C00001 && request.Number(4, 4) == module->SSRC());
  EXPECT_TRUE(request.frame_type == kVideoFrameKey && request.frame_number == -1);
  // These methods are accepted and report success, but put no packet of their own on the
  // transport: the count at the end is still 1.
  for (const int32_t method : {2, 3}) {
    module->SetKeyFrameRequestMethod(method);
    EXPECT_EQ(module->RequestKeyFrame(), 0);
  }
  module->SetKeyFrameRequestMethod(4);
  EXPECT_EQ(module->RequestKeyFrame(), -1);
  EXPECT_EQ(Create(true)->RequestKeyFrame(), -1);
  EXPECT_EQ(transport.packets.size(), 1u);
}

TEST_F(RtpModule, EachKindRefusesTheOthersOperations) {
  const auto video = Create();
  const auto audio = Create(true);
  const FecProtectionParams parameters;
  int8_t type;
  uint8_t id;
  bool on;
  // Each row holds a call and the result expected from the video and from the audio module. The
  // rows share both modules and run in order, so later ones see what earlier ones set: "which
  // retransmissions" reads back the 5 of the row before.
  const struct {
    const char* name;
    std::function<int32_t(RtpRtcp&)> call;
    int32_t video, audio;
  } cases[] = {
      {"packet size", [](RtpRtcp& m) { return m.SetAudioPacketSize(80); }, -1, 0},
      {"event without its payload type",
       [](RtpRtcp& m) { return m.SendTelephoneEventOutband(1, 2, 3); }, -1, -1},
      {"RED", [](RtpRtcp& m) { return m.SetSendREDPayloadType(120); }, -1, 0},
      {"which RED", [&](RtpRtcp& m) { return m.SendREDPayloadType(&type); }, -1, 0},
      {"level", [](RtpRtcp& m) { return m.SetAudioLevel(3); }, -1, 0},
      {"level extension", [](RtpRtcp& m) { return m.SetRTPAudioLevelIndicationStatus(true, 0); },
       -1, -1},
      {"which level extension",
       [&](RtpRtcp& m) { return m.GetRTPAudioLevelIndicationStatus(&on, &id); }, -1, 0},
      {"protection", [](RtpRtcp& m) { return m.SetGenericFECStatus(true, 1, 2); }, 0, -1},
      {"which protection", [&](RtpRtcp& m) { return m.GenericFECStatus(&on, &type, &type); }, 0,
       -1},
      {"how much protection",
       [&](RtpRtcp& m) { return m.SetFecParameters(&parameters, &parameters); }, 0, -1},
      {"retransmissions", [](RtpRtcp& m) { return m.SetSelectiveRetransmissions(5); }, 0, -1},
      {"which retransmissions", [](RtpRtcp& m) { return m.SelectiveRetransmissions(); }, 5, -1},
      {"pacing without a pacer", [](RtpRtcp& m) { return m.SetPacedSending(true); }, -1, -1},
      {"frequency", [](RtpRtcp& m) { return m.CurrentSendFrequencyHz(); }, 90000, 8000},
      {"16 CSRCs", [](RtpRtcp& m) { return m.SetCSRCs(std::vector<uint32_t>(16).data(), 16); }, -1,
       -1},
      {"camera delay", [](RtpRtcp& m) { return m.SetCameraDelay(1001); }, -1, -1},
      {"remote name",
       [](RtpRtcp& m) {
         char name[256];
         return m.RemoteCNAME(5, name);
       },
       -1, -1},
      {"remote sender",
       [](RtpRtcp& m) { return m.RemoteRTCPStat(static_cast<RtcpSenderInfo*>(nullptr)); }, -1, -1},
      {"a sent report", [](RtpRtcp& m) { return m.SendRTCP(kRtcpReport); }, 0, 0},
  };
  for (const auto& one : cases) {
    EXPECT_EQ(one.call(*video), one.video) << one.name;
    EXPECT_EQ(one.call(*audio), one.audio) << one.name;
  }
}

// When the remote side turns out to use the same SSRC, the module picks another. Whether it does
// depends on three things: if it is sending, if it has already changed once, and if the number was
// set by the caller.
TEST_F(RtpModule, ASharedSourceNumberIsGivenUpOnce) {
  const auto module = Create();
  const uint32_t first = module->SSRC();
  module->SetRemoteSSRC(first);
  const uint32_t second = module->SSRC();
  EXPECT_NE(second, first);
  // Not sending, and changed once already, so this collision is left alone.
  module->SetRemoteSSRC(second);
  EXPECT_EQ(module->SSRC(), second);
  module->SetSendingStatus(true);
  // The same number again, but now the module is sending and has to give way.
  module->SetRemoteSSRC(second);
  EXPECT_NE(module->SSRC(), second);
  module->SetSSRC(7);
  module->SetSendingStatus(false);
  // A number that the caller has chosen is kept, even in a collision.
  module->SetRemoteSSRC(7);
  EXPECT_EQ(module->SSRC(), 7u) << "set from outside";
}

TEST_F(RtpModule, StartingAndStoppingDrawsNewNumbers) {
  const auto module = Create();
  const uint32_t ssrc = module->SSRC();
  module->SetSendingStatus(true);
  // Starting draws a timestamp but keeps the SSRC; it is stopping that draws a new one.
  EXPECT_TRUE(module->Sending() && module->StartTimestamp() != 0 && module->SSRC() == ssrc);
  module->SetSendingStatus(false);
  EXPECT_NE(module->SSRC(), ssrc);
  module->SetStartTimestamp(0);
  module->SetSequenceNumber(1234);
  module->SetSendingStatus(true);
  // Values set by the caller survive: the start timestamp of 0 is not replaced on starting, nor
  // the sequence number on stopping.
  EXPECT_EQ(module->StartTimestamp(), 0u);
  module->SetSendingStatus(false);
  EXPECT_EQ(module->SequenceNumber(), 1234);
}

TEST_F(RtpModule, TimeOfTheNextProcess) {
  const auto module = Create();
  module->Process();
  EXPECT_EQ(module->TimeUntilNextProcess(), 5);
  clock.AdvanceMs(7);
  // Negative when the call is overdue: 5 ms were planned and 7 have passed.
  EXPECT_EQ(module->TimeUntilNextProcess(), -2);
  // With a process thread the rates are measured.
  uint32_t total = 0, video = 0;
  // 400 rounds of 5 ms are two seconds with 200 frames in each.
  for (int i = 0; i < 400; ++i) {
    clock.AdvanceMs(5);
    Send(*module);
    module->Process();
  }
  module->BitrateSent(&total, &video, nullptr, nullptr);
  // A packet counts 23 bytes: 12 of RTP header, the 10 of the frame and one more before them. The
  // two null pointers are for rates not asked for.
  EXPECT_EQ(total, 200u * 8 * 23);
  EXPECT_EQ(video, total);
}

// A frame given to the parent goes out through its children, each under its own SSRC. With several
// streams in the codec, the video header has to say which child is meant.
TEST_F(RtpModule, ParentsSendThroughTheirChildren) {
  auto parent = Create();
  auto first = Create(false, parent.get());
  auto second = Create(false, parent.get());
  // Turns the packets sent since the last call into a text of senders, "1" and "2" for the
  // children and "0" for anyone else, and clears the list for the next step.
  const auto sources = [&] {
    std::string text;
    for (const SentPacket& packet : transport.packets) {
      text += packet.Ssrc() == first->SSRC() ? '1' : packet.Ssrc() == second->SSRC() ? '2' : '0';
      EXPECT_EQ(packet.frame_number, -1);
    }
    transport.packets.clear();
    return text;
  };
  EXPECT_EQ(Send(*parent), 0);
  EXPECT_EQ(sources(), "12");
  VideoCodec simulcast;
  simulcast.payload_type = 127;
  snprintf(simulcast.payload_name, sizeof(simulcast.payload_name), "H264");
  simulcast.number_of_streams = 2;
  parent->RegisterSendPayload(simulcast);
  EXPECT_EQ(Send(*parent), -1) << "which stream?";
  RTPVideoHeader header;
  header.streamIndex = 1;
  // The index counts from 0 in the order in which the children were created, so 1 is the second.
  EXPECT_EQ(Send(*parent, &header), 0);
  EXPECT_EQ(sources(), "2");
  first->SetSendingMediaStatus(false);
  // Children that don't send media are left out of the count, so index 1 is now beyond the end.
  EXPECT_EQ(Send(*parent, &header), -1) << "only one stream is left";
  EXPECT_TRUE(parent->SendingMedia());
  // Set on a child but asked of the parent, which reports protection as on if a child has it.
  first->SetGenericFECStatus(true, 1, 2);
  bool enabled = false;
  int8_t type;
  EXPECT_TRUE(parent->GenericFECStatus(&enabled, &type, &type) == 0 && enabled);
  first.reset();
  second.reset();
  // Without children the module sends for itself again, and no stream index is needed although the
  // codec still names two.
  Send(*parent);
  EXPECT_EQ(transport.packets.size(), 1u) << "no longer a parent";
}

// Reports as bytes move the sender's rate.
TEST_F(RtpModule, ReceivedReportsReachTheBandwidthEstimate) {
  // Keeps the latest rate and loss. The loss is stored as an int, so that it can be compared with
  // plain numbers.
  struct Observer : BitrateObserver {
    void OnNetworkChanged(uint32_t bitrate, uint8_t loss, uint32_t) override {
      last = {bitrate, loss};
    }
    std::pair<uint32_t, int> last;
  } observer;
  const auto controller = BitrateController::Create(&clock, false);
  controller->SetBitrateObserver(&observer, 500000, 100000, 3000000);
  RtpRtcpConfig configuration;
  configuration.clock = &clock;
  configuration.bandwidth_observer = controller->CreateRtcpBandwidthObserver();
  const auto module = RtpRtcp::CreateRtpRtcp(std::move(configuration));
  // The report below names source 1, 2, 3, 4, which has to be this module's own for the block to
  // count.
  module->SetSSRC(0x01020304);

  // Builds a receiver report with one block: 0x81 is version 2 and the count, and length 7 stands
  // for 8 words, or 32 bytes. The loss is a fraction of 256. The clock then moves on by a second,
  // so that the next report comes later.
  const auto report = [&](uint8_t lost, uint16_t highest) {
    const Bytes packet{0x81,
                       201,
                       0,
                       7,
                       9,
                       9,
                       9,
                       9,
                       1,
                       2,
                       3,
                       4,
                       lost,
                       0,
                       0,
                       0,
                       0,
                       0,
                       static_cast<uint8_t>(highest >> 8),
                       static_cast<uint8_t>(highest),
                       0,
                       0,
                       0,
                       0,
                       0,
                       0,
                       0,
                       0,
                       0,
                       0,
                       0,
                       0};
    EXPECT_EQ(module->IncomingRtcpPacket(packet), 0);
    clock.AdvanceMs(1000);
  };
  report(0, 1000);
  // Without loss the rate grows by 8 percent and 1000 on top: 500000 * 1.08 + 1000.
  EXPECT_EQ(observer.last, std::pair(541000u, 0));
  report(51, 1100);
  // 51 of 256 is a loss of about 20 percent. The rate falls by half that share: 1 - 51 / 512 is
  // 461 / 512.
  EXPECT_EQ(observer.last, std::pair(541000u * 461 / 512, 51));
  // A REMB message for one source. In 0x04EA60 the upper 6 bits are the exponent 1 and the lower
  // 18 the mantissa 60000, so the receiver allows 60000 * 2 = 120000 bit/s.
  const Bytes remb{0x8F, 206, 0,   5,   9, 9,    9,    9,    0, 0, 0, 0,
                   'R',  'E', 'M', 'B', 1, 0x04, 0xEA, 0x60, 1, 2, 3, 4};
  EXPECT_EQ(module->IncomingRtcpPacket(remb), 0);
  // The limit is below the current rate and applies at once, while the loss stays as last
  // reported.
  EXPECT_EQ(observer.last, std::pair(120000u, 51));

  // Empty, too short, of no RTCP type, of version 1, and without room for a sender. The call
  // returns 0 for these as well, so the refusal shows in the observer, which hears nothing new.
  const struct {
    Bytes packet;
    int32_t result;
  } refused[] = {{{}, 0},
                 {{0x80, 201, 0}, 0},
                 {Bytes(8, 0x80), 0},
                 {{0x40, 201, 0, 1, 0}, 0},
                 {{0x80, 201, 0, 0}, 0}};
  for (const auto& one : refused) EXPECT_EQ(module->IncomingRtcpPacket(one.packet), one.result);
  EXPECT_EQ(observer.last, std::pair(120000u, 51));
}

}  // namespace
}  // namespace OrvanRTC
