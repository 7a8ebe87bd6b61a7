// How likely captured sound is a voice.
#include "modules/audio_processing/vad/voice_activity_detector.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

// Runs a fresh detector over the sound and strings its answers together, so that index i belongs
// to chunk i. Answers come for three chunks at a time; one or two chunks left at the end get none.
std::vector<double> Probabilities(const std::vector<int16_t>& sound) {
  VoiceActivityDetector detector;
  std::vector<double> all;
  for (size_t i = 0; i + kLength10Ms <= sound.size(); i += kLength10Ms) {
    detector.ProcessChunk(&sound[i], kLength10Ms, kVadRateHz);
    const std::vector<double>& some = detector.chunkwise_voice_probabilities();
    all.insert(all.end(), some.begin(), some.end());
  }
  return all;
}

// The limit itself does not count as above. An empty list gives 0/0, a NaN, which fails both
// EXPECT_GT and EXPECT_LT.
double ShareAbove(const std::vector<double>& values, double limit) {
  const auto above =
      std::count_if(values.begin(), values.end(), [=](double value) { return value > limit; });
  return static_cast<double>(above) / static_cast<double>(values.size());
}

TEST(VoiceActivityDetector, TellsVoicesFromNoise) {
  for (const char* language : {"en", "fr", "it", "ru"}) {
    // The rest are pauses, consonants and closed lips.
    EXPECT_GT(ShareAbove(Probabilities(RecordedSpeech(language, 20)), 0.5), 0.3) << language;
  }
  std::mt19937 random(1);
  std::normal_distribution<double> normal(0, 300);
  for (double keep : {0.0, 0.7, 0.95}) {  // white and darker
    std::vector<int16_t> noise(20 * kVadRateHz);
    double value = 0;
    for (int16_t& sample : noise) {
      // Carrying over part of the last value weakens the high frequencies and raises the level:
      // the deviation of 300 grows to about 420 with 0.7 and 960 with 0.95, still far from the
      // 16-bit limits.
      value = keep * value + normal(random);
      sample = static_cast<int16_t>(value);
    }
    EXPECT_LT(ShareAbove(Probabilities(noise), 0.1), 0.1) << keep;
  }
}

TEST(VoiceActivityDetector, AnswersForThreeChunksAtOnceAtEveryRate) {
  for (int rate : {8000, 16000, 32000}) {
    SCOPED_TRACE(rate);
    VoiceActivityDetector detector;
    // Before the first answer the detector assumes a voice.
    EXPECT_EQ(detector.last_voice_probability(), 1);
    const std::vector<int16_t> tone = [&] {
      std::vector<int16_t> samples(rate / 100 * 6);
      for (size_t i = 0; i < samples.size(); ++i) {
        samples[i] =
            static_cast<int16_t>(1000 * std::sin(6.28 * 500 * static_cast<double>(i) / rate));
      }
      return samples;
    }();
    for (size_t chunk = 0; chunk < 6; ++chunk) {
      detector.ProcessChunk(&tone[chunk * (rate / 100)], rate / 100, rate);
      // Chunks 2 and 5 complete a block and bring three values; after the others both lists must
      // be empty.
      const size_t expected = chunk % 3 == 2 ? 3 : 0;
      EXPECT_EQ(detector.chunkwise_voice_probabilities().size(), expected);
      // Fatal, since the check after the loop reads element 2.
      ASSERT_EQ(detector.chunkwise_rms().size(), expected);
    }
    // A sine of amplitude 1000 has an RMS of 1000 divided by the root of 2, about 707.
    EXPECT_NEAR(detector.chunkwise_rms()[2], 707, 30);
  }
}

