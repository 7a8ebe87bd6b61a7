#include "vp8/common/vp8_loop_filter.h"

#include <algorithm>
#include <cstring>

#include "vp8/common/vp8_common.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

uint8_t Level(int value) { return static_cast<uint8_t>(std::clamp(value, 0, 63)); }

// One macroblock row of luma and, unless u is null, chroma.
void FilterRow(const vp8_common* cm, vp8_frame_type frame_type, const vp8_mode_info* info,
               bool top_edge, int y_stride, int uv_stride, uint8_t* y, uint8_t* u, uint8_t* v) {
  const int uv_step = u ? 8 : 0;
  for (int column = 0; column < cm->mb_cols; ++column, ++info) {
    if (const int level = vp8_loop_filter_level(cm->lf_info, *info)) {
      const vp8_loop_filter_info limits = vp8_loop_filter_limits(cm->lf_info, level, frame_type);
      const bool inner = vp8_filters_inner_edges(*info);
      if (column > 0) vp8_kernels.loop_filter_mbv(y, u, v, y_stride, uv_stride, &limits);
      if (inner) vp8_kernels.loop_filter_bv(y, u, v, y_stride, uv_stride, &limits);
      if (top_edge) vp8_kernels.loop_filter_mbh(y, u, v, y_stride, uv_stride, &limits);
      if (inner) vp8_kernels.loop_filter_bh(y, u, v, y_stride, uv_stride, &limits);
    }
    y += 16;
    u += uv_step;
    v += uv_step;
  }
}

void FilterRowSimple(const vp8_common* cm, const vp8_mode_info* info, bool top_edge, int y_stride,
                     uint8_t* y) {
  for (int column = 0; column < cm->mb_cols; ++column, ++info, y += 16) {
    const int level = vp8_loop_filter_level(cm->lf_info, *info);
    if (!level) continue;
    const uint8_t* const edge_limit = cm->lf_info.mblim[level];
    const uint8_t* const inner_limit = cm->lf_info.blim[level];
    const bool inner = vp8_filters_inner_edges(*info);
    if (column > 0) vp8_kernels.loop_filter_simple_mbv(y, y_stride, edge_limit);
    if (inner) vp8_kernels.loop_filter_simple_bv(y, y_stride, inner_limit);
    if (top_edge) vp8_kernels.loop_filter_simple_mbh(y, y_stride, edge_limit);
    if (inner) vp8_kernels.loop_filter_simple_bh(y, y_stride, inner_limit);
  }
}

// Luma of some macroblock rows of the frame to show.
void FilterLuma(vp8_common* cm, int first_row, int rows, bool first_top_edge) {
  const yv12_buffer_config* const frame = cm->frame_to_show;
  for (int row = first_row; row < first_row + rows; ++row) {
    const vp8_mode_info* const info = cm->mode_info + row * cm->mode_info_stride;
    uint8_t* const y = frame->y_buffer + static_cast<ptrdiff_t>(row) * 16 * frame->y_stride;
    const bool top_edge = row > first_row || first_top_edge;
    if (cm->filter_type == VP8_NORMAL_LOOPFILTER) {
      FilterRow(cm, cm->frame_type, info, top_edge, frame->y_stride, 0, y, nullptr, nullptr);
    } else {
      FilterRowSimple(cm, info, top_edge, frame->y_stride, y);
    }
  }
}

}  // namespace

void vp8_loop_filter_update_sharpness(vp8_loop_filter_info_n* lfi, int sharpness) {
  for (int level = 0; level < 64; ++level) {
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

  std::fill_n(lfi->mode_lf_lut, VP8_MODES, uint8_t{1});
  lfi->mode_lf_lut[B_PRED] = 0;
  lfi->mode_lf_lut[NEARESTMV] = lfi->mode_lf_lut[NEARMV] = lfi->mode_lf_lut[NEWMV] = 2;
  lfi->mode_lf_lut[SPLITMV] = 3;
}

void vp8_loop_filter_frame_init(vp8_common* cm, const vp8_macroblockd* xd, int default_level) {
  vp8_loop_filter_info_n* const lfi = &cm->lf_info;
  if (cm->last_sharpness_level != cm->sharpness_level) {
    vp8_loop_filter_update_sharpness(lfi, cm->sharpness_level);
    cm->last_sharpness_level = cm->sharpness_level;
  }

  for (int segment = 0; segment < 4; ++segment) {
    int base = default_level;
    if (xd->segmentation_enabled) {
      const int value = xd->segment_filter_level[segment];
      base = Level(xd->segment_data_absolute ? value : base + value);
    }
    auto& levels = lfi->lvl[segment];
    if (!xd->mode_ref_lf_delta_enabled) {
      std::memset(levels, base, sizeof(levels));
      continue;
    }
    const int intra = base + xd->ref_lf_deltas[INTRA_FRAME];
    std::memset(levels[INTRA_FRAME], Level(intra), sizeof(levels[INTRA_FRAME]));
    levels[INTRA_FRAME][0] = Level(intra + xd->mode_lf_deltas[0]);
    for (int reference = LAST_FRAME; reference < VP8_REFERENCE_FRAMES; ++reference) {
      for (int mode_class = 1; mode_class < 4; ++mode_class) {
        levels[reference][mode_class] =
            Level(base + xd->ref_lf_deltas[reference] + xd->mode_lf_deltas[mode_class]);
      }
    }
  }
}

void vp8_loop_filter_row(vp8_common* cm, const vp8_mode_info* mode_info_row, int mb_row,
                         int y_stride, int uv_stride, uint8_t* y, uint8_t* u, uint8_t* v) {
  FilterRow(cm, cm->frame_type, mode_info_row, mb_row > 0, y_stride, uv_stride, y, u, v);
}

void vp8_loop_filter_row_simple(vp8_common* cm, const vp8_mode_info* mode_info_row, int mb_row,
                                int y_stride, uint8_t* y) {
  FilterRowSimple(cm, mode_info_row, mb_row > 0, y_stride, y);
}

void vp8_loop_filter_frame(vp8_common* cm, const vp8_macroblockd* xd, vp8_frame_type frame_type) {
  vp8_loop_filter_frame_init(cm, xd, cm->filter_level);
  if (cm->filter_type == VP8_SIMPLE_LOOPFILTER) {
    FilterLuma(cm, 0, cm->mb_rows, false);
    return;
  }
  const yv12_buffer_config* const frame = cm->frame_to_show;
  for (int row = 0; row < cm->mb_rows; ++row) {
    const ptrdiff_t uv_offset = static_cast<ptrdiff_t>(row) * 8 * frame->uv_stride;
    FilterRow(cm, frame_type, cm->mode_info + row * cm->mode_info_stride, row > 0, frame->y_stride,
              frame->uv_stride,
              frame->y_buffer + static_cast<ptrdiff_t>(row) * 16 * frame->y_stride,
              frame->u_buffer + uv_offset, frame->v_buffer + uv_offset);
  }
}

void vp8_loop_filter_frame_yonly(vp8_common* cm, const vp8_macroblockd* xd, int level) {
  vp8_loop_filter_frame_init(cm, xd, level);
  FilterLuma(cm, 0, cm->mb_rows, false);
}

void vp8_loop_filter_partial_frame(vp8_common* cm, const vp8_macroblockd* xd, int level) {
  vp8_loop_filter_frame_init(cm, xd, level);
  FilterLuma(cm, cm->frame_to_show->y_height / 32, std::max(cm->mb_rows / 8, 1), true);
}

}  // namespace OrvanRTC
