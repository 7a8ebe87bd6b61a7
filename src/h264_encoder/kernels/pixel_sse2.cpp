// Metrics on plain differences, which SSE2 sums 16 at once.
#include <bit>

#include "h264_encoder/kernels/intra_cost_simd.h"
#include "h264_encoder/kernels/pixel_sizes.h"
#include "h264_encoder/kernels/simd.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

// As many rows as make 16 samples.
template <int width>
__m128i LoadRows(const uint8_t* p, ptrdiff_t stride) {
  // One row of 16, two of 8 or four of 4 samples. Callers therefore advance by 16 / width rows,
  // and the height must be a multiple of that.
  if constexpr (width == 16) return Load16(p);
  if constexpr (width == 8) return LoadRows8(p, stride);
  if constexpr (width == 4) return LoadRows4(p, stride);
}

// _mm_sad_epu8 leaves one sum in each 64-bit half, and SumOf2 joins them at the end. A 4x8 block
// takes two rounds of four rows.
template <int width, int height>
int Sad(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2, ptrdiff_t stride2) {
  __m128i sums = _mm_setzero_si128();
  for (int y = 0; y < height; y += 16 / width) {
    sums = _mm_add_epi32(sums, _mm_sad_epu8(LoadRows<width>(block1 + y * stride1, stride1),
                                            LoadRows<width>(block2 + y * stride2, stride2)));
  }
  return SumOf2(sums);
}

// Loads the source rows once per round and compares them with every candidate, where separate
// calls would load them again each time.
template <int width, int height, int candidates>
void SadOfEach(const uint8_t* fenc, const uint8_t* const (&candidate)[candidates], ptrdiff_t stride,
               int32_t* scores) {
  __m128i sums[candidates] = {};
  for (int y = 0; y < height; y += 16 / width) {
    const __m128i source = LoadRows<width>(fenc + y * FENC_STRIDE, FENC_STRIDE);
    for (int i = 0; i < candidates; ++i) {
      sums[i] = _mm_add_epi32(
          sums[i], _mm_sad_epu8(source, LoadRows<width>(candidate[i] + y * stride, stride)));
    }
  }
  // Writes just as many scores as there are candidates, so SadX3 leaves scores[3] untouched.
  for (int i = 0; i < candidates; ++i) scores[i] = SumOf2(sums[i]);
}

template <int width, int height>
void SadX3(const uint8_t* fenc, const uint8_t* candidate0, const uint8_t* candidate1,
           const uint8_t* candidate2, ptrdiff_t stride, int32_t scores[4]) {
  SadOfEach<width, height, 3>(fenc, {candidate0, candidate1, candidate2}, stride, scores);
}

template <int width, int height>
void SadX4(const uint8_t* fenc, const uint8_t* candidate0, const uint8_t* candidate1,
           const uint8_t* candidate2, const uint8_t* candidate3, ptrdiff_t stride,
           int32_t scores[4]) {
  SadOfEach<width, height, 4>(fenc, {candidate0, candidate1, candidate2, candidate3}, stride,
                              scores);
}

// Each row is kept as the upper one of the next pair and so loaded only once. As in the plain
// form, height - 1 pairs are summed.
int VerticalSad(const uint8_t* block, ptrdiff_t stride, int height) {
  __m128i sums = _mm_setzero_si128();
  __m128i above = Load16(block);
  for (int y = 1; y < height; ++y) {
    const __m128i row = Load16(block + y * stride);
    sums = _mm_add_epi32(sums, _mm_sad_epu8(above, row));
    above = row;
  }
  return SumOf2(sums);
}

// The SAD against zero is the sum of the samples. Two rows are read per round, so the height must
// be even.
int DifferenceOfSums8(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2,
                      ptrdiff_t stride2, int height) {
  const __m128i zero = _mm_setzero_si128();
  __m128i sums = zero;
  for (int y = 0; y < height; y += 2) {
    const __m128i sum1 = _mm_sad_epu8(LoadRows8(block1 + y * stride1, stride1), zero);
    const __m128i sum2 = _mm_sad_epu8(LoadRows8(block2 + y * stride2, stride2), zero);
    sums = _mm_add_epi32(sums, _mm_sub_epi32(sum1, sum2));
  }
  const int sum = SumOf2(sums);
  // The magnitude is taken of the total only, so a row that is 5 brighter and one that is 5 darker
  // cancel to 0.
  return sum < 0 ? -sum : sum;
}

