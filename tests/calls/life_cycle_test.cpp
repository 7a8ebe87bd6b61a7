// A host that does everything at once: calls start and stop, devices, codecs, pictures, views and
// settings change, and packets arrive meanwhile. Says most in the thread-sanitized build.
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "call_room.h"
#include "platform/sim_audio.h"
#include "platform/sim_camera.h"
#include "platform/sim_desktop.h"
#include "tests/attempts.h"
#include "tests/chat_engine/video/packet_loop.h"

namespace OrvanRTC {
namespace {

// Puts the engine of one caller in a room under many random changes at once, then checks that it
// still works. Each repeated action runs in a thread of its own: starts, stops, codecs, devices
// and transport for audio; sources, windows and views for video, whose packets are looped back as
// those of four other users. What these actions return is ignored while they run. Once the threads
// are joined, state they may have left behind is put right, a new call must send packets and new
// pictures must be shown.
constexpr const char* kCodecs[] = {"SILKWB", "OPUS", "ZELK", "G722", "TALV", "L16"};

// Each Do adds a thread and the destructor waits for them all, so whatever the actions refer to
// must be declared before this object. After Stop the flag stays set: an action added later would
// not run even once.
class Restless {
 public:
  ~Restless() { Stop(); }
  // Does one thing again and again; random numbers say how.
  void Do(std::function<void(uint32_t)> action, int pause_ms) {
    threads_.emplace_back([this, action = std::move(action), pause_ms] {
      // Seeded by the pause, so an action draws the same numbers in every run, though the threads
      // interleave differently. Two actions with the same pause would draw alike; the pauses in
      // this test all differ.
      std::mt19937 random(static_cast<uint32_t>(pause_ms));
      while (!stop_) {
        action(static_cast<uint32_t>(random()));
        std::this_thread::sleep_for(std::chrono::milliseconds(pause_ms));
      }
    });
  }
  void Stop() {
    // The flag comes first, or join would wait for ever. A thread sees it after its current action
    // and pause, so this can take as long as the longest pause, here 250 ms, and a little more.
    stop_ = true;
    for (std::thread& thread : threads_) thread.join();
    threads_.clear();
  }

 private:
  std::atomic<bool> stop_{false};
  std::vector<std::thread> threads_;
};

// One engine's video, whose packets come back as those of other users.
class Pictures final : public PacketLoop, public VideoFrameObserver {
 public:
  explicit Pictures(ChatEngine* engine) : PacketLoop({}, kUsers), engine_(engine) {
    SimDesktop_Reset();
    for (int& window : windows_) window = SimWindow_Open("", 0, 0, 160, 90);
    EXPECT_EQ(engine->EnableVideo(), 0);
    video_ = engine->GetVideoEngine();
    video_->setHostVideoTransport(this);
    video_->setCodecResolution(160, 90);
    registerVideoFrameObserver(this);
    registerVideoSource(&camera_);
    Begin(video_);
  }
  // The source goes first, so that no new pictures come in while views, transport and loop are
  // taken down. The engine has to be there still.
  ~Pictures() {
    registerVideoSource(nullptr);
    userManagerClearUserViews(0);
    video_->clearHostVideoTransport();
    End();
    registerVideoFrameObserver(nullptr);
  }

  void Push(uint32_t random) {
    const std::vector<uint8_t> picture(160 * 90 * 3 / 2, static_cast<uint8_t>(random));
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    camera_.push(camera_.context, picture.data(), 160, 90, 0,
                 std::chrono::duration_cast<std::chrono::milliseconds>(now).count());
  }
  // The remainder by 7 picks the action and the quotient its detail: 10 gives case 3, and 10 / 7 =
  // 1 is odd, so the first window is passed. Remainders 5 and 6 both change the source.
  void ChangeSource(uint32_t random) {
    switch (random % 7) {
      case 0:
        video_->startCapture(nullptr);
        break;
      case 1:
        video_->stopCapture();
        break;
      case 2:
        video_->setCaptureDevice(static_cast<int32_t>(random / 7 % 3));
        break;
      case 3:
        Set("start_screen_capture", random / 7 % 2 ? windows_[0] : 0);
        break;
      case 4:
        Set("stop_screen_capture", true);
        break;
      default:
        registerVideoSource(random % 2 ? &other_camera_ : nullptr);
    }
  }
  // Goes by the stored value: at 0 it plugs the camera in and keeps what that returns, otherwise
  // it unplugs that camera and keeps the new result. Just one thread calls this, so the field
  // needs no lock.
  void PlugOrUnplug(uint32_t) {
    const SimCameraFormat format = {"I420", 160, 90, 30, 1, 1};
    second_camera_ = second_camera_ == 0 ? SimCamera_Plug("second", "Second", "Second", &format, 1)
                                         : SimCamera_Unplug(second_camera_);
  }
  void ChangeCodec(uint32_t random) {
    constexpr int32_t kVideoCodecs[] = {0, 1, 6, 7};
    video_->setCodec(kVideoCodecs[random % 4]);
    video_->setCodecResolution(random % 3 ? 160 : 80, random % 3 ? 90 : 60);
  }
  void SwitchOnOrOff(uint32_t random) {
    constexpr const char* kKeys[] = {"local.capture", "local.send", "local.render"};
    Set(kKeys[random % 3], random / 3 % 2 == 1);
  }
  // Separate parts of the number are used: 337 gives the second user (337 % 4 = 1), the third
  // window and other user (337 / 8 % 4 = 2) and action 5 (337 / 64 % 8). Actions 5 to 7 all bind a
  // view, which makes that the likeliest.
  void ChangeViews(uint32_t random) {
    const uint32_t uid = kFirstUser + random % kUsers, other = kFirstUser + random / 8 % kUsers;
    void* const window = reinterpret_cast<void*>(intptr_t{windows_[random / 8 % kUsers]});
    switch (random / 64 % 8) {
      case 0:
        video_->checkRemoteUsers();
        break;
      case 1:
        video_->stopRemoteRenderWithUid(uid);
        break;
      case 2:
        userManagerClearUserViews(0);
        break;
      case 3:
        video_->requestRemoteKeyFrame(uid);
        break;
      case 4:
        engine_->setObjectParameter(
            "che.video.switch_view_by_uid",
            ("{\"uid1\":" + std::to_string(uid) + ",\"uid2\":" + std::to_string(other) + "}")
                .c_str());
        break;
      default:
        userManagerPendingView(0, window, uid);
        userManagerBindUserView(uid, window, 2, 0);
        video_->startRemoteRender(uid);
    }
  }

