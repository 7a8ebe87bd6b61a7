// Rates and protection that a sender derives from one user's reports.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "modules/vbfec/back_channel/bc_manager.h"
#include "modules/vbfec/decisions/send_decisions.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kLargePicture = 640 * 360;

class User {
 public:
  // loss: 0 to 1.
  void Report(uint16_t bandwidth_kbps, double loss) {
    // A fraction of 32768, rounded: 0.9 becomes 29491.
    const auto loss_field = static_cast<uint16_t>(loss * 32768 + 0.5);
    std::vector<uint8_t> message{0xAA, 0xAA, 0x84, 18, 0};
    // Writes the lowest `bytes` bytes of the value, high byte first. The fields below have to add
    // up to the 18 bytes announced in the header.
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
      // A picture report for one frame, which arrived: the count 1, the number in four bytes and
      // the bit 0x80. Only the last byte of the number is filled, so a User can go through 255
      // frames at most.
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

  // Before the manager, which keeps using it through the pointer it gets.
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
         // A first check has a result of its own, as the case above shows, so it is used up here.
         // SetMaxVideoBandwidth then sets the rate from which the measured check goes on: 640
         // rises by about 15 percent.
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
         // The largest unsigned value must not turn negative on its way into signed rates, or it
         // would cap everything to nothing.
         user.manager.SetMaxVideoBitrate(UINT32_MAX);
       },
       1280 * 720, 65535},
  };
  for (const auto& one : cases) {
    User user;
    one.prepare(user);
    user.CheckBandwidth(one.pixels);
    EXPECT_EQ(user.manager.GetMaxVideoBandwidth(), one.expected) << one.name;
    // A tenth of the link's rate is kept back: 735 leaves 661.
    EXPECT_EQ(user.manager.GetTotalRate(), one.expected * 900 / 1000) << one.name;
  }
}

TEST(SendDecisions, OtherTrafficLeavesLessButNeverNegativeRates) {
  User user;
  user.manager.SetReservedRate(90000);
  user.Report(600, 0);
  user.CheckBandwidth();
  // The reserve is in bit/s, the rates in kbit/s: 500 * 0.9 - 90 = 360. A reserve of 10000 kbit/s
  // would make this negative, and an unsigned bitrate would then become huge, so both end at 0.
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
    // Level n leaves n / (n + 1) of the 450 to the video and the rest to parity: 3/4 is 337, 2/3
    // is 300, 1/2 is 225. A lower level thus protects more, except for 0, which is no protection.
    uint32_t bitrate;  // of 450
  } cases[] = {{0, 0, 5, 450},    {0.0015, 0, 1, 450}, {0.03, 0, 1, 450},
               {0.12, 3, 0, 337}, {0.22, 2, 0, 300},   {0.3, 1, 0, 225}};
  for (const auto& one : cases) {
    User user;
    // To get 0.3 after smoothing, 0.8 is reported. More than 0.375 can't be reached this way, as
    // the report would exceed 1.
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
  // Frames are 300 ms apart and the interval is 1000 ms, so the first is protected, the three
  // after it are not, and the fifth is, 1200 ms after the first. Outside of this mode, and without
  // a connection, the level 4 is used as given.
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
  // 15 samples gave no average yet. After 17 more the 900 of the start has dropped out of the last
  // 16, so the average is exactly 100.
  EXPECT_FALSE(user.RoundTrips(100, 17, &average));
  EXPECT_EQ(average, 100);
  EXPECT_TRUE(user.RoundTrips(700, 1, &average));
  // 15 times 100 and once 700, divided by 16, is 137.5, cut to 137. The next normal delay asks for
  // no check, although the 700 is still among the samples.
  EXPECT_EQ(average, 137);
  EXPECT_FALSE(user.RoundTrips(100, 1, &average));
}

