// Starts, stops, and headsets that are plugged in meanwhile.
#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "../../attempts.h"
#include "chat_engine/file/audio_file.h"
#include "engine_profile/engine_profile.h"
#include "platform/sim_audio.h"
#include "system_wrappers/tick_time.h"
#include "whole_engine.h"

namespace OrvanRTC {
namespace {

constexpr char kHeadsetMicrophone[] = "headset-microphone", kHeadsetSpeaker[] = "headset-speaker";

// Turns the callbacks into text, each note ending in "; ", so a test can look for one piece of
// news or compare the whole sequence. The lock is needed because the engine may call from its own
// threads while the test reads.
class Listener final : public AudioEngineObserver {
 public:
  void OnDeviceEvent(int32_t code) override { Note("device event " + std::to_string(code)); }
  void OnError(int32_t code) override { Note("error " + std::to_string(code)); }
  void OnWarning(int32_t code) override { Note("warning " + std::to_string(code)); }
  void OnDeviceChange(const char* id, int32_t, int32_t state) override {
    Note(id + (" " + std::to_string(state)));
  }
  void OnCallInterrupted(bool) override {}
  void OnEvent(int32_t category, int32_t code) override {
    Note("event " + std::to_string(category) + " " + std::to_string(code));
  }
  void OnRouteChange(int32_t) override {}

  // Returns and empties the notes under one lock, so a note that arrives meanwhile is either in
  // this result or kept for the next.
  std::string Take() {
    std::lock_guard guard(lock_);
    return std::exchange(heard_, {});
  }
  // Looks for a part of the text, so "error" finds an error of whatever number, and "error 10"
  // finds "error 1011" too.
  bool HasHeard(const std::string& text) {
    std::lock_guard guard(lock_);
    return heard_.find(text) != std::string::npos;
  }

 private:
  void Note(const std::string& text) {
    std::lock_guard guard(lock_);
    heard_ += text + "; ";
  }
  std::mutex lock_;
  std::string heard_;
};

class EngineDevicesTest : public ::testing::Test {
 protected:
  // The headset is the default for communication from the start but unplugged, so the engine
  // begins on the simulation's own devices. Plugging it in is then enough to change the default
  // device.
  void SetUp() override {
    SetChatEngineProfile("{}");
    SimAudio_Add(kHeadsetMicrophone, "Headset", 1, 16000, 1);
    SimAudio_Add(kHeadsetSpeaker, "Headset", 0, 16000, 1);
    Plug(SIM_UNPLUGGED);
    SimAudio_SetDefault(1, SIM_ROLE_COMMUNICATIONS, kHeadsetMicrophone);
    SimAudio_SetDefault(0, SIM_ROLE_COMMUNICATIONS, kHeadsetSpeaker);
  }
  // Runs after the test body, whose engines are locals and gone by then. A device that is still
  // open was therefore forgotten by the engine.
  void TearDown() override { EXPECT_EQ(SimAudio_Reset(), 0) << "a device was left open"; }

  // These are two changes, one for each device, and they are told separately. A test that needs
  // both must wait for both; the listener notes SIM_ACTIVE as 1 and SIM_UNPLUGGED as 8.
  static void Plug(int state) {
    SimAudio_SetState(kHeadsetMicrophone, state);
    SimAudio_SetState(kHeadsetSpeaker, state);
  }

