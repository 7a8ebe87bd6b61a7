// The Core Audio device on the simulated sound machine, driven as the module drives it.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <string>
#include <thread>

#include "../../../platform/tone.h"
#include "device_call.h"
#include "modules/audio_device/win/audio_device_core_win.h"
#include "modules/audio_device/win/sound_thread.h"
#include "platform/sim_audio.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

using CoreCall = DeviceCall<AudioDeviceWindowsCore>;

class CoreAudioDevice : public testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(0, SimAudio_Reset()); }
  void TearDown() override { EXPECT_EQ(0, SimAudio_Reset()) << "a stream or a listener stayed"; }
};

TEST_F(CoreAudioDevice, MovesBlocksBothWaysAndMeasuresTheirDelay) {
  SimAudio_SetEcho(nullptr, nullptr, 50, 0.5f);
  CoreCall call;
  call.device->SetStereoRecording(false);
  ASSERT_EQ(0, call.StartPlayout());
  ASSERT_EQ(0, call.StartRecording());
  EXPECT_EQ(0, call.device->StartPlayout()) << "it plays already";
  ASSERT_TRUE(CoreCall::WaitFor(call.transport.recorded_blocks, 15));
  call.transport.Take();
  for (const char* endpoint : {"sim-speakers", "sim-microphone"}) SimAudio_Gaps(endpoint);
  ASSERT_TRUE(CoreCall::WaitFor(call.transport.recorded_blocks, 50));

  uint16_t playout_ms = 0;
  uint16_t recording_ms = 0;
  call.device->PlayoutDelay(&playout_ms);
  call.device->RecordingDelay(&recording_ms);
  EXPECT_GE(recording_ms, 10);  // a block is as old as it is long
  EXPECT_EQ(0, call.device->StopRecording());
  EXPECT_EQ(0, call.device->StopPlayout());
  const std::vector<int16_t> heard = call.transport.Take();
  EXPECT_EQ(480u, call.transport.Blocks().frames);
  EXPECT_NEAR(5000, Peak(heard), 5);
  if (SimAudio_Gaps("sim-speakers") + SimAudio_Gaps("sim-microphone") == 0) {
    // Else the system kept the device from running.
    EXPECT_NEAR(1000, Pitch(heard, 48000), 0.05);
    EXPECT_NEAR(30, playout_ms, 10);  // the endpoint's buffer
  }
}

TEST_F(CoreAudioDevice, PacketsOfAnyLengthLoseNoSample) {
  SimAudio_Fault("sim-microphone", SIM_PACKET_FRAMES, 441);
  std::vector<int16_t> ramp;
  for (int i = 1; i <= 9600; ++i) ramp.push_back(static_cast<int16_t>(i));
  std::vector<int16_t> heard;
  // Again when the system kept the device from running and the machine had to drop packets.
  for (int attempt = 0; attempt < 5; ++attempt) {
    CoreCall call;
    call.device->SetStereoRecording(false);
    ASSERT_EQ(0, call.StartRecording());
    SimAudio_Gaps("sim-microphone");
    SimAudio_WriteMic(nullptr, ramp.data(), 9600);
    ASSERT_TRUE(CoreCall::WaitFor(call.transport.recorded_blocks, 40));
    call.device->StopRecording();
    heard = call.transport.Take();
    if (SimAudio_Gaps("sim-microphone") == 0) break;
  }
  const auto first = std::find(heard.begin(), heard.end(), 1);
  ASSERT_GT(heard.end() - first, 9600);
  EXPECT_TRUE(std::equal(ramp.begin(), ramp.end(), first));
}

TEST_F(CoreAudioDevice, SlowStartFailsAndTheNextOneWorks) {
  for (const char* endpoint : {"sim-speakers", "sim-microphone"}) {
    CoreCall call;
    const auto start = [&] {
      return endpoint[4] == 's' ? call.StartPlayout() : call.StartRecording();
    };
    SimAudio_Fault(endpoint, SIM_START_DELAY, 3500);
    EXPECT_EQ(-1, start());
    SimAudio_Fault(endpoint, SIM_START_DELAY, 0);
    EXPECT_FALSE(call.device->Playing() || call.device->Recording());
    EXPECT_EQ(0, start());
    EXPECT_TRUE(CoreCall::WaitFor(
        endpoint[4] == 's' ? call.transport.played_blocks : call.transport.recorded_blocks, 5));
  }
}

