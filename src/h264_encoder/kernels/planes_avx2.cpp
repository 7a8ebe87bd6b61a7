// Half samples of references, 32 at once; planes_ssse3.cpp has the same steps in halves.
#include "h264_encoder/kernels/mc.h"
#include "h264_encoder/kernels/simd.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

constexpr int kStep = 32;

template <typename Part>
void ForSteps(int first, int end, const Part& part) {
  int x = first;
  for (; x < end - kStep; x += kStep) part(x);
  part(end - kStep);
}

__m256i Load32(const void* p) { return _mm256_loadu_si256(static_cast<const __m256i*>(p)); }
void Store32(void* p, __m256i value) { _mm256_storeu_si256(static_cast<__m256i*>(p), value); }

__m256i Weights(int first, int second) {
  return _mm256_set1_epi16(static_cast<int16_t>((first & 0xff) | (second << 8)));
}

// Unrounded words of 32 places: 0..7 and 16..23 in low, the others in high.
struct SixTaps {
  SixTaps(const uint8_t* p, ptrdiff_t step) {
    Add(p - 2 * step, p - step, Weights(1, -5), true);
    Add(p, p + step, Weights(20, 20), false);
    Add(p + 2 * step, p + 3 * step, Weights(-5, 1), false);
  }

  void Add(const uint8_t* a, const uint8_t* b, __m256i weights, bool first) {
    const __m256i row_a = Load32(a);
    const __m256i row_b = Load32(b);
    const __m256i low_part = _mm256_maddubs_epi16(_mm256_unpacklo_epi8(row_a, row_b), weights);
    const __m256i high_part = _mm256_maddubs_epi16(_mm256_unpackhi_epi8(row_a, row_b), weights);
    low = first ? low_part : _mm256_add_epi16(low, low_part);
    high = first ? high_part : _mm256_add_epi16(high, high_part);
  }

  __m256i low;
  __m256i high;
};

__m256i RoundSum(__m256i low, __m256i high) {
  const __m256i half = _mm256_set1_epi16(16);
  return _mm256_packus_epi16(_mm256_srai_epi16(_mm256_add_epi16(low, half), 5),
                             _mm256_srai_epi16(_mm256_add_epi16(high, half), 5));
}

// Packing works in each half of the register; this puts 32 bytes back in order.
__m256i InOrder(__m256i packed) { return _mm256_permute4x64_epi64(packed, 0xd8); }

__m256i Diagonal16(const int16_t* p) {
  const __m256i outer = _mm256_add_epi16(Load32(p - 2), Load32(p + 3));
  const __m256i second = _mm256_add_epi16(Load32(p - 1), Load32(p + 2));
  const __m256i inner = _mm256_add_epi16(Load32(p), Load32(p + 1));
  const __m256i one = _mm256_set1_epi16(1);
  const __m256i outer_weights = _mm256_set1_epi32((-5 * 0x10000) | 1);
  const __m256i inner_weights = _mm256_set1_epi32((512 << 16) | 20);  // with the rounding
  const __m256i low =
      _mm256_add_epi32(_mm256_madd_epi16(_mm256_unpacklo_epi16(outer, second), outer_weights),
                       _mm256_madd_epi16(_mm256_unpacklo_epi16(inner, one), inner_weights));
  const __m256i high =
      _mm256_add_epi32(_mm256_madd_epi16(_mm256_unpackhi_epi16(outer, second), outer_weights),
                       _mm256_madd_epi16(_mm256_unpackhi_epi16(inner, one), inner_weights));
  return _mm256_packs_epi32(_mm256_srai_epi32(low, 10), _mm256_srai_epi32(high, 10));
}

void HpelFilter(uint8_t* dst_h, uint8_t* dst_v, uint8_t* dst_c, const uint8_t* src,
                ptrdiff_t stride, int width, int height, int16_t* scratch) {
  int16_t* const vertical = scratch + 16;
  for (int y = 0; y < height; ++y) {
    ForSteps(-2, width + 3, [=](int x) {
      const SixTaps sum(src + x, stride);
      Store32(vertical + x, _mm256_permute2x128_si256(sum.low, sum.high, 0x20));
      Store32(vertical + x + 16, _mm256_permute2x128_si256(sum.low, sum.high, 0x31));
    });
    ForSteps(0, width, [=](int x) {
      const int16_t* const sums = vertical + x;
      const SixTaps sum(src + x, 1);
      Store32(dst_h + x, RoundSum(sum.low, sum.high));
      Store32(dst_v + x, InOrder(RoundSum(Load32(sums), Load32(sums + 16))));
      Store32(dst_c + x, InOrder(_mm256_packus_epi16(Diagonal16(sums), Diagonal16(sums + 16))));
    });
    dst_h += stride;
    dst_v += stride;
    dst_c += stride;
    src += stride;
  }
}

}  // namespace

void h264_planes_init_avx2(h264_mc_functions_t* table) { table->hpel_filter = HpelFilter; }

}  // namespace OrvanRTC
