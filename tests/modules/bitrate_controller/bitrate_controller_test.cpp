// The sender's estimate of the path and how it is shared out.
#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "modules/bitrate_controller/bitrate_controller.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {
namespace {

// The fields are atomic because reports may arrive on another thread, as they do in the last test.
struct NotingObserver : BitrateObserver {
  void OnNetworkChanged(uint32_t bitrate, uint8_t fraction, uint32_t) override {
    bitrate_bps = bitrate;
    loss = fraction;
  }
  std::atomic<uint32_t> bitrate_bps = 0;
  std::atomic<int> loss = 0;
};

class Controller : public testing::Test {
 protected:
  // Packets since the last report, for each source.
  void Report(std::vector<std::pair<uint32_t, uint8_t>> sources, uint16_t rtt_ms = 0) {
    std::vector<RtcpReportBlock> blocks;
    for (size_t i = 0; i < sources.size(); ++i) {
      RtcpReportBlock block;
      block.source_ssrc = static_cast<uint32_t>(i + 1);
      // Sequence numbers run on from report to report, and the sum goes into the block. Adding -50
      // as an unsigned number wraps and moves the number back by 50.
      block.extended_highest_sequence_number = highest[i] += sources[i].first;
      block.fraction_lost = sources[i].second;
      blocks.push_back(block);
    }
    rtcp->OnReceivedRtcpReceiverReport(blocks, rtt_ms, clock.NowMs());
  }

  SettableClock clock{1000000};
  std::unique_ptr<BitrateController> controller = BitrateController::Create(&clock, false);
  std::unique_ptr<RtcpBandwidthObserver> rtcp = controller->CreateRtcpBandwidthObserver();
  NotingObserver first, second;
  uint32_t highest[2] = {1000, 2000};
};

// The steps build on each other, so their order matters. Low loss gives 1.08 times the rate plus
// 1000: 500000 becomes 541000. High loss takes off half the lost share: 255 of 256 leaves 257/512
// of the rate, or 271556. Between the two the rate stays.
TEST_F(Controller, LossMovesTheRate) {
  uint32_t bitrate;
  EXPECT_FALSE(controller->AvailableBandwidth(&bitrate));
  controller->SetBitrateObserver(&first, 500000, 100000, 1000000);
  const struct {
    const char* name;
    int64_t after_ms;
    std::vector<std::pair<uint32_t, uint8_t>> sources;
    uint32_t bitrate;
    int loss;
  } steps[] = {
      {"the first report says only where the numbers are", 0, {{0, 200}, {0, 200}}, 541000, 0},
      {"too few packets", 1000, {{15, 255}, {0, 0}}, 541000, 0},
      {"with these there are enough", 0, {{5, 255}, {0, 0}}, 541000u * 257 / 512, 255},
      {"not again so soon", 299, {{20, 100}, {0, 0}}, 541000u * 257 / 512, 100},
      {"weighted: 25 of 256 neither raise nor lower",
       1000,
       {{100, 10}, {300, 30}},
       541000u * 257 / 512,
       25},
      {"backwards", 0, {{static_cast<uint32_t>(-50), 200}, {100, 25}}, 541000u * 257 / 512, 25},
      {"little loss", 1000, {{100, 5}, {0, 0}}, 294280, 5},
      {"little loss again: from the last second's lowest", 500, {{100, 0}, {0, 0}}, 294280, 0},
      {"a cut", 1000, {{100, 100}, {0, 0}}, 236803, 100},
      {"little loss soon after it: from the cut rate", 200, {{100, 0}, {0, 0}}, 256747, 0},
  };
  for (const auto& step : steps) {
    clock.AdvanceMs(step.after_ms);
    // The weighted step averages by packets: (100 * 10 + 300 * 30) / 400 = 25. Later, 271556 *
    // 1.08 + 1000 = 294280 appears twice, since the second rise starts from the same lowest rate
    // of the last second. The cut gives 294280 * 412 / 512 = 236803.
    Report(step.sources);
    EXPECT_EQ(first.bitrate_bps, step.bitrate) << step.name;
    EXPECT_EQ(first.loss, step.loss) << step.name;
  }
  rtcp->OnReceivedEstimatedBitrate(150000);
  EXPECT_EQ(first.bitrate_bps, 150000u);
  rtcp->OnReceivedEstimatedBitrate(50000);
  EXPECT_EQ(first.bitrate_bps, 100000u) << "the configured minimum";
  // A sender on a short path keeps what TCP would get.
  clock.AdvanceMs(2000);
  // Lifts the limit of 50000 set above, which would otherwise hold the rate down.
  rtcp->OnReceivedEstimatedBitrate(1000000);
  Report({{100, 40}, {0, 0}}, 10);
  // Halving the loss share would end at the minimum of 100000. The TCP throughput equation holds
  // the rate higher: with 1000-byte packets, a loss of 40/255, a 10 ms round trip and a timeout of
  // four round trips it gives 702129.
  EXPECT_EQ(first.bitrate_bps, 702129u);
}

// Both observers have a minimum of 100000, and what exceeds the two minimums is split evenly. Of
// 250000, 50000 is left over; the first can take only 20000 of it, so the second gets 30000. With
// 150000 the minimums do not fit, and the first is served before the second.
TEST_F(Controller, WhatOneCannotUseGoesToTheOther) {
  const struct {
    uint32_t estimate, first_maximum;
    uint32_t first, second;
  } cases[] = {{300000, 200000, 150000, 150000},
               {250000, 120000, 120000, 130000},
               {150000, 200000, 100000, 50000}};
  for (const auto& one : cases) {
    controller = BitrateController::Create(&clock, false);
    rtcp = controller->CreateRtcpBandwidthObserver();
    // A new controller takes its first report as the starting point for sequence numbers, so this
    // must come before the one that counts.
    Report({{0, 0}});
    controller->SetBitrateObserver(&first, one.estimate, 100000, one.first_maximum);
    controller->SetBitrateObserver(&second, 0, 100000, 1000000);
    Report({{5, 0}}, 1);  // too few packets to change the rate, but the round trip is news
    EXPECT_EQ(first.bitrate_bps, one.first) << one.estimate;
    EXPECT_EQ(second.bitrate_bps, one.second) << one.estimate;
  }
}

// The observer is destroyed right after its removal while the other thread is still reporting.
// Removal must therefore leave no call to it running or to come. Repeating the race gives
// different interleavings a chance.
TEST_F(Controller, ARemovedObserverHearsNothingMore) {
  for (int round = 0; round < 20; ++round) {
    auto observer = std::make_unique<NotingObserver>();
    controller->SetBitrateObserver(observer.get(), 500000, 0, 3000000);
    std::thread reports([&] {
      // A new value each time, so that there is a change to report.
      for (uint32_t i = 0; i < 200; ++i) rtcp->OnReceivedEstimatedBitrate(100000 + i);
    });
    controller->RemoveBitrateObserver(observer.get());
    observer.reset();
    reports.join();
  }
}

}  // namespace
}  // namespace OrvanRTC
