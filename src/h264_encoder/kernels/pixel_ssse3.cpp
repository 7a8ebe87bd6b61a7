// Metrics on transformed differences.
#include "h264_encoder/kernels/intra_cost_simd.h"
#include "h264_encoder/kernels/pixel.h"
#include "h264_encoder/kernels/satd_ssse3.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

template <int width, int height>
void SatdX3(const uint8_t* fenc, const uint8_t* candidate0, const uint8_t* candidate1,
            const uint8_t* candidate2, ptrdiff_t stride, int32_t scores[4]) {
  scores[0] = Satd<width, height>(fenc, FENC_STRIDE, candidate0, stride);
  scores[1] = Satd<width, height>(fenc, FENC_STRIDE, candidate1, stride);
  scores[2] = Satd<width, height>(fenc, FENC_STRIDE, candidate2, stride);
}

template <int width, int height>
void SatdX4(const uint8_t* fenc, const uint8_t* candidate0, const uint8_t* candidate1,
            const uint8_t* candidate2, const uint8_t* candidate3, ptrdiff_t stride,
            int32_t scores[4]) {
  SatdX3<width, height>(fenc, candidate0, candidate1, candidate2, stride, scores);
  scores[3] = Satd<width, height>(fenc, FENC_STRIDE, candidate3, stride);
}

template <int size>
int Sa8d(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2, ptrdiff_t stride2) {
  int sum = 0;
  for (int y = 0; y < size; y += 8) {
    for (int x = 0; x < size; x += 8) {
      sum += HalfSumOf8x8(block1 + y * stride1 + x, stride1, block2 + y * stride2 + x, stride2);
    }
  }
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
        samples = _mm_add_epi32(samples, _mm_sad_epu8(Load8(part + i * stride), Load8(zeros)));
      }
      ButterflyRows<1>(rows);
      ButterflyRows<2>(rows);
      __m128i sums4 = _mm_setzero_si128();
      for (int i = 0; i < 8; i += 2) {
        sums4 = _mm_add_epi16(sums4, LargerOfPairs(rows[i], rows[i + 1]));
      }
      ButterflyRows<4>(rows);
      sum4 += 2 * SumOf8Words(sums4);
      sum8 += 2 * HalfSumOf8x8Rows(rows);
      dc += _mm_cvtsi128_si32(samples);
    }
  }
  return (static_cast<uint32_t>(sum4 - dc) >> 1) +
         (static_cast<uint64_t>(static_cast<uint32_t>(sum8 - dc) >> 2) << 32);
}

template <h264_block_size size, int width, int height>
void InitSize(h264_pixel_function_t* table) {
  table->satd[size] = Satd<width, height>;
  if constexpr (size < PIXEL_4x16) {
    table->satd_x3[size] = SatdX3<width, height>;
    table->satd_x4[size] = SatdX4<width, height>;
  }
}

}  // namespace

void h264_pixel_init_ssse3(h264_pixel_function_t* table) {
  InitSize<PIXEL_16x16, 16, 16>(table);
  InitSize<PIXEL_16x8, 16, 8>(table);
  InitSize<PIXEL_8x16, 8, 16>(table);
  InitSize<PIXEL_8x8, 8, 8>(table);
  InitSize<PIXEL_8x4, 8, 4>(table);
  InitSize<PIXEL_4x8, 4, 8>(table);
  InitSize<PIXEL_4x4, 4, 4>(table);
  InitSize<PIXEL_4x16, 4, 16>(table);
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
