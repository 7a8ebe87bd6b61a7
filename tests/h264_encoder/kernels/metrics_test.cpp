/*
 * Checks the block comparison kernels against costs that can be worked out by hand or summed in a
 * plain loop. Pixel() fills one function table for the processor the tests run on, and they call
 * through it with flat, striped, graded or random samples. Besides the costs themselves they pin
 * down how results are scaled, packed and ordered. The last two tests cover the choice of metrics
 * and the reduction of processor flags to a supported set.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <random>
#include <vector>

#include "bordered_plane.h"
#include "h264_encoder/kernels/cpu_flags.h"
#include "h264_encoder/kernels/pixel.h"

namespace OrvanRTC {
namespace {

// Filled once, on first use, and shared by the tests. It is handed out const, so a test that
// changes entries has to copy the table first.
const h264_pixel_function_t& Pixel() {
  static const h264_pixel_function_t pixel = [] {
    h264_pixel_function_t table;
    h264_pixel_init(&table, CpuInfo::Features());
    return table;
  }();
  return pixel;
}

struct Block {
  explicit Block(int value) { std::fill_n(samples, 256, static_cast<uint8_t>(value)); }
  alignas(32) uint8_t samples[256];
};

TEST(MetricsTest, FlatDifferencesHaveKnownCosts) {
  const Block low(0);
  const Block high(255);
  const auto measure = [&](h264_pixel_cmp_t metric) {
    return metric(high.samples, 16, low.samples, 16);
  };
  EXPECT_EQ(65280, measure(Pixel().sad[PIXEL_16x16]));
  EXPECT_EQ(65025 * 256, measure(Pixel().ssd[PIXEL_16x16]));
  // A flat difference leaves just the DC coefficient: 16 * 255 = 4080, which satd halves. For 8x8
  // it is 64 * 255 = 16320, of which sa8d returns a quarter.
  EXPECT_EQ(2040, measure(Pixel().satd[PIXEL_4x4]));
  EXPECT_EQ(16 * 2040, measure(Pixel().satd[PIXEL_16x16]));
  EXPECT_EQ(4080, measure(Pixel().sa8d[PIXEL_8x8]));
  EXPECT_EQ(0u, Pixel().hadamard_ac[PIXEL_16x16](high.samples, 16));
  // The low 32 bits hold the sum of the samples, the high 32 bits the sum of their squares.
  EXPECT_EQ(65280 + (uint64_t{65025 * 256} << 32), Pixel().var[PIXEL_16x16](high.samples, 16));
  int32_t ssd = 0;
  // A constant difference has no variance: 65025 * 128 - (255 * 128)^2 / 128 = 0. The plain
  // squared sum comes back through the pointer.
  EXPECT_EQ(0, Pixel().var_diff[PIXEL_8x16](high.samples, 16, low.samples, 16, &ssd));
  EXPECT_EQ(65025 * 128, ssd);
}

TEST(MetricsTest, TransformedCostsSeeOneWaveAsOneCoefficient) {
  // +3 and -3 from column to column are a single coefficient of every transform.
  const Block flat(100);
  Block wave(100);
  for (int i = 0; i < 256; ++i) wave.samples[i] = i % 2 ? 103 : 97;
  EXPECT_EQ(16 * 3 / 2, Pixel().satd[PIXEL_4x4](flat.samples, 16, wave.samples, 16));
  EXPECT_EQ((64 * 3 + 2) / 4, Pixel().sa8d[PIXEL_8x8](flat.samples, 16, wave.samples, 16));
  // Low half: four 4x4 coefficients of 48, halved to 96 in all. High half: one 8x8 coefficient of
  // 192, quartered to 48.
  EXPECT_EQ(64 * 3 / 2 + (uint64_t{64 * 3 / 4} << 32),
            Pixel().hadamard_ac[PIXEL_8x8](wave.samples, 16));
}

TEST(MetricsTest, IntraCostsComeInTheOrderOfTheModes) {
  // Above the block it grows to the right, left of it downwards.
  alignas(32) uint8_t fdec[20 * FDEC_STRIDE];
  alignas(32) uint8_t fenc[256];
  const auto prepare = [&] {
    for (int i = 0; i < 20 * FDEC_STRIDE; ++i) fdec[i] = 128;
    for (int i = 0; i < 16; ++i) fdec[FDEC_STRIDE + i] = static_cast<uint8_t>(10 * i);
    for (int i = 0; i < 16; ++i)
      fdec[(2 + i) * FDEC_STRIDE - 1] = static_cast<uint8_t>(255 - 9 * i);
  };
  // The block starts at column 0, so the sample left of a row is the last one of the row before it
  // in memory.
  uint8_t* const block = fdec + 2 * FDEC_STRIDE;
  const struct {
    h264_intra_x3_t costs;
    // Index of the vertical cost, which differs between luma and chroma; the horizontal one is at
    // 1 for both.
    int vertical;
  } cases[] = {{Pixel().intra_sad_x3_16x16, 0}, {Pixel().intra_satd_x3_16x16, 0},
               {Pixel().intra_sad_x3_4x4, 0},   {Pixel().intra_satd_x3_4x4, 0},
               {Pixel().intra_sad_x3_8x8c, 2},  {Pixel().intra_satd_x3_8x8c, 2},
               {Pixel().intra_sad_x3_8x16c, 2}, {Pixel().intra_satd_x3_8x16c, 2}};
  for (const auto& c : cases) {
    int32_t costs[3];
    for (int i = 0; i < 256; ++i) fenc[i] = static_cast<uint8_t>(10 * (i % 16));
    // Set anew before each call, so that nothing left in fdec by one measurement reaches the next.
    prepare();
    c.costs(fenc, block, costs);
    EXPECT_EQ(0, costs[c.vertical]);
    EXPECT_LT(0, costs[1]);
    for (int i = 0; i < 256; ++i) fenc[i] = static_cast<uint8_t>(255 - 9 * (i / 16));
    prepare();
    c.costs(fenc, block, costs);
    EXPECT_EQ(0, costs[1]);
    EXPECT_LT(0, costs[c.vertical]);
  }
}

TEST(MetricsTest, PlanesOfAnySizeAreMeasuredWhole) {
  std::mt19937 random(6);
  BorderedPlane<> a(64, 64);
  BorderedPlane<> b(64, 64);
  a.Fill([&] { return random(); });
  b.Fill([&] { return random(); });
  for (const auto& [width, height, x0] : std::vector<std::array<int, 3>>{
           {7, 7, 0}, {24, 24, 0}, {20, 20, 0}, {33, 47, 1}, {48, 8, 0}}) {
    uint64_t sums[2] = {};
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < 2 * width; ++x) {
        const int difference = x < width ? a.at(x0 + x, y) - b.at(x, y) : 0;
        sums[0] += difference * difference;
      }
    }
    EXPECT_EQ(sums[0], h264_pixel_ssd_wxh(&Pixel(), &a.at(x0, 0), a.stride(), b.origin(),
                                          b.stride(), width, height))
        << width << "x" << height;
  }
  uint64_t expected[2] = {};
  for (int y = 0; y < 9; ++y) {
    for (int x = 0; x < 24; ++x) {
      const int difference = a.at(x, y) - b.at(x, y);
      // The two chroma planes alternate by column, so these 24 samples are the width of 12 passed
      // below.
      expected[x % 2] += difference * difference;
    }
  }
  uint64_t ssd[2];
  h264_pixel_ssd_nv12(&Pixel(), a.origin(), a.stride(), b.origin(), b.stride(), 12, 9, ssd,
                      ssd + 1);
  EXPECT_EQ(expected[0], ssd[0]);
  EXPECT_EQ(expected[1], ssd[1]);

  alignas(16) int32_t buffer[2 * (64 / 4 + 3)][4];
  int count = 0;
  const auto similarity = [&](BorderedPlane<>& other, int width, int height) {
    return h264_pixel_ssim_wxh(&Pixel(), a.origin(), a.stride(), other.origin(), other.stride(),
                               width, height, buffer, &count);
  };
  // Windows of 8x8 start every 4 samples: (64 / 4 - 1) * (60 / 4 - 1) = 15 * 14, each worth 1 for
  // equal pictures. A height of 7 holds none.
  EXPECT_EQ(15 * 14, similarity(a, 64, 60));
  EXPECT_EQ(15 * 14, count);
  EXPECT_GT(15 * 14 * 0.2f, similarity(b, 64, 60));
  EXPECT_EQ(0, similarity(a, 8, 7));
  EXPECT_EQ(0, count);
}

TEST(MetricsTest, BlockSumsSortOutCandidates) {
  const int32_t dc[4] = {100, 200, 300, 400};
  uint16_t sums[64] = {};
  const uint16_t mv_costs[64] = {0, 1, 2, 3};
  sums[3] = 100;
  sums[3 + 8] = 200;
  sums[3 + 16] = 300;
  sums[3 + 24] = 390;
  int16_t candidates[64];
  // Candidate 3 differs by 0 + 0 + 0 + 10 and its vector costs 3. The total of 13 is below a limit
  // of 14, but not below 13.
  EXPECT_EQ(1, Pixel().ads[PIXEL_16x16](dc, sums, 16, mv_costs, candidates, 4, 14));
  EXPECT_EQ(3, candidates[0]);
  EXPECT_EQ(0, Pixel().ads[PIXEL_16x16](dc, sums, 16, mv_costs, candidates, 4, 13));
  EXPECT_EQ(4, Pixel().ads[PIXEL_8x8](dc, sums, 0, mv_costs, candidates, 4, 1000));
  EXPECT_EQ(1, Pixel().ads[PIXEL_8x4](dc, sums, 8, mv_costs, candidates, 4, 50));
}

TEST(MetricsTest, SelectedMetricsFollowTheSettings) {
  h264_pixel_function_t table = Pixel();
  h264_pixel_select_metrics(&table, true, false);
  EXPECT_EQ(table.satd[PIXEL_8x8], table.mbcmp[PIXEL_8x8]);
  EXPECT_EQ(table.sad_x4[PIXEL_8x8], table.fpelcmp_x4[PIXEL_8x8]);
  EXPECT_EQ(table.intra_sa8d_x3_8x8, table.intra_mbcmp_x3_8x8);
  h264_pixel_select_metrics(&table, false, false);
  EXPECT_EQ(table.sad_aligned[PIXEL_8x8], table.mbcmp[PIXEL_8x8]);
  EXPECT_EQ(table.intra_sad_x3_8x8c, table.intra_mbcmp_x3_8x8c);
}

TEST(MetricsTest, FlagsNeverSelectWhatTheProcessorLacks) {
  EXPECT_EQ(CpuInfo::Features(), h264_cpu_features(h264_cpu_detect()));
  EXPECT_EQ(CpuInfo::Features(), h264_cpu_features(0xffffffff));
  EXPECT_EQ(kCpuPlain, h264_cpu_features(0));
  // 0x7 lacks two of the bits in 0x1f, and an incomplete set falls back to the plain kernels.
  EXPECT_EQ(kCpuSse2, h264_cpu_features(0x1f));
  EXPECT_EQ(kCpuPlain, h264_cpu_features(0x7));
}

}  // namespace
}  // namespace OrvanRTC
