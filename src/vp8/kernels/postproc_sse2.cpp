// Temporal smoothing of the output with SSE2.
#include "common/simd.h"
#include "vp8/kernels/variants.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// Moves each sample from its previous value towards the current one: by half or more for small
// differences, and all the way from a size of 10 on. SmoothOverTime widens eight samples at a time
// for Smoothed and stores the result both as output and in previous, where the next call starts
// from it.
__m128i Select(__m128i mask, __m128i yes, __m128i no) {
  return _mm_or_si128(_mm_and_si128(mask, yes), _mm_andnot_si128(mask, no));
}

// Eight samples in 16 bits each.
__m128i Smoothed(__m128i current, __m128i previous) {
  const __m128i difference = _mm_sub_epi16(current, previous);
  const __m128i size = _mm_max_epi16(difference, _mm_sub_epi16(previous, current));
  const auto share = [difference](int16_t factor) {
    const __m128i product = _mm_mullo_epi16(difference, _mm_set1_epi16(factor));
    return _mm_srai_epi16(_mm_add_epi16(product, _mm_set1_epi16(32)), 6);
  };
  const auto below = [size](int16_t limit) { return _mm_cmplt_epi16(size, _mm_set1_epi16(limit)); };
  // Widest limit first, so that each narrower one overrides it. From 100 to 104 the size is 4 and
  // the factor 42: (168 + 32) >> 6 is 3, which gives 103.
  __m128i change = Select(below(10), share(52), difference);
  change = Select(below(6), share(42), change);
  change = Select(below(3), share(32), change);
  return _mm_add_epi16(previous, change);
}

void SmoothOverTime(const uint8_t* current, uint8_t* previous, uint8_t* output, int count) {
  const __m128i zero = _mm_setzero_si128();
  // Works in whole eights, so the buffers need room for count rounded up to a multiple of 8.
  for (int i = 0; i < count; i += 8) {
    const __m128i result = Smoothed(_mm_unpacklo_epi8(Load8(current + i), zero),
                                    _mm_unpacklo_epi8(Load8(previous + i), zero));
    const __m128i samples = _mm_packus_epi16(result, result);
    Store8(previous + i, samples);
    Store8(output + i, samples);
  }
}

}  // namespace

void vp8_init_postproc_sse2(vp8_kernel_table* table) { table->temporal_smooth = SmoothOverTime; }

}  // namespace OrvanRTC
