// Finds the weights with which a picture that gets lighter or darker is predicted.
#ifndef H264_ENCODER_ANALYSIS_WEIGHTS_H_
#define H264_ENCODER_ANALYSIS_WEIGHTS_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// Writes frame->weight[0] for a reference that lies `distance` pictures before. Before the
// half-resolution search (b_lookahead) only luma is looked at, and frame->weighted[0] becomes the
// weighted half-resolution plane of the reference.
void h264_weights_analyse(h264_t* h, h264_frame_t* frame, h264_frame_t* ref, int distance,
                          bool b_lookahead);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_ANALYSIS_WEIGHTS_H_
