/*
 * Compares the 128-point real transform with directly computed sums, then runs the inverse on the
 * result and expects the input back, scaled by 64.
 */
#include "modules/audio_processing/utility/real_fft128.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>

namespace OrvanRTC {
namespace {

TEST(RealFft128Test, GivesTheSumsOfCosinesAndSinesAndComesBack) {
  std::mt19937 random(1);
  float x[128], a[128];
  for (float& value : x) value = static_cast<float>(random() % 65536) - 32768;
  std::copy_n(x, 128, a);
  RealFft128Forward(a);
  // About 4.2, small beside sums that can reach 32768 * 128.
  const double tolerance = 1e-6 * 32768 * 128;
  for (int k = 0; k <= 64; ++k) {
    double cosines = 0, sines = 0;
    for (int j = 0; j < 128; ++j) {
      cosines += x[j] * std::cos(2 * std::numbers::pi * j * k / 128);
      sines += x[j] * std::sin(2 * std::numbers::pi * j * k / 128);
    }
    // Bin 64 has no sine part, so its cosine sum sits in a[1], where the equally absent sine part
    // of bin 0 would be.
    EXPECT_NEAR(a[k == 64 ? 1 : 2 * k], cosines, tolerance) << k;
    if (k % 64 != 0) {
      EXPECT_NEAR(a[2 * k + 1], sines, tolerance) << k;
    }
  }
  RealFft128Inverse(a);
  for (int j = 0; j < 128; ++j) EXPECT_NEAR(a[j] / 64, x[j], 0.05) << j;
}

}  // namespace
}  // namespace OrvanRTC
