// Which edges of a macroblock are filtered, and how strongly: rows of a frame, and a single
// macroblock under work.
#include <algorithm>
#include <cstring>

#include "h264_encoder/kernels/deblock.h"

namespace OrvanRTC {
namespace {

// Decides for each macroblock which edges to filter and passes thresholds and limits to the
// kernels in the slice's table. For a row of a frame, a MacroblockFilter finds the macroblock's
// samples, then takes the left edge, the inner vertical edges, the upper edge and the inner
// horizontal edges. Later edges read samples that earlier ones have changed, so this order and the
// walk from left to right affect the result. The single macroblock form filters inner edges alone
// and works out the strengths itself.
constexpr int kPartition16x16 = 16;
// With offsets from -12 to 12 and a QP from 0 to 51, indices run from 12 to 87, the last entry of
// the tables.
constexpr int kTableOffset = 24;

// Edges at this QP or below cannot change: their thresholds are 0 whatever the offsets do.
int SkippedQp(const h264_deblock_slice_t& slice) {
  // One threshold of 0 is enough to stop a filter, hence the smaller offset. Chroma can have a
  // higher QP than luma, so a positive index offset lowers the bound: offsets -2 and 4 with a
  // chroma offset of 3 give 15 + 2 - 3 = 14.
  return 15 - std::min(slice.alpha_c0_offset, slice.beta_offset) -
         std::max(0, slice.chroma_qp_index_offset);
}

// index is kept because the tc0 table is read with it later. It must stay declared before alpha,
// which is initialised from it.
struct Thresholds {
  Thresholds(const h264_deblock_slice_t& slice, int qp)
      : index(qp + slice.alpha_c0_offset + kTableOffset),
        alpha(h264_deblock_alpha_table[index]),
        beta(h264_deblock_beta_table[qp + slice.beta_offset + kTableOffset]) {}

  int index;
  int alpha;
  int beta;
};

// Chroma filters take a limit that is one higher, so that 0 marks what is not filtered.
void FilterEdge(const h264_deblock_slice_t& slice, h264_deblock_edge_t filter, uint8_t* pix,
                ptrdiff_t stride, const uint8_t strength[4], int qp, bool chroma) {
  uint32_t all;
  // Four strengths are tested for 0 in one comparison, whatever the byte order.
  std::memcpy(&all, strength, 4);
  const Thresholds thresholds(slice, qp);
  // The SSE2 kernels compare with the threshold minus 1 and would take every line for smooth at 0,
  // so thresholds of 0 have to stop here.
  if (all == 0 || thresholds.alpha == 0 || thresholds.beta == 0) return;
  int8_t tc[4];
  for (int i = 0; i < 4; ++i) {
    // Strength 0 gives -1, which luma passes on and chroma raises to 0.
    tc[i] = static_cast<int8_t>(h264_deblock_tc0_table[thresholds.index][strength[i]] + chroma);
  }
  filter(pix, stride, thresholds.alpha, thresholds.beta, tc);
}

void FilterIntraEdge(const h264_deblock_slice_t& slice, h264_deblock_intra_edge_t filter,
                     uint8_t* pix, ptrdiff_t stride, int qp) {
  const Thresholds thresholds(slice, qp);
  if (thresholds.alpha == 0 || thresholds.beta == 0) return;
  filter(pix, stride, thresholds.alpha, thresholds.beta);
}

// Holds references to the slice, frame and strengths, which must outlive it. The caller asks
// SameSlice first and hands the answers to Filter.
class MacroblockFilter {
 public:
  MacroblockFilter(const h264_deblock_slice_t& slice, const h264_deblock_frame_t& frame, int mb_x,
                   int mb_y, const h264_deblock_strength_t& strength)
      : slice_(slice), frame_(frame), strength_(strength), mb_(mb_y * frame.mb_stride + mb_x) {
    const int chroma_rows = slice.chroma_format == 1 ? 8 : 16;
    pix_[0] = frame.plane[0] + 16 * (mb_y * frame.stride[0] + mb_x);
    // A macroblock is 16 bytes wide in this plane with every format: 8 pairs of U and V, or 16
    // samples with 4:4:4.
    pix_[1] = frame.plane[1] + chroma_rows * mb_y * frame.stride[1] + 16 * mb_x;
    if (slice.chroma_format == 3) {
      pix_[2] = frame.plane[2] + 16 * (mb_y * frame.stride[2] + mb_x);
    }
  }

