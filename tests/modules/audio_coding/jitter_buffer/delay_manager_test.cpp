// How long the buffer should be, from arrivals on a settable clock.
#include "modules/audio_coding/jitter_buffer/delay_manager.h"

#include <gtest/gtest.h>

#include <numeric>

#include "modules/audio_coding/jitter_buffer/buffer_level_filter.h"
#include "modules/audio_coding/jitter_buffer/delay_peak_detector.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {
namespace {

class DelayManagerTest : public testing::Test {
 protected:
  DelayManagerTest() {
    delay_manager_.SetMaximumDelay(0);
    delay_manager_.SetPacketAudioLength(20);
  }

  void Wait(int ms) {
    // Clock and counters move by the same time, since the manager is given both and they have to
    // agree on how long a pause was.
    clock_.AdvanceMs(ms);
    delay_manager_.UpdateCounters(ms);
  }
  // 20 ms packets at 16 kHz; the numbers wrap soon.
  void Receive(int packet, bool late = false) {
    // The number is 0 again at packet 6. The timestamp wraps at packet 13, where 0xFFFFF000 plus
    // 4160 gives 64.
    const auto number = static_cast<uint16_t>(65530 + packet);
    delay_manager_.Update(number, 0xFFFFF000 + 320 * packet, 16000, late);
  }
  void ReceiveOnTime(int first, int count) {
    // The wait comes first, so packet 1 arrives 20 ms after a packet 0 that was received on its
    // own.
    for (int packet = first; packet < first + count; ++packet) {
      Wait(20);
      Receive(packet);
    }
  }
  // Levels are in 1/256 of a packet; the shift drops the fraction.
  int TargetPackets() const { return delay_manager_.TargetLevel() >> 8; }

