// Transforms, line spectral pairs and the conversion between envelope grids.
#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <numbers>
#include <random>
#include <vector>

#include "modules/audio_coding/codecs/hvxc/dsp_kernels.h"
#include "modules/audio_coding/codecs/hvxc/lsp.h"

namespace OrvanRTC {
namespace {

using Complex = std::complex<double>;
constexpr double kTwoPi = 2 * std::numbers::pi;

TEST(HvxcTransformTest, MatchesTheDefinitionAndReturns) {
  std::mt19937 random(1);
  std::normal_distribution<float> noise;
  for (int log2_size : {1, 7, 8, 11}) {
    const int size = 1 << log2_size;
    std::vector<float> real(size), imaginary(size);
    for (int i = 0; i < size; ++i) real[i] = noise(random), imaginary[i] = noise(random);
    // The transforms work in place, so the input is kept for both comparisons.
    const std::vector<float> first_real = real, first_imaginary = imaginary;
    hvxc_fft(real.data(), imaginary.data(), log2_size);
    // The definition takes size steps for each bin, so large transforms are only sampled: 2048
    // goes in steps of 56, which makes 37 bins, while size 2 has both checked.
    for (int k = 0; k < size; k += 1 + size / 37) {
      Complex sum = 0;
      for (int n = 0; n < size; ++n) {
        sum += Complex(first_real[n], first_imaginary[n]) * std::polar(1.0, -kTwoPi * k * n / size);
      }
      // A sum of noise grows with the square root of its length, and the limit with it: 2048
      // values allow 0.009.
      ASSERT_LT(std::abs(sum - Complex(real[k], imaginary[k])), 2e-4 * std::sqrt(size)) << size;
    }
    // The forward transform matches the unscaled definition, so the division by size has to happen
    // in the inverse.
    hvxc_ifft(real.data(), imaginary.data(), log2_size);
    for (int i = 0; i < size; ++i) {
      ASSERT_NEAR(first_real[i], real[i], 1e-4);
      ASSERT_NEAR(first_imaginary[i], imaginary[i], 1e-4);
    }
  }
}

// The sum and the difference of A(z) and its mirror image vanish at the pairs in turn.
TEST(HvxcLspTest, PairsAreTheRootsOfTheirFilter) {
  std::mt19937 random(2);
  std::uniform_real_distribution<float> shift(-0.02f, 0.02f);
  for (int round = 0; round < 100; ++round) {
    float lsp[11], alpha[11];
    // Neighbours are 1 / 22 = 0.045 apart and can approach by 0.04 at most, so the pairs stay in
    // order and between 0 and 0.5.
    for (int i = 1; i <= 10; ++i) lsp[i] = static_cast<float>(i) / 22 + shift(random);
    hvxc_lsp_to_lpc(lsp, alpha);
    for (int i = 1; i <= 10; ++i) {
      const double angle = kTwoPi * lsp[i];
      Complex a = 1;
      for (int k = 1; k <= 10; ++k)
        a -= static_cast<double>(alpha[k]) * std::polar(1.0, -angle * k);
      // The coefficients are real, so on the unit circle conj(A(z)) is A(1/z). The other factor
      // delays it by the order plus one, 11 samples.
      const Complex mirrored = std::polar(1.0, -11 * angle) * std::conj(a);
      ASSERT_LT(std::abs(i % 2 == 1 ? a + mirrored : a - mirrored), 1e-5) << i;
    }
  }
}

TEST(HvxcLspTest, StabilisedVectorsAreSortedAndSpaced) {
  struct Case {
    std::vector<float> vector, expected;
  };
  const float g = kLspMinSpacing;
  // Besides sorting, values pressed against an end of the range 0 to 1 are stacked from that end,
  // g apart. Equal values inside it keep the first and push the others up.
  const Case cases[] = {
      {{0.5f, 0.2f, 0.3f}, {0.2f, 0.3f, 0.5f}},
      {{0.99f, 0.99f, 0.99f}, {1 - 3 * g, 1 - 2 * g, 1 - g}},
      {{-1, 0, 0.001f}, {g, 2 * g, 3 * g}},
      {{0.5f, 0.5f, 0.5f + g}, {0.5f, 0.5f + g, 0.5f + 2 * g}},
  };
  // A copy, since lsp_stabilize() changes the vector where it stands.
  for (Case c : cases) {
    lsp_stabilize(c.vector.data(), g, 3);
    for (int i = 0; i < 3; ++i) EXPECT_FLOAT_EQ(c.expected[i], c.vector[i]);
  }
}

TEST(HvxcLspTest, EnhancementKeepsOrderAndGap) {
  std::mt19937 random(3);
  std::normal_distribution<float> noise(0, 0.02f);
  int close = 0;
  for (int round = 0; round < 1000; ++round) {
    float lsp[10], row[10];
    lsp_set_flat(lsp);
    for (float& value : row) value = noise(random);
    lsp_add_enhancement(lsp, row);
    for (int i = 1; i < 10; ++i) {
      ASSERT_LT(lsp[i - 1], lsp[i] + 0.02f);
      // Counts the gaps that came out too small, of 9000 looked at. The assertion before it lets
      // neighbours swap, but by less than 0.02.
      close += lsp[i] - lsp[i - 1] < 0.0199f;
    }
  }
  // One pass mends nearly all; the rest is what both sides compute alike.
  EXPECT_LT(close, 100);
}

// A smooth envelope survives the way to the fixed grid and back.
TEST(HvxcEnvelopeTest, ConversionKeepsTheCurve) {
  // Stays between 1 and 3, so a limit of 0.05 is never more than 5% of the value.
  const auto curve = [](double position) { return 2 + std::cos(position / 150); };
  for (float lag : {40.0f, 57.5f, 80.0f, 147.0f}) {
    const int harmonics = static_cast<int>(lag / 2);
    const float step = HvxcHarmonicStep(lag);
    std::vector<float> values(harmonics + 1), back(harmonics + 1);
    for (int i = 0; i <= harmonics; ++i) values[i] = static_cast<float>(curve(i * step));
    float fixed[kHvxcEnvelopePoints + 1];
    dimension_convert(values.data(), harmonics, step, kHvxcEnvelopeStep, fixed,
                      kHvxcEnvelopePoints);
    // The interpolation sees zeros before the first value.
    for (int i = 9; i < kHvxcEnvelopePoints - 8; ++i) {
      EXPECT_NEAR(curve(i * kHvxcEnvelopeStep), fixed[i], 0.05) << lag << " " << i;
    }
    // Asks for fewer values than back can hold: 69 for lag 147, where it has 74 places.
    dimension_convert(fixed, kHvxcEnvelopePoints, kHvxcEnvelopeStep, step, back.data(),
                      static_cast<int>(0.475f * lag));
    // Compares only the middle, harmonics 5 to 12 for lag 40, away from both ends. The limit is
    // wider than above because the errors of two conversions add up.
    for (int i = static_cast<int>(lag / 8); i < static_cast<int>(lag / 3); ++i) {
      EXPECT_NEAR(values[i], back[i], 0.08) << lag << " " << i;
    }
  }
}

}  // namespace
}  // namespace OrvanRTC
