// What films and what leaves is what the host wished last, whatever came before.
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <mutex>
#include <random>
#include <set>
#include <sstream>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "platform/sim_camera.h"
#include "platform/sim_desktop.h"
#include "tests/chat_engine/video/video_loop.h"

namespace OrvanRTC {
namespace {

// Each source shows a grey of its own.
struct Grey {
  const char* source;
  int luma;
};
constexpr Grey kGreys[] = {{"black", 16},   {"first", 45},  {"second", 75}, {"screen", 105},
                           {"window", 135}, {"other", 165}, {"pushed", 200}};

int LumaOf(const std::string& source) {
  return std::ranges::find_if(kGreys, [&](const Grey& grey) { return source == grey.source; })
      ->luma;
}

// Two cameras that work and one that refuses, a screen, two windows, and a host who does what he is
// told in words.
class Host final : public VideoLoop {
 public:
  Host() {
    SimDesktop_Reset();
    SimScreen_Set(0, 0, 640, 480, 96);
    Paint(0, "screen", 640, 480);
    for (const char* const name : {"window", "other"}) windows_.push_back(OpenWindow(name));
    for (int camera = Plug("first"); camera > 0; --camera) SimCamera_Unplug(camera);
    cameras_ = {Plug("first"), Plug("second")};
    const SimCameraFormat unknown = {"none", 640, 480, 30, 1, 1};
    SimCamera_Plug("broken", "broken", "broken", &unknown, 1);
    EXPECT_EQ(engine->init(), 0);
    SetExternalVideoSource(nullptr);
  }
  ~Host() {
    EndEngine();
    EXPECT_EQ(SimCamera_Reset(), 0);
    SimDesktop_Reset();
  }

  // The engine's answer.
  int32_t Do(const std::string& wish) {
    if (wish == "on") return engine->startCapture(nullptr);
    if (wish == "off") return engine->stopCapture();
    if (wish == "black") return engine->setCaptureDevice(1024);
    if (wish == "screen") return engine->setCaptureDevice(2048);
    if (wish == "share") return Share(0);
    if (wish == "share-window") return Share(windows_[0]);
    if (wish == "share-other") return Share(windows_[1]);
    if (wish == "share-gone") return Share(99999);
    if (wish == "unshare") return engine->stopScreenCapture();
    if (wish == "audience" || wish == "stage") {
      SetProfile("receiveMode", wish == "audience");
      engine->setReceiveOnly(wish == "audience");
      return 0;
    }
    if (wish == "push" || wish == "unpush") {
      pushes_ = wish == "push";
      SetExternalVideoSource(pushes_ ? &own_source_ : nullptr);
      return 0;
    }
    if (wish == "unplug") return SimCamera_Unplug(cameras_[0]);
    if (wish == "plug") {
      cameras_[0] = Plug("first");
      std::this_thread::sleep_for(std::chrono::seconds(2));  // until the engine has seen it
      return 0;
    }
    return engine->setCaptureDeviceById(wish.c_str());
  }

  // All sources whose pictures are about to leave, one after the other.
  std::string Leaving() {
    Wait(3);
    Take();
    Wait(6);
    std::string text;
    for (const std::string& source : Take()) text += (text.empty() ? "" : " ") + source;
    return text;
  }

  int Rotation() {
    Wait(3);
    std::lock_guard<std::mutex> guard(lock_);
    return rotation_;
  }

  bool OnCaptureVideoFrame(VideoFrameInfo* frame) override {
    const int luma = frame->y[frame->height / 2 * frame->y_stride + frame->width / 2];
    std::lock_guard<std::mutex> guard(lock_);
    rotation_ = frame->rotation;
    for (const Grey& grey : kGreys) {
      if (std::abs(luma - grey.luma) < 10) leaving_.insert(grey.source);
    }
    return true;
  }

 private:
  static int Plug(const char* name) {
    const SimCameraFormat format = {"I420", 640, 480, 30, 1, 1};
    const int camera = SimCamera_Plug(name, name, name, &format, 1);
    std::vector<uint8_t> scene(16 * 16 * 3 / 2, 128);
    std::fill_n(scene.begin(), 16 * 16, static_cast<uint8_t>(LumaOf(name)));
    SimCamera_Show(camera, scene.data(), 16, 16);
    return camera;
  }
  static void Paint(int window, const char* name, int width, int height) {
    const auto grey = static_cast<uint32_t>((LumaOf(name) - 16) * 255 / 219);
    const std::vector<uint32_t> pixels(static_cast<size_t>(width * height), grey * 0x10101);
    SimWindow_Paint(window, 0, 0, width, height, pixels.data());
  }
  static int OpenWindow(const char* name) {
    const int window = SimWindow_Open(name, 0, 0, 160, 120);
    Paint(window, name, 160, 120);
    return window;
  }