// As when the user takes another microphone while the engine still waits for the first one.
TEST_F(CoreAudioDevice, AStartThatWasStoppedDoesNotEndTheNextOne) {
  CoreCall call;
  for (int round = 0; round < 20; ++round) {
    SimAudio_Fault("sim-microphone", SIM_START_DELAY, 100);
    ASSERT_EQ(0, call.device->InitRecording());
    std::thread starts([&] { call.device->StartRecording(); });
    SleepMs(round);
    EXPECT_EQ(0, call.device->StopRecording());
    SimAudio_Fault("sim-microphone", SIM_START_DELAY, 0);
    EXPECT_EQ(0, call.StartRecording());
    starts.join();
    EXPECT_TRUE(call.device->Recording());
    call.device->StopRecording();
    // The thread of the first one holds the device until the microphone is open.
    for (int i = 0; i < 4000 && call.device.use_count() > 1; ++i) SleepMs(5);
  }
}

TEST_F(CoreAudioDevice, StreamWithoutEventsRaisesTheErrorFlag) {
  CoreCall call;
  ASSERT_EQ(0, call.StartPlayout());
  ASSERT_EQ(0, call.StartRecording());
  SimAudio_Fault("sim-speakers", SIM_NO_EVENTS, 1);
  SimAudio_Fault("sim-microphone", SIM_NO_EVENTS, 1);
  SleepMs(600);
  for (int i = 0; i < 200 && !(call.device->PlayoutError() && call.device->RecordingError()); ++i) {
    SleepMs(5);
  }
  EXPECT_TRUE(call.device->PlayoutError());
  EXPECT_TRUE(call.device->RecordingError());
  EXPECT_TRUE(call.device->Recording()) << "the host decides what to do";
  EXPECT_EQ(0, call.device->StopRecording());
  EXPECT_EQ(0, call.device->StopPlayout());
}

// As with a debugger, or on a machine that sleeps for a moment.
TEST_F(CoreAudioDevice, SoundGoesOnAfterTheProcessStoodStill) {
  CoreCall call;
  ASSERT_EQ(0, call.StartPlayout());
  ASSERT_EQ(0, call.StartRecording());
  // Without a terminal the system may end who stops.
  const auto former = signal(SIGHUP, SIG_IGN);
  const pid_t process = getpid();
  const pid_t waker = fork();
  if (waker == 0) {
    usleep(1300000);
    kill(process, SIGCONT);
    _exit(0);
  }
  raise(SIGSTOP);
  const int64_t start = TickTime::NowMs();
  const int blocks_before = call.transport.recorded_blocks;
  waitpid(waker, nullptr, 0);
  signal(SIGHUP, former);
  SleepMs(200);
  const int blocks_after = call.transport.recorded_blocks;
  EXPECT_LT(blocks_after - blocks_before, (TickTime::NowMs() - start) / 10 + 10)
      << "at its own pace: what was missed is over";
  for (const auto* blocks : {&call.transport.played_blocks, &call.transport.recorded_blocks}) {
    EXPECT_TRUE(CoreCall::WaitFor(*blocks, *blocks + 5));
  }
  EXPECT_FALSE(call.device->PlayoutError() || call.device->RecordingError());
}

