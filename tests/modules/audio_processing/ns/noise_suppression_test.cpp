#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>

#include "../frames.h"
#include "common/numbers.h"
#include "common_audio/signal_processing/signal_processing.h"
#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/component_factories.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kDelay = 96;    // samples of a band at 16 kHz
constexpr int32_t kNoNoise = 39;  // the lowest score

class NoiseSuppressionTest : public testing::Test {
 protected:
  ~NoiseSuppressionTest() override { suppression_->Destroy(); }

  void Start(int32_t rate, int32_t level, int32_t channels = 1) {
    context_.sample_rate_hz = rate;
    context_.split_sample_rate_hz = std::min(rate, 16000);
    context_.num_output_channels = channels;
    buffer_ = std::make_unique<AudioBuffer>(channels, rate / 100);
    ASSERT_EQ(suppression_->set_level(level), 0);
    ASSERT_EQ(suppression_->Enable(true), 0);
    ASSERT_EQ(suppression_->Initialize(), 0);
  }

  std::vector<int16_t> Run(const std::vector<int16_t>& in) {
    std::vector<int16_t> out;
    const size_t block = static_cast<size_t>(context_.sample_rate_hz / 100);
    for (size_t at = 0; at + block <= in.size(); at += block) {
      AudioFrame frame = MakeFrame(context_.sample_rate_hz);
      std::copy_n(&in[at], block, frame.data_);
      buffer_->DeinterleaveFrom(&frame);
      EXPECT_EQ(suppression_->ProcessCaptureAudio(buffer_.get()), 0);
      out.insert(out.end(), frame.data_, frame.data_ + block);
    }
    return out;
  }

  std::vector<float> Noise() {
    int32_t count = 0;
    const float* noise = suppression_->noise_estimate(&count);
    return {noise, noise + count};
  }

  ProcessingContext context_;
  std::unique_ptr<NoiseSuppressionComponent> suppression_ = CreateNoiseSuppression(&context_);
  std::unique_ptr<AudioBuffer> buffer_;
};

std::vector<int16_t> WhiteNoise(double deviation, size_t samples) {
  std::mt19937 random(1);
  std::normal_distribution<double> normal(0, deviation);
  std::vector<int16_t> noise(samples);
  for (int16_t& sample : noise) sample = static_cast<int16_t>(std::lround(normal(random)));
  return noise;
}

std::vector<int16_t> Sum(std::vector<int16_t> a, const std::vector<int16_t>& b) {
  AddInt16Saturated(a.data(), b.data(), static_cast<int>(a.size()));
  return a;
}

double Decibels(double ratio) { return 10 * std::log10(ratio + 1e-12); }

TEST_F(NoiseSuppressionTest, DampsSteadyNoiseAsFarAsItsLevelSays) {
  const struct {
    int32_t rate, level;
    double db;
  } cases[] = {{8000, 0, -6},   {8000, 2, -23},  {16000, 0, -6},
               {16000, 1, -12}, {16000, 2, -23}, {16000, 3, -24.5}};
  for (const auto& [rate, level, db] : cases) {
    Start(rate, level);
    std::vector<int16_t> in = WhiteNoise(30, rate * 4);
    const std::vector<int16_t> louder = WhiteNoise(300, rate * 5);  // someone opens the window
    in.insert(in.end(), louder.begin(), louder.end());
    const std::vector<int16_t> out = Run(in);
    for (int second : {1, 3, 8}) {
      const auto part = [&](const std::vector<int16_t>& all) {
        return Power({all.begin() + second * rate, all.begin() + (second + 1) * rate});
      };
      EXPECT_NEAR(Decibels(part(out) / part(in)), db, 1.5)
          << rate << " Hz, level " << level << ", second " << second;
    }
  }
}

