// Transformed differences of 4 and 8 wide blocks, for files compiled with SSSE3 or more.
//
// One instruction makes sums and differences of neighbouring samples, the first step along the
// rows. The last step is never made: |a + b| + |a - b| is twice the larger of |a| and |b|, and the
// factor is what the metrics halve.
#ifndef H264_ENCODER_KERNELS_SATD_SSSE3_H_
#define H264_ENCODER_KERNELS_SATD_SSSE3_H_

#include "h264_encoder/kernels/block.h"
#include "h264_encoder/kernels/simd.h"

namespace OrvanRTC {
namespace {  // See simd.h.

inline void Butterfly(__m128i& a, __m128i& b) {
  const __m128i sum = _mm_add_epi16(a, b);
  b = _mm_sub_epi16(a, b);
  a = sum;
}

// The first, or the second, of each two neighbouring words: of a in the even places, of b in the
// odd ones.
inline __m128i FirstOfPairs(__m128i a, __m128i b) {
#ifdef __SSE4_1__
  return _mm_blend_epi16(a, _mm_slli_epi32(b, 16), 0xaa);
#else
  return _mm_or_si128(_mm_and_si128(a, _mm_set1_epi32(0xffff)), _mm_slli_epi32(b, 16));
#endif
}
inline __m128i SecondOfPairs(__m128i a, __m128i b) {
#ifdef __SSE4_1__
  return _mm_blend_epi16(_mm_srli_epi32(a, 16), b, 0xaa);
#else
  return _mm_or_si128(_mm_srli_epi32(a, 16), _mm_andnot_si128(_mm_set1_epi32(0xffff), b));
#endif
}

inline __m128i LargerOfPairs(__m128i a, __m128i b) {
  a = _mm_abs_epi16(a);
  b = _mm_abs_epi16(b);
  return _mm_max_epi16(FirstOfPairs(a, b), SecondOfPairs(a, b));
}

// Words 0..3: sums of the sample pairs of a row, 4..7: their differences; block 1 less block 2.
// Both rows come twice.
inline __m128i Pairs(__m128i row1, __m128i row2) {
  const __m128i signs = _mm_set_epi8(-1, 1, -1, 1, -1, 1, -1, 1, 1, 1, 1, 1, 1, 1, 1, 1);
  return _mm_sub_epi16(_mm_maddubs_epi16(row1, signs), _mm_maddubs_epi16(row2, signs));
}
inline __m128i PairsOf8(const uint8_t* row1, const uint8_t* row2) {
  return Pairs(Load8Twice(row1), Load8Twice(row2));
}

// Two 4x4 blocks side by side; up to 2040 in each word.
inline __m128i SatdOfRows(__m128i row0, __m128i row1, __m128i row2, __m128i row3) {
  Butterfly(row0, row1);
  Butterfly(row2, row3);
  Butterfly(row0, row2);
  Butterfly(row1, row3);
  return _mm_add_epi16(LargerOfPairs(row0, row1), LargerOfPairs(row2, row3));
}

inline __m128i Satd8x4(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2,
                       ptrdiff_t stride2) {
  return SatdOfRows(PairsOf8(block1, block2), PairsOf8(block1 + stride1, block2 + stride2),
                    PairsOf8(block1 + 2 * stride1, block2 + 2 * stride2),
                    PairsOf8(block1 + 3 * stride1, block2 + 3 * stride2));
}

// Two rows of 4 samples, both twice: one after the other, or in turn.
inline __m128i RowsTwice(const uint8_t* row1, const uint8_t* row2) {
  const __m128i both = _mm_unpacklo_epi32(Load4(row1), Load4(row2));
  return _mm_unpacklo_epi32(both, both);
}
inline __m128i RowsInTurn(const uint8_t* row1, const uint8_t* row2) {
  const __m128i both = _mm_unpacklo_epi32(Load4(row1), Load4(row2));
  return _mm_unpacklo_epi64(both, both);
}

// One block below the other, put side by side.
inline __m128i Satd4x8(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2,
                       ptrdiff_t stride2) {
  const auto pairs = [=](int y) {
    return Pairs(RowsInTurn(block1 + y * stride1, block1 + (y + 4) * stride1),
                 RowsInTurn(block2 + y * stride2, block2 + (y + 4) * stride2));
  };
  return SatdOfRows(pairs(0), pairs(1), pairs(2), pairs(3));
}

// One block against two others: the 32 bits at 0 and 2 belong to the first, the others to the
// second.
inline __m128i Satd4x4OfTwo(const uint8_t* fenc, const uint8_t* candidate0,
                            const uint8_t* candidate1, ptrdiff_t stride) {
  const auto pairs = [=](int y) {
    return Pairs(Load4Repeated(fenc + y * FENC_STRIDE),
                 RowsInTurn(candidate0 + y * stride, candidate1 + y * stride));
  };
  return _mm_madd_epi16(SatdOfRows(pairs(0), pairs(1), pairs(2), pairs(3)), _mm_set1_epi16(1));
}

// Two rows of 4 samples; for each the sums and the differences of its two pairs.
inline __m128i PairsOf4(const uint8_t* rows1, ptrdiff_t stride1, const uint8_t* rows2,
                        ptrdiff_t stride2) {
  const __m128i signs = _mm_set_epi8(-1, 1, -1, 1, 1, 1, 1, 1, -1, 1, -1, 1, 1, 1, 1, 1);
  return _mm_sub_epi16(_mm_maddubs_epi16(RowsTwice(rows1, rows1 + stride1), signs),
                       _mm_maddubs_epi16(RowsTwice(rows2, rows2 + stride2), signs));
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
  if constexpr (height == 4 && width == 4) {
    return SumOf8Words(Satd4x4(block1, stride1, block2, stride2));
  }
  constexpr auto part = width == 4 ? Satd4x8 : Satd8x4;
  __m128i sums = _mm_setzero_si128();
  for (int y = 0; y < height; y += width == 4 ? 8 : 4) {
    for (int x = 0; x < width; x += 8) {
      sums = _mm_add_epi16(
          sums, part(block1 + y * stride1 + x, stride1, block2 + y * stride2 + x, stride2));
    }
  }
  return SumOf8Words(sums);
}

inline void Satd4x4X4(const uint8_t* fenc, const uint8_t* candidate0, const uint8_t* candidate1,
                      const uint8_t* candidate2, const uint8_t* candidate3, ptrdiff_t stride,
                      int32_t scores[4]) {
  const __m128i first = Satd4x4OfTwo(fenc, candidate0, candidate1, stride);
  const __m128i second = Satd4x4OfTwo(fenc, candidate2, candidate3, stride);
  Store16(scores,
          _mm_add_epi32(_mm_unpacklo_epi64(first, second), _mm_unpackhi_epi64(first, second)));
}

inline void Satd4x4X3(const uint8_t* fenc, const uint8_t* candidate0, const uint8_t* candidate1,
                      const uint8_t* candidate2, ptrdiff_t stride, int32_t scores[4]) {
  const __m128i first = Satd4x4OfTwo(fenc, candidate0, candidate1, stride);
  Store8(scores, _mm_add_epi32(first, _mm_unpackhi_epi64(first, first)));
  scores[2] = Satd<4, 4>(fenc, FENC_STRIDE, candidate2, stride);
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
  __m128i sums = _mm_setzero_si128();
  for (int y = 0; y < 8; y += 2) {
    // Pairs of pairs first; what is left lies two words apart.
    __m128i a = FirstOfPairs(rows[y], rows[y + 1]);
    __m128i b = SecondOfPairs(rows[y], rows[y + 1]);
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