// What the engine does when its default microphone is pulled out.
TEST_F(CoreAudioDevice, UnpluggedMicrophoneIsReplacedDuringACall) {
  SimAudio_Add("headset", "Headset", 1, 16000, 1);
  CoreCall call;
  ASSERT_EQ(0, call.StartPlayout());
  ASSERT_EQ(0, call.StartRecording());
  const int32_t question = 4;
  const char* const microphones[] = {"sim-microphone", "headset"};
  for (int i = 0; i < 6; ++i) {
    ASSERT_TRUE(CoreCall::WaitFor(call.transport.recorded_blocks, 3));
    SimAudio_SetState(microphones[i % 2], SIM_UNPLUGGED);
    for (int wait = 0; wait < 4000 && !call.device->DeviceChanged(); ++wait) SleepMs(5);
    call.device->ClearDeviceChanged();

    int32_t answer = 0;
    uint32_t length = sizeof(answer);
    ASSERT_EQ(0, call.device->SoundDeviceControl(1, &question, 4, &answer, &length));
    EXPECT_EQ(3, answer);
    DeviceChangeRecord record;
    length = sizeof(record) - 1;
    EXPECT_EQ(-1, call.device->SoundDeviceControl(3, nullptr, 0, &record, &length));
    length = sizeof(record);
    ASSERT_EQ(0, call.device->SoundDeviceControl(3, nullptr, 0, &record, &length));
    EXPECT_STREQ(microphones[i % 2], record.id);
    EXPECT_EQ(1, record.kind);
    EXPECT_EQ(SIM_UNPLUGGED, record.state);
    EXPECT_EQ(-1, call.device->SoundDeviceControl(3, nullptr, 0, &record, &length)) << "once";

    const int64_t start = TickTime::NowMs();
    EXPECT_EQ(0, call.device->StopRecording());
    EXPECT_EQ(0, call.device->SetRecordingDevice(kDefaultCommunicationDevice));
    call.transport.recorded_blocks = 0;
    EXPECT_EQ(0, call.StartRecording());
    EXPECT_LT(TickTime::NowMs() - start, 1500);
    ASSERT_TRUE(CoreCall::WaitFor(call.transport.recorded_blocks, 3));
    EXPECT_EQ(i % 2 ? 48000u : 16000u, call.transport.Blocks().rate);

    // It comes back, which is news as well.
    SimAudio_SetState(microphones[i % 2], SIM_ACTIVE);
    for (int wait = 0; wait < 4000 && !call.device->DeviceChanged(); ++wait) SleepMs(5);
    call.device->ClearDeviceChanged();
    EXPECT_EQ(0, call.device->SoundDeviceControl(3, nullptr, 0, &record, &length));
    EXPECT_EQ(SIM_ACTIVE, record.state);
  }
}

TEST_F(CoreAudioDevice, SelectsByIndexIdAndRole) {
  const std::string long_id = std::string(125, 'x') + "\xC3\xA4\xC3\xA4";  // cut between letters
  SimAudio_Add("usb", nullptr, 0, 48000, 2);
  SimAudio_Add(long_id.c_str(), "Long", 0, 48000, 2);
  CoreCall call;
  AudioDeviceWindowsCore& device = *call.device;
  char name[kDeviceTextSize];
  char id[kDeviceTextSize];
  EXPECT_EQ(3, device.PlayoutDevices());
  EXPECT_EQ(-1, device.PlayoutDeviceName(3, name, id));
  EXPECT_EQ(0, device.PlayoutDeviceName(1, name, id));
  EXPECT_STREQ("<Device not available>", name);
  EXPECT_STREQ("usb", id);
  EXPECT_EQ(0, device.PlayoutDeviceName(0xFFFF, name, id));
  EXPECT_STREQ("Speakers", name);

  EXPECT_EQ(-1, device.SetPlayoutDevice(uint16_t{3}));
  ASSERT_EQ(0, device.PlayoutDeviceName(2, name, id));
  EXPECT_EQ(long_id.substr(0, 127), id);
  EXPECT_EQ(0, device.SetPlayoutDevice(id)) << "what the device handed out finds it again";

  SimAudio_SetDefault(0, SIM_ROLE_COMMUNICATIONS, "usb");
  EXPECT_EQ(0, device.SetPlayoutDevice(kDefaultCommunicationDevice));
  SimAudio_SetDefault(0, SIM_ROLE_COMMUNICATIONS, nullptr);
  EXPECT_EQ(0, device.InitPlayout());
  device.PlayoutDeviceId(id);
  EXPECT_STREQ("usb", id) << "a later change of the default does not move it";
  EXPECT_EQ(-1, device.SetPlayoutDevice(kDefaultDevice)) << "playout is initialised";
  device.StopPlayout();
  EXPECT_EQ(-1, device.SetPlayoutDevice("nobody"));
  EXPECT_EQ(0, device.InitPlayout()) << "falls back to the role";
  device.StopPlayout();

  // Its place in the list changes when another one goes.
  ASSERT_EQ(0, device.SetPlayoutDevice(uint16_t{1}));
  SimAudio_SetState("sim-speakers", SIM_UNPLUGGED);
  EXPECT_EQ(0, device.InitPlayout());
  device.PlayoutDeviceId(id);
  EXPECT_STREQ("usb", id);
  device.StopPlayout();
  SimAudio_SetState("sim-speakers", SIM_ACTIVE);

  // Unplugged a moment ago: the host starts a call before it learns that.
  ASSERT_EQ(0, device.SetPlayoutDevice("usb"));
  SimAudio_SetState("usb", SIM_UNPLUGGED);
  EXPECT_EQ(0, call.StartPlayout());
  device.PlayoutDeviceId(id);
  EXPECT_STREQ("sim-speakers", id);
  device.StopPlayout();

  SimAudio_SetState("sim-speakers", SIM_UNPLUGGED);
  SimAudio_SetState(long_id.c_str(), SIM_UNPLUGGED);
  EXPECT_EQ(-1, device.InitPlayout());
  SimAudio_SetState("usb", SIM_ACTIVE);
  EXPECT_EQ(0, device.InitPlayout()) << "the first one that comes";
}

