// The encoder's way from samples to quantised coefficients with SSE2.
#include <initializer_list>

#include "common/simd.h"
#include "vp8/common/vp8_tables.h"
#include "vp8/kernels/variants.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// Does the work of the plain residual kernels on whole registers: subtraction, transforms,
// quantisers and errors. Rows of residuals are transposed so that one instruction handles the same
// term of several rows, and transposed again between the two passes; the second pass leaves the
// output in rows. Pair builds the factors for the multiply-and-add in Rotated, the first in the
// low 16 bits of each lane. It masks the first because the sign bits of a negative one, such as
// -5352, would otherwise overwrite the second.
__m128i Pair(int first, int second) {
  return _mm_set1_epi32((first & 0xffff) | static_cast<int>(static_cast<uint32_t>(second) << 16));
}

// In each half of the registers rows become columns.
void Transpose(__m128i x[4]) {
  // The low halves hold one block and the high halves the other, so they are interleaved apart and
  // joined only at the end.
  const __m128i low_01 = _mm_unpacklo_epi16(x[0], x[1]), high_01 = _mm_unpackhi_epi16(x[0], x[1]);
  const __m128i low_23 = _mm_unpacklo_epi16(x[2], x[3]), high_23 = _mm_unpackhi_epi16(x[2], x[3]);
  // Now low_a holds columns 0 and 1 of the first block, low_b columns 2 and 3; high_a and high_b
  // hold the same of the second.
  const __m128i low_a = _mm_unpacklo_epi32(low_01, low_23);
  const __m128i low_b = _mm_unpackhi_epi32(low_01, low_23);
  const __m128i high_a = _mm_unpacklo_epi32(high_01, high_23);
  const __m128i high_b = _mm_unpackhi_epi32(high_01, high_23);
  x[0] = _mm_unpacklo_epi64(low_a, high_a);
  x[1] = _mm_unpackhi_epi64(low_a, high_a);
  x[2] = _mm_unpacklo_epi64(low_b, high_b);
  x[3] = _mm_unpackhi_epi64(low_b, high_b);
}

// (c * factors.first + d * factors.second + rounding) >> shift
template <int shift>
__m128i Rotated(__m128i c, __m128i d, __m128i factors, int rounding) {
  const __m128i add = _mm_set1_epi32(rounding);
  // Interleaving puts each c beside its d, so that one instruction forms both products in 32 bits
  // and adds them. In 16 bits the products would overflow.
  const __m128i low = _mm_madd_epi16(_mm_unpacklo_epi16(c, d), factors);
  const __m128i high = _mm_madd_epi16(_mm_unpackhi_epi16(c, d), factors);
  // Low before high restores the order of the lanes that the interleaving split.
  return _mm_packs_epi32(_mm_srai_epi32(_mm_add_epi32(low, add), shift),
                         _mm_srai_epi32(_mm_add_epi32(high, add), shift));
}

// Two blocks, one in each half of the four rows. Residuals are those of samples, -255 to 255.
void ForwardDct(__m128i x[4]) {
  const __m128i factors_1 = Pair(2217, 5352), factors_3 = Pair(-5352, 2217);
  // After this x[k] holds sample k of every row, so the first pass, which works along rows, runs
  // on all rows of both blocks at once.
  Transpose(x);
  {
    const __m128i a = _mm_slli_epi16(_mm_add_epi16(x[0], x[3]), 3);
    const __m128i b = _mm_slli_epi16(_mm_add_epi16(x[1], x[2]), 3);
    const __m128i c = _mm_slli_epi16(_mm_sub_epi16(x[1], x[2]), 3);
    const __m128i d = _mm_slli_epi16(_mm_sub_epi16(x[0], x[3]), 3);
    x[0] = _mm_add_epi16(a, b);
    x[1] = Rotated<12>(c, d, factors_1, 14500);
    x[2] = _mm_sub_epi16(a, b);
    x[3] = Rotated<12>(c, d, factors_3, 7500);
  }
  // Back to one register for each row: the second pass combines rows, and its results are the
  // output rows, with no third transposition.
  Transpose(x);
  const __m128i a = _mm_add_epi16(x[0], x[3]);
  const __m128i b = _mm_add_epi16(x[1], x[2]);
  const __m128i c = _mm_sub_epi16(x[1], x[2]);
  const __m128i d = _mm_sub_epi16(x[0], x[3]);
  const __m128i seven = _mm_set1_epi16(7);
  // 16 bits just suffice for the stated range. With 255 everywhere each row gives 8160, a and b
  // are 16320 each, and 32640 + 7 = 32647 stays below 32767. Larger residuals would wrap.
  x[0] = _mm_srai_epi16(_mm_add_epi16(_mm_add_epi16(a, b), seven), 4);
  x[2] = _mm_srai_epi16(_mm_add_epi16(_mm_sub_epi16(a, b), seven), 4);
  // One more where d is not 0: the comparison gives -1 where it is.
  const __m128i d_is_0 = _mm_cmpeq_epi16(d, _mm_setzero_si128());
  x[1] =
      _mm_add_epi16(Rotated<16>(c, d, factors_1, 12000), _mm_add_epi16(d_is_0, _mm_set1_epi16(1)));
  x[3] = Rotated<16>(c, d, factors_3, 51000);
}