  // Does what the process thread does once a second, until the change was told.
  static void Follow(WholeEngine& engine, Listener& listener, const std::string& change) {
    // Gives the change about two seconds, 400 rounds of 5 ms. If the text was noted since the last
    // Take, the loop ends at once without calling the engine, so a test that repeats a change has
    // to Take in between.
    for (int i = 0; i < 400 && !listener.HasHeard(change); ++i) {
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
      engine.impl->OnDeviceChange();
    }
    EXPECT_TRUE(listener.HasHeard(change)) << change;
  }
};

// The id stays empty if the engine has no microphone to name, so callers can compare with "" too.
std::string Microphone(WholeEngine& engine) {
  char id[kDeviceTextSize] = {};
  engine.hardware->GetCurrentRecordingDevice(id);
  return id;
}

TEST_F(EngineDevicesTest, MovesWhatRunsToAHeadsetAndBack) {
  const struct {
    const char* name;
    bool plays, sends;
  } kCases[] = {{"nothing runs", false, false},
                {"playout", true, false},
                {"sending", false, true},
                {"both", true, true}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    Listener listener;
    WholeEngine engine;
    ASSERT_EQ(engine.base->RegisterAudioEngineObserver(&listener), 0);
    ASSERT_EQ(engine.base->Init(), 0);
    // Starts a direction only if the case asks for it; the other one must stay off through both
    // moves of the device.
    ASSERT_TRUE(!c.plays || engine.base->StartPlayout() == 0);
    ASSERT_TRUE(!c.sends || engine.base->StartSend() == 0);
    // Checks the flags as well as the device: a move stops and starts what runs, and must neither
    // lose a direction nor start one that was off. An error told on the way would mean that the
    // move was not smooth.
    const auto expect = [&](const char* microphone, bool plays, bool sends) {
      EXPECT_EQ(Microphone(engine), microphone);
      EXPECT_EQ(engine.impl->device()->Playing(), plays);
      EXPECT_EQ(engine.impl->device()->Recording(), sends);
      EXPECT_FALSE(listener.HasHeard("error"));
    };
    expect("sim-microphone", c.plays, c.sends);
    Plug(SIM_ACTIVE);
    Follow(engine, listener, "headset-microphone 1");
    Follow(engine, listener, "headset-speaker 1");
    expect(kHeadsetMicrophone, c.plays, c.sends);
    Plug(SIM_UNPLUGGED);
    Follow(engine, listener, "headset-microphone 8");
    Follow(engine, listener, "headset-speaker 8");
    expect("sim-microphone", c.plays, c.sends);
    // Also called for directions that were never started, where it has to succeed just the same.
    EXPECT_EQ(engine.base->StopSend(), 0);
    EXPECT_EQ(engine.base->StopPlayout(), 0);
    expect("sim-microphone", false, false);
  }
}

// The headset becomes the default when it is plugged in.
TEST_F(EngineDevicesTest, AChosenDeviceStaysAsLongAsItIsThere) {
  for (const bool by_place : {false, true}) {
    SCOPED_TRACE(by_place ? "by place" : "by name");
    Listener listener;
    WholeEngine engine;
    engine.base->RegisterAudioEngineObserver(&listener);
    ASSERT_EQ(engine.base->Init(), 0);
    ASSERT_EQ(engine.base->StartPlayout(), 0);
    ASSERT_EQ(engine.base->StartSend(), 0);
    if (by_place) {
      // Place 0 is the simulation's own device, the same one that the other pass names by its id.
      // Choosing by place must have the same lasting effect as choosing by name.
      EXPECT_EQ(engine.hardware->SetRecordingDevice(0, 2, false), 0);
      EXPECT_EQ(engine.hardware->SetPlayoutDevice(0), 0);
    } else {
      EXPECT_EQ(engine.hardware->SetRecordingDevice("sim-microphone", 2, false), 0);
      EXPECT_EQ(engine.hardware->SetPlayoutDevice("sim-speakers"), 0);
    }
    // A refused choice must leave the one before in force; the rounds below would otherwise end on
    // another microphone.
    EXPECT_EQ(engine.hardware->SetRecordingDevice("nothing", 2, false), -1);
    const auto expect = [&](const std::string& microphone, const std::string& speaker) {
      char id[kDeviceTextSize] = {};
      engine.hardware->GetCurrentPlayoutDevice(id);
      EXPECT_EQ(id, speaker);
      EXPECT_EQ(Microphone(engine), microphone);
      EXPECT_TRUE(engine.impl->device()->Playing() && engine.impl->device()->Recording());
    };
    // Two rounds, because a choice that is forgotten after the first return would still pass one.
    for (int round = 0; round < 2; ++round) {
      Plug(SIM_ACTIVE);
      Follow(engine, listener, "headset-microphone 1");
      Follow(engine, listener, "headset-speaker 1");
      expect("sim-microphone", "sim-speakers");

      SimAudio_SetState("sim-microphone", SIM_UNPLUGGED);
      Follow(engine, listener, "sim-microphone 8");
      // The chosen microphone is gone, so the default one steps in, which is the headset. The
      // speakers are still there and must not move along: each direction keeps its own choice.
      expect(kHeadsetMicrophone, "sim-speakers");
      SimAudio_SetState("sim-microphone", SIM_ACTIVE);
      Follow(engine, listener, "sim-microphone 1");
      expect("sim-microphone", "sim-speakers");
      Plug(SIM_UNPLUGGED);
      // Without this the next round would find the old "headset-microphone 1" and go on before the
      // engine had dealt with the new plugging.
      listener.Take();
    }
    Plug(SIM_ACTIVE);
    // News that came later would move whoever then takes the default device.
    Follow(engine, listener, "headset-microphone 1");
    Follow(engine, listener, "headset-speaker 1");
    // The choice belongs to the engine and not to one call: it has to outlast Terminate and Init
    // although the headset is the default now.
    EXPECT_EQ(engine.base->Terminate(), 0);
    ASSERT_EQ(engine.base->Init(), 0);
    ASSERT_EQ(engine.base->StartPlayout(), 0);
    ASSERT_EQ(engine.base->StartSend(), 0);
    expect("sim-microphone", "sim-speakers");

    // -1 gives up the chosen microphone for the default one, the headset. Once that is unplugged
    // the engine has to fall back to the next default, while the speakers stay where the host put
    // them.
    EXPECT_EQ(engine.hardware->SetRecordingDevice(-1, 2, false), 0);
    Plug(SIM_UNPLUGGED);
    Follow(engine, listener, "headset-microphone 8");
    expect("sim-microphone", "sim-speakers");
    engine.base->StopSend();
    engine.base->StopPlayout();
  }
}

TEST_F(EngineDevicesTest, KeepsTheRoleThatTheHostChoseWhenAHeadsetIsPluggedIn) {
  Listener listener;
  WholeEngine engine;
  engine.base->RegisterAudioEngineObserver(&listener);
  ASSERT_EQ(engine.base->Init(), 0);
  ASSERT_EQ(engine.base->StartSend(), 0);
  // -2 is the default for the console role, while the headset is the default just for
  // communication. Plugging it in therefore must not move the microphone.
  EXPECT_EQ(engine.hardware->SetRecordingDevice(-2, 2, false), 0);
  Plug(SIM_ACTIVE);  // the default for communication alone
  Follow(engine, listener, "headset-microphone 1");
  // Waiting for the news of both devices makes the check below mean something: the engine has seen
  // the headset and stayed.
  Follow(engine, listener, "headset-speaker 1");
  EXPECT_EQ(Microphone(engine), "sim-microphone");
  EXPECT_EQ(engine.base->Terminate(), 0);
  ASSERT_EQ(engine.base->Init(), 0);
  EXPECT_EQ(Microphone(engine), "sim-microphone") << "also in the next call";
}

// With the older calls of the system devices are numbers, which move when one is unplugged.
TEST_F(EngineDevicesTest, KeepsAChosenDeviceOfTheOldLayer) {
  SimAudio_Add("loud", "Loud speakers", 0, 48000, 2);
  SimAudio_Add("quiet", "Quiet speakers", 0, 48000, 2);
  // Neither the chosen device nor the simulation's own is the default, so a lost choice can be
  // heard as "loud" and told apart from a wrong number.
  SimAudio_SetDefault(0, SIM_ROLE_COMMUNICATIONS, "loud");
  Listener listener;
  WholeEngine engine;
  engine.base->RegisterAudioEngineObserver(&listener);
  ASSERT_EQ(engine.hardware->SetAudioDeviceLayer(1), 0);
  ASSERT_EQ(engine.base->Init(), 0);
  const std::string file = std::filesystem::temp_directory_path() /
                           ("engine_devices_" + std::to_string(getpid()) + ".wav");
  const auto writer = CreateWavFileWriter();
  // One second of a constant 1000: 100 blocks of 320 samples, 10 ms each at 32000 Hz. A constant
  // can be recognised by a single sample, without measuring levels.
  ASSERT_TRUE(writer->Open(file.c_str(), 32000, 1));
  for (int i = 0; i < 100; ++i) writer->Write(std::vector<int16_t>(320, 1000).data());
  writer->Close();
  EXPECT_EQ(engine.base->StartRenderFarendAudioFile(file.c_str(), 100, false, false), 1000);
  // Finds out by listening which speaker plays, since the older calls know numbers and not ids. It
  // looks at the three speakers in turn for up to two seconds, 400 rounds of 5 ms, and an empty
  // result means that none played.
  const auto expect_to_play_on = [&](const std::string& speaker) {
    EXPECT_EQ(engine.base->StartPlayout(), 0);
    std::string loudest;
    for (int i = 0; i < 400 && loudest.empty(); ++i) {
      for (const char* id : {"sim-speakers", "loud", "quiet"}) {
        int16_t played[960] = {};
        while (SimAudio_ReadSpeaker(id, played, 480, 0) == 480) {
          // Half of the 1000 in the file, so blocks of silence before the sound begins do not
          // count.
          if (played[0] > 500) loudest = id;
        }
      }
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    EXPECT_EQ(engine.base->StopPlayout(), 0);
    EXPECT_EQ(loudest, speaker);
    std::this_thread::sleep_for(std::chrono::milliseconds(30));  // the speakers play their last
    for (const char* id : {"sim-speakers", "loud", "quiet"}) {
      // Empties each speaker, up to 48000 frames of two channels, one second at 48000 Hz. What is
      // left here would count as sound of the next device that is tested.
      std::vector<int16_t> played(96000);
      SimAudio_ReadSpeaker(id, played.data(), 48000, 0);
    }
  };
  int32_t count = 0;
  engine.hardware->GetNumOfPlayoutDevices(&count);
  for (int32_t i = 0; i < count; ++i) {
    char name[kDeviceTextSize], id[kDeviceTextSize];
    // Takes the number from the list as a host would, and not a fixed one, since the place of a
    // device depends on what else is plugged in.
    if (engine.hardware->GetPlayoutDeviceName(i, name, id) == 0 && id == std::string("quiet")) {
      EXPECT_EQ(engine.hardware->SetPlayoutDevice(i), 0);
    }
  }
  expect_to_play_on("quiet");
  // Numbers behind the unplugged device move up: if "quiet" stood at 2 behind it, it stands at 1
  // now. The engine must find it again and not reuse the old number, which could be another device
  // or none.
  SimAudio_SetState("sim-speakers", SIM_UNPLUGGED);
  expect_to_play_on("quiet");
  EXPECT_EQ(engine.hardware->SetPlayoutDevice("sim-speakers"), -1) << "it is not there";
  expect_to_play_on("quiet");

  // The notes are emptied first because the comparison below is exact: one note, and no error
  // besides it.
  listener.Take();
  SimAudio_SetState("quiet", SIM_UNPLUGGED);
  expect_to_play_on("loud");
  EXPECT_EQ(listener.Take(), "quiet 4; ") << "the host hears that another one plays";
  // The fallback to the default was no new choice: as soon as "quiet" is back, the next start uses
  // it again. Choosing -1 below is what ends this.
  SimAudio_SetState("quiet", SIM_ACTIVE);
  expect_to_play_on("quiet");
  EXPECT_EQ(engine.hardware->SetPlayoutDevice(-1), 0);
  expect_to_play_on("loud");
  std::filesystem::remove(file);
}

// A wrong click on a list of devices must not end a call.
TEST_F(EngineDevicesTest, GoesOnAfterARefusedDevice) {
  WholeEngine engine;
  ASSERT_EQ(engine.base->Init(), 0);
  ASSERT_EQ(engine.base->StartPlayout(), 0);
  ASSERT_EQ(engine.base->StartSend(), 0);
  // Two kinds of refusal: a device that is known but unplugged, and one that doesn't exist. In
  // both cases the running directions must go on with the device they had.
  for (const char* refused : {kHeadsetMicrophone, "nothing"}) {
    EXPECT_EQ(engine.hardware->SetRecordingDevice(refused, 2, false), -1) << refused;
    EXPECT_EQ(engine.hardware->SetPlayoutDevice(refused), -1) << refused;
    EXPECT_EQ(Microphone(engine), "sim-microphone");
    EXPECT_TRUE(engine.impl->device()->Recording()) << refused;
    EXPECT_TRUE(engine.impl->device()->Playing()) << refused;
  }
  // The old one has gone as well: the next good choice is heard.
  SimAudio_SetState("sim-microphone", SIM_UNPLUGGED);
  // Now there is nothing to return to after the refusal, so recording ends. The engine still
  // remembers that the host is sending, and the good choice below starts the recording again
  // without another StartSend.
  EXPECT_EQ(engine.hardware->SetRecordingDevice(kHeadsetMicrophone, 2, false), -1);
  EXPECT_FALSE(engine.impl->device()->Recording());
  SimAudio_SetState("sim-microphone", SIM_ACTIVE);
  EXPECT_EQ(engine.hardware->SetRecordingDevice("sim-microphone", 2, false), 0);
  EXPECT_TRUE(engine.impl->device()->Recording());
}

// A chosen device, of whose calls one fails, gives way to the default one only if the host hears
// it.
TEST_F(EngineDevicesTest, NeverTakesAnotherDeviceInSilence) {
  // The points at which the failure strikes: the first start after a choice, a choice while the
  // direction runs, the return of the chosen device, and a new Init after Terminate.
  enum Moment { kStart, kChoice, kReturn, kRestart };
  // With the headset as default, a silent change to the default shows in the id, because the
  // chosen devices are the simulation's own.
  Plug(SIM_ACTIVE);  // the default
  for (const bool records : {false, true}) {
    const std::string chosen = records ? "sim-microphone" : "sim-speakers";
    for (const Moment moment : {kStart, kChoice, kReturn, kRestart}) {
      // Lets the first, then the second, up to the eighth call of the device fail, so that the
      // failure visits one step of opening and starting after the other. If fewer calls are made
      // than the number says, nothing fails and the chosen device simply has to be used.
      for (int failing_call = 1; failing_call <= 8; ++failing_call) {
        SCOPED_TRACE(testing::Message() << chosen << " " << moment << " " << failing_call);
        Listener listener;
        WholeEngine engine;
        engine.base->RegisterAudioEngineObserver(&listener);
        ASSERT_EQ(engine.base->Init(), 0);
        const auto choose = [&] {
          return records ? engine.hardware->SetRecordingDevice(chosen.c_str(), 2, false)
                         : engine.hardware->SetPlayoutDevice(chosen.c_str());
        };
        const auto start = [&] {
          return records ? engine.base->StartSend() : engine.base->StartPlayout();
        };
        // Asks the device module whether it has noticed a change: the answer is 3 for the
        // microphone and 2 for the speakers. Asking does not carry the change out, so the return
        // can be held back until the fault is set.
        const auto has_news = [&] {
          const int32_t question = 4;
          int32_t answer = 0;
          uint32_t length = sizeof(answer);
          engine.impl->device()->SoundDeviceControl(1, &question, 4, &answer, &length);
          return answer == (records ? 3 : 2);
        };
        if (moment != kChoice) {
          ASSERT_EQ(choose(), 0);
        }
        if (moment != kStart) {
          ASSERT_EQ(start(), 0);
        }
        if (moment == kReturn) {
          // The device has to be really lost and dealt with before it comes back. After that the
          // loop waits up to four seconds for the news without calling OnDeviceChange, since that
          // call would do the move before the fault is in place.
          SimAudio_SetState(chosen.c_str(), SIM_UNPLUGGED);
          Follow(engine, listener, chosen + " 8");
          SimAudio_SetState(chosen.c_str(), SIM_ACTIVE);
          // Unless the process thread is faster.
          for (int i = 0; i < 4000 && !has_news() && !listener.HasHeard(chosen + " 1"); ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
          }
        }
        // Ends the engine before the fault is set, so the failing call is counted from the new
        // Init and not used up by the closing.
        if (moment == kRestart) engine.base->Terminate();
        // What was told up to here belongs to the preparation. Left in, an old note could pass as
        // the warning that the check below looks for.
        listener.Take();

        SimAudio_Fault(chosen.c_str(), SIM_FAIL_CALL, failing_call);
        if (moment == kReturn) engine.impl->OnDeviceChange();
        if (moment == kRestart) engine.base->Init();
        // For a returning device this start meets a direction that already runs, and has to answer
        // 0. For a restart it is the first start after Init.
        const int32_t answer = moment == kChoice ? choose() : start();
        // Taken back before the questions below, so that they and the closing of the engine are
        // not hit by a failure that is still waiting.
        SimAudio_Fault(chosen.c_str(), SIM_FAIL_CALL, 0);
        char id[kDeviceTextSize] = {};
        records ? engine.hardware->GetCurrentRecordingDevice(id)
                : engine.hardware->GetCurrentPlayoutDevice(id);
        // Four honest endings: the chosen device is in use, the call answered -1, an error whose
        // number begins with 10 was told, or the host heard that the chosen device is lost, state
        // 4. Another device with none of these is the silent change that must not happen.
        EXPECT_TRUE(id == chosen || answer == -1 || listener.HasHeard("error 10") ||
                    listener.HasHeard(chosen + " 4"))
            << id;
        EXPECT_TRUE(moment != kReturn || answer == 0) << "the call goes on";
      }
    }
  }
}

// As with a driver that hangs for a moment. The other direction is left alone.
TEST_F(EngineDevicesTest, RunsAgainAfterADeviceStoodStill) {
  // Each case combines how long the device gives no sign, which of its calls fails when it is
  // back, and how long a start takes. In the unplugged case it is gone instead of standing still.
  const struct {
    const char* name;
    bool records;
    int still_ms;
    int failing_call;  // after it
    bool unplugged;
    int start_ms = 0;  // that it takes each time
  } kCases[] = {{"speakers", false, 700, 0, false},
                {"speakers that fail when they are back", false, 700, 3, false},
                {"a microphone for long", true, 3500, 0, false},
                {"the only microphone is plugged in and fails", true, 0, 9, true},
                {"speakers that are slow to start", false, 3500, 0, false, 1500},
                {"a microphone that is slow to start", true, 700, 0, false, 2500}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    const char* const id = c.records ? "sim-microphone" : "sim-speakers";
    // The number tells the direction, 1017 for the microphone and 1015 for the speakers. The exact
    // comparison further down therefore also proves that it was told once, and that the other
    // direction said nothing.
    const std::string event = "device event " + std::to_string(c.records ? 1017 : 1015) + "; ";
    Listener listener;
    WholeEngine engine;
    AudioDeviceModule* const device = engine.impl->device();
    engine.base->RegisterAudioEngineObserver(&listener);
    ASSERT_EQ(engine.base->Init(), 0);
    SimAudio_Fault(id, SIM_START_DELAY, c.start_ms);
    ASSERT_EQ(engine.base->StartPlayout(), 0);
    ASSERT_EQ(engine.base->StartSend(), 0);
    // True as soon as the counter of this direction has grown by 20, which shows a running stream
    // better than the flags do. It looks every 10 ms, so moves(3000) asks up to 300 times before
    // it gives up.
    const auto moves = [&](int within_ms) {
      const auto count = [&] {
        return c.records ? device->RecordedBlockCount() : device->PlayoutRequestCount();
      };
      const int32_t before = count();
      for (int i = 0; i < within_ms / 10 && count() < before + 20; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
      }
      return count() >= before + 20;
    };
    EXPECT_TRUE(moves(3000));

    if (c.unplugged) {
      SimAudio_SetState(id, SIM_UNPLUGGED);
      Follow(engine, listener, std::string(id) + " 8");
    } else {
      SimAudio_Fault(id, SIM_NO_EVENTS, 1);
      std::this_thread::sleep_for(std::chrono::milliseconds(c.still_ms));
    }
    // The failure is armed while the device still stands still or is unplugged. The other way
    // round, the engine could restart it before the failure is there, and the case would test
    // nothing.
    SimAudio_Fault(id, SIM_FAIL_CALL, c.failing_call);
    SimAudio_Fault(id, SIM_NO_EVENTS, 0);
    SimAudio_SetState(id, SIM_ACTIVE);
    EXPECT_TRUE(moves(6000));
    const std::string heard = listener.Take();
    // Plugging brings notes of its own about the device, so just the cases without it can be
    // compared word for word.
    EXPECT_TRUE(c.unplugged || heard == event) << heard;

    // Who hangs up is not disturbed by devices that still fail.
    SimAudio_Fault(id, SIM_NO_EVENTS, 1);
    // Long enough for the engine to notice the standstill and begin its attempts, so that hanging
    // up falls into the middle of them.
    std::this_thread::sleep_for(std::chrono::milliseconds(600));
    EXPECT_EQ(engine.base->StopSend(), 0);
    EXPECT_EQ(engine.base->StopPlayout(), 0);
    SimAudio_Fault(id, SIM_NO_EVENTS, 0);
    // Called after both stops to give a restart that is still pending its chance. It must see that
    // nobody wants the direction any more and leave it off.
    engine.impl->OnReportsDone();
    EXPECT_FALSE(device->Playing() || device->Recording());
  }
}

// The engine tries it again and again, as it may get well.
TEST_F(EngineDevicesTest, HoldsNobodyUpWithAHeadsetThatIsSlowAndDead) {
  // The values are passed on to SetAudioDeviceLayer; 1 selects the older calls of the system.
  enum Layer { kCoreAudio = 0, kWaveAudio = 1 };
  const struct {
    const char* name;
    Layer layer;
    bool plugged_in;  // during the call, else it dies in it
    int start_ms;
    // The longest time a call of the host may take. With 200 ms against starts of 2500 or 12000 ms
    // the host can't be waiting for the driver; the older calls have to wait, so their limit is
    // the 12000 ms of a start and 200 more.
    int host_waits_ms;
  } kCases[] = {{"plugged in", kCoreAudio, true, 2500, 200},
                {"plugged in, and its driver hangs", kCoreAudio, true, 12000, 200},
                {"dies", kCoreAudio, false, 2500, 200},
                // Their thread can't be left alone with the driver.
                {"older calls of the system", kWaveAudio, false, 12000, 12200}};
  const auto headset = [](int fault, int value) {
    SimAudio_Fault("slow-microphone", fault, value);
    SimAudio_Fault("slow-speakers", fault, value);
  };
  const auto plug = [](int state) {
    SimAudio_SetState("slow-microphone", state);
    SimAudio_SetState("slow-speakers", state);
  };
  SimAudio_Add("slow-microphone", "Slow", 1, 48000, 1);
  SimAudio_Add("slow-speakers", "Slow", 0, 48000, 2);
  SimAudio_SetDefault(1, SIM_ROLE_COMMUNICATIONS, "slow-microphone");
  SimAudio_SetDefault(0, SIM_ROLE_COMMUNICATIONS, "slow-speakers");
  for (const auto& c : kCases) {
    // In real time the long cases would take minutes, so they are left out, one moment is tried
    // instead of many, and the limits are wider: 200 ms become 1700.
    if (kIsRealTime && c.start_ms > 2500) continue;
    const int host_waits_ms = c.host_waits_ms + (kIsRealTime ? 1500 : 0);
    const int blocks_in_3_s = kIsRealTime ? 1 : 280;
    // The host steps in after 4000, 5700, 7400 ms and so on up to 22700, twelve moments. The
    // engine repeats its attempts meanwhile, so the choice meets it while it waits as well as
    // while it hangs in a start.
    for (int moment_ms = 4000; moment_ms < (kIsRealTime ? 4001 : 24000); moment_ms += 1700) {
      SCOPED_TRACE(testing::Message() << c.name << ", after " << moment_ms << " ms");
      Listener listener;
      // Declared outside the block because the destructor of the engine is timed too: it is set as
      // the last step inside and read after the closing brace.
      int64_t start_ms = 0;
      {
        WholeEngine engine;
        engine.base->RegisterAudioEngineObserver(&listener);
        ASSERT_EQ(engine.hardware->SetAudioDeviceLayer(c.layer), 0);
        AudioDeviceModule* const device = engine.impl->device();
        // Either the headset arrives during the call, or the call begins on it and it dies. The
        // faults come after both starts in each case, so the call itself begins well.
        plug(c.plugged_in ? SIM_UNPLUGGED : SIM_ACTIVE);
        ASSERT_EQ(engine.base->Init(), 0);
        ASSERT_EQ(engine.base->StartPlayout(), 0);
        ASSERT_EQ(engine.base->StartSend(), 0);
        headset(SIM_START_DELAY, c.start_ms);
        headset(SIM_NO_EVENTS, 1);
        plug(SIM_ACTIVE);
        std::this_thread::sleep_for(std::chrono::milliseconds(moment_ms));

        start_ms = TickTime::NowMs();
        EXPECT_EQ(engine.hardware->SetRecordingDevice("sim-microphone", 2, false), 0);
        EXPECT_EQ(engine.hardware->SetPlayoutDevice("sim-speakers"), 0);
        EXPECT_LT(TickTime::NowMs() - start_ms, host_waits_ms);
        const int32_t recorded = device->RecordedBlockCount();
        const int32_t played = device->PlayoutRequestCount();
        std::this_thread::sleep_for(std::chrono::milliseconds(3000));
        // After the choice the two good devices must run without a break: 280 blocks in 3000 ms
        // are one about every 10.7 ms. Attempts on the dead headset that still went on could cost
        // blocks here.
        EXPECT_GE(device->RecordedBlockCount() - recorded, blocks_in_3_s) << "it is left alone";
        EXPECT_GE(device->PlayoutRequestCount() - played, blocks_in_3_s);
        const std::string heard = listener.Take();
        // First and last place are the same if 1017 was told once, and also if it was not told at
        // all, as both searches then give npos. The engine tries many times but the host hears of
        // it once at most.
        EXPECT_TRUE(c.layer == kWaveAudio || heard.find("1017") == heard.rfind("1017")) << heard;

        // Back to the default, which is the slow headset again. One second later a start of 2500
        // or 12000 ms can't be over, so the two stops fall into it and must still return in time.
        engine.hardware->SetRecordingDevice(-1, 2, false);
        std::this_thread::sleep_for(std::chrono::milliseconds(1000));
        start_ms = TickTime::NowMs();
        EXPECT_EQ(engine.base->StopSend(), 0);
        EXPECT_EQ(engine.base->StopPlayout(), 0);
        EXPECT_LT(TickTime::NowMs() - start_ms, host_waits_ms);
        start_ms = TickTime::NowMs();
      }
      EXPECT_LT(TickTime::NowMs() - start_ms, 2000 + host_waits_ms) << "to quit";
      // The simulated devices outlast the engine, so the faults have to be cleared for the next
      // pass. The wait lets a start that was left hanging finish and close its device, which
      // TearDown would otherwise find open.
      headset(SIM_START_DELAY, 0);
      headset(SIM_NO_EVENTS, 0);
      std::this_thread::sleep_for(std::chrono::milliseconds(c.start_ms));  // until it is closed
    }
  }
}

TEST_F(EngineDevicesTest, ClosesAMicrophoneThatWasOpenBefore) {
  WholeEngine engine;
  ASSERT_EQ(engine.base->Init(), 0);
  // Opens the microphone past the engine, straight at the device module. StartSend then meets a
  // recording that it didn't start, and StopSend still has to end it.
  engine.impl->device()->InitRecording();
  ASSERT_EQ(engine.impl->device()->StartRecording(), 0);
  EXPECT_EQ(engine.base->StartSend(), 0);
  EXPECT_EQ(engine.base->StopSend(), 0);
  EXPECT_FALSE(engine.impl->device()->Recording());
}

TEST_F(EngineDevicesTest, GoesOnWithTheNextMicrophoneAfterAFailedRestart) {
  Listener listener;
  WholeEngine engine;
  engine.base->RegisterAudioEngineObserver(&listener);
  ASSERT_EQ(engine.base->Init(), 0);
  ASSERT_EQ(engine.base->StartSend(), 0);
  // The headset is unplugged as well, so no microphone is left and the restart must fail. The
  // error is told and recording is off, but the wish to send stays.
  SimAudio_SetState("sim-microphone", SIM_UNPLUGGED);
  Follow(engine, listener, "sim-microphone 8");
  Follow(engine, listener, "error 1011");
  EXPECT_FALSE(engine.impl->device()->Recording());

  // A start of the host's fails as well, and says so.
  listener.Take();
  EXPECT_EQ(engine.base->StartSend(), -1);
  // Compared as a whole: a start that the host asked for tells a second error and an event besides
  // returning -1, unlike the failed restart above.
  EXPECT_EQ(listener.Take(), "error 1108; event 16 1011; ");

  Plug(SIM_ACTIVE);
  Follow(engine, listener, "headset-microphone 1");
  // The headset alone brings the recording back, as the host has not stopped sending; no further
  // StartSend is made.
  EXPECT_TRUE(engine.impl->device()->Recording());
  EXPECT_EQ(engine.base->StopSend(), 0);
  EXPECT_FALSE(engine.impl->device()->Recording());
}

TEST_F(EngineDevicesTest, TheHostsDeviceTakesThePlaceOfAMicrophoneThatIsGone) {
  Listener listener;
  WholeEngine engine;
  engine.base->RegisterAudioEngineObserver(&listener);
  ASSERT_EQ(engine.base->Init(), 0);
  ASSERT_EQ(engine.base->StartSend(), 0);
  SimAudio_SetState("sim-microphone", SIM_UNPLUGGED);
  Follow(engine, listener, "error 1011");
  for (const bool external : {true, false}) {
    SetProfile("useAudioExternalDevice", external);
    // Must come before the switch back, as the engine looks for a microphone of its own at that
    // moment and the headset is unplugged too.
    if (!external) SimAudio_SetState("sim-microphone", SIM_ACTIVE);
    EXPECT_EQ(engine.hardware->UseExternalDevice(external), 0);
    EXPECT_TRUE(engine.impl->device()->Recording()) << external;
    // Changing the kind of device concerns both directions, but just what the host had started may
    // run afterwards.
    EXPECT_FALSE(engine.impl->device()->Playing()) << "nobody has started it";
  }
}

// The call goes on meanwhile, and each direction ends on the device that the host has chosen last.
TEST_F(EngineDevicesTest, ComesBackFromTheHostsDeviceToTheChosenOne) {
  // Steps that a host or a user can take, before the host's own device comes into use or while it
  // is. A case is a pair of such lists and the device that must be in use after the return.
  enum Step { kChoose, kChooseIndex, kChooseDefault, kRefused, kPlugIn, kUnplug, kUnplugFirst };
  const struct {
    const char* name;
    std::vector<Step> before, meanwhile;
    bool comes_back_to_it;  // else to the default one
  } kCases[] = {{"chosen before", {kChoose}, {}, true},
                {"chosen meanwhile", {}, {kChoose}, true},
                {"the default one meanwhile", {kChoose}, {kChooseDefault}, false},
                {"one that cannot be, meanwhile", {kChoose}, {kRefused}, true},
                {"unplugged meanwhile", {kChoose}, {kUnplug}, false},
                {"plugged in meanwhile", {kChoose, kUnplug}, {kPlugIn}, true},
                {"its place in the list is another", {kChooseIndex}, {kUnplugFirst}, true}};
  // Three pairs with fixed parts: the simulation's own stands first in the list, "other" is the
  // one that gets chosen, and "last" is the default. The result thus shows whether the choice, the
  // default or a mere place in the list decided.
  SimAudio_Add("other-microphone", "Other", 1, 48000, 1);
  SimAudio_Add("other-speakers", "Other", 0, 48000, 2);
  SimAudio_Add("last-microphone", "Last", 1, 48000, 1);
  SimAudio_Add("last-speakers", "Last", 0, 48000, 2);
  SimAudio_SetDefault(1, SIM_ROLE_COMMUNICATIONS, "last-microphone");
  SimAudio_SetDefault(0, SIM_ROLE_COMMUNICATIONS, "last-speakers");
  for (int32_t layer = 0; layer < (kIsRealTime ? 1 : 2); ++layer) {
    for (const auto& c : kCases) {
      SCOPED_TRACE(std::string(c.name) + (layer == 0 ? "" : ", older calls of the system"));
      WholeEngine engine;
      ASSERT_EQ(engine.hardware->SetAudioDeviceLayer(layer), 0);
      AudioDeviceModule* const device = engine.impl->device();
      const auto set_state = [](const std::string& which, int state) {
        SimAudio_SetState((which + "-microphone").c_str(), state);
        SimAudio_SetState((which + "-speakers").c_str(), state);
      };
      const auto take = [&](const std::vector<Step>& steps) {
        for (const Step step : steps) {
          if (step == kChoose) {
            EXPECT_EQ(engine.hardware->SetRecordingDevice("other-microphone", 2, false), 0);
            EXPECT_EQ(engine.hardware->SetPlayoutDevice("other-speakers"), 0);
          } else if (step == kChooseIndex || step == kChooseDefault || step == kRefused) {
            // Place 1 is "other" as long as the simulation's own device is plugged in at 0. -1 is
            // the default, and 70000 is a place that no list has, so it must be refused and leave
            // the choice before it alone.
            const int32_t index = step == kChooseIndex ? 1 : step == kChooseDefault ? -1 : 70000;
            const int32_t answer = step == kRefused ? -1 : 0;
            EXPECT_EQ(engine.hardware->SetRecordingDevice(index, 2, false), answer);
            EXPECT_EQ(engine.hardware->SetPlayoutDevice(index), answer);
          } else {
            // Unplugging the first device moves "other" from place 1 to 0. An engine that
            // remembered the number 1 would come back to "last" instead.
            set_state(step == kUnplugFirst ? "sim" : "other",
                      step == kPlugIn ? SIM_ACTIVE : SIM_UNPLUGGED);
            // Gives the engine time to notice the change by itself, as OnDeviceChange is not
            // called here. The older calls get 12 seconds instead of 3.
            std::this_thread::sleep_for(std::chrono::milliseconds(layer == 0 ? 3000 : 12000));
          }
        }
      };
      // Both counters have to grow by more than 20 from now on, within about a second of 100
      // rounds. Looking at both at once proves that neither direction was lost in the change.
      const auto expect_sound = [&] {
        const int32_t recorded = device->RecordedBlockCount() + 20;
        const int32_t played = device->PlayoutRequestCount() + 20;
        const auto sounds = [&] {
          return device->RecordedBlockCount() > recorded && device->PlayoutRequestCount() > played;
        };
        for (int i = 0; i < 100 && !sounds(); ++i) {
          std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        EXPECT_TRUE(sounds());
      };
      ASSERT_EQ(engine.base->Init(), 0);
      ASSERT_EQ(engine.base->StartPlayout(), 0);
      ASSERT_EQ(engine.base->StartSend(), 0);
      take(c.before);
      for (const bool external : {true, false}) {
        SetProfile("useAudioExternalDevice", external);
        EXPECT_EQ(engine.hardware->UseExternalDevice(external), 0);
        // Taken while the host's device is in use, so the choice can't be heard yet; it has to be
        // remembered for the second pass, which returns to the system's devices.
        if (external) take(c.meanwhile);
        expect_sound();
      }
      // The first pass looks at the device right after the return, then starts both directions
      // anew so that the second sees what a later start makes of the same choice.
      for (const char* call : {"this call", "the next one"}) {
        char speakers[kDeviceTextSize] = {};
        engine.hardware->GetCurrentPlayoutDevice(speakers);
        // With the older calls the default has no id of its own, so both names are expected to be
        // empty there.
        const std::string which = c.comes_back_to_it ? "other" : layer == 0 ? "last" : "";
        EXPECT_EQ(Microphone(engine), which.empty() ? "" : which + "-microphone") << call;
        EXPECT_EQ(speakers, which.empty() ? "" : which + "-speakers") << call;
        engine.base->StopSend();
        engine.base->StopPlayout();
        EXPECT_EQ(engine.base->StartPlayout(), 0);
        EXPECT_EQ(engine.base->StartSend(), 0);
      }
      expect_sound();
      // The states outlast the engine, and the next case counts on both pairs being plugged in at
      // their old places.
      set_state("sim", SIM_ACTIVE);
      set_state("other", SIM_ACTIVE);
    }
  }
}

TEST_F(EngineDevicesTest, TestOfAMicrophoneGoesOnWithTheHostsDevice) {
  WholeEngine engine;
  // A test of the microphone has its own way in, InitTestADM and StartTestSend instead of Init and
  // StartSend. The change of device has to restart this kind of recording too, and must not take
  // it for a call and start the speakers.
  ASSERT_EQ(engine.base->InitTestADM(false), 0);
  ASSERT_EQ(engine.base->StartTestSend(100), 0);
  for (const bool external : {true, false}) {
    EXPECT_EQ(engine.hardware->UseExternalDevice(external), 0);
    EXPECT_TRUE(engine.impl->device()->Recording()) << external;
    EXPECT_FALSE(engine.impl->device()->Playing());
  }
}

// A whole profile may come between two starts, in a call when somebody goes on stage.
TEST_F(EngineDevicesTest, EachStartTakesTheDeviceThatTheProfileNames) {
  for (const int32_t layer : {0, 1}) {
    for (const bool in_call : {false, true}) {
      SCOPED_TRACE(testing::Message() << "layer " << layer << (in_call ? ", in a call" : ""));
      WholeEngine engine;
      ASSERT_EQ(engine.hardware->SetAudioDeviceLayer(layer), 0);
      AudioDeviceModule* const device = engine.impl->device();
      ASSERT_EQ(engine.base->Init(), 0);
      // Goes there and back twice, because a start that leaves something of the other kind of
      // device behind would show in the second round.
      for (const bool external : {true, false, true, false}) {
        // Just the profile changes and UseExternalDevice is not called, so the starts below have
        // to notice the difference themselves.
        SetChatEngineProfile(external ? R"({"audioEngine":{"useAudioExternalDevice":true}})" : "");
        EXPECT_EQ(engine.base->StartPlayout(), 0);
        EXPECT_EQ(engine.base->StartSend(), 0);
        EXPECT_EQ(device->UsesExternalDevice(), external);
        EXPECT_TRUE(device->Playing() && device->Recording());
        EXPECT_EQ(engine.base->StopSend(), 0);
        // In a call the playout runs on, so the next StartPlayout meets a running direction. It
        // must not return early because of that, but still change to the device that the new
        // profile names.
        if (!in_call) engine.base->StopPlayout();
      }
    }
  }
}

}  // namespace
}  // namespace OrvanRTC
