/*
 * Smooths the edges of macroblocks and of the blocks inside them, in place in frame_to_show.
 * vp8_loop_filter_init has to fill the tables in cm->lf_info first. Each pass then calls
 * vp8_loop_filter_frame_init, which works out a level for every segment, reference and mode class
 * in use, and goes through the macroblocks row by row, left to right. A macroblock looks up its
 * level, which selects the limits handed to the kernels. Since filtering changes the samples that
 * later edges read, the order is part of the result.
 */
#include "vp8/common/vp8_loop_filter.h"

#include <algorithm>
#include <cstring>

#include "vp8/common/vp8_common.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// The tables have 64 entries by level, so every computed level has to pass through here before it
// serves as an index.
uint8_t Level(int value) { return static_cast<uint8_t>(std::clamp(value, 0, 63)); }

void FilterRow(const vp8_common* cm, vp8_frame_type frame_type, int mb_row, bool top_edge,
               bool luma_only) {
  const yv12_buffer_config& frame = *cm->frame_to_show;
  const vp8_mode_info* const info = cm->mode_info + mb_row * cm->mode_info_stride;
  uint8_t* const y = frame.y_buffer + static_cast<ptrdiff_t>(mb_row) * 16 * frame.y_stride;
  const ptrdiff_t uv_offset = static_cast<ptrdiff_t>(mb_row) * 8 * frame.uv_stride;
  for (int column = 0; column < cm->mb_cols; ++column) {
    // Null chroma pointers tell the normal filter to leave U and V alone.
    uint8_t* const u = luma_only ? nullptr : frame.u_buffer + uv_offset + 8 * column;
    uint8_t* const v = luma_only ? nullptr : frame.v_buffer + uv_offset + 8 * column;
    vp8_loop_filter_mb(cm, frame_type, info[column], column > 0, top_edge, frame.y_stride,
                       frame.uv_stride, y + 16 * column, u, v);
  }
}

}  // namespace

void vp8_loop_filter_update_sharpness(vp8_loop_filter_info_n* lfi, int sharpness) {
  for (int level = 0; level < 64; ++level) {
    // Sharpness shrinks the limit between neighbouring samples. Level 40 at sharpness 5 gives 40
    // >> 1 >> 1 = 10, capped to 9 - 5 = 4; `blim` is then 84 and `mblim` 88. The largest value, 2
    // * 65 + 63 = 193, still fits a byte.
    int interior = level >> (sharpness > 0) >> (sharpness > 4);
    if (sharpness > 0) interior = std::min(interior, 9 - sharpness);
    interior = std::max(interior, 1);
    std::memset(lfi->lim[level], interior, 16);
    std::memset(lfi->blim[level], 2 * level + interior, 16);
    std::memset(lfi->mblim[level], 2 * (level + 2) + interior, 16);
  }
}

void vp8_loop_filter_init(vp8_common* cm) {
  vp8_loop_filter_info_n* const lfi = &cm->lf_info;
  vp8_loop_filter_update_sharpness(lfi, cm->sharpness_level);
  cm->last_sharpness_level = cm->sharpness_level;

  for (int level = 0; level < 64; ++level) {
    lfi->hev_thr_lut[VP8_KEY_FRAME][level] = level >= 40 ? 2 : level >= 15 ? 1 : 0;
    lfi->hev_thr_lut[VP8_INTER_FRAME][level] = level >= 40   ? 3
                                               : level >= 20 ? 2
                                               : level >= 15 ? 1
                                                             : 0;
  }
  for (int i = 0; i < 4; ++i) std::memset(lfi->hev_thr[i], i, 16);

  // Class 1 is the default and keeps the modes not named below, among them the intra modes that
  // predict whole blocks.
  std::fill_n(lfi->mode_lf_lut, VP8_MODES, uint8_t{1});
  lfi->mode_lf_lut[B_PRED] = 0;
  lfi->mode_lf_lut[NEARESTMV] = lfi->mode_lf_lut[NEARMV] = lfi->mode_lf_lut[NEWMV] = 2;
  lfi->mode_lf_lut[SPLITMV] = 3;
}

