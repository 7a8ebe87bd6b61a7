// Codes the macroblocks of a picture, filters its reconstruction a row behind, and hands it out.
#ifndef H264_ENCODER_CONTROL_SLICE_H_
#define H264_ENCODER_CONTROL_SLICE_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// 0, or -1 when memory is short.
int h264_slices_write(h264_t* h);

// Closes the picture: its units, its size in bytes, and what it looks like. -1 when memory is
// short.
int h264_encoder_frame_end(h264_t* h, h264_nal_t** pp_nal, int* pi_nal, h264_picture_t* pic_out);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_CONTROL_SLICE_H_