  int32_t Share(int window) {
    engine->setScreenCaptureWindow(window);
    return engine->startScreenCapture(window != 0);
  }
  void Wait(int pictures) {
    for (int i = 0; i < pictures; ++i) {
      if (pushes_) {
        const std::vector<uint8_t> picture(64 * 48 * 3 / 2, static_cast<uint8_t>(LumaOf("pushed")));
        own_source_.push(own_source_.context, picture.data(), 64, 48, 0, TickTime::NowMs());
      }
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
  }
  std::set<std::string> Take() {
    std::lock_guard<std::mutex> guard(lock_);
    return std::exchange(leaving_, {});
  }

  std::vector<int> windows_, cameras_;
  ExternalVideoSource own_source_{};
  bool pushes_ = false;
  std::mutex lock_;
  std::set<std::string> leaving_;
  int rotation_ = -1;  // of the last picture
};

TEST(SourceWishes, WhatLeavesIsWhatTheHostWished) {
  const struct {
    const char* wishes;  // "!" for those that are refused
    const char* leaving;
  } kCases[] = {{"screen on unshare", ""},
                {"share broken!", "screen"},
                {"screen on audience stage", ""},
                {"on audience share stage", "first"},
                {"on share broken!", "screen"},
                {"on share share-gone!", "screen"},
                {"on push", "pushed"},
                {"push on unpush on", "first"},
                {"share-window share-gone! broken!", "window"},
                {"first on unplug broken! plug", "first"},
                {"on audience screen stage", "screen"}};
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.wishes);
    Host host;
    std::istringstream wishes(test.wishes);
    for (std::string wish; wishes >> wish;) {
      const bool refused = wish.back() == '!';
      if (refused) wish.pop_back();
      EXPECT_EQ(host.Do(wish), refused ? -1 : 0) << wish;
    }
    EXPECT_EQ(host.Leaving(), test.leaving);
  }
}

// Pictures of the camera at the first place are turned the other way round.
TEST(SourceWishes, ACameraThatRefusesDoesNotTurnTheOneThatComesBack) {
  Host host;
  for (const char* const wish : {"unplug", "plug", "first", "on"}) host.Do(wish);
  host.engine->setViewOrientation(0, 1);
  const int rotation = host.Rotation();
  host.Do("unplug");
  SimCamera_Fail("IMediaControl::Run", 1);
  EXPECT_EQ(host.Do("second"), -1);
  host.Do("plug");
  EXPECT_EQ(host.Leaving(), "first");
  EXPECT_EQ(host.Rotation(), rotation);
}

// The rules that a host is told, for what he did one after the other.
struct Rules {
  std::string chosen = "first", share;
  bool on = false, awaits_stage = false, in_audience = false;
  bool pushes = false, was_replaced = false;  // the camera, by pushed pictures
  bool unplugged = false;                     // the first camera

  std::string Seen() const { return !share.empty() ? share : on ? chosen : ""; }
  bool Works(const std::string& source) const {
    return source != "broken" && source != "gone" && !(source == "first" && unplugged);
  }
  std::string Leaving() const {
    if (in_audience) return "";
    if (!share.empty() || (on && chosen == "screen")) return Seen();
    if (pushes) return "pushed";
    return on && !was_replaced && Works(chosen) ? chosen : "";
  }

  // The answer.
  int32_t Do(const std::string& wish) {
    const Rules before = *this;
    bool is_new = false;  // so that the former source goes on if this one refuses
    if (wish == "on" || wish.starts_with("share")) {
      if (in_audience) return 0;
      if (wish == "on") {
        on = true;
        was_replaced = false;
      } else {
        share = wish == "share" ? "screen" : wish.substr(6);
        is_new = true;
      }
    } else if (wish == "off") {
      on = awaits_stage = false;
      share = "";
    } else if (wish == "unshare" || wish == "audience") {
      share = "";
      if (chosen == "screen") on = awaits_stage = false;
      if (wish == "audience") awaits_stage = std::exchange(on, false);
      in_audience |= wish == "audience";
    } else if (wish == "stage") {
      in_audience = false;
      on = std::exchange(awaits_stage, false);
    } else if (wish == "push" || wish == "unpush") {
      pushes = wish == "push";
    } else if (wish == "unplug" || wish == "plug") {
      unplugged = wish == "unplug";
    } else if (wish == "first" && unplugged) {
      return -1;
    } else if (wish == "screen" && !share.empty()) {
      share = wish;
    } else {
      on = !Seen().empty();
      share = "";
      chosen = wish;
      was_replaced = false;
      is_new = true;
    }
    if (pushes && on && share.empty()) was_replaced = true;
    const bool starts = Seen() != before.Seen() || was_replaced != before.was_replaced;
    if (!starts || Seen().empty() || Works(Seen())) return 0;
    if (is_new) *this = before;
    if (!is_new) on = false;
    return wish == "stage" || wish == "push" ? 0 : -1;  // those have no answer
  }
};

TEST(SourceWishes, HoldInWhateverOrder) {
  constexpr const char* kWishes[] = {"on",      "on",           "off",         "first",
                                     "second",  "broken",       "black",       "screen",
                                     "share",   "share-window", "share-other", "share-gone",
                                     "unshare", "audience",     "push",        "unplug"};
  for (uint32_t round = 0; round < 100; ++round) {
    std::mt19937 random(round);
    Host host;
    Rules rules;
    host.Do(rules.chosen);
    std::string wishes;
    for (int i = 0; i < 20; ++i) {
      std::string wish = kWishes[random() % std::size(kWishes)];
      if (wish == "audience" && rules.in_audience) wish = "stage";
      if (wish == "push" && rules.pushes) wish = "unpush";
      if (wish == "unplug" && rules.unplugged) wish = "plug";
      wishes += wish + " ";
      ASSERT_EQ(host.Do(wish), rules.Do(wish)) << wishes;
      ASSERT_EQ(host.Leaving(), rules.Leaving()) << wishes;
    }
  }
}

}  // namespace
}  // namespace OrvanRTC
