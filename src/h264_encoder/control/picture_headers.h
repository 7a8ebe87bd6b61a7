// Everything that goes out in front of the slices of a picture.
#ifndef H264_ENCODER_CONTROL_PICTURE_HEADERS_H_
#define H264_ENCODER_CONTROL_PICTURE_HEADERS_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// Delimiter, parameter sets and messages, as the picture needs them. Their bytes, with the start
// code and header of the first slice; -1 when memory is short.
int h264_write_picture_headers(h264_t* h);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_CONTROL_PICTURE_HEADERS_H_
