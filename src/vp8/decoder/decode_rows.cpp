// Rebuilds macroblocks: prediction, residual, loop filter, borders.
//
// Intra prediction starts from samples that the loop filter has not touched yet. So filtering
// follows one macroblock row behind, and borders, which meanwhile hold the samples that stand
// outside the picture for intra prediction, another one.
#include <cstring>

#include "vp8/common/vp8_prediction.h"
#include "vp8/common/vp8_quant.h"
#include "vp8/decoder/vp8_decoder.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

struct RowPointers {
  uint8_t* y;
  uint8_t* u;
  uint8_t* v;
};

// Column mb_cols is allowed and gives the place just right of the picture. Row 2, column 3 lies 32
// lines down and 48 samples right in luma, 16 and 24 in chroma.
RowPointers At(const yv12_buffer_config& frame, int mb_row, int mb_col) {
  const ptrdiff_t uv = static_cast<ptrdiff_t>(mb_row) * 8 * frame.uv_stride + 8 * mb_col;
  return {frame.y_buffer + static_cast<ptrdiff_t>(mb_row) * 16 * frame.y_stride + 16 * mb_col,
          frame.u_buffer + uv, frame.v_buffer + uv};
}

void Place(yv12_buffer_config* view, const yv12_buffer_config& frame, int mb_row, int mb_col) {
  const RowPointers at = At(frame, mb_row, mb_col);
  view->y_buffer = at.y;
  view->u_buffer = at.u;
  view->v_buffer = at.v;
  view->y_stride = frame.y_stride;
  view->uv_stride = frame.uv_stride;
}

// Each block predicts from finished neighbours, so its residual goes in before the next block
// starts. That is why AddResidual leaves luma alone for B_PRED.
void PredictSubBlocks(vp8_macroblockd* xd) {
  const int stride = xd->dst.y_stride;
  uint8_t* const y = xd->dst.y_buffer;
  // The last column takes the samples above-right of the macroblock in all four rows.
  const uint8_t* const above_right = y - stride + 16;
  for (int i = 0; i < 16; ++i) {
    uint8_t* const dst = y + (i >> 2) * 4 * stride + (i & 3) * 4;
    uint8_t above[8];
    // The last column gets its right half swapped in a copy: below the first block row those
    // samples belong to the next macroblock, which is not decoded yet.
    std::memcpy(above, dst - stride, 8);
    if ((i & 3) == 3) std::memcpy(above + 4, above_right, 4);
    vp8_intra4x4_predict(above, dst - 1, stride, xd->mode_info_context->bmi[i].mode, dst, stride,
                         dst[-stride - 1]);

    int16_t* const coefficients = xd->qcoeff + 16 * i;
    // A count of 1 leaves only the first coefficient to add, and 0 leaves the prediction as it is.
    if (xd->eobs[i] > 1) {
      vp8_kernels.dequant_idct_add(coefficients, xd->dequant_y1, dst, stride);
    } else if (xd->eobs[i] == 1) {
      vp8_kernels.dc_only_idct_add(static_cast<int16_t>(coefficients[0] * xd->dequant_y1[0]), dst,
                                   stride, dst, stride);
      // The token reader stores only non-zero coefficients, so a used one left here would leak
      // into the next macroblock.
      coefficients[0] = 0;
    }
  }
}

void PredictIntra(vp8_macroblockd* xd) {
  const yv12_buffer_config& dst = xd->dst;
  vp8_kernels.build_intra_predictors_mbuv_s(
      xd, dst.u_buffer - dst.uv_stride, dst.v_buffer - dst.uv_stride, dst.u_buffer - 1,
      dst.v_buffer - 1, dst.uv_stride, dst.u_buffer, dst.v_buffer, dst.uv_stride);
  if (xd->mode_info_context->mode == B_PRED) {
    PredictSubBlocks(xd);
  } else {
    vp8_kernels.build_intra_predictors_mby_s(xd, dst.y_buffer - dst.y_stride, dst.y_buffer - 1,
                                             dst.y_stride, dst.y_buffer, dst.y_stride);
  }
}

