#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "../frames.h"
#include "common/numbers.h"
#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/bss/separation.h"
#include "modules/audio_processing/component_factories.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kRate = 16000;
constexpr int32_t kTurn = 2 * kRate;  // talkers take turns of two seconds
constexpr double kSpacing = 0.13;

// What a microphone hears of a talker: the voice, later by this many samples, which may be a part
// of one.
std::vector<int16_t> Late(const std::vector<int16_t>& voice, double samples) {
  constexpr int32_t kReach = 16;
  const int32_t whole = static_cast<int32_t>(std::floor(samples));
  double taps[2 * kReach + 1];
  for (int32_t i = -kReach; i <= kReach; ++i) {
    const double x = (i - (samples - whole)) * std::numbers::pi;
    const double sinc = std::abs(x) < 1e-9 ? 1 : std::sin(x) / x;
    taps[i + kReach] = sinc * (0.5 + 0.5 * std::cos(x / (kReach + 1)));
  }
  std::vector<int16_t> late(voice.size());
  for (size_t i = 2 * kReach; i + 2 * kReach < voice.size(); ++i) {
    double sum = 0;
    for (int32_t tap = 0; tap <= 2 * kReach; ++tap) {
      sum += taps[tap] * voice[i + kReach - tap - whole];
    }
    late[i] = FloatToInt16(sum / 8);
  }
  return late;
}

class BlindSourceSeparationTest : public testing::Test {
 protected:
  ~BlindSourceSeparationTest() override { separation_->Destroy(); }

  std::vector<int16_t> Run(const std::vector<int16_t>& left, const std::vector<int16_t>& right) {
    std::vector<int16_t> out;
    AudioBuffer buffer(2, 160);
    for (size_t at = 0; at + 160 <= left.size(); at += 160) {
      AudioFrame frame = MakeFrame(kRate, 2);
      for (int32_t i = 0; i < 160; ++i) {
        frame.data_[2 * i] = left[at + i];
        frame.data_[2 * i + 1] = right[at + i];
      }
      buffer.DeinterleaveFrom(&frame);
      EXPECT_EQ(separation_->ProcessCaptureAudio(&buffer), 0);
      EXPECT_TRUE(std::equal(buffer.data(0), buffer.data(0) + 160, buffer.data(1)));
      out.insert(out.end(), buffer.data(0), buffer.data(0) + 160);
    }
    return out;
  }

  ProcessingContext context_;
  std::unique_ptr<BlindSourceSeparationComponent> separation_ =
      CreateBlindSourceSeparation(&context_);
};

TEST_F(BlindSourceSeparationTest, KeepsTheTalkerInTheTargetDirection) {
  const struct { float target, other; } cases[] = {{90, 30}, {90, 150}, {30, 150}, {150, 30}};
  const std::vector<int16_t> first = RecordedSpeech("en", 40), second = RecordedSpeech("it", 40);
  for (const auto& [target, other] : cases) {
    ASSERT_EQ(separation_->Enable(false), 0);
    ASSERT_EQ(separation_->Enable(true), 0);
    ASSERT_EQ(separation_->set_target_angle(target), 0);
    std::vector<int16_t> mics[2];
    for (int mic = 0; mic < 2; ++mic) {
      const auto delay = [&](double degrees) {
        return mic * kSpacing * kRate / 343 * std::cos(degrees * std::numbers::pi / 180);
      };
      mics[mic] = Late(first, delay(target));
      const std::vector<int16_t> turn = Late(second, delay(other));
      for (size_t i = 0; i < turn.size(); ++i) {
        if (i / kTurn % 2 == 1) mics[mic][i] = turn[i];
      }
    }
    const std::vector<int16_t> out = Run(mics[0], mics[1]);
    double in_energy[2] = {}, out_energy[2] = {};
    for (size_t i = out.size() / 2; i + 96 < out.size(); ++i) {
      const double in = mics[0][i], heard = out[i + 96] / 6.0;
      in_energy[i / kTurn % 2] += in * in;
      out_energy[i / kTurn % 2] += heard * heard;
    }
    const double kept = 10 * std::log10(out_energy[0] / in_energy[0]);
    const double left = 10 * std::log10(out_energy[1] / in_energy[1]);
    EXPECT_GT(kept, -1.5) << target << " and " << other;
    EXPECT_LT(left - kept, -6) << target << " and " << other;
  }
}

