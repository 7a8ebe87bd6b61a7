/*
 * Runs the default luma filter over one small plane and checks that flat input stays exactly the
 * same, that noise shrinks while a strong edge survives, and that interleaved samples of another
 * component are not touched. All tests go through Filter(), which works in place. Each therefore
 * keeps a copy or a measurement from before the call to compare with.
 */
#include "h264_encoder/control/denoise.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

namespace OrvanRTC {
namespace {

constexpr int kWidth = 48;
constexpr int kHeight = 32;

// step is the distance between two samples of the component, so a row takes kWidth * step bytes.
// row is working space for one row.
void Filter(std::vector<uint8_t>* plane, int step) {
  const h264_denoise_t& denoise = h264_denoise_default();
  uint16_t row[kWidth];
  h264_denoise_plane(denoise.luma_spatial, denoise.luma_temporal, plane->data(), kWidth * step,
                     step, kWidth, kHeight, row);
}

TEST(Denoise, FlatPlanesStayAsTheyAre) {
  for (int value = 0; value < 256; ++value) {
    std::vector<uint8_t> plane(kWidth * kHeight, static_cast<uint8_t>(value));
    const std::vector<uint8_t> before = plane;
    Filter(&plane, 1);
    ASSERT_EQ(plane, before) << value;
  }
}

// Deviation from the two sides' own values, and how sharp the edge between them still is.
TEST(Denoise, NoiseGoesAndAnEdgeStays) {
  std::mt19937 random(1);
  std::normal_distribution<double> noise(0, 4);
  std::vector<uint8_t> plane(kWidth * kHeight);
  const auto clean = [](int x) { return x < kWidth / 2 ? 60 : 180; };
  const auto deviation = [&] {
    double squares = 0;
    for (int i = 0; i < kWidth * kHeight; ++i) squares += std::pow(plane[i] - clean(i % kWidth), 2);
    return std::sqrt(squares / (kWidth * kHeight));
  };
  for (int i = 0; i < kWidth * kHeight; ++i) {
    // With a deviation of 4, values around 60 and 180 stay far from 0 and 255, so the cast does
    // not wrap.
    plane[i] = static_cast<uint8_t>(clean(i % kWidth) + std::lround(noise(random)));
  }
  const double before = deviation();
  Filter(&plane, 1);
  EXPECT_LT(deviation(), 0.75 * before);
  for (int y = 0; y < kHeight; ++y) {
    const uint8_t* edge = &plane[y * kWidth + kWidth / 2];
    // The clean step is 180 - 60 = 120, so three quarters of it must be left in every row.
    EXPECT_GT(edge[0] - edge[-1], 90) << y;
  }
}

TEST(Denoise, LeavesTheOtherComponentAlone) {
  std::mt19937 random(1);
  std::vector<uint8_t> plane(2 * kWidth * kHeight);
  for (uint8_t& sample : plane) sample = static_cast<uint8_t>(random());
  const std::vector<uint8_t> before = plane;
  Filter(&plane, 2);
  int changed = 0;
  for (size_t i = 0; i < plane.size(); i += 2) {
    changed += plane[i] != before[i];
    ASSERT_EQ(plane[i + 1], before[i + 1]);
  }
  // Without this a filter that does nothing would pass. At least a quarter of the 1536 filtered
  // samples must differ.
  EXPECT_GT(changed, kWidth * kHeight / 4);
}

}  // namespace
}  // namespace OrvanRTC
