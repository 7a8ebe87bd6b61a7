// Metrics on transformed differences.
#include "h264_encoder/kernels/intra_cost_simd.h"
#include "h264_encoder/kernels/pixel_sizes.h"
#include "h264_encoder/kernels/satd_ssse3.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

// Measures how much of a block is left after Hadamard transforms, and puts these functions into
// the encoder's pixel table. Sa8d and HadamardAc both walk a block in 8x8 parts and add up 32-bit
// totals, but the first transforms the difference of two blocks and the second a single block. The
// init function gives SATD to the sizes that ForSizes passes, then builds comparisons and intra
// costs on top of the same templates.
template <int size>
int Sa8d(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2, ptrdiff_t stride2) {
  int sum = 0;
  for (int y = 0; y < size; y += 8) {
    for (int x = 0; x < size; x += 8) {
      sum += HalfSumOf8x8(block1 + y * stride1 + x, stride1, block2 + y * stride2 + x, stride2);
    }
  }
  // Rounding happens once for the whole block. Four parts with half sums of 3 give (12 + 1) >> 1 =
  // 6, while rounding each part first would give 8.
  return (sum + 1) >> 1;
}

// The 4x4 transforms of a block are steps on the way to its 8x8 one.
template <int width, int height>
uint64_t HadamardAc(const uint8_t* block, ptrdiff_t stride) {
  static constexpr uint8_t zeros[8] = {};
  int sum4 = 0;
  int sum8 = 0;
  int dc = 0;
  for (int y = 0; y < height; y += 8) {
    for (int x = 0; x < width; x += 8) {
      const uint8_t* const part = block + y * stride + x;
      __m128i rows[8];
      __m128i samples = _mm_setzero_si128();
      for (int i = 0; i < 8; ++i) {
        rows[i] = PairsOf8(part + i * stride, zeros);
        // A difference from zero is the sample itself, so this adds up the samples of the part.
        samples = _mm_add_epi32(samples, _mm_sad_epu8(Load8(part + i * stride), Load8(zeros)));
      }
      ButterflyRows<1>(rows);
      ButterflyRows<2>(rows);
      __m128i sums4 = _mm_setzero_si128();
      for (int i = 0; i < 8; i += 2) {
        sums4 = _mm_add_epi16(sums4, LargerOfPairs(rows[i], rows[i + 1]));
      }
      ButterflyRows<4>(rows);
      // This sum must be finished before ButterflyRows<4>, which overwrites the rows with those of
      // the larger transform.
      sum4 += 2 * SumOf8Words(sums4);
      sum8 += 2 * HalfSumOf8x8Rows(rows);
      dc += _mm_cvtsi128_si32(samples);
    }
  }
  // The DC coefficient of an unscaled Hadamard transform is the sum of its samples, so one dc
  // serves both sizes. The 4x4 result fills the low 32 bits and the 8x8 result the high ones.
  return (static_cast<uint32_t>(sum4 - dc) >> 1) +
         (static_cast<uint64_t>(static_cast<uint32_t>(sum8 - dc) >> 2) << 32);
}

}  // namespace

void h264_pixel_init_ssse3(h264_pixel_function_t* table) {
  ForSizes([=]<h264_block_size size, int width, int height>() {
    table->satd[size] = Satd<width, height>;
    if constexpr (size < PIXEL_4x16) {
      table->satd_x3[size] = CompareX3<Satd<width, height>>;
      table->satd_x4[size] = CompareX4<Satd<width, height>>;
    }
  });
  // These come after the loop so that they win over whatever it stored for 4x4.
  table->satd_x3[PIXEL_4x4] = Satd4x4X3;
  table->satd_x4[PIXEL_4x4] = Satd4x4X4;
  table->sa8d[PIXEL_16x16] = Sa8d<16>;
  table->sa8d[PIXEL_8x8] = Sa8d<8>;
  table->hadamard_ac[PIXEL_16x16] = HadamardAc<16, 16>;
  table->hadamard_ac[PIXEL_16x8] = HadamardAc<16, 8>;
  table->hadamard_ac[PIXEL_8x16] = HadamardAc<8, 16>;
  table->hadamard_ac[PIXEL_8x8] = HadamardAc<8, 8>;
  table->intra_satd_x3_16x16 = IntraX3<Satd<16, 16>, 16>;
  table->intra_satd_x3_4x4 = IntraX3<Satd<4, 4>, 4>;
  table->intra_satd_x3_8x8c = IntraX3Chroma<Satd<8, 8>, Satd<8, 4>>;
  table->intra_sa8d_x3_8x8 = IntraX3From8x8Edge<Sa8d<8>>;
}

}  // namespace OrvanRTC
