// Prediction of macroblocks from other frames.
#include <cstring>
#include <initializer_list>

#include "vp8/common/vp8_common.h"
#include "vp8/common/vp8_prediction.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// Vectors count in eighths of a sample, so the shift leaves whole samples. It rounds down for
// negative values too: -3 gives sample -1, and the fraction -3 & 7 = 5 that Predict takes leads
// back to -8 + 5 = -3.
const uint8_t* At(const uint8_t* base, int stride, vp8_mv mv) {
  return base + static_cast<ptrdiff_t>(mv.row >> 3) * stride + (mv.col >> 3);
}

// Neither function is told a block size, so `predict` and `copy` have to be made for the same one.
// Vectors of whole samples take the copy, so the rows and columns around the block that a filter
// reads matter only for fractions.
void Predict(const uint8_t* base, int stride, vp8_mv mv, vp8_subpixel_predict_fn predict,
             vp8_copy_fn copy, uint8_t* dst, int dst_stride) {
  const uint8_t* const source = At(base, stride, mv);
  if (mv.HasFraction()) {
    predict(source, stride, mv.col & 7, mv.row & 7, dst, dst_stride);
  } else {
    copy(source, stride, dst, dst_stride);
  }
}

// Has the signature of a copy kernel, so that Predict can take it where blocks are 4x4.
void Copy4x4(const uint8_t* source, int source_stride, uint8_t* dst, int dst_stride) {
  for (int row = 0; row < 4; ++row) {
    std::memcpy(dst + row * dst_stride, source + row * source_stride, 4);
  }
}

// Two 4x4 blocks side by side, together when their vectors are equal.
void PredictPair(const vp8_macroblockd* xd, const uint8_t* base, int stride, const vp8_mv mvs[2],
                 uint8_t* dst, int dst_stride) {
  // One 8x4 call then does the work of two 4x4 calls. Where vectors are clamped, that happened
  // before this test, so two that differed in the stream may be equal here.
  if (mvs[0] == mvs[1]) {
    Predict(base, stride, mvs[0], xd->subpixel_predict8x4, vp8_kernels.copy_mem8x4, dst,
            dst_stride);
    return;
  }
  Predict(base, stride, mvs[0], xd->subpixel_predict, Copy4x4, dst, dst_stride);
  Predict(base + 4, stride, mvs[1], xd->subpixel_predict, Copy4x4, dst + 4, dst_stride);
}

// Whole samples are enough for a block that lies beyond the border's reach: there all are equal.
int ClampLuma(int value, int low_edge, int high_edge) {
  // 152 is 19 samples and 128 is 16. With an edge of 0, -152 stays as it is, fraction included,
  // while -153 becomes -128, a full macroblock outside the picture.
  if (value < low_edge - 152) return low_edge - 128;
  if (value > high_edge + 144) return high_edge + 128;
  return value;
}

// The edges are in luma units, so the chroma vector is doubled for the test and the limit halved
// for the result. With an edge of 0, -76 stays, since -152 is not below the limit, and -77 becomes
// -64, which is 8 chroma samples.
int ClampChroma(int value, int low_edge, int high_edge) {
  if (2 * value < low_edge - 152) return (low_edge - 128) >> 1;
  if (2 * value > high_edge + 144) return (high_edge + 128) >> 1;
  return value;
}

// The edges are those of the macroblock, even when the vector belongs to one block inside it.
template <typename Clamp>
vp8_mv Clamped(const vp8_macroblockd* xd, vp8_mv mv, const Clamp& clamp) {
  return {static_cast<int16_t>(clamp(mv.row, xd->mb_to_top_edge, xd->mb_to_bottom_edge)),
          static_cast<int16_t>(clamp(mv.col, xd->mb_to_left_edge, xd->mb_to_right_edge))};
}

// Half of a luma vector, rounded away from zero.
vp8_mv ChromaVector(vp8_mv mv, int mask) {
  const auto half = [mask](int v) {
    // The division comes before the mask: 3 gives 4 / 2 = 2, -3 gives -2 and 4 gives 5 / 2 = 2. A
    // mask of ~7 then drops the fraction downwards, so -2 becomes -8.
    return static_cast<int16_t>((v + (v < 0 ? -1 : 1)) / 2 & mask);
  };
  return {half(mv.row), half(mv.col)};
}

