/*
 * Checks the path of a residual: the difference of source and prediction is transformed,
 * quantised, scaled back and added to the prediction again. Kernels() supplies the function
 * tables, and MakeMacroblock() builds a source that differs from a flat prediction by a chosen
 * pattern. Some tests fix the layout of coefficients, which quantiser tables and scans have to
 * share, while one runs the whole round trip and bounds its error. The rest cover the DC
 * transforms, the scans, and the helpers that score, list or reduce quantised levels.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>
#include <vector>

#include "h264_encoder/kernels/dct.h"
#include "h264_encoder/kernels/quant.h"
#include "h264_encoder/kernels/zigzag.h"

namespace OrvanRTC {
namespace {

struct Tables {
  Tables() {
    h264_dct_init(&dct, CpuInfo::Features());
    h264_quant_init(&quant, CpuInfo::Features(), false);
    h264_zigzag_init(&zigzag, CpuInfo::Features());
  }
  h264_dct_function_t dct;
  h264_quant_function_t quant;
  h264_zigzag_function_t zigzag;
};

// Built on first use and const from then on, so the tests share one set of tables.
const Tables& Kernels() {
  static const Tables tables;
  return tables;
}

// Source and prediction have different strides, so the same sample has a different index in each
// of them.
struct Macroblock {
  alignas(32) uint8_t fenc[16 * FENC_STRIDE];
  alignas(32) uint8_t fdec[16 * FDEC_STRIDE];
};

template <typename Value>
Macroblock MakeMacroblock(Value difference) {
  // Differences have to stay within -100 to 155, or the cast to uint8_t wraps. Samples of fdec
  // beyond column 15 are left unset.
  Macroblock mb;
  for (int y = 0; y < 16; ++y) {
    for (int x = 0; x < 16; ++x) {
      mb.fdec[y * FDEC_STRIDE + x] = 100;
      mb.fenc[y * FENC_STRIDE + x] = static_cast<uint8_t>(100 + difference(x, y));
    }
  }
  return mb;
}

// Places of non-zero coefficients in the union of all blocks of one size.
template <int size>
std::vector<int> Places(const int16_t* dct) {
  std::vector<int> places;
  for (int i = 0; i < size; ++i) {
    bool any = false;
    // Walks through all 256 coefficients, block after block. The union matters because a single
    // block may happen to have a zero at a frequency that others use.
    for (int block = 0; block < 256; block += size) any |= dct[block + i] != 0;
    if (any) places.push_back(i);
  }
  return places;
}

TEST(ResidualTest, HorizontalFrequenciesLieFourOrEightApart) {
  // Irregular on purpose: every horizontal or vertical frequency has to turn up in at least one
  // block.
  constexpr int kRow[16] = {3, -9, 20, 1, 14, 7, -30, 2, 8, 11, -3, 5, -17, 0, 6, 25};
  const std::vector<int> across4 = {0, 4, 8, 12};
  const std::vector<int> down4 = {0, 1, 2, 3};
  const std::vector<int> across8 = {0, 8, 16, 24, 32, 40, 48, 56};
  const std::vector<int> down8 = {0, 1, 2, 3, 4, 5, 6, 7};
  alignas(32) int16_t dct4[16][16];
  alignas(32) int16_t dct8[4][64];

  // Changes from left to right land in places 0, 4, 8 and 12, so i / side is the horizontal
  // frequency and i % side the vertical one.
  const Macroblock across = MakeMacroblock([&](int x, int) { return kRow[x]; });
  Kernels().dct.sub16x16_dct(dct4, across.fenc, across.fdec);
  EXPECT_EQ(across4, Places<16>(dct4[0]));
  Kernels().dct.sub16x16_dct8(dct8, across.fenc, across.fdec);
  EXPECT_EQ(across8, Places<64>(dct8[0]));

  const Macroblock down = MakeMacroblock([&](int, int y) { return kRow[y]; });
  Kernels().dct.sub16x16_dct(dct4, down.fenc, down.fdec);
  EXPECT_EQ(down4, Places<16>(dct4[0]));
  Kernels().dct.sub16x16_dct8(dct8, down.fenc, down.fdec);
  EXPECT_EQ(down8, Places<64>(dct8[0]));
}

// Factors of the standard for flat matrices, and multipliers that undo them and both transforms.
template <int side>
struct Scaling {
  static constexpr int kSize = side * side;

  Scaling() {
    constexpr int kFactors4[6][3] = {{10, 16, 13}, {11, 18, 14}, {13, 20, 16},
                                     {14, 23, 18}, {16, 25, 20}, {18, 29, 23}};
    constexpr int kFactors8[6][6] = {{20, 18, 32, 19, 25, 24}, {22, 19, 35, 21, 28, 26},
                                     {26, 23, 42, 24, 33, 31}, {28, 25, 45, 26, 35, 33},
                                     {32, 28, 51, 30, 40, 38}, {36, 32, 58, 34, 46, 43}};
    for (int m = 0; m < 6; ++m) {
      for (int i = 0; i < kSize; ++i) {
        const int u = i / side;
        const int v = i % side;
        if constexpr (side == 4) {
          // Column 0 is for two even frequencies, 1 for two odd ones, 2 for one of each. For m =
          // 0, place 5 has u = v = 1 and gets 16 * 16 = 256; place 1 gets 16 * 13 = 208.
          dequant_mf[m][i] = 16 * kFactors4[m][(u & 1) + (v & 1) == 1 ? 2 : u & 1];
        } else {
          // Sorts frequencies into 0 and 4, odd ones, and 2 and 6. Place 10 has u = 1 and v = 2,
          // kinds 1 and 2, hence column 5: 16 * 24 = 384 for m = 0.
          const auto kind = [](int f) { return f & 1 ? 1 : f & 2 ? 2 : 0; };
          constexpr int kColumn[3][3] = {{0, 3, 4}, {3, 1, 5}, {4, 5, 2}};
          dequant_mf[m][i] = 16 * kFactors8[m][kColumn[kind(u)][kind(v)]];
        }
      }
    }
  }

  // What a coefficient grows by on its way through both transforms, in 1/64 at the end.
  static double Gain(int frequency) {
    // Product of the forward and inverse basis. Even: 1 + 1 + 1 + 1 = 4. Odd: 2 * 1 + 1 * 1/2 + 1
    // * 1/2 + 2 * 1 = 5.
    if (side == 4) return frequency & 1 ? 5 : 4;
    // Odd rows hold 12, 10, 6 and 3 eighths twice each: 2 * (144 + 100 + 36 + 9) / 64 = 289 / 32.
    // Rows 2 and 6 give 4 * (1 + 1/4) = 5.
    return frequency & 1 ? 289.0 / 32 : frequency & 2 ? 5 : 8;
  }

  // Has to run before mf and bias are used, and again for each new QP; dequant_mf does not depend
  // on it.
  void SetQp(int qp) {
    for (int i = 0; i < kSize; ++i) {
      // The integer division is intended: the step doubles once for every 6 QP, and qp % 6 picks
      // the row in between.
      const double step = dequant_mf[qp % 6][i] * std::exp2(qp / 6 - (side == 4 ? 4 : 6));
      mf[i] =
          static_cast<uint16_t>(std::lround(65536 * 64 / (Gain(i / side) * Gain(i % side) * step)));
      // Half a step before the shift by 16, so levels round to the nearest. For 4x4 at QP 24,
      // place 0 has step 160, mf = 4194304 / (16 * 160) = 1638 and bias = 20, and 20 * 1638 is
      // about 32768.
      bias[i] = static_cast<uint16_t>(32768 / mf[i]);
    }
  }

  alignas(32) int32_t dequant_mf[6][kSize];
  alignas(32) uint16_t mf[kSize];
  alignas(32) uint16_t bias[kSize];
};

int LargestError(const Macroblock& mb) {
  int largest = 0;
  for (int y = 0; y < 16; ++y) {
    for (int x = 0; x < 16; ++x) {
      largest =
          std::max(largest, std::abs(mb.fenc[y * FENC_STRIDE + x] - mb.fdec[y * FDEC_STRIDE + x]));
    }
  }
  return largest;
}

TEST(ResidualTest, QuantisedBlocksComeBackWithinTheStepOfTheirQp) {
  std::mt19937 random(3);
  // Spans -100 to 155, so on a prediction of 100 the source covers the full range from 0 to 255.
  const auto noise = [&](int, int) { return static_cast<int>(random() % 256) - 100; };
  const struct {
    int qp;
    int tolerance;
  } cases[] = {{8, 4}, {17, 9}, {24, 22}, {36, 90}};
  Scaling<4> scaling4;
  Scaling<8> scaling8;
  for (const auto& c : cases) {
    scaling4.SetQp(c.qp);
    scaling8.SetQp(c.qp);
    alignas(32) int16_t dct4[16][16];
    Macroblock mb = MakeMacroblock(noise);
    Kernels().dct.sub16x16_dct(dct4, mb.fenc, mb.fdec);
    for (int i = 0; i < 16; i += 4) {
      Kernels().quant.quant_4x4x4(dct4 + i, scaling4.mf, scaling4.bias);
    }
    for (auto& block : dct4) Kernels().quant.dequant_4x4(block, scaling4.dequant_mf, c.qp);
    // Adds to the prediction in place, so fdec becomes the reconstruction that is compared with
    // fenc. The 8x8 round needs a new macroblock for that reason.
    Kernels().dct.add16x16_idct(mb.fdec, dct4);
    EXPECT_LE(LargestError(mb), c.tolerance) << "4x4, QP " << c.qp;

    alignas(32) int16_t dct8[4][64];
    mb = MakeMacroblock(noise);
    Kernels().dct.sub16x16_dct8(dct8, mb.fenc, mb.fdec);
    for (auto& block : dct8) {
      Kernels().quant.quant_8x8(block, scaling8.mf, scaling8.bias);
      Kernels().quant.dequant_8x8(block, scaling8.dequant_mf, c.qp);
    }
    Kernels().dct.add16x16_idct8(mb.fdec, dct8);
    EXPECT_LE(LargestError(mb), c.tolerance) << "8x8, QP " << c.qp;
  }
}

TEST(ResidualTest, DcOfBlocksIsTransformedInTheOrderOfThePicture) {
  // Luma: block values that change from left to right leave only horizontal frequencies.
  alignas(32) int16_t dc[16];
  for (int i = 0; i < 16; ++i) dc[i] = static_cast<int16_t>(10 * (i % 4) * (i % 4));
  alignas(32) int16_t copy[16];
  std::copy_n(dc, 16, copy);
  Kernels().dct.dct4x4dc(dc);
  for (int i = 0; i < 16; ++i) EXPECT_EQ(i % 4 == 0, dc[i] != 0) << i;
  Kernels().dct.idct4x4dc(dc);
  // The transform applied twice multiplies by 16, and the forward one halves its result, which
  // leaves 8.
  for (int i = 0; i < 16; ++i) EXPECT_EQ(8 * copy[i], dc[i]) << i;

  // Chroma: sum, top - bottom, left - right, diagonal.
  const Macroblock mb =
      MakeMacroblock([](int x, int y) { return (x < 4 ? 1 : 2) * (y < 4 ? 1 : 3); });
  alignas(32) int16_t chroma[8];
  Kernels().dct.sub8x8_dct_dc(chroma, mb.fenc, mb.fdec);
  // The four block sums are 16, 32, 48 and 96. Their total is 192, top minus bottom 48 - 144, left
  // minus right 64 - 128, and the diagonal 16 - 32 - 48 + 96.
  EXPECT_EQ((std::vector<int16_t>{192, -96, -64, 32}), std::vector<int16_t>(chroma, chroma + 4));
  // The same from whole blocks, with 4:2:2.
  alignas(32) int16_t blocks[8][16] = {};
  for (int i = 0; i < 8; ++i) {
    blocks[i][0] = static_cast<int16_t>(16 * (i % 2 ? 2 : 1) * (i < 2 ? 1 : 3));
    // A marker: collecting the DC values has to clear them in the blocks but leave the other
    // coefficients alone.
    blocks[i][1] = 9;
  }
  alignas(32) int16_t from_samples[8];
  Kernels().dct.dct2x4dc(chroma, blocks);
  Kernels().dct.sub8x16_dct_dc(from_samples, mb.fenc, mb.fdec);
  EXPECT_TRUE(std::equal(chroma, chroma + 8, from_samples));
  EXPECT_EQ(0, blocks[7][0]);
  EXPECT_EQ(9, blocks[7][1]);
}

TEST(ResidualTest, DcOnlyBlocksAreAddedInPlaceAndClipped) {
  Macroblock mb = MakeMacroblock([](int, int) { return 0; });
  alignas(32) int16_t dc[16];
  for (int i = 0; i < 16; ++i)
    dc[i] = static_cast<int16_t>(64 * i - 33 * (i == 3) - 20000 * (i == 4));
  Kernels().dct.add16x16_idct_dc(mb.fdec, dc);
  EXPECT_EQ(101, mb.fdec[7]);                    // blocks follow each other row by row
  EXPECT_EQ(102, mb.fdec[FDEC_STRIDE * 3 + 8]);  // 159 / 64, rounded
  // Block 4 starts the second row of blocks. (256 - 20000 + 32) >> 6 = -308, and 100 - 308 is
  // clipped to 0.
  EXPECT_EQ(0, mb.fdec[FDEC_STRIDE * 4]);
  EXPECT_EQ(115, mb.fdec[FDEC_STRIDE * 15 + 15]);
}

TEST(ResidualTest, ScansFollowTheDiagonals) {
  alignas(32) int16_t dct[64];
  // Each coefficient holds its own place, so the scanned levels spell out the order of reading.
  std::iota(dct, dct + 64, 0);
  alignas(32) int16_t level[64];
  Kernels().zigzag.scan_4x4(level, dct);
  EXPECT_EQ((std::vector<int16_t>{0, 4, 1, 2, 5, 8, 12, 9, 6, 3, 7, 10, 13, 14, 11, 15}),
            std::vector<int16_t>(level, level + 16));
  Kernels().zigzag.scan_8x8(level, dct);
  EXPECT_EQ((std::vector<int16_t>{0, 8, 1, 2, 9, 16, 24, 17, 10, 3}),
            std::vector<int16_t>(level, level + 10));

  // Without a transform, the sample right of the first one comes second.
  Macroblock mb = MakeMacroblock([](int x, int y) { return x == 1 && y == 0 ? 5 : 0; });
  int16_t dc = 1;
  EXPECT_EQ(1, Kernels().zigzag.sub_scan_4x4ac(level, mb.fenc, mb.fdec, &dc));
  EXPECT_EQ(5, level[1]);
  EXPECT_EQ(0, dc);
  EXPECT_EQ(105, mb.fdec[1]);
  // The call before copied the source into fdec, so the same block now has no residual left.
  EXPECT_EQ(0, Kernels().zigzag.sub_scan_4x4(level, mb.fenc, mb.fdec));

  alignas(32) int16_t lists[64];
  std::fill_n(level, 64, int16_t{0});
  // Coefficients are dealt out to four lists in turn: 5 % 4 = 1 picks the list and 5 / 4 = 1 the
  // place in it. The counts of the lists go to nnz[0], [1], [8] and [9].
  level[5] = -3;
  uint8_t nnz[16] = {7, 7, 7, 7, 7, 7, 7, 7, 7, 7};
  Kernels().zigzag.interleave_8x8_cavlc(lists, level, nnz);
  EXPECT_EQ(-3, lists[16 + 1]);
  EXPECT_EQ((std::vector<uint8_t>{0, 1, 7, 7, 7, 7, 7, 7, 0, 0}),
            std::vector<uint8_t>(nnz, nnz + 10));
}

TEST(ResidualTest, LevelsAreWeighedByTheZerosBetweenThem) {
  // Each level of size 1 scores by the zeros right below it: 3 for none, 2 for two, 0 for eight or
  // more here. For places 2 and 5 that is 2 + 2 = 4. A larger level gives 9 at once.
  const struct {
    std::vector<std::pair<int, int>> levels;  // place, value
    int score;
  } cases[] = {{{}, 0},
               {{{0, 1}}, 3},
               {{{7, -2}}, 9},
               {{{15, 1}, {14, -1}}, 3},
               {{{2, 1}, {5, 1}}, 4},
               {{{0, 1}, {9, 1}}, 3}};
  for (const auto& c : cases) {
    alignas(32) int16_t dct[64] = {};
    for (const auto& [place, value] : c.levels) dct[place] = static_cast<int16_t>(value);
    EXPECT_EQ(c.score, Kernels().quant.decimate_score16(dct));
  }
  alignas(32) int16_t dct[64] = {};
  dct[0] = 100;
  dct[1] = 1;
  EXPECT_EQ(3, Kernels().quant.decimate_score15(dct));  // the first one does not count
  dct[0] = 0;
  dct[40] = -1;
  EXPECT_EQ(3, Kernels().quant.decimate_score64(dct));  // 0 for 38 zeros, 3 for 1

  alignas(32) int16_t levels[16] = {5, 0, 0, -1};
  h264_run_level_t run_level;
  EXPECT_EQ(2, Kernels().quant.coeff_level_run[2](levels, &run_level));
  EXPECT_EQ(3, run_level.last);
  // Bits 0 and 3 mark the places of the levels; the levels themselves are listed from the last one
  // backwards.
  EXPECT_EQ(9, run_level.mask);
  EXPECT_EQ(-1, run_level.level[0]);
  EXPECT_EQ(5, run_level.level[1]);
  // The first call starts after the 5 and finds 1 level, the second finds 2, hence 1 + 2 - 1. Both
  // write run_level, but only their counts are used.
  EXPECT_EQ(2, Kernels().quant.coeff_level_run[1](levels + 1, &run_level) +
                   Kernels().quant.coeff_level_run4(levels, &run_level) - 1);
}

TEST(ResidualTest, ChromaDcKeepsOnlyWhatShows) {
  // The shown DC is ((level * dmf >> 5) + 32) >> 6. With dmf 512, level 5 gives (80 + 32) >> 6 =
  // 1, and 2 is the smallest level that still does. With 2048, level 3 gives 3 and 2 would give 2,
  // so it stays. A result of 0 means that nothing shows.
  const struct {
    std::vector<int16_t> dc;
    int dmf;
    std::vector<int16_t> kept;
    int result;
  } cases[] = {{{1, 0, 0, 0}, 16, {1, 0, 0, 0}, 0},
               {{3, 0, 0, 0}, 2048, {3, 0, 0, 0}, 1},
               {{5, 0, 0, 0}, 512, {2, 0, 0, 0}, 1}};
  for (const auto& c : cases) {
    alignas(32) int16_t dc[4];
    std::copy(c.dc.begin(), c.dc.end(), dc);
    EXPECT_EQ(c.result, Kernels().quant.optimize_chroma_2x2_dc(dc, c.dmf));
    EXPECT_EQ(c.kept, std::vector<int16_t>(dc, dc + 4));
  }
}

}  // namespace
}  // namespace OrvanRTC
