// Payload of a NAL unit with the bytes that keep it free of start codes.
#ifndef H264_ENCODER_KERNELS_NAL_ESCAPE_H_
#define H264_ENCODER_KERNELS_NAL_ESCAPE_H_

#include <cstdint>

#include "system_wrappers/cpu_info.h"

namespace OrvanRTC {

// Returns the end of what it wrote: up to half more than it read. It may read up to 63 bytes behind
// the end of the source and write up to 31 behind its own.
using h264_nal_escape_t = uint8_t* (*)(uint8_t* dst, const uint8_t* src, const uint8_t* end);

uint8_t* h264_nal_escape(uint8_t* dst, const uint8_t* src, const uint8_t* end);

void h264_nal_escape_init(h264_nal_escape_t* entry, CpuFeatures features);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_NAL_ESCAPE_H_