TEST_F(NoiseSuppressionTest, LeavesSpeechAndCleansItsPauses) {
  const std::vector<int16_t> speech = RecordedSpeech("en", 20);
  const std::vector<int16_t> in = Sum(speech, WhiteNoise(100, speech.size()));
  Start(16000, 1);
  const std::vector<int16_t> out = Run(in);
  double spoken = 0, heard = 0, error = 0, noise_in = 0, noise_out = 0;
  for (size_t at = 16000; at + 160 + kDelay <= speech.size(); at += 160) {
    const double power = Power({speech.begin() + at, speech.begin() + at + 160});
    for (size_t i = at; i < at + 160; ++i) {
      const double clean = speech[i], cleaned = out[i + kDelay];
      if (power > 500 * 500) {
        spoken += clean * clean;
        heard += cleaned * cleaned;
        error += (cleaned - clean) * (cleaned - clean);
      } else if (power < 20 * 20) {
        noise_in += static_cast<double>(in[i]) * in[i];
        noise_out += cleaned * cleaned;
      }
    }
  }
  EXPECT_NEAR(Decibels(heard / spoken), 0, 0.7);
  EXPECT_LT(Decibels(error / spoken), -15);
  EXPECT_LT(Decibels(noise_out / noise_in), -9);
}

TEST_F(NoiseSuppressionTest, LeavesFaintSoundsOfWhoNeverPauses) {
  for (const char* language : {"en", "it"}) {
    std::vector<int16_t> speech;
    const std::vector<int16_t> all = RecordedSpeech(language, 30);
    for (auto at = all.begin(); at + 160 <= all.end() && speech.size() < 160000; at += 160) {
      if (Power({at, at + 160}) > 200 * 200) speech.insert(speech.end(), at, at + 160);
    }
    const double mean = Power(speech);
    Start(16000, 2);
    const std::vector<int16_t> out =
        Run(Sum(speech, WhiteNoise(std::sqrt(mean / 100), speech.size())));
    double said = 0, heard = 0;
    for (size_t at = 48000; at + 160 + kDelay <= speech.size(); at += 160) {
      const double power = Power({speech.begin() + at, speech.begin() + at + 160});
      if (power > mean / 10 || power < mean / 32) continue;
      said += power;
      heard += Power({out.begin() + at + kDelay, out.begin() + at + kDelay + 160});
    }
    EXPECT_LT(Decibels(said / heard), 4) << language;
  }
}

// Others in the room.
std::vector<int16_t> Babble(double deviation, size_t samples) {
  std::vector<double> sum(samples);
  for (const char* language : {"es", "fr", "ru"}) {
    const std::vector<int16_t> voice = RecordedSpeech(language, 60);
    for (size_t i = 0; i < samples; ++i) sum[i] += voice[i] + voice[voice.size() - 1 - i];
  }
  double energy = 0;
  for (double value : sum) energy += value * value;
  const double scale = deviation / std::sqrt(energy / static_cast<double>(samples));
  std::vector<int16_t> babble(samples);
  for (size_t i = 0; i < samples; ++i) babble[i] = static_cast<int16_t>(sum[i] * scale);
  return babble;
}

// Traffic, 12 dB louder every four seconds.
std::vector<int16_t> Swelling(double deviation, size_t samples) {
  std::vector<int16_t> noise = WhiteNoise(deviation, samples);
  for (size_t i = 0; i < samples; ++i) {
    const double phase = static_cast<double>(i) / 64000 * 2 * std::numbers::pi;
    noise[i] = static_cast<int16_t>(noise[i] * std::pow(2, std::sin(phase)) / 1.5);
  }
  return noise;
}

