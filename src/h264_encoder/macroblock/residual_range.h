// A stream may only hold levels whose residual stays within 16 bits at every step of the inverse
// transform: beyond them decoders disagree. Steps as coarse as some matrices make them can lead
// there, where the source is as harsh as black and white noise.
#ifndef H264_ENCODER_MACROBLOCK_RESIDUAL_RANGE_H_
#define H264_ENCODER_MACROBLOCK_RESIDUAL_RANGE_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// Of the macroblock just coded.
bool h264_residual_fits(const h264_t* h);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_MACROBLOCK_RESIDUAL_RANGE_H_