void vp8_loop_filter_frame_init(vp8_common* cm, const vp8_macroblockd* xd, int default_level) {
  vp8_loop_filter_info_n* const lfi = &cm->lf_info;
  // The limit tables depend on sharpness alone, so they are rebuilt only when it has changed.
  if (cm->last_sharpness_level != cm->sharpness_level) {
    vp8_loop_filter_update_sharpness(lfi, cm->sharpness_level);
    cm->last_sharpness_level = cm->sharpness_level;
  }

  for (int segment = 0; segment < 4; ++segment) {
    int base = default_level;
    if (xd->segmentation_enabled) {
      const int value = xd->segment_filter_level[segment];
      // A relative value may push the level out of range: 30 with -40 gives 0, which turns the
      // filter off for the segment.
      base = Level(xd->segment_data_absolute ? value : base + value);
    }
    auto& levels = lfi->lvl[segment];
    if (!xd->mode_ref_lf_delta_enabled) {
      std::memset(levels, base, sizeof(levels));
      continue;
    }
    // Left unclamped until the mode delta is added: 60 + 10 - 10 stays 60, while clamping halfway
    // would give 53. Only class 0, B_PRED, gets a mode delta among the intra modes.
    const int intra = base + xd->ref_lf_deltas[INTRA_FRAME];
    std::memset(levels[INTRA_FRAME], Level(intra), sizeof(levels[INTRA_FRAME]));
    levels[INTRA_FRAME][0] = Level(intra + xd->mode_lf_deltas[0]);
    for (int reference = LAST_FRAME; reference < VP8_REFERENCE_FRAMES; ++reference) {
      // Class 0 is left out because only B_PRED maps to it, and that never has a reference frame
      // of this loop.
      for (int mode_class = 1; mode_class < 4; ++mode_class) {
        levels[reference][mode_class] =
            Level(base + xd->ref_lf_deltas[reference] + xd->mode_lf_deltas[mode_class]);
      }
    }
  }
}

void vp8_loop_filter_mb(const vp8_common* cm, vp8_frame_type frame_type, const vp8_mode_info& info,
                        bool left_edge, bool top_edge, int y_stride, int uv_stride, uint8_t* y,
                        uint8_t* u, uint8_t* v) {
  const vp8_loop_filter_info_n& lfi = cm->lf_info;
  const int level = lfi.lvl[info.segment_id][info.ref_frame][lfi.mode_lf_lut[info.mode]];
  if (level == 0) return;
  // Without coefficients and with one prediction for the whole macroblock, no new edges arise
  // inside it. B_PRED and SPLITMV predict in parts, so theirs are filtered in any case.
  const bool inner_edges = !info.mb_skip_coeff || info.mode == B_PRED || info.mode == SPLITMV;
  const vp8_kernel_table& k = vp8_kernels;
  if (cm->filter_type == VP8_NORMAL_LOOPFILTER) {
    const vp8_loop_filter_info limits = vp8_loop_filter_limits(lfi, level, frame_type);
    // The left edge comes first, then the inner upright edges, the top edge and the inner level
    // ones. Each step reads what the one before wrote, so changing the order changes the picture
    // and the predictions made from it.
    if (left_edge) k.loop_filter_mbv(y, u, v, y_stride, uv_stride, &limits);
    if (inner_edges) k.loop_filter_bv(y, u, v, y_stride, uv_stride, &limits);
    if (top_edge) k.loop_filter_mbh(y, u, v, y_stride, uv_stride, &limits);
    if (inner_edges) k.loop_filter_bh(y, u, v, y_stride, uv_stride, &limits);
  } else {
    // The simple filter works on luma only and needs a single limit for each edge.
    if (left_edge) k.loop_filter_simple_mbv(y, y_stride, lfi.mblim[level]);
    if (inner_edges) k.loop_filter_simple_bv(y, y_stride, lfi.blim[level]);
    if (top_edge) k.loop_filter_simple_mbh(y, y_stride, lfi.mblim[level]);
    if (inner_edges) k.loop_filter_simple_bh(y, y_stride, lfi.blim[level]);
  }
}

void vp8_loop_filter_frame(vp8_common* cm, const vp8_macroblockd* xd, vp8_frame_type frame_type) {
  vp8_loop_filter_frame_init(cm, xd, cm->filter_level);
  for (int row = 0; row < cm->mb_rows; ++row) FilterRow(cm, frame_type, row, row > 0, false);
}

void vp8_loop_filter_frame_yonly(vp8_common* cm, const vp8_macroblockd* xd, int level) {
  vp8_loop_filter_frame_init(cm, xd, level);
  for (int row = 0; row < cm->mb_rows; ++row) FilterRow(cm, cm->frame_type, row, row > 0, true);
}

void vp8_loop_filter_partial_frame(vp8_common* cm, const vp8_macroblockd* xd, int level) {
  vp8_loop_filter_frame_init(cm, xd, level);
  // Half the number of macroblock rows: a height of 480 has 30 rows and gives 15, and 30 / 8 = 3
  // rows are filtered, 15 to 17. Small frames still get one row.
  const int first = cm->frame_to_show->y_height / 32;
  for (int row = first; row < first + std::max(cm->mb_rows / 8, 1); ++row) {
    FilterRow(cm, cm->frame_type, row, true, true);
  }
}

}  // namespace OrvanRTC
