// Periodic intra refresh: in place of key pictures, intra columns move from left to right through P
// pictures. To the left of them nothing depends on what was sent before they started.
#ifndef H264_ENCODER_ANALYSIS_INTRA_REFRESH_H_
#define H264_ENCODER_ANALYSIS_INTRA_REFRESH_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// Which columns the picture renews, once its reference is known. The first one of a round becomes a
// key picture.
void h264_refresh_plan(h264_t* h);

// After how many pictures somebody who starts at this key picture sees all of them right.
int h264_refresh_pictures(const h264_t* h);

// What the columns take beyond the estimate, in which they are predicted from the picture at this
// distance. Goes into the rows of the reconstruction as well.
int h264_refresh_cost(const h264_t* h, int distance);

// For the current macroblock: whether it has to be intra, which then keeps it from what isn't
// renewed yet, and how far vectors may point.
bool h264_refresh_is_due(h264_t* h);
void h264_refresh_limit_vectors(h264_t* h);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_ANALYSIS_INTRA_REFRESH_H_