TEST_F(NoiseSuppressionTest, KeepsTheVoiceAndQuietensWhateverIsHeardInPauses) {
  using Noises = std::vector<int16_t> (*)(double deviation, size_t samples);
  const struct {
    const char* name;
    Noises noises;
    double most_in_pauses_db;
  } cases[] = {{"steady", WhiteNoise, -20}, {"babble", Babble, -11}, {"swelling", Swelling, -20}};
  for (const auto& [name, noises, most_in_pauses_db] : cases) {
    for (const char* language : {"en", "it"}) {
      std::vector<int16_t> speech;  // two seconds of it, then a pause of two
      for (const int16_t sample : RecordedSpeech(language, 12)) {
        speech.push_back(sample);
        if (speech.size() % 64000 == 32000) speech.resize(speech.size() + 32000);
      }
      const double loudness = std::sqrt(2 * Power(speech));
      const std::vector<int16_t> in = Sum(speech, noises(loudness / 6, speech.size()));
      Start(16000, 2);
      const std::vector<int16_t> out = Run(in);
      double said = 0, heard = 0, noise_in = 0, noise_out = 0;
      for (size_t at = 64000; at + 160 + kDelay <= speech.size(); at += 160) {
        const double power = Power({speech.begin() + at, speech.begin() + at + 160});
        const bool is_faint = power < loudness * loudness / 10 && power > loudness * loudness / 32;
        for (size_t i = at; i < at + 160; ++i) {
          if (is_faint) {
            said += static_cast<double>(speech[i]) * speech[i];
            heard += static_cast<double>(speech[i]) * out[i + kDelay];
          } else if (at % 64000 >= 32000 + 8000) {
            noise_in += static_cast<double>(in[i]) * in[i];
            noise_out += static_cast<double>(out[i + kDelay]) * out[i + kDelay];
          }
        }
      }
      EXPECT_GT(2 * Decibels(heard / said), -1.5) << name << ", " << language;
      EXPECT_LT(Decibels(noise_out / noise_in), most_in_pauses_db) << name << ", " << language;
    }
  }
}

TEST_F(NoiseSuppressionTest, QuietensOthersBeforeAnybodyHasSpoken) {
  const std::vector<int16_t> babble = Babble(300, 20 * 16000);
  Start(16000, 2);
  EXPECT_LT(Decibels(Power(Run(babble)) / Power(babble)), -3);
}

TEST_F(NoiseSuppressionTest, ScoresWhatItHears) {
  const std::vector<int16_t> speech = RecordedSpeech("en", 15);
  const std::vector<int16_t> noise = WhiteNoise(300, speech.size());
  int32_t last = 276;
  for (const std::vector<int16_t>& in : {speech, Sum(speech, noise), noise}) {
    Start(16000, 1);
    EXPECT_EQ(suppression_->noise_score(), kNoNoise) << "nothing heard yet";
    Run(in);
    EXPECT_LT(suppression_->snr_score(), last - 20);
    last = suppression_->snr_score();
  }
  EXPECT_GT(suppression_->noise_score(), 60);
  EXPECT_EQ(suppression_->speech_probability(), -4);
}

// Otherwise a group would hear him too quiet from then on.
TEST_F(NoiseSuppressionTest, TakesNoWordForNoiseInWhichSomebodyComes) {
  for (const char* language : {"en", "fr", "it"}) {
    const std::vector<int16_t> speech = RecordedSpeech(language, 60);
    for (const bool has_exact_pauses : {false, true}) {
      for (int second = 0; second < 45; second += 5) {
        auto word = speech.begin() + second * 16000;
        while (Power({word, word + 800}) < 1000 * 1000) word += 160;
        Start(16000, 2);
        int32_t most = 0;
        for (int i = 0; i < 1000; ++i, word += 160) {
          std::vector<int16_t> said(word, word + 160);
          if (has_exact_pauses && Power(said) < 100 * 100) said.assign(160, 0);
          Run(said);
          most = std::max(most, suppression_->noise_score());
        }
        EXPECT_EQ(most, kNoNoise) << language << ", " << has_exact_pauses << ", " << second;
      }
    }
  }
}

TEST_F(NoiseSuppressionTest, ScoresNoiseUntilItEnds) {
  const std::vector<int16_t> speech = RecordedSpeech("en", 10);
  const std::vector<int16_t> fan = WhiteNoise(1800, 64000);
  Start(16000, 2);
  Run(fan);
  const int32_t score = suppression_->noise_score();
  EXPECT_GT(score, 100);
  Run(std::vector<int16_t>(160000));  // a muted microphone
  EXPECT_EQ(suppression_->noise_score(), score);
  Run(Sum({speech.begin(), speech.begin() + 64000}, fan));
  EXPECT_GE(suppression_->noise_score(), score);
  Run({speech.begin() + 64000, speech.end()});  // he speaks on
  EXPECT_EQ(suppression_->noise_score(), kNoNoise);
}

