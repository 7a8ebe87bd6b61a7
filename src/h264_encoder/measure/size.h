// How many bits the macroblock would take, or a part of it, in 1/256 bit. Nothing is written;
// counts of variable-length codes leave the numbers of coefficients in the cache, as the writer
// does.
#ifndef H264_ENCODER_MEASURE_SIZE_H_
#define H264_ENCODER_MEASURE_SIZE_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

int64_t h264_macroblock_size(h264_t* h);

// Vector and residual of the inter partition that starts at 8x8 block i8.
int64_t h264_partition_size(h264_t* h, int i8, int i_pixel);

// The same for a part of an 8x8 block, which starts at a 4x4 block; without chroma that has fewer
// samples.
int64_t h264_subpartition_size(h264_t* h, int block, int i_pixel);

// Mode and residual of an intra block.
int64_t h264_i8x8_size(h264_t* h, int i8, int mode);
int64_t h264_i4x4_size(h264_t* h, int block, int mode);

// Intra chroma: mode and residual.
int64_t h264_chroma_size(h264_t* h);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_MEASURE_SIZE_H_