const int16_t* Row(const int16_t* input, int pitch, int row) {
  // The pitch counts bytes, so the step to the row is taken on a byte pointer.
  return reinterpret_cast<const int16_t*>(reinterpret_cast<const uint8_t*>(input) + row * pitch);
}

void ForwardDct4x4(const int16_t* input, int16_t* output, int pitch) {
  __m128i x[4];
  for (int i = 0; i < 4; ++i) x[i] = Load8(Row(input, pitch, i));
  ForwardDct(x);
  // Only the low halves carry the block; whatever the transform makes of the high halves is not
  // stored.
  Store16(output, _mm_unpacklo_epi64(x[0], x[1]));
  Store16(output + 8, _mm_unpacklo_epi64(x[2], x[3]));
}

void ForwardDct8x4(const int16_t* input, int16_t* output, int pitch) {
  __m128i x[4];
  for (int i = 0; i < 4; ++i) x[i] = Load16(Row(input, pitch, i));
  ForwardDct(x);
  Store16(output, _mm_unpacklo_epi64(x[0], x[1]));
  Store16(output + 8, _mm_unpacklo_epi64(x[2], x[3]));
  // The high halves are the block four residuals to the right; it goes behind the first one, as in
  // the plain form.
  Store16(output + 16, _mm_unpackhi_epi64(x[0], x[1]));
  Store16(output + 24, _mm_unpackhi_epi64(x[2], x[3]));
}

void Transpose32(__m128i x[4]) {
  // A full 4x4 transposition: with 32 bits a value a register holds just one row, so there is no
  // second block to keep apart.
  const __m128i low_01 = _mm_unpacklo_epi32(x[0], x[1]), high_01 = _mm_unpackhi_epi32(x[0], x[1]);
  const __m128i low_23 = _mm_unpacklo_epi32(x[2], x[3]), high_23 = _mm_unpackhi_epi32(x[2], x[3]);
  x[0] = _mm_unpacklo_epi64(low_01, low_23);
  x[1] = _mm_unpackhi_epi64(low_01, low_23);
  x[2] = _mm_unpacklo_epi64(high_01, high_23);
  x[3] = _mm_unpackhi_epi64(high_01, high_23);
}

// In 32 bits, as the plain form.
void ForwardWalsh(const int16_t* input, int16_t* output, int pitch) {
  const __m128i zero = _mm_setzero_si128();
  __m128i x[4];
  for (int i = 0; i < 4; ++i) {
    const __m128i row = Load8(Row(input, pitch, i));
    // Puts each value in the upper half of a 32-bit lane; the arithmetic shift then brings it down
    // with its sign.
    x[i] = _mm_srai_epi32(_mm_unpacklo_epi16(row, row), 16);
  }
  Transpose32(x);
  // Both passes use the same sums. Only the first goes on to scale by 4, add its correction and
  // transpose for the second.
  for (const bool first : {true, false}) {
    const __m128i a = _mm_add_epi32(x[0], x[2]);
    const __m128i b = _mm_sub_epi32(x[0], x[2]);
    const __m128i c = _mm_sub_epi32(x[1], x[3]);
    const __m128i d = _mm_add_epi32(x[1], x[3]);
    x[0] = _mm_add_epi32(a, d);
    x[1] = _mm_add_epi32(b, c);
    x[2] = _mm_sub_epi32(b, c);
    x[3] = _mm_sub_epi32(a, d);
    if (!first) break;
    // Scaling after the sums gives what the plain form gets by scaling before them. The correction
    // below has to come later, or it would count as 4.
    for (__m128i& value : x) value = _mm_slli_epi32(value, 2);
    const __m128i a_is_0 = _mm_cmpeq_epi32(a, zero);
    // Adds 1 where a is not 0, as the comparison gives -1 where it is. The scale does not change
    // which a are 0.
    x[0] = _mm_add_epi32(x[0], _mm_add_epi32(a_is_0, _mm_set1_epi32(1)));
    Transpose32(x);
  }
  for (__m128i& value : x) {
    const __m128i up = _mm_srli_epi32(value, 31);  // 1 for those below 0
    // For values below 0 the extra 1 makes the rounding mirror that of positive ones: -4 gives (-4
    // + 1 + 3) >> 3 = 0, just as 4 does.
    value = _mm_srai_epi32(_mm_add_epi32(_mm_add_epi32(value, up), _mm_set1_epi32(3)), 3);
  }
  Store16(output, _mm_packs_epi32(x[0], x[1]));
  Store16(output + 8, _mm_packs_epi32(x[2], x[3]));
}