TEST_F(NoiseSuppressionTest, DigitalSilenceTeachesNothing) {
  Start(16000, 2);
  Run(WhiteNoise(100, 32000));
  std::vector<int16_t> out = Run(std::vector<int16_t>(320));  // the rest of the noise
  const std::vector<float> noise = Noise();
  EXPECT_NEAR(noise[40], 100 * std::sqrt(160) * 0.886, 400);  // the mean magnitude of its bins
  EXPECT_NE(out[kDelay - 1], 0);
  out = Run(std::vector<int16_t>(32000));
  EXPECT_EQ(out, std::vector<int16_t>(32000));
  EXPECT_EQ(Noise(), noise);
}

TEST_F(NoiseSuppressionTest, EstimatesTheMeanOfItsChannels) {
  EXPECT_EQ(Noise(), std::vector<float>(129));
  Start(16000, 1, 2);
  const std::vector<int16_t> noise = WhiteNoise(200, 160 * 300);
  for (size_t at = 0; at < noise.size(); at += 160) {
    AudioFrame frame = MakeFrame(16000, 2);
    for (int32_t i = 0; i < 160; ++i) frame.data_[2 * i] = noise[at + i];  // right is silent
    buffer_->DeinterleaveFrom(&frame);
    ASSERT_EQ(suppression_->ProcessCaptureAudio(buffer_.get()), 0);
  }
  const std::vector<float> both = Noise();
  Start(16000, 1);
  Run(noise);
  const std::vector<float> left = Noise();
  for (size_t i = 0; i < left.size(); ++i) EXPECT_FLOAT_EQ(both[i], left[i] / 2);
}

TEST_F(NoiseSuppressionTest, TheUpperBandFollowsOrIsCleanedByItself) {
  for (bool by_itself : {false, true}) {
    Start(32000, 1);
    const std::vector<int16_t> noise = WhiteNoise(300, 160 * 300);
    std::vector<int16_t> upper;
    for (size_t at = 0; at < noise.size(); at += 160) {
      AudioFrame frame = MakeFrame(32000);
      buffer_->DeinterleaveFrom(&frame);
      std::copy_n(&noise[at], 160, buffer_->low_band(0));
      std::copy_n(&noise[at], 160, buffer_->high_band(0));
      ASSERT_EQ(by_itself ? suppression_->ProcessUpperBand(buffer_.get())
                          : suppression_->ProcessCaptureAudio(buffer_.get()),
                0);
      const bool low_changed = !std::equal(&noise[at], &noise[at] + 160, buffer_->low_band(0));
      ASSERT_NE(low_changed, by_itself);
      upper.insert(upper.end(), buffer_->high_band(0), buffer_->high_band(0) + 160);
    }
    const double db = Decibels(Power({upper.end() - 16000, upper.end()}) /
                               Power({noise.end() - 16000, noise.end()}));
    // By itself it is cleaned like a lower band and then follows that.
    EXPECT_NEAR(db, by_itself ? -24 : -12, 2);
  }
}

TEST_F(NoiseSuppressionTest, StandsTheLoudestAndTheFaintestSound) {
  Start(16000, 2);
  std::vector<int16_t> shout = RecordedSpeech("en", 10);
  for (int16_t& sample : shout) sample = SaturateToInt16(sample * 50);
  const std::vector<int16_t> out = Run(shout);
  double product = 0, energy = 0, out_energy = 0;  // a sample that wrapped has the other sign
  for (size_t i = 0; i + kDelay < out.size(); ++i) {
    const double in = shout[i], heard = out[i + kDelay];
    product += in * heard;
    energy += in * in;
    out_energy += heard * heard;
  }
  EXPECT_GT(product / std::sqrt(energy * out_energy), 0.95);

  std::vector<int16_t> faint(32000);
  for (size_t i = 0; i < faint.size(); i += 37) faint[i] = 1;
  Run(faint);
  const std::vector<int16_t> end = Run(faint);
  EXPECT_LE(*std::max_element(end.begin(), end.end()), 1);
}

TEST_F(NoiseSuppressionTest, KnowsFourLevels) {
  EXPECT_EQ(suppression_->level(), 1);
  EXPECT_EQ(suppression_->set_level(3), 0);
  for (int32_t level : {-1, 4}) {
    EXPECT_EQ(suppression_->set_level(level), kApmBadParameterError);
    EXPECT_EQ(suppression_->level(), 3);
  }
}

}  // namespace
}  // namespace OrvanRTC
