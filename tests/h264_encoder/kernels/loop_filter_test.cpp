/*
 * Checks the deblocking filter by running whole random pictures through both the kernels and a
 * slow model that treats each line across an edge on its own. Picture holds the samples, the
 * macroblock data and the edge strengths; PlainFilter copies one colour out of it, so it must be
 * built before the kernels change the picture in place. Two further tests look at the filtering of
 * a single macroblock's inner edges and at how edge strengths are derived.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <vector>

#include "bordered_plane.h"
#include "h264_encoder/kernels/deblock.h"

namespace OrvanRTC {
namespace {

constexpr int kMbWidth = 5;
constexpr int kMbHeight = 4;
// One entry more than the picture is wide, so the last entry of each row in the macroblock arrays
// belongs to no macroblock.
constexpr int kMbStride = kMbWidth + 1;
constexpr int kP16x16 = 16;

struct Tables {
  Tables() {
    h264_mc_init(&mc, CpuInfo::Features());
    mc.prefetch_fenc = mc.prefetch_fenc_420;
    h264_deblock_init(&loopf, CpuInfo::Features());
    loopf.deblock_chroma[0] = loopf.deblock_h_chroma_420;
    loopf.deblock_chroma_intra[0] = loopf.deblock_h_chroma_420_intra;
  }
  h264_mc_functions_t mc;
  h264_deblock_function_t loopf;
};

// A picture with macroblocks of all kinds.
struct Picture {
  explicit Picture(int seed) : random(seed) {
    // Gives 1, 21, 41 or 61. With 1 the picture is flat; the higher values produce steps on both
    // sides of the filter's thresholds.
    const int contrast = 1 + seed % 4 * 20;
    luma.Fill([&] { return 100 + random() % contrast; });
    chroma.Fill([&] { return 90 + random() % contrast; });
    const auto offset = [&] { return static_cast<int>(random() % 13) * 2 - 12; };
    // The slice points to tables and chroma_qp inside this object, so a Picture must not be moved
    // once built. chroma_qp is filled only afterwards, which is fine because just its address is
    // taken here.
    slice = {.loopf = &tables.loopf,
             .disable_deblocking_filter_idc = seed % 3 == 0 ? 2 : 0,
             .alpha_c0_offset = seed % 2 ? offset() : 0,
             .beta_offset = seed % 2 ? offset() : 0,
             .chroma_qp_index_offset = static_cast<int>(random() % 9) - 4,
             .chroma_format = 1,
             .chroma_qp_table = chroma_qp};
    for (int i = 0; i < 52; ++i) {
      // Up to 29 the value is kept, above that it rises more slowly: index 40 gives 34 and 51
      // gives 39.
      const int index = std::clamp(i + slice.chroma_qp_index_offset, 0, 51);
      chroma_qp[i] = static_cast<uint8_t>(index < 30 ? index : 29 + (index - 29) * 10 / 22);
    }
    for (int mb = 0; mb < kMbStride * kMbHeight; ++mb) {
      type[mb] = static_cast<int8_t>(random() % 8);
      qp[mb] = static_cast<int8_t>(random() % 52);
      cbp[mb] = static_cast<int16_t>(random() % 3);
      partition[mb] = random() % 2 ? kP16x16 : 13;
      transform_size[mb] = random() % 2;
      // The second slice starts at entry 9, which is row 1, column 3. It begins in the middle of a
      // row, so both left and upper edges lie between slices.
      slice_table[mb] = mb > kMbStride + 2;
      for (uint8_t& value : reinterpret_cast<uint8_t(&)[64]>(strength[mb])) {
        value = random() % 4;
      }
      // One vector and nothing coded: no inner edge has a strength.
      if (IsUntouched(mb)) {
        // Twelve bytes are the four strengths of each of edges 1 to 3; edge 0 borders on another
        // macroblock and keeps its values.
        std::memset(strength[mb][0][1], 0, 12);
        std::memset(strength[mb][1][1], 0, 12);
      }
    }
  }

  bool IsIntra(int mb) const { return type[mb] < 4; }
  bool IsUntouched(int mb) const {
    return !IsIntra(mb) && partition[mb] == kP16x16 && cbp[mb] == 0;
  }

  h264_deblock_frame_t Frame() {
    return {.plane = {luma.origin(), chroma.origin(), nullptr},
            .stride = {luma.stride(), chroma.stride(), 0},
            .mb_width = kMbWidth,
            .mb_stride = kMbStride,
            .type = type,
            .qp = qp,
            .cbp = cbp,
            .partition = partition,
            .transform_size = transform_size,
            .slice_table = slice_table};
  }

  std::mt19937 random;
  Tables tables;
  BorderedPlane<> luma{16 * kMbWidth, 16 * kMbHeight};
  BorderedPlane<> chroma{16 * kMbWidth, 8 * kMbHeight};
  uint8_t chroma_qp[52];
  h264_deblock_slice_t slice;
  int8_t type[kMbStride * kMbHeight];
  int8_t qp[kMbStride * kMbHeight];
  int16_t cbp[kMbStride * kMbHeight];
  uint8_t partition[kMbStride * kMbHeight];
  uint8_t transform_size[kMbStride * kMbHeight];
  int16_t slice_table[kMbStride * kMbHeight];
  h264_deblock_strength_t strength[kMbStride * kMbHeight];
};

// The filter as the standard tells it: every edge of a plane of one colour, sample by sample, with
// nothing skipped ahead.
class PlainFilter {
 public:
  PlainFilter(Picture& picture, int plane) : picture_(picture), chroma_(plane > 0) {
    const int scale = chroma_ ? 2 : 1;
    width_ = 16 * kMbWidth / scale;
    for (int y = 0; y < 16 * kMbHeight / scale; ++y) {
      for (int x = 0; x < width_; ++x) {
        // Planes 1 and 2 are interleaved in the picture, so they take the even and the odd bytes
        // of each row.
        samples_.push_back(chroma_ ? picture.chroma.at(2 * x + plane - 1, y)
                                   : picture.luma.at(x, y));
      }
    }
  }

  // The order is part of the result, as later edges read samples that earlier ones have changed:
  // macroblocks row by row, and in each the vertical edges before the horizontal ones. The samples
  // are filtered in place, so a second call would filter them twice.
  std::vector<int> Run() {
    for (int mb_y = 0; mb_y < kMbHeight; ++mb_y) {
      for (int mb_x = 0; mb_x < kMbWidth; ++mb_x) {
        for (int direction = 0; direction < 2; ++direction) {
          for (int edge = 0; edge < 4; ++edge) FilterEdge(mb_x, mb_y, direction, edge);
        }
      }
    }
    return samples_;
  }

 private:
  void FilterEdge(int mb_x, int mb_y, int direction, int edge) {
    const int mb = mb_y * kMbStride + mb_x;
    // For the first macroblock of a row or column this index is meaningless; the check for the
    // picture's border returns before it is used.
    const int other = edge > 0 ? mb : direction ? mb - kMbStride : mb - 1;
    if (edge == 0) {
      if ((direction ? mb_y : mb_x) == 0) return;
      if (picture_.slice.disable_deblocking_filter_idc == 2 &&
          picture_.slice_table[mb] != picture_.slice_table[other]) {
        return;
      }
    } else if (chroma_ ? edge != 2 : picture_.transform_size[mb] && edge != 2) {
      // Inner edges exist only where transform blocks meet. With 8x8 transforms that is just the
      // middle one, and the same holds for chroma, whose edge 2 lies 4 samples into its 8.
      return;
    }
    const int size = chroma_ ? 8 : 16;
    const bool strong = edge == 0 && (picture_.IsIntra(mb) || picture_.IsIntra(other));
    const auto qp = [&](int i) -> int {
      return chroma_ ? picture_.chroma_qp[picture_.qp[i]] : picture_.qp[i];
    };
    // Chroma maps each macroblock's value through the table before averaging, not after. The mean
    // is rounded up: 30 and 33 give 32. Both offsets are then added to this mean, and each sum is
    // clamped on its own.
    const int mean_qp = (qp(mb) + qp(other) + 1) >> 1;
    const int index = std::clamp(mean_qp + picture_.slice.alpha_c0_offset, 0, 51);
    alpha_ = h264_deblock_alpha_table[24 + index];
    beta_ = h264_deblock_beta_table[24 + std::clamp(mean_qp + picture_.slice.beta_offset, 0, 51)];
    for (int i = 0; i < size; ++i) {
      // Each strength covers a quarter of the edge, four samples of luma or two of chroma.
      // Strength 4 comes only from an intra macroblock at an outer edge.
      const int strength = strong ? 4 : picture_.strength[mb][direction][edge][4 * i / size];
      if (strength == 0) continue;
      const int along = i;
      const int across = edge * size / 4;
      const int x = mb_x * size + (direction ? along : across);
      const int y = mb_y * size + (direction ? across : along);
      FilterLine(&samples_[y * width_ + x], direction ? width_ : 1, strength,
                 strength < 4 ? h264_deblock_tc0_table[24 + index][strength] : 0);
    }
  }

  void FilterLine(int* q, int step, int strength, int tc0) const {
    const int p0 = q[-step];
    const int p1 = q[-2 * step];
    const int p2 = chroma_ ? 0 : q[-3 * step];
    const int q0 = q[0];
    const int q1 = q[step];
    const int q2 = chroma_ ? 0 : q[2 * step];
    // A large step is taken for picture content and left alone. With alpha_ at 0 nothing passes,
    // since no difference is below 0.
    if (std::abs(p0 - q0) >= alpha_ || std::abs(p1 - p0) >= beta_ || std::abs(q1 - q0) >= beta_) {
      return;
    }
    const bool ap = !chroma_ && std::abs(p2 - p0) < beta_;
    const bool aq = !chroma_ && std::abs(q2 - q0) < beta_;
    if (strength == 4) {
      const bool flat = std::abs(p0 - q0) < (alpha_ >> 2) + 2;
      // Each input is read before the first write, because the q side below still needs the old p0
      // and p1.
      const int p3 = chroma_ ? 0 : q[-4 * step];
      const int q3 = chroma_ ? 0 : q[3 * step];
      // Three samples change on a side only if that side is smooth and the step small; with alpha_
      // 40 it must be under 12. Otherwise, and for chroma in any case, only the sample next to the
      // edge changes.
      if (ap && flat) {
        q[-step] = (p2 + 2 * p1 + 2 * p0 + 2 * q0 + q1 + 4) >> 3;
        q[-2 * step] = (p2 + p1 + p0 + q0 + 2) >> 2;
        q[-3 * step] = (2 * p3 + 3 * p2 + p1 + p0 + q0 + 4) >> 3;
      } else {
        q[-step] = (2 * p1 + p0 + q1 + 2) >> 2;
      }
      if (aq && flat) {
        q[0] = (p1 + 2 * p0 + 2 * q0 + 2 * q1 + q2 + 4) >> 3;
        q[step] = (p0 + q0 + q1 + q2 + 2) >> 2;
        q[2 * step] = (2 * q3 + 3 * q2 + q1 + q0 + p0 + 4) >> 3;
      } else {
        q[0] = (2 * q1 + q0 + p1 + 2) >> 2;
      }
      return;
    }
    const int tc = chroma_ ? tc0 + 1 : tc0 + ap + aq;
    // Both sides move towards each other by the same amount. For 100 100 | 108 108 it is (32 - 8 +
    // 4) >> 3 = 3; with tc0 = 1 and both sides smooth tc is 3 as well, and the edge becomes 103 |
    // 105.
    const int delta = std::clamp(((q0 - p0) * 4 + (p1 - q1) + 4) >> 3, -tc, tc);
    q[-step] = std::clamp(p0 + delta, 0, 255);
    q[0] = std::clamp(q0 - delta, 0, 255);
    const int mean = (p0 + q0 + 1) >> 1;
    // Moves p1 towards the average of p2 and the mean of the old p0 and q0, so the result stays
    // within 0 to 255 without a clip.
    if (ap) q[-2 * step] = p1 + std::clamp((p2 + mean - 2 * p1) >> 1, -tc0, tc0);
    if (aq) q[step] = q1 + std::clamp((q2 + mean - 2 * q1) >> 1, -tc0, tc0);
  }

  Picture& picture_;
  bool chroma_;
  int width_;
  std::vector<int> samples_;
  int alpha_ = 0;
  int beta_ = 0;
};

TEST(LoopFilterTest, FramesAreFilteredAsTheStandardTells) {
  for (int seed = 0; seed < 200; ++seed) {
    Picture picture(seed);
    // All three colours have to be finished before the loop below filters the picture itself.
    const std::vector<int> expected[3] = {PlainFilter(picture, 0).Run(),
                                          PlainFilter(picture, 1).Run(),
                                          PlainFilter(picture, 2).Run()};
    for (int mb_y = 0; mb_y < kMbHeight; ++mb_y) {
      h264_frame_deblock_row(picture.slice, picture.Frame(), &picture.tables.mc,
                             picture.strength + mb_y * kMbStride, mb_y);
    }
    for (int i = 0; i < 256 * kMbWidth * kMbHeight; ++i) {
      const int x = i % (16 * kMbWidth);
      const int y = i / (16 * kMbWidth);
      ASSERT_EQ(expected[0][i], picture.luma.at(x, y)) << "seed " << seed << ", " << x << "," << y;
    }
    for (int i = 0; i < 64 * kMbWidth * kMbHeight; ++i) {
      const int x = i % (8 * kMbWidth);
      const int y = i / (8 * kMbWidth);
      ASSERT_EQ(expected[1][i], picture.chroma.at(2 * x, y)) << "seed " << seed;
      ASSERT_EQ(expected[2][i], picture.chroma.at(2 * x + 1, y)) << "seed " << seed;
    }
  }
}

TEST(LoopFilterTest, MacroblocksUnderWorkHaveOnlyTheirInnerEdgesFiltered) {
  const Tables tables;
  const uint8_t chroma_qp[52] = {};
  const h264_deblock_slice_t slice = {.loopf = &tables.loopf,
                                      .disable_deblocking_filter_idc = 0,
                                      .alpha_c0_offset = 0,
                                      .beta_offset = 0,
                                      .chroma_qp_index_offset = 0,
                                      .chroma_format = 1,
                                      .chroma_qp_table = chroma_qp};
  uint8_t non_zero_count[40] = {};
  int8_t ref[2][40] = {};
  int16_t mv[2][40][2] = {};
  mv[0][12 + 2 + 8][1] = 4;  // the block in row 1, column 2 moves on its own
  const struct {
    bool intra;
    int partition;
    int qp;
    bool transform_8x8;
    std::vector<int> columns;  // of row 4..7 that change
  } cases[] = {{true, kP16x16, 30, false, {3, 4, 7, 8, 11, 12}},
               {true, kP16x16, 30, true, {7, 8}},
               {true, kP16x16, 15, false, {}},
               {false, kP16x16, 30, false, {}},
               {false, 13, 30, false, {7, 8, 11, 12}}};
  for (const auto& c : cases) {
    alignas(32) uint8_t block[20 * FDEC_STRIDE];
    // Stripes four samples wide put a step of 4 on each vertical edge, which is filtered at qp 30
    // but not at 15. The block that moves on its own has its sides at columns 8 and 12, hence 7,
    // 8, 11 and 12 for partition 13; as a single 16x16 partition the macroblock is skipped in
    // spite of it.
    for (int i = 0; i < 20 * FDEC_STRIDE; ++i) block[i] = i % 32 / 4 % 2 ? 104 : 100;
    uint8_t* const fdec = block + 2 * FDEC_STRIDE;
    h264_deblock_strength_t strength = {};
    h264_macroblock_deblock(slice, {.fdec = {fdec, nullptr, nullptr},
                                    .intra = c.intra,
                                    .partition = c.partition,
                                    .cbp_luma = 0,
                                    .qp = c.qp,
                                    .chroma_qp = c.qp,
                                    .transform_8x8 = c.transform_8x8,
                                    .b_slice = false,
                                    .non_zero_count = non_zero_count,
                                    .ref = ref,
                                    .mv = mv,
                                    .strength = strength});
    std::vector<int> changed;
    // Column 0 is looked at as well and would pass the filter below, so a change at the outer left
    // edge would make the test fail.
    for (int x = 0; x < 16; ++x) {
      if (fdec[5 * FDEC_STRIDE + x] != (x / 4 % 2 ? 104 : 100)) changed.push_back(x);
    }
    std::vector<int> middle;  // next to an edge; stronger filters reach further
    for (const int x : changed) {
      if (x % 4 == 0 || x % 4 == 3) middle.push_back(x);
    }
    EXPECT_EQ(c.columns, middle) << c.intra << c.partition << c.qp << c.transform_8x8;
  }
}

TEST(LoopFilterTest, StrengthComesFromCoefficientsReferencesAndVectors) {
  const Tables tables;
  const auto strengths = [&](auto change, int two_lists) {
    uint8_t non_zero_count[40] = {};
    int8_t ref[2][40] = {};
    int16_t mv[2][40][2] = {};
    change(non_zero_count, ref, mv);
    h264_deblock_strength_t strength = {};
    // The indices of strength are direction, edge and position along the edge. The 4 is the
    // vertical distance, in quarter samples, from which vectors count as different.
    tables.loopf.deblock_strength(non_zero_count, ref, mv, strength, 4, two_lists);
    // Around the block in column 1, row 2: its left, right, upper and lower edge.
    return std::vector<int>{strength[0][1][2], strength[0][2][2], strength[1][2][1],
                            strength[1][3][1]};
  };
  using Nnz = uint8_t(&)[40];
  using Ref = int8_t(&)[2][40];
  using Mv = int16_t(&)[2][40][2];
  constexpr int block = 12 + 1 + 2 * 8;
  const std::vector<int> none = {0, 0, 0, 0};
  const std::vector<int> ones = {1, 1, 1, 1};
  const std::vector<int> twos = {2, 2, 2, 2};
  EXPECT_EQ(twos, strengths([](Nnz nnz, Ref, Mv) { nnz[block] = 16; }, 0));
  EXPECT_EQ(ones, strengths([](Nnz, Ref ref, Mv) { ref[0][block] = 1; }, 0));
  EXPECT_EQ(none, strengths([](Nnz, Ref, Mv mv) { mv[0][block][0] = 3; }, 0));
  EXPECT_EQ(ones, strengths([](Nnz, Ref, Mv mv) { mv[0][block][0] = -4; }, 0));
  // The low byte of 512 is zero, so a difference cut down to eight bits would be missed here.
  EXPECT_EQ(ones, strengths([](Nnz, Ref, Mv mv) { mv[0][block][1] = 512; }, 0));
  EXPECT_EQ(none, strengths([](Nnz, Ref, Mv mv) { mv[1][block][1] = 9; }, 0));
  // The same vector in the second list, ignored in the line above, counts once two_lists is set.
  EXPECT_EQ(ones, strengths([](Nnz, Ref, Mv mv) { mv[1][block][1] = 9; }, 1));
}

}  // namespace
}  // namespace OrvanRTC
