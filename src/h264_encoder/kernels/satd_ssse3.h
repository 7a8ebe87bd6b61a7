// Transformed differences of 4 and 8 wide blocks, for files compiled with SSSE3 or more.
//
// One instruction makes sums and differences of neighbouring samples, the first step along the
// rows. The last step is never made: |a + b| + |a - b| is twice the larger of |a| and |b|, and the
// factor is what the metrics halve.
#ifndef H264_ENCODER_KERNELS_SATD_SSSE3_H_
#define H264_ENCODER_KERNELS_SATD_SSSE3_H_

#include "h264_encoder/kernels/simd.h"

namespace OrvanRTC {
namespace {  // See simd.h.

inline void Butterfly(__m128i& a, __m128i& b) {
  const __m128i sum = _mm_add_epi16(a, b);
  b = _mm_sub_epi16(a, b);
  a = sum;
}

// Larger magnitude of each two neighbouring words, of a in the even places, of b in the odd ones.
inline __m128i LargerOfPairs(__m128i a, __m128i b) {
  const __m128i low = _mm_set1_epi32(0xffff);
  a = _mm_abs_epi16(a);
  b = _mm_abs_epi16(b);
  const __m128i first = _mm_or_si128(_mm_and_si128(a, low), _mm_slli_epi32(b, 16));
  const __m128i second = _mm_or_si128(_mm_srli_epi32(a, 16), _mm_andnot_si128(low, b));
  return _mm_max_epi16(first, second);
}

// Words 0..3: sums of the sample pairs of a row, 4..7: their differences; block 1 less block 2.
inline __m128i PairsOf8(const uint8_t* row1, const uint8_t* row2) {
  const __m128i signs = _mm_set_epi8(-1, 1, -1, 1, -1, 1, -1, 1, 1, 1, 1, 1, 1, 1, 1, 1);
  return _mm_sub_epi16(_mm_maddubs_epi16(Load8Twice(row1), signs),
                       _mm_maddubs_epi16(Load8Twice(row2), signs));
}

// Up to 2040 in each word.
inline __m128i Satd8x4(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2,
                       ptrdiff_t stride2) {
  __m128i row0 = PairsOf8(block1, block2);
  __m128i row1 = PairsOf8(block1 + stride1, block2 + stride2);
  __m128i row2 = PairsOf8(block1 + 2 * stride1, block2 + 2 * stride2);
  __m128i row3 = PairsOf8(block1 + 3 * stride1, block2 + 3 * stride2);
  Butterfly(row0, row1);
  Butterfly(row2, row3);
  Butterfly(row0, row2);
  Butterfly(row1, row3);
  return _mm_add_epi16(LargerOfPairs(row0, row1), LargerOfPairs(row2, row3));
}

// Two rows of 4 samples; for each the sums and the differences of its two pairs.
inline __m128i PairsOf4(const uint8_t* rows1, ptrdiff_t stride1, const uint8_t* rows2,
                        ptrdiff_t stride2) {
  const __m128i signs = _mm_set_epi8(-1, 1, -1, 1, 1, 1, 1, 1, -1, 1, -1, 1, 1, 1, 1, 1);
  const __m128i a = _mm_unpacklo_epi32(Load4(rows1), Load4(rows1 + stride1));
  const __m128i b = _mm_unpacklo_epi32(Load4(rows2), Load4(rows2 + stride2));
  return _mm_sub_epi16(_mm_maddubs_epi16(_mm_unpacklo_epi32(a, a), signs),
                       _mm_maddubs_epi16(_mm_unpacklo_epi32(b, b), signs));
}

inline __m128i Satd4x4(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2,
                       ptrdiff_t stride2) {
  __m128i rows01 = PairsOf4(block1, stride1, block2, stride2);
  __m128i rows23 = PairsOf4(block1 + 2 * stride1, stride1, block2 + 2 * stride2, stride2);
  Butterfly(rows01, rows23);
  __m128i first = _mm_unpacklo_epi64(rows01, rows23);
  __m128i second = _mm_unpackhi_epi64(rows01, rows23);
  Butterfly(first, second);
  return LargerOfPairs(first, second);
}

inline int SumOf8Words(__m128i sums) { return SumOf4(_mm_madd_epi16(sums, _mm_set1_epi16(1))); }

template <int width, int height>
int Satd(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2, ptrdiff_t stride2) {
  __m128i sums = _mm_setzero_si128();
  for (int y = 0; y < height; y += 4) {
    for (int x = 0; x < width; x += 8) {
      const uint8_t* const part1 = block1 + y * stride1 + x;
      const uint8_t* const part2 = block2 + y * stride2 + x;
      sums = _mm_add_epi16(sums, width == 4 ? Satd4x4(part1, stride1, part2, stride2)
                                            : Satd8x4(part1, stride1, part2, stride2));
    }
  }
  return SumOf8Words(sums);
}

// One of the steps down the columns.
template <int half>
void ButterflyRows(__m128i (&rows)[8]) {
  for (int y = 0; y < 8; ++y) {
    if ((y & half) == 0) Butterfly(rows[y], rows[y + half]);
  }
}

// The steps that are left along the rows, and half the sum.
inline int HalfSumOf8x8Rows(const __m128i (&rows)[8]) {
  const __m128i low = _mm_set1_epi32(0xffff);
  __m128i sums = _mm_setzero_si128();
  for (int y = 0; y < 8; y += 2) {
    // Pairs of pairs first; what is left lies two words apart.
    __m128i a = _mm_or_si128(_mm_and_si128(rows[y], low), _mm_slli_epi32(rows[y + 1], 16));
    __m128i b = _mm_or_si128(_mm_srli_epi32(rows[y], 16), _mm_andnot_si128(low, rows[y + 1]));
    Butterfly(a, b);
    const __m128 a4 = _mm_castsi128_ps(_mm_abs_epi16(a));
    const __m128 b4 = _mm_castsi128_ps(_mm_abs_epi16(b));
    sums = _mm_add_epi16(sums, _mm_max_epi16(_mm_castps_si128(_mm_shuffle_ps(a4, b4, 0x88)),
                                             _mm_castps_si128(_mm_shuffle_ps(a4, b4, 0xdd))));
  }
  return SumOf8Words(sums);
}

// Half the sum of an 8x8 transform.
inline int HalfSumOf8x8(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2,
                        ptrdiff_t stride2) {
  __m128i rows[8];
  for (int y = 0; y < 8; ++y) rows[y] = PairsOf8(block1 + y * stride1, block2 + y * stride2);
  ButterflyRows<1>(rows);
  ButterflyRows<2>(rows);
  ButterflyRows<4>(rows);
  return HalfSumOf8x8Rows(rows);
}

}  // namespace
}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_SATD_SSSE3_H_
