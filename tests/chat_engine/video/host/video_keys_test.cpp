// Every video key on a running engine: its answer, and the events that the host hears of it.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "chat_engine/parameters/parameter_helper.h"
#include "platform/sim_desktop.h"
#include "tests/chat_engine/video/video_loop.h"

namespace OrvanRTC {
namespace {

// Sets video parameters by key, as a host does, and compares the answer and the events with a
// table. Set picks the setter from the look of the value, and the loop records the events, which
// are taken after each step. The table is one long story on a single engine, so a row's events
// depend on the rows above it. Two further tests cover an engine that only receives, and capturing
// across a change from stage to audience and back.
constexpr int32_t kBad = kNoSuchParameter;

// The text decides the type: true and false are booleans, a brace opens an object, a quote a
// string, and the rest must be a number, as std::stoi throws on other text. The value must not be
// empty.
int32_t Set(ChatEngineParameterHelper helper, const char* key, const std::string& value) {
  if (value == "true" || value == "false") return helper.setBoolParameter(key, value == "true");
  if (value[0] == '{') return helper.setObjectParameter(key, value.c_str());
  if (value[0] == '"') {
    // Cuts off the quotes, which only mark the type: "abc" with its quotes has 5 characters, and
    // the 3 from position 1 are passed on.
    return helper.setStringParameter(key, value.substr(1, value.size() - 2).c_str());
  }
  return helper.setIntParameter(key, std::stoi(value));
}

TEST(VideoKeys, EachHasItsAnswerAndItsEvents) {
  // One row of the table. Events must be listed in ascending order, with repeats, because the
  // received ones are sorted before the comparison. A row that is added, moved or dropped can
  // change the events of later ones: starting the capture gives four events at first, but two when
  // it runs already.
  struct Step {
    const char* key;
    std::string value;
    int32_t answer;
    std::vector<int32_t> events;
  };
  SimDesktop_Reset();
  // Opened before the table, as its number becomes the value of several rows.
  const int window = SimWindow_Open("shared", 0, 0, 320, 240);
  const std::string window_text = std::to_string(window);
  // In this order: what is refused before the camera runs, then with it, then the rest.
  const Step steps[] = {
      {"che.video.local.render", "true", 0, {0x1000005}},
      {"che.video.local.render", "false", 0, {0x1000001}},
      {"che.video.local.capture", "false", 0, {0x1000001, 0x2000002, 0x200000C}},
      {"che.video.local.capture", "true", 0, {0x1000001, 0x1000001, 0x1000007, 0x2000001}},
      {"che.video.local.capture", "true", 0, {0x2000001, 0x2000004}},
      {"che.video.local.render", "true", 0, {0x1000007}},
      {"che.video.local.send", "false", 0, {0x100000C}},
      {"che.video.local.send", "true", 0, {0x100000B}},
      {"che.video.start_screen_capture",
       window_text,
       0,
       {0x1000001, 0x1000001, 0x1000001, 0x1000007, 0x1000007}},
      {"che.video.stop_screen_capture",
       "true",
       0,
       {0x1000001, 0x1000001, 0x1000001, 0x1000007, 0x1000007}},
      {"che.video.stop_screen_capture", "true", 0, {}},
      {"che.video.start_screen_capture", "77777", -1, {0x2000005}},
      {"che.video.window_share.window_id", window_text, 0, {}},
      {"che.video.peer.stop_all_renders", "true", 0, {}},
      {"che.video.peer.stop_render", "5", 0, {0x100000D}},
      {"che.video.enableLocalViewMirror", "true", 0, {}},
      {"che.video.enableAutoVideoResize", "true", 0, {}},
      {"che.video.capture.rotate", "90", 0, {}},
      {"che.video.render.rotate", "90", 0, {}},
      {"che.video.LogcatVideoQoS", "1", 0, {}},
      {"che.video.set_send_fec_level", "1", 0, {}},
      {"che.video.fec.mode", "1", 0, {}},
      {"che.video.layout.type", "1", 0, {}},
      {"che.video.live.default_min_delay", "199", kBad, {}},
      {"che.video.live.default_min_delay", "200", 0, {}},
      {"che.video.live.default_min_delay", "10001", kBad, {}},
      {"che.video.local.max_bitrate", "500000", 0, {}},
      {"che.video.local.camera_id", "\"no such camera\"", -1, {}},
      {"che.video.switch_view_by_uid", R"({"uid1":5,"uid2":5})", -22, {0x1000015}},
      {"che.video.switch_view_by_uid", R"({"uid1":5,"uid2":6})", -22, {0x1000017}},
      {"che.video.local.resolution", R"({"width":320,"height":180})", 0, {}},
      {"che.video.local.resolution", R"({"width":320})", kBad, {}},
      {"che.video.local.bitrate", R"({"bitrate":100,"frame_rate":10})", 0, {}},
      {"che.video.avsync", R"({"enabled":true})", 0, {}},
      {"che.video.local.capture", "false", 0, {0x1000001, 0x2000002}},
      {"che.video.local.camera_index", "9", -1, {}},
      {"che.video.local.camera_index", "2049", 0, {}},
      {"che.video.window_share.window_id", "0", 0, {}},
      {"che.video.local.capture", "true", -1, {0x2000001, 0x2000005}},
  };
  VideoLoop loop;
  ASSERT_EQ(loop.engine->init(), 0);
  // Makes the engine use its own camera, whose starts and stops give the events in the table.
  SetExternalVideoSource(nullptr);
  for (const Step& step : steps) {
    SCOPED_TRACE(std::string(step.key) + " = " + step.value);
    // Drops what init or the step before has caused, so that only this step's events are compared.
    loop.TakeEvents();
    // The answer and the events are checked apart, as one does not give the other: both
    // switch_view_by_uid rows answer -22 but differ in their event. A number out of range gets the
    // same answer as an unknown key: 199 and 10001 for default_min_delay, while 200 gets 0.
    EXPECT_EQ(Set({nullptr, loop.engine}, step.key, step.value), step.answer);
    std::vector<int32_t> events = loop.TakeEvents();
    // Events may come in different orders, so only which ones and how often is compared.
    std::ranges::sort(events);
    EXPECT_EQ(events, step.events);
  }
}

TEST(VideoKeys, AReceiverSendsNothing) {
  VideoLoop loop(R"("receiveMode": true)");
  ASSERT_EQ(loop.engine->init(), 0);
  SetExternalVideoSource(nullptr);
  // The call succeeds although nothing is captured; only the event tells the host. No events were
  // taken before, so init must not have caused any either.
  EXPECT_EQ(loop.engine->startCapture(nullptr), 0);
  EXPECT_FALSE(loop.engine->isCapturing());
  EXPECT_EQ(loop.TakeEvents(), std::vector<int32_t>{0x2000003});
}

// Nobody goes on air with what the host did not want to show before.
TEST(VideoKeys, TheStageBringsBackWhatTheAudienceEnded) {
  const struct {
    const char* text;
    // An empty function means that the case does nothing at that point; both are tested before
    // they are called.
    std::function<void(VideoEngineControl*)> before, in_audience;
    bool captures_afterwards;
  } kCases[] = {{"a source", [](auto* engine) { engine->startCapture(nullptr); }, {}, true},
                {"none", {}, {}, false},
                {"stopped meanwhile", [](auto* engine) { engine->startCapture(nullptr); },
                 [](auto* engine) { engine->stopCapture(); }, false},
                {"a share", [](auto* engine) { engine->startScreenCapture(false); }, {}, false}};
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.text);
    // A new engine for each case, so that no capture or remembered state is carried over.
    VideoLoop loop;
    ASSERT_EQ(loop.engine->init(), 0);
    SetExternalVideoSource(nullptr);
    loop.engine->setCaptureDevice(1024);
    if (test.before) test.before(loop.engine);
    // The mode key is given to a helper with an audio side as well, unlike the null in the table's
    // test. The helper gets plain pointers, so audio and loop have to outlive it.
    const std::unique_ptr<AudioFacadeControl> audio(CreateAudioFacade(nullptr));
    ChatEngineParameterHelper helper(audio.get(), loop.engine);
    // Twice, because the second change finds the capture already ended and must not take that for
    // what the host wanted.
    for (int i = 0; i < 2; ++i) {
      // This key answers kBad even though it works, as isCapturing shows, so the answer can't be
      // used to tell success.
      EXPECT_EQ(helper.setIntParameter("che.universal.specific.mode", 2), kBad);
      EXPECT_FALSE(loop.engine->isCapturing());
    }
    if (test.in_audience) test.in_audience(loop.engine);
    EXPECT_EQ(helper.setIntParameter("che.universal.specific.mode", 0), kBad);
    // Only a source that ran before and was not stopped meanwhile comes back; a screen share does
    // not.
    EXPECT_EQ(loop.engine->isCapturing(), test.captures_afterwards);
  }
}

}  // namespace
}  // namespace OrvanRTC
