// Quantisation that weighs the error of each level against the bits that the block will take. In
// place of the quantisers of the kernels; all return whether a level is left.
#ifndef H264_ENCODER_MACROBLOCK_TRELLIS_H_
#define H264_ENCODER_MACROBLOCK_TRELLIS_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// By quantisation list, block category and 4x4 block. The first coefficient of AC blocks is left
// alone.
bool h264_quant_4x4_trellis(h264_t* h, int16_t dct[16], int list, int qp, int category, int block);
bool h264_quant_8x8_trellis(h264_t* h, int16_t dct[64], int list, int qp, int i8);

// The DCs of a 16x16 intra macroblock's plane, and of chroma: 4, or 8 with 4:2:2.
bool h264_quant_luma_dc_trellis(h264_t* h, int16_t dct[16], int qp, int plane);
bool h264_quant_chroma_dc_trellis(h264_t* h, int16_t* dct, int list, int qp);

// For detail that is worth keeping (i_psy_trellis): the source's own coefficients, before the
// macroblock is coded.
void h264_psy_trellis_init(h264_t* h, bool both_transforms);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_MACROBLOCK_TRELLIS_H_
