// Quantisation of a whole 4x4 block at once, and the worth of levels without a loop.
#include "h264_encoder/kernels/quant.h"
#include "h264_encoder/kernels/simd.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

__m256i Load32(const void* p) { return _mm256_loadu_si256(static_cast<const __m256i*>(p)); }
void Store32(void* p, __m256i value) { _mm256_storeu_si256(static_cast<__m256i*>(p), value); }

// The bounds of mf and bias keep the sum within 16 unsigned bits.
__m256i Quantise16(int16_t* dct, __m256i mf, __m256i bias) {
  const __m256i coefficients = Load32(dct);
  const __m256i magnitude = _mm256_adds_epu16(_mm256_abs_epi16(coefficients), bias);
  // The upper half of the product is the shift by 16. _mm256_sign_epi16 also clears levels whose
  // coefficient is 0, which agrees with the plain form, as bias * mf stays below 65536.
  const __m256i level = _mm256_sign_epi16(_mm256_mulhi_epu16(magnitude, mf), coefficients);
  Store32(dct, level);
  return level;
}

int IsAnySet(__m256i levels) { return !_mm256_testz_si256(levels, levels); }

int Quantise4x4(int16_t dct[16], const uint16_t mf[16], const uint16_t bias[16]) {
  return IsAnySet(Quantise16(dct, Load32(mf), Load32(bias)));
}

int Quantise8x8(int16_t dct[64], const uint16_t mf[64], const uint16_t bias[64]) {
  __m256i any = _mm256_setzero_si256();
  for (int i = 0; i < 64; i += 16) {
    any = _mm256_or_si256(any, Quantise16(dct + i, Load32(mf + i), Load32(bias + i)));
  }
  return IsAnySet(any);
}

int Quantise4x4x4(int16_t dct[4][16], const uint16_t mf[16], const uint16_t bias[16]) {
  const __m256i all_mf = Load32(mf);
  const __m256i all_bias = Load32(bias);
  int mask = 0;
  for (int i = 0; i < 4; ++i) mask |= IsAnySet(Quantise16(dct[i], all_mf, all_bias)) << i;
  return mask;
}

int Quantise4x4Dc(int16_t dct[16], int mf, int bias) {
  // Values of mf above 32767 turn negative in the cast, but the multiplication reads the same bits
  // as unsigned.
  return IsAnySet(Quantise16(dct, _mm256_set1_epi16(static_cast<int16_t>(mf)),
                             _mm256_set1_epi16(static_cast<int16_t>(bias))));
}

// Packing works in each half of the register, as unpacking does.
template <int count, int unit, bool flat>
void Dequantise(int16_t* dct, const int32_t (*dequant_mf)[count], int qp) {
  constexpr int empty_bits = flat ? 4 : 0;  // of each factor
  const int32_t* const factors = dequant_mf[qp % 6];
  const int shift = qp / 6 - unit;
  // Flat factors are multiples of 16, so 4 bits come off before the product and join the shift:
  // with shift -2, 3 * 160 / 4 is 3 * 10 << 2 = 120. No rounding is needed, as the division is
  // exact.
  if (shift + empty_bits >= 0) {
    const __m128i up = _mm_cvtsi32_si128(shift + empty_bits);
    for (int i = 0; i < count; i += 16) {
      const __m256i packed = _mm256_packs_epi32(Load32(factors + i), Load32(factors + i + 8));
      // Packing leaves factors 0-3, 8-11, 4-7, 12-15; 0xd8 swaps the middle quarters back into
      // order.
      const __m256i words = _mm256_permute4x64_epi64(packed, 0xd8);
      const __m256i product =
          _mm256_mullo_epi16(Load32(dct + i), _mm256_srli_epi16(words, empty_bits));
      Store32(dct + i, _mm256_sll_epi16(product, up));
    }
    return;
  }
  // Each coefficient becomes 32 bits wide beside its factor.
  const __m128i down = _mm_cvtsi32_si128(-shift);
  const __m256i rounding = _mm256_set1_epi32(1 << (-shift - 1));
  const auto scale = [=](const int16_t* coefficients, const int32_t* by) {
    const __m256i wide = _mm256_cvtepi16_epi32(Load16(coefficients));
    // Factors are below 32768, so the upper words multiply to 0.
    const __m256i product = _mm256_madd_epi16(wide, Load32(by));
    return _mm256_sra_epi32(_mm256_add_epi32(product, rounding), down);
  };
  for (int i = 0; i < count; i += 16) {
    const __m256i packed =
        _mm256_packs_epi32(scale(dct + i, factors + i), scale(dct + i + 8, factors + i + 8));
    Store32(dct + i, _mm256_permute4x64_epi64(packed, 0xd8));
  }
}

