#include "modules/audio_processing/transient/wpd_tree.h"

#include <gtest/gtest.h>

#include <random>

namespace OrvanRTC {
namespace {

double Energy(const float* data, size_t length) {
  double sum = 0;
  for (size_t i = 0; i < length; ++i) sum += static_cast<double>(data[i]) * data[i];
  return sum;
}

TEST(WPDTree, ItsLeavesTogetherHoldTheEnergy) {
  WPDTree tree(160, 3);
  std::mt19937 random(1);
  std::normal_distribution<float> normal(0, 0.1f);
  double energy = 0, leaves = 0;
  for (int block = 0; block < 200; ++block) {
    float data[160];
    for (float& value : data) value = normal(random);
    ASSERT_EQ(tree.Update(data, 160), 0);
    energy += Energy(data, 160);
    for (int leaf = 0; leaf < 8; ++leaf) {
      ASSERT_EQ(tree.NodeAt(3, leaf)->length(), 20u);
      leaves += Energy(tree.NodeAt(3, leaf)->data(), 20);
    }
  }
  EXPECT_NEAR(leaves / energy, 1, 0.01);

  EXPECT_EQ(tree.Update(nullptr, 160), -1);
  const float data[80] = {};
  EXPECT_EQ(tree.Update(data, 80), -1);
  for (const auto& [level, index] : {std::pair{-1, 0}, {4, 0}, {3, 8}, {3, -1}, {0, 1}}) {
    EXPECT_EQ(tree.NodeAt(level, index), nullptr) << level << " " << index;
  }
}

TEST(DyadicDecimate, KeepsEverySecondSample) {
  const float in[] = {0, 1, 2, 3, 4};
  float out[3];
  EXPECT_EQ(DyadicDecimate(in, 5, false, out, 3), 3u);
  EXPECT_EQ(out[2], 4);
  EXPECT_EQ(DyadicDecimate(in, 5, true, out, 3), 2u);
  EXPECT_EQ(out[1], 3);
  EXPECT_EQ(DyadicDecimate(in, 5, false, out, 2), 0u);
  EXPECT_EQ(DyadicDecimate(in, 0, false, out, 2), 0u);
}

}  // namespace
}  // namespace OrvanRTC
