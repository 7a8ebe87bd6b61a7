// Damaged and invented packets for the receive side of standard RTP, and the same for RTCP.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "modules/bitrate_controller/bitrate_controller.h"
#include "system_wrappers/clock.h"
#include "tests/fuzz/fuzz_setting.h"
#include "tests/modules/rtp_rtcp/protected_stream.h"
#include "tests/modules/rtp_rtcp/receive_side.h"

namespace OrvanRTC {
namespace {

using Bytes = std::vector<uint8_t>;

// Hostile packets between two checks with good ones. Totals are rounded up to whole runs, so 5001
// payloads make two.
constexpr int kRunPackets = 5000;

// The tests take their own choices from this generator too, through Random, so one seed fixes both
// the damage and the course of a run.
class HostilePackets {
 public:
  HostilePackets() : random_(static_cast<uint32_t>(FuzzSetting("FUZZ_SEED", 1))) {}

  uint32_t Random(size_t below) { return static_cast<uint32_t>(random_() % below); }

  // `front`: how many bytes hold the numbers that a parser believes.
  Bytes Damaged(Bytes packet, size_t front) {
    // Five times in eight a few bytes near the front change and the rest stays valid, which gets
    // further into a parser than pure noise does. The packet must not be empty, as two of the
    // branches take a random number below its size.
    switch (Random(8)) {
      case 0:
        packet.resize(Random(3001), static_cast<uint8_t>(random_()));
        break;
      case 1:
        // Half of the lengths are below 80, where headers get cut off.
        packet.resize(Random(Random(2) ? 3001 : 80));
        for (uint8_t& byte : packet) byte = static_cast<uint8_t>(random_());
        // Sets the two top bits to version 2 and keeps the rest, so 0xFF becomes 0xBF. Otherwise
        // three of four random packets would fail at the version.
        if (!packet.empty()) packet[0] = static_cast<uint8_t>(0x80 | (packet[0] & 0x3F));
        break;
      case 2:
        for (size_t i = Random(packet.size()); i < packet.size(); ++i) {
          packet[i] = static_cast<uint8_t>(random_());
        }
        break;
      default:
        for (uint32_t n = 1 + Random(4); n > 0; --n) {
          packet[Random(std::min(packet.size(), front))] = static_cast<uint8_t>(random_());
        }
    }
    return packet;
  }