// The vector of a chroma block: the mean of its four luma blocks', halved.
template <typename LumaVector>
vp8_mv SplitChromaVector(int row, int column, int mask, const LumaVector& luma) {
  // The top left of the four luma blocks that cover the same area. Row 1, column 1 gives 10, and
  // so the blocks 10, 11, 14 and 15.
  const int first = 8 * row + 2 * column;
  int sum_row = 0, sum_col = 0;
  for (const int block : {first, first + 1, first + 4, first + 5}) {
    const vp8_mv mv = luma(block);
    sum_row += mv.row;
    sum_col += mv.col;
  }
  const auto eighth = [mask](int v) {
    // The sum holds four vectors, so one division by 8 takes the mean and halves it, and rounding
    // happens only once. 12 gives 16 / 8 = 2, -12 gives -2 and 11 gives 15 / 8 = 1.
    return static_cast<int16_t>((v + (v < 0 ? -4 : 4)) / 8 & mask);
  };
  return {eighth(sum_row), eighth(sum_col)};
}

// Nothing is clamped here, so `luma` has to arrive clamped if the macroblock needs it.
void PredictChroma16x16(const vp8_macroblockd* xd, vp8_mv luma, uint8_t* dst_u, uint8_t* dst_v,
                        int dst_stride) {
  const vp8_mv mv = ChromaVector(luma, xd->fullpixel_mask);
  const int stride = xd->pre.uv_stride;
  Predict(xd->pre.u_buffer, stride, mv, xd->subpixel_predict8x8, vp8_kernels.copy_mem8x8, dst_u,
          dst_stride);
  Predict(xd->pre.v_buffer, stride, mv, xd->subpixel_predict8x8, vp8_kernels.copy_mem8x8, dst_v,
          dst_stride);
}

void PredictSplitLuma(const vp8_macroblockd* xd) {
  const vp8_mode_info& info = *xd->mode_info_context;
  const auto vector = [&](int block) {
    // Clamps a copy and leaves the mode info as it is, because the chroma vectors are averaged
    // from the unclamped values.
    const vp8_mv mv = info.bmi[block].mv;
    return info.need_to_clamp_mvs ? Clamped(xd, mv, ClampLuma) : mv;
  };
  const int stride = xd->pre.y_stride;
  const int dst_stride = xd->dst.y_stride;
  const auto source = [&](int block) {
    // Blocks count in raster order, four to a row: block 10 lies 8 rows down and 8 samples to the
    // right.
    return xd->pre.y_buffer + (block / 4) * 4 * stride + (block % 4) * 4;
  };
  const auto target = [&](int block) {
    return xd->dst.y_buffer + (block / 4) * 4 * dst_stride + (block % 4) * 4;
  };
  if (info.partitioning != VP8_SPLIT_4X4) {
    // In the coarser partitionings each 8x8 quarter moves as one, so the vector of its first block
    // stands for all four.
    for (const int block : {0, 2, 8, 10}) {
      Predict(source(block), stride, vector(block), xd->subpixel_predict8x8,
              vp8_kernels.copy_mem8x8, target(block), dst_stride);
    }
    return;
  }
  for (int block = 0; block < 16; block += 2) {
    const vp8_mv mvs[2] = {vector(block), vector(block + 1)};
    PredictPair(xd, source(block), stride, mvs, target(block), dst_stride);
  }
}

// `luma` gives the vector of a luma block.
template <typename LumaVector>
void PredictSplitChroma(const vp8_macroblockd* xd, bool clamp, const LumaVector& luma,
                        uint8_t* dst_u, uint8_t* dst_v, int dst_stride) {
  const int stride = xd->pre.uv_stride;
  for (int row = 0; row < 2; ++row) {
    vp8_mv mvs[2];
    for (int column = 0; column < 2; ++column) {
      mvs[column] = SplitChromaVector(row, column, xd->fullpixel_mask, luma);
      // The clamp works on the finished average, after the mask. Clamping the luma vectors first
      // could give another mean.
      if (clamp) mvs[column] = Clamped(xd, mvs[column], ClampChroma);
    }
    PredictPair(xd, xd->pre.u_buffer + 4 * row * stride, stride, mvs, dst_u + 4 * row * dst_stride,
                dst_stride);
    PredictPair(xd, xd->pre.v_buffer + 4 * row * stride, stride, mvs, dst_v + 4 * row * dst_stride,
                dst_stride);
  }
}

}  // namespace

