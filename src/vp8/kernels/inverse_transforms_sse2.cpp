// The way from coefficients back to samples with SSE2.
//
// Coefficients of damaged or hostile streams use all 16 bits. What the plain forms compute in more
// than that is computed so here too, so that the picture is the same.
#include <cstring>

#include "common/simd.h"
#include "vp8/kernels/variants.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

__m128i TimesCosine(__m128i value) {
  return _mm_add_epi16(value, _mm_mulhi_epi16(value, _mm_set1_epi16(20091)));
}
// The factor has a 17th bit, which the addition of the value makes up for.
__m128i TimesSine(__m128i value) {
  return _mm_add_epi16(value, _mm_mulhi_epi16(value, _mm_set1_epi16(35468 - 65536)));
}

// Four or eight lanes of one line each: x0 to x3 become the sums of the butterfly, which wrap as
// 16-bit results do.
void Butterfly(__m128i x[4]) {
  const __m128i a = _mm_add_epi16(x[0], x[2]);
  const __m128i b = _mm_sub_epi16(x[0], x[2]);
  const __m128i c = _mm_sub_epi16(TimesSine(x[1]), TimesCosine(x[3]));
  const __m128i d = _mm_add_epi16(TimesCosine(x[1]), TimesSine(x[3]));
  x[0] = _mm_add_epi16(a, d);
  x[1] = _mm_add_epi16(b, c);
  x[2] = _mm_sub_epi16(b, c);
  x[3] = _mm_sub_epi16(a, d);
}

__m128i Signs(int low, int high) {
  return _mm_set1_epi32((low & 0xffff) | static_cast<int>(static_cast<uint32_t>(high) << 16));
}

// The second pass over columns x0 to x3 of four rows: residuals, one column in each half.
void SecondPass(const __m128i x[4], __m128i* columns_01, __m128i* columns_23) {
  // Each product with a factor fits 16 bits without the value itself, which is added in 32.
  const __m128i cosine = _mm_set1_epi16(20091), sine = _mm_set1_epi16(35468 - 65536);
  const __m128i plus = Signs(1, 1), minus = Signs(1, -1);
  const __m128i x02 = _mm_unpacklo_epi16(x[0], x[2]);
  const __m128i x13 = _mm_unpacklo_epi16(x[1], x[3]);
  const __m128i cos13 =
      _mm_unpacklo_epi16(_mm_mulhi_epi16(x[1], cosine), _mm_mulhi_epi16(x[3], sine));
  const __m128i sin13 =
      _mm_unpacklo_epi16(_mm_mulhi_epi16(x[1], sine), _mm_mulhi_epi16(x[3], cosine));
  // d = x1 + cos x1 + x3 + sin x3; c = x1 + sin x1 - x3 - cos x3.
  const __m128i d = _mm_add_epi32(_mm_madd_epi16(x13, plus), _mm_madd_epi16(cos13, plus));
  const __m128i c = _mm_add_epi32(_mm_madd_epi16(x13, minus), _mm_madd_epi16(sin13, minus));
  const __m128i four = _mm_set1_epi32(4);
  const __m128i a = _mm_add_epi32(_mm_madd_epi16(x02, plus), four);
  const __m128i b = _mm_add_epi32(_mm_madd_epi16(x02, minus), four);
  *columns_01 = _mm_packs_epi32(_mm_srai_epi32(_mm_add_epi32(a, d), 3),
                                _mm_srai_epi32(_mm_add_epi32(b, c), 3));
  *columns_23 = _mm_packs_epi32(_mm_srai_epi32(_mm_sub_epi32(b, c), 3),
                                _mm_srai_epi32(_mm_sub_epi32(a, d), 3));
}

void AddRow(__m128i residual, const uint8_t* predictor, uint8_t* dst) {
  const __m128i samples = _mm_unpacklo_epi8(Load4(predictor), _mm_setzero_si128());
  Store4(dst, _mm_packus_epi16(_mm_adds_epi16(samples, residual), residual));
}

