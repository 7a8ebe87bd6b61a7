/*
 * Fills the shape and gain tables for noise by rule instead of training. Gains are copied from
 * fixed lists; shapes are clipped Gaussian noise scaled to unit energy around a few given values.
 * One seeded generator feeds both shape tables in turn, so swapping the two calls, or drawing one
 * number more, changes the tables.
 */
#include "tools/train_hvxc_tables/noise_shapes.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numbers>
#include <random>
#include <vector>

namespace OrvanRTC {
namespace {

// std::normal_distribution is not the same in every library.
float Gaussian(std::mt19937* random) {
  // Box-Muller method. Adding 1 moves the draw from 0..2^32-1 into the range above 0 up to 1, so
  // the logarithm does not get 0.
  const double radius = std::sqrt(-2 * std::log(((*random)() + 1.0) / 4294967296.0));
  return static_cast<float>(radius * std::cos(2 * std::numbers::pi * (*random)() / 4294967296.0));
}

// Rows of unit energy in which three quarters of the values are 0. Row 0 starts with given values.
template <int kRows, int kWidth>
void FillShapes(const std::vector<float>& start, std::mt19937* random,
                float (&rows)[kRows][kWidth]) {
  // A normal value lies within 1.1 of zero about 73 times in 100, which gives the three quarters
  // of zeros.
  constexpr float kClip = 1.1f;
  for (auto& row : rows) {
    const size_t held = &row == rows ? start.size() : 0;
    std::copy_n(start.begin(), held, row);
    double held_energy = 0;
    for (size_t i = 0; i < held; ++i) held_energy += row[i] * row[i];
    double energy = 0;
    for (size_t i = held; i < kWidth; ++i) {
      const float value = Gaussian(random);
      // What exceeds the clip is kept with its sign: 1.5 becomes 0.4, -1.5 becomes -0.4 and 0.8
      // becomes 0.
      row[i] = std::copysign(std::max(0.0f, std::abs(value) - kClip), value);
      energy += row[i] * row[i];
    }
    // The given values stay exact and the drawn ones share what is left of the energy. In
    // vxc_shape_table the given ones take about 0.089, so the others are scaled to 0.911.
    const double scale = std::sqrt((1 - held_energy) / energy);
    for (size_t i = held; i < kWidth; ++i) row[i] = static_cast<float>(row[i] * scale);
  }
}

}  // namespace

void MakeNoiseTables(HvxcTables* tables) {
  constexpr float kGains[16] = {16.25f,   41.0f,    81.25f,  191.0f,   376.25f,  517.25f,
                                607.0f,   814.25f,  1033.0f, 1171.75f, 1432.25f, 1573.5f,
                                1784.25f, 2009.25f, 2850.5f, 4692.0f};
  constexpr float kEnhancementGains[8] = {14.5f,   175.5f,  761.5f,  410.0f,
                                          8478.0f, 1285.5f, 3835.0f, 2151.5f};
  std::copy(std::begin(kGains), std::end(kGains), tables->vxc_gain_table);
  std::copy(std::begin(kEnhancementGains), std::end(kEnhancementGains), tables->vxc_gain_table_enh);
  std::mt19937 random(4);
  FillShapes({0, 0, 0, 0.0497f, 0, -0.2944f}, &random, tables->vxc_shape_table);
  FillShapes({0, 0, 0, 0, -0.112f, 0, -0.1096f, 0.2099f}, &random, tables->vxc_shape_table_enh);
}

}  // namespace OrvanRTC
