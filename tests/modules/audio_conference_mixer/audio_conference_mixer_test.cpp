// Who is mixed, how loud, and how smoothly the choice changes.
#include "modules/audio_conference_mixer/audio_conference_mixer.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "common_audio/audio_frame.h"
#include "engine_profile/engine_profile.h"
#include "modules/audio_conference_mixer/frame_mixing.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

// 10 ms at 16 kHz.
constexpr int kSamples = 160;

// A frame marked as voice whose samples are equal, so that a gain, a fade or a sum can be read
// from any single sample. For stereo both channels are filled.
AudioFrame Constant(int16_t value, int channels = 1) {
  AudioFrame frame;
  frame.sample_rate_hz_ = 16000;
  frame.samples_per_channel_ = kSamples;
  frame.num_channels_ = channels;
  frame.vad_activity_ = AudioFrame::kVoiceActive;
  frame.mix_weight_ = 1;
  std::fill_n(frame.data_, kSamples * channels, value);
  return frame;
}

class ConferenceMixerTest : public ::testing::Test {
 protected:
  // Without the limiter, so that levels are exact.
  void SetUp() override { SetChatEngineProfile(R"({"audioEngine":{"cpuPower":1}})"); }
  // The profile outlives the fixture; without this the limiter tests, which don't use the fixture,
  // could run with the limiter off.
  void TearDown() override { SetChatEngineProfile(nullptr); }

  // One round of mixing: the frames go in first, Process mixes them, and then the result is
  // fetched. A frame added by the test just before the call takes part in the same round.
  AudioFrame Mix(std::initializer_list<std::pair<uint32_t, AudioFrame>> frames) {
    for (const auto& [uid, frame] : frames) mixer_->AddParticipantFrame(uid, frame);
    mixer_->Process();
    AudioFrame mixed;
    mixer_->GetMixedFrame(&mixed);
    return mixed;
  }

  // Created before SetUp runs, so the profile is set on an existing mixer.
  std::unique_ptr<AudioConferenceMixer> mixer_ = AudioConferenceMixer::Create(1);
};

TEST(FrameMixing, WeighsByTheSendersLoudness) {
  // The larger weight gets the smaller gain: 2 stays at full level while 9 falls to about a ninth.
  const float weights[] = {2, 9};
  float gains[2];
  ComputeMixGains(weights, gains);
  EXPECT_NEAR(gains[0], 1.0, 0.001);
  EXPECT_NEAR(gains[1], 0.114, 0.001);
}

TEST(FrameMixing, RampsOverEightySamples) {
  // 7900 makes the ramp easy to follow: 79 steps of 100 each. Sample 40 of the rising one is 4000,
  // and so is sample 39 of the falling one, (79 - 39) * 100.
  AudioFrame in = Constant(7900), out = Constant(7900);
  RampIn(&in);
  RampOut(&out);
  EXPECT_EQ(in.data_[0], 0);
  EXPECT_NEAR(in.data_[40], 4000, 1);
  EXPECT_EQ(in.data_[79], 7900);
  EXPECT_EQ(in.data_[159], 7900);
  EXPECT_EQ(out.data_[0], 7900);
  EXPECT_NEAR(out.data_[39], 4000, 1);
  EXPECT_EQ(out.data_[79], 0);
  EXPECT_EQ(out.data_[159], 0);
  // A frame without samples must get through the ramp as well; there is nothing to compare.
  AudioFrame empty;
  RampOut(&empty);
}

TEST_F(ConferenceMixerTest, PassesASingleVoiceAndSilence) {
  EXPECT_EQ(Mix({}).samples_per_channel_, 80);  // nobody has set a rate
  // The first round fades the voice in, so the exact comparison is made on the second.
  Mix({{1, Constant(1001)}});
  AudioFrame mixed = Mix({{1, Constant(1001)}});
  EXPECT_EQ(mixed.samples_per_channel_, kSamples);
  for (int i = 0; i < kSamples; ++i) ASSERT_EQ(mixed.data_[i], 1001) << i;
}

// The sum of 60000 is beyond 16 bits and would wrap to -5536. One mono and one stereo frame must
// give a stereo mix, in which index 160 is the left sample at position 80.
TEST_F(ConferenceMixerTest, MixesMonoAndStereoAndDoesNotWrap) {
  Mix({{1, Constant(30000)}, {2, Constant(30000, 2)}});
  AudioFrame mixed = Mix({{1, Constant(30000)}, {2, Constant(30000, 2)}});
  EXPECT_EQ(mixed.num_channels_, 2);
  EXPECT_GT(mixed.data_[kSamples], 32000);
}

