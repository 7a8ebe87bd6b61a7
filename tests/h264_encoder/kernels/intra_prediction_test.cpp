/*
 * Compares the intra prediction kernels with formulas evaluated sample by sample. Surroundings
 * supplies random samples around a block, Neighbours reads the edge from it and computes what a
 * mode should give, and ExpectPrediction runs the kernel and compares the whole block. The edge
 * has to be read before the kernel runs, because prediction is written into the same buffer. Plane
 * and chroma DC modes have models of their own and are checked at selected samples.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "h264_encoder/kernels/predict.h"

namespace OrvanRTC {
namespace {

// The reconstruction around a block, as the macroblock cache has it.
class Surroundings {
 public:
  explicit Surroundings(std::mt19937& random) {
    const bool extreme = random() % 4 == 0;
    for (uint8_t& sample : samples_) {
      sample = static_cast<uint8_t>(extreme ? 255 * (random() & 1) : random());
    }
  }
  uint8_t* block() { return samples_ + 2 * FDEC_STRIDE; }
  // The block starts at the beginning of a stride, so column -1 is really the last byte of the row
  // before. The two rows in front of the block make this valid for row -1 too.
  int at(int x, int y) { return block()[y * FDEC_STRIDE + x]; }

 private:
  alignas(32) uint8_t samples_[20 * FDEC_STRIDE];
};

// Neighbours of an n x n luma block, filtered for the larger size; p(x, -1), p(-1, y).
template <int n>
class Neighbours {
 public:
  // Without above_right the last sample above the block is repeated. The corner flag steers only
  // the filtering of the sides; corner_ is computed in either case, so modes that read it must not
  // be tried when the corner is missing.
  Neighbours(Surroundings& around, bool corner, bool above_right) {
    int left[n];
    int above[2 * n];
    for (int i = 0; i < n; ++i) left[i] = around.at(-1, i);
    for (int i = 0; i < 2 * n; ++i) {
      above[i] = around.at(above_right || i < n ? i : n - 1, -1);
    }
    const int tl = around.at(-1, -1);
    if (n == 4) {
      std::copy_n(left, n, left_);
      std::copy_n(above, 2 * n, above_);
      corner_ = tl;
      return;
    }
    const auto filter = [](int a, int b, int c) { return (a + 2 * b + c + 2) >> 2; };
    const auto filter_side = [&](const int* in, int* out, int count) {
      // A missing corner is replaced by the first sample itself, which therefore counts three
      // times: 10 followed by 20 gives (30 + 20 + 2) >> 2 = 13. The far end of each side is
      // treated the same way.
      out[0] = corner ? filter(tl, in[0], in[1]) : (3 * in[0] + in[1] + 2) >> 2;
      for (int i = 1; i < count - 1; ++i) out[i] = filter(in[i - 1], in[i], in[i + 1]);
      out[count - 1] = (in[count - 2] + 3 * in[count - 1] + 2) >> 2;
    };
    filter_side(left, left_, n);
    filter_side(above, above_, 2 * n);
    // Takes the raw neighbours, not the sides filtered just before.
    corner_ = filter(above[0], tl, left[0]);
  }

  // Index -1 on either side leads to the corner, so the direction formulas can run across it:
  // two(i - 1, -1, i, -1) with i = 0 averages the corner and the first sample above.
  int operator()(int x, int y) const {
    if (x < 0 && y < 0) return corner_;
    return x < 0 ? left_[y] : above_[x];
  }

  // A sample of each mode, as the standard writes it.
  int Predict(int mode, int x, int y) const {
    const Neighbours& p = *this;
    const auto two = [&](int x0, int y0, int x1, int y1) {
      return (p(x0, y0) + p(x1, y1) + 1) >> 1;
    };
    const auto three = [&](int x0, int y0, int x1, int y1, int x2, int y2) {
      return (p(x0, y0) + 2 * p(x1, y1) + p(x2, y2) + 2) >> 2;
    };
    int sum_left = 0;
    int sum_above = 0;
    for (int i = 0; i < n; ++i) {
      sum_left += left_[i];
      sum_above += above_[i];
    }
    switch (mode) {
      case I_PRED_4x4_V:
        return p(x, -1);
      case I_PRED_4x4_H:
        return p(-1, y);
      case I_PRED_4x4_DC:
        return (sum_left + sum_above + n) / (2 * n);
      case I_PRED_4x4_DC_LEFT:
        return (sum_left + n / 2) / n;
      case I_PRED_4x4_DC_TOP:
        return (sum_above + n / 2) / n;
      case I_PRED_4x4_DDL: {
        // Only the lower right sample would reach past the edge. For n = 4 it asks for index 8,
        // gets 7, and so weighs the last sample three times.
        const int last = std::min(x + y + 2, 2 * n - 1);
        return three(x + y, -1, x + y + 1, -1, last, -1);
      }
      case I_PRED_4x4_DDR:
        if (x > y) return three(x - y - 2, -1, x - y - 1, -1, x - y, -1);
        if (x < y) return three(-1, y - x - 2, -1, y - x - 1, -1, y - x);
        return three(0, -1, -1, -1, -1, 0);
      case I_PRED_4x4_VR: {
        // z tells where the slanted line through the sample meets the edge: from 0 up on the row
        // above, at -1 around the corner, below that on the left column. For x = 0, y = 5 it is -5
        // and left samples 4, 3 and 2 are used. The next mode mirrors this with x and y exchanged.
        const int z = 2 * x - y;
        const int i = x - (y >> 1);
        if (z >= 0 && z % 2 == 0) return two(i - 1, -1, i, -1);
        if (z >= 0) return three(i - 2, -1, i - 1, -1, i, -1);
        if (z == -1) return three(-1, 0, -1, -1, 0, -1);
        return three(-1, y - 2 * x - 1, -1, y - 2 * x - 2, -1, y - 2 * x - 3);
      }
      case I_PRED_4x4_HD: {
        const int z = 2 * y - x;
        const int i = y - (x >> 1);
        if (z >= 0 && z % 2 == 0) return two(-1, i - 1, -1, i);
        if (z >= 0) return three(-1, i - 2, -1, i - 1, -1, i);
        if (z == -1) return three(-1, 0, -1, -1, 0, -1);
        return three(x - 2 * y - 1, -1, x - 2 * y - 2, -1, x - 2 * y - 3, -1);
      }
      case I_PRED_4x4_VL: {
        const int i = x + (y >> 1);
        return y % 2 == 0 ? two(i, -1, i + 1, -1) : three(i, -1, i + 1, -1, i + 2, -1);
      }
      case I_PRED_4x4_HU: {
        // Lines that run off the lower end of the left column have nothing more to read. For n =
        // 8, z = 12 still averages samples 6 and 7, z = 13 weighs sample 7 three times, and
        // anything higher repeats it.
        const int z = x + 2 * y;
        const int i = y + (x >> 1);
        if (z > 2 * n - 3) return p(-1, n - 1);
        if (z == 2 * n - 3) return (p(-1, n - 2) + 3 * p(-1, n - 1) + 2) >> 2;
        return z % 2 == 0 ? two(-1, i, -1, i + 1) : three(-1, i, -1, i + 1, -1, i + 2);
      }
      default:
        return 128;
    }
  }

 private:
  int left_[n];
  int above_[2 * n];
  int corner_;
};

constexpr int kCorner = 8;
constexpr int kAboveRight = 4;
constexpr int kAllNeighbours = kCorner | kAboveRight;

struct ModeNeeds {
  int mode;
  // Bit 1 stands for the left side, 2 for above and 4 for above right; diagonal down-left needs 2
  // + 4 = 6.
  int parts;  // of the edge
  bool corner;
};
constexpr ModeNeeds kModes[] = {
    {I_PRED_4x4_V, 2, false},       {I_PRED_4x4_H, 1, false},      {I_PRED_4x4_DC, 3, false},
    {I_PRED_4x4_DDL, 6, false},     {I_PRED_4x4_DDR, 3, true},     {I_PRED_4x4_VR, 3, true},
    {I_PRED_4x4_HD, 3, true},       {I_PRED_4x4_VL, 6, false},     {I_PRED_4x4_HU, 1, false},
    {I_PRED_4x4_DC_LEFT, 1, false}, {I_PRED_4x4_DC_TOP, 2, false}, {I_PRED_4x4_DC_128, 0, false}};

template <int n, typename Predict>
void ExpectPrediction(Surroundings& around, int mode, const Neighbours<n>& neighbours,
                      const Predict& predict) {
  // The copy must be made before the kernel runs. It serves to show that the sample right of the
  // first row and the one below the first column are left alone. The expected values rest on the
  // neighbours the caller has already read.
  Surroundings before = around;
  predict();
  for (int y = 0; y < n; ++y) {
    for (int x = 0; x < n; ++x) {
      ASSERT_EQ(neighbours.Predict(mode, x, y), around.at(x, y))
          << "mode " << mode << " at " << x << "," << y;
    }
  }
  EXPECT_EQ(before.at(n, 0), around.at(n, 0));
  EXPECT_EQ(before.at(0, n), around.at(0, n));
}

TEST(IntraPredictionTest, AllDirectionsOfLargeBlocksWithAnyNeighbours) {
  h264_predict_8x8_t predict[12];
  h264_predict_8x8_filter_t filter;
  h264_predict_8x8_init(predict, &filter, CpuInfo::Features());
  std::mt19937 random(8);
  // Each block refreshes only what its mode needs; the rest is left over from earlier ones.
  alignas(32) uint8_t edge[36];
  std::generate(edge, edge + 36, [&] { return static_cast<uint8_t>(random()); });
  for (int round = 0; round < 500; ++round) {
    for (const ModeNeeds& mode : kModes) {
      for (const int neighbours : {0, kCorner, kAboveRight, kAllNeighbours}) {
        if (mode.corner && !(neighbours & kCorner)) continue;
        Surroundings around(random);
        // Filter and model both read the untouched surroundings. The kernel then sees only edge,
        // so a part its mode needs but the filter was not asked for would hold old values.
        filter(around.block(), edge, neighbours, mode.parts);
        const Neighbours<8> expected(around, neighbours & kCorner, neighbours & kAboveRight);
        ExpectPrediction<8>(around, mode.mode, expected,
                            [&] { predict[mode.mode](around.block(), edge); });
        // An ASSERT in the helper leaves only the helper, so the loops have to be stopped here.
        if (HasFatalFailure()) return;
      }
    }
  }
}

TEST(IntraPredictionTest, AllDirectionsOfSmallBlocks) {
  h264_predict_t predict[12];
  h264_predict_4x4_init(predict, CpuInfo::Features());
  std::mt19937 random(4);
  for (int round = 0; round < 500; ++round) {
    for (const ModeNeeds& mode : kModes) {
      Surroundings around(random);
      ExpectPrediction<4>(around, mode.mode, Neighbours<4>(around, true, true),
                          [&] { predict[mode.mode](around.block()); });
      if (HasFatalFailure()) return;
    }
  }
}

// Slopes and clipping as the standard writes them, for luma and both heights of chroma.
int PlaneSample(Surroundings& around, int width, int height, int x, int y) {
  const int half_width = width / 2;
  const int half_height = height / 2;
  int across = 0;
  int down = 0;
  for (int i = 0; i < half_width; ++i) {
    // At the last step the second index is -1, the corner. For a ramp rising by 1 per sample
    // across is 408 at width 16 and 60 at width 8; both 5 * 408 and 34 * 60 are 2040, so b is 32
    // either way, one full step after the final shift by 5.
    across += (i + 1) * (around.at(half_width + i, -1) - around.at(half_width - 2 - i, -1));
  }
  for (int i = 0; i < half_height; ++i) {
    down += (i + 1) * (around.at(-1, half_height + i) - around.at(-1, half_height - 2 - i));
  }
  const int b = ((width == 16 ? 5 : 34) * across + 32) >> 6;
  const int c = ((height == 16 ? 5 : 34) * down + 32) >> 6;
  const int a = 16 * (around.at(-1, height - 1) + around.at(width - 1, -1));
  return std::clamp((a + b * (x - half_width + 1) + c * (y - half_height + 1) + 16) >> 5, 0, 255);
}

TEST(IntraPredictionTest, PlanesOfAllSizes) {
  h264_predict_t luma[7];
  h264_predict_t chroma420[7];
  h264_predict_t chroma422[7];
  h264_predict_16x16_init(luma, CpuInfo::Features());
  h264_predict_8x8c_init(chroma420, CpuInfo::Features());
  h264_predict_8x16c_init(chroma422, CpuInfo::Features());
  const struct {
    h264_predict_t predict;
    int width;
    int height;
  } sizes[] = {{luma[I_PRED_16x16_P], 16, 16},
               {chroma420[I_PRED_CHROMA_P], 8, 8},
               {chroma422[I_PRED_CHROMA_P], 8, 16}};
  std::mt19937 random(16);
  for (const auto& size : sizes) {
    for (int round = 0; round < 300; ++round) {
      Surroundings around(random);
      // A plane has its extremes at the corners, so four samples are enough. They are computed
      // first, so a kernel that damaged the border could not shift them as well.
      const int expected[4] = {
          PlaneSample(around, size.width, size.height, 0, 0),
          PlaneSample(around, size.width, size.height, size.width - 1, 0),
          PlaneSample(around, size.width, size.height, 0, size.height - 1),
          PlaneSample(around, size.width, size.height, size.width - 1, size.height - 1)};
      size.predict(around.block());
      EXPECT_EQ(expected[0], around.at(0, 0));
      EXPECT_EQ(expected[1], around.at(size.width - 1, 0));
      EXPECT_EQ(expected[2], around.at(0, size.height - 1));
      EXPECT_EQ(expected[3], around.at(size.width - 1, size.height - 1));
    }
  }
}

TEST(IntraPredictionTest, ChromaDcTakesTheNearestSides) {
  std::mt19937 random(2);
  for (const int height : {8, 16}) {
    h264_predict_t predict[7];
    (height == 8 ? h264_predict_8x8c_init : h264_predict_8x16c_init)(predict, CpuInfo::Features());
    // One set of surroundings serves all three modes, since the sums read only row -1 and column
    // -1.
    Surroundings around(random);
    const auto above = [&](int x) {
      return around.at(x, -1) + around.at(x + 1, -1) + around.at(x + 2, -1) + around.at(x + 3, -1);
    };
    const auto left = [&](int y) {
      return around.at(-1, y) + around.at(-1, y + 1) + around.at(-1, y + 2) + around.at(-1, y + 3);
    };
    predict[I_PRED_CHROMA_DC](around.block());
    for (int y = 0; y < height; y += 4) {
      // The block is split into 4x4 parts. The upper left one averages both sides and those below
      // it use their left samples only; on the right, the top part uses only the row above and the
      // others use both. With above samples of 40 and left ones of 60, a lower right part becomes
      // (160 + 240 + 4) >> 3 = 50.
      EXPECT_EQ(y == 0 ? (above(0) + left(0) + 4) >> 3 : (left(y) + 2) >> 2, around.at(1, y + 3));
      EXPECT_EQ(y == 0 ? (above(4) + 2) >> 2 : (above(4) + left(y) + 4) >> 3, around.at(7, y));
    }
    predict[I_PRED_CHROMA_DC_LEFT](around.block());
    EXPECT_EQ((left(height - 4) + 2) >> 2, around.at(7, height - 1));
    predict[I_PRED_CHROMA_DC_TOP](around.block());
    EXPECT_EQ((above(4) + 2) >> 2, around.at(4, height - 1));
  }
}

}  // namespace
}  // namespace OrvanRTC
