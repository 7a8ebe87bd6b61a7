#include "modules/audio_device/audio_device_external.h"

#include <gtest/gtest.h>

#include <string>

#include "../../attempts.h"
#include "engine_profile/engine_profile.h"
#include "recording_transport.h"
#include "system_wrappers/sleep.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

class AudioDeviceExternalTest : public ::testing::Test {
 protected:
  AudioDeviceExternalTest() {
    buffer_->RegisterAudioCallback(&transport_);
    device_->AttachAudioBuffer(buffer_);
  }
  ~AudioDeviceExternalTest() override {
    EXPECT_EQ(device_->Terminate(), 0);
    SetChatEngineProfile("{}");
  }

  const std::shared_ptr<AudioDeviceBuffer> buffer_ = std::make_shared<AudioDeviceBuffer>();
  const std::shared_ptr<AudioDeviceExternal> device_ =
      AudioDeviceExternal::Create(Tracer{kModuleAudioDevice});
  // The engine holds up every twentieth block.
  RecordingTransport transport_{[](int played_blocks) {
    if (played_blocks % 20 == 10) SleepMs(35);
  }};
};

TEST_F(AudioDeviceExternalTest, MovesMonoBlocksAtTheProfilesRate) {
  struct Case {
    const char* profile;
    uint32_t rate;
  };
  for (const Case& c :
       {Case{"{}", 48000}, Case{R"({"audioEngine":{"audioSampleRate":16000}})", 16000},
        Case{R"({"audioEngine":{"audioSampleRate":-5}})", 48000},
        Case{R"({"audioEngine":{"audioSampleRate":192001}})", 48000}}) {
    SetChatEngineProfile(c.profile);
    ASSERT_EQ(device_->Init(), 0);
    EXPECT_EQ(device_->StartPlayout(), -1);  // not initialised
    ASSERT_EQ(device_->InitPlayout(), 0);
    ASSERT_EQ(device_->InitRecording(), 0);
    EXPECT_EQ(device_->SetPlayoutDevice(uint16_t{1}), -1);
    ASSERT_EQ(device_->StartPlayout(), 0);
    ASSERT_EQ(device_->StartRecording(), 0);
    EXPECT_EQ(device_->StartPlayout(), 0);
    EXPECT_EQ(device_->InitPlayout(), -1);
    const int blocks = transport_.recorded_blocks;
    while (transport_.recorded_blocks < blocks + 3) SleepMs(1);
    EXPECT_EQ(device_->Terminate(), 0);
    const MovedBlocks last = transport_.Last();
    EXPECT_EQ(last.played_rate_hz, c.rate) << c.profile;
    EXPECT_EQ(last.played_samples, c.rate / 100);
    EXPECT_EQ(last.recorded_rate_hz, c.rate);
    EXPECT_EQ(last.recorded, std::vector<int16_t>(c.rate / 100, 0));
  }
}

TEST_F(AudioDeviceExternalTest, MakesUpForTimeThatItWasHeldUp) {
  ASSERT_EQ(device_->Init(), 0);
  EXPECT_TRUE(SucceedsOnce([&] {
    EXPECT_EQ(device_->InitPlayout(), 0);
    const int before = transport_.played_blocks;
    const int64_t start = TickTime::NowMs();
    EXPECT_EQ(device_->StartPlayout(), 0);
    SleepMs(600);
    const int64_t surplus = transport_.played_blocks - before - (TickTime::NowMs() - start) / 10;
    EXPECT_EQ(device_->StopPlayout(), 0);
    EXPECT_LE(surplus, 1);
    return surplus >= -5;
  }));
  SleepMs(50);
  const int blocks = transport_.played_blocks;
  SleepMs(50);
  EXPECT_EQ(transport_.played_blocks, blocks);
}

TEST_F(AudioDeviceExternalTest, PresentsOneDeviceEachWay) {
  char name[kDeviceTextSize];
  char guid[kDeviceTextSize];
  EXPECT_EQ(device_->PlayoutDevices(), 0);
  EXPECT_EQ(device_->SetPlayoutDevice(uint16_t{3}), 0);
  EXPECT_EQ(device_->PlayoutDevices(), 3);
  EXPECT_EQ(device_->SetPlayoutDevice(kDefaultDevice), -1);
  EXPECT_EQ(device_->PlayoutDeviceName(9, name, nullptr), 0);
  EXPECT_EQ(std::string(name), "External Audio Output Device");
  EXPECT_EQ(device_->RecordingDeviceName(9, name, guid), 0);
  EXPECT_EQ(std::string(name), "External Audio Input Device");
  EXPECT_EQ(std::string(guid), "");
}

}  // namespace
}  // namespace OrvanRTC