// Has to run before anything is predicted through `xd`, and again when the filter type or
// full_pixel changes, because the choice is kept in `xd`.
void vp8_choose_predictors(const vp8_common& cm, vp8_macroblockd* xd) {
  const vp8_kernel_table& k = vp8_kernels;
  const bool bilinear = cm.use_bilinear_filter;
  xd->subpixel_predict = bilinear ? k.bilinear_predict4x4 : k.sixtap_predict4x4;
  xd->subpixel_predict8x4 = bilinear ? k.bilinear_predict8x4 : k.sixtap_predict8x4;
  xd->subpixel_predict8x8 = bilinear ? k.bilinear_predict8x8 : k.sixtap_predict8x8;
  xd->subpixel_predict16x16 = bilinear ? k.bilinear_predict16x16 : k.sixtap_predict16x16;
  xd->fullpixel_mask = cm.full_pixel ? ~7 : ~0;
}

void vp8_build_inter16x16_predictors_mb(const vp8_macroblockd* xd, uint8_t* dst_y, uint8_t* dst_u,
                                        uint8_t* dst_v, int dst_ystride, int dst_uvstride) {
  const vp8_mode_info& info = *xd->mode_info_context;
  // Chroma is derived from the luma vector after its clamp and gets none of its own, unlike the
  // chroma of a split macroblock.
  const vp8_mv mv = info.need_to_clamp_mvs ? Clamped(xd, info.mv, ClampLuma) : info.mv;
  Predict(xd->pre.y_buffer, xd->pre.y_stride, mv, xd->subpixel_predict16x16,
          vp8_kernels.copy_mem16x16, dst_y, dst_ystride);
  PredictChroma16x16(xd, mv, dst_u, dst_v, dst_uvstride);
}

// Writes straight into the destination frame. Both `pre` and `dst` must already point at this
// macroblock, and mode_info_context at its entry.
void vp8_build_inter_predictors_mb(vp8_macroblockd* xd) {
  const vp8_mode_info& info = *xd->mode_info_context;
  const yv12_buffer_config& dst = xd->dst;
  if (info.mode != SPLITMV) {
    vp8_build_inter16x16_predictors_mb(xd, dst.y_buffer, dst.u_buffer, dst.v_buffer, dst.y_stride,
                                       dst.uv_stride);
    return;
  }
  PredictSplitLuma(xd);
  PredictSplitChroma(
      xd, info.need_to_clamp_mvs, [&](int block) { return info.bmi[block].mv; }, dst.u_buffer,
      dst.v_buffer, dst.uv_stride);
}

// Takes the vector as it stands, whatever need_to_clamp_mvs says, so it must already stay within
// reach of the reference frame's border.
void vp8_build_inter16x16_predictors_mby(const vp8_macroblockd* xd, uint8_t* dst_y,
                                         int dst_ystride) {
  Predict(xd->pre.y_buffer, xd->pre.y_stride, xd->mode_info_context->mv, xd->subpixel_predict16x16,
          vp8_kernels.copy_mem16x16, dst_y, dst_ystride);
}

// Writes to the macroblock's own predictor array, not to the frame: U starts at 256 and V at 320,
// both in rows of 8. The vector is not clamped.
void vp8_build_inter16x16_predictors_mbuv(vp8_macroblockd* xd) {
  PredictChroma16x16(xd, xd->mode_info_context->mv, xd->predictor + 256, xd->predictor + 320, 8);
}

// Reads the vectors from the block records instead of the mode info, so those of all 16 luma
// blocks have to be set first.
void vp8_build_inter4x4_predictors_mbuv(vp8_macroblockd* xd) {
  PredictSplitChroma(
      xd, false, [&](int block) { return xd->block[block].bmi.mv; }, xd->predictor + 256,
      xd->predictor + 320, 8);
}

// The block's offset is worked out from the strides of the destination frame, so `pre_stride` has
// to equal the stride used there. `predict` must be a 4x4 function, to match Copy4x4.
void vp8_build_inter_predictors_b(const vp8_blockd* block, int predictor_stride,
                                  const uint8_t* base_pre, int pre_stride,
                                  vp8_subpixel_predict_fn predict) {
  Predict(base_pre + block->offset, pre_stride, block->bmi.mv, predict, Copy4x4, block->predictor,
          predictor_stride);
}

}  // namespace OrvanRTC
