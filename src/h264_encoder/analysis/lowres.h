// What a picture is going to cost, estimated at half resolution: an 8x8 block stands for each
// macroblock, searched in other pictures and predicted from its neighbours.
#ifndef H264_ENCODER_ANALYSIS_LOWRES_H_
#define H264_ENCODER_ANALYSIS_LOWRES_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

constexpr int H264_LOWRES_COST_MASK = (1 << 14) - 1;  // of lowres_costs

// Builds the half-resolution planes of an input picture, filled up to whole macroblocks.
void h264_frame_init_lowres(const h264_t* h, h264_frame_t* frame);

// How many macroblocks count for the cost of a picture. The outer ring would count for more than it
// says, unless there is little else.
int h264_lowres_scored(const h264_t* h);

// Estimates frames[b] as predicted from frames[p0], before it, and with b < p1 from frames[p1] too;
// intra where all three are the same. Asked again, it answers what it has found. Uses the search
// state of h->mb, so no macroblock may be under work.
int h264_slicetype_frame_cost(h264_t* h, h264_frame_t* const* frames, int p0, int p1, int b);

// The same once the quantiser of each macroblock is known to differ by its offset. Rewrites the
// rows, too. Distances are those to the two references.
int h264_slicetype_frame_cost_recalculate(const h264_t* h, h264_frame_t* frame, int before,
                                          int behind);

// Hands the estimate of the picture being coded over to rate control: its rows go into the
// reconstructed frame, its sum is returned.
int h264_rc_analyse_slice(h264_t* h);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_ANALYSIS_LOWRES_H_
