// Sums of absolute differences at eight positions in a row, with the instruction that SSE4.1 has
// for them.
#include "common/simd.h"
#include "vp8/kernels/variants.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// Reads 16 samples of the reference from every eighth column on.
template <int width, int height>
void SadX8(const uint8_t* source, int source_stride, const uint8_t* reference, int reference_stride,
           uint16_t* sads) {
  __m128i sums = _mm_setzero_si128();
  for (int row = 0; row < height; ++row) {
    for (int x = 0; x < width; x += 8) {
      const __m128i samples = width == 4 ? Load4(source + x) : Load8(source + x);
      const __m128i others = Load16(reference + x);
      sums = _mm_add_epi16(sums, _mm_mpsadbw_epu8(others, samples, 0));  // samples 0 to 3
      if (width > 4) sums = _mm_add_epi16(sums, _mm_mpsadbw_epu8(others, samples, 5));  // 4 to 7
    }
    source += source_stride;
    reference += reference_stride;
  }
  Store16(sads, sums);
}

}  // namespace

void vp8_init_sad_sse41(vp8_kernel_table* table) {
  table->sad16x16x8 = SadX8<16, 16>;
  table->sad16x8x8 = SadX8<16, 8>;
  table->sad8x16x8 = SadX8<8, 16>;
  table->sad8x8x8 = SadX8<8, 8>;
  table->sad4x4x8 = SadX8<4, 4>;
}

}  // namespace OrvanRTC
