// Rates and protection that a sender derives from one user's reports.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "modules/vbfec/back_channel/bc_manager.h"
#include "modules/vbfec/decisions/way_meter.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kLargePicture = 640 * 360;

class User {
 public:
  // loss: 0 to 1.
  void Report(uint16_t bandwidth_kbps, double loss) {
    const auto loss_field = static_cast<uint16_t>(loss * 32768 + 0.5);
    std::vector<uint8_t> message{0xAA, 0xAA, 0x84, 18, 0};
    const auto put = [&](uint32_t value, int bytes) {
      while (bytes-- > 0) message.push_back(static_cast<uint8_t>(value >> (8 * bytes)));
    };
    put(bandwidth_kbps, 2);
    put(kPacketLossRate, 1);
    put(loss_field, 2);
    put(kPacketLossBurst, 1);
    put(0, 3);
    put(kBandwidthIndicate, 1);
    put(0x80000000, 4);
    put(0x80000000, 4);
    manager.OnReceivedBackChannelData(message);
  }

  // One frame encoded and reported that much later; 16 times for a steady delay.
  bool RoundTrips(int32_t ms, int times, int32_t* average = nullptr) {
    bool check = false;
    int32_t unused = -1;
    for (int i = 0; i < times; ++i, ++frame_) {
      manager.UpdateInfoAfterEncodeAFrame(frame_, 30);
      clock.AdvanceMs(ms);
      const auto number = static_cast<uint8_t>(frame_);
      const std::vector<uint8_t> report{0xAA, 0xAA, 8, 6, 0, 1, 0, 0, 0, number, 0x80};
      manager.OnReceivedBackChannelData(report);
      manager.UpdateRoundTripDelay({&frame_, 1}, check, average ? *average : unused);
    }
    return check;
  }

  struct Check {
    int32_t level = 0, adaptive_length = 0, loss = 0;
  };
  Check CheckBandwidth(int32_t pixels = kLargePicture) {
    Check check;
    manager.check_bandwidth(pixels, check.level, check.adaptive_length, check.loss);
    return check;
  }

  SettableClock clock{1000000};
  BcManager manager{&clock};

 private:
  uint32_t frame_ = 1;
};

TEST(SendDecisions, TheRateFollowsTheReports) {
  const struct {
    const char* name;
    std::function<void(User&)> prepare;
    int32_t pixels;
    int32_t expected;  // kbit/s for the video's link
  } cases[] = {
      {"first check", [](User& user) { user.Report(1000, 0); }, kLargePicture, 500},
      {"rises while there is no queue",
       [](User& user) {
         user.CheckBandwidth();
         user.Report(100, 0);
         user.manager.SetMaxVideoBitrate(2000);
         user.manager.SetMaxVideoBandwidth(640);
       },
       kLargePicture, 735},
      {"never below what arrives",
       [](User& user) {
         user.CheckBandwidth();
         user.Report(100, 0);
         user.manager.SetMaxVideoBandwidth(30);
       },
       kLargePicture, 100},
      {"the lowest rate",
       [](User& user) {
         user.CheckBandwidth();
         user.Report(40, 0);
         user.manager.SetMaxVideoBandwidth(30);
       },
       kLargePicture, 49},
      {"lossy: twice what arrives",
       [](User& user) {
         user.CheckBandwidth();
         user.Report(200, 0.9);
         user.manager.SetMaxVideoBandwidth(640);
       },
       kLargePicture, 400},
      {"small picture", [](User& user) { user.Report(600, 0); }, 320 * 180, 400},
      {"cap by the encoder",
       [](User& user) {
         user.Report(600, 0);
         user.manager.SetMaxVideoBitrate(250);
       },
       kLargePicture, 250},
      {"cap beyond all sense",
       [](User& user) {
         user.CheckBandwidth();
         user.Report(65535, 0);
         user.manager.SetMaxVideoBitrate(UINT32_MAX);
       },
       1280 * 720, 65535},
  };
  for (const auto& one : cases) {
    User user;
    one.prepare(user);
    user.CheckBandwidth(one.pixels);
    EXPECT_EQ(user.manager.GetMaxVideoBandwidth(), one.expected) << one.name;
    EXPECT_EQ(user.manager.GetTotalRate(), one.expected * 900 / 1000) << one.name;
  }
}