// `rows` holds the coefficients of two rows each.
void AddInverseDct(__m128i rows_01, __m128i rows_23, const uint8_t* predictor, int predictor_stride,
                   uint8_t* dst, int dst_stride) {
  __m128i x[4] = {rows_01, _mm_unpackhi_epi64(rows_01, rows_01), rows_23,
                  _mm_unpackhi_epi64(rows_23, rows_23)};
  Butterfly(x);
  // Rows become columns.
  const __m128i x01 = _mm_unpacklo_epi16(x[0], x[1]);
  const __m128i x23 = _mm_unpacklo_epi16(x[2], x[3]);
  const __m128i c01 = _mm_unpacklo_epi32(x01, x23);
  const __m128i c23 = _mm_unpackhi_epi32(x01, x23);
  const __m128i columns[4] = {c01, _mm_unpackhi_epi64(c01, c01), c23, _mm_unpackhi_epi64(c23, c23)};
  __m128i r01, r23;
  SecondPass(columns, &r01, &r23);
  // And columns rows again.
  const __m128i even = _mm_unpacklo_epi16(r01, _mm_unpackhi_epi64(r01, r01));
  const __m128i odd = _mm_unpacklo_epi16(r23, _mm_unpackhi_epi64(r23, r23));
  const __m128i upper = _mm_unpacklo_epi32(even, odd);
  const __m128i lower = _mm_unpackhi_epi32(even, odd);
  AddRow(upper, predictor, dst);
  AddRow(_mm_unpackhi_epi64(upper, upper), predictor + predictor_stride, dst + dst_stride);
  AddRow(lower, predictor + 2 * predictor_stride, dst + 2 * dst_stride);
  AddRow(_mm_unpackhi_epi64(lower, lower), predictor + 3 * predictor_stride, dst + 3 * dst_stride);
}

void InverseDct(const int16_t* input, const uint8_t* predictor, int predictor_stride, uint8_t* dst,
                int dst_stride) {
  AddInverseDct(Load16(input), Load16(input + 8), predictor, predictor_stride, dst, dst_stride);
}

void DcOnly(int16_t dc, const uint8_t* predictor, int predictor_stride, uint8_t* dst,
            int dst_stride) {
  const __m128i residual = _mm_set1_epi16(static_cast<int16_t>((dc + 4) >> 3));
  for (int row = 0; row < 4; ++row) {
    AddRow(residual, predictor + row * predictor_stride, dst + row * dst_stride);
  }
}

void Dequantise(vp8_blockd* block, const int16_t* factors) {
  for (int i = 0; i < 16; i += 8) {
    Store16(block->dqcoeff + i, _mm_mullo_epi16(Load16(block->qcoeff + i), Load16(factors + i)));
  }
}

void DequantiseAndAdd(int16_t* coefficients, const int16_t* factors, uint8_t* dst, int stride) {
  AddInverseDct(_mm_mullo_epi16(Load16(coefficients), Load16(factors)),
                _mm_mullo_epi16(Load16(coefficients + 8), Load16(factors + 8)), dst, stride, dst,
                stride);
  Store16(coefficients, _mm_setzero_si128());
  Store16(coefficients + 8, _mm_setzero_si128());
}

// The same value for all samples of each of two blocks side by side.
void AddDcPair(int16_t* coefficients, const int16_t* factors, uint8_t* dst, int stride) {
  const auto residual = [&](int block) {
    const int16_t dc = static_cast<int16_t>(coefficients[16 * block] * factors[0]);
    return _mm_set1_epi16(static_cast<int16_t>((dc + 4) >> 3));
  };
  const __m128i both = _mm_unpacklo_epi64(residual(0), residual(1));
  for (int row = 0; row < 4; ++row, dst += stride) {
    const __m128i samples = _mm_unpacklo_epi8(Load8(dst), _mm_setzero_si128());
    const __m128i sum = _mm_adds_epi16(samples, both);
    Store8(dst, _mm_packus_epi16(sum, sum));
  }
  std::memset(coefficients, 0, 4);
  std::memset(coefficients + 16, 0, 4);
}

