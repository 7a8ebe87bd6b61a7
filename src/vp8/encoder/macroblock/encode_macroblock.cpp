/*
 * Takes macroblocks from prediction through residual, transform and quantisation, and back to
 * samples. All stages work on buffers in the macroblock record, reached through 25 blocks: 16
 * luma, 8 chroma and one for the second-order luma coefficients. The pointers and offsets of these
 * blocks must be set before anything is coded. Inter and 16x16 intra coding stop at quantised
 * coefficients and leave rebuilding to the inverse transforms, whereas 4x4 intra coding rebuilds
 * every block at once.
 */
#include "vp8/encoder/macroblock/encode_macroblock.h"

#include <cstring>

#include "vp8/common/vp8_prediction.h"
#include "vp8/encoder/macroblock/quantize.h"
#include "vp8/encoder/macroblock/trellis.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// Bytes from one row of residuals to the next.
constexpr int kLumaPitch = 32;
// Residuals take two bytes each: 8 to a row of chroma make 16, and 4 to a row of the second-order
// block make 8.
constexpr int kChromaPitch = 16;
constexpr int kSecondOrderPitch = 8;

void TransformLumaBlocks(vp8_macroblock* x) {
  // One call transforms two neighbouring blocks, whose coefficients lie next to each other, so
  // every second block is a start.
  for (int i = 0; i < 16; i += 2) {
    x->short_fdct8x4(x->block[i].src_diff, x->block[i].coeff, kLumaPitch);
  }
}

void TransformSecondOrder(vp8_macroblock* x) {
  vp8_block& second_order = x->block[24];
  // Gathers the first coefficient of each luma block, so the luma transform must have run before.
  for (int i = 0; i < 16; ++i) second_order.src_diff[i] = x->coeff[16 * i];
  x->short_walsh4x4(second_order.src_diff, second_order.coeff, kSecondOrderPitch);
}

void SubtractLuma(vp8_macroblock* x) {
  vp8_kernels.subtract_mby(x->src_diff, x->source_luma_ptr, 16, x->xd.dst.y_buffer,
                           x->xd.dst.y_stride);
}

void SubtractChroma(vp8_macroblock* x) {
  vp8_kernels.subtract_mbuv(x->src_diff, x->src.u_buffer, x->src.v_buffer, x->src.uv_stride,
                            x->xd.dst.u_buffer, x->xd.dst.v_buffer, x->xd.dst.uv_stride);
}

// A luma block without coefficients of its own may have got one from the second-order block.
void AdjustEobs(vp8_macroblockd* xd) {
  for (int i = 0; i < 16; ++i) {
    if (xd->eobs[i] == 0 && xd->qcoeff[16 * i] != 0) xd->eobs[i] = 1;
  }
}

}  // namespace

// Luma residuals lie 16 to a row, then come two 8x8 chroma planes at 256 and 320 and the
// second-order block at 384. Block 6 starts at 64 + 8 = 72, in row 4 and column 8; block 22 at 320
// + 32 = 352.
void vp8_setup_block_ptrs(vp8_macroblock* x) {
  vp8_setup_block_dptrs(&x->xd);
  for (int i = 0; i < 25; ++i) {
    vp8_block& block = x->block[i];
    block.coeff = x->coeff + 16 * i;
    if (i < 16) {
      block.src_diff = x->src_diff + (i / 4) * 4 * 16 + (i % 4) * 4;
      // Keeps the address of the pointer, not its value, so the block follows when the source
      // moves to the next macroblock.
      block.base_src = &x->source_luma_ptr;
    } else if (i < 24) {
      const int plane = (i - 16) / 4;
      block.src_diff = x->src_diff + 256 + plane * 64 + (i % 4 / 2) * 4 * 8 + (i % 2) * 4;
      block.base_src = plane == 0 ? &x->src.u_buffer : &x->src.v_buffer;
    } else {
      block.src_diff = x->src_diff + 384;
    }
  }
  x->source_luma_ptr = x->source_luma;
}

// Luma offsets are for the packed copy with 16 bytes to a row. Chroma is read from the source
// frame, so x->src must have its strides by now.
void vp8_build_block_offsets(vp8_macroblock* x) {
  vp8_build_block_doffsets(&x->xd);
  for (int i = 0; i < 16; ++i) {
    x->block[i].src_stride = 16;
    x->block[i].src = (i / 4) * 4 * 16 + (i % 4) * 4;
  }
  for (int i = 16; i < 24; ++i) {
    x->block[i].src_stride = x->src.uv_stride;
    x->block[i].src = (i % 4 / 2) * 4 * x->src.uv_stride + (i % 2) * 4;
  }
}

void vp8_transform_mby(vp8_macroblock* x) {
  TransformLumaBlocks(x);
  TransformSecondOrder(x);
}

void vp8_transform_mbuv(vp8_macroblock* x) {
  for (int i = 16; i < 24; i += 2) {
    x->short_fdct8x4(x->block[i].src_diff, x->block[i].coeff, kChromaPitch);
  }
}

void vp8_encode_inter16x16(vp8_macroblock* x) {
  vp8_build_inter_predictors_mb(&x->xd);
  SubtractLuma(x);
  SubtractChroma(x);
  TransformLumaBlocks(x);
  vp8_transform_mbuv(x);
  // With split vectors there is no second-order block, and each luma block keeps its first
  // coefficient.
  if (x->xd.mode_info_context->mode != SPLITMV) TransformSecondOrder(x);
  vp8_quantize_mb(x);
  if (x->optimize) vp8_optimize_mb(x);
}

