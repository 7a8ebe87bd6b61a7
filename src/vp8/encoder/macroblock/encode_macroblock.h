// Predicts macroblocks, codes what is left, and rebuilds them as a decoder will.
//
// Predictions go straight into the frame being built, where xd.dst stands at the macroblock.
#ifndef VP8_ENCODER_MACROBLOCK_ENCODE_MACROBLOCK_H_
#define VP8_ENCODER_MACROBLOCK_ENCODE_MACROBLOCK_H_

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

// Points the 25 blocks at their parts of the record, after it was made or copied.
void vp8_setup_block_ptrs(vp8_macroblock* x);
// The same for their sources, and their places in the frames.
void vp8_build_block_offsets(vp8_macroblock* x);

// From residuals to coefficients. Luma moves its first ones into the second-order block.
void vp8_transform_mby(vp8_macroblock* x);
void vp8_transform_mbuv(vp8_macroblock* x);

// From prediction to quantised coefficients.
void vp8_encode_inter16x16(vp8_macroblock* x);
void vp8_encode_intra16x16_mby(vp8_macroblock* x);
void vp8_encode_intra16x16_mbuv(vp8_macroblock* x);
// These also rebuild each block, from which the next is predicted.
void vp8_encode_intra4x4_mby(vp8_macroblock* x);
void vp8_encode_intra4x4_block(vp8_macroblock* x, int block);

// The whole prediction of a 4x4 block, from its surroundings in the frame being built.
void vp8_predict_intra4x4(const vp8_macroblockd* xd, int block, vp8_sub_block_mode mode,
                          uint8_t* dst, int dst_stride);

// Adds the coded residual to the prediction. The coefficients are spent afterwards.
void vp8_inverse_transform_mby(vp8_macroblockd* xd);
void vp8_inverse_transform_mbuv(vp8_macroblockd* xd);

// Codes the luma with DC prediction and answers the sum of squares of its residual.
uint32_t vp8_encode_intra(vp8_macroblock* x, bool use_dc_pred);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_MACROBLOCK_ENCODE_MACROBLOCK_H_