// One more than the scan position, by raster position.
alignas(16) constexpr int16_t kScanEnds[16] = {1, 2, 6,  7,  3,  5,  8,  13,
                                               4, 9, 12, 14, 10, 11, 15, 16};

// The sign is 0 or -1 in each lane. With -1 the xor and the subtraction negate: 5 becomes -6, then
// -5. Given a value and its own sign, the same steps yield its absolute value.
__m128i WithSignOf(__m128i magnitude, __m128i sign) {
  return _mm_sub_epi16(_mm_xor_si128(magnitude, sign), sign);
}

void FastQuantise(const vp8_block* block, vp8_blockd* descriptor) {
  __m128i ends = _mm_setzero_si128();
  for (int i = 0; i < 16; i += 8) {
    const __m128i z = Load16(block->coeff + i);
    const __m128i sign = _mm_srai_epi16(z, 15);
    // The sum stays in 16 bits, so a magnitude plus its rounding must not exceed 32767.
    const __m128i x = _mm_add_epi16(WithSignOf(z, sign), Load16(block->round + i));
    const __m128i y = _mm_mulhi_epi16(x, Load16(block->quant_fast + i));
    const __m128i quantised = WithSignOf(y, sign);
    Store16(descriptor->qcoeff + i, quantised);
    Store16(descriptor->dqcoeff + i, _mm_mullo_epi16(quantised, Load16(descriptor->dequant + i)));
    const __m128i zero = _mm_cmpeq_epi16(y, _mm_setzero_si128());
    // Keeps the scan end only where the level is not 0; the largest one left is the end of block.
    // If raster position 4 is the last in scan order with a level, its entry 3 wins.
    ends = _mm_max_epi16(ends, _mm_andnot_si128(zero, Load16(kScanEnds + i)));
  }
  // Folds eight lanes to four, two and one, so the maximum ends up in the lowest 16 bits. It is at
  // most 16, so the cast to 8 bits keeps it whole.
  ends = _mm_max_epi16(ends, _mm_unpackhi_epi64(ends, ends));
  ends = _mm_max_epi16(ends, _mm_shuffle_epi32(ends, 1));
  ends = _mm_max_epi16(ends, _mm_srli_epi32(ends, 16));
  *descriptor->eob = static_cast<int8_t>(_mm_cvtsi128_si32(ends));
}

void RegularQuantise(const vp8_block* block, vp8_blockd* descriptor) {
  // All products at once; then one by one, as zero bins depend on what came before.
  alignas(16) int16_t above_bin[16];
  alignas(16) int16_t values[16];
  const __m128i extra = _mm_set1_epi16(block->zbin_extra);
  for (int i = 0; i < 16; i += 8) {
    const __m128i z = Load16(block->coeff + i);
    const __m128i sign = _mm_srai_epi16(z, 15);
    __m128i x = WithSignOf(z, sign);
    // What is left above the fixed part of the zero bin, so that the loop below has to compare it
    // only with the boost of the run.
    Store16(above_bin + i, _mm_sub_epi16(x, _mm_add_epi16(Load16(block->zbin + i), extra)));
    x = _mm_add_epi16(x, Load16(block->round + i));
    // The high half of the product plus x itself is x times 1 + quant / 65536, as in the plain
    // form.
    x = _mm_add_epi16(_mm_mulhi_epi16(x, Load16(block->quant + i)), x);
    Store16(values + i, WithSignOf(_mm_mulhi_epi16(x, Load16(block->quant_shift + i)), sign));
    // The scan writes only the levels it keeps, so all others must be 0 already.
    Store16(descriptor->qcoeff + i, _mm_setzero_si128());
  }
  int eob = 0;
  const int16_t* boost = block->zrun_zbin_boost;
  for (int i = 0; i < 16; ++i) {
    const int position = kVp8ZigZag[i];
    // The boost moves on for each coefficient, kept or not. With zbin 20 and no extra, a 25 has 5
    // above its bin: a boost of 5 lets it through, a boost of 6 drops it.
    if (above_bin[position] < *boost++ || values[position] == 0) continue;
    descriptor->qcoeff[position] = values[position];
    eob = i + 1;
    boost = block->zrun_zbin_boost;
  }
  // Has to follow the scan, since only now is it settled which levels stay; the dropped ones give
  // 0 here.
  for (int i = 0; i < 16; i += 8) {
    Store16(descriptor->dqcoeff + i,
            _mm_mullo_epi16(Load16(descriptor->qcoeff + i), Load16(descriptor->dequant + i)));
  }
  *descriptor->eob = static_cast<int8_t>(eob);
}

