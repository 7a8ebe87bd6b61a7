// Prediction of macroblocks from their surroundings and from other frames.
#ifndef VP8_COMMON_VP8_PREDICTION_H_
#define VP8_COMMON_VP8_PREDICTION_H_

#include <cstdint>

#include "vp8/common/vp8_macroblockd.h"

namespace OrvanRTC {

struct vp8_common;

// A 4x4 block from 8 samples above, 4 to the left and the one between. 16x16 and 8x8 predictions
// are in the kernel table.
void vp8_intra4x4_predict(const uint8_t* above, const uint8_t* left, int left_stride,
                          vp8_sub_block_mode mode, uint8_t* dst, int dst_stride, uint8_t top_left);

// What stands around a frame for intra prediction: 127 above, 129 to the left.
void vp8_setup_intra_recon(yv12_buffer_config* buf);
void vp8_setup_intra_recon_top_line(yv12_buffer_config* buf);

// The filters between samples, and the precision of chroma vectors, as the stream's version says.
void vp8_choose_predictors(const vp8_common& cm, vp8_macroblockd* xd);

// The whole macroblock into `dst`, vectors clamped when its record says so.
void vp8_build_inter_predictors_mb(vp8_macroblockd* xd);
void vp8_build_inter16x16_predictors_mb(const vp8_macroblockd* xd, uint8_t* dst_y, uint8_t* dst_u,
                                        uint8_t* dst_v, int dst_ystride, int dst_uvstride);

// For the encoder, without clamping. The first writes where it is told, the others into the
// predictor buffer.
void vp8_build_inter16x16_predictors_mby(const vp8_macroblockd* xd, uint8_t* dst_y,
                                         int dst_ystride);
void vp8_build_inter16x16_predictors_mbuv(vp8_macroblockd* xd);
void vp8_build_inter4x4_predictors_mbuv(vp8_macroblockd* xd);  // from the luma blocks' vectors
void vp8_build_inter_predictors_b(const vp8_blockd* block, int predictor_stride,
                                  const uint8_t* base_pre, int pre_stride,
                                  vp8_subpixel_predict_fn predict);

}  // namespace OrvanRTC

#endif  // VP8_COMMON_VP8_PREDICTION_H_