template <int width, int height>
uint64_t Variance(const uint8_t* block, ptrdiff_t stride) {
  const __m128i zero = _mm_setzero_si128();
  __m128i sums = zero;
  __m128i squares = zero;
  for (int y = 0; y < height; y += 16 / width) {
    const __m128i samples = LoadRows<width>(block + y * stride, stride);
    const __m128i low = _mm_unpacklo_epi8(samples, zero);
    const __m128i high = _mm_unpackhi_epi8(samples, zero);
    // The plain sum comes straight from the bytes; only the squares need the samples widened to 16
    // bits, where _mm_madd_epi16 squares them and adds neighbours into 32 bits.
    sums = _mm_add_epi32(sums, _mm_sad_epu8(samples, zero));
    squares =
        _mm_add_epi32(squares, _mm_add_epi32(_mm_madd_epi16(low, low), _mm_madd_epi16(high, high)));
  }
  // Same layout as TwoWords in pixel.cpp: sum in the lower 32 bits, squares in the upper. The
  // casts to unsigned come before widening, so no sign can spread into the other word.
  return static_cast<uint32_t>(SumOf2(sums)) +
         (static_cast<uint64_t>(static_cast<uint32_t>(SumOf4(squares))) << 32);
}

// Squared differences, and the sum of the plain ones where it is asked for.
template <int width, int height, bool with_sum>
int SquaredDifferences(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2,
                       ptrdiff_t stride2, int* sum) {
  const __m128i zero = _mm_setzero_si128();
  const __m128i ones = _mm_set1_epi16(1);
  __m128i sums = zero;
  __m128i squares = zero;
  for (int y = 0; y < height; y += 16 / width) {
    const __m128i a = LoadRows<width>(block1 + y * stride1, stride1);
    const __m128i b = LoadRows<width>(block2 + y * stride2, stride2);
    // Widened before subtracting, since differences run from -255 to 255 and don't fit in a byte.
    const __m128i low = _mm_sub_epi16(_mm_unpacklo_epi8(a, zero), _mm_unpacklo_epi8(b, zero));
    const __m128i high = _mm_sub_epi16(_mm_unpackhi_epi8(a, zero), _mm_unpackhi_epi8(b, zero));
    squares =
        _mm_add_epi32(squares, _mm_add_epi32(_mm_madd_epi16(low, low), _mm_madd_epi16(high, high)));
    if constexpr (with_sum) {
      // low + high is at most 510 in magnitude and fits in a word; multiplying by ones then adds
      // signed neighbours into 32 bits.
      sums = _mm_add_epi32(sums, _mm_madd_epi16(_mm_add_epi16(low, high), ones));
    }
  }
  // The pointer is touched only when the sum is asked for, which lets Ssd pass null.
  if constexpr (with_sum) *sum = SumOf4(sums);
  return SumOf4(squares);
}

template <int width, int height>
int Ssd(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2, ptrdiff_t stride2) {
  return SquaredDifferences<width, height, false>(block1, stride1, block2, stride2, nullptr);
}

template <int height>
int VarianceOfDifference(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2,
                         ptrdiff_t stride2, int32_t* ssd) {
  int sum;
  *ssd = SquaredDifferences<8, height, true>(block1, stride1, block2, stride2, &sum);
  // If half of an 8x8 block differs by 1 and the rest by 0, sum and squares are both 32, and 32 -
  // 32 * 32 / 64 leaves 16.
  return *ssd - static_cast<int>(int64_t{sum} * sum / (8 * height));
}

// Magnitude of the difference of unsigned words. Saturation turns the negative one of the two
// subtractions into 0, so the OR keeps the other: for 7 and 10 it is 0 | 3 = 3.
__m128i Distances(__m128i sum, const uint16_t* sums) {
  const __m128i others = Load16(sums);
  return _mm_or_si128(_mm_subs_epu16(sum, others), _mm_subs_epu16(others, sum));
}

