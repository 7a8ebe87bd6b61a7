// What a choice costs when it is really coded: the error of what a viewer sees, plus lambda times
// the bits.
#ifndef H264_ENCODER_MEASURE_RD_COST_H_
#define H264_ENCODER_MEASURE_RD_COST_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

constexpr uint64_t COST_MAX64 = uint64_t{1} << 60;

// lambda2 is the error that a bit is worth (24.8). All leave reconstruction, levels and flags of
// what they measured.

// The macroblock as h->mb describes it, at most COST_MAX.
int h264_rd_cost_mb(h264_t* h, int lambda2);
// The error alone, of what the reconstruction holds.
int h264_ssd_mb(h264_t* h);

// Parts of it, in 1/256 of that; to be compared with each other only. The prediction of the inter
// partition, which starts at 8x8 block i8, has to be in place.
uint64_t h264_rd_cost_part(h264_t* h, int lambda2, int i8, int i_pixel);
// edge: filtered, H264_EDGE_SIZE bytes for each plane that is coded like luma.
// The same for a part of an 8x8 block, which starts at a 4x4 block; without chroma that has fewer
// samples.
uint64_t h264_rd_cost_subpart(h264_t* h, int lambda2, int block, int i_pixel);
uint64_t h264_rd_cost_i8x8(h264_t* h, int lambda2, int i8, int mode, uint8_t* edge);
uint64_t h264_rd_cost_i4x4(h264_t* h, int lambda2, int block, int mode);
// `code`: transform and quantise first; otherwise the levels are there.
uint64_t h264_rd_cost_chroma(h264_t* h, int lambda2, int mode, bool code);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_MEASURE_RD_COST_H_