TEST(VoiceActivityDetector, OneSilentChunkSilencesItsBlock) {
  std::vector<int16_t> speech = RecordedSpeech("en", 3);
  for (int16_t& sample : speech) sample /= 64;  // so that filters settle soon
  // Must be a multiple of 3 to start a block: 204 = 3 * 68.
  constexpr int kBlock = 204;                   // its first chunk
  // Without this, the low values below could come from the recording rather than from the silence.
  ASSERT_GT(Probabilities(speech)[kBlock], 0.3);
  // Clears chunks 205 and 206. Chunk 204 keeps its speech but shares their block, so it must drop
  // to 0.01 as well.
  std::fill_n(speech.begin() + (kBlock + 1) * kLength10Ms, 2 * kLength10Ms, 0);
  const std::vector<double> probabilities = Probabilities(speech);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(probabilities[kBlock + i], 0.01) << i;
}

VoiceFeatures Features(double log_gain, double peak_hz, double pitch_hz) {
  VoiceFeatures features;
  features.num_frames = 1;
  features.log_pitch_gain[0] = log_gain;
  features.spectral_peak_hz[0] = peak_hz;
  features.pitch_frequency_hz[0] = pitch_hz;
  return features;
}

// The first three cases each break one limit, and the last keeps within them. A new detector per
// case keeps one decision from influencing the next.
TEST(PitchBasedVad, DecidesByItsLimits) {
  const struct {
    const char* what;
    VoiceFeatures features;
    double expected;
  } kCases[] = {
      {"peak too low", Features(-0.8, 150, 120), 0.01},
      {"peak too high", Features(-0.8, 2100, 120), 0.01},
      {"no pitch", Features(-2.1, 500, 120), 0.01},
      {"strong pitch", Features(-0.85, 500, 120), 0.99},
  };
  for (const auto& c : kCases) {
    double probability = 0.5;
    PitchBasedVad().VoicingProbability(c.features, &probability);
    EXPECT_NEAR(probability, c.expected, 1e-9) << c.what;
  }
}

// Far from both models nothing can be told, and nothing must stay behind.
TEST(PitchBasedVad, SurvivesWhatNoModelKnows) {
  PitchBasedVad vad;
  double probability = 0.5;
  vad.VoicingProbability(Features(-1.5, 1000, 1e6), &probability);
  EXPECT_NEAR(probability, 0.3, 1e-9) << "the first prior";
  // The same object goes on with ordinary frames. A NaN or a stuck prior left by the odd pitch
  // would show in the result, as EXPECT_NEAR fails on NaN.
  for (int i = 0; i < 20; ++i) {
    probability = 0.5;
    vad.VoicingProbability(Features(-0.85, 500, 120), &probability);
  }
  EXPECT_NEAR(probability, 0.99, 1e-9);
}

TEST(VadCircularBuffer, ForgetsShortBursts) {
  VadCircularBuffer buffer(20);
  const auto insert = [&](int count, double value) {
    for (int i = 0; i < count; ++i) {
      buffer.Insert(value);
      // Checked after every insertion, because a burst can be recognised only once a low value has
      // followed it.
      buffer.RemoveTransient(7, 0.2);
    }
  };
  EXPECT_EQ(buffer.Mean(), 0);
  insert(3, 0.1);
  insert(7, 0.9);
  // The mean covers just the values present: (3 * 0.1 + 7 * 0.9) / 10 = 0.66.
  EXPECT_GT(buffer.Mean(), 0.5);
  insert(1, 0.1);
  // The small values must be cleared too: four times 0.1 left among 11 values would give 0.036.
  EXPECT_NEAR(buffer.Mean(), 0, 0.02) << "7 values are a burst";
  insert(8, 0.9);
  insert(1, 0.1);
  // The buffer is now full with 3 + 7 + 1 + 8 + 1 = 20 values, hence the division by 20.
  EXPECT_NEAR(buffer.Mean(), 8 * 0.9 / 20, 0.02) << "8 are none";
  insert(20, 0.5);
  EXPECT_NEAR(buffer.Mean(), 0.5, 1e-9) << "the oldest values go";
}

}  // namespace
}  // namespace OrvanRTC
