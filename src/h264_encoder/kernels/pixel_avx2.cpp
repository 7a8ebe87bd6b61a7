// Metrics of 16 wide blocks, two rows or both kinds of sums at once.
#include "h264_encoder/kernels/intra_cost_simd.h"
#include "h264_encoder/kernels/pixel_sizes.h"
#include "h264_encoder/kernels/satd_ssse3.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

// The same 16 samples go into both halves, so that each half can combine them with signs of its
// own.
inline __m256i Both(const uint8_t* p) { return _mm256_broadcastsi128_si256(Load16(p)); }

inline __m128i AddHalves(__m256i sums) {
  return _mm_add_epi32(_mm256_castsi256_si128(sums), _mm256_extracti128_si256(sums, 1));
}

// One step of the Hadamard transform in place: a becomes a + b, b becomes a - b. The sum is kept
// aside because b still needs the old a.
inline void Butterfly(__m256i& a, __m256i& b) {
  const __m256i sum = _mm256_add_epi16(a, b);
  b = _mm256_sub_epi16(a, b);
  a = sum;
}

// Sums of the sample pairs of a row in one half, their differences in the other.
inline __m256i PairsOf16(const uint8_t* row1, const uint8_t* row2) {
  // The lower half gets the signs 1, 1 and the upper one 1, -1, as the low byte of 0xff01 comes
  // first. Samples 10 and 4 give 14 below and 6 above, which is the first horizontal step of the
  // transform.
  const __m256i signs =
      _mm256_set_m128i(_mm_set1_epi16(static_cast<int16_t>(0xff01)), _mm_set1_epi16(0x0101));
  // The transform is linear, so subtracting the pairs of the two rows equals pairing their
  // differences. Results stay within -510 to 510.
  return _mm256_sub_epi16(_mm256_maddubs_epi16(Both(row1), signs),
                          _mm256_maddubs_epi16(Both(row2), signs));
}

// a in the even places, b in the odd ones.
inline __m256i FirstOfPairs(__m256i a, __m256i b) {
  return _mm256_blend_epi16(a, _mm256_slli_epi32(b, 16), 0xaa);
}
inline __m256i SecondOfPairs(__m256i a, __m256i b) {
  // With words a0 a1 a2 a3 and b0 b1 b2 b3 this gives a1 b1 a3 b3, and FirstOfPairs gives a0 b0 a2
  // b2.
  return _mm256_blend_epi16(_mm256_srli_epi32(a, 16), b, 0xaa);
}

// Replaces the last step of the transform: |a + b| + |a - b| is twice the larger magnitude. For 5
// and -3 that is 2 + 8 = 10, and the 5 kept here is half of it. Sums built this way are therefore
// already halved.
inline __m256i LargerOfPairs(__m256i a, __m256i b) {
  a = _mm256_abs_epi16(a);
  b = _mm256_abs_epi16(b);
  return _mm256_max_epi16(FirstOfPairs(a, b), SecondOfPairs(a, b));
}

// The words are read as signed, so callers must keep each below 32768.
inline int SumOf16Words(__m256i sums) {
  return SumOf4(AddHalves(_mm256_madd_epi16(sums, _mm256_set1_epi16(1))));
}

// Needs no final shift, as LargerOfPairs has halved the sum. A word grows by at most 2 * 2040 per
// four rows, thus to 16320 for 16 rows, which 16 bits hold.
template <int height>
int Satd16(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2, ptrdiff_t stride2) {
  __m256i sums = _mm256_setzero_si256();
  for (int y = 0; y < height; y += 4) {
    __m256i row0 = PairsOf16(block1, block2);
    __m256i row1 = PairsOf16(block1 + stride1, block2 + stride2);
    __m256i row2 = PairsOf16(block1 + 2 * stride1, block2 + 2 * stride2);
    __m256i row3 = PairsOf16(block1 + 3 * stride1, block2 + 3 * stride2);
    Butterfly(row0, row1);
    Butterfly(row2, row3);
    Butterfly(row0, row2);
    Butterfly(row1, row3);
    sums = _mm256_add_epi16(sums, LargerOfPairs(row0, row1));
    sums = _mm256_add_epi16(sums, LargerOfPairs(row2, row3));
    block1 += 4 * stride1;
    block2 += 4 * stride2;
  }
  return SumOf16Words(sums);
}

