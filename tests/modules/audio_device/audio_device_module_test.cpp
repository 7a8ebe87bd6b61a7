#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <string>
#include <vector>

#include "modules/audio_device/audio_device_dummy.h"
#include "modules/audio_device/audio_device_module_impl.h"
#include "recording_transport.h"
#include "system_wrappers/sleep.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

// A platform device without threads that behaves like one: terminating it releases the selection.
class FakeDevice : public AudioDeviceDummy {
 public:
  int32_t Init() override { return Set(initialized, true); }
  bool Initialized() const override { return initialized; }
  int32_t Terminate() override {
    initialized = false;
    ++terminations;
    playout_device.clear();
    recording_device.clear();
    return terminate_result;
  }
  int32_t SetPlayoutDevice(const char* id) override { return Set(playout_device, id); }
  int32_t SetPlayoutDevice(WindowsDeviceType role) override {
    return Set(playout_device, std::to_string(role));
  }
  int32_t SetPlayoutDevice(uint16_t index) override {
    return Set(playout_device, std::to_string(index));
  }
  int32_t SetRecordingDevice(WindowsDeviceType role) override {
    return Set(recording_device, std::to_string(role));
  }
  int32_t InitPlayout() override { return playout_device.empty() ? -1 : 0; }
  int32_t StartPlayout() override { return Set(playing, true); }
  int32_t StopPlayout() override { return Set(playing, false); }
  bool Playing() const override { return playing; }
  int32_t InitRecording() override { return recording_device.empty() ? -1 : 0; }
  int32_t StartRecording() override { return Set(recording, true); }
  int32_t StopRecording() override { return Set(recording, false); }
  bool Recording() const override { return recording; }
  int32_t SetPlayoutBuffer(BufferType, uint16_t) override { return 0; }
  int32_t SpeakerVolume(uint32_t*) const override { return -1; }

  bool PlayoutWarning() const override { return playout_warning; }
  bool RecordingError() const override { return recording_error; }
  bool DeviceChanged() const override { return device_changed; }
  void ClearPlayoutWarning() override { playout_warning = false; }
  void ClearRecordingError() override { recording_error = false; }
  void ClearDeviceChanged() override { device_changed = false; }

  template <typename Member, typename Value>
  static int32_t Set(Member& member, Value value) {
    member = value;
    return 0;
  }

  std::string playout_device, recording_device;
  int terminations = 0;
  int32_t terminate_result = 0;
  bool initialized = false;
  bool playing = false;
  bool recording = false;
  bool playout_warning = false;
  bool recording_error = false;
  bool device_changed = false;
};

class Observer : public AudioDeviceObserver {
 public:
  void OnErrorIsReported(int32_t code) override { events.push_back(code); }
  void OnWarningIsReported(int32_t code) override { events.push_back(code); }
  void OnDeviceChange() override {
    events.push_back(100);
    during_change();
  }
  void OnDataSourceChange(int32_t) override { events.push_back(101); }
  std::vector<int32_t> events;
  std::function<void()> during_change = [] {};
};

std::atomic<int64_t> g_now_ms;

class AudioDeviceModuleTest : public ::testing::Test {
 protected:
  AudioDeviceModuleTest() {
    module_->AddRef();
    module_->RegisterAudioCallback(&transport_);
  }
  ~AudioDeviceModuleTest() override {
    EXPECT_EQ(module_->Release(), 0);
    TickTime::SetSource(nullptr);
  }

  const std::shared_ptr<FakeDevice> device_ = std::make_shared<FakeDevice>();
  RecordingTransport transport_;
  AudioDeviceModule* module_ = new AudioDeviceModuleImpl(0, kPlatformDefaultAudio, device_);
};

TEST(CreateAudioDeviceModuleTest, KnowsItsLayers) {
  EXPECT_EQ(CreateAudioDeviceModule(0, kLinuxAlsaAudio), nullptr);
  EXPECT_EQ(CreateAudioDeviceModule(0, static_cast<AudioLayer>(4)), nullptr);
  AudioDeviceModule* const module = CreateAudioDeviceModule(0, kDummyAudio);
  ASSERT_NE(module, nullptr);
  EXPECT_EQ(module->AddRef(), 1);
  EXPECT_EQ(module->InitPlayout(), -1);  // before Init
  EXPECT_EQ(module->Init(), 0);
  EXPECT_EQ(module->InitPlayout(), kInitPlayoutFailed);
  EXPECT_EQ(module->InitRecording(), kInitRecordingFailed);
  EXPECT_EQ(module->StartRecording(), kStartRecordingFailed);
  EXPECT_EQ(module->PlayoutDeviceName(0, nullptr, nullptr), -1);
  EXPECT_EQ(module->LastError(), 1);
  EXPECT_EQ(module->Release(), 0);
}

