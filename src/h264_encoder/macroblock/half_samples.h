// Half samples of reference frames. They take three times the memory of the samples, and in a call
// a decoder holds many references, of which few are predicted from: there the frames used last
// share a few sets, and one that comes into use again is filtered again.
#ifndef H264_ENCODER_MACROBLOCK_HALF_SAMPLES_H_
#define H264_ENCODER_MACROBLOCK_HALF_SAMPLES_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// Before any frame is made; without sets to share, each one has its own. 0, or -1 when memory is
// short.
int h264_half_samples_allocate(h264_t* h);
void h264_half_samples_free(h264_t* h);

// Before a picture is coded: of a reference, and room for those of its own reconstruction.
void h264_half_samples_restore(h264_t* h, h264_frame_t* reference);
void h264_half_samples_take(h264_t* h, h264_frame_t* fdec);

// Behind a finished macroblock row with its border; with them the sums for exhaustive search.
void h264_half_samples_filter_row(const h264_t* h, h264_frame_t* frame, int mb_y);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_MACROBLOCK_HALF_SAMPLES_H_
