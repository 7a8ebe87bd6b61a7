// Prediction between samples, and variances there, with SSSE3: two samples and their taps in one
// product.
#include "vp8/kernels/interpolation_simd.h"
#include "vp8/kernels/interpolation_taps.h"
#include "vp8/kernels/variance_simd.h"
#include "vp8/kernels/variants.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

__m128i TapPair(int first, int second) {
  return _mm_set1_epi16(static_cast<int16_t>((first & 255) | second << 8));
}

// Taps are paired so that no sum of two products leaves 16 bits, and negative ones stand in the
// first two pairs: what then leaves them is a sample of 255.
class SixTaps {
 public:
  explicit SixTaps(int offset)
      : taps_24_(TapPair(kVp8SixTaps[offset][2], kVp8SixTaps[offset][4])),
        taps_31_(TapPair(kVp8SixTaps[offset][3], kVp8SixTaps[offset][1])),
        taps_05_(TapPair(kVp8SixTaps[offset][0], kVp8SixTaps[offset][5])) {}

  __m128i Across(const uint8_t* p) const {
    const __m128i samples = Load16(p - 2);
    const __m128i pairs_24 = _mm_setr_epi8(2, 4, 3, 5, 4, 6, 5, 7, 6, 8, 7, 9, 8, 10, 9, 11);
    const __m128i pairs_31 = _mm_setr_epi8(3, 1, 4, 2, 5, 3, 6, 4, 7, 5, 8, 6, 9, 7, 10, 8);
    const __m128i pairs_05 = _mm_setr_epi8(0, 5, 1, 6, 2, 7, 3, 8, 4, 9, 5, 10, 6, 11, 7, 12);
    return Sum(_mm_shuffle_epi8(samples, pairs_24), _mm_shuffle_epi8(samples, pairs_31),
               _mm_shuffle_epi8(samples, pairs_05));
  }
  __m128i Down(const uint8_t* p, ptrdiff_t stride) const {
    const auto pair = [&](int first, int second) {
      return _mm_unpacklo_epi8(Load8(p + (first - 2) * stride), Load8(p + (second - 2) * stride));
    };
    return Sum(pair(2, 4), pair(3, 1), pair(0, 5));
  }

 private:
  __m128i Sum(__m128i samples_24, __m128i samples_31, __m128i samples_05) const {
    return _mm_adds_epi16(_mm_adds_epi16(_mm_maddubs_epi16(samples_24, taps_24_),
                                         _mm_maddubs_epi16(samples_31, taps_31_)),
                          _mm_maddubs_epi16(samples_05, taps_05_));
  }

  __m128i taps_24_, taps_31_, taps_05_;
};

// For offsets above 0, whose taps fit a byte with its sign.
class TwoTaps {
 public:
  explicit TwoTaps(int offset) : taps_(TapPair(128 - 16 * offset, 16 * offset)) {}
  __m128i Across(const uint8_t* p) const { return Down(p, 1); }
  __m128i Down(const uint8_t* p, ptrdiff_t stride) const {
    return _mm_maddubs_epi16(_mm_unpacklo_epi8(Load8(p), Load8(p + stride)), taps_);
  }

 private:
  __m128i taps_;
};

}  // namespace

void vp8_init_interpolation_ssse3(vp8_kernel_table* table) {
  table->sixtap_predict16x16 = PredictBetween<SixTaps, 2, 3, 16, 16>;
  table->sixtap_predict8x8 = PredictBetween<SixTaps, 2, 3, 8, 8>;
  table->sixtap_predict8x4 = PredictBetween<SixTaps, 2, 3, 8, 4>;
  table->sixtap_predict4x4 = PredictBetween<SixTaps, 2, 3, 4, 4>;
  table->bilinear_predict16x16 = PredictBetween<TwoTaps, 0, 1, 16, 16>;
  table->bilinear_predict8x8 = PredictBetween<TwoTaps, 0, 1, 8, 8>;
  table->sub_pixel_variance16x16 = SubPixelVariance<TwoTaps, 16, 16>;
  table->sub_pixel_variance16x8 = SubPixelVariance<TwoTaps, 16, 8>;
}

}  // namespace OrvanRTC