  void Filter(bool left, bool above, int skipped_qp) {
    const int qp = frame_.qp[mb_];
    // One 16x16 partition without coefficients has nothing inside that could differ, so its inner
    // edges are left out.
    const bool untouched =
        frame_.partition[mb_] == kPartition16x16 && frame_.cbp[mb_] == 0 && !IsIntra(mb_);
    // The QP bound holds for inner edges. Outer ones also depend on the neighbour's QP, so they
    // are left to the check of their thresholds.
    const bool inner = !untouched && qp > skipped_qp;
    if (left) FilterOuter(0, mb_ - 1);
    if (inner) FilterInner(0, qp);
    if (above) FilterOuter(1, mb_ - frame_.mb_stride);
    if (inner) FilterInner(1, qp);
  }

  // Reads the neighbour's slice entry, so with mode 2 the neighbour has to exist.
  bool SameSlice(int other) const {
    return slice_.disable_deblocking_filter_idc != 2 ||
           frame_.slice_table[mb_] == frame_.slice_table[other];
  }

  int index() const { return mb_; }

 private:
  bool IsIntra(int mb) const { return frame_.type[mb] >= 0 && frame_.type[mb] <= 3; }

  int ChromaQp(int qp) const { return slice_.chroma_qp_table[qp]; }

  // The edge to another macroblock, at the mean of both QPs.
  void FilterOuter(int direction, int other) {
    const int qp1 = frame_.qp[mb_];
    const int qp2 = frame_.qp[other];
    const int luma_qp = (qp1 + qp2 + 1) >> 1;
    // Both QPs are mapped to chroma before the mean is taken, because the mapping need not be
    // linear. Means round up: 30 and 33 give 32.
    const int chroma_qp = (ChromaQp(qp1) + ChromaQp(qp2) + 1) >> 1;
    const h264_deblock_function_t& loopf = *slice_.loopf;
    // One intra macroblock is enough for the strong filter, and the stored strengths of this edge
    // are then not looked at.
    if (IsIntra(mb_) || IsIntra(other)) {
      const auto luma = loopf.deblock_luma_intra[direction];
      FilterIntraEdge(slice_, luma, pix_[0], frame_.stride[0], luma_qp);
      if (slice_.chroma_format == 3) {
        FilterIntraEdge(slice_, luma, pix_[1], frame_.stride[1], chroma_qp);
        FilterIntraEdge(slice_, luma, pix_[2], frame_.stride[2], chroma_qp);
      } else {
        FilterIntraEdge(slice_, loopf.deblock_chroma_intra[direction], pix_[1], frame_.stride[1],
                        chroma_qp);
      }
      return;
    }
    FilterLuma(direction, 0, luma_qp, chroma_qp);
    if (slice_.chroma_format != 3) FilterChroma(direction, 0, 0, chroma_qp);
  }

  void FilterInner(int direction, int qp) {
    const int chroma_qp = ChromaQp(qp);
    for (int edge = 1; edge < 4; ++edge) {
      // With the 8x8 transform, edge 2 is the one luma edge left between transform blocks.
      if (edge == 2 || !frame_.transform_size[mb_]) FilterLuma(direction, edge, qp, chroma_qp);
      // 4:2:2 chroma has 16 rows, so it has inner horizontal edges at rows 4, 8 and 12, whatever
      // the luma transform is.
      if (slice_.chroma_format == 2 && direction == 1) {
        FilterChroma(direction, edge, 4 * edge, chroma_qp);
      } else if (slice_.chroma_format != 3 && edge == 2) {
        // Here chroma is 8 samples across the edges, so its one inner edge lies 4 in and takes the
        // strengths of luma edge 2.
        FilterChroma(direction, edge, 4, chroma_qp);
      }
    }
  }

