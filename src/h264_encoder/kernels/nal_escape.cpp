/*
 * Copies the payload byte by byte and puts a 3 before each byte of 0 to 3 that follows two zeros.
 */
#include "h264_encoder/kernels/nal_escape.h"

#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {

uint8_t* h264_nal_escape(uint8_t* dst, const uint8_t* src, const uint8_t* end) {
  int zeros = 0;
  while (src < end) {
    if (zeros >= 2 && *src <= 3) {
      *dst++ = 3;
      // 0 0 0 0 becomes 0 0 3 0 0.
      zeros = 0;
    }
    zeros = *src == 0 ? zeros + 1 : 0;
    *dst++ = *src++;
  }
  return dst;
}

void h264_nal_escape_init(h264_nal_escape_t* entry, CpuFeatures features) {
  *entry = h264_nal_escape;
  if (features & kCpuSse2) *entry = h264_nal_escape_sse2;
}

}  // namespace OrvanRTC
