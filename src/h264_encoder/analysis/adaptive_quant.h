// Shares quality out within a picture: busy macroblocks hide more than flat ones.
#ifndef H264_ENCODER_ANALYSIS_ADAPTIVE_QUANT_H_
#define H264_ENCODER_ANALYSIS_ADAPTIVE_QUANT_H_

#include <cstdint>

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// Sets the QP offset of each macroblock of an input picture, and the pixel statistics by which
// weights are found. The caller may want other offsets on top (null: none).
void h264_adaptive_quant_frame(h264_t* h, h264_frame_t* frame, const float* quant_offsets);

float h264_log2(uint32_t x);      // x >= 1; good to a hundredth
int h264_exp2fix8(float offset);  // 256 * 2^(-offset / 6), at most 0xffff

}  // namespace OrvanRTC

#endif  // H264_ENCODER_ANALYSIS_ADAPTIVE_QUANT_H_
