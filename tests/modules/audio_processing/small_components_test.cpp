// High-pass filter, level estimator, voice detection and music detection, driven one by one.
#include <gtest/gtest.h>

#include <complex>

#include "frames.h"
#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/component_factories.h"
#include "modules/audio_processing/music_detection.h"

namespace OrvanRTC {
namespace {

// A component that ends as its owner would end it.
template <typename Made>
struct Owned {
  explicit Owned(std::unique_ptr<Made> made) : component(std::move(made)) {}
  ~Owned() { component->Destroy(); }
  Made* operator->() { return component.get(); }
  std::unique_ptr<Made> component;
};

template <typename Made>
AudioFrame Process(Owned<Made>& component, AudioFrame frame, int32_t expected = 0) {
  AudioBuffer buffer(frame.num_channels_, frame.samples_per_channel_);
  buffer.DeinterleaveFrom(&frame);
  EXPECT_EQ(component->ProcessCaptureAudio(&buffer), expected);
  buffer.InterleaveTo(&frame, true);
  return frame;
}

TEST(HighPassFilter, TakesRumbleAndKeepsVoices) {
  const struct {
    double hz;
    double least_db, most_db;
  } cases[] = {{10, -100, -25}, {300, -1, 0.5}, {2000, -0.5, 0.2}};
  for (int32_t rate : {8000, 16000}) {
    for (const auto& [hz, least_db, most_db] : cases) {
      ProcessingContext context;
      context.sample_rate_hz = rate;
      Owned filter(CreateHighPassFilter(&context));
      ASSERT_EQ(filter->Enable(true), 0);
      double power = 0;
      for (int32_t block = 0; block < 200; ++block) {
        const AudioFrame out = Process(filter, ToneFrame(rate, hz, 10000, block));
        if (block >= 100) power += Power(SamplesOf(out)) / 100;
      }
      const double db = 10 * std::log10(power / 5e7 + 1e-12);
      EXPECT_GT(db, least_db) << hz << " Hz at " << rate;
      EXPECT_LT(db, most_db) << hz << " Hz at " << rate;
    }
  }
}

TEST(HighPassFilter, EndsDirectCurrentInEveryChannel) {
  ProcessingContext context;
  context.num_output_channels = 2;
  Owned filter(CreateHighPassFilter(&context));
  ASSERT_EQ(filter->Enable(true), 0);
  AudioFrame out;
  for (int32_t block = 0; block < 100; ++block) out = Process(filter, MakeFrame(16000, 2, 32767));
  EXPECT_LE(std::abs(out.data_[318]), 1);
  EXPECT_LE(std::abs(out.data_[319]), 1);
}

TEST(LevelEstimator, MeasuresOnTheScalesOfHostAndPeers) {
  ProcessingContext context;
  Owned estimator(CreateLevelEstimator(&context));
  EXPECT_EQ(estimator->RMS(), kApmNotEnabledError);
  ASSERT_EQ(estimator->Enable(true), 0);
  EXPECT_EQ(estimator->RMS(), 0);

  const struct {
    int16_t value;
    int32_t rms;
    int32_t block_level;  // 40 log10(sum of squares / 256) - 120
  } cases[] = {{0, 0, 0}, {15, 0, 0}, {100, 77, 31}, {1000, 97, 111}, {32767, 127, 233}};
  for (const auto& [value, rms, block_level] : cases) {
    for (int i = 0; i < 3; ++i) Process(estimator, MakeFrame(16000, 1, value));
    EXPECT_EQ(estimator->block_level(), block_level) << value;
    EXPECT_EQ(estimator->RMS(), rms) << value;
    EXPECT_EQ(estimator->RMS(), 0) << "measures anew";
  }

  AudioFrame muted = MakeFrame(16000, 1, 1000);
  muted.energy_ = 0;
  Process(estimator, muted);
  EXPECT_EQ(estimator->RMS(), 0);
  Process(estimator, muted);
  Process(estimator, MakeFrame(16000, 1, 1000));
  EXPECT_EQ(estimator->RMS(), 94) << "a muted block counts as half the time";
}

TEST(LevelEstimator, BoostsThroughALimiter) {
  const struct {
    int32_t boost;
    int16_t in;
    double out;
  } cases[] = {{0, 12345, 12345}, {1, 12345, 12345},   {2, 100, 188},
               {8, 100, 710},     {8, 32767, 32617.0}, {100, -32768, -32617.0}};
  for (const auto& [boost, in, out] : cases) {
    ProcessingContext context;
    Owned estimator(CreateLevelEstimator(&context));
    ASSERT_EQ(estimator->Enable(true), 0);
    EXPECT_EQ(estimator->set_boost(boost), 0);
    const AudioFrame frame = Process(estimator, MakeFrame(16000, 1, in));
    EXPECT_NEAR(frame.data_[159], out, std::abs(out) * 0.01) << in << " by " << boost;
  }
}

TEST(VoiceDetection, MarksTheFrame) {
  ProcessingContext context;
  context.num_output_channels = 2;
  Owned detection(CreateVoiceDetection(&context));
  ASSERT_EQ(detection->Enable(true), 0);
  EXPECT_EQ(Process(detection, MakeFrame(16000, 2)).vad_activity_, AudioFrame::kVoicePassive);
  EXPECT_FALSE(detection->has_voice());

  // The host's word stands for one block.
  EXPECT_EQ(detection->set_has_voice(true), 0);
  EXPECT_EQ(Process(detection, MakeFrame(16000, 2)).vad_activity_, AudioFrame::kVoiceActive);
  EXPECT_EQ(Process(detection, MakeFrame(16000, 2)).vad_activity_, AudioFrame::kVoicePassive);

  AudioFrame out;
  for (int32_t block = 0; block < 30; ++block) {
    AudioFrame vowel = ToneFrame(16000, 200, 4000, block, 2);
    for (double hz : {400.0, 600.0, 800.0, 1200.0, 2400.0}) {
      vowel += ToneFrame(16000, hz, 3000, block, 2);
    }
    out = Process(detection, vowel);
  }
  EXPECT_EQ(out.vad_activity_, AudioFrame::kVoiceActive);
  EXPECT_TRUE(detection->has_voice());
}

TEST(VoiceDetection, RefusesSettingsItDoesNotKnow) {
  ProcessingContext context;
  Owned detection(CreateVoiceDetection(&context));
  EXPECT_EQ(detection->set_frame_size_ms(20), kApmBadParameterError);
  EXPECT_EQ(detection->set_frame_size_ms(10), 0);
  EXPECT_EQ(detection->frame_size_ms(), 10);
  EXPECT_EQ(detection->set_likelihood(4), kApmBadParameterError);
  EXPECT_EQ(detection->set_likelihood(-1), kApmBadParameterError);
  EXPECT_EQ(detection->likelihood(), 1);
  EXPECT_EQ(detection->set_likelihood(3), 0);
  EXPECT_EQ(detection->likelihood(), 3);
}

TEST(MusicDetection, StartsAtItsRatesOnly) {
  ProcessingContext context;
  Owned detection(CreateMusicDetection(&context));
  context.sample_rate_hz = 8000;
  EXPECT_EQ(detection->Enable(true), -1);
  EXPECT_FALSE(detection->is_enabled());
  context.sample_rate_hz = 32000;
  EXPECT_EQ(detection->Enable(true), 0);
  EXPECT_EQ(detection->music_probability(), 0);
}

// Transforms by the plan: the short transforms from the inside out, on inputs in the plan's order.
std::vector<std::complex<float>> Transform(const MixedRadixPlan& plan,
                                           const std::vector<std::complex<float>>& in) {
  std::vector<std::complex<float>> data(in.size());
  for (size_t i = 0; i < in.size(); ++i) data[plan.order[i]] = in[i];
  for (auto stage = plan.stages.rbegin(); stage != plan.stages.rend(); ++stage) {
    const int32_t radix = stage->radix, part = stage->remaining, length = radix * part;
    const int32_t stride = plan.size / length;
    for (int32_t start = 0; start < plan.size; start += length) {
      std::vector<std::complex<float>> out(length);
      for (int32_t k = 0; k < length; ++k) {
        for (int32_t r = 0; r < radix; ++r) {
          out[k] += data[start + r * part + k % part] * plan.twiddles[r * k % length * stride];
        }
      }
      std::copy(out.begin(), out.end(), data.begin() + start);
    }
  }
  return data;
}

TEST(MixedRadixPlan, TakesTransformsApart) {
  for (int32_t size : {60, 160, 320, 480}) {
    MixedRadixPlan plan;
    ASSERT_TRUE(MakeMixedRadixPlan(size, &plan));
    std::vector<std::complex<float>> tone(size);
    for (int32_t i = 0; i < size; ++i) tone[i] = std::conj(plan.twiddles[i * 7 % size]);
    const auto spectrum = Transform(plan, tone);
    for (int32_t k = 0; k < size; ++k) {
      EXPECT_NEAR(std::abs(spectrum[k]) * plan.scale, k == 7 ? 1 : 0, 1e-4) << size << " " << k;
    }
  }
  MixedRadixPlan plan;
  EXPECT_FALSE(MakeMixedRadixPlan(7 * 16, &plan));
}

}  // namespace
}  // namespace OrvanRTC