  // Within 15 s, whatever was switched off before.
  bool GoOn() {
    registerVideoSource(&other_camera_);
    Set("local.send", true);
    // The count goes on from the random phase, so just the pictures shown from here on matter.
    const int before = shown_;
    for (uint32_t i = 0; i < 300 && shown_ < before + 10; ++i) {
      Push(i);
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    return shown_ >= before + 10;
  }

  bool OnRenderVideoFrame(uint32_t, VideoFrameInfo*) override {
    ++shown_;
    return true;
  }

 private:
  static constexpr int kUsers = 4;

  void Set(const std::string& key, bool value) {
    engine_->setBoolParameter(("che.video." + key).c_str(), value);
  }
  void Set(const std::string& key, int value) {
    engine_->setIntParameter(("che.video." + key).c_str(), value);
  }

  ChatEngine* const engine_;
  VideoEngine* video_ = nullptr;
  ExternalVideoSource camera_{}, other_camera_{};  // either pushes for whichever is registered
  int windows_[kUsers];
  int second_camera_ = 0;
  std::atomic<int> shown_{0};
};

void DoEverythingAtOnce(double seconds) {
  CallRoom room(R"({"audioEngine": {"applicationMode": 1, "codec": "SILKWB"}})",
                {16000, 48000, 16000});
  Pictures pictures(room.callers[0]->engine);
  for (const auto& caller : room.callers) {
    caller->Say("en", -20, 0, 20);
    ASSERT_TRUE(caller->Start());
  }
  Caller& caller = *room.callers[0];
  {
    // The end of this block joins every thread, so the checks below have the caller to themselves.
    Restless host;
    // At random, not in turn, so a started call may be started again. The cast gives both arms of
    // ?: the type void.
    host.Do([&](uint32_t random) { random % 2 ? caller.Stop() : (void)caller.Start(); }, 41);
    host.Do([&](uint32_t) { caller.engine->setBoolParameter("che.audio.restart", true); }, 97);
    host.Do(
        [&](uint32_t random) {
          caller.engine->setStringParameter("che.audio.codec.name",
                                            kCodecs[random % std::size(kCodecs)]);
          caller.audio()->setFrameNumAndInterleave(1 + random % 3, 0);
        },
        23);
    host.Do(
        [&](uint32_t random) {
          caller.audio()->setRecordingDevice(random % 2 ? caller.microphone.c_str()
                                                        : "sim-microphone");
          caller.audio()->setPlayoutDevice(random % 3 ? caller.speaker.c_str() : "sim-speakers");
        },
        53);
    host.Do(
        [&](uint32_t random) {
          SimAudio_SetState(caller.speaker.c_str(), random % 2 ? SIM_UNPLUGGED : SIM_ACTIVE);
        },
        150);
    host.Do(
        [&](uint32_t random) {
          caller.audio()->setEcMode(3 + static_cast<int32_t>(random % 3));
          caller.audio()->setNS(random % 2);
          caller.audio()->setAGC(random % 3);
          caller.audio()->setMuteStatus(random % 5 == 0);
          caller.audio()->setVolumeReportEnable(random % 2 ? 100 : 0, 3);
          ChatEngineStats stats;
          caller.engine->GetStatistics(&stats);
        },
        13);
    // One time in four both are taken away, in the middle of a call too; the transport is put back
    // below.
    host.Do(
        [&](uint32_t random) {
          caller.audio()->setTransport(random % 4 ? &caller : nullptr);
          caller.audio()->setStatsObserver(random % 4 ? &caller : nullptr);
        },
        31);
    host.Do([&](uint32_t random) { pictures.Push(random); }, 40);
    host.Do([&](uint32_t random) { pictures.ChangeSource(random); }, 61);
    host.Do([&](uint32_t random) { pictures.PlugOrUnplug(random); }, 230);
    host.Do([&](uint32_t random) { pictures.ChangeCodec(random); }, 250);
    host.Do([&](uint32_t random) { pictures.SwitchOnOrOff(random); }, 170);
    host.Do([&](uint32_t random) { pictures.ChangeViews(random); }, 19);
    room.Run(seconds);
  }

  // Whatever state it was left in, the next call is like the first.
  SimAudio_SetState(caller.speaker.c_str(), SIM_ACTIVE);
  // The call may be running or not by now, so it is ended before the Start that has to succeed.
  caller.Stop();
  caller.audio()->setTransport(&caller);
  caller.audio()->setMuteStatus(false);
  ASSERT_TRUE(caller.Start());
  const int packets = caller.packets_sent;
  for (int i = 0; i < 10 && caller.packets_sent <= packets + 10; ++i) room.Run(1);
  EXPECT_GT(caller.packets_sent, packets + 10);
  EXPECT_TRUE(pictures.GoOn());
}

TEST(LifeCycle, EverythingAtOnce) { DoEverythingAtOnce(kIsRealTime ? 4 : 20); }

}  // namespace
}  // namespace OrvanRTC
