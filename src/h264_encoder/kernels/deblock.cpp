// Plain edge filters and boundary strengths.
#include "h264_encoder/kernels/deblock.h"

#include <algorithm>
#include <cstdlib>

#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

// Filters block edges one line of samples at a time and works out how strongly the edges of a
// macroblock need it. The edge functions differ in their two steps, across the edge and along it;
// for each line they build a Line, ask IsSmooth, and let one of its filters write back.
// deblock_strength compares each 4x4 block with its left and upper neighbour. The table is first
// filled with these forms, and SSE2 forms then replace some of them.
uint8_t Clip(int value) { return static_cast<uint8_t>(std::clamp(value, 0, 255)); }

// One line of samples across an edge: q[0] lies behind it, `step` is the way from sample to sample.
class Line {
 public:
  // The two samples on each side are copied before anything is written, so the filters keep
  // working with the old values whatever order they write in. Samples further out are read by the
  // luma filters alone.
  Line(uint8_t* q, ptrdiff_t step)
      : q_(q), step_(step), p1_(q[-2 * step]), p0_(q[-step]), q0_(q[0]), q1_(q[step]) {}

  // The comparisons are strict, so an alpha or beta of 0 leaves the line as it is.
  bool IsSmooth(int alpha, int beta) const {
    return std::abs(p0_ - q0_) < alpha && std::abs(p1_ - p0_) < beta && std::abs(q1_ - q0_) < beta;
  }

  // With 10, 10, 10 | 14, 14, 14, beta 5 and tc0 1, mean is 12, p1 becomes 11 and q1 becomes 13.
  // tc has grown to 3, delta is (16 - 4 + 4) >> 3 = 2, and the line ends as 10, 11, 12, 12, 13,
  // 14.
  void FilterLuma(int beta, int tc0) {
    const int p2 = q_[-3 * step_];
    const int q2 = q_[2 * step_];
    const int mean = (p0_ + q0_ + 1) >> 1;
    int tc = tc0;
    if (std::abs(p2 - p0_) < beta) {
      q_[-2 * step_] = Clip(p1_ + std::clamp(((p2 + mean) >> 1) - p1_, -tc0, tc0));
      // A flat side allows the middle one more step, so samples at the edge can move even when tc0
      // is 0.
      ++tc;
    }
    if (std::abs(q2 - q0_) < beta) {
      q_[step_] = Clip(q1_ + std::clamp(((q2 + mean) >> 1) - q1_, -tc0, tc0));
      ++tc;
    }
    FilterMiddle(tc);
  }

  void FilterMiddle(int tc) {
    const int delta = std::clamp(((q0_ - p0_) * 4 + (p1_ - q1_) + 4) >> 3, -tc, tc);
    q_[-step_] = Clip(p0_ + delta);
    q_[0] = Clip(q0_ - delta);
  }

  void FilterLumaIntra(int alpha, int beta) {
    const bool small_step = std::abs(p0_ - q0_) < (alpha >> 2) + 2;
    // The second call gets p0_ and p1_ as saved, not as the first call has written them.
    FilterSideIntra(small_step, beta, q_ - step_, -step_, p0_, p1_, q0_, q1_);
    FilterSideIntra(small_step, beta, q_, step_, q0_, q1_, p0_, p1_);
  }

  void FilterChromaIntra() {
    // Weighted means of bytes stay in 0..255, so no clipping is needed; this also holds in
    // FilterSideIntra.
    q_[-step_] = static_cast<uint8_t>((2 * p1_ + p0_ + q1_ + 2) >> 2);
    q_[0] = static_cast<uint8_t>((2 * q1_ + q0_ + p1_ + 2) >> 2);
  }

 private:
  // a is the side that is written, from the edge outwards; b the other one.
  static void FilterSideIntra(bool small_step, int beta, uint8_t* side, ptrdiff_t step, int a0,
                              int a1, int b0, int b1) {
    // For the p side step is negative, so positive multiples lead away from the edge on both
    // sides. a2 and a3 must be read before side[2 * step] is written.
    const int a2 = side[2 * step];
    if (small_step && std::abs(a2 - a0) < beta) {
      const int a3 = side[3 * step];
      side[0] = static_cast<uint8_t>((a2 + 2 * a1 + 2 * a0 + 2 * b0 + b1 + 4) >> 3);
      side[step] = static_cast<uint8_t>((a2 + a1 + a0 + b0 + 2) >> 2);
      side[2 * step] = static_cast<uint8_t>((2 * a3 + 3 * a2 + a1 + a0 + b0 + 4) >> 3);
    } else {
      side[0] = static_cast<uint8_t>((2 * a1 + a0 + b1 + 2) >> 2);
    }
  }

  uint8_t* const q_;
  const ptrdiff_t step_;
  const int p1_;
  const int p0_;
  const int q0_;
  const int q1_;
};

// across: from sample to sample over the edge; along: from line to line.
void Luma(uint8_t* pix, ptrdiff_t across, ptrdiff_t along, int alpha, int beta,
          const int8_t tc[4]) {
  for (int i = 0; i < 16; ++i) {
    Line line(pix + i * along, across);
    // Four lines share an entry. Here -1 means no filtering and 0 still filters, while the chroma
    // loops skip 0 as well, since their limits are one higher.
    if (tc[i / 4] >= 0 && line.IsSmooth(alpha, beta)) line.FilterLuma(beta, tc[i / 4]);
  }
}