// Whether the start or the news of the unplugged device is faster, the host hears of it.
TEST_F(CoreAudioDevice, TellsThatAStartTookAnotherDevice) {
  SimAudio_Add("usb", "Headset", 0, 48000, 2);
  CoreCall call;
  for (int round = 0; round < 30; ++round) {
    ASSERT_EQ(0, call.device->SetPlayoutDevice("usb"));
    SimAudio_SetState("usb", SIM_UNPLUGGED);
    ASSERT_EQ(0, call.device->InitPlayout());
    for (int wait = 0; wait < 2000 && !call.device->DeviceChanged(); ++wait) SleepMs(1);
    DeviceChangeRecord record;
    uint32_t length = sizeof(record);
    ASSERT_EQ(0, call.device->SoundDeviceControl(2, nullptr, 0, &record, &length)) << round;
    EXPECT_STREQ("usb", record.id);
    EXPECT_EQ(SIM_UNPLUGGED, record.state);
    call.device->StopPlayout();
    SimAudio_SetState("usb", SIM_ACTIVE);
    while (call.device->SoundDeviceControl(2, nullptr, 0, &record, &length) != 0) SleepMs(1);
    call.device->ClearDeviceChanged();
  }
}

TEST_F(CoreAudioDevice, AvailabilityIsAskedWithoutHarmDuringACall) {
  CoreCall call;
  ASSERT_EQ(0, call.StartPlayout());
  bool available = false;
  EXPECT_EQ(0, call.device->PlayoutIsAvailable(&available));
  EXPECT_TRUE(available && call.device->Playing());
  EXPECT_EQ(0, call.device->RecordingIsAvailable(&available));
  EXPECT_TRUE(available && !call.device->RecordingIsInitialized());
}

TEST_F(CoreAudioDevice, VolumeHasItsScaleOrIsAFailure) {
  CoreCall call;
  uint32_t volume = 1234;
  for (const uint32_t level : {0u, 100u, 255u, 4000u}) {
    EXPECT_EQ(0, call.device->SetMicrophoneVolume(level));
    EXPECT_EQ(0, call.device->MicrophoneVolume(&volume));
    EXPECT_EQ(std::min(level, 255u), volume);
  }
  EXPECT_NEAR(0, SimAudio_Volume("sim-microphone"), 0.01);
  volume = 1234;
  for (const int fault : {SIM_FLAT_VOLUME, SIM_NO_VOLUME}) {
    SimAudio_Fault("sim-microphone", fault, 1);
    EXPECT_EQ(-1, call.device->SetMicrophoneVolume(10));
    EXPECT_EQ(-1, call.device->MicrophoneVolume(&volume));
    EXPECT_EQ(1234u, volume);
    SimAudio_Fault("sim-microphone", fault, 0);
  }
}

