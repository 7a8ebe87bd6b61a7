// Delays of voice and picture, cycle by cycle, in both codec modes.
#include "chat_engine/video/users/sync_module.h"

#include <gtest/gtest.h>

#include <map>
#include <optional>
#include <vector>

#include "chat_engine/video/receiving/video_unpacker.h"
#include "chat_engine/video/users/participant_manager.h"
#include "chat_engine/video/users/video_delay.h"
#include "chat_engine/video/views/render_manager.h"
#include "common_video/video_packet.h"
#include "engine_profile/engine_profile.h"
#include "modules/video_coding/video_coding_module.h"
#include "system_wrappers/tick_time.h"
#include "tests/chat_engine/video/settable_voice.h"

namespace OrvanRTC {
namespace {

class NotedPictures : public ViESyncCallback {
 public:
  std::map<uint32_t, int32_t> delays;  // by user, ms; whoever is here takes part
  std::map<uint32_t, int32_t> set;     // since the last cycle began

  int32_t GetVideoDelay(uint32_t uid) override { return delays[uid]; }
  int32_t SetVideoDelay(uint32_t uid, int32_t delay_ms) override {
    set[uid] = delay_ms;
    return 0;
  }
  std::vector<uint32_t> ListUsers() override {
    std::vector<uint32_t> uids;
    for (const auto& [uid, delay] : delays) uids.push_back(uid);
    return uids;
  }
};

class SyncModuleTest : public testing::Test {
 protected:
  ~SyncModuleTest() override { CustomCodecModeFlag = false; }

  // What the cycle set for the user; nothing when it left the delay alone.
  std::optional<int32_t> Cycle(uint32_t uid) {
    pictures_.set.clear();
    sync_.Process();
    const auto set = pictures_.set.find(uid);
    return set == pictures_.set.end() ? std::nullopt : std::optional<int32_t>(set->second);
  }

  SettableVoice voice_;
  NotedPictures pictures_;
  ViESyncModule sync_{&pictures_, &voice_};
};

TEST_F(SyncModuleTest, CustomModeFollowsTheVoiceSmoothly) {
  CustomCodecModeFlag = true;
  pictures_.delays[7] = 0;
  const struct {
    SettableVoice::Delay voice;
    std::optional<int32_t> set_ms;
  } cycles[] = {
      {{300, 34}, 100},                         // 0.3 of 334
      {{150, 50}, 130},                         // 100 and 200
      {{30, 20}, 114},                          // falls by a fifth: 130 and 50
      {{0, 50}, std::nullopt},                  // no sound: two cycles of patience
      {{0, 50}, std::nullopt}, {{0, 50}, 101},  // then the playout delay alone
      {{0, 50}, 90},           {{0, 50}, 72},   // then no delay at all
      {{0, 50}, 57},           {{100, 0}, 69},  // and the sound is back
      {{0, 50}, std::nullopt},
  };
  for (size_t i = 0; i < std::size(cycles); ++i) {
    SCOPED_TRACE(i);
    voice_.delays[7] = cycles[i].voice;
    EXPECT_EQ(Cycle(7), cycles[i].set_ms);
  }
}

TEST_F(SyncModuleTest, StandardModeGoesAnEighthOfTheWay) {
  CustomCodecModeFlag = false;
  const struct {
    int32_t video_ms;
    SettableVoice::Delay voice;
    std::optional<int32_t> set_ms;
  } cycles[] = {
      {300, {200, 20}, 290},
      {200, {200, 9}, 201},
      {200, {0, 50}, std::nullopt},
      {200, {150, 50}, 200},
  };
  for (size_t i = 0; i < std::size(cycles); ++i) {
    SCOPED_TRACE(i);
    pictures_.delays[7] = cycles[i].video_ms;
    voice_.delays[7] = cycles[i].voice;
    EXPECT_EQ(Cycle(7), cycles[i].set_ms);
  }
}

// As after a standstill of the way.
TEST_F(SyncModuleTest, PicturesHardlyWaitLongerThanAVoiceThatIsInTimeAgain) {
  for (const bool custom_mode : {false, true}) {
    CustomCodecModeFlag = custom_mode;
    voice_.delays[7] = {1980, 20};
    for (int i = 0; i < 50; ++i) pictures_.delays[7] = Cycle(7).value_or(-1);
    EXPECT_GT(pictures_.delays[7], 1900);
    voice_.delays[7] = {100, 20};
    EXPECT_EQ(Cycle(7), 220);
  }
}

TEST_F(SyncModuleTest, SwitchedOffItHoldsNoPictureBack) {
  pictures_.delays[7] = 300;
  voice_.delays[7] = {200, 20};
  sync_.EnableSync(false);
  CustomCodecModeFlag = true;
  EXPECT_EQ(Cycle(7), 0);
  CustomCodecModeFlag = false;
  EXPECT_EQ(Cycle(7), std::nullopt);
}

// Who has no voice is skipped; who left and came back starts anew.
TEST_F(SyncModuleTest, UsersComeAndGo) {
  CustomCodecModeFlag = true;
  pictures_.delays = {{7, 0}, {8, 0}};
  voice_.delays[8] = {1000, 0};
  EXPECT_EQ(Cycle(7), std::nullopt);
  EXPECT_EQ(pictures_.set[8], 300);
  pictures_.delays.erase(8);
  EXPECT_EQ(Cycle(8), std::nullopt);
  pictures_.delays[8] = 0;
  EXPECT_EQ(Cycle(8), 300);
  sync_.RemoveSyncUser(8);
  EXPECT_EQ(Cycle(8), 300);
}

TEST(SyncModule, WorksOnceASecond) {
  static int64_t now_ms;
  now_ms = 5000;
  TickTime::SetSource([] { return now_ms; });
  ViESyncModule sync(nullptr, nullptr);
  now_ms = 5400;
  EXPECT_EQ(sync.TimeUntilNextProcess(), 600);
  EXPECT_EQ(sync.Process(), 0);
  EXPECT_EQ(sync.TimeUntilNextProcess(), 1000);
  TickTime::SetSource(nullptr);
}

// Lips and voice meet where the pictures are: a buffer that shrank would show them too fast.
TEST(VideoDelay, TheAudienceKeepsItsBuffer) {
  CustomCodecModeFlag = false;
  SetChatEngineProfile(R"({"audioEngine": {"applicationMode": 1, "receiveMode": true}})");
  SettableVoice voice;
  const auto unpacker = std::make_shared<ViEUnpacker>(0);
  ViERenderManager renderers(0);
  VideoDelay delay(0, &voice, unpacker.get(), &renderers);
  delay.SetLiveMs(1500);
  EXPECT_EQ(delay.SetVideoDelay(7, 300), -1);
  const std::shared_ptr<VideoCodingModule> pictures = VideoCodingModule::Create(7);
  ASSERT_EQ(pictures->InitializeReceiver(), 0);
  ParticipantManager::Instance().AddParticipant(7)->decoding.coding_module = pictures;
  EXPECT_EQ(delay.SetVideoDelay(7, 300), 0);
  EXPECT_EQ(delay.GetVideoDelay(7), 1500);
  EXPECT_EQ(voice.least_ms, 1500);

  SetProfile("receiveMode", false);  // back on stage
  EXPECT_EQ(delay.SetVideoDelay(7, 300), 0);
  EXPECT_EQ(delay.GetVideoDelay(7), 300);
  EXPECT_EQ(voice.least_ms, 0);
  ParticipantManager::Instance().SetVideoEngineAlive(false);
  SetChatEngineProfile("{}");
}

}  // namespace
}  // namespace OrvanRTC
