/*
 * Checks the fixed-point transform against known coefficients, and then by running signals through
 * analysis and synthesis. Analysis takes a new frame with the one before it and returns a shift,
 * the scale of its coefficients, which synthesis needs to undo it. Both keep state between calls,
 * the history and half a frame of overlap, so frames must go through in order. The result comes
 * one frame late.
 */
#include "g7221c/transform.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>
#include <vector>

namespace OrvanRTC {
namespace {

TEST(G7221CTransform, MatchesTheExample) {
  // The lowest coefficients for the samples below, orthonormal; the codec's are 32 times smaller.
  const int expected[20] = {-237, -737, 1190,  103,  -1009, -1988, 4334,  -2324, 803,   -690,
                            4207, 1813, -2038, -870, -576,  -506,  -1527, 3119,  -2801, 155};
  int16_t samples[2 * kFrameSize];
  // A sweep that wraps within -8192 to 8191: n = 100 gives 30000 % 16384 - 8192 = 5424.
  for (int n = 0; n < 2 * kFrameSize; ++n) samples[n] = 3 * n * n % 16384 - 8192;
  int16_t coefficients[kFrameSize];
  // The first half of the samples stands in as history, the second as the new frame.
  const int shift = G7221CMltAnalysis(samples + kFrameSize, samples, coefficients);
  for (int m = 0; m < 20; ++m) {
    // The shift is taken out before comparing. A tolerance of 60 is just under two steps of an
    // unshifted codec coefficient.
    EXPECT_NEAR(expected[m], 32 * std::ldexp(coefficients[m], -shift), 60) << m;
  }
}

struct Comparison {
  double gain;
  double error_db;  // below the signal
};

Comparison ThereAndBack(const std::function<double(int)>& signal) {
  constexpr int kFrames = 30;
  int16_t history[kFrameSize] = {};
  int16_t overlap[kFrameSize / 2] = {};
  std::vector<double> in, out;
  for (int f = 0; f < kFrames; ++f) {
    int16_t samples[kFrameSize], coefficients[kFrameSize], result[kFrameSize];
    for (int i = 0; i < kFrameSize; ++i) {
      samples[i] = static_cast<int16_t>(std::lround(signal(f * kFrameSize + i)));
    }
    const int shift = G7221CMltAnalysis(samples, history, coefficients);
    G7221CMltSynthesis(coefficients, shift, overlap, result);
    // The samples are kept as they were drawn, because asking a noise signal for them again would
    // give others.
    in.insert(in.end(), samples, samples + kFrameSize);
    out.insert(out.end(), result, result + kFrameSize);
  }
  double product = 0, energy = 0, error = 0;
  // The first frame is left out along with the last, which has no output yet.
  for (size_t i = kFrameSize; i + kFrameSize < in.size(); ++i) {
    product += in[i] * out[i + kFrameSize];
    energy += in[i] * in[i];
    error += std::pow(in[i] - out[i + kFrameSize], 2);
  }
  // The gain is the projection of the output on the input, so it shows a wrong scale even where
  // the error is small.
  return {product / energy, 10 * std::log10(energy / error)};
}

TEST(G7221CTransform, ReturnsTheSignalOneFrameLater) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> noise(-1, 1);
  const struct {
    const char* name;
    std::function<double(int)> signal;
  } cases[] = {
      {"sine", [](int n) { return std::sin(n * 0.0876); }},
      {"high sine", [](int n) { return std::sin(n * 2.5); }},
      {"noise", [&](int) { return noise(random); }},
      {"square wave", [](int n) { return n / 37 % 2 == 0 ? 1 : -1; }},
      {"clicks", [](int n) { return n % 400 < 20 ? 1 : 0; }},
      {"constant", [](int) { return 1; }},
  };
  for (const auto& c : cases) {
    // Quiet and loud peaks ask for different shifts, and the same precision is expected of them.
    for (double peak : {1000, 5000, 14000, 24000}) {
      SCOPED_TRACE(testing::Message() << c.name << " " << peak);
      const Comparison result = ThereAndBack([&](int n) { return peak * c.signal(n); });
      EXPECT_NEAR(1, result.gain, 0.002);
      EXPECT_GE(result.error_db, 39);
    }
  }
}

}  // namespace
}  // namespace OrvanRTC
