// What macroblocks cost when they are really coded.
//
// Predictions are in xd.predictor: luma with rows of 16, chroma with rows of 8.
#ifndef VP8_ENCODER_SEARCH_RD_COSTS_H_
#define VP8_ENCODER_SEARCH_RD_COSTS_H_

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

struct vp8_rd_result {
  int rate = 0;        // 1/256 bit
  int distortion = 0;  // squared samples
};

// The tokens of a quantised block. The flags of its surroundings are renewed.
int vp8_cost_coeffs(const vp8_macroblock* x, int block, int type, uint8_t* above, uint8_t* left);

// The luma with its second-order block, and the chroma, with all steps from the residual on.
vp8_rd_result vp8_macroblock_yrd(vp8_macroblock* x);
vp8_rd_result vp8_macroblock_uvrd(vp8_macroblock* x);
// The chroma at the vector, or vectors, of the mode info.
vp8_rd_result vp8_rd_inter_uv(vp8_macroblock* x);

struct vp8_rd_chroma_result {
  vp8_rd_result total;
  int token_rate = 0;
  int eobs = 0;  // summed up
  vp8_prediction_mode mode = DC_PRED;
};
vp8_rd_chroma_result vp8_rd_pick_intra_mbuv(vp8_macroblock* x);

struct vp8_rd_luma_result {
  vp8_rd_result total;
  int token_rate = 0;
};
// False when the cost reaches `bound`. Leaves the modes in the mode info.
bool vp8_rd_pick_intra4x4_mby(vp8_macroblock* x, int bound, vp8_rd_luma_result* result);

// SPLITMV: false when nothing is below `bound`. Leaves the vectors in the mode info, and how they
// are written in the partition record.
bool vp8_rd_pick_best_segmentation(vp8_comp* cpi, vp8_macroblock* x, vp8_mv best_reference_mv,
                                   int bound, const int counts[4], int mv_threshold,
                                   vp8_rd_luma_result* result);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_SEARCH_RD_COSTS_H_