// `mask` chooses among the coefficients of the first half of each block.
int SquaredDifferences(const int16_t* coefficients, const int16_t* dequantised, int blocks,
                       __m128i mask) {
  __m128i sum = _mm_setzero_si128();
  for (int i = 0; i < 16 * blocks; i += 16) {
    const __m128i first =
        _mm_and_si128(_mm_sub_epi16(Load16(coefficients + i), Load16(dequantised + i)), mask);
    const __m128i second = _mm_sub_epi16(Load16(coefficients + i + 8), Load16(dequantised + i + 8));
    // Each 32-bit lane takes the squares of two neighbours. The differences themselves are formed
    // in 16 bits and have to fit there.
    sum = _mm_add_epi32(
        sum, _mm_add_epi32(_mm_madd_epi16(first, first), _mm_madd_epi16(second, second)));
  }
  return SumOf4(sum);
}

int BlockError(const int16_t* coefficients, const int16_t* dequantised) {
  return SquaredDifferences(coefficients, dequantised, 1, _mm_set1_epi16(-1));
}
int LumaError(const vp8_macroblock_base* mb, int dc) {
  // Any dc other than 0 leaves out the first coefficient of each block. The plain form takes dc as
  // a start index, so the two agree for 0 and 1.
  const __m128i mask = _mm_setr_epi16(dc ? 0 : -1, -1, -1, -1, -1, -1, -1, -1);
  return SquaredDifferences(mb->coeff, mb->xd.dqcoeff, 16, mask);
}
int ChromaError(const vp8_macroblock_base* mb) {
  return SquaredDifferences(mb->coeff + 256, mb->xd.dqcoeff + 256, 8, _mm_set1_epi16(-1));
}

__m128i Difference(__m128i source, __m128i predictor) {
  const __m128i zero = _mm_setzero_si128();
  // Widens the low eight samples before subtracting, as -255 to 255 does not fit 8 bits. Samples
  // in the high half are ignored.
  return _mm_sub_epi16(_mm_unpacklo_epi8(source, zero), _mm_unpacklo_epi8(predictor, zero));
}

void SubtractBlock(const vp8_block* block, const vp8_blockd* descriptor, int pitch) {
  const uint8_t* const source = *block->base_src + block->src;
  for (int row = 0; row < 4; ++row) {
    // Stores just four residuals, so what lies beside the block in src_diff stays as it is.
    Store8(block->src_diff + row * pitch, Difference(Load4(source + row * block->src_stride),
                                                     Load4(descriptor->predictor + row * pitch)));
  }
}

void SubtractLuma(int16_t* diff, const uint8_t* source, int source_stride, const uint8_t* predictor,
                  int predictor_stride) {
  for (int row = 0; row < 16; ++row, diff += 16) {
    const __m128i samples = Load16(source + row * source_stride);
    const __m128i predicted = Load16(predictor + row * predictor_stride);
    Store16(diff, Difference(samples, predicted));
    // Difference reads low halves only, so the last eight samples are moved down first.
    Store16(diff + 8, Difference(_mm_unpackhi_epi64(samples, samples),
                                 _mm_unpackhi_epi64(predicted, predicted)));
  }
}

void SubtractChroma(int16_t* diff, const uint8_t* u_source, const uint8_t* v_source,
                    int source_stride, const uint8_t* u_predictor, const uint8_t* v_predictor,
                    int predictor_stride) {
  for (int row = 0; row < 8; ++row) {
    Store16(diff + 256 + 8 * row, Difference(Load8(u_source + row * source_stride),
                                             Load8(u_predictor + row * predictor_stride)));
    Store16(diff + 320 + 8 * row, Difference(Load8(v_source + row * source_stride),
                                             Load8(v_predictor + row * predictor_stride)));
  }
}

}  // namespace

// Sets the same entries as vp8_init_residual. When both get one table, the later call decides, so
// this one has to come second to take effect.
void vp8_init_residual_sse2(vp8_kernel_table* table) {
  table->short_fdct4x4 = ForwardDct4x4;
  table->short_fdct8x4 = ForwardDct8x4;
  table->short_walsh4x4 = ForwardWalsh;
  table->regular_quantize_b = RegularQuantise;
  table->fast_quantize_b = FastQuantise;
  table->block_error = BlockError;
  table->mbblock_error = LumaError;
  table->mbuverror = ChromaError;
  table->subtract_b = SubtractBlock;
  table->subtract_mby = SubtractLuma;
  table->subtract_mbuv = SubtractChroma;
}

}  // namespace OrvanRTC
