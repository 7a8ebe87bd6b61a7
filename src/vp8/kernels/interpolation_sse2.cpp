// Prediction between samples, variances there, and block copies with SSE2.
#include "vp8/kernels/interpolation_simd.h"
#include "vp8/kernels/interpolation_taps.h"
#include "vp8/kernels/variance_simd.h"
#include "vp8/kernels/variants.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// Makes eight 16-bit sums of samples and weights at once, for the shared templates that predict
// blocks and measure variances between samples. A taps object is made from one offset, and its
// Across is Down with a stride of 1, so the same arithmetic serves both directions. PredictBetween
// uses a pass only where its offset is not 0, then rounds the sums and packs them to bytes.
__m128i Widened(const uint8_t* p) { return _mm_unpacklo_epi8(Load8(p), _mm_setzero_si128()); }

class SixTaps {
 public:
  explicit SixTaps(int offset) {
    for (int i = 0; i < 6; ++i) taps_[i] = _mm_set1_epi16(kVp8SixTaps[offset][i]);
  }
  __m128i Across(const uint8_t* p) const { return Down(p, 1); }
  // Product i belongs to the sample i - 2 strides from p, from two before to three after. Eight
  // samples are loaded each time, even for a block 4 wide, so those to its right must be readable
  // too.
  __m128i Down(const uint8_t* p, ptrdiff_t stride) const {
    const auto product = [&](int i) {
      return _mm_mullo_epi16(Widened(p + (i - 2) * stride), taps_[i]);
    };
    // Only the last sum can leave 16 bits, and then the sample is 255 anyway.
    const __m128i low = _mm_add_epi16(_mm_add_epi16(product(1), product(4)), product(2));
    // At offset 4 the first part is at most 77 * 255 = 19635 and this one 83 * 255 = 21165. Their
    // sum of 40800 saturates at 32767, which still becomes 255 after the shift by 7.
    return _mm_adds_epi16(low, _mm_add_epi16(_mm_add_epi16(product(0), product(5)), product(3)));
  }

 private:
  __m128i taps_[6];
};

class TwoTaps {
 public:
  explicit TwoTaps(int offset)
      : first_(_mm_set1_epi16(static_cast<int16_t>(128 - 16 * offset))),
        second_(_mm_set1_epi16(static_cast<int16_t>(16 * offset))) {}
  __m128i Across(const uint8_t* p) const { return Down(p, 1); }
  __m128i Down(const uint8_t* p, ptrdiff_t stride) const {
    // The weights add up to 128, so the sum is at most 255 * 128 = 32640 and needs no saturation.
    return _mm_add_epi16(_mm_mullo_epi16(Widened(p), first_),
                         _mm_mullo_epi16(Widened(p + stride), second_));
  }

 private:
  __m128i first_, second_;
};

uint32_t SubPixelSquaredError(const uint8_t* source, int source_stride, int xoffset, int yoffset,
                              const uint8_t* reference, int reference_stride, uint32_t* sse) {
  // The returned variance is dropped, because the result wanted is the squared error left in *sse.
  // It is read back below, so sse must not be null.
  SubPixelVariance<TwoTaps, 16, 16>(source, source_stride, xoffset, yoffset, reference,
                                    reference_stride, sse);
  return *sse;
}

}  // namespace

void vp8_init_interpolation_sse2(vp8_kernel_table* table) {
  // The 2 and 3 are the rows that six taps need above and below the block, and 0 and 1 those of
  // two taps. PredictBetween sizes its buffer by them, so they must agree with what Down reads.
  table->sixtap_predict16x16 = PredictBetween<SixTaps, 2, 3, 16, 16>;
  table->sixtap_predict8x8 = PredictBetween<SixTaps, 2, 3, 8, 8>;
  table->sixtap_predict8x4 = PredictBetween<SixTaps, 2, 3, 8, 4>;
  table->sixtap_predict4x4 = PredictBetween<SixTaps, 2, 3, 4, 4>;
  table->bilinear_predict16x16 = PredictBetween<TwoTaps, 0, 1, 16, 16>;
  table->bilinear_predict8x8 = PredictBetween<TwoTaps, 0, 1, 8, 8>;
  table->bilinear_predict8x4 = PredictBetween<TwoTaps, 0, 1, 8, 4>;
  table->bilinear_predict4x4 = PredictBetween<TwoTaps, 0, 1, 4, 4>;
  table->sub_pixel_variance16x16 = SubPixelVariance<TwoTaps, 16, 16>;
  table->sub_pixel_variance16x8 = SubPixelVariance<TwoTaps, 16, 8>;
  table->sub_pixel_variance8x16 = SubPixelVariance<TwoTaps, 8, 16>;
  table->sub_pixel_variance8x8 = SubPixelVariance<TwoTaps, 8, 8>;
  table->sub_pixel_variance4x4 = SubPixelVariance<TwoTaps, 4, 4>;
  table->sub_pixel_mse16x16 = SubPixelSquaredError;
  table->copy_mem16x16 = CopyBlock<16, 16>;
  table->copy_mem8x8 = CopyBlock<8, 8>;
  table->copy_mem8x4 = CopyBlock<8, 4>;
}

}  // namespace OrvanRTC
