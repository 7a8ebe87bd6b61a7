// Inter prediction of the macroblock, and the vectors that are predicted for it.
#ifndef H264_ENCODER_MACROBLOCK_PREDICTION_H_
#define H264_ENCODER_MACROBLOCK_PREDICTION_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// Into the reconstruction buffer, as partition, references and vectors in the cache say.
void h264_mb_mc(h264_t* h);
// Only of 8x8 block i8.
void h264_mb_mc_8x8(h264_t* h, int i8);
// The skip prediction, luma and chroma: from reference 0 with the vector pskip_mv.
void h264_mb_mc_pskip_luma(h264_t* h);
void h264_mb_mc_pskip_chroma(h264_t* h);

// For the partition that starts at 4x4 block idx and is `width` blocks wide, with the reference
// that the cache has there.
void h264_mb_predict_mv(const h264_t* h, int list, int idx, int width, int16_t mvp[2]);
void h264_mb_predict_mv_16x16(const h264_t* h, int list, int ref, int16_t mvp[2]);
void h264_mb_predict_mv_pskip(const h264_t* h, int16_t mv[2]);

// Direct mode: references and vectors that follow from the neighbours or from the next reference.
// Fills the cache, and sets the partition. False when the macroblock can't have it. *changed, if
// wanted: whether it differs from the last result.
bool h264_mb_predict_mv_direct16x16(h264_t* h, bool* changed);
// Into the cache again, for one 8x8 block.
void h264_mb_load_mv_direct8x8(h264_t* h, int i8);

// Mode that is cheapest to write for an intra 4x4 block, or for the 8x8 block that it starts.
int h264_mb_predict_intra4x4_mode(const h264_t* h, int block);

// Vectors worth trying for a 16x16 block; at most 9.
void h264_mb_predict_mv_ref16x16(const h264_t* h, int list, int ref, int16_t mvc[9][2], int* count);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_MACROBLOCK_PREDICTION_H_
