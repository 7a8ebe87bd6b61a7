// The directional predictions of 4x4 and 8x8 luma blocks. The neighbours stand on one line, the
// left column upwards, the corner, then the row above; predict_diagonal.cpp says how the rows of a
// direction follow from the line's means.
#include "h264_encoder/kernels/predict.h"
#include "h264_encoder/kernels/simd.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

// (a + 2 * b + c + 2) >> 2
__m128i Smooth(__m128i a, __m128i b, __m128i c) {
  // _mm_avg_epu8 rounds up, so the mean of a and c loses 1 where their sum is odd; only then does
  // the second mean round the whole as wanted. With a = 1, b = 3 and c = 2 the first mean is 2,
  // lowered to 1, and the result is 2, which is 11 >> 2; without the correction it would be 3.
  const __m128i odd = _mm_and_si128(_mm_xor_si128(a, c), _mm_set1_epi8(1));
  return _mm_avg_epu8(b, _mm_sub_epi8(_mm_avg_epu8(a, c), odd));
}

template <int bytes>
__m128i Skip(__m128i samples) {
  return _mm_srli_si128(samples, bytes);
}

template <int size>
void SetRow(uint8_t* fdec, int y, __m128i samples) {
  if constexpr (size == 4) {
    Store4(fdec + y * FDEC_STRIDE, samples);
  } else {
    Store8(fdec + y * FDEC_STRIDE, samples);
  }
}

// Each row starts `step` places further than the one before, from the given one on.
template <int size, int first, int step, int row = 0>
void SetRows(uint8_t* fdec, __m128i sequence) {
  SetRow<size>(fdec, row, Skip<first>(sequence));
  // A byte shift takes its count as a constant, so the rows come from recursion at compile time
  // and not from a loop. With <4, 3, -1> they start at places 3, 2, 1 and 0.
  if constexpr (row + 1 < size) SetRows<size, first + step, step, row + 1>(fdec, sequence);
}

// Of a 4x4 block: the left column at 0 to 3, the corner at 4, the row above from 5 on.
struct Line4x4 {
  explicit Line4x4(const uint8_t* fdec) {
    const auto left = [fdec](int y) -> uint32_t { return fdec[y * FDEC_STRIDE - 1]; };
    const uint32_t column = left(3) | left(2) << 8 | left(1) << 16 | left(0) << 24;
    const __m128i above = Load16(fdec - FDEC_STRIDE - 1);
    // The shift clears the four lowest places for the column and drops the last four samples
    // loaded, which leaves 11 of the row above.
    samples = _mm_or_si128(_mm_slli_si128(above, 4), _mm_cvtsi32_si128(static_cast<int>(column)));
    const __m128i next = Skip<1>(samples);
    means = _mm_avg_epu8(samples, next);
    smooth = Smooth(samples, next, Skip<2>(samples));  // around the next place
  }
  __m128i samples;
  __m128i means;
  __m128i smooth;
};

void DownLeft4x4(uint8_t* fdec) {
  const __m128i above = Load8(fdec - FDEC_STRIDE);
  // The eighth sample again at place 6, so that the last sample of the block becomes (a6 + 3 * a7
  // + 2) >> 2. The OR needs a zero there, so Load8 has to clear the upper half.
  const __m128i last_again = _mm_slli_si128(Skip<7>(above), 6);
  SetRows<4, 0, 1>(fdec, Smooth(above, Skip<1>(above), _mm_or_si128(Skip<2>(above), last_again)));
}

// Place 3 of smooth lies around the corner and starts row 0; each row below starts one place
// further down the left column.
void DownRight4x4(uint8_t* fdec) { SetRows<4, 3, -1>(fdec, Line4x4(fdec).smooth); }

void VerticalRight4x4(uint8_t* fdec) {
  const Line4x4 line(fdec);
  const __m128i even = Skip<4>(line.means);
  const __m128i odd = Skip<3>(line.smooth);
  SetRow<4>(fdec, 0, even);
  SetRow<4>(fdec, 1, odd);
  // Places of the left column enter from the left.
  const __m128i first = _mm_set_epi32(0, 0, 0, 0xff);
  // Row 2 is row 0 moved right by one, and the smooth value around the topmost left sample enters.
  // Row 3 follows from row 1 in the same way, with the value around the second left sample.
  SetRow<4>(fdec, 2,
            _mm_or_si128(_mm_slli_si128(even, 1), _mm_and_si128(Skip<2>(line.smooth), first)));
  SetRow<4>(fdec, 3,
            _mm_or_si128(_mm_slli_si128(odd, 1), _mm_and_si128(Skip<1>(line.smooth), first)));
}