// Tests eight positions per round: the cost of a position is its vector cost plus the distance of
// each block's sum from dc. The compile-time block count lets the inner loop run over just the
// sums that are needed.
template <int blocks>
int FindBySums(const int32_t dc[4], const uint16_t* sums, int delta, const uint16_t* mv_costs,
               int16_t* candidates, int width, int threshold) {
  const __m128i zero = _mm_setzero_si128();
  // A threshold of 0 or less becomes 0, which no cost is below, so nothing is found. The header's
  // limit of 65535 keeps the value within the unsigned word.
  const __m128i limit = _mm_set1_epi16(static_cast<int16_t>(threshold > 0 ? threshold : 0));
  // Where the sums of the blocks lie relative to a position: one block uses 0, two use 0 and
  // delta, four use 0, 8, delta and delta + 8.
  const int offsets[4] = {0, blocks == 2 ? delta : 8, delta, delta + 8};
  __m128i own[blocks];
  for (int k = 0; k < blocks; ++k) own[k] = _mm_set1_epi16(static_cast<int16_t>(dc[k]));
  int count = 0;
  for (int i = 0; i < width; i += 8) {
    __m128i costs = Load16(mv_costs + i);
    for (int k = 0; k < blocks; ++k) {
      // Saturates, so a huge cost stays at 65535 and is rejected instead of wrapping round to a
      // small one.
      costs = _mm_adds_epu16(costs, Distances(own[k], sums + i + offsets[k]));
    }
    // Does the unsigned comparison by subtraction: what remains of the limit is 0 exactly when the
    // cost reaches it. With a limit of 100, a cost of 99 leaves 1 and passes, while 100 leaves 0
    // and fails.
    const __m128i too_much = _mm_cmpeq_epi16(_mm_subs_epu16(limit, costs), zero);
    // The last round may read past the width, but must not report such positions. With a width of
    // 13, five are left at i = 8 and the mask is 0x1f.
    const int places = width - i < 8 ? (1 << (width - i)) - 1 : 0xff;
    // Packing narrows each word of the comparison to a byte, so the mask has one bit per position;
    // inverted, a set bit means a cost below the limit.
    unsigned found = places & ~_mm_movemask_epi8(_mm_packs_epi16(too_much, zero));
    // Takes the lowest set bit and clears it, which keeps the candidates in increasing order:
    // 10100 in binary yields i + 2, then i + 4.
    for (; found; found &= found - 1) {
      candidates[count++] = static_cast<int16_t>(i + std::countr_zero(found));
    }
  }
  return count;
}

}  // namespace

// Replaces only kernels that work on plain differences; the SATD and SA8D slots keep what they
// held. It has to run after the plain setup, which would otherwise overwrite these entries.
void h264_pixel_init_sse2(h264_pixel_function_t* table) {
  ForSizes([=]<h264_block_size size, int width, int height>() {
    table->sad[size] = Sad<width, height>;
    table->sad_aligned[size] = Sad<width, height>;
    table->ssd[size] = Ssd<width, height>;
    if constexpr (size < PIXEL_4x16) {
      table->sad_x3[size] = SadX3<width, height>;
      table->sad_x4[size] = SadX4<width, height>;
    }
  });
  table->vsad = VerticalSad;
  table->asd8 = DifferenceOfSums8;
  table->var[PIXEL_16x16] = Variance<16, 16>;
  table->var[PIXEL_8x16] = Variance<8, 16>;
  table->var[PIXEL_8x8] = Variance<8, 8>;
  table->var_diff[PIXEL_8x16] = VarianceOfDifference<16>;
  table->var_diff[PIXEL_8x8] = VarianceOfDifference<8>;
  // The argument is the number of sums compared per position: four for 16x16, two for the oblong
  // sizes, one for 8x8 and 4x4.
  table->ads[PIXEL_16x16] = FindBySums<4>;
  table->ads[PIXEL_16x8] = table->ads[PIXEL_8x16] = FindBySums<2>;
  table->ads[PIXEL_8x4] = table->ads[PIXEL_4x8] = FindBySums<2>;
  table->ads[PIXEL_8x8] = table->ads[PIXEL_4x4] = FindBySums<1>;
  table->intra_sad_x3_16x16 = IntraX3<Sad<16, 16>, 16>;
  table->intra_sad_x3_4x4 = IntraX3<Sad<4, 4>, 4>;
  table->intra_sad_x3_8x8c = IntraX3Chroma<Sad<8, 8>, Sad<8, 4>>;
  table->intra_sad_x3_8x8 = IntraX3From8x8Edge<Sad<8, 8>>;
}

}  // namespace OrvanRTC