// The second-order block gives the luma blocks their first coefficients.
void SpreadSecondOrder(vp8_macroblockd* xd) {
  int16_t* const y2 = xd->qcoeff + 24 * 16;
  if (xd->eobs[24] > 1) {
    vp8_kernels.dequantize_b(&xd->block[24], xd->dequant_y2);
    vp8_kernels.short_inv_walsh4x4(xd->block[24].dqcoeff, xd->qcoeff);
    std::memset(y2, 0, 16 * sizeof(*y2));
  } else {
    const int16_t dc = static_cast<int16_t>(y2[0] * xd->dequant_y2[0]);
    vp8_short_inv_walsh4x4_dc_only(&dc, xd->qcoeff);
    y2[0] = 0;
  }
}

void AddResidual(vp8_macroblockd* xd) {
  const vp8_prediction_mode mode = xd->mode_info_context->mode;
  const yv12_buffer_config& dst = xd->dst;
  if (mode != B_PRED) {
    const int16_t* factors = xd->dequant_y1;
    if (mode != SPLITMV) {
      SpreadSecondOrder(xd);
      // The first coefficients come out of SpreadSecondOrder already dequantized, so these blocks
      // need a table of their own.
      factors = xd->dequant_y1_dc;
    }
    vp8_kernels.dequant_idct_add_y_block(xd->qcoeff, factors, dst.y_buffer, dst.y_stride, xd->eobs);
  }
  vp8_kernels.dequant_idct_add_uv_block(xd->qcoeff + 16 * 16, xd->dequant_uv, dst.u_buffer,
                                        dst.v_buffer, dst.uv_stride, xd->eobs + 16);
}

void ReadTokens(const vp8d_comp* pbi, vp8_macroblockd* xd, vp8_bool_decoder* decoder) {
  vp8_mode_info* const info = xd->mode_info_context;
  if (info->mb_skip_coeff || decoder->HasOverrun()) {
    // The second-order context stays where there is no such block.
    const size_t size = sizeof(vp8_entropy_context) - info->is_4x4;
    // The size is one byte shorter when is_4x4 is 1, which spares y2 only as long as it is the
    // last byte of vp8_entropy_context.
    std::memset(xd->above_context, 0, size);
    std::memset(xd->left_context, 0, size);
    info->mb_skip_coeff = true;
  } else {
    info->mb_skip_coeff = !vp8_decode_mb_tokens(decoder, pbi->common.fc.token_probs, xd);
  }
  // PredictSubBlocks looks at the counts even for skipped macroblocks and would otherwise use
  // those of the macroblock before.
  if (info->mb_skip_coeff) std::memset(xd->eobs, 0, sizeof(xd->eobs));
}

void ExtendRow(const yv12_buffer_config& frame, int mb_row) {
  const RowPointers at = At(frame, mb_row, 0);
  vp8_extend_frame_left_right(&frame, at.y, at.u, at.v);
}

}  // namespace

// Must run before any row of the frame: Vp8RowThreads copies pbi->mb to its workers, and the
// zeroed coefficients go with it.
void vp8_start_rows(vp8d_comp* pbi) {
  vp8_common* const cm = &pbi->common;
  std::memset(cm->above_context, 0, cm->mb_cols * sizeof(*cm->above_context));
  std::memset(pbi->mb.qcoeff, 0, sizeof(pbi->mb.qcoeff));
  if (cm->filter_level) vp8_loop_filter_frame_init(cm, &pbi->mb, cm->filter_level);
  vp8_setup_intra_recon_top_line(pbi->frames[0]);
}

void vp8_start_row(const vp8d_comp* pbi, vp8_macroblockd* xd, int mb_row,
                   vp8_entropy_context* left_context) {
  const vp8_common& cm = pbi->common;
  const yv12_buffer_config& frame = *pbi->frames[0];
  *left_context = {};
  xd->left_context = left_context;
  xd->up_available = mb_row > 0;
  // Distances to the picture edges count 128 per macroblock, or 8 units per sample. With 10 rows,
  // row 2 has -256 to the top and 896 to the bottom.
  xd->mb_to_top_edge = -128 * mb_row;
  xd->mb_to_bottom_edge = 128 * (cm.mb_rows - 1 - mb_row);

  const RowPointers at = At(frame, mb_row, 0);
  // Column 0 predicts from these samples. The next row still reads the last of them as its
  // above-left sample, so ExtendRow must not overwrite them before that row is decoded.
  for (int row = 0; row < 16; ++row) at.y[row * frame.y_stride - 1] = 129;
  for (int row = 0; row < 8; ++row) {
    at.u[row * frame.uv_stride - 1] = 129;
    at.v[row * frame.uv_stride - 1] = 129;
  }
}