void HorizontalDown4x4(uint8_t* fdec) {
  const Line4x4 line(fdec);
  // Pairs of a mean and the smooth value after it, from the bottom of the column up; each row
  // above starts one pair later.
  const __m128i left = _mm_unpacklo_epi8(line.means, line.smooth);
  SetRow<4>(fdec, 3, left);
  SetRow<4>(fdec, 2, Skip<2>(left));
  SetRow<4>(fdec, 1, Skip<4>(left));
  // Past the corner only smooth values follow: the pair of place 3, then places 4 and 5.
  SetRow<4>(fdec, 0, _mm_unpacklo_epi16(Skip<6>(left), Skip<4>(line.smooth)));
}

void VerticalLeft4x4(uint8_t* fdec) {
  const Line4x4 line(fdec);
  // Place 5 is the first sample above. The last row ends at smooth place 9, which reads the row
  // above up to its seventh sample, so the samples above to the right must be there.
  SetRow<4>(fdec, 0, Skip<5>(line.means));
  SetRow<4>(fdec, 1, Skip<5>(line.smooth));
  SetRow<4>(fdec, 2, Skip<6>(line.means));
  SetRow<4>(fdec, 3, Skip<6>(line.smooth));
}

void HorizontalUp4x4(uint8_t* fdec) {
  // Downwards here, and the last sample goes on.
  const auto left = [fdec](int y) -> uint32_t { return fdec[y * FDEC_STRIDE - 1]; };
  const uint32_t last = left(3) * 0x01010101;
  const uint32_t column = left(0) | left(1) << 8 | left(2) << 16 | left(3) << 24;
  const __m128i samples = _mm_set_epi32(static_cast<int>(last), static_cast<int>(last),
                                        static_cast<int>(last), static_cast<int>(column));
  const __m128i next = Skip<1>(samples);
  SetRows<4, 0, 2>(fdec, _mm_unpacklo_epi8(_mm_avg_epu8(samples, next),
                                           Smooth(samples, next, Skip<2>(samples))));
}

// Places of the edge of an 8x8 block.
constexpr int kCorner = 15;

__m128i MeansFrom(const uint8_t* places) {
  return _mm_avg_epu8(Load16(places), Load16(places + 1));
}
__m128i SmoothFrom(const uint8_t* places) {
  return Smooth(Load16(places - 1), Load16(places), Load16(places + 1));
}

void DownLeft8x8(uint8_t* fdec, const uint8_t edge[36]) {
  // The last sample of row 7 is centred on place 31 and reads place 32, so the edge has to go on
  // one place past the 16 samples above.
  SetRows<8, 0, 1>(fdec, SmoothFrom(edge + kCorner + 2));
}

void DownRight8x8(uint8_t* fdec, const uint8_t edge[36]) {
  SetRows<8, 7, -1>(fdec, SmoothFrom(edge + kCorner - 7));
}

void VerticalRight8x8(uint8_t* fdec, const uint8_t edge[36]) {
  const __m128i left = SmoothFrom(edge + kCorner - 6);
  const __m128i entering = _mm_packus_epi16(_mm_srli_epi16(left, 8),  // -5, -3, -1
                                            _mm_and_si128(left, _mm_set1_epi16(0xff)));
  const __m128i three = _mm_set_epi32(0, 0, 0, 0xffffff);
  const auto rows = [=](__m128i first, __m128i above) {
    return _mm_or_si128(_mm_and_si128(first, three), _mm_slli_si128(above, 3));
  };
  // Three entering samples stand before the row, and each pair of rows further down takes in one
  // more of them: row 0 starts at byte 3, row 6 at byte 0.
  const __m128i even = rows(entering, MeansFrom(edge + kCorner));
  const __m128i odd = rows(Skip<8>(entering), SmoothFrom(edge + kCorner));
  SetRow<8>(fdec, 0, Skip<3>(even));
  SetRow<8>(fdec, 1, Skip<3>(odd));
  SetRow<8>(fdec, 2, Skip<2>(even));
  SetRow<8>(fdec, 3, Skip<2>(odd));
  SetRow<8>(fdec, 4, Skip<1>(even));
  SetRow<8>(fdec, 5, Skip<1>(odd));
  SetRow<8>(fdec, 6, even);
  SetRow<8>(fdec, 7, odd);
}

