// The ideal decoder of the standard: its buffer as the stream describes it, and when each picture
// enters and leaves it.
#ifndef H264_ENCODER_CONTROL_HRD_H_
#define H264_ENCODER_CONTROL_HRD_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// Settles rate (bit/s) and size (bits) of the buffer as far as the stream can tell them, and puts
// them into the sequence parameter set.
void h264_hrd_init(h264_t* h, double* rate, double* size);

// Before a key picture: how full the buffer is when its first bit arrives.
void h264_hrd_fullness(h264_t* h);

// After a picture: its times.
void h264_hrd_picture(h264_t* h, int bits);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_CONTROL_HRD_H_
