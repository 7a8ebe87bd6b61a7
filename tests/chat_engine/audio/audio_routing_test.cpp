// Which echo, noise and gain settings a call has, for each route and device model.
#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "chat_engine/audio/audio_engine_impl.h"
#include "chat_engine/audio/statistics_block.h"
#include "chat_engine/engine_parts.h"
#include "engine_profile/engine_profile.h"

namespace OrvanRTC {
namespace {

// The mobile control tells its route to nobody but the trace.
class MobileRoutes final : public TraceCallback {
 public:
  MobileRoutes() {
    Trace::Acquire();
    Trace::SetTraceCallback(this);
  }
  // The trace holds a bare pointer to this object, so it is taken out before the object goes.
  ~MobileRoutes() override {
    Trace::SetTraceCallback(nullptr);
    Trace::Release();
  }
  void Print(uint32_t, const char* text, int) override {
    const std::string line = text;
    const std::string call = "SetAECMMode(mode = ";
    // Keeps the one character behind the call's text, which is enough for modes of one digit. A
    // later call replaces an earlier one.
    if (const size_t at = line.find(call); at != std::string::npos) last_ = line[at + call.size()];
  }
  // Flushes first, so that lines still under way are counted. Taking also resets, so '-' means
  // that no mode has been set since the last time.
  char Take() {
    Trace::Flush();
    return std::exchange(last_, '-');
  }

 private:
  char last_ = '-';
};

class AudioRoutingTest : public ::testing::Test {
 protected:
  // The settings are pasted behind other members of the JSON object, so they have to be empty or
  // begin with a comma.
  void StartCall(const std::string& settings) {
    const std::string profile =
        R"({"audioEngine": {"useAudioExternalDevice": true, "audioSampleRate": 16000)" + settings +
        "}}";
    SetChatEngineProfile(profile.c_str());
    // The new facade is made before the one of an earlier call is destroyed.
    facade_.reset(CreateAudioFacade(nullptr));
    ASSERT_EQ(facade_->init(), 0);
    ASSERT_EQ(facade_->setAudioRouting(3), -1) << "there is no call";
    ASSERT_EQ(facade_->startCall(), 0);
    // Drops what the start itself has traced, so that the next Take tells of the test's own change
    // of route.
    routes_.Take();
  }
  // The processing belongs to the engine behind the facade. The reference taken by getVideoSync is
  // given back at once, so the result is good only as long as facade_ stays; the tests fetch it
  // anew each time.
  AudioProcessing& processing() {
    ChEVideoSync* const sync = facade_->getVideoSync();
    AudioProcessing* const near_end = dynamic_cast<AudioEngineImpl&>(*sync).near_end();
    sync->Release();
    return *near_end;
  }