  SettableClock clock_;
  DelayPeakDetector peak_detector_;
  // Declared last, because it is given pointers to the clock and the detector and is so destroyed
  // before them.
  DelayManager delay_manager_{150, &peak_detector_, &clock_};
};

TEST_F(DelayManagerTest, TheTargetFollowsTheArrivals) {
  EXPECT_EQ(TargetPackets(), 4);
  Receive(0);
  ReceiveOnTime(1, 1);
  EXPECT_EQ(TargetPackets(), 1);  // after a start the first packets count most

  // Every fourth packet comes 60 ms late, with the next ones at its heels.
  int packet = 2;
  // The first of four packets comes after an interval of 4 packets, the others after none. The
  // shares in the histogram must still add up to exactly 2^30 after each bunch.
  for (int i = 0; i < 100; ++i) {
    Wait(80);
    for (int burst = 0; burst < 4; ++burst) Receive(packet++);
    const auto& histogram = delay_manager_.iat_vector();
    ASSERT_EQ(std::accumulate(histogram.begin(), histogram.end(), 0), 1 << 30);
  }
  EXPECT_EQ(delay_manager_.base_target_level(), 4);
  ReceiveOnTime(packet, 4000);
  EXPECT_EQ(delay_manager_.base_target_level(), 1);
}

TEST_F(DelayManagerTest, LostPacketsAreNoDelay) {
  Receive(0);
  Wait(20);
  Receive(3);  // two missing numbers, no time passed for them
  // Three numbers further within one packet time is early, so more than half of the total of 2^30
  // lies at interval 0.
  EXPECT_GT(delay_manager_.iat_vector()[0], 1 << 29);
  delay_manager_.Reset();
  Wait(2000);
  Receive(4);
  // 2000 ms are 100 packet times, more than the last bin stands for, so they are counted there.
  EXPECT_GT(delay_manager_.iat_vector()[DelayManager::kMaxIat], 1 << 29);
  EXPECT_EQ(delay_manager_.AverageIAT(), 63000000);  // 64 times the nominal time
}

TEST_F(DelayManagerTest, LimitsHoldTheTarget) {
  int lower = 0;
  int higher = 0;
  EXPECT_FALSE(delay_manager_.SetMinimumDelay(2251));  // three quarters of 150 packets
  // 100 ms make 5 packets and lift a target that the arrivals alone would leave at 1. The least
  // required delay still tells the 20 ms without the limit.
  EXPECT_TRUE(delay_manager_.SetMinimumDelay(100));
  Receive(0);
  ReceiveOnTime(1, 1);
  EXPECT_EQ(TargetPackets(), 5);
  EXPECT_EQ(delay_manager_.least_required_delay_ms(), 20);
  delay_manager_.BufferLimits(&lower, &higher);
  EXPECT_EQ(lower, 5 << 8);
  EXPECT_EQ(higher, 6 << 8);  // 20 ms above

  // The limits may not cross: 99 lies below the minimum of 100, and 201 above the maximum of 200.
  // Zero is accepted although the minimum still stands.
  EXPECT_FALSE(delay_manager_.SetMaximumDelay(99));
  EXPECT_TRUE(delay_manager_.SetMaximumDelay(200));
  EXPECT_FALSE(delay_manager_.SetMinimumDelay(201));
  EXPECT_TRUE(delay_manager_.SetMaximumDelay(0));
}

TEST_F(DelayManagerTest, StreamingKeepsTheLongestDelay) {
  delay_manager_.set_streaming_mode(true);
  Receive(0);
  ReceiveOnTime(1, 500);
  Wait(200);
  for (int packet = 501; packet < 511; ++packet) Receive(packet);
  const int after_the_stall = delay_manager_.TargetLevel();
  EXPECT_GE(after_the_stall, 9 << 8);
  ReceiveOnTime(511, 3000);
  // The stall was 10 packets long. A minute of regular arrivals may take off 270/256, about one
  // packet.
  EXPECT_GE(delay_manager_.TargetLevel(), after_the_stall - 270);
}

TEST_F(DelayManagerTest, AHiccupAtTheStartIsSoonForgotten) {
  Receive(0);
  ReceiveOnTime(1, 5);
  Wait(300);
  for (int packet = 6; packet < 21; ++packet) Receive(packet);
  EXPECT_GE(TargetPackets(), 10);
  ReceiveOnTime(21, 150);
  EXPECT_LE(TargetPackets(), 2);
}

TEST_F(DelayManagerTest, StreamingStandsTheWrapOfNumbers) {
  delay_manager_.set_streaming_mode(true);
  Receive(0);
  // The number wraps at packet 6 and again at packet 65542.
  ReceiveOnTime(1, 70000);
  EXPECT_LE(delay_manager_.TargetLevel(), 2 << 8);
}

TEST_F(DelayManagerTest, RecurringPeaksRaiseTheTarget) {
  Receive(0);
  int packet = 1;
  // A peak is 300 ms, or 15 packets, and comes every 3.3 s. The first one only starts the count,
  // so three peaks are needed for two periods.
  const auto seconds_with_a_peak = [&](int seconds) {
    ReceiveOnTime(packet, 50 * seconds);
    packet += 50 * seconds;
    Wait(300);
    for (int i = 0; i < 15; ++i) Receive(packet++);
  };
  seconds_with_a_peak(3);
  seconds_with_a_peak(3);
  EXPECT_FALSE(delay_manager_.PeakFound());  // one period is known
  seconds_with_a_peak(3);
  EXPECT_TRUE(delay_manager_.PeakFound());
  ReceiveOnTime(packet, 10);
  EXPECT_EQ(TargetPackets(), 15);
  ReceiveOnTime(packet + 10, 400);  // more than twice the period
  EXPECT_FALSE(delay_manager_.PeakFound());
  EXPECT_LT(TargetPackets(), 15);
}

TEST_F(DelayManagerTest, AStandstillAmongPeaksCountsOnceItComesBack) {
  Receive(0);
  int packet = 1;
  const auto target_after_peak = [&](int ms) {
    ReceiveOnTime(packet, 150);
    packet += 150;
    Wait(ms);
    for (int i = 0; i < ms / 20; ++i) Receive(packet++);
    ReceiveOnTime(packet, 10);
    packet += 10;
    return TargetPackets();
  };
  for (int i = 0; i < 4; ++i) target_after_peak(160);
  EXPECT_EQ(target_after_peak(160), 8);
  // 1200 ms are 60 packets. Once among peaks of 8 they leave the target alone; the second time
  // they set it.
  EXPECT_EQ(target_after_peak(1200), 8);
  EXPECT_EQ(target_after_peak(160), 8);
  EXPECT_EQ(target_after_peak(1200), 60);
}

TEST(DelayPeakDetectorTest, ForgetsPeriodsThatAreTooLong) {
  DelayPeakDetector detector;
  detector.SetPacketAudioLength(20);
  const auto peak_after = [&detector](int ms) {
    detector.IncrementCounter(ms);
    return detector.Update(20, 2);
  };
  peak_after(0);
  peak_after(5000);
  EXPECT_TRUE(peak_after(5000));
  peak_after(15000);  // not stored, but the next period counts from here
  EXPECT_EQ(detector.MaxPeakPeriod(), 5000);
  EXPECT_TRUE(peak_after(9000));
  EXPECT_EQ(detector.MaxPeakPeriod(), 9000);
  EXPECT_FALSE(peak_after(25000));
  EXPECT_EQ(detector.MaxPeakHeight(), -1);
}

// One delay spike of 200 ms (10 packets against a target of 3) every 20 seconds.
TEST(LongPeriodPredictorTest, RaisesTheDelayBeforeTheNextSpike) {
  SettableClock clock(1000);
  LongPeriodPredictor predictor(&clock);
  predictor.UpdatePeaks(64, 1);  // without a packet length nothing is learned
  predictor.SetPacketLengthMs(20);
  const auto delay_at = [&](int64_t ms) {
    while (clock.NowMs() < 1000 + ms) {
      clock.AdvanceMs(20);
      const bool spike = (clock.NowMs() - 1000) % 20000 == 0;
      predictor.UpdatePeaks(spike ? 10 : 6, 3);  // 60 ms above the target is nothing special
    }
    return predictor.PredictedDelay();
  };
  predictor.UpdatePeaks(10, 3);
  EXPECT_EQ(delay_at(39000), 0);
  EXPECT_EQ(delay_at(55900), 0);
  // 250 ms hold 12 whole packets. The spikes at 0, 20 and 40 s let the next be expected at 60 s;
  // the delay rises 4 s before that and falls 1 s after it.
  EXPECT_EQ(delay_at(56000), 12);  // 200 ms and a quarter more
  EXPECT_EQ(delay_at(60980), 12);
  EXPECT_EQ(delay_at(61000), 0);
}

TEST(BufferLevelFilterTest, SettlesAndSubtractsStretchedSamples) {
  BufferLevelFilter filter;
  filter.SetTargetBufferLevel(8);
  for (int i = 0; i < 3000; ++i) filter.Update(3, 0, 320);
  EXPECT_EQ(filter.filtered_current_level(), 641);  // truncation stops it short of 768
  // 320 stretched samples are one packet, or 256 in the level. The 100 packets after that would
  // take it below zero, so it stops there.
  filter.Update(3, 320, 320);
  EXPECT_EQ(filter.filtered_current_level(), 641 - 256);
  filter.Update(0, 32000, 320);
  EXPECT_EQ(filter.filtered_current_level(), 0);
}

}  // namespace
}  // namespace OrvanRTC