// Another microphone than the system's: the default one must stay as it is.
TEST_F(CoreAudioDevice, VolumesAreThoseOfTheSelectedEndpoints) {
  SimAudio_Add("desk-microphone", "Desk", 1, 48000, 1);
  SimAudio_Add("desk-speaker", "Desk", 0, 48000, 2);
  const float microphone = SimAudio_Volume("sim-microphone"),
              speaker = SimAudio_Volume("sim-speakers");
  CoreCall call;
  ASSERT_EQ(0, call.device->SetRecordingDevice("desk-microphone"));
  ASSERT_EQ(0, call.device->SetPlayoutDevice("desk-speaker"));
  EXPECT_EQ(0, call.device->SetMicrophoneVolume(20));
  EXPECT_EQ(0, call.device->SetSpeakerVolume(20));
  uint32_t volume = 0;
  EXPECT_EQ(0, call.device->MicrophoneVolume(&volume));
  EXPECT_NEAR(20, volume, 1);
  EXPECT_EQ(0, call.device->SpeakerVolume(&volume));
  EXPECT_NEAR(20, volume, 1);
  EXPECT_EQ(microphone, SimAudio_Volume("sim-microphone"));
  EXPECT_EQ(speaker, SimAudio_Volume("sim-speakers"));
}

// As a settings window does while calls begin and end.
TEST_F(CoreAudioDevice, MayBeAskedForWhileCallsStart) {
  CoreCall call;
  std::atomic<bool> stop = false;
  std::thread window([&] {
    while (!stop) {
      bool available = false;
      call.device->RecordingIsAvailable(&available);
      EXPECT_TRUE(available);
      call.device->PlayoutIsAvailable(&available);
      EXPECT_TRUE(available);
    }
  });
  for (int round = 0; round < 20; ++round) {
    EXPECT_EQ(0, call.StartPlayout());
    EXPECT_EQ(0, call.StartRecording());
    call.device->StopRecording();
    call.device->StopPlayout();
  }
  stop = true;
  window.join();
}

TEST_F(CoreAudioDevice, GainControlReadsAndSetsTheMicrophone) {
  SimAudio_SetVolume("sim-microphone", -32, 0);
  CoreCall call;
  call.device->SetAGC(true);
  ASSERT_EQ(0, call.StartRecording());
  // The threads that read and set the volume may be kept waiting on a busy machine.
  const auto becomes_true = [](auto condition) {
    for (int i = 0; i < 400 && !condition(); ++i) SleepMs(5);
    return condition();
  };
  EXPECT_TRUE(becomes_true([&call] {
    return std::abs(static_cast<int>(call.transport.Blocks().mic_level) - 127) <= 1;
  }));
  call.transport.wanted_mic_level = 191;
  EXPECT_TRUE(becomes_true([] { return std::abs(SimAudio_Volume("sim-microphone") + 16) < 0.3; }));
}

// The engine takes an unknown level for a microphone that is turned off, and turns it up or down.
TEST_F(CoreAudioDevice, FirstBlockBringsTheMicrophonesLevel) {
  for (int i = 0; i < 20; ++i) {
    CoreCall call;
    call.device->SetAGC(true);
    ASSERT_EQ(0, call.StartRecording());
    ASSERT_TRUE(CoreCall::WaitFor(call.transport.recorded_blocks, 1));
    ASSERT_EQ(255u, call.transport.Blocks().first_mic_level);
  }
}

