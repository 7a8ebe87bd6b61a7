// Payloads copied 16 bytes at once as long as no two zeros follow each other.
#include "h264_encoder/kernels/simd.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {

uint8_t* h264_nal_escape_sse2(uint8_t* dst, const uint8_t* src, const uint8_t* end) {
  constexpr uint8_t kEmulationPrevention = 3;
  int zeros = 0;  // at the end of what is written
  while (src < end) {
    if (zeros < 2 && end - src >= 16) {
      const __m128i bytes = Load16(src);
      const int is_zero = _mm_movemask_epi8(_mm_cmpeq_epi8(bytes, _mm_setzero_si128()));
      const int second_zero = is_zero & (is_zero << 1 | zeros);
      // What follows a pair of zeros is written over later: each byte left adds at least one.
      Store16(dst, bytes);
      const int copied = second_zero ? __builtin_ctz(second_zero) + 1 : 16;
      zeros = second_zero ? 2 : is_zero >> 15;
      dst += copied;
      src += copied;
      continue;
    }
    if (zeros >= 2 && *src <= 3) {
      *dst++ = kEmulationPrevention;
      zeros = 0;
    }
    zeros = *src == 0 ? zeros + 1 : 0;
    *dst++ = *src++;
  }
  return dst;
}

}  // namespace OrvanRTC
