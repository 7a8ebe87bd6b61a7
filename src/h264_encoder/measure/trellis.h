// Quantisation that weighs the error of each level against the bits that the block will take. In
// place of the quantisers of the kernels; all return whether a level is left.
#ifndef H264_ENCODER_MEASURE_TRELLIS_H_
#define H264_ENCODER_MEASURE_TRELLIS_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// By quantisation list, block category and 4x4 block. The first coefficient of AC blocks is left
// alone.
bool h264_quant_4x4_trellis(h264_t* h, int16_t dct[16], int list, int qp, int category, int block);
bool h264_quant_8x8_trellis(h264_t* h, int16_t dct[64], int list, int qp, int i8);

// The DCs of a 16x16 intra macroblock, and of a chroma plane.
bool h264_quant_luma_dc_trellis(h264_t* h, int16_t dct[16], int qp);
bool h264_quant_chroma_dc_trellis(h264_t* h, int16_t dct[4], int list, int qp);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_MEASURE_TRELLIS_H_