// Fifteen a second; all arrive. took_ms: until the report.
void Send(SendDecisions* user, uint32_t number, int64_t took_ms) {
  const int64_t now_ms = 1000 + 66 * int64_t{number};
  user->Way().OnSent({number, 4500, 4500, now_ms, now_ms});
  // The first argument is the end of the reported frames, hence one more than the last of them.
  user->Way().OnReported(
      number + 1, [](uint32_t) { return true; }, now_ms + took_ms);
}

// Where much is lost little comes, too: there it has to grow quickly.
TEST(SendDecisions, LessLeavesWhenTheReceiverSeesAQueueGrow) {
  const struct {
    uint32_t kbps;
    int32_t slower_percent;
    bool is_full;
  } cases[] = {{300, 10, true}, {300, 3, false}, {100, 10, false}, {100, 50, true}};
  for (const auto& one : cases) {
    SendDecisions user;
    for (uint32_t number = 0; number < 12; ++number) Send(&user, number, 40);
    // Sent but not reported, so one picture is still on its way when the network reports come.
    user.Way().OnSent({12, 4500, 4500, 1800, 1800});
    user.OnNetworkReport({.bandwidth_kbps = one.kbps}, 1800);
    // Negative values mean the opposite of their names: what arrives got slower, and the delay got
    // 100 ms longer. At 300 kbit/s 10 percent are enough for a limit and 3 are not; at 100 kbit/s
    // it takes more than 10.
    user.OnNetworkReport(
        {.bandwidth_kbps = one.kbps, .faster_percent = -one.slower_percent, .shorter_ms = -100},
        1800);
    EXPECT_EQ(user.Way().State(1800).limit_kbps > 0, one.is_full)
        << one.kbps << ", " << one.slower_percent;
  }
}

// While the way has a limit, small pictures never show that it carries more.
TEST(SendDecisions, ARaisedCapLeavesNoLowRateBehind) {
  // A `next` of 0 takes the cap away, and the rate has to come back to 300 instead of staying at
  // the 100 it was held to. A lower cap works at once.
  const struct {
    uint32_t cap, next;
    int32_t expected;
  } cases[] = {{100, 0, 300}, {100, 200, 200}, {100, 100, 100}, {200, 100, 100}};
  for (const auto& one : cases) {
    SendDecisions user;
    user.Way().OnSent({0, 2000, 2000, 1000, 1100});
    user.Way().OnReported(
        1, [](uint32_t) { return true; }, 1140);
    user.CheckBandwidth(kLargePicture);
    user.OnNetworkReport({.bandwidth_kbps = 90}, 1200);
    for (const uint32_t cap : {one.cap, one.next}) {
      user.SetMaxBitrate(cap);
      user.CheckBandwidth(kLargePicture);
    }
    EXPECT_EQ(user.MaxVideoBandwidth(), one.expected) << one.cap << ", " << one.next;
  }
}

// He sees no queue, though reports take longer and longer: they wait on the way back. But where it
// has been there since he sees pictures, he doesn't know an empty way.
TEST(SendDecisions, TheFirstReportsOnTheWayDontKnowIt) {
  for (const bool knows_way : {false, true}) {
    SendDecisions user;
    const auto report_no_queue = [&](uint32_t number) {
      user.OnNetworkReport({.bandwidth_kbps = 500}, 1000 + 66 * int64_t{number});
    };
    for (uint32_t number = 0; number < 25; ++number) {
      // 40 ms up to frame 10, then 12 ms more with each frame, so 208 ms for frame 24. The max
      // keeps the unsigned difference from wrapping for the first ten.
      Send(&user, number, 40 + 12 * (std::max(number, 10u) - 10));
      // Frames 0 to 9 get a report only if he is to know the empty way. Later both runs get the
      // same ones, at 14, 17, 20 and 23, so only the early reports make the difference.
      if (number < 10 ? knows_way : number > 13 && number % 3 == 2) report_no_queue(number);
    }
    EXPECT_EQ(user.Way().State(2700).limit_kbps > 0, !knows_way);
  }
}

}  // namespace
}  // namespace OrvanRTC