TEST_F(ConferenceMixerTest, AFourthVoiceReplacesOnlyAQuieterOne) {
  const auto three = {
      std::pair<uint32_t, AudioFrame>{1, Constant(1000)}, {2, Constant(2000)}, {3, Constant(3000)}};
  Mix(three);
  // Index 100 lies behind the ramp of 80 samples. The round before has already faded the three in.
  const int before = Mix(three).data_[100];
  // Added before the other three, so a place can't depend on who came first.
  mixer_->AddParticipantFrame(4, Constant(500));
  EXPECT_EQ(Mix(three).data_[100], before) << "too quiet to be heard";

  mixer_->AddParticipantFrame(4, Constant(4000));
  const AudioFrame change = Mix(three);
  // 2000 + 3000 + 4000, where 4000 fades in while 1000 fades out.
  EXPECT_NEAR(change.data_[0], before, 30);
  EXPECT_NEAR(change.data_[100], before + 3000, 30);
  for (int i = 1; i < kSamples; ++i) {
    // The mix rises by 3000 within 80 samples, about 38 per sample. Changing over at once would be
    // a single step of 3000.
    ASSERT_LT(std::abs(change.data_[i] - change.data_[i - 1]), 60) << "a step at " << i;
  }
}

TEST_F(ConferenceMixerTest, ReportsTheVoicesOfTheMix) {
  mixer_->EnableVolumeReport(true);
  mixer_->SetVolumeReportSmoothing(10);
  AudioFrame silent = Constant(0);
  silent.vad_activity_ = AudioFrame::kVoicePassive;
  // More rounds than the 10 given to the smoothing, so a report is there to be read. User 8 takes
  // part in them but is passive and must not be counted.
  for (int i = 0; i < 12; ++i) Mix({{7, Constant(9000)}, {8, silent}});
  ParticipantLevel levels[kMaxMixedParticipants];
  int32_t count = 0, total = 0;
  mixer_->GetVolumeReport(levels, &count, &total);
  ASSERT_EQ(count, 1);
  EXPECT_EQ(levels[0].uid, 7);
  EXPECT_EQ(levels[0].level, 5 * 28);
  EXPECT_GT(total, 0);
}

// Works with the default profile. The two tones together can reach 56000, far above the 16-bit
// range, so the mixer has to lower them.
TEST(ConferenceMixerLimiter, HoldsTwoLoudUsersWithoutClipping) {
  auto mixer = AudioConferenceMixer::Create(1);
  AudioFrame mixed, first = Constant(0), second = Constant(0);
  int clipped = 0, largest = 0;
  for (int block = 0; block < 200; ++block) {
    for (int i = 0; i < kSamples; ++i) {
      // Counts on across blocks, so the tones have no jump at the borders.
      const double t = block * kSamples + i;
      first.data_[i] = static_cast<int16_t>(28000 * std::sin(t * 0.11));
      second.data_[i] = static_cast<int16_t>(28000 * std::sin(t * 0.17));
    }
    mixer->AddParticipantFrame(1, first);
    mixer->AddParticipantFrame(2, second);
    ASSERT_EQ(mixer->Process(), 0);
    mixer->GetMixedFrame(&mixed);
    // The first half second is left for the level to settle; 150 blocks are then checked.
    if (block < 50) continue;
    for (int i = 0; i < kSamples; ++i) {
      clipped += std::abs(mixed.data_[i]) >= 32767;
      largest = std::max(largest, std::abs(static_cast<int>(mixed.data_[i])));
    }
  }
  EXPECT_EQ(clipped, 0);
  // Rules out that clipping is avoided by turning the mix down to almost nothing.
  EXPECT_GT(largest, 15000);
}

// Speech at a quarter of its level should come out as the plain sum of both talkers. The mono
// voice goes to both channels, so comparing the left one is enough. The Italian recording has to
// be at least as long as the English one, which sets the number of blocks.
TEST(ConferenceMixerLimiter, LeavesQuietTalkersAsTheyAre) {
  auto mixer = AudioConferenceMixer::Create(1);
  const std::vector<int16_t> english = RecordedSpeech("en", 10), italian = RecordedSpeech("it", 10);
  AudioFrame mixed, first = Constant(0), second = Constant(0, 2);
  double error = 0, energy = 0;
  for (size_t block = 0; (block + 1) * kSamples <= english.size(); ++block) {
    for (size_t i = 0; i < kSamples; ++i) {
      first.data_[i] = english[block * kSamples + i] / 4;
      second.data_[2 * i] = second.data_[2 * i + 1] = italian[block * kSamples + i] / 4;
    }
    mixer->AddParticipantFrame(1, first);
    mixer->AddParticipantFrame(2, second);
    ASSERT_EQ(mixer->Process(), 0);
    mixer->GetMixedFrame(&mixed);
    if (block == 0) continue;  // both fade in
    for (int i = 0; i < kSamples; ++i) {
      const double sum = first.data_[i] + second.data_[2 * i];
      energy += sum * sum;
      error += std::pow(mixed.data_[2 * i] - sum, 2);
    }
  }
  // At -40 dB the deviation has at most a ten-thousandth of the energy of the sum, or about 1% in
  // amplitude.
  EXPECT_LT(10 * std::log10(error / energy), -40);
}

}  // namespace
}  // namespace OrvanRTC