  // Declared before the facade and therefore destroyed after it: the trace has its listener until
  // the engine is gone.
  MobileRoutes routes_;
  std::unique_ptr<AudioFacadeControl> facade_;
};

TEST_F(AudioRoutingTest, SetsUpProcessingForRouteAndDevice) {
  // Models with the delay offset that each must bring. Model 0 and model 990 bring none, but 990
  // differs in its route.
  const struct {
    int32_t magic_id, delay_offset_ms;
  } kDevices[] = {{0, 0}, {3001, 140}, {3002, 84}, {3003, 48}, {990, 0}};
  for (const auto& device : kDevices) {
    StartCall(R"(, "magicId": )" + std::to_string(device.magic_id));
    for (int32_t route = 0; route <= 5; ++route) {
      SCOPED_TRACE(std::to_string(device.magic_id) + " on route " + std::to_string(route));
      // Something else first, so that every setting has to come anew.
      processing().gain_control()->set_compression_gain_db(3);
      processing().noise_suppression()->Enable(false);
      processing().echo_cancellation()->Enable(false);
      processing().exception_detection()->Enable(false);
      ASSERT_EQ(facade_->setAudioRouting(route), 0);

      // Model 990 is treated as route 1, whatever the host asks for.
      const int32_t effective = device.magic_id == 990 ? 1 : route;
      ChatEngineStats stats;
      CopyStatistics(&stats);
      EXPECT_EQ(stats.audio_route, effective);
      EXPECT_EQ(stats.magic_id, device.magic_id);
      EXPECT_EQ(processing().routing(), effective);
      EXPECT_EQ(processing().magic_id(), device.magic_id);
      EXPECT_EQ(processing().delay_offset_ms(), device.delay_offset_ms);
      const EchoCancellation& echo = *processing().echo_cancellation();
      // One failing part is enough to fail this, and the message doesn't say which.
      EXPECT_TRUE(echo.is_enabled() && echo.are_metrics_enabled() &&
                  echo.is_delay_logging_enabled() && echo.is_auto_delay_offset_enabled());
      EXPECT_EQ(echo.suppression_level(), 1);
      EXPECT_FALSE(processing().echo_control_mobile()->is_enabled());
      // Indexed by the route asked for, not the effective one: model 990 on route 3 still gives
      // '3' here. Route 5 becomes mode 1.
      EXPECT_EQ(routes_.Take(), "012341"[route]) << "the mobile control knows five routes";
      const NoiseSuppression& noise = *processing().noise_suppression();
      EXPECT_TRUE(noise.is_enabled());
      EXPECT_EQ(noise.level(), 2);
      EXPECT_FALSE(processing().upper_band_noise_suppression()->is_enabled());
      const GainControl& gain = *processing().gain_control();
      EXPECT_TRUE(gain.is_enabled() && gain.is_limiter_enabled());
      EXPECT_EQ(gain.mode(), GainControl::kAdaptiveAnalog);
      EXPECT_EQ(gain.target_level_dbfs(), 0);
      EXPECT_EQ(gain.compression_gain_db(), 12);
      EXPECT_TRUE(processing().exception_detection()->is_enabled());
    }
  }
}

TEST_F(AudioRoutingTest, FollowsTheProfilesSwitches) {
  // Mode 4 exchanges the desktop canceller for the mobile one, mode 2 keeps the desktop one, and
  // mode 5 or aecOn false leaves both off. A '-' expects that the mobile control isn't even told
  // the route, which differs from the default case above, where it is told while disabled.
  const struct {
    const char* settings;
    bool desktop_echo, mobile_echo, noise, gain;
    char mobile_route;
  } kCases[] = {
      {R"(, "aecMode": 4)", false, true, true, true, '3'},
      {R"(, "aecMode": 5, "nsOn": false)", false, false, false, true, '-'},
      {R"(, "aecOn": false, "agcOn": false)", false, false, true, false, '-'},
      {R"(, "aecMode": 2)", true, false, true, true, '-'},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.settings);
    StartCall(c.settings);
    // Route 3 is what the '3' in the first case stands for.
    ASSERT_EQ(facade_->setAudioRouting(3), 0);
    EXPECT_EQ(processing().echo_cancellation()->is_enabled(), c.desktop_echo);
    EXPECT_EQ(processing().echo_control_mobile()->is_enabled(), c.mobile_echo);
    EXPECT_EQ(processing().noise_suppression()->is_enabled(), c.noise);
    EXPECT_EQ(processing().gain_control()->is_enabled(), c.gain);
    EXPECT_EQ(routes_.Take(), c.mobile_route);
  }
}

TEST_F(AudioRoutingTest, KeepsWhatTheHostHasChosen) {
  SetChatEngineProfile(R"({"audioEngine": {"useAudioExternalDevice": true}})");
  facade_.reset(CreateAudioFacade(nullptr));
  ASSERT_EQ(facade_->init(), 0);
  // The -1 doesn't mean that the choice is lost: the call started below has to begin with both
  // switched off.
  EXPECT_EQ(facade_->setNS(false), -1) << "kept for the next call";
  EXPECT_EQ(facade_->setAGC(false), -1);
  ASSERT_EQ(facade_->startCall(), 0);
  EXPECT_FALSE(processing().noise_suppression()->is_enabled());
  EXPECT_FALSE(processing().gain_control()->is_enabled());

  // Within a call the choice takes effect and returns 0.
  EXPECT_EQ(facade_->setNS(true), 0);
  // A change of route sets up the processing anew, and elsewhere that switches noise suppression
  // and gain on. Here the gain has to stay off, because the host's word outlasts the route.
  facade_->setAudioRouting(3);
  EXPECT_TRUE(processing().noise_suppression()->is_enabled());
  EXPECT_FALSE(processing().gain_control()->is_enabled());
}

}  // namespace
}  // namespace OrvanRTC
