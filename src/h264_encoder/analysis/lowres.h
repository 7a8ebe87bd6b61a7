// What a picture is going to cost, estimated at half resolution: an 8x8 block stands for each
// macroblock, searched in the picture before and predicted from its neighbours.
#ifndef H264_ENCODER_ANALYSIS_LOWRES_H_
#define H264_ENCODER_ANALYSIS_LOWRES_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// Index into the cost tables of a frame.
constexpr int H264_COST_INTRA = 0;
constexpr int H264_COST_INTER = 1;

// Builds the half-resolution planes of an input picture, filled up to whole macroblocks.
void h264_frame_init_lowres(const h264_t* h, h264_frame_t* frame);

// Estimates `frame`, predicted from `ref`, or only intra when that is null. Does nothing twice.
// Uses the search state of h->mb, so no macroblock may be under work.
void h264_slicetype_frame_cost(h264_t* h, h264_frame_t* frame, const h264_frame_t* ref);

// Hands the estimate of the picture being coded over to rate control: its rows go into the
// reconstructed frame, its sum is returned.
int h264_rc_analyse_slice(h264_t* h);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_ANALYSIS_LOWRES_H_
