// The four lists that CAVLC makes of an 8x8 block.
#include "h264_encoder/kernels/simd.h"
#include "h264_encoder/kernels/variants.h"
#include "h264_encoder/kernels/zigzag.h"

namespace OrvanRTC {
namespace {

// Of 32 levels, which belong to lists 0, 1, 2, 3, 0, 1...; 8 for each list.
struct Lists {
  // Each half brings four levels of each list; joining 64-bit parts puts those of the first 16
  // levels in front, so list[0] is 0, 4, 8, ... 28.
  explicit Lists(const int16_t* src) {
    const Halves first(src);
    const Halves second(src + 16);
    list[0] = _mm_unpacklo_epi64(first.lists01, second.lists01);
    list[1] = _mm_unpackhi_epi64(first.lists01, second.lists01);
    list[2] = _mm_unpacklo_epi64(first.lists23, second.lists23);
    list[3] = _mm_unpackhi_epi64(first.lists23, second.lists23);
  }
  struct Halves {
    // Two rounds of interleaving sort by list. Levels 0 to 15 become 0, 8, 1, 9, ... and 4, 12, 5,
    // 13, ..., then 0, 4, 8, 12, 1, 5, 9, 13 in lists01 and the rest in lists23.
    explicit Halves(const int16_t* src) {
      const __m128i a = Load16(src);
      const __m128i b = Load16(src + 8);
      const __m128i low = _mm_unpacklo_epi16(a, b);
      const __m128i high = _mm_unpackhi_epi16(a, b);
      lists01 = _mm_unpacklo_epi16(low, high);
      lists23 = _mm_unpackhi_epi16(low, high);
    }
    __m128i lists01;
    __m128i lists23;
  };
  __m128i list[4];
};

void Interleave8x8Cavlc(int16_t dst[64], const int16_t src[64], uint8_t* nnz) {
  const Lists first(src);
  const Lists second(src + 32);
  for (int i = 0; i < 4; ++i) {
    Store16(dst + 16 * i, first.list[i]);
    Store16(dst + 16 * i + 8, second.list[i]);
    const __m128i any = _mm_or_si128(first.list[i], second.list[i]);
    // The mask is 0xffff only if all 16 bytes are zero. Comparing bytes is enough: a level of 256
    // has a zero low byte, but its high byte still clears a bit.
    const int zeros = _mm_movemask_epi8(_mm_cmpeq_epi8(any, _mm_setzero_si128()));
    nnz[(i & 1) + 8 * (i >> 1)] = zeros != 0xffff;
  }
}

}  // namespace

void h264_zigzag_init_sse2(h264_zigzag_function_t* table) {
  table->interleave_8x8_cavlc = Interleave8x8Cavlc;
}

}  // namespace OrvanRTC