void vp8_decode_macroblock(const vp8d_comp* pbi, vp8_macroblockd* xd, int mb_row, int mb_col,
                           vp8_bool_decoder* decoder) {
  const vp8_common& cm = pbi->common;
  vp8_mode_info* const info = cm.mode_info + mb_row * cm.mode_info_stride + mb_col;
  xd->mode_info_context = info;
  xd->above_context = cm.above_context + mb_col;
  xd->left_available = mb_col > 0;
  xd->mb_to_left_edge = -128 * mb_col;
  xd->mb_to_right_edge = 128 * (cm.mb_cols - 1 - mb_col);
  Place(&xd->dst, *pbi->frames[0], mb_row, mb_col);

  ReadTokens(pbi, xd, decoder);
  if (xd->segmentation_enabled) vp8_mb_init_dequantizer(&cm, xd);

  if (info->ref_frame == INTRA_FRAME) {
    PredictIntra(xd);
  } else {
    const yv12_buffer_config& reference = *pbi->frames[info->ref_frame];
    Place(&xd->pre, reference, mb_row, mb_col);
    // Nothing here clears the flag, so one macroblock built on a damaged reference marks the whole
    // frame.
    xd->corrupted |= reference.corrupted != 0;
    vp8_build_inter_predictors_mb(xd);
  }
  if (!info->mb_skip_coeff) AddResidual(xd);
  xd->corrupted |= decoder->HasOverrun();

  if (mb_col == cm.mb_cols - 1) {
    // The last macroblock of the next row reads its above-right samples here, past the right edge,
    // before ExtendRow gets to this row.
    const RowPointers behind = At(*pbi->frames[0], mb_row, cm.mb_cols);
    vp8_extend_mb_row(pbi->frames[0], behind.y, behind.u, behind.v);
  }
}

void vp8_filter_macroblock(const vp8d_comp* pbi, int mb_row, int mb_col) {
  const vp8_common& cm = pbi->common;
  const yv12_buffer_config& frame = *pbi->frames[0];
  const RowPointers at = At(frame, mb_row, mb_col);
  // The left and upper neighbours must already be filtered, and the row below must be decoded,
  // since its intra prediction needs this row unfiltered.
  vp8_loop_filter_mb(&cm, cm.frame_type, cm.mode_info[mb_row * cm.mode_info_stride + mb_col],
                     mb_col > 0, mb_row > 0, frame.y_stride, frame.uv_stride, at.y, at.u, at.v);
}

bool vp8_decode_mb_rows(vp8d_comp* pbi) {
  const vp8_common& cm = pbi->common;
  const yv12_buffer_config& frame = *pbi->frames[0];
  vp8_macroblockd* const xd = &pbi->mb;
  const int partitions = 1 << cm.log2_token_partitions;
  const int filter_lag = cm.filter_level ? 1 : 0;
  // The extra passes let filter and borders catch up. With 10 rows and the filter on, pass 10
  // filters row 9 and extends row 8, and pass 11 extends row 9.
  for (int row = 0; row < cm.mb_rows + 1 + filter_lag; ++row) {
    if (row < cm.mb_rows) {
      vp8_start_row(pbi, xd, row, &pbi->common.left_context);
      for (int column = 0; column < cm.mb_cols; ++column) {
        vp8_decode_macroblock(pbi, xd, row, column,
                              &pbi->token_bool_decoders[row & (partitions - 1)]);
      }
    }
    if (filter_lag && row >= 1 && row <= cm.mb_rows) {
      for (int column = 0; column < cm.mb_cols; ++column) {
        vp8_filter_macroblock(pbi, row - 1, column);
      }
    }
    // Filtering row - 1 still changes the lowest lines of row - 2, so with the filter on a row is
    // final one pass later.
    if (row >= 1 + filter_lag) ExtendRow(frame, row - 1 - filter_lag);
  }
  vp8_extend_frame_top(&frame);
  vp8_extend_frame_bottom(&frame);
  return xd->corrupted;
}

}  // namespace OrvanRTC