// Saturated to bytes, which keeps what is zero and what exceeds 1.
__m128i Levels16(const int16_t* dct) { return _mm_packs_epi16(Load16(dct), Load16(dct + 8)); }

uint32_t NonZero(__m128i levels) {
  const int zeros = _mm_movemask_epi8(_mm_cmpeq_epi8(levels, _mm_setzero_si128()));
  return ~static_cast<uint32_t>(zeros) & 0xffff;
}

bool IsAnyLarge(__m128i levels) {
  // Only magnitudes of 2 and more survive the subtraction; -128 becomes 128 when read as unsigned
  // and counts too.
  const __m128i large = _mm_subs_epu8(_mm_abs_epi8(levels), _mm_set1_epi8(1));
  return !_mm_testz_si128(large, large);
}

// A level is worth a point for each distance within which another one, or the start, comes before.
int Score4x4(uint32_t levels) {
  // Bit k is set if a level stands at k - 1; the 1 lets the start count as a level before position
  // 0.
  const uint32_t within1 = levels << 1 | 1;
  const uint32_t within3 = within1 | within1 << 1 | within1 << 2;
  const uint32_t within6 = within3 | within3 << 3;
  // Distances up to 1, 3 and 6 are runs up to 0, 2 and 5, the steps of the plain table. The fields
  // of 16 bits don't overlap, so one count adds them: levels at 0 and 3 give 1 + 2 + 2 = 5.
  const uint64_t points =
      static_cast<uint64_t>(levels & within1) << 32 | (levels & within3) << 16 | (levels & within6);
  return __builtin_popcountll(points);
}

int DecimateScore16(const int16_t dct[16]) {
  const __m128i levels = Levels16(dct);
  return IsAnyLarge(levels) ? 9 : Score4x4(NonZero(levels));
}

int DecimateScore15(const int16_t dct[16]) {
  // Dropping the first byte makes the second level position 0, so runs are counted from it.
  const __m128i levels = _mm_srli_si128(Levels16(dct), 1);
  return IsAnyLarge(levels) ? 9 : Score4x4(NonZero(levels));
}

int DecimateScore64(const int16_t dct[64]) {
  uint64_t levels = 0;
  __m128i largest = _mm_setzero_si128();
  for (int i = 0; i < 4; ++i) {
    const __m128i part = Levels16(dct + 16 * i);
    levels |= static_cast<uint64_t>(NonZero(part)) << (16 * i);
    // Magnitudes gathered over all four parts need one test; taking their absolute value again
    // there changes nothing.
    largest = _mm_max_epu8(largest, _mm_abs_epi8(part));
  }
  if (IsAnyLarge(largest)) return 9;
  // As in Score4x4, with distances up to 4, 12 and 24 for the runs of 3, 11 and 23 where the 8x8
  // scores step down. 64 positions fill the word, so the counts are taken apart.
  const uint64_t within1 = levels << 1 | 1;
  const uint64_t within2 = within1 | within1 << 1;
  const uint64_t within4 = within2 | within2 << 2;
  const uint64_t within12 = within4 | within4 << 4 | within4 << 8;
  const uint64_t within24 = within12 | within12 << 12;
  return __builtin_popcountll(levels & within4) + __builtin_popcountll(levels & within12) +
         __builtin_popcountll(levels & within24);
}

}  // namespace

void h264_quant_init_avx2(h264_quant_function_t* table, bool flat_matrices) {
  // Runs after the SSE2 set; what is not named here, such as dequant_4x4_dc, denoise_dct and the
  // coeff_last forms, keeps its earlier entry.
  table->quant_8x8 = Quantise8x8;
  table->quant_4x4 = Quantise4x4;
  table->quant_4x4x4 = Quantise4x4x4;
  table->quant_4x4_dc = Quantise4x4Dc;
  table->dequant_8x8 = flat_matrices ? Dequantise<64, 6, true> : Dequantise<64, 6, false>;
  table->dequant_4x4 = flat_matrices ? Dequantise<16, 4, true> : Dequantise<16, 4, false>;
  table->decimate_score15 = DecimateScore15;
  table->decimate_score16 = DecimateScore16;
  table->decimate_score64 = DecimateScore64;
}

}  // namespace OrvanRTC
