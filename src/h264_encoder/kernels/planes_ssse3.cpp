// Half samples of references, half resolution of input frames.
#include "h264_encoder/kernels/mc.h"
#include "h264_encoder/kernels/simd.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

constexpr int kStep = 16;

// Runs over width in steps; the last one reaches back to end where the width does.
template <typename Part>
void ForSteps(int first, int end, const Part& part) {
  int x = first;
  for (; x < end - kStep; x += kStep) part(x);
  part(end - kStep);
}

__m128i Weights(int first, int second) {
  return _mm_set1_epi16(static_cast<int16_t>((first & 0xff) | (second << 8)));
}

// Six taps over bytes that lie `step` apart, for 16 places; unrounded words.
struct SixTaps {
  SixTaps(const uint8_t* p, ptrdiff_t step) {
    Add(p - 2 * step, p - step, Weights(1, -5), true);
    Add(p, p + step, Weights(20, 20), false);
    Add(p + 2 * step, p + 3 * step, Weights(-5, 1), false);
  }

  void Add(const uint8_t* a, const uint8_t* b, __m128i weights, bool first) {
    const __m128i row_a = Load16(a);
    const __m128i row_b = Load16(b);
    const __m128i low_part = _mm_maddubs_epi16(_mm_unpacklo_epi8(row_a, row_b), weights);
    const __m128i high_part = _mm_maddubs_epi16(_mm_unpackhi_epi8(row_a, row_b), weights);
    low = first ? low_part : _mm_add_epi16(low, low_part);
    high = first ? high_part : _mm_add_epi16(high, high_part);
  }

  __m128i low;
  __m128i high;
};

__m128i RoundSum(__m128i low, __m128i high) {
  const __m128i half = _mm_set1_epi16(16);
  return _mm_packus_epi16(_mm_srai_epi16(_mm_add_epi16(low, half), 5),
                          _mm_srai_epi16(_mm_add_epi16(high, half), 5));
}

// Six taps over the words of the first pass. Only the sums of two fit in 16 bits.
__m128i Diagonal8(const int16_t* p) {
  const __m128i outer = _mm_add_epi16(Load16(p - 2), Load16(p + 3));
  const __m128i second = _mm_add_epi16(Load16(p - 1), Load16(p + 2));
  const __m128i inner = _mm_add_epi16(Load16(p), Load16(p + 1));
  const __m128i one = _mm_set1_epi16(1);
  const __m128i outer_weights = _mm_set1_epi32((-5 * 0x10000) | 1);
  const __m128i inner_weights = _mm_set1_epi32((512 << 16) | 20);  // with the rounding
  const __m128i low =
      _mm_add_epi32(_mm_madd_epi16(_mm_unpacklo_epi16(outer, second), outer_weights),
                    _mm_madd_epi16(_mm_unpacklo_epi16(inner, one), inner_weights));
  const __m128i high =
      _mm_add_epi32(_mm_madd_epi16(_mm_unpackhi_epi16(outer, second), outer_weights),
                    _mm_madd_epi16(_mm_unpackhi_epi16(inner, one), inner_weights));
  return _mm_packs_epi32(_mm_srai_epi32(low, 10), _mm_srai_epi32(high, 10));
}

void HpelFilter(uint8_t* dst_h, uint8_t* dst_v, uint8_t* dst_c, const uint8_t* src,
                ptrdiff_t stride, int width, int height, int16_t* scratch) {
  int16_t* const vertical = scratch + 8;
  for (int y = 0; y < height; ++y) {
    ForSteps(-2, width + 3, [=](int x) {
      const SixTaps sum(src + x, stride);
      Store16(vertical + x, sum.low);
      Store16(vertical + x + 8, sum.high);
    });
    ForSteps(0, width, [=](int x) {
      const int16_t* const sums = vertical + x;
      const SixTaps sum(src + x, 1);
      Store16(dst_h + x, RoundSum(sum.low, sum.high));
      Store16(dst_v + x, RoundSum(Load16(sums), Load16(sums + 8)));
      Store16(dst_c + x, _mm_packus_epi16(Diagonal8(sums), Diagonal8(sums + 8)));
    });
    dst_h += stride;
    dst_v += stride;
    dst_c += stride;
    src += stride;
  }
}

}  // namespace

void h264_planes_init_ssse3(h264_mc_functions_t* table) { table->hpel_filter = HpelFilter; }

}  // namespace OrvanRTC
