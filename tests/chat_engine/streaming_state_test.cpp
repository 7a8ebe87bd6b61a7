// What large groups decide from the status text.
#include "chat_engine/streaming_state.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <string>
#include <utility>
#include <vector>

namespace OrvanRTC {
namespace {

std::string UserLine(uint32_t uid, int rendered, int high, int view_width, int view_height,
                     int connected = 1, const std::string& video = "640 x 360") {
  return " size " + std::to_string(view_width) + " x " + std::to_string(view_height) +
         " rendered " + std::to_string(rendered) + " high " + std::to_string(high) + " vedio " +
         video + " uid " + std::to_string(uid) + " connected " + std::to_string(connected) + " \n";
}

std::string StatusText(const std::vector<std::string>& users, const std::string& configuration) {
  std::string text = " users: " + std::to_string(users.size()) + "\n";
  for (const std::string& user : users) text += user;
  return text + " bpscfg " + configuration + " \n";
}

std::string Group(int online, const std::string& configuration) {
  std::vector<std::string> users = {UserLine(0, 0, 1, 0, 0, 0)};
  for (int i = 1; i <= online; ++i) users.push_back(UserLine(i, 60, 1, 640, 360));
  return StatusText(users, configuration);
}

TEST(StreamingState, SendsLessTheMoreUsersThereAre) {
  struct Case {
    int online;
    std::string configuration;
    int result, width, height, frame_rate, bitrate;
  };
  const std::string vga = "500000 fpscfg 15 sizecfg 640 x 480";
  const Case cases[] = {
      {3, vga, -1, 640, 480, 15, 500000},
      {5, vga, 0, 640, 360, 12, 80000},
      {10, "300000 fpscfg 15 sizecfg 320 x 240", 0, 320, 240, 8, 40000},
      {13, vga, 0, 240, 240, 8, 30769},
      {5, "0 fpscfg 15 sizecfg 640 x 480", 0, 640, 480, 15, 0},  // nothing to begin from
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.online);
    StreamingState state;
    ASSERT_EQ(state.Parse(Group(c.online, c.configuration).c_str(), 4200), 0);
    EXPECT_EQ(state.Evaluate(), c.result);
    EXPECT_EQ(state.current().width, c.width);
    EXPECT_EQ(state.current().height, c.height);
    EXPECT_EQ(state.current().frame_rate, c.frame_rate);
    EXPECT_EQ(state.current().bitrate, c.bitrate);
  }
}

// A call of which each row is the next moment.
TEST(StreamingState, LimitsTheHostsOwnSettingsByThoseWhoAreThere) {
  constexpr int kNone = 0;
  const struct {
    const char* what;
    int online;
    const char* told;                        // none: as it was set last
    int width, height, frame_rate, bitrate;  // that are set; none: not set
  } moments[] = {
      {"many come", 12, "500000 fpscfg 15 sizecfg 640 x 360", 320, 320, 8, 33333},
      {"the same", 12, nullptr, kNone, kNone, kNone, kNone},
      {"most leave", 3, nullptr, 640, 360, 15, 500000},
      {"more than ever", 50, nullptr, 240, 240, 8, 10000},
      {"a screen is shared", 50, "0 fpscfg 0 sizecfg 0 x 0", kNone, kNone, kNone, kNone},
      {"it ends", 50, nullptr, kNone, kNone, kNone, kNone},
      {"nothing was taken", 5, "10000 fpscfg 8 sizecfg 240 x 240", 640, 360, 12, 80000},
      {"not yet", 5, "10000 fpscfg 8 sizecfg 240 x 240", 640, 360, 12, 80000},
      {"the host's rate", 5, "60000 fpscfg 12 sizecfg 640 x 360", kNone, kNone, kNone, kNone},
      {"the host's size", 5, "60000 fpscfg 12 sizecfg 320 x 180", kNone, kNone, kNone, 0},
      {"alone", 1, "60000 fpscfg 12 sizecfg 320 x 180", kNone, kNone, 15, kNone},
  };
  StreamingState state;
  std::string last;
  for (const auto& moment : moments) {
    SCOPED_TRACE(moment.what);
    const std::string told = moment.told ? moment.told : last;
    ASSERT_EQ(state.Parse(Group(moment.online, told).c_str(), 4200), 0);
    const bool changes = moment.width + moment.frame_rate + moment.bitrate > 0;
    EXPECT_EQ(state.Evaluate(), changes || moment.online > 3 ? 0 : -1);
    EXPECT_EQ(state.users().empty(), moment.online < 4) << "whose streams are chosen";
    const StreamingConfiguration& set = state.current();
    EXPECT_EQ(state.size_changed() ? set.width : kNone, moment.width);
    EXPECT_EQ(state.size_changed() ? set.height : kNone, moment.height);
    EXPECT_EQ(state.frame_rate_changed() ? set.frame_rate : kNone, moment.frame_rate);
    EXPECT_EQ(state.bitrate_changed() ? set.bitrate : kNone, moment.bitrate);
    if (set.width == 0) continue;
    last = std::to_string(set.bitrate) + " fpscfg " + std::to_string(set.frame_rate) + " sizecfg " +
           std::to_string(set.width) + " x " + std::to_string(set.height);
  }
}

TEST(StreamingState, ReturnsToTheFirstConfigurationWhenUsersLeave) {
  StreamingState state;
  ASSERT_EQ(state.Parse(Group(13, "60000 fpscfg 10 sizecfg 320 x 240").c_str(), 4200), 0);
  ASSERT_EQ(state.Evaluate(), 0);
  EXPECT_EQ(state.current().width, 240);
  ASSERT_EQ(state.Parse(Group(4, "30769 fpscfg 8 sizecfg 240 x 240").c_str(), 4200), 0);
  ASSERT_EQ(state.Evaluate(), 0);
  EXPECT_TRUE(state.size_changed() && state.frame_rate_changed() && state.bitrate_changed());
  EXPECT_EQ(state.current().width, 320);
  EXPECT_EQ(state.current().height, 240);
  EXPECT_EQ(state.current().frame_rate, 10);
  EXPECT_EQ(state.current().bitrate, 60000);
}

TEST(StreamingState, TakesThoseInFullSizeWhoAreWatched) {
  const std::vector<std::string> lines = {
      UserLine(1, 20, 1, 640, 360),   // watched
      UserLine(2, 20, 1, 320, 240),   // in a small view
      UserLine(3, 20, 0, 1280, 720),  // small stream in a large view
      UserLine(4, 3, 1, 640, 360),    // nearly still
      UserLine(5, 8, 1, 640, 360),    // slow
      UserLine(6, 8, 0, 1280, 720),   // slow, small stream
  };
  StreamingState state;
  ASSERT_EQ(state.Parse(StatusText(lines, "500000 fpscfg 15 sizecfg 640 x 360").c_str(), 4200), 0);
  ASSERT_EQ(state.Evaluate(), 0);
  const struct {
    StreamingUser::Decision decision;
    float score;
  } expected[] = {{StreamingUser::kHigh, 3.0f},   {StreamingUser::kLow, 1.0f},
                  {StreamingUser::kHigh, 1.87f},  {StreamingUser::kLow, 0.0f},
                  {StreamingUser::kHigh, 2.125f}, {StreamingUser::kLow, 0.0f}};
  for (size_t i = 0; i < lines.size(); ++i) {
    EXPECT_EQ(state.users()[i].decision, expected[i].decision) << lines[i];
    EXPECT_FLOAT_EQ(state.users()[i].score, expected[i].score) << lines[i];
  }

  std::vector<std::string> many;
  for (uint32_t uid = 1; uid <= 12; ++uid) many.push_back(UserLine(uid, 60, 1, 640 + uid, 360));
  ASSERT_EQ(state.Parse(StatusText(many, "500000 fpscfg 15 sizecfg 640 x 360").c_str(), 4200), 0);
  ASSERT_EQ(state.Evaluate(), 0);
  for (const StreamingUser& user : state.users()) {
    EXPECT_EQ(user.decision == StreamingUser::kHigh, user.uid > 3) << user.uid;
  }
}

// Sixteen in a grid, and one who can hardly send.
TEST(StreamingState, StaysWithWhomItHasChosen) {
  constexpr int kUsers = 15;
  StreamingState state;
  std::vector<int> high(kUsers, 1);
  std::vector<int> changes;
  for (int round = 0; round < 12; ++round) {
    std::vector<std::string> lines;
    for (int i = 0; i < kUsers; ++i) {
      const int rendered = i == 0 && round % 2 ? 8 : 30;
      lines.push_back(
          UserLine(i + 1, rendered, high[i], 480, 270, 1, high[i] ? "240 x 240" : "108 x 108"));
    }
    const std::string text = StatusText(lines, "30769 fpscfg 8 sizecfg 240 x 240");
    ASSERT_EQ(state.Parse(text.c_str(), 4200), 0);
    ASSERT_EQ(state.Evaluate(), 0);
    int changed = 0;
    for (int i = 0; i < kUsers; ++i) {
      const int now_high = state.users()[i].decision == StreamingUser::kHigh;
      changed += std::exchange(high[i], now_high) != now_high;
    }
    changes.push_back(changed);
  }
  EXPECT_EQ(std::count(high.begin(), high.end(), 1), 9);
  EXPECT_EQ(changes[0], 6);
  EXPECT_LE(std::accumulate(changes.begin() + 1, changes.end(), 0), 2);
}

TEST(StreamingState, RefusesTextsThatAreCutOff) {
  const std::string whole = Group(5, "500000 fpscfg 15 sizecfg 640 x 480");
  StreamingState state;
  EXPECT_EQ(state.Parse(nullptr, 4200), -1);
  EXPECT_EQ(state.Parse("", 4200), -1);
  EXPECT_EQ(state.Parse(" users: 0\n bpscfg 1 fpscfg 1 sizecfg 1 x 1 \n", 4200), -1);
  EXPECT_EQ(state.Parse(" users: 4000000000\n", 4200), -1);
  EXPECT_EQ(state.Parse(whole.substr(0, whole.rfind(" bpscfg")).c_str(), 4200), -1);
  EXPECT_EQ(state.Evaluate(), 0);  // the users are there, the configuration is not
  EXPECT_FALSE(state.size_changed() || state.bitrate_changed() || state.frame_rate_changed());
}

}  // namespace
}  // namespace OrvanRTC
