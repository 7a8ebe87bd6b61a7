// The wave device on the simulated sound machine, driven as the module drives it.
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>

#include "../../../attempts.h"
#include "../../../platform/tone.h"
#include "device_call.h"
#include "modules/audio_device/platform_audio_device.h"
#include "modules/audio_device/win/audio_device_wave_win.h"
#include "platform/sim_audio.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

using WaveCall = DeviceCall<AudioDeviceWindowsWave>;

class WaveDevice : public testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(0, SimAudio_Reset()); }
  void TearDown() override { EXPECT_EQ(0, SimAudio_Reset()) << "a device stayed open"; }
};

TEST_F(WaveDevice, MovesBlocksBothWaysAndMeasuresTheirDelay) {
  SimAudio_SetEcho(nullptr, nullptr, 50, 0.5f);
  for (const char* endpoint : {"sim-speakers", "sim-microphone"}) {
    SimAudio_Fault(endpoint, SIM_POSITION_BITS, 16);  // wraps within the test
  }
  WaveCall call;
  ASSERT_EQ(0, call.StartPlayout());
  ASSERT_EQ(0, call.StartRecording());
  EXPECT_EQ(-1, call.device->InitPlayout()) << "it plays";
  ASSERT_TRUE(WaveCall::WaitFor(call.transport.recorded_blocks, 15));
  SimAudio_Gaps("sim-speakers");
  ASSERT_TRUE(WaveCall::WaitFor(call.transport.recorded_blocks, 30));
  call.transport.Take();  // what was played before sounds in the echo for a while
  SimKeys_Press(0x41);
  ASSERT_TRUE(WaveCall::WaitFor(call.transport.recorded_blocks, 160));

  uint16_t playout_ms = 0;
  uint16_t recording_ms = 0;
  call.device->PlayoutDelay(&playout_ms);
  call.device->RecordingDelay(&recording_ms);
  EXPECT_LE(recording_ms, 100);
  EXPECT_TRUE(call.transport.Blocks().key);
  EXPECT_EQ(0, call.device->StopRecording());
  EXPECT_EQ(0, call.device->StopPlayout());
  const std::vector<int16_t> heard = call.transport.Take();
  EXPECT_NEAR(5000, Peak(heard), 5);
  if (SimAudio_Gaps("sim-speakers") == 0) {  // else the system kept the device from running
    EXPECT_NEAR(1000, Pitch(heard, 48000), 0.1);
    EXPECT_TRUE(playout_ms >= 25 && playout_ms <= 160) << playout_ms;
  }
  EXPECT_FALSE(call.device->PlayoutError() || call.device->RecordingError());
}

TEST_F(WaveDevice, PartialBlocksAreWaitedFor) {
  SimAudio_Fault("sim-microphone", SIM_PACKET_FRAMES, 441);
  std::vector<int16_t> ramp;
  for (int i = 1; i <= 9600; ++i) ramp.push_back(static_cast<int16_t>(i));
  EXPECT_TRUE(SucceedsOnce([&] {
    WaveCall call;
    EXPECT_EQ(0, call.StartRecording());
    SimAudio_WriteMic(nullptr, ramp.data(), 9600);
    EXPECT_TRUE(WaveCall::WaitFor(call.transport.recorded_blocks, 40));
    call.device->StopRecording();
    const std::vector<int16_t> heard = call.transport.Take();
    const auto first = std::find(heard.begin(), heard.end(), 1);
    return heard.end() - first > 9600 && std::equal(ramp.begin(), ramp.end(), first);
  }));
}

TEST_F(WaveDevice, UnpluggedSpeakersRaiseTheErrorFlag) {
  for (const bool with_full_queue : {false, true}) {
    WaveCall call;
    ASSERT_EQ(0, call.StartPlayout());
    SimAudio_Fault("sim-speakers", SIM_NO_EVENTS, with_full_queue);
    if (with_full_queue) SleepMs(400);
    SimAudio_SetState("sim-speakers", SIM_UNPLUGGED);
    for (int i = 0; i < 400 && !call.device->PlayoutError(); ++i) SleepMs(5);
    EXPECT_TRUE(call.device->PlayoutError()) << with_full_queue;
    EXPECT_EQ(0, call.device->StopPlayout());
    EXPECT_EQ(-2, call.StartPlayout());
    SimAudio_Fault("sim-speakers", SIM_NO_EVENTS, 0);
    SimAudio_SetState("sim-speakers", SIM_ACTIVE);
    EXPECT_EQ(0, call.StartPlayout());
  }
}

// As with a debugger, or on a machine that sleeps for a while.
TEST_F(WaveDevice, TimeInWhichTheProcessStoodStillIsNoFaultOfTheCard) {
  static std::atomic<int64_t> still_ms = 0;
  TickTime::SetSource([] {
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    return std::chrono::duration_cast<std::chrono::milliseconds>(now).count() + still_ms;
  });
  WaveCall call;
  ASSERT_EQ(0, call.StartRecording());
  ASSERT_TRUE(WaveCall::WaitFor(call.transport.recorded_blocks, 3));
  still_ms = 9000;
  EXPECT_TRUE(WaveCall::WaitFor(call.transport.recorded_blocks, 10));
  EXPECT_FALSE(call.device->RecordingError());
  call.device->Terminate();
  TickTime::SetSource(nullptr);
}

