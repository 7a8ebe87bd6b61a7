// The loss picture and the RTCP figures.
#include <gtest/gtest.h>

#include "modules/audio_coding/jitter_buffer/delay_manager.h"
#include "modules/audio_coding/jitter_buffer/delay_peak_detector.h"
#include "modules/audio_coding/jitter_buffer/jitter_buffer_rtcp.h"
#include "modules/audio_coding/jitter_buffer/statistics_calculator.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {
namespace {

class StatisticsCalculatorTest : public testing::Test {
 protected:
  StatisticsCalculatorTest() {
    statistics_.SetOutputBlockSize(160);
    statistics_.SetFrameLength(320);
    statistics_.SetPacketTiming(320, 0);
  }

  void Play(int ticks, Operations operation) {
    for (int i = 0; i < ticks; ++i) {
      statistics_.IncreaseCounter(160, 16000);
      statistics_.MarkTick(operation);
      statistics_.CorrectTick(operation);
    }
  }
  // Takes a packet of 20 ms out and plays it.
  void PlayPacket(uint16_t number, uint32_t timestamp) {
    // A packet of 20 ms covers two ticks of 160 samples: the first records the packet between
    // MarkTick and CorrectTick, the second only plays on.
    statistics_.IncreaseCounter(160, 16000);
    statistics_.MarkTick(kNormal);
    statistics_.RecordPacket(number, timestamp);
    statistics_.CorrectTick(kNormal);
    Play(1, kNormal);
  }
  // Reading also starts a new period, so a second report in a test sees only what came after the
  // first.
  JitterBufferNetworkStatistics Report() {
    JitterBufferNetworkStatistics report;
    statistics_.GetNetworkStatistics(16000, 800, delay_manager_, 320, &report);
    return report;
  }

  SettableClock clock_;
  DelayPeakDetector peak_detector_;
  DelayManager delay_manager_{150, &peak_detector_, &clock_};
  StatisticsCalculator statistics_;
};

// Packets 11 and 12 are missing in number and in time, hence the burst of 2. All five concealed
// ticks, 50 ms, are charged as loss and rounded up to 3 frames of 20 ms.
TEST_F(StatisticsCalculatorTest, MissingPacketsAreLossAndPausesAreNot) {
  PlayPacket(10, 0);
  Play(4, kExpand);
  PlayPacket(13, 3 * 320);
  Play(1, kExpand);
  PlayPacket(14, 4 * 320);  // came a little late: no time is missing
  JitterBufferNetworkStatistics report = Report();
  EXPECT_EQ(report.lost_frames, 3);  // five ticks
  EXPECT_EQ(report.longest_loss_burst, 2);
  EXPECT_EQ(report.current_buffer_size_ms, 50);

  // The next number but 200 ms more of time.
  PlayPacket(15, 5 * 320);
  // Packet 15 ends at 1920 and 16 starts at 4800; the 2880 samples between are these 18 ticks. The
  // numbers leave no hole, so none of it is loss.
  Play(18, kExpand);
  PlayPacket(16, 5 * 320 + 3200);
  EXPECT_EQ(Report().lost_frames, 0);

  // Both at once: one packet missing, then a pause.
  PlayPacket(17, 20000);
  // From 20320 to 23520 there are 3200 samples, 20 ticks, but only number 18 is absent, so the
  // burst is one packet long.
  Play(20, kExpand);
  PlayPacket(19, 20000 + 320 * 11);
  report = Report();
  EXPECT_EQ(report.longest_loss_burst, 1);

  // A gap that has not ended.
  Play(50, kExpand);
  EXPECT_EQ(Report().lost_frames, 0);
}

TEST_F(StatisticsCalculatorTest, RatiosSurviveLongPeriods) {
  Play(5000, kNormal);  // 800,000 samples
  // Half of the 800,000 samples gives 8192, as 16384 stands for the whole. The product 400000 *
  // 16384 = 6,553,600,000 does not fit in 32 bits. Lost samples of twice the period are held at
  // 16384.
  statistics_.AcceleratedSamples(400000);
  statistics_.LostSamples(1600000);
  const JitterBufferNetworkStatistics report = Report();
  EXPECT_EQ(report.accelerate_rate, 8192);
  EXPECT_EQ(report.packet_loss_rate, 16384);
  EXPECT_EQ(report.preemptive_rate, 0);
}

TEST_F(StatisticsCalculatorTest, CountsPacketsByTheirFate) {
  for (const uint16_t number : {5, 5, 6, 7}) {
    statistics_.PacketReceived(number, false, number == 6);
    statistics_.PacketTimeliness(number == 7);
  }
  statistics_.PacketAccepted(false);
  statistics_.PacketAccepted(true);
  statistics_.DecodeDone(320);
  statistics_.DecodeDone(0);
  const JitterBufferNetworkStatistics report = Report();
  EXPECT_EQ(report.distinct_sequence_numbers, 3);
  EXPECT_EQ(report.not_late_percent, 75);
  EXPECT_EQ(report.accepted_packets, 2);
  EXPECT_EQ(report.accepted_late_packets, 1);
  EXPECT_EQ(report.decode_calls, 2);
  EXPECT_EQ(report.productive_decode_calls, 1);
  EXPECT_EQ(Report().distinct_sequence_numbers, 0);
}

TEST_F(StatisticsCalculatorTest, HandsOutTheLastHundredWaitingTimes) {
  std::vector<int> times;
  for (int i = 0; i < 130; ++i) statistics_.StoreWaitingTime(i);
  statistics_.WaitingTimes(&times);
  ASSERT_EQ(times.size(), 100u);
  EXPECT_EQ(times[0], 100);
  // The times sit in a ring of 100: the values 100 to 129 overwrote places 0 to 29, while place 30
  // still holds 30. They are handed out by place, not by age.
  EXPECT_EQ(times[30], 30);
  statistics_.WaitingTimes(&times);
  EXPECT_TRUE(times.empty());
}

TEST(JitterBufferRtcpTest, CountsLossAcrossTheWrap) {
  JitterBufferRtcp rtcp;
  RtcpStatistics report;
  rtcp.Init(65533);
  for (const int packet : {0, 1, 2, 4, 5, 6, 7, 9}) {
    // Two of ten are missing; the others come 5 ms early or late.
    rtcp.Update(static_cast<uint16_t>(65533 + packet), 320 * packet,
                320 * packet + packet % 2 * 160);
  }
  rtcp.GetStatistics(/*no_reset=*/true, &report);
  // Numbers 3 and 8 are missing: 2 of 10 in 256ths is 51.2, cut to 51. With no_reset the interval
  // stays open, so the next call repeats the figure and closes it; the third finds no new packets
  // and reports 0.
  EXPECT_EQ(report.fraction_lost, 51);
  rtcp.GetStatistics(/*no_reset=*/false, &report);
  EXPECT_EQ(report.fraction_lost, 51);
  EXPECT_EQ(report.cumulative_lost, 2u);
  EXPECT_EQ(report.extended_highest_sequence_number, 65533u + 9);
  EXPECT_GT(report.jitter, 20u);
  EXPECT_LT(report.jitter, 80u);
  rtcp.GetStatistics(/*no_reset=*/false, &report);
  EXPECT_EQ(report.fraction_lost, 0);
}

}  // namespace
}  // namespace OrvanRTC