void HorizontalDown8x8(uint8_t* fdec, const uint8_t edge[36]) {
  const __m128i left =
      _mm_unpacklo_epi8(MeansFrom(edge + kCorner - 8), SmoothFrom(edge + kCorner - 7));
  // The last four pairs of left end with the one around the corner, and the smooth values of the
  // row above follow. Row 3 starts at byte 8 of left, and the rows above it would run past its
  // end.
  const __m128i upper = _mm_unpacklo_epi64(Skip<8>(left), SmoothFrom(edge + kCorner + 1));
  SetRow<8>(fdec, 7, left);
  SetRow<8>(fdec, 6, Skip<2>(left));
  SetRow<8>(fdec, 5, Skip<4>(left));
  SetRow<8>(fdec, 4, Skip<6>(left));
  SetRow<8>(fdec, 3, upper);
  SetRow<8>(fdec, 2, Skip<2>(upper));
  SetRow<8>(fdec, 1, Skip<4>(upper));
  SetRow<8>(fdec, 0, Skip<6>(upper));
}

void VerticalLeft8x8(uint8_t* fdec, const uint8_t edge[36]) {
  const __m128i even = MeansFrom(edge + kCorner + 1);
  const __m128i odd = SmoothFrom(edge + kCorner + 2);
  SetRow<8>(fdec, 0, even);
  SetRow<8>(fdec, 1, odd);
  SetRow<8>(fdec, 2, Skip<1>(even));
  SetRow<8>(fdec, 3, Skip<1>(odd));
  SetRow<8>(fdec, 4, Skip<2>(even));
  SetRow<8>(fdec, 5, Skip<2>(odd));
  SetRow<8>(fdec, 6, Skip<3>(even));
  SetRow<8>(fdec, 7, Skip<3>(odd));
}

// The words of both halves in reverse.
__m128i ReverseWords(__m128i words) {
  words = _mm_shufflehi_epi16(_mm_shufflelo_epi16(words, 0x1b), 0x1b);
  return _mm_shuffle_epi32(words, 0x4e);
}

void HorizontalUp8x8(uint8_t* fdec, const uint8_t edge[36]) {
  // The edge has the lowest sample twice; it goes on from there.
  const uint8_t* const lowest = edge + kCorner - 8;
  const __m128i smooth =
      _mm_or_si128(_mm_slli_si128(SmoothFrom(lowest), 1), _mm_cvtsi32_si128(*lowest));
  // The edge runs upwards and this direction downwards. Reversing words, not bytes, keeps each
  // mean before its smooth value.
  const __m128i down = ReverseWords(_mm_unpacklo_epi8(MeansFrom(lowest - 1), smooth));
  const __m128i lower =
      _mm_unpacklo_epi64(Skip<8>(down), _mm_set1_epi8(static_cast<char>(*lowest)));
  SetRow<8>(fdec, 0, down);
  SetRow<8>(fdec, 1, Skip<2>(down));
  SetRow<8>(fdec, 2, Skip<4>(down));
  SetRow<8>(fdec, 3, Skip<6>(down));
  SetRow<8>(fdec, 4, lower);
  SetRow<8>(fdec, 5, Skip<2>(lower));
  SetRow<8>(fdec, 6, Skip<4>(lower));
  SetRow<8>(fdec, 7, Skip<6>(lower));
}

}  // namespace

void h264_predict_4x4_init_sse2(h264_predict_t table[12]) {
  table[I_PRED_4x4_DDL] = DownLeft4x4;
  table[I_PRED_4x4_DDR] = DownRight4x4;
  table[I_PRED_4x4_VR] = VerticalRight4x4;
  table[I_PRED_4x4_HD] = HorizontalDown4x4;
  table[I_PRED_4x4_VL] = VerticalLeft4x4;
  table[I_PRED_4x4_HU] = HorizontalUp4x4;
}

void h264_predict_8x8_init_sse2(h264_predict_8x8_t table[12]) {
  table[I_PRED_4x4_DDL] = DownLeft8x8;
  table[I_PRED_4x4_DDR] = DownRight8x8;
  table[I_PRED_4x4_VR] = VerticalRight8x8;
  table[I_PRED_4x4_HD] = HorizontalDown8x8;
  table[I_PRED_4x4_VL] = VerticalLeft8x8;
  table[I_PRED_4x4_HU] = HorizontalUp8x8;
}

}  // namespace OrvanRTC