 private:
  std::mt19937_64 random_;
};

TEST(RtpFuzz, GoodFramesComeThroughAfterHostilePackets) {
  const uint64_t total = FuzzSetting("FUZZ_PAYLOADS", 100000);
  HostilePackets hostile;
  ProtectedStream stream;
  std::vector<Bytes> payloads;
  bool accept = true;
  // In the hostile part the callback refuses one packet in ten, so the error path of the receiver
  // runs as well.
  ReceiveSide receive_side([&](std::span<const uint8_t> payload, const ReceivedRtpHeader&) {
    payloads.emplace_back(payload.begin(), payload.end());
    return accept ? 0 : -1;
  });
  for (uint64_t done = 0; done < total; done += kRunPackets) {
    for (int i = 0; i < kRunPackets; ++i) {
      // The first step of each run sends a frame, so LastPackets has something to return in the
      // steps after it.
      const auto& packets = i % 20 == 0 ? stream.SendFrame() : stream.LastPackets();
      accept = hostile.Random(10) != 0;
      receive_side.Receive(hostile.Damaged(packets[hostile.Random(packets.size())].data, 40));
      payloads.clear();
      receive_side.clock.AdvanceMs(hostile.Random(20));
    }
    accept = true;
    // Some frames wash out what was invented; from then on losses are repaired as well.
    for (int frame = 0; frame < 24; ++frame) {
      payloads.clear();
      // 99 stands for no loss. In the last four frames one media packet is held back and has to be
      // rebuilt from the others, or IsWhole fails.
      const size_t lost = frame < 20 ? 99 : hostile.Random(ProtectedStream::kMediaPackets);
      const auto& packets = stream.SendFrame();
      for (size_t i = 0; i < packets.size(); ++i) {
        if (i != lost) receive_side.Receive(packets[i].data);
      }
      ASSERT_TRUE(IsWhole(stream.Frame(), payloads)) << done << " " << frame;
    }
  }
}

// Hostile compounds go into a sending module whose bandwidth observer feeds a bitrate controller.
// After each run one good report has to determine the bitrate that the observer sees. Observer and
// clock are declared before the controller and the module that point to them, so they are
// destroyed last.
TEST(RtcpFuzz, GoodReportsCountAfterHostileOnes) {
  struct Observer : BitrateObserver {
    void OnNetworkChanged(uint32_t bitrate, uint8_t, uint32_t) override { bitrate_bps = bitrate; }
    uint32_t bitrate_bps = 0;
  } observer;
  const uint64_t total = FuzzSetting("FUZZ_PAYLOADS", 100000);
  HostilePackets hostile;
  SettableClock clock(1000000);
  const auto controller = BitrateController::Create(&clock, false);
  controller->SetBitrateObserver(&observer, 500000, 100000, 3000000);
  RtpRtcpConfig configuration;
  configuration.clock = &clock;
  configuration.bandwidth_observer = controller->CreateRtcpBandwidthObserver();
  const auto module = RtpRtcp::CreateRtpRtcp(std::move(configuration));
  module->SetSSRC(0x01020304);
  module->SetSendingStatus(true);
  module->SetStorePacketsStatus(true, 100);

  // One of each kind, about the module's own stream where it matters.
  std::vector<Bytes> recorded;
  const struct {
    uint8_t type, count;
    size_t words;
  } kinds[] = {{200, 2, 18}, {201, 1, 7},  {202, 1, 6},  {203, 2, 2}, {204, 3, 40}, {205, 1, 6},
               {205, 3, 8},  {205, 4, 8},  {205, 5, 2},  {206, 1, 2}, {206, 2, 3},  {206, 3, 5},
               {206, 4, 4},  {206, 15, 6}, {207, 0, 10}, {195, 2, 2}};
  for (const auto& kind : kinds) {
    // The first byte holds version 2 and a count or format in the low five bits; the length counts
    // the 32-bit words after the first. {205, 1, 6} becomes 0x81, 205, 0, 6 and 24 more bytes.
    Bytes packet{static_cast<uint8_t>(0x80 | kind.count), kind.type, 0,
                 static_cast<uint8_t>(kind.words)};
    for (size_t word = 0; word < kind.words; ++word) {
      // Each word reads 0x01020304, the SSRC set above, so wherever a parser looks for a source it
      // finds the module's own.
      for (const uint8_t byte : {1, 2, 3, 4}) packet.push_back(byte);
    }
    recorded.push_back(packet);
  }
  // The bitrate is 6 bits of exponent and 18 of mantissa: 0x04EA60 has exponent 1 and mantissa
  // 60000, which makes 120000 bit/s. The length 5 stands for 24 bytes, six words less one.
  const Bytes remb{0x8F, 206, 0,   5,   9, 9,    9,    9,    0, 0, 0, 0,
                   'R',  'E', 'M', 'B', 1, 0x04, 0xEA, 0x60, 1, 2, 3, 4};
  recorded.push_back(remb);

  for (uint64_t done = 0; done < total; done += kRunPackets) {
    for (int i = 0; i < kRunPackets; ++i) {
      Bytes compound;
      // One to four parts are joined, so a damaged length in one part shifts where the next seems
      // to begin.
      for (uint32_t n = 1 + hostile.Random(4); n > 0; --n) {
        const Bytes part = hostile.Damaged(recorded[hostile.Random(recorded.size())], 20);
        compound.insert(compound.end(), part.begin(), part.end());
      }
      module->IncomingRtcpPacket(compound);
      clock.AdvanceMs(hostile.Random(20));
      if (i % 100 == 0) module->Process();
    }
    // Half a minute passes before the good report, so that limits from the hostile ones can age.
    clock.AdvanceMs(30000);
    module->Process();
    EXPECT_EQ(module->IncomingRtcpPacket(remb), 0);
    // The lower bound is the minimum given to the controller, the upper one the 120000 of the good
    // report.
    ASSERT_GE(observer.bitrate_bps, 100000u);
    ASSERT_LE(observer.bitrate_bps, 120000u);
  }
}

}  // namespace
}  // namespace OrvanRTC