TEST_F(WaveDevice, TerminateStopsWhatRuns) {
  WaveCall call;
  ASSERT_EQ(0, call.StartPlayout());
  ASSERT_EQ(0, call.StartRecording());
  EXPECT_EQ(0, call.device->Terminate());
  EXPECT_FALSE(call.device->Playing() || call.device->RecordingIsInitialized());
  EXPECT_EQ(0, SimAudio_Reset());
  EXPECT_EQ(0, call.device->Init());
  EXPECT_EQ(-1, call.device->InitPlayout()) << "no device is selected";
}

TEST_F(WaveDevice, VolumeHasTheScaleOfItsBounds) {
  for (const int version : {5, 6}) {
    SimSystem_SetVersion(version, 1, 1);
    WaveCall call;
    call.device->SetAGC(true);
    ASSERT_EQ(0, call.StartRecording());
    ASSERT_TRUE(WaveCall::WaitFor(call.transport.recorded_blocks, 1));
    EXPECT_NE(0u, call.transport.Blocks().first_mic_level) << "the engine would turn it up or down";
    call.device->StopRecording();
    uint32_t maximum = 0;
    uint32_t volume = 0;
    EXPECT_EQ(0, call.device->MaxMicrophoneVolume(&maximum));
    EXPECT_EQ(version > 5 ? 255u : 65535u, maximum);
    EXPECT_EQ(0, call.device->SetMicrophoneVolume(maximum / 2));
    EXPECT_NEAR(-32, SimAudio_Volume("sim-microphone"), 0.3);
    EXPECT_EQ(0, call.device->MicrophoneVolume(&volume));
    EXPECT_NEAR(maximum / 2, volume, 1);
    EXPECT_EQ(0, call.device->SetSpeakerVolume(128));
    EXPECT_NEAR(-32, SimAudio_Volume("sim-speakers"), 0.4);
    EXPECT_EQ(0, call.device->SpeakerVolume(&volume));
    EXPECT_NEAR(128, volume, 3);
    EXPECT_EQ(0, call.device->SetMicrophoneBoost(true));
    EXPECT_EQ(0, call.device->SetWaveOutVolume(1000, 2000));
    uint16_t left = 0;
    uint16_t right = 0;
    EXPECT_EQ(0, call.device->WaveOutVolume(&left, &right));
    EXPECT_TRUE(left == 1000 && right == 2000);
  }
}

// Not of the one that has its place in the list now, or the default one of now.
TEST_F(WaveDevice, VolumeIsThatOfTheDeviceThatRuns) {
  SimAudio_Add("microphone-2", "Second", 1, 48000, 1);
  SimAudio_Add("microphone-3", "Third", 1, 48000, 1);
  SimAudio_Add("speakers-2", "Second", 0, 48000, 2);
  SimAudio_Add("speakers-3", "Third", 0, 48000, 2);
  for (const bool chosen : {true, false}) {
    SCOPED_TRACE(chosen ? "chosen" : "default");
    const auto set_default = [](const char* microphone, const char* speakers) {
      SimAudio_SetDefault(1, SIM_ROLE_CONSOLE, microphone);
      SimAudio_SetDefault(0, SIM_ROLE_CONSOLE, speakers);
    };
    const auto plug_in_first = [](int state) {
      SimAudio_SetState("sim-microphone", state);
      SimAudio_SetState("sim-speakers", state);
    };
    set_default("microphone-2", "speakers-2");
    WaveCall call;
    if (chosen) {
      ASSERT_EQ(0, call.device->SetRecordingDevice("microphone-2"));
      ASSERT_EQ(0, call.device->SetPlayoutDevice("speakers-2"));
    }
    ASSERT_EQ(0, call.StartPlayout());
    ASSERT_EQ(0, call.StartRecording());
    set_default("microphone-3", "speakers-3");
    plug_in_first(SIM_UNPLUGGED);
    EXPECT_EQ(0, call.device->SetMicrophoneVolume(128));
    EXPECT_EQ(0, call.device->SetSpeakerVolume(128));
    for (const char* kind : {"microphone-", "speakers-"}) {
      const std::string name = kind;
      EXPECT_NEAR(-32, SimAudio_Volume((name + "2").c_str()), 0.4) << name;
      EXPECT_EQ(0, SimAudio_Volume((name + "3").c_str())) << name;
      SimAudio_SetVolume((name + "2").c_str(), 0, 0);
      SimAudio_SetVolume((name + "3").c_str(), 0, 0);
    }
    plug_in_first(SIM_ACTIVE);
  }
}

TEST_F(WaveDevice, TakesThePlaceOfCoreAudioWhereThatFails) {
  AudioLayer layer = kPlatformDefaultAudio;
  AudioLayer active = kDummyAudio;
  CreatePlatformAudioDevice(Tracer{kModuleAudioDevice}, layer)->ActiveAudioLayer(&active);
  EXPECT_EQ(kWindowsCoreAudio, active);
  SimSystem_SetVersion(5, 1, 3);
  CreatePlatformAudioDevice(Tracer{kModuleAudioDevice}, layer)->ActiveAudioLayer(&active);
  EXPECT_EQ(kWindowsWaveAudio, active);
  EXPECT_EQ(kWindowsWaveAudio, layer);
}

}  // namespace
}  // namespace OrvanRTC