TEST_F(CoreAudioDevice, BuiltInEchoCancellerRecordsOnlyTheMouth) {
  SimAudio_SetEcho(nullptr, nullptr, 20, 1);
  CoreCall call;
  ASSERT_EQ(0, call.device->EnableBuiltInAEC(true));
  EXPECT_EQ(-1, call.StartRecording()) << "playout comes first";
  EXPECT_EQ(-1, call.device->EnableBuiltInAEC(false)) << "recording is initialised";
  ASSERT_EQ(0, call.StartPlayout());
  ASSERT_EQ(0, call.StartRecording());
  ASSERT_TRUE(CoreCall::WaitFor(call.transport.recorded_blocks, 20));
  EXPECT_EQ(0, Peak(call.transport.Take()));
  const std::vector<int16_t> voice = Tone(300, 48000, 48000, 3000);
  SimAudio_WriteMic(nullptr, voice.data(), 48000);
  ASSERT_TRUE(CoreCall::WaitFor(call.transport.recorded_blocks, 50));
  EXPECT_EQ(0, call.device->StopRecording());
  EXPECT_EQ(0, call.device->StopPlayout());
  EXPECT_NEAR(3000, Peak(call.transport.Take()), 40);
  EXPECT_EQ(160u, call.transport.Blocks().frames);
  EXPECT_EQ(16000u, call.transport.Blocks().rate);
}

TEST_F(CoreAudioDevice, LoopbackHearsWhatIsPlayed) {
  CoreCall call;
  EXPECT_EQ(-1, call.device->InitLoopback()) << "no endpoint to listen to";
  call.device->SetLoopbackFollowsPlayout(true);
  ASSERT_EQ(0, call.device->SetPlayoutDevice(kDefaultDevice));
  ASSERT_EQ(0, call.StartPlayout());
  ASSERT_EQ(0, call.device->InitLoopback());
  ASSERT_EQ(0, call.device->StartLoopback());
  int peak = 0;
  for (int i = 0; i < 2000 && peak < 10000; ++i) {
    SleepMs(10);
    peak = std::max<int>(peak, Peak(call.transport.TakeLoopback()));
  }
  EXPECT_EQ(0, call.device->StopLoopback());
  EXPECT_EQ(-1, call.device->StartLoopback()) << "a new start begins with the initialisation";
  EXPECT_EQ(10000, peak);
}

TEST_F(CoreAudioDevice, IsSupportedWhereEveryEndpointWorks) {
  EXPECT_TRUE(AudioDeviceWindowsCore::CoreAudioIsSupported());
  SimSystem_SetVersion(6, 0, 0);
  EXPECT_FALSE(AudioDeviceWindowsCore::CoreAudioIsSupported());
  SimSystem_SetVersion(6, 0, 1);
  EXPECT_TRUE(AudioDeviceWindowsCore::CoreAudioIsSupported());
  CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED);
  EXPECT_FALSE(AudioDeviceWindowsCore::CoreAudioIsSupported());
  CoUninitialize();
  SimAudio_Fault("sim-microphone", SIM_FAIL_CALL, 6);
  EXPECT_FALSE(AudioDeviceWindowsCore::CoreAudioIsSupported());
}

// Wherever the system fails once, the device neither hangs nor keeps anything, and works again.
TEST_F(CoreAudioDevice, SurvivesAFailureOfEachCall) {
  for (int call_number = 1; call_number <= 40; ++call_number) {
    CoreCall call;
    SimAudio_Fault("sim-speakers", SIM_FAIL_CALL, call_number);
    SimAudio_Fault("sim-microphone", SIM_FAIL_CALL, call_number);
    call.StartPlayout();
    call.StartRecording();
    SleepMs(12);
    call.device->StopPlayout();
    call.device->StopRecording();
    SimAudio_Fault("sim-speakers", SIM_FAIL_CALL, 0);
    SimAudio_Fault("sim-microphone", SIM_FAIL_CALL, 0);
    call.device->SetPlayoutDevice(kDefaultDevice);
    call.device->SetRecordingDevice(kDefaultDevice);
    ASSERT_EQ(0, call.StartPlayout()) << call_number;
    ASSERT_EQ(0, call.StartRecording()) << call_number;
  }
}

}  // namespace
}  // namespace OrvanRTC