// `blocks` in a row and as many rows, in pairs.
void AddBlocks(int blocks, int16_t* coefficients, const int16_t* factors, uint8_t* dst, int stride,
               const int8_t* eobs) {
  for (int row = 0; row < blocks; ++row, dst += 4 * stride) {
    for (int column = 0; column < blocks; column += 2, coefficients += 32, eobs += 2) {
      uint8_t* const pair = dst + 4 * column;
      if (eobs[0] > 1 || eobs[1] > 1) {
        DequantiseAndAdd(coefficients, factors, pair, stride);
        DequantiseAndAdd(coefficients + 16, factors, pair + 4, stride);
      } else if (eobs[0] | eobs[1]) {
        AddDcPair(coefficients, factors, pair, stride);
      }
    }
  }
}

void AddLuma(int16_t* coefficients, const int16_t* factors, uint8_t* dst, int stride,
             const int8_t* eobs) {
  AddBlocks(4, coefficients, factors, dst, stride, eobs);
}

void AddChroma(int16_t* coefficients, const int16_t* factors, uint8_t* dst_u, uint8_t* dst_v,
               int stride, const int8_t* eobs) {
  AddBlocks(2, coefficients, factors, dst_u, stride, eobs);
  AddBlocks(2, coefficients + 64, factors, dst_v, stride, eobs + 4);
}

// Four lanes of 32 bits: x0 to x3 become the sums of the second-order transform.
void WalshButterfly(__m128i x[4]) {
  const __m128i a = _mm_add_epi32(x[0], x[3]);
  const __m128i b = _mm_add_epi32(x[1], x[2]);
  const __m128i c = _mm_sub_epi32(x[1], x[2]);
  const __m128i d = _mm_sub_epi32(x[0], x[3]);
  x[0] = _mm_add_epi32(a, b);
  x[1] = _mm_add_epi32(c, d);
  x[2] = _mm_sub_epi32(a, b);
  x[3] = _mm_sub_epi32(d, c);
}

void InverseWalsh(const int16_t* input, int16_t* mb_dqcoeff) {
  __m128i x[4];
  for (int i = 0; i < 4; ++i) {
    const __m128i row = Load8(input + 4 * i);
    x[i] = _mm_srai_epi32(_mm_unpacklo_epi16(row, row), 16);
  }
  WalshButterfly(x);
  const __m128i x01l = _mm_unpacklo_epi32(x[0], x[1]), x01h = _mm_unpackhi_epi32(x[0], x[1]);
  const __m128i x23l = _mm_unpacklo_epi32(x[2], x[3]), x23h = _mm_unpackhi_epi32(x[2], x[3]);
  __m128i columns[4] = {_mm_unpacklo_epi64(x01l, x23l), _mm_unpackhi_epi64(x01l, x23l),
                        _mm_unpacklo_epi64(x01h, x23h), _mm_unpackhi_epi64(x01h, x23h)};
  WalshButterfly(columns);
  alignas(16) int32_t values[4][4];  // by column, then row
  for (int i = 0; i < 4; ++i) {
    Store16(values[i], _mm_srai_epi32(_mm_add_epi32(columns[i], _mm_set1_epi32(3)), 3));
  }
  for (int i = 0; i < 16; ++i) mb_dqcoeff[16 * i] = static_cast<int16_t>(values[i % 4][i / 4]);
}

}  // namespace

void vp8_init_inverse_transforms_sse2(vp8_kernel_table* table) {
  table->short_idct4x4llm = InverseDct;
  table->dc_only_idct_add = DcOnly;
  table->short_inv_walsh4x4 = InverseWalsh;
  table->dequantize_b = Dequantise;
  table->dequant_idct_add = DequantiseAndAdd;
  table->dequant_idct_add_y_block = AddLuma;
  table->dequant_idct_add_uv_block = AddChroma;
}

}  // namespace OrvanRTC
