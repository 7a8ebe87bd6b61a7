// Intra prediction in place, from the neighbours around the block in the reconstruction buffer.
#ifndef H264_ENCODER_KERNELS_PREDICT_H_
#define H264_ENCODER_KERNELS_PREDICT_H_

#include <cstdint>

#include "h264_encoder/kernels/block.h"
#include "system_wrappers/cpu_info.h"

namespace OrvanRTC {

// The first ones are numbered as in the bitstream. The DC modes behind them serve blocks whose
// neighbours are missing, and are coded as DC.
enum h264_predict_16x16_mode : int {
  I_PRED_16x16_V = 0,
  I_PRED_16x16_H = 1,
  I_PRED_16x16_DC = 2,
  I_PRED_16x16_P = 3,
  I_PRED_16x16_DC_LEFT = 4,
  I_PRED_16x16_DC_TOP = 5,
  I_PRED_16x16_DC_128 = 6,
};
enum h264_predict_chroma_mode : int {
  I_PRED_CHROMA_DC = 0,
  I_PRED_CHROMA_H = 1,
  I_PRED_CHROMA_V = 2,
  I_PRED_CHROMA_P = 3,
  I_PRED_CHROMA_DC_LEFT = 4,
  I_PRED_CHROMA_DC_TOP = 5,
  I_PRED_CHROMA_DC_128 = 6,
};
// 8x8 luma blocks have the same modes.
enum h264_predict_4x4_mode : int {
  I_PRED_4x4_V = 0,
  I_PRED_4x4_H = 1,
  I_PRED_4x4_DC = 2,
  I_PRED_4x4_DDL = 3,
  I_PRED_4x4_DDR = 4,
  I_PRED_4x4_VR = 5,
  I_PRED_4x4_HD = 6,
  I_PRED_4x4_VL = 7,
  I_PRED_4x4_HU = 8,
  I_PRED_4x4_DC_LEFT = 9,
  I_PRED_4x4_DC_TOP = 10,
  I_PRED_4x4_DC_128 = 11,
};

// A mode is used only when its neighbours exist. A 4x4 block without the samples above to the right
// finds the last one above copied there.
using h264_predict_t = void (*)(uint8_t* fdec);

// 8x8 luma blocks are predicted from a filtered edge of 36 bytes, aligned to 32: the left column
// upwards at 7 to 14, the corner at 15, the row above and its continuation at 16 to 31.
using h264_predict_8x8_t = void (*)(uint8_t* fdec, const uint8_t edge[36]);

// Refreshes parts of the edge: 1 left and corner, 2 above, 4 above to the right (only with 2).
// Neighbours: 8 the corner exists, 4 the row above continues.
using h264_predict_8x8_filter_t = void (*)(const uint8_t* fdec, uint8_t edge[36], int neighbours,
                                           int parts);

void h264_predict_16x16_init(h264_predict_t table[7], CpuFeatures features);
void h264_predict_8x8c_init(h264_predict_t table[7], CpuFeatures features);
void h264_predict_8x16c_init(h264_predict_t table[7], CpuFeatures features);
void h264_predict_8x8_init(h264_predict_8x8_t table[12], h264_predict_8x8_filter_t* filter,
                           CpuFeatures features);
void h264_predict_4x4_init(h264_predict_t table[12], CpuFeatures features);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_PREDICT_H_
