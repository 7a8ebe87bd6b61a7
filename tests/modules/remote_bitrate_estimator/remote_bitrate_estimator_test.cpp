// The receiver's estimate of the path, from arrival times.
#include <gtest/gtest.h>

#include "modules/remote_bitrate_estimator/remote_bitrate_estimator.h"
#include "modules/remote_bitrate_estimator/remote_rate_control.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {
namespace {

TEST(OveruseDetector, JitterIsNoOveruseButAGrowingDelayIs) {
  for (const uint32_t seed : {1, 2, 3, 4, 5}) {
    std::mt19937 random(seed);
    OveruseDetector detector;
    int64_t frame = 0;
    const auto receive = [&](int64_t delay_ms) {
      // Three packets share a timestamp and an arrival time and form one frame. Timestamps step by
      // 3000, which is 1/30 s at 90 kHz, matching the arrival times apart from the delay.
      for (int packet = 0; packet < 3; ++packet) {
        detector.Update(1000 + random() % 200, static_cast<uint32_t>(frame * 3000),
                        1000 + frame * 1000 / 30 + delay_ms);
      }
      ++frame;
      return detector.State() == BandwidthUsage::kOverusing;
    };
    // 1800 frames are a minute. The delay jumps between 0 and 20 ms but has no trend, so not one
    // frame may be called an overuse.
    while (frame < 60 * 30) {
      ASSERT_FALSE(receive(static_cast<int64_t>(random() % 21))) << frame;
    }
    int frames = 0;
    while (!receive(10 + 2 * frames) && frames < 100) ++frames;
    // The delay grows by 2 ms a frame, and 45 frames at 30 a second are the 1.5 seconds allowed.
    EXPECT_LE(frames, 45) << "1.5 s";
    // The queue drains again.
    int draining = 0;
    // Starts from the delay at which the overuse was found, as the last round left "frames"
    // unchanged, and takes off 5 ms a frame.
    while (detector.State() != BandwidthUsage::kUnderusing && draining < 100) {
      receive(10 + 2 * frames - 5 * ++draining);
    }
    EXPECT_LT(draining, 100);
  }
}

// Two detectors get the same frames, one of them also a straggler of the frame before. The delay
// grows by 3 ms a frame, so that there is a trend which a wrongly counted packet could disturb.
TEST(OveruseDetector, LatePacketsOfEarlierFramesDoNotCount) {
  OveruseDetector detector, reference;
  for (uint32_t frame = 0; frame < 200; ++frame) {
    detector.Update(1000, frame * 3000, 33 * frame + 3 * frame);
    reference.Update(1000, frame * 3000, 33 * frame + 3 * frame);
    if (frame > 0) detector.Update(1000, (frame - 1) * 3000, 33 * frame + 3 * frame + 20);
    ASSERT_EQ(detector.State(), reference.State());
    // Compared exactly, not nearly: a late packet must leave no trace in the filter at all.
    ASSERT_EQ(detector.NoiseVariance(), reference.NoiseVariance());
  }
}

TEST(RemoteRateControl, FollowsTheStateOfThePath) {
  using enum BandwidthUsage;
  RemoteRateControl control;
  // Feeds one measurement and then asks for the new estimate. Where a test needs the moment
  // between the two, it calls them separately.
  const auto step = [&](BandwidthUsage usage, uint32_t incoming, int64_t now_ms, double noise = 0) {
    control.Update({usage, incoming, noise}, now_ms);
    return control.UpdateBandwidthEstimate(now_ms);
  };
  step(kNormal, 0, 0);
  step(kNormal, 300000, 100);
  EXPECT_FALSE(control.ValidEstimate());
  // The first rate above zero came at 100 ms and gave no valid estimate yet. By 700 ms it does,
  // and the estimate starts at the incoming rate.
  EXPECT_EQ(control.Update({kNormal, 300000, 0}, 700), RateControlRegion::kMaximumUnknown);
  EXPECT_TRUE(control.ValidEstimate());
  EXPECT_EQ(control.LatestEstimate(), 300000u);
  const uint32_t risen = control.UpdateBandwidthEstimate(700);
  EXPECT_GT(risen, 300000u);
  EXPECT_LT(risen, 330000u);

  // An overuse is not overwritten before it is acted on.
  control.Update({kOverusing, 290000, 0}, 1700);
  control.Update({kNormal, 280000, 0}, 1750);
  // Nine tenths of 280000: the overuse of the first update is joined with the rate of the second.
  EXPECT_EQ(control.UpdateBandwidthEstimate(1750), 252000u);
  EXPECT_EQ(control.Update({kNormal, 250000, 0}, 2750), RateControlRegion::kNearMaximum);
  // Nine tenths of 20000 would be 18000, but the estimate doesn't fall below 30000.
  EXPECT_EQ(step(kOverusing, 20000, 3000), 30000u);
  // Far more than what comes in would be a guess.
  EXPECT_EQ(step(kUnderusing, 10000, 3500), 30000u);
  // No time has passed since the last step, but 10000 coming in is far below the estimate of
  // 30000, and that is reason enough.
  EXPECT_TRUE(control.TimeToReduceFurther(3500, 10000));

  RemoteRateControl fresh;
  fresh.SetRtt(0);
  // Sets the moment from which the waiting times below are counted.
  step(kNormal, 1, 5000);
  control.SetRtt(500);
  EXPECT_FALSE(control.TimeToReduceFurther(5199, 1000000));
  // An RTT of 500 ms makes it wait 200 ms, and an RTT of 0 still 10, so the wait is bounded on
  // both sides.
  EXPECT_TRUE(control.TimeToReduceFurther(5200, 1000000));
  control.SetRtt(0);
  EXPECT_FALSE(control.TimeToReduceFurther(5009, 1000000));
  EXPECT_TRUE(control.TimeToReduceFurther(5010, 1000000));
}

struct NotingObserver : RemoteBitrateObserver {
  void OnReceiveBitrateChanged(const std::vector<uint32_t>& list, uint32_t bitrate) override {
    ssrcs = list;
    bitrate_bps = bitrate;
    // Asks the estimator from within its own callback, which would hang if the estimator still
    // held its lock. The answer replaces what was passed in.
    if (estimator) estimator->LatestEstimate(&ssrcs, &bitrate_bps);  // no lock is held
  }
  std::vector<uint32_t> ssrcs;
  uint32_t bitrate_bps = 0;
  RemoteBitrateEstimator* estimator = nullptr;
};

TEST(RemoteBitrateEstimator, ReportsAllStreamsThatArrive) {
  SettableClock clock(100000);
  NotingObserver observer;
  const auto estimator = RemoteBitrateEstimatorFactory::Create(&observer, &clock, 1, 100000);
  // Set afterwards, because the factory needs the observer before there is an estimator.
  observer.estimator = estimator.get();
  // The senders' clock, kept apart from the arrival clock: at speed 0.9 the timestamps advance by
  // 18 ms while 20 ms pass, so each frame arrives 2 ms later than the last.
  double media_ms = 0;
  const auto run = [&](std::vector<uint32_t> ssrcs, int64_t ms, int32_t bytes, double speed) {
    for (int64_t end = clock.NowMs() + ms; clock.NowMs() < end; clock.AdvanceMs(20)) {
      for (const uint32_t ssrc : ssrcs) {
        RTPHeader header;
        header.ssrc = ssrc;
        header.timestamp = static_cast<uint32_t>(media_ms * 90);
        estimator->IncomingPacket(clock.NowMs(), bytes, header);
      }
      estimator->Process();
      media_ms += 20 * speed;
    }
  };
  std::vector<uint32_t> ssrcs;
  uint32_t bitrate;
  EXPECT_FALSE(estimator->LatestEstimate(&ssrcs, &bitrate));
  run({7, 5}, 5000, 1250, 1);
  EXPECT_EQ(observer.ssrcs, (std::vector<uint32_t>{5, 7}));
  // Each stream brings 1250 bytes every 20 ms, which are 500 kbit/s, so two of them make 1 Mbit/s.
  EXPECT_GT(observer.bitrate_bps, 1000000u);
  // One goes silent; the other one meets a queue: its frames take a tenth longer than they should.
  run({7}, 3000, 1250, 1);
  EXPECT_EQ(observer.ssrcs, std::vector<uint32_t>{7});
  run({7}, 3000, 1250, 0.9);
  // Below the 500 kbit/s that still arrive, so the overuse has brought the estimate under the
  // incoming rate.
  EXPECT_LT(observer.bitrate_bps, 500000u);
  clock.AdvanceMs(5000);
  estimator->Process();
  EXPECT_FALSE(estimator->LatestEstimate(&ssrcs, &bitrate)) << "everything starts over";
}

}  // namespace
}  // namespace OrvanRTC