TEST_F(BlindSourceSeparationTest, PassesOneMicrophoneThatIsGivenOutAsTwo) {
  ASSERT_EQ(separation_->Enable(true), 0);
  const std::vector<int16_t> voice = Late(RecordedSpeech("en", 20), 0);
  const std::vector<int16_t> out = Run(voice, voice);
  double energy = 0, error = 0;
  for (size_t i = 0; i + 96 < out.size(); ++i) {
    const double in = 6.0 * voice[i];
    energy += in * in;
    error += (out[i + 96] - in) * (out[i + 96] - in);
  }
  EXPECT_LT(10 * std::log10(error / energy), -30);

  Run(std::vector<int16_t>(320), std::vector<int16_t>(320));
  const std::vector<int16_t> silence(1600);
  EXPECT_EQ(Run(silence, silence), silence);
}

TEST_F(BlindSourceSeparationTest, TellsWhenTheTargetIsAbsent) {
  ASSERT_EQ(separation_->Enable(true), 0);
  EXPECT_FALSE(separation_->target_absent());
  const std::vector<int16_t> voice = RecordedSpeech("en", 10);
  Run(Late(voice, 0), Late(voice, 5));
  EXPECT_TRUE(separation_->target_absent());
  Run(Late(voice, 0), Late(voice, 0));
  EXPECT_FALSE(separation_->target_absent());
}

TEST_F(BlindSourceSeparationTest, TakesSettingsWhileItIsOn) {
  EXPECT_EQ(separation_->set_target_angle(181), 0) << "disabled";
  ASSERT_EQ(separation_->Enable(true), 0);
  for (float degrees : {-1.0f, 181.0f, std::nanf("")}) {
    EXPECT_EQ(separation_->set_target_angle(degrees), -1);
  }
  EXPECT_EQ(separation_->set_microphone_spacing(3), -1);
  EXPECT_EQ(separation_->set_microphone_spacing(30.5f), -1);
  EXPECT_EQ(separation_->set_microphone_spacing(30), 0);
  const std::vector<int16_t> voice = RecordedSpeech("en", 2);
  Run(voice, voice);
  EXPECT_EQ(separation_->set_level(-1), kApmBadParameterError);
  EXPECT_EQ(separation_->set_level(2), 0);
  EXPECT_EQ(separation_->level(), 2);
}

TEST_F(BlindSourceSeparationTest, PassesWhatItCannotSeparate) {
  ASSERT_EQ(separation_->Enable(true), 0);
  const struct { int32_t rate, channels; } cases[] = {{16000, 1}, {8000, 2}};
  for (const auto& [rate, channels] : cases) {
    AudioFrame frame = ToneFrame(rate, 500, 1000, 0, channels);
    const std::vector<int16_t> before = SamplesOf(frame);
    AudioBuffer buffer(channels, rate / 100);
    buffer.DeinterleaveFrom(&frame);
    EXPECT_EQ(separation_->ProcessCaptureAudio(&buffer), 0);
    buffer.InterleaveTo(&frame, true);
    EXPECT_EQ(SamplesOf(frame), before);
  }
}

// An overflow leaves matrices without an inverse.
TEST(Separation, StartsAfreshWhereItCannotGoOn) {
  Separation separation;
  separation.Steer(90, 0.13f);
  BssSpectrum mic, out;
  for (float level : {1e30f, 1e3f, 1e3f}) {
    std::fill_n(mic.re, kBssBins, level);
    separation.Process(mic, mic, false, &out);
  }
  for (int32_t bin = 1; bin < kBssBins - 1; ++bin) ASSERT_NEAR(out.re[bin], 1e3f, 100) << bin;
}

}  // namespace
}  // namespace OrvanRTC
