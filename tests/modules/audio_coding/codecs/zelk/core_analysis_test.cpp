// The integer analysis against the same formulas in floating point, and at other levels.
#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <vector>

#include "modules/audio_coding/codecs/silk/linear_prediction.h"
#include "modules/audio_coding/codecs/silk/ltp_analysis.h"
#include "modules/audio_coding/codecs/zelk/core_analysis.h"
#include "modules/audio_coding/codecs/zelk/core_encoder.h"
#include "modules/audio_coding/codecs/zelk/linear_prediction.h"
#include "modules/audio_coding/codecs/zelk/ltp_analysis.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

constexpr int kFrame = 320;  // 20 ms at 16 kHz
constexpr int kSubframe = kFrame / 4;

// Prediction gain over four stretches of `length` samples. Both sums start at 1, so silence gives
// 0 dB instead of a division by zero.
double GainDb(const int16_t* x, int length, int order, const std::vector<double>& a) {
  double before = 1;
  double after = 1;
  for (int i = 0; i < 4 * length; ++i) {
    // The first `order` samples of a stretch serve only as history, so no prediction reaches
    // across the joint into the stretch before.
    if (i % length < order) continue;
    double error = x[i];
    for (int k = 0; k < order; ++k) error -= a[k] * x[i - 1 - k];
    before += static_cast<double>(x[i]) * x[i];
    after += error * error;
  }
  return 10 * std::log10(before / after);
}

TEST(ZelkCoreAnalysisTest, ShortTermPredictionIsAsGoodAsInFloatingPoint) {
  const std::vector<int16_t> speech = RecordedSpeech("fr", 60);
  for (int order : {8, 10, 16}) {
    for (int divisor : {1, 30}) {
      const int length = kSubframe + order;
      double exact_dB = 0;
      double integer_dB = 0;
      int frames = 0;
      // At order 16 four stretches take 4 * 96 = 384 samples, more than one frame, hence the two
      // frames kept free at the end.
      for (size_t at = kFrame; at + 2 * kFrame < speech.size(); at += kFrame, ++frames) {
        std::vector<int16_t> x(speech.begin() + at, speech.begin() + at + 4 * length);
        // The second level is 30 times lower, which shows whether the integer version still keeps
        // enough bits of a quiet signal.
        for (int16_t& sample : x) sample = static_cast<int16_t>(sample / divisor);
        const std::vector<float> exact(x.begin(), x.end());
        float a[16];
        int32_t a_Q16[16];
        SilkBurg(a, exact.data(), length, 4, 2.5e-5f, order);
        ZelkBurg(a_Q16, x.data(), length, 4, order);
        std::vector<double> integer(a_Q16, a_Q16 + order);
        // From Q16 to plain numbers, so that GainDb judges both sets of coefficients with the same
        // arithmetic.
        for (double& value : integer) value /= 65536;
        exact_dB += GainDb(x.data(), length, order, std::vector<double>(a, a + order));
        integer_dB += GainDb(x.data(), length, order, integer);
      }
      // The reference itself must predict well; otherwise two equally poor results would pass the
      // comparison below.
      EXPECT_GT(exact_dB / frames, 10);
      EXPECT_NEAR(exact_dB / frames, integer_dB / frames, 0.1)
          << "order " << order << ", level 1 / " << divisor;
    }
  }
}