TEST(SendDecisions, OtherTrafficLeavesLessButNeverNegativeRates) {
  User user;
  user.manager.SetReservedRate(90000);
  user.Report(600, 0);
  user.CheckBandwidth();
  EXPECT_EQ(user.manager.GetTotalRate(), 360);
  user.manager.SetReservedRate(10000000);
  user.CheckBandwidth();
  EXPECT_EQ(user.manager.GetTotalRate(), 0);
  EXPECT_EQ(user.manager.GetBitrate(), 0u);
}

TEST(SendDecisions, ProtectionFollowsTheSmoothedLoss) {
  const struct {
    double loss;  // smoothed
    int32_t level, adaptive_length;
    uint32_t bitrate;  // of 450
  } cases[] = {{0, 0, 5, 450},    {0.0015, 0, 1, 450}, {0.03, 0, 1, 450},
               {0.12, 3, 0, 337}, {0.22, 2, 0, 300},   {0.3, 1, 0, 225}};
  for (const auto& one : cases) {
    User user;
    user.Report(600, one.loss * 8 / 3);  // three eighths of a first report count
    const User::Check check = user.CheckBandwidth();
    EXPECT_EQ(check.level, one.level) << one.loss;
    EXPECT_EQ(check.adaptive_length, one.adaptive_length) << one.loss;
    EXPECT_EQ(user.manager.GetBitrate(), one.bitrate) << one.loss;
    EXPECT_EQ(user.manager.GetFecRatioLevel(), one.level) << one.loss;
    EXPECT_NEAR(check.loss, one.loss * 100, 1) << one.loss;

    user.manager.SetFecLevel(25);
    EXPECT_EQ(user.CheckBandwidth().level, 10) << "forced, and limited";
    user.manager.SetFecMode(1);
    EXPECT_EQ(user.CheckBandwidth().level, 0) << "frames are protected one by one";
  }
  User slow;
  slow.manager.SetMaxVideoBitrate(120);
  slow.Report(100, 0.3);
  EXPECT_EQ(slow.CheckBandwidth().level, 0) << "no room for parity";
}

TEST(SendDecisions, InFecModeOneFrameAnIntervalIsProtected) {
  User user;
  std::string levels;
  const auto frame = [&](int32_t kind, bool connected) {
    user.manager.SetReferenceKind(kind);
    user.manager.SetFrameFecLevel(4, connected, 1000);
    levels += std::to_string(user.manager.GetFecRatioLevel());
    user.clock.AdvanceMs(300);
  };
  frame(0, true);
  user.manager.SetFecMode(2);
  for (int i = 0; i < 5; ++i) frame(0, true);
  frame(0, false);
  for (const int32_t kind : {1, 1, 1, 2}) frame(kind, true);
  EXPECT_EQ(levels,
            "4"
            "10001"
            "4"
            "0001");
}

TEST(SendDecisions, ASuddenDelayAsksForACheckOnceThereAreEnoughSamples) {
  User user;
  int32_t average = -1;
  EXPECT_FALSE(user.RoundTrips(900, 1, &average));
  EXPECT_FALSE(user.RoundTrips(100, 14, &average));
  EXPECT_EQ(average, -1);
  EXPECT_FALSE(user.RoundTrips(100, 17, &average));
  EXPECT_EQ(average, 100);
  EXPECT_TRUE(user.RoundTrips(700, 1, &average));
  EXPECT_EQ(average, 137);
  EXPECT_FALSE(user.RoundTrips(100, 1, &average));
}

// Pictures of half of what the meter allows, ten a second, over a way with a queue.
struct MeteredWay {
  const char* name;
  double kbps;
  int64_t delay_ms;     // there and back
  int64_t jitter_ms;    // of every third report
  int lost_every;       // report; 0: none
  int32_t least, most;  // that the meter allows after ten seconds; 0: no limit
};

