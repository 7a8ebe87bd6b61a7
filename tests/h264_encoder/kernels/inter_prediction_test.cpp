/*
 * Checks motion compensation kernels against plain arithmetic on the source samples or against
 * small results worked out by hand. Reference holds a frame with its three half-sample planes;
 * Filter must run before those planes or the block sums are read, and Interpolation then
 * recomputes single values from the full samples alone. The later tests build small inputs of
 * their own and call chroma interpolation, weighting, half-resolution setup and cost propagation
 * through the shared function table.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "bordered_plane.h"
#include "h264_encoder/kernels/frame_planes.h"
#include "h264_encoder/kernels/mc.h"

namespace OrvanRTC {
namespace {

const h264_mc_functions_t& Mc() {
  static const h264_mc_functions_t mc = [] {
    h264_mc_functions_t table;
    h264_mc_init(&table, CpuInfo::Features());
    return table;
  }();
  return mc;
}

int Clip(int value) { return std::clamp(value, 0, 255); }

// Luma between samples, each value straight from the full samples: half samples b, h and j by six
// taps, quarter samples as the mean of the two nearest.
class Interpolation {
 public:
  explicit Interpolation(BorderedPlane<>& plane) : plane_(plane) {}

  // Takes a position in quarter samples. The shift rounds down and the mask keeps the fraction
  // positive, so places left of or above the origin work too: -30 gives sample -8 and fraction 2.
  int Quarter(int x4, int y4) {
    const int x = x4 >> 2;
    const int y = y4 >> 2;
    const int full = plane_.at(x, y);
    const int right = plane_.at(x + 1, y);
    const int below = plane_.at(x, y + 1);
    const int b = Horizontal(x, y);
    const int h = Vertical(x, y);
    const int j = Centre(x, y);
    const int m = Vertical(x + 1, y);
    const int s = Horizontal(x, y + 1);
    const int values[4][4] = {{full, Mean(full, b), b, Mean(b, right)},
                              {Mean(full, h), Mean(b, h), Mean(b, j), Mean(b, m)},
                              {h, Mean(h, j), j, Mean(j, m)},
                              {Mean(h, below), Mean(h, s), Mean(j, s), Mean(s, m)}};
    return values[y4 & 3][x4 & 3];
  }

 private:
  static int Mean(int a, int b) { return (a + b + 1) >> 1; }
  template <typename At>
  static int Taps(At at) {
    // The weights add up to 32, so one pass is divided by 32 and two passes by 1024.
    return at(-2) - 5 * at(-1) + 20 * at(0) + 20 * at(1) - 5 * at(2) + at(3);
  }
  // Left unrounded and unclipped because Centre filters these sums again. They run from -2550 to
  // 10710, so clipping here would change j.
  int Row(int x, int y) {
    return Taps([&](int i) -> int { return plane_.at(x + i, y); });
  }
  int Horizontal(int x, int y) { return Clip((Row(x, y) + 16) >> 5); }
  int Vertical(int x, int y) {
    return Clip((Taps([&](int i) -> int { return plane_.at(x, y + i); }) + 16) >> 5);
  }
  int Centre(int x, int y) {
    return Clip((Taps([&](int i) { return Row(x, y + i); }) + 512) >> 10);
  }

  BorderedPlane<>& plane_;
};

// The frame struct points into the object's own planes and scratch buffer, so a Reference has to
// stay where it was built while its frame is in use.
struct Reference {
  static constexpr int kWidth = 64;
  static constexpr int kHeight = 48;
  static constexpr int kExtreme = 8;

  explicit Reference(int seed) {
    std::mt19937 random(seed);
    full.Fill([&] { return RandomSample(random, seed % 2 == 1); });
    if (seed == kExtreme) {
      // Black and white where the taps have either sign, in both directions: the largest sums.
      constexpr bool kSigns[6] = {true, false, true, true, false, true};
      for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) full.at(x, y) = kSigns[x % 6] == kSigns[y % 6] ? 255 : 0;
      }
    }
    frame.plane[0] = {{full.origin(), h.origin(), v.origin(), c.origin()}, full.stride(), kWidth};
    frame.planes = 1;
    frame.lines = kHeight;
    frame.scratch = scratch;
  }

  // Makes one call more than there are macroblock rows: for 48 lines mb_y goes from 0 to 3, and
  // the last call carries the end flag.
  void Filter(const h264_mc_functions_t& mc = Mc()) {
    for (int mb_y = 0; mb_y <= kHeight / 16; ++mb_y) {
      h264_frame_filter(&mc, frame, mb_y, mb_y == kHeight / 16);
    }
  }

  BorderedPlane<> full{kWidth, kHeight};
  BorderedPlane<> h{kWidth, kHeight};
  BorderedPlane<> v{kWidth, kHeight};
  BorderedPlane<> c{kWidth, kHeight};
  alignas(32) int16_t scratch[kWidth + 80];
  h264_filter_frame_t frame = {};
};

TEST(InterPredictionTest, AllQuarterPositionsFollowFromTheFullSamples) {
  for (int run = 0; run < 3 * (Reference::kExtreme + 1); ++run) {
    const int seed = run / 3;
    const CpuFeatures forms[] = {kCpuPlain, kCpuSse2 | kCpuSsse3, ~kCpuPlain};
    h264_mc_functions_t mc;
    // Masking with the features of this machine keeps instructions it lacks from being chosen;
    // such a run repeats a form it does have.
    h264_mc_init(&mc, forms[run % 3] & CpuInfo::Features());
    Reference reference(seed);
    reference.Filter(mc);
    Interpolation expected(reference.full);
    for (int position = 0; position < 16; ++position) {
      // Blocks reach over each border, where the filtered planes go on for 8 samples.
      for (const auto& [x, y] : {std::pair{-8, -8}, {21, 17}, {Reference::kWidth - 9, 30}}) {
        // The kernels get the plane's origin, so the block's place is folded into the vector.
        // Position 6 at x = 21, y = 17 gives 86 and 69, fractions 2 and 1. The rightmost block
        // starts at 55 and ends at 70; with a fraction it needs column 71, the eighth past the
        // edge.
        const int mvx = 4 * x + position % 4;
        const int mvy = 4 * y + position / 4;
        alignas(32) uint8_t block[16 * 16];
        mc.mc_luma(block, 16, reference.frame.plane[0].filtered, reference.full.stride(), mvx, mvy,
                   16, 16, h264_weight_none);
        alignas(32) uint8_t buffer[16 * 16];
        ptrdiff_t stride = 16;
        // The result is read through the returned pointer with the stride the call leaves behind,
        // so the check holds whether the samples lie in buffer or elsewhere.
        const uint8_t* const read =
            mc.get_ref(buffer, &stride, reference.frame.plane[0].filtered, reference.full.stride(),
                       mvx, mvy, 16, 16, h264_weight_none);
        for (int i = 0; i < 256; ++i) {
          const int row = i / 16;
          const int column = i % 16;
          const int sample = expected.Quarter(mvx + 4 * column, mvy + 4 * row);
          ASSERT_EQ(sample, block[i]) << "run " << run << ", position " << position << ", block "
                                      << x << "," << y << ", sample " << i;
          ASSERT_EQ(sample, read[row * stride + column]);
        }
      }
    }
  }
}

TEST(InterPredictionTest, BlockSumsAreThoseOfTheSamples) {
  for (const bool small_blocks : {false, true}) {
    Reference reference(5);
    BorderedPlane<uint16_t> sums(Reference::kWidth, Reference::kHeight, 2);
    // A filler shows up places the filter does not write: they fail unless the true sum happens to
    // be 12345.
    sums.Fill([] { return 12345; });
    reference.frame.integral = sums.origin();
    reference.frame.integral_4x4 = small_blocks;
    reference.Filter();
    const auto expect = [&](int x, int y, int size, int actual) {
      int sum = 0;
      for (int i = 0; i < size * size; ++i) sum += reference.full.at(x + i % size, y + i / size);
      ASSERT_EQ(sum, actual) << size << " at " << x << "," << y;
    };
    // Sums are indexed by the upper left corner of their block and reach far into the border: the
    // last 8x8 block, at 87, 71, ends 31 samples past the picture both ways.
    for (int y = -31; y < Reference::kHeight + 24; ++y) {
      for (int x = -32; x < Reference::kWidth + 24; ++x) {
        expect(x, y, 8, sums.at(x, y));
        // The 4x4 sums lie below the 8x8 ones in the same plane, 48 + 64 = 112 rows further down.
        if (small_blocks) expect(x, y, 4, sums.at(x, y + Reference::kHeight + 64));
      }
    }
  }
}

TEST(InterPredictionTest, ChromaIsInterpolatedInEighths) {
  std::mt19937 random(1);
  BorderedPlane<> chroma(64, 32);
  chroma.Fill([&] { return random(); });
  for (const int width : {2, 4, 8}) {
    for (int mv = -70; mv < 70; mv += 3) {
      const int mvx = mv;
      const int mvy = -mv / 2;
      alignas(32) uint8_t block[32 * 8] = {};
      Mc().mc_chroma(block, block + 16, 32, chroma.origin() + 20, chroma.stride(), mvx, mvy, width,
                     width);
      for (int i = 0; i < 2 * width * width; ++i) {
        const int plane = i % 2;
        const int x = i / 2 % width;
        const int y = i / 2 / width;
        const auto at = [&](int dx, int dy) {
          return chroma.at(20 + 2 * (x + (mvx >> 3) + dx) + plane, y + (mvy >> 3) + dy);
        };
        const int dx = mvx & 7;
        const int dy = mvy & 7;
        // The four weights add up to 64. For mvx = -70 and mvy = 35 the whole parts are -9 and 4,
        // the fractions 2 and 3, and the weights 30, 10, 18 and 6.
        const int sum = (8 - dx) * (8 - dy) * at(0, 0) + dx * (8 - dy) * at(1, 0) +
                        (8 - dx) * dy * at(0, 1) + dx * dy * at(1, 1);
        ASSERT_EQ((sum + 32) >> 6, block[32 * y + 16 * plane + x]) << mvx << "," << mvy;
      }
    }
  }
}

TEST(InterPredictionTest, WeightsScaleAndClip) {
  const struct {
    int denominator;
    int scale;
    int offset;
    int sample;
    int expected;
  } cases[] = {{0, 1, 0, 77, 77},       {6, 64, -10, 5, 0},     {6, 64, 10, 250, 255},
               {7, 127, 127, 255, 255}, {7, -128, 0, 200, 0},   {1, 3, 0, 1, 2},
               {1, 3, -1, 0, 0},        {5, 40, -20, 100, 105}, {0, -1, 127, 100, 27}};
  for (const auto& c : cases) {
    h264_weight_t weight = {};
    weight.denominator = c.denominator;
    weight.scale = c.scale;
    weight.offset = c.offset;
    Mc().weight_cache(&Mc(), &weight);
    alignas(32) uint8_t block[16 * 16];
    std::fill_n(block, 256, static_cast<uint8_t>(c.sample));
    // The functions are indexed by width / 4, and here source and destination are the same block.
    // The offset is added after the rounded shift and the clip comes last: 100 with scale 40,
    // denominator 5 and offset -20 gives (4000 + 16) >> 5 = 125, then 105.
    weight.weight_fn[16 >> 2](block, 16, block, 16, &weight, 16);
    for (const int sample : block) {
      ASSERT_EQ(c.expected, sample) << c.scale << "/2^" << c.denominator << " + " << c.offset;
    }
  }
}

TEST(InterPredictionTest, HalfResolutionFramesAreCompleteAndFresh) {
  constexpr int width = 32;
  constexpr int height = 16;
  BorderedPlane<> full(width, height);
  // Means of means: of (0 0 / 0 1) it is 1, where the mean of four would give 0.
  full.Fill([n = 0]() mutable { return n++ % 2; });
  for (int y = 0; y < height; y += 2) std::fill_n(&full.at(0, y), width, uint8_t{0});
  full.at(width - 1, height - 1) = 200;
  BorderedPlane<> lowres[4] = {{width / 2, height / 2},
                               {width / 2, height / 2},
                               {width / 2, height / 2},
                               {width / 2, height / 2}};
  int32_t cost_est[18][18] = {};
  int32_t row_cost[5][5] = {};
  int32_t* row_satds[18][18] = {};
  int16_t vectors[2][4][2] = {};
  h264_lowres_mv_t* lowres_mvs[2][17] = {};
  constexpr int bframes = 3;
  for (int y = 0; y < 5; ++y) {
    for (int x = 0; x < 5; ++x) row_satds[y][x] = &row_cost[y][x];
  }
  for (int y = 0; y < 2; ++y) {
    for (int x = 0; x < 4; ++x) lowres_mvs[y][x] = &vectors[y][x];
  }
  h264_frame_init_lowres(&Mc(), {.plane = full.origin(),
                                 .stride = full.stride(),
                                 .width = width,
                                 .lines = height,
                                 .lowres = {lowres[0].origin(), lowres[1].origin(),
                                            lowres[2].origin(), lowres[3].origin()},
                                 .stride_lowres = lowres[0].stride(),
                                 .width_lowres = width / 2,
                                 .lines_lowres = height / 2,
                                 .cost_est = cost_est,
                                 .row_satds = row_satds,
                                 .lowres_mvs = lowres_mvs,
                                 .bframes = bframes});

  EXPECT_EQ(1, lowres[0].at(5, 3));
  // The last sample goes on behind the edge: it fills the diagonal plane's corner, half the others.
  EXPECT_EQ(200, lowres[3].at(width / 2 - 1, height / 2 - 1));
  // This plane lies one column to the right: it averages columns 31 and 32 of rows 14 and 15,
  // which are 0 above 200 once the edge is repeated. The diagonal plane lies one row lower as well
  // and sees 200 four times.
  EXPECT_EQ(100, lowres[1].at(width / 2 - 1, height / 2 - 1));
  EXPECT_EQ(200, lowres[3].at(width / 2 + 31, height / 2 + 31));
  EXPECT_EQ(lowres[2].at(0, 0), lowres[2].at(-32, -32));
  EXPECT_EQ(-1, cost_est[17][17]);
  EXPECT_EQ(-1, row_cost[4][4]);
  EXPECT_EQ(32767, vectors[1][3][0]);
  EXPECT_EQ(0, vectors[1][3][1]);
}

TEST(InterPredictionTest, CostsTravelAlongVectors) {
  const h264_mb_size_t size = {.width = 3, .height = 2, .stride = 4};
  const struct {
    int16_t mv[2];
    uint16_t lists;
    std::vector<uint16_t> expected;  // two rows of four; the fourth column is no macroblock
  } cases[] = {
      {{0, 0}, 1, {0, 100, 0, 7, 0, 0, 0, 7}},     {{32, 0}, 1, {0, 0, 100, 7, 0, 0, 0, 7}},
      {{-64, 0}, 1, {0, 0, 0, 7, 0, 0, 0, 7}},     {{48, 16}, 1, {0, 0, 25, 7, 0, 0, 25, 7}},
      {{-16, -16}, 1, {25, 25, 0, 7, 0, 0, 0, 7}}, {{0, 0}, 2, {0, 0, 0, 7, 0, 0, 0, 7}},
      {{0, 0}, 3, {0, 50, 0, 7, 0, 0, 0, 7}}};
  for (const auto& c : cases) {
    // The 7s have to survive. A vector of 32 is one macroblock, so (48, 16) takes the 100 from
    // column 1 to column 2.5, row 0.5: four shares of 25, of which the two beyond the right edge
    // are dropped.
    std::vector<uint16_t> costs = {0, 0, 0, 7, 0, 0, 0, 7};
    const int16_t mvs[3][2] = {{0, 0}, {c.mv[0], c.mv[1]}, {0, 0}};
    const int16_t amounts[3] = {5, 100, 5};
    // Bits 14 and 15 tell which lists a macroblock uses, and the final argument 0 picks the first.
    // With both set only 32 of 64 parts go this way, so 100 becomes 50. The outer macroblocks have
    // neither and pass nothing on.
    const uint16_t lists[3] = {0, static_cast<uint16_t>(c.lists << 14), 0};
    Mc().mbtree_propagate_list(&size, costs.data(), mvs, amounts, lists, 32, 0, 3, 0);
    EXPECT_EQ(c.expected, costs) << c.mv[0] << "," << c.mv[1] << " lists " << c.lists;
  }
  // 32000 + 32000 has to stop at 32767 instead of wrapping.
  std::vector<uint16_t> full(8, 32000);
  const int16_t still[3][2] = {};
  const int16_t amounts[3] = {32000, 32000, 32000};
  const uint16_t lists[3] = {1 << 14, 1 << 14, 1 << 14};
  Mc().mbtree_propagate_list(&size, full.data(), still, amounts, lists, 32, 0, 3, 0);
  EXPECT_EQ(32767, full[0]);

  const uint16_t in[8] = {10, 10, 10, 10, 65535};
  const uint16_t intra[8] = {100, 100, 0, 100, 65535};
  // The top two bits are not part of the cost, so entry 3 counts as 50 and yields (10 + 100 * 2 *
  // 0.5) * (100 - 50) / 100 = 55. An intra cost of zero must give 0 in spite of the division, and
  // the last entry saturates.
  const uint16_t inter[8] = {100, 0, 0, 0xC000 | 50, 0};
  const uint16_t scale[8] = {2, 2, 2, 2, 65535};
  const float factor = 0.5f;
  int16_t out[8];
  Mc().mbtree_propagate_cost(out, in, intra, inter, scale, &factor, 5);
  EXPECT_EQ((std::vector<int16_t>{0, 110, 0, 55, 32767}), std::vector<int16_t>(out, out + 5));
}

}  // namespace
}  // namespace OrvanRTC
