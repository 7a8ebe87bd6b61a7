// Variances at whole positions and half-way between them, with SSE2.
#include "common/simd.h"
#include "vp8/kernels/variance_simd.h"
#include "vp8/kernels/variants.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// Half-way between two samples is their mean, rounded up.
template <int right, int down>
uint32_t HalfPixelVariance(const uint8_t* source, int source_stride, const uint8_t* reference,
                           int reference_stride, uint32_t* sse) {
  const __m128i zero = _mm_setzero_si128();
  const auto load = [](const uint8_t* p) {
    // With `right` this reads a 17th sample of the row.
    return right ? _mm_avg_epu8(Load16(p), Load16(p + 1)) : Load16(p);
  };
  Differences differences;
  // Each row is loaded, and averaged sideways, only once: it is the lower row of one pass and the
  // upper row of the next.
  __m128i row_samples = load(source);
  for (int row = 0; row < 16; ++row, reference += reference_stride) {
    source += source_stride;
    __m128i samples = row_samples;
    // Going down takes a 17th row. Otherwise the load after the last row is left out, so that
    // nothing below the block is read.
    if (down || row < 15) row_samples = load(source);
    // In both directions this is a mean of means, rounded up each time: 0 and 1 above 0 and 0 give
    // 1 and 0, and then 1.
    if (down) samples = _mm_avg_epu8(samples, row_samples);
    const __m128i other = Load16(reference);
    differences.Add(_mm_unpacklo_epi8(samples, zero), _mm_unpacklo_epi8(other, zero));
    differences.Add(_mm_unpackhi_epi8(samples, zero), _mm_unpackhi_epi8(other, zero));
  }
  return differences.Variance<16>(16, sse);
}

// Drops the variance and gives the sum of squares twice, as the result and in *sse. It is not
// divided by the 256 samples.
uint32_t SquaredError(const uint8_t* source, int source_stride, const uint8_t* reference,
                      int reference_stride, uint32_t* sse) {
  Variance<16, 16>(source, source_stride, reference, reference_stride, sse);
  return *sse;
}

uint32_t SquaredError4x4(const uint8_t* source, int source_stride, const uint8_t* reference,
                         int reference_stride) {
  uint32_t sse;
  Variance<4, 4>(source, source_stride, reference, reference_stride, &sse);
  return sse;
}

// Residuals of -255 to 255 put at most 64 * 65025 = 4161600 into each 32-bit lane.
uint32_t SumOfSquares(const int16_t* residual) {
  __m128i sum = _mm_setzero_si128();
  for (int i = 0; i < 256; i += 8) {
    const __m128i values = Load16(residual + i);
    sum = _mm_add_epi32(sum, _mm_madd_epi16(values, values));
  }
  return static_cast<uint32_t>(SumOf4(sum));
}

}  // namespace

// Replaces these entries alone, so it has to run after the plain fillers. The sub_pixel entries
// stay as they were.
void vp8_init_variance_sse2(vp8_kernel_table* table) {
  table->variance16x16 = Variance<16, 16>;
  table->variance16x8 = Variance<16, 8>;
  table->variance8x16 = Variance<8, 16>;
  table->variance8x8 = Variance<8, 8>;
  table->variance4x4 = Variance<4, 4>;
  table->variance_halfpixvar16x16_h = HalfPixelVariance<1, 0>;
  table->variance_halfpixvar16x16_v = HalfPixelVariance<0, 1>;
  table->variance_halfpixvar16x16_hv = HalfPixelVariance<1, 1>;
  table->mse16x16 = SquaredError;
  table->get_mb_ss = SumOfSquares;
  table->get4x4sse_cs = SquaredError4x4;
}

}  // namespace OrvanRTC
