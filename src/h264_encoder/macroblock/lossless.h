// Macroblocks whose differences from the prediction are sent as they are.
#ifndef H264_ENCODER_MACROBLOCK_LOSSLESS_H_
#define H264_ENCODER_MACROBLOCK_LOSSLESS_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// Intra prediction as a decoder makes it for such macroblocks.
void h264_predict_lossless_4x4(h264_t* h, int block, int mode);
void h264_predict_lossless_16x16(h264_t* h, int plane, int mode);
void h264_predict_lossless_chroma(h264_t* h, int mode);

// In place of the steps that transform and quantise, from the prediction that is there.
void h264_lossless_i4x4(h264_t* h, int block);
void h264_lossless_i16x16(h264_t* h, int plane);
void h264_lossless_inter_8x8(h264_t* h, int i8);
void h264_lossless_chroma(h264_t* h);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_MACROBLOCK_LOSSLESS_H_
