// Mixers as drivers lay them out.
#include <gtest/gtest.h>

#include <vector>

#include "modules/audio_device/win/audio_mixer_manager_win.h"
#include "modules/audio_device/win/mixer_line_volume.h"
#include "platform/sim_audio.h"

namespace OrvanRTC {
namespace {

enum Kind { kOther, kSpeakers, kHeadphones, kWaveIn, kMicrophone };
enum State { kInactive, kActive, kDisconnected };
enum Control { kNone, kVolume, kMute, kOnOff, kLoudness, kBoolean, kMux };

// One control; the microphone's controls are told apart by their value.
SimMixerLine Line(int destination, int source, int kind, int control, int value,
                  int state = kActive) {
  const int maximum = control == kVolume ? 1000 : control == kMux ? 3 : 1;
  return {0, destination, source, kind, state, control, 0, maximum, value};
}

class Mixer : public testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(0, SimAudio_Reset()); }
  void TearDown() override { SimAudio_Reset(); }
};

TEST_F(Mixer, FindsTheMicrophoneInEveryLayout) {
  constexpr int kNothing = -1;
  const struct {
    const char* layout;
    std::vector<SimMixerLine> lines;
    int volume;  // that the microphone has; kNothing: it cannot be controlled
    bool mute;
    bool boost;
  } kCases[] = {
      {"mux: the first of three items is the last source",
       {Line(0, -1, kWaveIn, kMux, 0), Line(0, 0, kOther, kVolume, 1),
        Line(0, 1, kOther, kVolume, 2), Line(0, 2, kMicrophone, kVolume, 3),
        Line(0, 2, kMicrophone, kLoudness, 1)},
       3,
       false,
       true},
      {"mux: the last item is the first source",
       {Line(0, -1, kWaveIn, kMux, 2), Line(0, 0, kMicrophone, kVolume, 1),
        Line(0, 0, kMicrophone, kMute, 0), Line(0, 1, kOther, kVolume, 2),
        Line(0, 2, kOther, kVolume, 3)},
       1,
       true,
       false},
      {"mux: the selected source is unplugged, the next destination counts",
       {Line(0, -1, kWaveIn, kMux, 0), Line(0, 2, kMicrophone, kVolume, 3, kDisconnected),
        Line(1, -1, kWaveIn, kVolume, 4), Line(1, -1, kWaveIn, kMute, 0),
        Line(1, 0, kMicrophone, kNone, 0)},
       4,
       true,
       false},
      {"one source: the destination's own controls, also a plain switch",
       {Line(0, -1, kWaveIn, kVolume, 5), Line(0, -1, kWaveIn, kBoolean, 0),
        Line(0, 0, kMicrophone, kVolume, 6)},
       5,
       false,
       true},
      {"no controls: those of the microphone sources",
       {Line(0, -1, kWaveIn, kNone, 0), Line(0, 0, kOther, kVolume, 7),
        Line(0, 1, kMicrophone, kVolume, 8), Line(0, 1, kMicrophone, kBoolean, 0)},
       8,
       false,
       false},
      {"several sources without a mux",
       {Line(0, -1, kWaveIn, kVolume, 9), Line(0, 0, kMicrophone, kVolume, 9),
        Line(0, 1, kOther, kVolume, 9)},
       kNothing,
       false,
       false},
      {"nothing connected",
       {Line(0, -1, kWaveIn, kVolume, 9, kDisconnected), Line(0, 0, kMicrophone, kVolume, 9)},
       kNothing,
       false,
       false},
  };
  for (const auto& mixer : kCases) {
    SCOPED_TRACE(mixer.layout);
    ASSERT_EQ(0, SimAudio_SetMixer(mixer.lines.data(), static_cast<int>(mixer.lines.size())));
    AudioMixerManager manager(Tracer{kModuleAudioDevice});
    manager.EnumerateAll();
    manager.EnumerateMicrophones();
    manager.OpenMicrophone({});
    uint32_t volume = 0;
    bool available = false;
    if (mixer.volume == kNothing) {
      EXPECT_EQ(-1, manager.MicrophoneVolume(&volume));
      continue;
    }
    EXPECT_EQ(0, manager.MicrophoneVolume(&volume));
    EXPECT_EQ(static_cast<uint32_t>(mixer.volume), volume);
    EXPECT_EQ(0, manager.SetMicrophoneVolume(500));
    EXPECT_EQ(0, manager.MicrophoneVolume(&volume));
    EXPECT_EQ(500u, volume);
    EXPECT_EQ(0, manager.MicrophoneMuteIsAvailable(&available));
    EXPECT_EQ(mixer.mute, available);
    EXPECT_EQ(0, manager.MicrophoneBoostIsAvailable(&available));
    EXPECT_EQ(mixer.boost, available);
  }
}

TEST_F(Mixer, LineIsForgottenWhenItIsClosed) {
  AudioMixerManager manager(Tracer{kModuleAudioDevice});
  EXPECT_EQ(-1, manager.OpenSpeaker({})) << "nothing was enumerated";
  EXPECT_EQ(0, manager.EnumerateSpeakers());
  EXPECT_EQ(0, manager.OpenSpeaker({}));
  EXPECT_EQ(0, manager.SetSpeakerMute(true));
  EXPECT_EQ(0, manager.CloseSpeaker());
  EXPECT_EQ(-1, manager.CloseSpeaker());
  EXPECT_EQ(-1, manager.OpenSpeaker({}));
}

TEST_F(Mixer, RefusesMoreMixersThanItsTableHolds) {
  AudioMixerManager manager(Tracer{kModuleAudioDevice});
  ASSERT_EQ(0, manager.EnumerateMicrophones());
  SimMixerLine line = Line(0, -1, kWaveIn, kVolume, 1);
  line.mixer = 45;
  SimAudio_SetMixer(&line, 1);
  EXPECT_EQ(-1, manager.OpenMicrophone({})) << "the driver names mixer 45";
  EXPECT_EQ(-1, manager.EnumerateMicrophones());
}

TEST_F(Mixer, LineVolumeIsAPercentageOfTheRange) {
  const SimMixerLine with_floor[] = {{0, 0, -1, kSpeakers, kActive, kVolume, 200, 1200, 200}};
  const SimMixerLine flat[] = {{0, 0, -1, kSpeakers, kActive, kVolume, 200, 200, 200}};
  MixerLineVolume volume;
  EXPECT_FALSE(volume.Open(0, 2));
  SimAudio_SetMixer(with_floor, 1);
  ASSERT_TRUE(volume.Open(0, MixerLineVolume::kRender));
  EXPECT_EQ(0, volume.GetVolume());
  EXPECT_TRUE(volume.SetVolume(50));
  EXPECT_EQ(50, volume.GetVolume());
  EXPECT_TRUE(volume.SetVolume(255));
  EXPECT_EQ(100, volume.GetVolume());
  SimAudio_SetMixer(flat, 1);
  EXPECT_EQ(-1, volume.GetVolume());
  EXPECT_FALSE(volume.SetVolume(50));
}

}  // namespace
}  // namespace OrvanRTC