void LumaIntra(uint8_t* pix, ptrdiff_t across, ptrdiff_t along, int alpha, int beta) {
  for (int i = 0; i < 16; ++i) {
    Line line(pix + i * along, across);
    if (line.IsSmooth(alpha, beta)) line.FilterLumaIntra(alpha, beta);
  }
}

void VerticalLuma(uint8_t* pix, ptrdiff_t stride, int alpha, int beta, const int8_t tc[4]) {
  Luma(pix, 1, stride, alpha, beta, tc);
}
void HorizontalLuma(uint8_t* pix, ptrdiff_t stride, int alpha, int beta, const int8_t tc[4]) {
  Luma(pix, stride, 1, alpha, beta, tc);
}
void VerticalLumaIntra(uint8_t* pix, ptrdiff_t stride, int alpha, int beta) {
  LumaIntra(pix, 1, stride, alpha, beta);
}
void HorizontalLumaIntra(uint8_t* pix, ptrdiff_t stride, int alpha, int beta) {
  LumaIntra(pix, stride, 1, alpha, beta);
}

// U and V alternate, so a neighbour in a row is two bytes away.
template <int rows>
void VerticalChroma(uint8_t* pix, ptrdiff_t stride, int alpha, int beta, const int8_t tc[4]) {
  for (int i = 0; i < 2 * rows; ++i) {
    // i runs through U and V of a row before the next row. With 8 rows, i = 5 is V of row 2 and
    // takes tc[20 / 16] = tc[1], so an entry covers two rows; with 16 rows it covers four.
    Line line(pix + (i >> 1) * stride + (i & 1), 2);
    const int limit = tc[4 * i / (2 * rows)];
    if (limit > 0 && line.IsSmooth(alpha, beta)) line.FilterMiddle(limit);
  }
}

template <int rows>
void VerticalChromaIntra(uint8_t* pix, ptrdiff_t stride, int alpha, int beta) {
  for (int i = 0; i < 2 * rows; ++i) {
    Line line(pix + (i >> 1) * stride + (i & 1), 2);
    if (line.IsSmooth(alpha, beta)) line.FilterChromaIntra();
  }
}

void HorizontalChroma(uint8_t* pix, ptrdiff_t stride, int alpha, int beta, const int8_t tc[4]) {
  for (int i = 0; i < 16; ++i) {
    // A whole stride leads to the same component, so U and V need no care here. An entry covers
    // two pairs.
    Line line(pix + i, stride);
    if (tc[i / 4] > 0 && line.IsSmooth(alpha, beta)) line.FilterMiddle(tc[i / 4]);
  }
}

void HorizontalChromaIntra(uint8_t* pix, ptrdiff_t stride, int alpha, int beta) {
  for (int i = 0; i < 16; ++i) {
    Line line(pix + i, stride);
    if (line.IsSmooth(alpha, beta)) line.FilterChromaIntra();
  }
}

void deblock_strength(const uint8_t* non_zero_count, const int8_t (*ref)[40],
                      const int16_t (*mv)[40][2], uint8_t (*strength)[8][4], int mvy_limit,
                      int two_lists) {
  const auto moves_apart = [&](int list, int a, int b) {
    return ref[list][a] != ref[list][b] || std::abs(mv[list][a][0] - mv[list][b][0]) >= 4 ||
           std::abs(mv[list][a][1] - mv[list][b][1]) >= mvy_limit;
  };
  for (int direction = 0; direction < 2; ++direction) {
    const int across = direction ? 8 : 1;
    const int along = direction ? 1 : 8;
    for (int edge = 0; edge < 4; ++edge) {
      for (int i = 0; i < 4; ++i) {
        // Edge 0 compares with the entries to the left of or above the macroblock, so these must
        // be filled in too: for direction 1 and i = 2, block is 14 and other is 6.
        const int block = 12 + edge * across + i * along;
        const int other = block - across;
        const bool apart =
            moves_apart(0, block, other) || (two_lists && moves_apart(1, block, other));
        const bool coded = non_zero_count[block] || non_zero_count[other];
        // Coefficients outweigh motion: 2 if either block has some, otherwise 1 or 0. Strength 3
        // does not arise here.
        strength[direction][edge][i] = coded ? 2 : apart;
      }
    }
  }
}

}  // namespace

void h264_deblock_init(h264_deblock_function_t* table, CpuFeatures features) {
  *table = {};
  table->deblock_luma[0] = VerticalLuma;
  table->deblock_luma[1] = HorizontalLuma;
  table->deblock_chroma[1] = HorizontalChroma;
  table->deblock_h_chroma_420 = VerticalChroma<8>;
  table->deblock_h_chroma_422 = VerticalChroma<16>;
  table->deblock_luma_intra[0] = VerticalLumaIntra;
  table->deblock_luma_intra[1] = HorizontalLumaIntra;
  table->deblock_chroma_intra[1] = HorizontalChromaIntra;
  table->deblock_h_chroma_420_intra = VerticalChromaIntra<8>;
  table->deblock_h_chroma_422_intra = VerticalChromaIntra<16>;
  table->deblock_strength = deblock_strength;
  // This must come last, or the plain forms would overwrite the faster ones. The 4:2:2 entries
  // have no SSE2 form and stay plain.
  if (features & kCpuSse2) h264_deblock_init_sse2(table);
}

}  // namespace OrvanRTC