TEST_F(AudioDeviceModuleTest, ReportsFlagsOnceASecond) {
  // The module was made at real time; far from it every interval has passed.
  g_now_ms = TickTime::NowMs() + 1000000;
  TickTime::SetSource([] { return g_now_ms.load(); });
  Observer observer;
  device_->recording_error = true;
  module_->Process();
  EXPECT_FALSE(device_->recording_error);  // cleared though nobody listens
  EXPECT_EQ(module_->TimeUntilNextProcess(), 1000);
  module_->RegisterEventObserver(&observer);
  for (int second = 0; second < 12; ++second) {
    device_->playout_warning = true;
    device_->recording_error = second < 2;
    device_->device_changed = second == 3;
    module_->Process();
    g_now_ms += 1000;
  }
  // Warnings come at most every 5 s, errors always.
  EXPECT_EQ(observer.events, (std::vector<int32_t>{kPlayoutWarning, kRecordingError,
                                                   kRecordingError, 100, kPlayoutWarning}));
  g_now_ms += 500;
  EXPECT_EQ(module_->TimeUntilNextProcess(), -500);
  module_->RegisterEventObserver(nullptr);
}

// A headset goes as two devices; the engine restarts one direction while the other one goes.
TEST_F(AudioDeviceModuleTest, ChangeDuringAReportIsReportedNext) {
  Observer observer;
  module_->RegisterEventObserver(&observer);
  observer.during_change = [&] { device_->device_changed = observer.events.size() == 1; };
  device_->device_changed = true;
  for (int second = 0; second < 3; ++second) module_->Process();
  EXPECT_EQ(observer.events.size(), 2u);
  module_->RegisterEventObserver(nullptr);
}

TEST_F(AudioDeviceModuleTest, ChecksThePlayoutBufferAndPassesFailuresOn) {
  module_->Init();
  struct Case {
    BufferType type;
    uint16_t size_ms;
    int32_t result;
  };
  for (const Case& c : {Case{kFixedBufferSize, 9, -1}, Case{kFixedBufferSize, 10, 0},
                        Case{kFixedBufferSize, 250, 0}, Case{kFixedBufferSize, 251, -1},
                        Case{kAdaptiveBufferSize, 0, 0}}) {
    EXPECT_EQ(module_->SetPlayoutBuffer(c.type, c.size_ms), c.result) << c.size_ms;
  }
  uint32_t volume = 77;
  EXPECT_EQ(module_->SpeakerVolume(&volume), -1);
  EXPECT_EQ(volume, 77u);
}

TEST_F(AudioDeviceModuleTest, SwitchEndsOneDeviceAndInitialisesTheOther) {
  const auto start = [this] {
    return module_->InitPlayout() + module_->StartPlayout() + module_->InitRecording() +
           module_->StartRecording();
  };
  ASSERT_EQ(module_->Init(), 0);
  ASSERT_EQ(module_->SetPlayoutDevice("speakers"), 0);
  ASSERT_EQ(module_->SetRecordingDevice(kDefaultDevice), 0);
  ASSERT_EQ(start(), 0);

  EXPECT_EQ(module_->UseExternalDevice(true), 0);
  EXPECT_EQ(module_->UseExternalDevice(true), 0);
  EXPECT_EQ(device_->terminations, 1);
  EXPECT_FALSE(module_->Playing() || module_->Recording());
  ASSERT_EQ(start(), 0);
  EXPECT_EQ(module_->SetPlayoutDevice(uint16_t{0}), -1);  // the external device is in use
  while (transport_.recorded_blocks < 3 || transport_.played_blocks < 3) SleepMs(1);

  EXPECT_EQ(module_->UseExternalDevice(false), 0);
  EXPECT_TRUE(device_->initialized);
  const int blocks = transport_.played_blocks;
  SleepMs(30);
  EXPECT_EQ(transport_.played_blocks, blocks);

  // A device that does not end well does not keep the other one from working.
  device_->terminate_result = -1;
  EXPECT_EQ(module_->UseExternalDevice(true), -1);
  ASSERT_EQ(start(), 0);
  while (transport_.played_blocks < blocks + 3) SleepMs(1);
}

TEST_F(AudioDeviceModuleTest, DeviceThatEndedBadlyIsInitialisedAgain) {
  ASSERT_EQ(module_->Init(), 0);
  device_->terminate_result = -1;
  EXPECT_EQ(module_->Terminate(), -1);
  EXPECT_EQ(module_->Init(), 0);
  EXPECT_TRUE(device_->initialized);
}

TEST_F(AudioDeviceModuleTest, SwitchWithoutACallStartsNothing) {
  EXPECT_EQ(module_->UseExternalDevice(true), 0);
  EXPECT_FALSE(module_->Initialized());
  ASSERT_EQ(module_->Init(), 0);
  EXPECT_EQ(module_->UseExternalDevice(false), 0);
  EXPECT_TRUE(module_->Initialized());
  EXPECT_FALSE(module_->Playing() || module_->Recording());
}

}  // namespace
}  // namespace OrvanRTC
