/*
 * Feeds a recording and a delayed, quieter, noisy copy of it through the delay estimator and
 * checks that the delay comes back, counted in blocks. Sound builds the two signals, Magnitudes
 * turns them into spectra of overlapping blocks, and Pair owns a far end and the estimator made
 * from it. One pair runs on floats and a second one on 16-bit integers. For a given block the far
 * spectrum goes in before the near one is processed. A second test passes unusable arguments and
 * expects null or -1.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <random>
#include <vector>

#include "modules/audio_processing/utility/delay_estimator_wrapper.h"
#include "modules/audio_processing/utility/real_fft128.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

// Half the 128-sample transform plus one: bins 0 to 64.
constexpr int kBins = 65;
constexpr int kHistory = 140;

struct Delete {
  void operator()(DelayEstimatorFarend* farend) const { Rtc_FreeDelayEstimatorFarend(farend); }
  void operator()(DelayEstimator* estimator) const { Rtc_FreeDelayEstimator(estimator); }
};

// The estimator is created from the far end's pointer, so farend must stay declared first: members
// are initialised in that order and destroyed in reverse, which frees the estimator while its far
// end still exists.
struct Pair {
  std::unique_ptr<DelayEstimatorFarend, Delete> farend;
  std::unique_ptr<DelayEstimator, Delete> estimator;

  explicit Pair(int lookahead)
      : farend(Rtc_CreateDelayEstimatorFarend(kBins, kHistory)),
        estimator(Rtc_CreateDelayEstimator(farend.get(), lookahead)) {
    EXPECT_EQ(Rtc_InitDelayEstimatorFarend(farend.get()), 0);
    EXPECT_EQ(Rtc_InitDelayEstimator(estimator.get()), 0);
  }
};

using Spectrum = std::array<float, kBins>;

std::vector<Spectrum> Magnitudes(const std::vector<float>& samples) {
  std::vector<Spectrum> spectra;
  // Blocks of 128 samples start 64 apart, so one block of delay means 64 samples. Adding to start,
  // rather than subtracting from the unsigned size, yields no blocks for fewer than 128 samples.
  for (size_t start = 0; start + 128 <= samples.size(); start += 64) {
    float block[128];
    std::copy_n(&samples[start], 128, block);
    RealFft128Forward(block);
    // The new element starts as zeros, and bins 0 and 64 stay so: the transform packs these two
    // real values into block[0] and block[1], which the loop leaves out.
    Spectrum& spectrum = spectra.emplace_back();
    for (int i = 1; i < 64; ++i) spectrum[i] = std::hypot(block[2 * i], block[2 * i + 1]);
  }
  return spectra;
}

// Speech as it is played, and its echo under noise of a tenth of its amplitude.
struct Sound {
  std::vector<float> far, near;

  explicit Sound(int delay_samples) {
    const std::vector<int16_t> speech = RecordedSpeech("en", 12);
    std::mt19937 random(2);
    std::normal_distribution<float> noise(0, 100);
    far.assign(speech.begin(), speech.end());
    for (int i = 0; i < static_cast<int>(far.size()); ++i) {
      // A negative delay makes the near end run ahead: with -640, near[0] takes far[640], and the
      // last 640 samples hold nothing but noise.
      const int from = i - delay_samples;
      const bool inside = from >= 0 && from < static_cast<int>(far.size());
      near.push_back((inside ? 0.3f * far[from] : 0) + noise(random));
    }
  }
};

TEST(DelayEstimatorTest, FindsTheEchoOfSpeechUnderNoise) {
  const struct {
    int far_leads_by, lookahead;
  } kCases[] = {{0, 0}, {3, 0}, {90, 0}, {40, 15}, {-10, 15}};
  for (const auto& [far_leads_by, lookahead] : kCases) {
    SCOPED_TRACE(testing::Message() << far_leads_by << " blocks, lookahead " << lookahead);
    const Sound sound(far_leads_by * 64);
    const std::vector<Spectrum> far = Magnitudes(sound.far), near = Magnitudes(sound.near);
    Pair real(lookahead), fixed(lookahead);
    EXPECT_EQ(Rtc_LastDelay(real.estimator.get()), -2);
    EXPECT_EQ(Rtc_LastDelayQuality(real.estimator.get()), 0);
    for (size_t block = 0; block < far.size(); ++block) {
      Rtc_AddFarSpectrumFloat(real.farend.get(), far[block].data(), kBins);
      Rtc_DelayEstimatorProcessFloat(real.estimator.get(), near[block].data(), kBins);
      // As a fixed-point transform delivers them: one exponent for all bins of a block.
      uint16_t far_bins[kBins], near_bins[kBins];
      for (int i = 0; i < kBins; ++i) {
        // The 4 here is 2 to the power of the exponent 2 passed below, and the 8 for the near end
        // belongs to exponent 3. A magnitude of 6400 becomes 200 in the far spectrum and 400 in
        // the near one. The limit comes before the cast because a float beyond the range of
        // uint16_t has no defined conversion.
        far_bins[i] = static_cast<uint16_t>(std::min(far[block][i] / 128 * 4, 65535.f));
        near_bins[i] = static_cast<uint16_t>(std::min(near[block][i] / 128 * 8, 65535.f));
      }
      Rtc_AddFarSpectrumFix(fixed.farend.get(), far_bins, kBins, 2);
      Rtc_DelayEstimatorProcessFix(fixed.estimator.get(), near_bins, kBins, 3);
    }
    // The lookahead shifts the result, so an echo 10 blocks early is reported as -10 + 15 = 5.
    EXPECT_EQ(Rtc_LastDelay(real.estimator.get()), far_leads_by + lookahead);
    EXPECT_EQ(Rtc_LastDelay(fixed.estimator.get()), far_leads_by + lookahead);
    EXPECT_GT(Rtc_LastDelayQuality(real.estimator.get()), 8000);

    // A silent far end tells nothing, so the estimate stays; its quality wears off.
    const int quality = Rtc_LastDelayQuality(real.estimator.get());
    const Spectrum silence{};
    for (int block = 0; block < 1000; ++block) {
      Rtc_AddFarSpectrumFloat(real.farend.get(), silence.data(), kBins);
      // The near end replays its first 1000 blocks, so the recording must have at least 64064
      // samples.
      Rtc_DelayEstimatorProcessFloat(real.estimator.get(), near[block].data(), kBins);
    }
    EXPECT_EQ(Rtc_LastDelay(real.estimator.get()), far_leads_by + lookahead);
    EXPECT_LT(Rtc_LastDelayQuality(real.estimator.get()), quality);
  }
}

TEST(DelayEstimatorTest, RefusesWhatItCannotRead) {
  EXPECT_EQ(Rtc_CreateDelayEstimatorFarend(43, kHistory), nullptr);
  EXPECT_EQ(Rtc_CreateDelayEstimatorFarend(kBins, 1), nullptr);
  EXPECT_EQ(Rtc_CreateDelayEstimator(nullptr, 0), nullptr);
  Pair pair(0);
  EXPECT_EQ(Rtc_CreateDelayEstimator(pair.farend.get(), -1), nullptr);

  const uint16_t fixed[kBins] = {};
  const float real[kBins] = {};
  EXPECT_EQ(Rtc_AddFarSpectrumFix(pair.farend.get(), fixed, kBins, 16), -1);
  EXPECT_EQ(Rtc_AddFarSpectrumFloat(pair.farend.get(), real, kBins - 1), -1);
  EXPECT_EQ(Rtc_AddFarSpectrumFloat(pair.farend.get(), nullptr, kBins), -1);
  EXPECT_EQ(Rtc_DelayEstimatorProcessFix(pair.estimator.get(), fixed, kBins, 16), -1);
  // The array has 65 values, so a count of 66 must be refused before the data is read.
  EXPECT_EQ(Rtc_DelayEstimatorProcessFloat(pair.estimator.get(), real, kBins + 1), -1);
  EXPECT_EQ(Rtc_DelayEstimatorProcessFloat(nullptr, real, kBins), -1);
}

}  // namespace
}  // namespace OrvanRTC