void vp8_encode_intra16x16_mby(vp8_macroblock* x) {
  const yv12_buffer_config& dst = x->xd.dst;
  // Predicts from the row above and the column to the left in the frame being built, so those
  // neighbours must be rebuilt already.
  vp8_kernels.build_intra_predictors_mby_s(&x->xd, dst.y_buffer - dst.y_stride, dst.y_buffer - 1,
                                           dst.y_stride, dst.y_buffer, dst.y_stride);
  SubtractLuma(x);
  vp8_transform_mby(x);
  vp8_quantize_mby(x);
  if (x->optimize) vp8_optimize_mby(x);
}

void vp8_encode_intra16x16_mbuv(vp8_macroblock* x) {
  const yv12_buffer_config& dst = x->xd.dst;
  vp8_kernels.build_intra_predictors_mbuv_s(
      &x->xd, dst.u_buffer - dst.uv_stride, dst.v_buffer - dst.uv_stride, dst.u_buffer - 1,
      dst.v_buffer - 1, dst.uv_stride, dst.u_buffer, dst.v_buffer, dst.uv_stride);
  SubtractChroma(x);
  vp8_transform_mbuv(x);
  vp8_quantize_mbuv(x);
  if (x->optimize) vp8_optimize_mbuv(x);
}

void vp8_predict_intra4x4(const vp8_macroblockd* xd, int block, vp8_sub_block_mode mode,
                          uint8_t* dst, int dst_stride) {
  const int stride = xd->dst.y_stride;
  const uint8_t* const here = xd->dst.y_buffer + xd->block[block].offset;
  uint8_t above[8];
  std::memcpy(above, here - stride, 8);
  // The macroblock to the right is not there yet: the last column takes the samples above it in
  // all four rows.
  if (block % 4 == 3) std::memcpy(above + 4, xd->dst.y_buffer - stride + 16, 4);
  vp8_intra4x4_predict(above, here - 1, stride, mode, dst, dst_stride, here[-stride - 1]);
}

void vp8_encode_intra4x4_block(vp8_macroblock* x, int block) {
  vp8_block& b = x->block[block];
  vp8_blockd& d = x->xd.block[block];
  vp8_predict_intra4x4(&x->xd, block, d.bmi.mode, d.predictor, 16);
  vp8_kernels.subtract_b(&b, &d, 16);
  x->short_fdct4x4(b.src_diff, b.coeff, kLumaPitch);
  x->quantize_b(&b, &d);
  uint8_t* const dst = x->xd.dst.y_buffer + d.offset;
  // With at most the first coefficient coded, the residual is flat and the short transform does.
  if (*d.eob > 1) {
    vp8_kernels.short_idct4x4llm(d.dqcoeff, d.predictor, 16, dst, x->xd.dst.y_stride);
  } else {
    vp8_kernels.dc_only_idct_add(d.dqcoeff[0], d.predictor, 16, dst, x->xd.dst.y_stride);
  }
}

void vp8_encode_intra4x4_mby(vp8_macroblock* x) {
  // The order matters: a block is predicted from the rebuilt samples of those before it.
  for (int i = 0; i < 16; ++i) {
    x->xd.block[i].bmi = x->xd.mode_info_context->bmi[i];
    vp8_encode_intra4x4_block(x, i);
  }
}

// Not for B_PRED, which has no second-order block but would take the branch for one.
void vp8_inverse_transform_mby(vp8_macroblockd* xd) {
  const int16_t* factors = xd->dequant_y1;
  if (xd->mode_info_context->mode != SPLITMV) {
    if (xd->eobs[24] > 1) {
      vp8_kernels.short_inv_walsh4x4(xd->block[24].dqcoeff, xd->qcoeff);
    } else {
      vp8_short_inv_walsh4x4_dc_only(xd->block[24].dqcoeff, xd->qcoeff);
    }
    AdjustEobs(xd);
    // The inverse Walsh transform has put the first coefficients, already dequantised, into
    // qcoeff, so the factors for this case are needed.
    factors = xd->dequant_y1_dc;
  }
  vp8_kernels.dequant_idct_add_y_block(xd->qcoeff, factors, xd->dst.y_buffer, xd->dst.y_stride,
                                       xd->eobs);
}

void vp8_inverse_transform_mbuv(vp8_macroblockd* xd) {
  // Chroma follows the 16 luma blocks: 16 * 16 = 256 coefficients and 16 end positions.
  vp8_kernels.dequant_idct_add_uv_block(xd->qcoeff + 256, xd->dequant_uv, xd->dst.u_buffer,
                                        xd->dst.v_buffer, xd->dst.uv_stride, xd->eobs + 16);
}

// Chroma gets a mode but is neither predicted nor coded. The 4x4 path needs no inverse transform
// here, since its blocks are rebuilt on the way.
uint32_t vp8_encode_intra(vp8_macroblock* x, bool use_dc_pred) {
  vp8_mode_info* const info = x->xd.mode_info_context;
  info->ref_frame = INTRA_FRAME;
  info->uv_mode = DC_PRED;
  info->mode = use_dc_pred ? DC_PRED : B_PRED;
  info->is_4x4 = !use_dc_pred;
  if (use_dc_pred) {
    vp8_encode_intra16x16_mby(x);
    vp8_inverse_transform_mby(&x->xd);
  } else {
    for (vp8_sub_block_info& block : info->bmi) block.mode = B_DC_PRED;
    vp8_encode_intra4x4_mby(x);
  }
  return vp8_kernels.get_mb_ss(x->src_diff);
}

}  // namespace OrvanRTC