TEST(WayMeter, AllowsWhatTheWayCarries) {
  const MeteredWay cases[] = {
      {"free", 10000, 40, 0, 0, 0, 0},         {"long", 10000, 600, 0, 0, 0, 0},
      {"with jitter", 10000, 40, 90, 0, 0, 0}, {"loses reports", 10000, 40, 0, 2, 0, 0},
      {"narrow", 60, 40, 0, 0, 25, 110},
  };
  for (const MeteredWay& one : cases) {
    WayMeter way;
    double free_ms = 0;
    int32_t limit = 100;
    std::multimap<int64_t, uint32_t> reports;
    int64_t left_ms = 0;
    uint32_t number = 0;
    for (int64_t now_ms = 1000; now_ms < 11000; ++now_ms) {
      for (; !reports.empty() && reports.begin()->first <= now_ms; reports.erase(reports.begin())) {
        way.OnReported(
            reports.begin()->second + 1, [](uint32_t) { return true; }, now_ms);
        limit = way.State(now_ms).limit_kbps;
      }
      if (now_ms % 100 != 0 || now_ms < std::max(left_ms, way.State(now_ms).drained_ms)) continue;
      const int32_t pace = limit == 0 ? 2000 : limit;
      const auto bytes = static_cast<size_t>(std::min(pace, 500) * 50 / 8);
      left_ms = now_ms + static_cast<int64_t>(8 * bytes) / pace;
      way.OnSent({number, bytes, bytes, now_ms, left_ms});
      free_ms = std::max(free_ms, static_cast<double>(now_ms)) +
                8.0 * static_cast<double>(bytes) / one.kbps;
      const int64_t late_ms = number % 3 == 1 ? one.jitter_ms : 0;
      const int64_t arrives_ms =
          std::max(left_ms, static_cast<int64_t>(free_ms)) + one.delay_ms + late_ms;
      if (one.lost_every == 0 || number % one.lost_every == 0) reports.emplace(arrives_ms, number);
      ++number;
    }
    EXPECT_GE(limit, one.least) << one.name;
    EXPECT_LE(limit, one.most) << one.name;
  }
}

// Reports get later and sooner again behind somebody's upload, while the receiver sees no queue or,
// for comparison, tells nothing. Nor does he see one well where pictures leave slowly.
TEST(WayMeter, ReportsThatWaitOnTheWayBackAreNoQueue) {
  const struct {
    bool sees_none;
    int64_t leaves_ms;  // a picture
    bool is_queue;
  } cases[] = {{false, 40, true}, {true, 40, false}, {true, 300, true}};
  for (const auto& [sees_none, leaves_ms, is_queue] : cases) {
    WayMeter way;
    int32_t least_limit = 1000;
    for (uint32_t number = 0; number < 300; ++number) {
      const int64_t now_ms = 1000 + 66 * int64_t{number};
      const int64_t waits_ms = std::abs(now_ms % 3000 - 1500) / 5;
      way.OnSent({number, 1000, 1000, now_ms - leaves_ms, now_ms});
      if (sees_none && number % 15 == 0) way.OnQueue(0, now_ms);
      way.OnReported(
          number + 1, [](uint32_t) { return true; }, now_ms + 40 + waits_ms);
      const int32_t limit = way.State(now_ms).limit_kbps;
      if (number > 60 && limit > 0) least_limit = std::min(least_limit, limit);
    }
    EXPECT_EQ(least_limit < 150, is_queue) << least_limit << " " << leaves_ms;
  }
}

// Both take 200 ms more from the third second on; only a queue is shorter after a pause.
TEST(WayMeter, TellsALongerWayFromAQueueThatStays) {
  for (const bool is_queue : {false, true}) {
    WayMeter way;
    bool was_limited = false;
    int64_t sent_ms = 0, longest_pause_ms = 0;
    for (uint32_t number = 0; number < 400; ++number) {
      const int64_t now_ms = 1000 + 66 * int64_t{number};
      if (now_ms < way.State(now_ms).drained_ms) continue;
      const bool after_pause = now_ms - sent_ms > 300;
      if (number > 0) longest_pause_ms = std::max(longest_pause_ms, now_ms - sent_ms);
      sent_ms = now_ms;
      const bool late = now_ms > 3000 && !(is_queue && after_pause);
      way.OnSent({number, 1000, 1000, now_ms, now_ms});
      const int64_t reported_ms = now_ms + (late ? 240 : 40);
      way.OnReported(
          number + 1, [](uint32_t) { return true; }, reported_ms);
      was_limited |= way.State(reported_ms).limit_kbps > 0;
    }
    EXPECT_EQ(was_limited, is_queue);
    EXPECT_GT(longest_pause_ms, 300);
    EXPECT_LT(longest_pause_ms, 700);
  }
}

