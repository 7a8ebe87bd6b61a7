// Macroblocks whose differences from the prediction are sent as they are.
#ifndef H264_ENCODER_MACROBLOCK_LOSSLESS_H_
#define H264_ENCODER_MACROBLOCK_LOSSLESS_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// In place of the steps that transform and quantise. Each predicts first, except for inter blocks.
void h264_lossless_i4x4(h264_t* h, int block, int mode);
void h264_lossless_i16x16(h264_t* h);
void h264_lossless_inter(h264_t* h);
void h264_lossless_chroma(h264_t* h, bool inter);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_MACROBLOCK_LOSSLESS_H_