TEST(ZelkCoreAnalysisTest, LongTermPredictionIsAsGoodAsInFloatingPoint) {
  const std::vector<int16_t> speech = RecordedSpeech("fr", 60);
  // Both sets weigh the four subframes alike, though on different scales: 2048 is 0.0625 in Q15,
  // against 1 in floating point.
  const int32_t weights_Q15[4] = {2048, 2048, 2048, 2048};
  const float weights[4] = {1, 1, 1, 1};
  double integer_dB = 0, exact_dB = 0;
  int frames = 0;
  // Starts two frames in, because the lags reach back up to 288 samples and the copy below takes
  // 640 samples before the frame.
  for (size_t at = 2 * kFrame; at + 2 * kFrame < speech.size(); at += kFrame) {
    const int16_t* const x = &speech[at];
    // The lag that repeats the frame best.
    int32_t best = 0;
    double best_match = 0;
    for (int lag = 32; lag <= 288; ++lag) {
      // The energy starts at 1e4, so that a nearly silent past cannot win by a tiny denominator.
      double cross = 0, energy = 1e4;
      for (int i = 0; i < kFrame; ++i) {
        cross += static_cast<double>(x[i]) * x[i - lag];
        energy += static_cast<double>(x[i - lag]) * x[i - lag];
      }
      // cross * cross / energy is the energy that one tap at this lag could remove. A negative
      // cross would ask for a negative tap, so it does not count.
      if (cross > 0 && cross * cross / energy > best_match) {
        best_match = cross * cross / energy;
        best = lag;
      }
    }
    // No lag had a positive match, as in digital silence, so there is nothing to compare.
    if (best == 0) continue;
    const int32_t lags[4] = {best, best, best, best};
    // Begins two frames before x, so exact.data() + 2 * kFrame is the same sample as x and the
    // lags can reach back in both versions.
    const std::vector<float> exact(x - 2 * kFrame, x + kFrame);
    SilkLtpFilters b;
    SilkLtpWeights w;
    ZelkLtpFilters b_Q14;
    ZelkLtpWeights w_Q18;
    float gain_dB = 0;
    SilkEnc_FindLtp(b, w, &gain_dB, exact.data() + 2 * kFrame, lags, weights, kSubframe);
    exact_dB += gain_dB;
    // The integer gain comes back in 1/128 dB.
    integer_dB += ZelkEnc_FindLtp(b_Q14, w_Q18, x, lags, weights_Q15, kSubframe) / 128.0;
    ++frames;
  }
  EXPECT_GT(exact_dB / frames, 5);
  EXPECT_NEAR(exact_dB / frames, integer_dB / frames, 0.1);
}

// Loud sums lose their lowest bits on the way; the results must not show it.
TEST(ZelkCoreAnalysisTest, LoudFramesAreAnalysedLikeQuietOnes) {
  std::vector<int16_t> quiet(3 * kFrame);
  std::vector<int16_t> loud(3 * kFrame);
  uint32_t random = 1;
  for (int i = 0; i < 3 * kFrame; ++i) {
    random = random * 1664525 + 1013904223;
    // A pulse of 40 samples every 100, which is the lag used below. With the noise the highest
    // value is 1200 + 1023 - 512 = 1711, and 16 times that is 27376, still within 16 bits.
    const int pulse = i % 100 < 40 ? 1200 : 100;
    quiet[i] = static_cast<int16_t>(pulse + static_cast<int>(random >> 22) - 512);
    loud[i] = static_cast<int16_t>(16 * quiet[i]);
  }
  const int32_t lags[4] = {100, 100, 100, 100};
  const int32_t weights_Q15[4] = {2048, 2048, 2048, 2048};
  ZelkLtpFilters b[2];
  ZelkLtpWeights w[2];
  ZelkEnc_FindLtp(b[0], w[0], &quiet[2 * kFrame], lags, weights_Q15, kSubframe);
  ZelkEnc_FindLtp(b[1], w[1], &loud[2 * kFrame], lags, weights_Q15, kSubframe);
  for (int k = 0; k < 4; ++k) {
    // The middle one of five taps; 100 in Q14 is about 0.006.
    EXPECT_NEAR(b[0][k][2], b[1][k][2], 100);
    // The loud frame has 256 times the energy, yet its weights must stay within 5 percent, so they
    // have to be scaled by the level of the signal.
    EXPECT_NEAR(w[0][k][2][2], w[1][k][2][2], 0.05 * w[0][k][2][2]);
  }

  auto state = std::make_unique<ZelkCoreEncoderState>();
  ZelkEncoderControl settings;
  ZelkEnc_Init(state.get(), &settings);
  settings = {{16000, 16000, 320, 16000, 0, 2, 0, 0}, 1};
  int32_t bytes = 0;
  int16_t refresh = 0;
  ASSERT_EQ(kSilkEncOk, ZelkEnc_Encode(state.get(), settings, quiet.data(), 0, nullptr, &bytes,
                                       &refresh));  // no samples, but the settings
  int32_t sparseness[2];
  for (int i = 0; i < 2; ++i) {
    ZelkFrameControl control{};
    control.signal_type = kSilkUnvoiced;
    const int16_t* const residual = i == 0 ? quiet.data() : loud.data();
    // Only the residual differs between the two calls. Sparseness describes how energy is spread
    // over the frame, so a residual 16 times as loud must give the same value, to within 2 / 256.
    ZelkEnc_NoiseShapeAnalysis(state.get(), &control, residual, &quiet[kFrame]);
    sparseness[i] = control.sparseness_Q8;
  }
  EXPECT_NEAR(sparseness[0], sparseness[1], 2);
}

}  // namespace
}  // namespace OrvanRTC