// Two 8x8 transforms side by side.
inline int HalfSumOf16x8(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2,
                         ptrdiff_t stride2) {
  __m256i rows[8];
  for (int y = 0; y < 8; ++y) rows[y] = PairsOf16(block1 + y * stride1, block2 + y * stride2);
  // Steps of 1, 2 and 4 rows make up the vertical transform; the test picks the upper row of each
  // pair, so no pair is handled twice.
  for (int half = 1; half < 8; half *= 2) {
    for (int y = 0; y < 8; ++y) {
      if ((y & half) == 0) Butterfly(rows[y], rows[y + half]);
    }
  }
  __m256i sums = _mm256_setzero_si256();
  for (int y = 0; y < 8; y += 2) {
    // Two rows are interleaved so that neighbouring words of each row meet in a and b for the
    // second horizontal step. The third one, between 32-bit neighbours, is replaced by the maximum
    // as in LargerOfPairs.
    __m256i a = FirstOfPairs(rows[y], rows[y + 1]);
    __m256i b = SecondOfPairs(rows[y], rows[y + 1]);
    Butterfly(a, b);
    const __m256 a4 = _mm256_castsi256_ps(_mm256_abs_epi16(a));
    const __m256 b4 = _mm256_castsi256_ps(_mm256_abs_epi16(b));
    // A magnitude is at most 8160 here and four are added per word, so 32640 is the peak: just
    // within a signed word, with no room for another row pair.
    sums = _mm256_add_epi16(sums,
                            _mm256_max_epi16(_mm256_castps_si256(_mm256_shuffle_ps(a4, b4, 0x88)),
                                             _mm256_castps_si256(_mm256_shuffle_ps(a4, b4, 0xdd))));
  }
  return SumOf16Words(sums);
}

int Sa8d16x16(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2, ptrdiff_t stride2) {
  const int sum = HalfSumOf16x8(block1, stride1, block2, stride2) +
                  HalfSumOf16x8(block1 + 8 * stride1, stride1, block2 + 8 * stride2, stride2);
  // Rounds like the plain (sum + 2) >> 2, but from half the sum: a full sum of 10 gives 3, and so
  // does its half, 5. Rounding has to wait until both 16x8 parts are added.
  return (sum + 1) >> 1;
}

}  // namespace

void h264_pixel_init_avx2(h264_pixel_function_t* table) {
  // The narrower ones gain from the instructions' own target register.
  ForSizes([=]<h264_block_size size, int width, int height>() {
    // Leaves out 16x16 and 16x8, which get Satd16 below.
    if constexpr (width == 16) return;
    table->satd[size] = Satd<width, height>;
    if constexpr (size < PIXEL_4x16) {
      table->satd_x3[size] = CompareX3<Satd<width, height>>;
      table->satd_x4[size] = CompareX4<Satd<width, height>>;
    }
  });
  // Must follow the loop, which has put the generic comparisons into these two slots.
  table->satd_x3[PIXEL_4x4] = Satd4x4X3;
  table->satd_x4[PIXEL_4x4] = Satd4x4X4;
  table->satd[PIXEL_16x16] = Satd16<16>;
  table->satd[PIXEL_16x8] = Satd16<8>;
  table->satd_x3[PIXEL_16x16] = CompareX3<Satd16<16>>;
  table->satd_x3[PIXEL_16x8] = CompareX3<Satd16<8>>;
  table->satd_x4[PIXEL_16x16] = CompareX4<Satd16<16>>;
  table->satd_x4[PIXEL_16x8] = CompareX4<Satd16<8>>;
  table->sa8d[PIXEL_16x16] = Sa8d16x16;
  table->intra_satd_x3_16x16 = IntraX3<Satd16<16>, 16>;
}

}  // namespace OrvanRTC
