// Parameter records as text: fields set by the names of their options, and a summary.
#ifndef H264_ENCODER_CONTROL_PARAM_OPTIONS_H_
#define H264_ENCODER_CONTROL_PARAM_OPTIONS_H_

#include <string>

#include "h264_encoder/common/param.h"

namespace OrvanRTC {

enum h264_param_parse_result : int { H264_PARAM_BAD_NAME = -1, H264_PARAM_BAD_VALUE = -2 };

// 0, or one of the above. '_' stands for '-', "no-" or "no" in front turns a switch around, and a
// missing value is "true". A bad value may leave its field half set.
int h264_param_parse(h264_param_t* param, const char* name, const char* value);

// "WIDTHxHEIGHT NAME=VALUE ..." with what a second pass has to have in common with the first.
std::string h264_param2string(const h264_param_t& param);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_CONTROL_PARAM_OPTIONS_H_
