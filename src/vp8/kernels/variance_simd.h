// Variances with vector instructions, at whole positions and between them.
#ifndef VP8_KERNELS_VARIANCE_SIMD_H_
#define VP8_KERNELS_VARIANCE_SIMD_H_

#include "common/simd.h"
#include "vp8/kernels/interpolation_simd.h"

namespace OrvanRTC {
namespace {  // Each file gets its own copy, made for its own instructions.

// Sums of differences, and of their squares.
class Differences {
 public:
  // Eight samples of each, widened to 16 bits.
  void Add(__m128i source, __m128i reference) {
    const __m128i difference = _mm_sub_epi16(source, reference);
    // No lane leaves 16 bits: a 16x16 block adds 32 differences to each, at most 32 * 255 = 8160.
    sum_ = _mm_add_epi16(sum_, difference);
    squares_ = _mm_add_epi32(squares_, _mm_madd_epi16(difference, difference));
  }
  template <int width>
  uint32_t Variance(int height, uint32_t* sse) const {
    *sse = static_cast<uint32_t>(SumOf4(squares_));
    // Multiplying by ones adds neighbouring lanes into 32 bits before the four are summed. A
    // negative sum turns into a large unsigned number, but its square modulo 2^32 is still right.
    // The largest square, 65280 * 65280 for 16x16, just fits into 32 bits.
    const uint32_t sum = static_cast<uint32_t>(SumOf4(_mm_madd_epi16(sum_, _mm_set1_epi16(1))));
    // Sixteen differences of 2 give 64 - 32 * 32 / 16 = 0: a uniform shift in brightness has no
    // variance.
    return *sse - sum * sum / static_cast<uint32_t>(width * height);
  }

 private:
  __m128i sum_ = _mm_setzero_si128();
  __m128i squares_ = _mm_setzero_si128();
};

template <int width, int height>
uint32_t Variance(const uint8_t* source, int source_stride, const uint8_t* reference,
                  int reference_stride, uint32_t* sse) {
  const __m128i zero = _mm_setzero_si128();
  Differences differences;
  // Two rows of four samples fill the eight lanes, so width 4 goes down two rows at a time and
  // needs an even height.
  constexpr int kRows = width == 4 ? 2 : 1;
  for (int row = 0; row < height; row += kRows) {
    for (int x = 0; x < width; x += 8) {
      const auto load = [&](const uint8_t* p, int stride) {
        const __m128i samples =
            width == 4 ? _mm_unpacklo_epi32(Load4(p), Load4(p + stride)) : Load8(p + x);
        return _mm_unpacklo_epi8(samples, zero);
      };
      differences.Add(load(source, source_stride), load(reference, reference_stride));
    }
    source += kRows * source_stride;
    reference += kRows * reference_stride;
  }
  return differences.Variance<width>(height, sse);
}

template <typename Taps, int width, int height>
uint32_t SubPixelVariance(const uint8_t* source, int source_stride, int xoffset, int yoffset,
                          const uint8_t* reference, int reference_stride, uint32_t* sse) {
  if (xoffset == 0 && yoffset == 0) {
    return Variance<width, height>(source, source_stride, reference, reference_stride, sse);
  }
  // Filtered rows lie 16 bytes apart whatever the width, which is why 16 is the stride in both
  // calls below.
  alignas(16) uint8_t between[height * 16];
  PredictBetween<Taps, 0, 1, width, height>(source, source_stride, xoffset, yoffset, between, 16);
  return Variance<width, height>(between, 16, reference, reference_stride, sse);
}

}  // namespace
}  // namespace OrvanRTC

#endif  // VP8_KERNELS_VARIANCE_SIMD_H_
