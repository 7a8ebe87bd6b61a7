/*
 * Compares the real Fourier transform with a sum written out directly from the definition, then
 * transforms back and expects the signal again. Table arrays are either made for one length or
 * shared between lengths.
 */
#include "common_audio/real_dft.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>
#include <vector>

namespace OrvanRTC {
namespace {

void ExpectTransformed(int n, int* ip, float* w) {
  std::mt19937 random(n);
  std::uniform_real_distribution<float> range(-1, 1);
  std::vector<float> signal(n), data;
  for (float& value : signal) value = range(random);
  data = signal;
  RealDft(n, 1, data.data(), ip, w);
  for (int k = 0; k <= n / 2; ++k) {
    double cosine = 0, sine = 0;
    for (int j = 0; j < n; ++j) {
      const double angle = 2 * std::numbers::pi * j * k / n;
      cosine += signal[j] * std::cos(angle);
      sine += signal[j] * std::sin(angle);
    }
    // The cosine sum at n / 2 is packed into data[1], because the sine sums at 0 and n / 2 vanish
    // and need no place.
    ASSERT_NEAR(cosine, data[k == n / 2 ? 1 : 2 * k], 2e-5 * std::sqrt(n)) << n << " " << k;
    if (k > 0 && k < n / 2) {
      ASSERT_NEAR(sine, data[2 * k + 1], 2e-5 * std::sqrt(n)) << n << " " << k;
    }
  }
  RealDft(n, -1, data.data(), ip, w);
  // The inverse leaves the signal multiplied by n / 2.
  for (int j = 0; j < n; ++j) ASSERT_NEAR(signal[j], data[j] * 2 / n, 1e-5) << n << " " << j;
}

TEST(RealDft, EveryLengthWithItsOwnTables) {
  for (int n = 2; n <= 1024; n *= 2) {
    // Exactly the sizes that callers may give; the sanitizer watches their ends.
    std::vector<int> ip(2 + static_cast<int>(std::sqrt(n / 2)));
    std::vector<float> w(n / 2);
    ExpectTransformed(n, ip.data(), w.data());
  }
}

TEST(RealDft, TablesServeShorterLengths) {
  std::vector<int> ip(2 + 16);
  std::vector<float> w(256);
  // Sized for 512: 2 + sqrt(256) and 512 / 2.
  for (int n : {128, 512, 4, 256, 8, 512, 64, 2}) ExpectTransformed(n, ip.data(), w.data());
}

}  // namespace
}  // namespace OrvanRTC
