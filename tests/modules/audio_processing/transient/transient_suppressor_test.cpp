#include "modules/audio_processing/transient/transient_suppressor.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "../frames.h"
#include "modules/audio_processing/audio_buffer.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

// A quiet room in which a key is struck every `interval` samples, each click 4 ms long.
std::vector<float> Typing(size_t samples, size_t interval) {
  std::mt19937 random(1);
  std::normal_distribution<float> normal(0, 1);
  std::vector<float> sound(samples);
  for (size_t i = 0; i < samples; ++i) {
    const auto since = static_cast<float>(i % interval);
    sound[i] = normal(random) * (0.002f + (i >= interval ? 0.2f * std::exp(-since / 16) : 0));
  }
  return sound;
}

double Energy(const std::vector<float>& sound) {
  double sum = 0;
  for (float value : sound) sum += static_cast<double>(value) * value;
  return sum;
}

// Blocks taken for a click.
int CountClicks(TransientDetector* detector, const std::vector<float>& sound) {
  int clicks = 0;
  for (size_t at = 0; at + 160 <= sound.size(); at += 160) {
    const float value = detector->Detect(&sound[at], 160, nullptr, 0);
    EXPECT_TRUE(value >= 0 && value <= 1);
    if (value > 0.9f) ++clicks;
  }
  return clicks;
}

TEST(TransientDetector, TellsClicksFromNoiseVoicesAndSilence) {
  TransientDetector detector(16000);
  const float click[160] = {1};
  for (int i = 0; i < 3; ++i) EXPECT_EQ(detector.Detect(click, 160, nullptr, 0), 0) << "start";
  EXPECT_EQ(detector.Detect(click, 80, nullptr, 0), -1);

  const std::vector<float> room = Typing(16000, 16000);
  CountClicks(&detector, room);
  EXPECT_EQ(CountClicks(&detector, room), 0);
  EXPECT_GE(CountClicks(&detector, Typing(16000, 1600)), 9 * 3) << "the largest of three blocks";

  std::vector<float> voice;
  for (int16_t sample : RecordedSpeech("en", 10)) {
    voice.push_back(static_cast<float>(sample) / 32768 + room[voice.size() % room.size()]);
  }
  EXPECT_LT(CountClicks(&detector, voice), 250) << "of 1000: the starts of words";

  // Silence after any sound is not a click, however long the call.
  CountClicks(&detector, Typing(16000 * 60, 1601));
  CountClicks(&detector, std::vector<float>(160 * 5));
  EXPECT_EQ(CountClicks(&detector, std::vector<float>(16000)), 0);
}

TEST(TransientSuppressor, IsADelayUntilKeysAreStruckTogether) {
  const struct {
    int32_t rate;
    size_t delay;
  } cases[] = {{8000, 48}, {16000, 96}, {32000, 192}};
  for (const auto& [rate, delay] : cases) {
    TransientSuppressor suppressor(nullptr);
    ASSERT_EQ(suppressor.Initialize(rate, rate, 1), 0);
    const size_t block = rate / 100;
    const std::vector<float> in = Typing(block * 100, block * 10);
    std::vector<float> out = in;
    for (size_t at = 0; at < in.size(); at += block) {
      const bool key = at / block % 10 == 0;  // too rare for typing, but clicks are looked for
      ASSERT_EQ(suppressor.Suppress(&out[at], block, 1, nullptr, block, nullptr, 0, 0.1f, key), 0);
    }
    EXPECT_TRUE(std::equal(out.begin() + delay, out.end(), in.begin())) << rate;
  }
}

TEST(TransientSuppressor, TakesClicksOutWhileSomebodyTypes) {
  const std::vector<float> clicks = Typing(16000 * 8, 1600);
  const struct {
    float voice_probability;
    double most_db;
  } cases[] = {{0.3f, -4}, {0, -8}};  // more may go where nobody speaks
  for (const auto& [voice_probability, most_db] : cases) {
    TransientSuppressor suppressor(nullptr);
    ASSERT_EQ(suppressor.Initialize(16000, 16000, 1), 0);
    std::vector<float> out = clicks;
    for (size_t at = 0; at < out.size(); at += 160) {
      ASSERT_EQ(suppressor.Suppress(&out[at], 160, 1, &clicks[at], 160, nullptr, 0,
                                    voice_probability, true),
                0);
    }
    const size_t start = 16000 * 2;
    const double db = 10 * std::log10(Energy({out.begin() + start, out.end()}) /
                                      Energy({clicks.begin() + start, clicks.end()}));
    EXPECT_LT(db, most_db) << voice_probability;
  }
}

TEST(TransientSuppressor, RefusesWhatItIsNotMadeFor) {
  TransientSuppressor suppressor(nullptr);
  EXPECT_EQ(suppressor.Initialize(44100, 16000, 1), -1);
  EXPECT_EQ(suppressor.Initialize(16000, 11025, 1), -1);
  EXPECT_EQ(suppressor.Initialize(16000, 16000, 0), -1);
  float data[320] = {0.5f};
  const auto suppress = [&](size_t length, int32_t channels, size_t detection, float voice) {
    return suppressor.Suppress(data, length, channels, data, detection, nullptr, 0, voice, true);
  };
  EXPECT_EQ(suppress(160, 1, 160, 0), -1) << "before the start";
  ASSERT_EQ(suppressor.Initialize(16000, 16000, 1), 0);
  EXPECT_EQ(suppress(320, 1, 160, 0), -1);
  EXPECT_EQ(suppress(160, 2, 160, 0), -1);
  EXPECT_EQ(suppress(160, 1, 80, 0), -1);
  EXPECT_EQ(suppress(160, 1, 160, 1.1f), -1);
  EXPECT_EQ(suppress(160, 1, 160, std::nanf("")), -1);
  EXPECT_EQ(data[0], 0.5f);
  EXPECT_EQ(suppress(160, 1, 160, 1), 0);
}

TEST(TransientSuppressor, WorksOnTheSpeakerPhoneOnly) {
  const struct {
    int32_t routing;
    bool cancels_echo, enabled, works;
  } cases[] = {{3, true, true, true},
               {1, true, true, false},
               {3, false, true, false},
               {3, true, false, false}};
  for (const auto& [routing, cancels_echo, enabled, works] : cases) {
    ProcessingContext context;
    context.routing = routing;
    const auto suppressor = CreateTransientSuppressor(&context);
    ASSERT_EQ(suppressor->Initialize(32000, 16000, 1), 0);
    suppressor->set_enabled(enabled);
    AudioBuffer audio(1, 320);
    for (int32_t block = 0; block < 3; ++block) {
      AudioFrame frame = ToneFrame(32000, 100, 32767, block);
      const std::vector<int16_t> before = SamplesOf(frame);
      audio.DeinterleaveFrom(&frame);
      audio.SplitIntoBands();
      EXPECT_EQ(suppressor->Process(&audio, 0, cancels_echo, true), 0);
      EXPECT_EQ(SamplesOf(frame) != before, works);
    }
  }
}

}  // namespace
}  // namespace OrvanRTC