// The first picture was complete with its last packet of parity: it took long to leave, not to
// pass.
TEST(WayMeter, TakesWhatParityMadeUpForForNoQueue) {
  WayMeter way;
  way.OnSent({0, 4000, 2000, 1000, 1300});
  way.OnReported(
      1, [](uint32_t) { return true; }, 1640);
  EXPECT_EQ(way.State(1640).limit_kbps, 106) << "as fast as it left";
  EXPECT_EQ(way.State(1640).drained_ms, 0);
}

// The reports before the first one may have been lost.
TEST(WayMeter, BeginsWithTheNewestPictureThatAReportTellsOf) {
  WayMeter way;
  way.OnSent({0, 2000, 2000, 1000, 1100});
  way.OnSent({1, 2000, 2000, 3000, 3100});
  way.OnReported(
      2, [](uint32_t) { return true; }, 3140);
  EXPECT_EQ(way.State(3140).limit_kbps, 160) << "as fast as it left";
  EXPECT_EQ(way.State(3140).drained_ms, 0);
}

// Without a queue the next picture takes as long. It leaves at once, and the others wait for what
// the queue holds.
TEST(WayMeter, ALateFirstReportIsJudgedByTheNextPicture) {
  const struct {
    int64_t took_ms;  // the second picture
    int32_t limit;
  } cases[] = {{600, 200}, {250, 40}};
  for (const auto& one : cases) {
    WayMeter way;
    const auto all_good = [](uint32_t) { return true; };
    way.OnSent({0, 2500, 2500, 1000, 1100});
    way.OnReported(1, all_good, 1700);
    EXPECT_EQ(way.State(1700).limit_kbps, 40);
    EXPECT_LE(way.State(1700).drained_ms, 1700);
    way.OnSent({1, 500, 500, 1700, 1700});
    EXPECT_EQ(way.State(1701).drained_ms, 2100);
    way.OnReported(2, all_good, 1700 + one.took_ms);
    EXPECT_EQ(way.State(2300).limit_kbps, one.limit) << one.took_ms;
  }
}

// Slower pictures alone would leave it full for seconds.
TEST(WayMeter, PicturesWaitForAQueueThatIsNearlyFullOnANarrowWay) {
  for (const int64_t late_ms : {120, 300}) {
    WayMeter way;
    way.OnSent({0, 2000, 2000, 1000, 1150});
    int64_t now_ms = 1190;
    for (uint32_t number = 1; number < 8; ++number) {
      way.OnReported(
          number, [](uint32_t) { return true; }, now_ms);
      way.OnSent({number, 300, 300, now_ms, now_ms});
      now_ms += 40 + late_ms;
    }
    way.OnReported(
        8, [](uint32_t) { return true; }, now_ms);
    EXPECT_EQ(way.State(now_ms).drained_ms > now_ms, late_ms == 300);
  }
}

// What it tells of the width holds at once; pictures then wait until the queue has passed. While
// reports are on time there is none.
TEST(WayMeter, FollowsAReceiverWhoSeesAQueueGrow) {
  const struct {
    int32_t kbps;
    int64_t grown_ms;
    int64_t now_ms;
    int32_t limit;
  } cases[] = {{300, 60, 1800, 270},
               {300, 60, 1600, 0},
               {300, 10, 1800, 0},
               {5000, 200, 1800, 0},
               {0, 200, 1800, 25}};
  for (const auto& one : cases) {
    WayMeter way;
    for (uint32_t number = 0; number < 12; ++number) {
      const int64_t now_ms = 1000 + 66 * int64_t{number};
      way.OnSent({number, 4500, 4500, now_ms, now_ms});
      if (number < 9)
        way.OnReported(
            number + 1, [](uint32_t) { return true; }, now_ms + 40);
    }
    way.OnGrowingQueue(one.kbps, one.grown_ms, one.now_ms);
    EXPECT_EQ(way.State(1800).limit_kbps, one.limit) << one.kbps << ", " << one.grown_ms;
    EXPECT_EQ(way.State(1800).drained_ms > 1900, one.limit > 0) << one.kbps << ", " << one.grown_ms;
  }
}

}  // namespace
}  // namespace OrvanRTC