  // With 4:4:4 all three planes are filtered as luma.
  void FilterLuma(int direction, int edge, int qp, int chroma_qp) {
    const int planes = slice_.chroma_format == 3 ? 3 : 1;
    for (int p = 0; p < planes; ++p) {
      const ptrdiff_t stride = frame_.stride[p];
      FilterEdge(slice_, slice_.loopf->deblock_luma[direction],
                 pix_[p] + 4 * edge * (direction ? stride : 1), stride, strength_[direction][edge],
                 p == 0 ? qp : chroma_qp, false);
    }
  }

  // The position counts rows, or pairs of U and V.
  void FilterChroma(int direction, int edge, int position, int qp) {
    const ptrdiff_t stride = frame_.stride[1];
    FilterEdge(slice_, slice_.loopf->deblock_chroma[direction],
               pix_[1] + position * (direction ? stride : 2), stride, strength_[direction][edge],
               qp, true);
  }

  const h264_deblock_slice_t& slice_;
  const h264_deblock_frame_t& frame_;
  const h264_deblock_strength_t& strength_;
  const int mb_;
  uint8_t* pix_[3] = {};
};

}  // namespace

void h264_frame_deblock_row(const h264_deblock_slice_t& slice, const h264_deblock_frame_t& frame,
                            const h264_mc_functions_t* mc, const h264_deblock_strength_t* strengths,
                            int mb_y) {
  const int skipped_qp = SkippedQp(slice);
  const ptrdiff_t chroma_rows = slice.chroma_format == 1 ? 8 : 16;
  for (int mb_x = 0; mb_x < frame.mb_width; ++mb_x) {
    mc->prefetch_fenc(frame.plane[0] + 16 * (mb_y * frame.stride[0] + mb_x), frame.stride[0],
                      frame.plane[1] + chroma_rows * mb_y * frame.stride[1] + 16 * mb_x,
                      frame.stride[1], mb_x);
    MacroblockFilter filter(slice, frame, mb_x, mb_y, strengths[mb_x]);
    // The position is tested first, so that SameSlice is not asked about a macroblock outside the
    // frame.
    filter.Filter(mb_x > 0 && filter.SameSlice(filter.index() - 1),
                  mb_y > 0 && filter.SameSlice(filter.index() - frame.mb_stride), skipped_qp);
  }
}

void h264_macroblock_deblock(const h264_deblock_slice_t& slice,
                             const h264_deblock_macroblock_t& mb) {
  // Luma coefficients alone count here, unlike in the row form, which looks at the whole cbp.
  const bool untouched = mb.partition == kPartition16x16 && mb.cbp_luma == 0 && !mb.intra;
  if (untouched || mb.qp <= SkippedQp(slice)) return;
  if (mb.intra) {
    for (int direction = 0; direction < 2; ++direction)
      std::memset(mb.strength[direction][1], 3, 12);
  } else {
    // The vertical limit is fixed at 4, and the second list is compared in B slices alone.
    slice.loopf->deblock_strength(mb.non_zero_count, mb.ref, mb.mv, mb.strength, 4, mb.b_slice);
  }
  const int planes = slice.chroma_format == 3 ? 3 : 1;
  for (int direction = 0; direction < 2; ++direction) {
    for (int edge = 1; edge < 4; ++edge) {
      if (edge != 2 && mb.transform_8x8) continue;
      for (int p = 0; p < planes; ++p) {
        FilterEdge(slice, slice.loopf->deblock_luma[direction],
                   mb.fdec[p] + 4 * edge * (direction ? FDEC_STRIDE : 1), FDEC_STRIDE,
                   mb.strength[direction][edge], p == 0 ? mb.qp : mb.chroma_qp, false);
      }
    }
  }
}

}  // namespace OrvanRTC
