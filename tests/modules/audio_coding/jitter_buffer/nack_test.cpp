/*
 * Drives a Nack through made-up packet arrivals and decodes, then compares the numbers it would
 * ask for again. Each test runs from two starting numbers. Expectations are given as packet
 * offsets, so one set serves both runs.
 */
#include "modules/audio_coding/jitter_buffer/nack.h"

#include <gtest/gtest.h>

namespace OrvanRTC {
namespace {

using Numbers = std::vector<uint16_t>;

class NackTest : public testing::TestWithParam<uint16_t> {
 protected:
  // Numbers count from the parameter, packets are 20 ms long.
  void Receive(int packet) { nack_.UpdateLastReceivedPacket(Number(packet), Timestamp(packet)); }
  void Decode(int packet) { nack_.UpdateLastDecodedPacket(Number(packet), Timestamp(packet)); }
  // With parameter 65533, packet 3 becomes number 0, so the gap of packets 2 to 4 spans the wrap.
  uint16_t Number(int packet) const { return static_cast<uint16_t>(GetParam() + packet); }
  static uint32_t Timestamp(int packet) { return 0xFFFFF800 + 320 * packet; }

  NackTest() { nack_.UpdateSampleRate(16000); }

  Nack nack_{2};
};

TEST_P(NackTest, AGapIsMissingOnceItIsTwoPacketsOld) {
  Receive(0);
  Receive(1);
  // Packet 2 is now three behind the newest and is listed; packets 3 and 4 are within the
  // threshold of two and wait.
  Receive(5);
  EXPECT_EQ(nack_.GetNackList(0), (Numbers{Number(2)}));
  Receive(6);
  EXPECT_EQ(nack_.GetNackList(0), (Numbers{Number(2), Number(3)}));
  Receive(3);
  EXPECT_EQ(nack_.GetNackList(0), (Numbers{Number(2)}));
  Receive(7);
  EXPECT_EQ(nack_.GetNackList(0), (Numbers{Number(2), Number(4)}));
}

TEST_P(NackTest, AsksOnlyForWhatCanStillBePlayed) {
  Receive(0);
  Receive(10);
  Decode(0);
  // Packet 4 is due in 80 ms.
  EXPECT_EQ(nack_.GetNackList(79), (Numbers{Number(4), Number(5), Number(6), Number(7)}));
  EXPECT_EQ(nack_.GetNackList(80), (Numbers{Number(5), Number(6), Number(7)}));
  // Packet 4 is now due in 70 ms, which is not more than the round trip of 70.
  Decode(0);  // 10 ms later
  EXPECT_EQ(nack_.GetNackList(70), (Numbers{Number(5), Number(6), Number(7)}));
  Decode(5);
  EXPECT_EQ(nack_.GetNackList(0), (Numbers{Number(6), Number(7)}));
}

TEST_P(NackTest, ALeapKeepsTheNewestNumbers) {
  EXPECT_EQ(nack_.SetMaxNackListSize(0), -1);
  EXPECT_EQ(nack_.SetMaxNackListSize(501), -1);
  Receive(0);
  Receive(30000);
  const Numbers list = nack_.GetNackList(0);
  // The 500 newest missing numbers are 29500 to 29999, and the last two are still too recent to
  // list.
  ASSERT_EQ(list.size(), 498u);
  EXPECT_EQ(list.front(), Number(29500));
  EXPECT_EQ(list.back(), Number(29997));
}

INSTANTIATE_TEST_SUITE_P(FromHereAndAcrossTheWrap, NackTest, testing::Values(100, 65533));

}  // namespace
}  // namespace OrvanRTC
