// The tables of all macroblocks, and the working copy of one with its neighbourhood.
#include "h264_encoder/macroblock/macroblock_cache.h"

#include <algorithm>
#include <cstdlib>

#include "h264_encoder/common/table_layout.h"
#include "h264_encoder/macroblock/encode.h"
#include "h264_encoder/macroblock/frames.h"
#include "h264_encoder/macroblock/prediction.h"
#include "system_wrappers/aligned_malloc.h"

namespace OrvanRTC {
namespace {

// A value apart from the flags 0 and 1, so that an absent neighbour isn't taken for one without
// levels.
constexpr uint8_t kNoNeighbour = 0x80;  // of coefficient flags
// The cache has rows of 8 entries and the macroblock's first block is entry 12, so the row above
// it is 4 to 7. Entry 3 is above left and entry 8 above right; the left neighbours come just
// before the rows that start at 12, 20, 28 and 36.
constexpr int kLumaBottomRow = 4;       // Entry above the macroblock's first block.
constexpr int kTopLeft = 3;
constexpr int kTopRight = 8;
constexpr int kLeft[4] = {11, 19, 27, 35};

// Where a macroblock's table entry has the blocks of its right column.
constexpr int kRightColumnModes[4] = {4, 5, 6, 3};  // of the 8 that prediction keeps
// Flags are stored in raster order, as SaveFlags writes them: entry 4 * row + 3.
constexpr int kRightColumnLuma[4] = {3, 7, 11, 15};

// Cache rows of the two chroma planes: the row above them is 4..7 in a plane of 40 entries.
constexpr int kPlaneEntries = 40;

void Copy4(void* dst, const void* src) { std::memcpy(dst, src, 4); }
void Fill4(void* dst, uint8_t value) { std::memset(dst, value, 4); }

// Runs twice: with a null block to learn the size, then with the real one to set the pointers.
// Both runs must take the same tables in the same order, so nothing that a condition here depends
// on may change in between.
size_t LayOut(h264_t* h, uint8_t* block) {
  TableLayout layout(block);
  h264_mb_t& mb = h->mb;
  const auto mbs = static_cast<size_t>(mb.i_mb_count);
  layout.Take(&mb.qp, mbs);
  layout.Take(&mb.cbp, mbs);
  layout.Take(&mb.mb_transform_size, mbs);
  layout.Take(&mb.slice_table, mbs);
  layout.Take(&mb.intra4x4_pred_mode, mbs);
  layout.Take(&mb.non_zero_count, mbs);
  layout.Take(&mb.chroma_pred_mode, mbs);
  layout.Take(&mb.mvd[0], mbs);
  // The second list's differences and the direct flags have tables only when B pictures are
  // allowed; other code must not touch them in P pictures.
  if (h->param.i_bframe) {
    layout.Take(&mb.mvd[1], mbs);
    layout.Take(&mb.skipbp, mbs);
  }
  for (int list = 0; list < 2; ++list) {
    mb.i_max_ref[list] = h264_max_references(h->param, list);
    // That of the first reference lives in the reconstruction.
    for (int ref = !list; ref < mb.i_max_ref[list]; ++ref) {
      // One entry more than there are macroblocks, to make room for the step forward below.
      layout.Take(&mb.mvr[list][ref], mbs + 1);
      if (mb.mvr[list][ref]) ++mb.mvr[list][ref];  // Entry -1 is zero.
    }
  }
  // A second one is weighted where a reference stands in the list twice.
  // Two planes of 4:2:2 chroma take as much.
  const bool two =
      h->param.analyse.i_weighted_pred == H264_WEIGHTED_SMART || mb.i_chroma_format == CHROMA_422;
  layout.Take(&mb.p_weight_buf, (two ? 2 : 1) * h264_frame_luma_size(h));
  // Of unfiltered rows, 32 samples beyond the picture are read on the right and 16 on the left.
  constexpr size_t kBorder = 64;
  // Two rows are enough: row y is saved under y & 1, and the row after it reads the other parity.
  for (int parity = 0; parity < 2; ++parity) {
    for (int plane = 0; plane < 3; ++plane) {
      uint8_t** const row = &h->intra_border_backup[parity][plane];
      // Interleaved chroma needs as much as luma, 8 samples of U and 8 of V per macroblock. A
      // picture 80 macroblocks wide takes 1280 + 128 = 1408 samples.
      layout.Take(row, 16 * static_cast<size_t>(mb.i_mb_width) + 2 * kBorder);
      // The pointer goes to the first sample of the picture, so that x - 1 is valid at x = 0. With
      // a null block there is nothing to move.
      if (*row) *row += kBorder;
    }
    layout.Take(&h->deblock_strength[parity], static_cast<size_t>(mb.i_mb_width));
  }
  // h264_half_samples_filter_row hands this to the filter as 16-bit values; 80 macroblocks give
  // room for 1376 of them.
  layout.Take(&h->scratch_buffer, sizeof(int16_t) * (16 * static_cast<size_t>(mb.i_mb_width) + 96));
  return layout.Size();
}

// Whether a neighbour may be used: in the slice, and for intra prediction. Its type, for the caller
// to keep.
int SeeNeighbour(h264_mb_t* mb, int slice, bool constrained_intra, int xy, uint32_t bit) {
  // Marks that the neighbour lies in the picture, whatever its slice. The loop filter goes by this
  // one, prediction and entropy coding by the stricter masks below.
  mb->i_neighbour_frame |= bit;
  const int type = mb->type[xy];
  if (mb->slice_table[xy] == slice) {
    mb->i_neighbour |= bit;
    // With constrained intra prediction an inter neighbour stays usable for contexts and vectors,
    // but not for intra samples.
    if (!constrained_intra || is_intra(type)) mb->i_neighbour_intra |= bit;
  }
  return type;
}

void FindNeighbours(h264_t* h) {
  h264_mb_t& mb = h->mb;
  // Cut to 15 bits just as h264_macroblock_cache_save stores it, so the two compare equal and
  // neither can be the -1 of an entry not yet written.
  const int slice = mb.i_slice & INT16_MAX;
  const bool constrained = h->pps.b_constrained_intra_pred;
  mb.i_neighbour = mb.i_neighbour_intra = mb.i_neighbour_frame = 0;
  // Absent neighbours keep -1 as position and type; the masks have to be asked before a position
  // is used as an index.
  mb.i_mb_left_xy = mb.i_mb_top_xy = mb.i_mb_topleft_xy = mb.i_mb_topright_xy = -1;
  mb.i_mb_type_left = mb.i_mb_type_top = mb.i_mb_type_topleft = mb.i_mb_type_topright = -1;
  if (mb.i_mb_x > 0) {
    mb.i_mb_left_xy = mb.i_mb_xy - 1;
    mb.i_mb_type_left = SeeNeighbour(&mb, slice, constrained, mb.i_mb_left_xy, MB_LEFT);
  }
  // The first row has a left neighbour at most.
  if (mb.i_mb_y == 0) return;
  mb.i_mb_top_xy = mb.i_mb_xy - mb.i_mb_stride;
  mb.i_mb_type_top = SeeNeighbour(&mb, slice, constrained, mb.i_mb_top_xy, MB_TOP);
  if (mb.i_mb_x > 0) {
    mb.i_mb_topleft_xy = mb.i_mb_top_xy - 1;
    mb.i_mb_type_topleft = SeeNeighbour(&mb, slice, constrained, mb.i_mb_topleft_xy, MB_TOPLEFT);
  }
  // The last column has nothing above right.
  if (mb.i_mb_x < mb.i_mb_width - 1) {
    mb.i_mb_topright_xy = mb.i_mb_top_xy + 1;
    mb.i_mb_type_topright = SeeNeighbour(&mb, slice, constrained, mb.i_mb_topright_xy, MB_TOPRIGHT);
  }
}

void LoadTopFlags(h264_mb_t* mb) {
  const uint8_t* const nnz = mb->non_zero_count[mb->i_mb_top_xy];
  uint8_t* const cached = mb->cache.non_zero_count + kLumaBottomRow;
  // Raster entries 12 to 15 are the bottom row of luma blocks.
  Copy4(cached, nnz + 12);
  // Chroma of 4:2:0 has two rows of blocks, the lower one from entry 4. With 4:2:2 and 4:4:4 there
  // are four, the last from entry 12.
  const int last_row = mb->chroma_v_shift ? 4 : 12;
  Copy4(cached + kPlaneEntries, nnz + 16 + last_row);
  Copy4(cached + 2 * kPlaneEntries, nnz + 32 + last_row);
}

void LoadLeftFlags(h264_mb_t* mb) {
  const uint8_t* const nnz = mb->non_zero_count[mb->i_mb_left_xy];
  uint8_t* const cached = mb->cache.non_zero_count;
  for (int i = 0; i < 4; ++i) cached[kLeft[i]] = nnz[kRightColumnLuma[i]];
  const int rows = 4 >> mb->chroma_v_shift;
  // The right column is 1 where chroma is two blocks wide. In 4:2:0, row 1 of plane 1 comes from
  // entry 16 + 4 + 1 = 21.
  const int column = mb->chroma_h_shift ? 1 : 3;
  for (int plane = 1; plane < 3; ++plane) {
    for (int i = 0; i < rows; ++i)
      cached[kLeft[i] + plane * kPlaneEntries] = nnz[16 * plane + 4 * i + column];
  }
}

// Needs the masks and types from FindNeighbours. Each side is filled either from the tables or
// with the marks of an absent neighbour, so nothing remains from the macroblock before.
void LoadModesAndFlags(h264_t* h) {
  h264_mb_t& mb = h->mb;
  h264_mb_cache_t& cache = mb.cache;
  const bool left = mb.i_neighbour & MB_LEFT;
  const bool top = mb.i_neighbour & MB_TOP;
  if (top) {
    cache.i_cbp_top = mb.cbp[mb.i_mb_top_xy];
    Copy4(cache.intra4x4_pred_mode + kLumaBottomRow, mb.intra4x4_pred_mode[mb.i_mb_top_xy]);
    LoadTopFlags(&mb);
  } else {
    cache.i_cbp_top = -1;
    // Bytes of 0xff read as mode -1, the same mark as on the left.
    Fill4(cache.intra4x4_pred_mode + kLumaBottomRow, 0xff);
    for (int plane = 0; plane < 3; ++plane) {
      Fill4(cache.non_zero_count + kLumaBottomRow + plane * kPlaneEntries, kNoNeighbour);
    }
  }
  if (left) {
    cache.i_cbp_left = mb.cbp[mb.i_mb_left_xy];
    const int8_t* const modes = mb.intra4x4_pred_mode[mb.i_mb_left_xy];
    // The mode table keeps 8 entries per macroblock: the bottom row in 0 to 3, then the upper
    // three of the right column in 4 to 6. The corner block serves both, hence the index 3 at the
    // end.
    for (int i = 0; i < 4; ++i) cache.intra4x4_pred_mode[kLeft[i]] = modes[kRightColumnModes[i]];
    LoadLeftFlags(&mb);
  } else {
    cache.i_cbp_left = -1;
    for (const int entry : kLeft) {
      cache.intra4x4_pred_mode[entry] = -1;
      for (int plane = 0; plane < 3; ++plane) {
        cache.non_zero_count[entry + plane * kPlaneEntries] = kNoNeighbour;
      }
    }
  }
  // How many of the two neighbours use the 8x8 transform, 0 to 2.
  cache.i_neighbour_transform_size = (left && mb.mb_transform_size[mb.i_mb_left_xy]) +
                                     (top && mb.mb_transform_size[mb.i_mb_top_xy]);
  // Counts neighbours that are there and not skipped, 0 to 2; an absent one adds nothing, just
  // like a skipped one.
  cache.i_neighbour_skip =
      (left && !is_skip(mb.i_mb_type_left)) + (top && !is_skip(mb.i_mb_type_top));
}

void CopyColumn(uint8_t* dst, const uint8_t* src, int height) {
  for (int y = 0; y < height; ++y) dst[y * FDEC_STRIDE] = src[y * FDEC_STRIDE];
}

// Relies on macroblocks being loaded from left to right, and on running before anything is
// predicted: the left columns are taken from what the last macroblock left in the working buffer.
void LoadSamples(h264_t* h) {
  h264_mb_t& mb = h->mb;
  h264_mb_pic_t& pic = mb.pic;
  const int x = 16 * mb.i_mb_x;
  const int chroma_rows = 16 >> mb.chroma_v_shift;
  for (int i = 0; i < h->fenc->i_plane; ++i) {
    const ptrdiff_t stride = h->fenc->i_stride[i];
    // The horizontal offset is x for chroma as well, since 8 interleaved pairs fill 16 bytes. With
    // 4:4:4 chroma_rows is 16, so the rows agree too.
    pic.p_fenc_plane[i] = h->fenc->plane[i] + (i ? chroma_rows : 16) * mb.i_mb_y * stride + x;
  }
  pic.i_stride[0] = h->fenc->i_stride[0];
  pic.i_stride[1] = h->fenc->i_stride[1];

  // The left neighbour is the macroblock before, whose samples still lie here. The row above comes
  // as it was before the loop filter.
  uint8_t* const* const above = h->intra_border_backup[~mb.i_mb_y & 1];
  const int planes = h->fenc->i_plane == 3 ? 3 : 1;
  for (int i = 0; i < planes; ++i) {
    h->mc.copy[PIXEL_16x16](pic.p_fenc[i], FENC_STRIDE, pic.p_fenc_plane[i], pic.i_stride[0], 16);
    CopyColumn(pic.p_fdec[i] - 1, pic.p_fdec[i] + 15, 16);
    // 16 samples above and 8 above right. In the last column the extra 8 come from the border of
    // the backup row.
    std::memcpy(pic.p_fdec[i] - FDEC_STRIDE, above[i] + x, 24);
    pic.p_fdec[i][-FDEC_STRIDE - 1] = above[i][x - 1];
  }
  if (planes == 3) return;
  h->mc.load_deinterleave_chroma_fenc(pic.p_fenc[1], pic.p_fenc_plane[1], pic.i_stride[1],
                                      chroma_rows);
  CopyColumn(pic.p_fdec[1] - 1, pic.p_fdec[1] + 7, chroma_rows);
  CopyColumn(pic.p_fdec[2] - 1, pic.p_fdec[2] + 7, chroma_rows);
  // The backup has the planes side by side, not interleaved: 8 samples of U, then 8 of V for each
  // macroblock, as SaveSamples writes them.
  std::memcpy(pic.p_fdec[1] - FDEC_STRIDE, above[1] + x, 8);
  std::memcpy(pic.p_fdec[2] - FDEC_STRIDE, above[1] + x + 8, 8);
  // The macroblock before has U at x - 16 to x - 9 and V at x - 8 to x - 1, so these are the last
  // samples of each.
  pic.p_fdec[1][-FDEC_STRIDE - 1] = above[1][x - 9];
  pic.p_fdec[2][-FDEC_STRIDE - 1] = above[1][x - 1];
}

void LoadReferences(h264_t* h) {
  h264_mb_t& mb = h->mb;
  const ptrdiff_t luma_offset = ptrdiff_t{16} * mb.i_mb_y * mb.pic.i_stride[0] + 16 * mb.i_mb_x;
  const ptrdiff_t chroma_offset =
      ptrdiff_t{16 >> mb.chroma_v_shift} * mb.i_mb_y * mb.pic.i_stride[1] + 16 * mb.i_mb_x;
  for (int list = 0; list < 2; ++list) {
    for (int i = 0; i < mb.pic.i_fref[list]; ++i) {
      const h264_frame_t* const reference = h->fref[list][i];
      uint8_t** const planes = mb.pic.p_fref[list][i];
      // Entry 0 is the samples themselves, 1 to 3 the half-sample planes. Those pointers may be
      // null while another frame holds the shared set, so h264_half_samples_restore has to come
      // first.
      for (int k = 0; k < 4; ++k) planes[k] = reference->filtered[k] + luma_offset;
      if (mb.i_chroma_format != CHROMA_444) {
        planes[4] = reference->plane[1] + chroma_offset;
        continue;
      }
      // With 4:4:4 chroma is filtered like luma: entries 4 to 7 are U, 8 to 11 are V. For k = 5
      // that is filtered_chroma[1][1] in entry 9.
      for (int k = 0; k < 8; ++k)
        planes[4 + k] = reference->filtered_chroma[k / 4][k % 4] + luma_offset;
    }
  }
  // Plane 0 of each list 0 reference once more, replaced by its weighted copy where the slice has
  // a luma weight for it.
  for (int i = 0; i < mb.pic.i_fref[0]; ++i) {
    mb.pic.p_fref_w[i] =
        h->sh.weight[i][0].weight_fn ? h->fenc->weighted[i] + luma_offset : mb.pic.p_fref[0][i][0];
  }
}

void LoadTopVectors(h264_mb_t* mb, int list) {
  // References are kept per 8x8 block and vectors per 4x4 block, so the row above is 2 * y - 1 in
  // one table and 4 * y - 1 in the other.
  const int8_t* const ref = mb->ref[list] + (2 * mb->i_mb_y - 1) * mb->i_b8_stride + 2 * mb->i_mb_x;
  const int16_t(*const mv)[2] =
      mb->mv[list] + (4 * mb->i_mb_y - 1) * mb->i_b4_stride + 4 * mb->i_mb_x;
  int8_t* const cached = mb->cache.ref[list] + kLumaBottomRow;
  // Each reference covers two entries of the cache, which has one per 4x4 block.
  cached[0] = cached[1] = ref[0];
  cached[2] = cached[3] = ref[1];
  std::memcpy(mb->cache.mv[list][kLumaBottomRow], mv, 4 * sizeof(*mv));
}

void LoadLeftVectors(h264_mb_t* mb, int list) {
  for (int i = 0; i < 4; ++i) {
    // i / 2 picks the 8x8 row: entries 0 and 1 use the upper reference, 2 and 3 the lower one.
    mb->cache.ref[list][kLeft[i]] = mb->ref[list][mb->i_b8_xy - 1 + i / 2 * mb->i_b8_stride];
    h264_copy_mv(mb->cache.mv[list][kLeft[i]], mb->mv[list][mb->i_b4_xy - 1 + i * mb->i_b4_stride]);
  }
}

void LoadVectors(h264_t* h, int list) {
  h264_mb_t& mb = h->mb;
  h264_mb_cache_t& cache = mb.cache;
  const int16_t(*const mv)[2] = mb.mv[list] + mb.i_b4_xy - mb.i_b4_stride;
  const int8_t* const ref = mb.ref[list] + mb.i_b8_xy - mb.i_b8_stride;
  constexpr int16_t kZero[2] = {};
  const bool topleft = mb.i_neighbour & MB_TOPLEFT;
  // -2 means that the neighbour can't be used, unlike -1, which SaveVectors writes for an intra
  // block that is there but has no reference.
  cache.ref[list][kTopLeft] = topleft ? ref[-1] : -2;
  h264_copy_mv(cache.mv[list][kTopLeft], topleft ? mv[-1] : kZero);
  const bool topright = mb.i_neighbour & MB_TOPRIGHT;
  // Two 8x8 blocks, or four 4x4 blocks, from this macroblock's left edge is the first one of the
  // next macroblock.
  cache.ref[list][kTopRight] = topright ? ref[2] : -2;
  h264_copy_mv(cache.mv[list][kTopRight], topright ? mv[4] : kZero);

  uint8_t(*const mvd)[2] = cache.mvd[list];
  if (mb.i_neighbour & MB_TOP) {
    LoadTopVectors(&mb, list);
    // The stored differences begin with the bottom row: four pairs of bytes.
    std::memcpy(mvd[kLumaBottomRow], mb.mvd[list][mb.i_mb_top_xy], 8);
  } else {
    // As a signed byte 0xfe is -2.
    Fill4(cache.ref[list] + kLumaBottomRow, 0xfe);
    std::memset(cache.mv[list][kLumaBottomRow], 0, 16);
    std::memset(mvd[kLumaBottomRow], 0, 8);
  }
  if (mb.i_neighbour & MB_LEFT) {
    LoadLeftVectors(&mb, list);
    const uint8_t(*const stored)[2] = mb.mvd[list][mb.i_mb_left_xy];
    // Differences are stored in the same 8-entry layout as the modes, so the same indices find the
    // right column.
    for (int i = 0; i < 4; ++i) std::memcpy(mvd[kLeft[i]], stored[kRightColumnModes[i]], 2);
  } else {
    for (const int entry : kLeft) {
      cache.ref[list][entry] = -2;
      h264_copy_mv(cache.mv[list][entry], kZero);
      std::memset(mvd[entry], 0, 2);
    }
  }
}

// Where neighbours take their references from others, as arithmetic coding wants to know.
void LoadSkippedBlocks(h264_mb_t* mb) {
  // One bit per 8x8 block. An absent neighbour gives 0 for all.
  const int left = mb->i_neighbour & MB_LEFT ? mb->skipbp[mb->i_mb_left_xy] : 0;
  const int top = mb->i_neighbour & MB_TOP ? mb->skipbp[mb->i_mb_top_xy] : 0;
  for (int i = 0; i < 4; ++i) {
    // The left neighbour touches with its blocks 1 and 3, the upper one with 2 and 3. A left value
    // of 8 sets the lower two entries and leaves the upper two at 0.
    mb->cache.skip[kLeft[i]] = (left >> (1 + i / 2 * 2)) & 1;
    mb->cache.skip[kLumaBottomRow + i] = (top >> (2 + i / 2)) & 1;
  }
}

// Bit n is set where 8x8 block n is direct. The sub-partitions are read for B_8x8 alone, since
// they mean nothing for other types.
uint8_t SkippedBlocks(const h264_mb_t& mb) {
  if (mb.i_type == B_SKIP || mb.i_type == B_DIRECT) return 0xf;
  uint8_t blocks = 0;
  for (int i = 0; mb.i_type == B_8x8 && i < 4; ++i)
    blocks |= static_cast<uint8_t>((mb.i_sub_partition[i] == D_DIRECT_8x8) << i);
  return blocks;
}

// Which neighbours each block has at the time when it is coded. Those that never change are set
// with the slice.
void FindBlockNeighbours(h264_mb_t* mb) {
  // Goes by the intra mask, as the result is for intra prediction.
  const uint32_t have = mb->i_neighbour_intra;
  // Blocks 1 and 4 lie on the top edge away from the corners, so the macroblock above supplies all
  // three upper neighbours.
  const uint32_t above = have & MB_TOP ? uint32_t{MB_TOP | MB_TOPLEFT | MB_TOPRIGHT} : 0;
  const uint32_t first =
      (have & (MB_LEFT | MB_TOP | MB_TOPLEFT)) | (have & MB_TOP ? uint32_t{MB_TOPRIGHT} : 0);
  // Blocks 2, 8 and 10 are on the left edge below the first row: above and above right are inside
  // the macroblock, while left and above left both belong to the left one.
  const uint32_t left_edge =
      MB_TOP | MB_TOPRIGHT | (have & MB_LEFT ? uint32_t{MB_LEFT | MB_TOPLEFT} : 0);
  // Block 5 is in the upper right corner; it alone, with 8x8 block 1, depends on the macroblock
  // above right.
  const uint32_t top_right =
      MB_LEFT | (have & MB_TOPRIGHT) | (have & MB_TOP ? uint32_t{MB_TOP | MB_TOPLEFT} : 0);
  mb->i_neighbour8[0] = mb->i_neighbour4[0] = first;
  mb->i_neighbour4[1] = mb->i_neighbour4[4] = MB_LEFT | above;
  mb->i_neighbour8[2] = mb->i_neighbour4[2] = mb->i_neighbour4[8] = mb->i_neighbour4[10] =
      left_edge;
  mb->i_neighbour8[1] = mb->i_neighbour4[5] = top_right;
}

void SaveSamples(h264_t* h) {
  const h264_mb_t& mb = h->mb;
  const h264_mb_pic_t& pic = mb.pic;
  const int x = 16 * mb.i_mb_x;
  uint8_t* const* const backup = h->intra_border_backup[mb.i_mb_y & 1];
  const ptrdiff_t stride = h->fdec->i_stride[0];
  const int planes = h->fdec->i_plane == 3 ? 3 : 1;
  for (int i = 0; i < planes; ++i) {
    // The bottom row is kept as it is before the loop filter, because intra prediction of the row
    // below needs it unfiltered.
    std::memcpy(backup[i] + x, pic.p_fdec[i] + 15 * FDEC_STRIDE, 16);
    h->mc.copy[PIXEL_16x16](h->fdec->plane[i] + 16 * mb.i_mb_y * stride + x, stride, pic.p_fdec[i],
                            FDEC_STRIDE, 16);
  }
  if (planes == 3) return;
  const int rows = 16 >> mb.chroma_v_shift;
  std::memcpy(backup[1] + x, pic.p_fdec[1] + (rows - 1) * FDEC_STRIDE, 8);
  std::memcpy(backup[1] + x + 8, pic.p_fdec[2] + (rows - 1) * FDEC_STRIDE, 8);
  h->mc.store_interleave_chroma(h->fdec->plane[1] + rows * mb.i_mb_y * stride + x, stride,
                                pic.p_fdec[1], pic.p_fdec[2], rows);
}

// Writes the layout that LoadModesAndFlags reads: bottom row first, then blocks 5, 7 and 13 of the
// right column.
void SaveModes(h264_t* h) {
  h264_mb_t& mb = h->mb;
  int8_t* const saved = mb.intra4x4_pred_mode[mb.i_mb_xy];
  const int8_t* const modes = mb.cache.intra4x4_pred_mode;
  if (mb.i_type == I_4x4 || mb.i_type == I_8x8) {
    Copy4(saved, modes + h264_scan8[10]);
    saved[4] = modes[h264_scan8[5]];
    saved[5] = modes[h264_scan8[7]];
    saved[6] = modes[h264_scan8[13]];
  } else {
    // Macroblocks without 4x4 modes count as DC for their neighbours. Under constrained intra
    // prediction an inter macroblock gets -1 instead, as if it weren't there.
    const bool hidden = h->pps.b_constrained_intra_pred && !is_intra(mb.i_type);
    std::memset(saved, hidden ? -1 : int{I_PRED_4x4_DC}, 8);
  }
  const bool has_mode = is_intra(mb.i_type) && mb.i_type != I_PCM;
  mb.chroma_pred_mode[mb.i_mb_xy] =
      static_cast<int8_t>(has_mode ? h264_mb_chroma_pred_mode_fix[mb.i_chroma_pred_mode] : 0);
}

void SaveFlags(h264_mb_t* mb) {
  uint8_t* const saved = mb->non_zero_count[mb->i_mb_xy];
  const uint8_t* const flags = mb->cache.non_zero_count;
  // From cache rows of 8 entries to raster rows of 4.
  for (int row = 0; row < 4; ++row) Copy4(saved + 4 * row, flags + H264_SCAN8_0 + 8 * row);
  const int rows = 4 >> mb->chroma_v_shift;
  for (int plane = 1; plane < 3; ++plane) {
    for (int row = 0; row < rows; ++row) {
      Copy4(saved + 16 * plane + 4 * row, flags + H264_SCAN8_0 + kPlaneEntries * plane + 8 * row);
    }
  }
}

void SaveVectors(h264_mb_t* mb, int list) {
  int8_t* const ref = mb->ref[list] + mb->i_b8_xy;
  int16_t(*const mv)[2] = mb->mv[list] + mb->i_b4_xy;
  const bool intra = is_intra(mb->i_type);
  for (int i = 0; i < 4; ++i) {
    // All four 4x4 blocks of an 8x8 block share a reference, so the first one, in coding order 4 *
    // i, speaks for them.
    ref[(i & 1) + (i >> 1) * mb->i_b8_stride] =
        intra ? int8_t{-1} : mb->cache.ref[list][h264_scan8[4 * i]];
    int16_t(*const row)[2] = mv + i * mb->i_b4_stride;
    if (intra) {
      // Intra macroblocks write zeros too, so that the vectors of an earlier picture in this
      // frame's tables don't reach a neighbour.
      std::memset(row, 0, 16);
    } else {
      std::memcpy(row, mb->cache.mv[list][H264_SCAN8_0 + 8 * i], 16);
    }
  }

  uint8_t(*const saved)[2] = mb->mvd[list][mb->i_mb_xy];
  const uint8_t(*const mvd)[2] = mb->cache.mvd[list];
  // These types send no vector difference, and the contexts of later macroblocks must see zero.
  if (intra || is_skip(mb->i_type) || mb->i_type == B_DIRECT) {
    std::memset(saved, 0, 16);
  } else {
    std::memcpy(saved, mvd[h264_scan8[10]], 8);
    std::memcpy(saved[4], mvd[h264_scan8[5]], 2);
    std::memcpy(saved[5], mvd[h264_scan8[7]], 2);
    std::memcpy(saved[6], mvd[h264_scan8[13]], 2);
  }
}

// The loop filter wants to know whether two blocks come from the same picture. What it has seen is
// saved already.
void JoinDuplicates(h264_mb_t* mb) {
  // Replaces each index by the first one with the same picture order count: counts 8, 4, 8 give
  // the table 0, 1, 0. Negative marks stay as they are.
  int8_t* const ref = mb->cache.ref[0];
  const auto join = [mb, ref](int entry) {
    if (ref[entry] >= 0) ref[entry] = mb->deblock_ref_table[ref[entry]];
  };
  // Neighbours are translated as well, or the two sides of an edge would be numbered differently.
  for (int i = 0; i < 4; ++i) {
    join(kLumaBottomRow + i);
    join(kLeft[i]);
  }
  for (int i = 0; i < 16; ++i) join(h264_scan8[i]);
}

// Variable-length codes count the levels of an 8x8 block in four parts. The loop filter wants to
// know whether the block has any.
void JoinCounts(h264_mb_t* mb) {
  uint8_t* const count = mb->cache.non_zero_count;
  // Of the four parts from the first on, in rows of `stride`.
  const auto any = [](const uint8_t* first, int stride) {
    return static_cast<uint8_t>((first[0] | first[1] | first[stride] | first[stride + 1]) != 0);
  };
  // The cache holds just the nearest row of the neighbour, so its whole 8x8 blocks are read from
  // the table, from raster row 2 on. Entries 0 and 1 join blocks 8, 9, 12 and 13.
  if ((mb->i_neighbour_frame & MB_TOP) && mb->mb_transform_size[mb->i_mb_top_xy]) {
    const uint8_t* const above = mb->non_zero_count[mb->i_mb_top_xy] + 8;
    for (int i = 0; i < 4; ++i) count[kLumaBottomRow + i] = any(above + (i & 2), 4);
  }
  // Likewise columns 2 and 3 of the left macroblock; 4 * (i & 2) is 0 for the upper two entries
  // and 8 for the lower two.
  if ((mb->i_neighbour_frame & MB_LEFT) && mb->mb_transform_size[mb->i_mb_left_xy]) {
    const uint8_t* const left = mb->non_zero_count[mb->i_mb_left_xy] + 2;
    for (int i = 0; i < 4; ++i) count[kLeft[i]] = any(left + 4 * (i & 2), 4);
  }
  if (!mb->b_transform_8x8) return;
  for (int i8 = 0; i8 < 4; ++i8) {
    uint8_t* const first = &count[h264_scan8[4 * i8]];
    // The joined value is worked out before any of the four is overwritten.
    first[0] = first[1] = first[8] = first[9] = any(first, 8);
  }
}

// The nearer reference counts for more, and takes the smaller part of a movement.
void WeighDistances(h264_t* h, int ref0, int ref1) {
  const int first = h->fref[0][ref0]->i_poc;
  // Both distances are counted from the list 0 reference and kept within a signed byte, which
  // bounds the arithmetic below.
  const int way = std::clamp(h->fref[1][ref1]->i_poc - first, -128, 127);
  const int here = std::clamp(h->fdec->i_poc - first, -128, 127);
  int16_t* const factor = &h->mb.dist_scale_factor[ref0][ref1];
  int16_t* const weight = &h->mb.bipred_weight[ref0][ref1];
  *factor = 256;
  *weight = 32;
  // References at the same distance can't be scaled, and would divide by zero; they keep the full
  // vector and equal weights.
  if (way == 0) return;
  // With references at 0 and 8 and this picture at 2, the inverse is 16388 / 8 = 2048, the factor
  // (4096 + 32) >> 6 = 64 and the weight 64 - 16 = 48: the nearer reference gets three quarters.
  const int inverse = (16384 + std::abs(way) / 2) / way;
  *factor = static_cast<int16_t>(std::clamp((here * inverse + 32) >> 6, -1024, 1023));
  const int second = *factor >> 2;
  // Outside this range, or without weighted biprediction, the weight stays at 32, one half.
  if (h->pps.b_weighted_bipred && second >= -64 && second <= 128)
    *weight = static_cast<int16_t>(64 - second);
}

// Returns the first match, which is what makes duplicates in the list share one index; -1 when the
// picture isn't in the list.
int FindInList0(const h264_t* h, int i_poc) {
  for (int i = 0; i < h->i_ref[0]; ++i) {
    if (h->fref[0][i]->i_poc == i_poc) return i;
  }
  return -1;
}

// What the references of this picture, and those of the next one, mean to it.
void InitReferences(h264_t* h) {
  h264_mb_t& mb = h->mb;
  h264_frame_t* const fdec = h->fdec;
  for (int i = 0; i < h->i_ref[0]; ++i) {
    // Kept with the frame, for the time when it is the first reference of list 1 itself and the
    // loop at the end reads these counts.
    fdec->i_ref_poc[i] = h->fref[0][i]->i_poc;
    mb.deblock_ref_table[i] = static_cast<int8_t>(FindInList0(h, fdec->i_ref_poc[i]));
    for (int k = 0; k < h->i_ref[1]; ++k) WeighDistances(h, i, k);
  }
  if (h->i_ref[1] == 0) return;
  const h264_frame_t* const next = h->fref[1][0];
  // Turns the reference indices of that frame into ours, by picture order count; -1 where we have
  // no such reference.
  for (int i = 0; i < next->i_ref[0]; ++i)
    mb.map_col_to_list0[i] = static_cast<int8_t>(FindInList0(h, next->i_ref_poc[i]));
}

}  // namespace

// The macroblock counts, chroma format and parameters must be set before, as the sizes follow from
// them. On failure the base is null.
int h264_macroblock_cache_allocate(h264_t* h) {
  h264_mb_t& mb = h->mb;
  mb.i_mb_stride = mb.i_mb_width;
  mb.i_b8_stride = 2 * mb.i_mb_width;
  mb.i_b4_stride = 4 * mb.i_mb_width;
  const size_t size = LayOut(h, nullptr);
  mb.base = static_cast<uint8_t*>(h264_malloc(size));
  if (!mb.base) return -1;
  std::memset(mb.base, 0, size);
  LayOut(h, mb.base);
  // No slice has this number, so no macroblock is taken for a neighbour before it is saved.
  std::fill_n(mb.slice_table, mb.i_mb_count, int16_t{-1});

  h264_mb_pic_t& pic = mb.pic;
  pic.p_fenc[0] = pic.fenc_buf;
  pic.p_fenc[1] = pic.fenc_buf + 16 * FENC_STRIDE;
  // Two rows are left free: the sample above left is at -FDEC_STRIDE - 1, which falls at the end
  // of row 0. Luma ends with row 17, row 18 is the one above chroma, and chroma starts at 19.
  pic.p_fdec[0] = pic.fdec_buf + 2 * FDEC_STRIDE;
  pic.p_fdec[1] = pic.fdec_buf + 19 * FDEC_STRIDE;
  const bool apart = mb.i_chroma_format == CHROMA_444;
  // With 4:4:4 the planes are stacked, in the reconstruction with a spare row for the samples
  // above. Otherwise U and V lie side by side, there 16 apart so that V has room for its left
  // column.
  pic.p_fenc[2] = pic.p_fenc[1] + (apart ? 16 * FENC_STRIDE : 8);
  pic.p_fdec[2] = pic.p_fdec[1] + (apart ? 17 * FDEC_STRIDE : 16);
  return 0;
}

void h264_macroblock_cache_free(h264_t* h) {
  // All tables from LayOut are parts of this one block and go with it.
  aligned_free(h->mb.base);
  h->mb.base = nullptr;
}

void h264_macroblock_slice_init(h264_t* h) {
  h264_mb_t& mb = h->mb;
  h264_frame_t* const fdec = h->fdec;
  // Vectors, references and types are written straight into the reconstruction's own tables, so
  // they stay with the frame when it becomes a reference.
  mb.mv[0] = fdec->mv[0];
  mb.mv[1] = fdec->mv[1];
  mb.ref[1] = fdec->ref[1];
  mb.mvr[0][0] = fdec->mv16x16;
  mb.ref[0] = fdec->ref[0];
  mb.type = fdec->mb_type;
  mb.partition = fdec->mb_partition;

  fdec->i_ref[0] = h->i_ref[0];
  // Entries that no load fills must read as unavailable.
  std::memset(mb.cache.ref, -2, sizeof(mb.cache.ref));
  if (h->i_ref[0] > 0) {
    const int distance = fdec->i_poc - h->fref[0][0]->i_poc;
    // 256 divided by the distance, rounded: a distance of 2 gives 257 / 2 = 128. The first
    // reference must have another picture order count, as the distance is the divisor.
    fdec->inv_ref_poc = static_cast<int16_t>((256 + distance / 2) / distance);
  }
  InitReferences(h);

  constexpr uint32_t kAll = MB_LEFT | MB_TOP | MB_TOPLEFT | MB_TOPRIGHT;
  constexpr uint32_t kNoTopRight = MB_LEFT | MB_TOP | MB_TOPLEFT;
  // These blocks have all their neighbours inside the macroblock, already coded.
  for (const int block : {6, 9, 12, 14}) mb.i_neighbour4[block] = kAll;
  // Above right of these is a block coded later, as 6 is for 3, or the next macroblock, as for 7.
  for (const int block : {3, 7, 11, 13, 15}) mb.i_neighbour4[block] = kNoTopRight;
  mb.i_neighbour8[3] = kNoTopRight;
}

void h264_macroblock_thread_init(h264_t* h) {
  h264_mb_t& mb = h->mb;
  mb.i_me_method = h->param.analyse.i_me_method;
  mb.i_subpel_refine = h->param.analyse.i_subpel_refine;
  const bool both = h->sh.i_type == SLICE_TYPE_B;
  // What these levels add to the ones below comes a level later in B pictures.
  if (both && (mb.i_subpel_refine == 6 || mb.i_subpel_refine == 8)) --mb.i_subpel_refine;
  // Compared after the level was lowered for B pictures: 6 has become 5 there, which also keeps it
  // below the 6 that the psychovisual measure asks for.
  mb.b_chroma_me = h->param.analyse.b_chroma_me && h->sh.i_type != SLICE_TYPE_I &&
                   mb.i_subpel_refine >= (both ? 9 : 5);
  const bool measures = h->param.analyse.b_psy && mb.i_subpel_refine >= 6;
  // Fixed point with 256 for 1.0; the trellis strength below has 64 for 1.0.
  mb.i_psy_rd = measures ? static_cast<int>(h->param.analyse.f_psy_rd * 256 + 0.5f) : 0;
  const bool keeps_detail = h->param.analyse.b_psy && h->param.analyse.i_trellis;
  mb.i_psy_trellis =
      keeps_detail ? static_cast<int>(h->param.analyse.f_psy_trellis * 64 + 0.5f) : 0;
  mb.b_dct_decimate = both || (h->param.analyse.b_dct_decimate && h->sh.i_type != SLICE_TYPE_I);
  mb.i_mb_prev_xy = -1;
}

void h264_macroblock_cache_load(h264_t* h, int mb_x, int mb_y) {
  h264_mb_t& mb = h->mb;
  mb.i_mb_x = mb_x;
  mb.i_mb_y = mb_y;
  mb.i_mb_xy = mb_y * mb.i_mb_stride + mb_x;
  // A macroblock has two rows of 8x8 blocks and four of 4x4 blocks. With 10 macroblocks in a row,
  // the one at 3, 2 gets 2 * (40 + 3) = 86 and 4 * (80 + 3) = 332.
  mb.i_b8_xy = 2 * (mb_y * mb.i_b8_stride + mb_x);
  mb.i_b4_xy = 4 * (mb_y * mb.i_b4_stride + mb_x);
  // Comes before the loads, which go by its masks, positions and types.
  FindNeighbours(h);
  // Points into the table of this row, so the strengths need no copy when the macroblock is saved.
  mb.cache.deblock_strength = h->deblock_strength[mb_y & 1][mb_x];
  LoadModesAndFlags(h);
  LoadSamples(h);
  h->mc.prefetch_fenc(mb.pic.p_fenc_plane[0], mb.pic.i_stride[0], mb.pic.p_fenc_plane[1],
                      mb.pic.i_stride[1], mb_x);
  if (h->sh.i_type != SLICE_TYPE_I) {
    LoadReferences(h);
    LoadVectors(h, 0);
    if (h->sh.i_type == SLICE_TYPE_B) {
      LoadVectors(h, 1);
      LoadSkippedBlocks(&mb);
    }
    // Predicted from the neighbours' vectors, so these have to be loaded.
    h264_mb_predict_mv_pskip(h, mb.cache.pskip_mv);
  }
  FindBlockNeighbours(&mb);
}

void h264_macroblock_cache_save(h264_t* h) {
  h264_mb_t& mb = h->mb;
  const int xy = mb.i_mb_xy;
  SaveSamples(h);
  // Neighbours needn't tell the two apart by type; the transform size has a table of its own.
  mb.type[xy] = static_cast<int8_t>(mb.i_type == I_8x8 ? I_4x4 : mb.i_type);
  mb.slice_table[xy] = static_cast<int16_t>(mb.i_slice & INT16_MAX);
  mb.partition[xy] = static_cast<uint8_t>(is_intra(mb.i_type) ? D_16x16 : mb.i_partition);
  mb.i_mb_prev_xy = xy;
  SaveModes(h);

  if (mb.i_type == I_PCM) {
    // The loop filter takes it for the best there is; the next macroblock goes on from the last QP.
    mb.i_last_dqp = 0;
    mb.i_qp = mb.i_last_qp;
    mb.qp[xy] = 0;
  } else {
    // The QP is set to the last one plus the difference that is sent, so that it is the one a
    // decoder arrives at, and the next macroblock starts from it.
    mb.i_last_dqp = h264_macroblock_qp_delta(h);
    mb.i_qp = mb.i_last_qp + mb.i_last_dqp;
    mb.qp[xy] = static_cast<int8_t>(mb.i_qp);
    mb.i_last_qp = mb.i_qp;
  }

  SaveFlags(&mb);
  // Without luma levels the transform flag isn't sent and a decoder assumes 4x4. I_8x8 is the
  // exception, as its flag is sent regardless.
  if (mb.i_cbp_luma == 0 && mb.i_type != I_8x8) mb.b_transform_8x8 = 0;
  mb.mb_transform_size[xy] = static_cast<uint8_t>(mb.b_transform_8x8);
  if (h->sh.i_type != SLICE_TYPE_I) SaveVectors(&mb, 0);
  if (h->sh.i_type == SLICE_TYPE_B) {
    SaveVectors(&mb, 1);
    mb.skipbp[xy] = SkippedBlocks(mb);
  }
}

// Runs after h264_macroblock_cache_save, since it overwrites the cached neighbours, references and
// counts.
void h264_macroblock_deblock_strength(h264_t* h) {
  h264_mb_t& mb = h->mb;
  uint8_t(*const strength)[8][4] = mb.cache.deblock_strength;
  if (is_intra(mb.i_type)) {
    // Inner edges 1 to 3 in both directions; edge 0 isn't written here.
    std::memset(strength[0][1], 3, 3 * 4);
    std::memset(strength[1][1], 3, 3 * 4);
    return;
  }
  // With the 8x8 transform all edges that are left carry coefficients on both sides; tall chroma
  // has more edges. With 4:4:4 the levels may be those of U or V.
  const int enough = 0xf >> mb.chroma_v_shift;
  if (mb.b_transform_8x8 && mb.i_chroma_format != CHROMA_444 &&
      (mb.i_cbp_luma & enough) == enough) {
    std::memset(strength[0], 2, 5 * 4);
    std::memset(strength[1], 2, 5 * 4);
    return;
  }
  // Neighbours of other slices count here.
  const int lists = h->sh.i_type == SLICE_TYPE_B ? 2 : 1;
  // Neighbours that are in the picture but in another slice. They were loaded as absent for coding
  // and are now read from the tables.
  const uint32_t changed = mb.i_neighbour_frame & ~mb.i_neighbour;
  if (changed & MB_TOP) {
    LoadTopFlags(&mb);
    for (int list = 0; list < lists; ++list) LoadTopVectors(&mb, list);
  }
  if (changed & MB_LEFT) {
    LoadLeftFlags(&mb);
    for (int list = 0; list < lists; ++list) LoadLeftVectors(&mb, list);
  }
  // Comes after the reload, so that the new entries are translated too. The same holds for the
  // counts below.
  if (lists == 1 && h->param.analyse.i_weighted_pred == H264_WEIGHTED_SMART) JoinDuplicates(&mb);
  if (!h->pps.b_cabac && h->pps.b_transform_8x8_mode) JoinCounts(&mb);
  h->loopf.deblock_strength(mb.cache.non_zero_count, mb.cache.ref, mb.cache.mv, strength, 4,
                            lists == 2);
}

}  // namespace OrvanRTC
