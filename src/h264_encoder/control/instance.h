// What an instance consists of, for tests and benchmarks that look inside.
#ifndef H264_ENCODER_CONTROL_INSTANCE_H_
#define H264_ENCODER_CONTROL_INSTANCE_H_

#include "h264_encoder/common/encoder.h"
#include "h264_encoder/h264enc.h"

namespace OrvanRTC {

struct h264enc_t {
  h264_t* enc;  // null when it could not be opened
  h264_picture_t pic;
};

}  // namespace OrvanRTC

#endif  // H264_ENCODER_CONTROL_INSTANCE_H_
