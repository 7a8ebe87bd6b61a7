// Quantisation of 8 coefficients at once, and levels found by masks of the non-zero ones.
#include "h264_encoder/kernels/quant.h"
#include "h264_encoder/kernels/simd.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

__m128i ApplySign(__m128i value, __m128i sign) {
  // With sign 0 the value stays; with -1 it is inverted and 1 added, which negates it: 5 becomes
  // -6, then -5.
  return _mm_sub_epi16(_mm_xor_si128(value, sign), sign);
}

// The bounds of mf and bias keep the sum within 16 unsigned bits.
__m128i Quantise8(int16_t* dct, __m128i mf, __m128i bias) {
  const __m128i coefficients = Load16(dct);
  const __m128i sign = _mm_srai_epi16(coefficients, 15);
  const __m128i magnitude = _mm_adds_epu16(ApplySign(coefficients, sign), bias);
  // The upper half of the unsigned product is the shift by 16; the sign returns afterwards, so
  // both signs round alike.
  const __m128i level = ApplySign(_mm_mulhi_epu16(magnitude, mf), sign);
  Store16(dct, level);
  return level;
}

int IsAnySet(__m128i levels) {
  return _mm_movemask_epi8(_mm_cmpeq_epi8(levels, _mm_setzero_si128())) != 0xffff;
}

template <int count>
int Quantise(int16_t* dct, const uint16_t* mf, const uint16_t* bias) {
  __m128i any = _mm_setzero_si128();
  for (int i = 0; i < count; i += 8) {
    any = _mm_or_si128(any, Quantise8(dct + i, Load16(mf + i), Load16(bias + i)));
  }
  return IsAnySet(any);
}

int Quantise4x4x4(int16_t dct[4][16], const uint16_t mf[16], const uint16_t bias[16]) {
  const __m128i mf_low = Load16(mf);
  const __m128i mf_high = Load16(mf + 8);
  const __m128i bias_low = Load16(bias);
  const __m128i bias_high = Load16(bias + 8);
  int mask = 0;
  for (int i = 0; i < 4; ++i) {
    const __m128i low = Quantise8(dct[i], mf_low, bias_low);
    mask |= IsAnySet(_mm_or_si128(low, Quantise8(dct[i] + 8, mf_high, bias_high))) << i;
  }
  return mask;
}

int Quantise4x4Dc(int16_t dct[16], int mf, int bias) {
  const __m128i all_mf = _mm_set1_epi16(static_cast<int16_t>(mf));
  const __m128i all_bias = _mm_set1_epi16(static_cast<int16_t>(bias));
  const __m128i low = Quantise8(dct, all_mf, all_bias);
  return IsAnySet(_mm_or_si128(low, Quantise8(dct + 8, all_mf, all_bias)));
}

// Flat matrices leave four bits of each factor empty, which spares more QPs the way through 32
// bits.
template <int count, int unit, bool flat>
void Dequantise(int16_t* dct, const int32_t (*dequant_mf)[count], int qp) {
  constexpr int empty_bits = flat ? 4 : 0;
  const int32_t* const factors = dequant_mf[qp % 6];
  const int shift = qp / 6 - unit;
  // 16 bits are enough while the shift goes up: for unit 4 from QP 24 on, or at any QP with flat
  // matrices; for unit 6 from QP 36 on, or from 12 with flat ones. Products keep their low 16
  // bits, as in the plain form.
  if (shift + empty_bits >= 0) {
    const __m128i up = _mm_cvtsi32_si128(shift + empty_bits);
    for (int i = 0; i < count; i += 8) {
      const __m128i words = _mm_packs_epi32(Load16(factors + i), Load16(factors + i + 4));
      const __m128i product = _mm_mullo_epi16(Load16(dct + i), _mm_srli_epi16(words, empty_bits));
      Store16(dct + i, _mm_sll_epi16(product, up));
    }
    return;
  }
  // Each coefficient stands beside a 1, each factor beside the rounding.
  const __m128i down = _mm_cvtsi32_si128(-shift);
  // The rounding lies in the upper word and the factor, below 32768, in the lower one, so the OR
  // joins them and one madd gives coefficient * factor + 1 * rounding. For shift -1, coefficient 5
  // and factor 7 that is 35 + 1, and 36 >> 1 = 18.
  const __m128i rounding = _mm_set1_epi32(0x10000 << (-shift - 1));
  const __m128i one = _mm_set1_epi16(1);
  for (int i = 0; i < count; i += 8) {
    const __m128i coefficients = Load16(dct + i);
    const __m128i low = _mm_madd_epi16(_mm_unpacklo_epi16(coefficients, one),
                                       _mm_or_si128(Load16(factors + i), rounding));
    const __m128i high = _mm_madd_epi16(_mm_unpackhi_epi16(coefficients, one),
                                        _mm_or_si128(Load16(factors + i + 4), rounding));
    Store16(dct + i, _mm_packs_epi32(_mm_sra_epi32(low, down), _mm_sra_epi32(high, down)));
  }
}

void Dequantise4x4Dc(int16_t dct[16], const int32_t dequant_mf[6][16], int qp) {
  const int factor = dequant_mf[qp % 6][0];
  const int shift = qp / 6 - 6;
  if (shift >= 0) {
    // The shift can go into the factor beforehand, because only the low 16 bits of the product are
    // kept and they come out the same.
    const __m128i words = _mm_set1_epi16(static_cast<int16_t>(factor << shift));
    for (int i = 0; i < 16; i += 8) Store16(dct + i, _mm_mullo_epi16(Load16(dct + i), words));
    return;
  }
  const __m128i down = _mm_cvtsi32_si128(-shift);
  const __m128i factor_and_rounding = _mm_set1_epi32(factor | (0x10000 << (-shift - 1)));
  const __m128i one = _mm_set1_epi16(1);
  for (int i = 0; i < 16; i += 8) {
    const __m128i coefficients = Load16(dct + i);
    const __m128i low = _mm_madd_epi16(_mm_unpacklo_epi16(coefficients, one), factor_and_rounding);
    const __m128i high = _mm_madd_epi16(_mm_unpackhi_epi16(coefficients, one), factor_and_rounding);
    Store16(dct + i, _mm_packs_epi32(_mm_sra_epi32(low, down), _mm_sra_epi32(high, down)));
  }
}

void DenoiseDct(int16_t* dct, uint32_t* sum, const uint16_t* offset, int size) {
  const __m128i zero = _mm_setzero_si128();
  // Works on whole groups of 8, so size has to be a multiple of 8 for dct, sum and offset not to
  // be overrun.
  for (int i = 0; i < size; i += 8) {
    const __m128i coefficients = Load16(dct + i);
    const __m128i sign = _mm_srai_epi16(coefficients, 15);
    const __m128i magnitude = ApplySign(coefficients, sign);
    // Magnitudes widen with zeros, not with a sign, to be added to sums of 32 bits, four to a
    // register.
    Store16(sum + i, _mm_add_epi32(Load16(sum + i), _mm_unpacklo_epi16(magnitude, zero)));
    Store16(sum + i + 4, _mm_add_epi32(Load16(sum + i + 4), _mm_unpackhi_epi16(magnitude, zero)));
    // The saturating subtraction stops at 0, so a magnitude below its offset vanishes: 5 with
    // offset 7 gives 0, -9 with offset 2 gives -7.
    Store16(dct + i, ApplySign(_mm_subs_epu16(magnitude, Load16(offset + i)), sign));
  }
}

// Saturated to bytes, which keeps what is zero and what exceeds 1.
__m128i Levels16(const int16_t* dct) { return _mm_packs_epi16(Load16(dct), Load16(dct + 8)); }

uint32_t NonZero16(const int16_t* dct) {
  const int zeros = _mm_movemask_epi8(_mm_cmpeq_epi8(Levels16(dct), _mm_setzero_si128()));
  return ~static_cast<uint32_t>(zeros) & 0xffff;
}

uint64_t NonZero64(const int16_t* dct) {
  return NonZero16(dct) | static_cast<uint64_t>(NonZero16(dct + 16)) << 16 |
         static_cast<uint64_t>(NonZero16(dct + 32)) << 32 |
         static_cast<uint64_t>(NonZero16(dct + 48)) << 48;
}

template <int count>
uint64_t NonZero(const int16_t* dct) {
  if constexpr (count == 64) return NonZero64(dct);
  if constexpr (count == 16) return NonZero16(dct);
  // dct points at the second of 16 levels, so the load begins one before it and ends with the
  // block. The shift drops the lowest bit and makes bit k stand for dct[k].
  return NonZero16(dct - 1) >> 1;  // the DC stands before
}

// __builtin_clzll is undefined for 0, so an empty mask gets its -1 separately.
int LastBit(uint64_t mask) { return mask ? 63 - __builtin_clzll(mask) : -1; }

template <int count>
int Last(const int16_t* dct) {
  return LastBit(NonZero<count>(dct));
}

template <int count>
int LevelRun(const int16_t* dct, h264_run_level_t* run_level) {
  auto mask = static_cast<uint32_t>(NonZero<count>(dct));
  run_level->mask = static_cast<int32_t>(mask);
  run_level->last = LastBit(mask);
  int levels = 0;
  while (mask) {
    // Visits only set bits, from the top: the mask 1001 yields dct[3], then dct[0].
    const int i = 31 - __builtin_clz(mask);
    run_level->level[levels++] = dct[i];
    mask ^= 1u << i;
  }
  return levels;
}

// Worth of a level by the zeros before it; a run of 15 or 63 is the longest.
constexpr uint8_t kRunScore4x4[16] = {3, 2, 2, 1, 1, 1};
constexpr uint8_t kRunScore8x8[64] = {3, 3, 3, 3, 2, 2, 2, 2, 2, 2, 2, 2,
                                      1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1};

int Score(uint64_t mask, const uint8_t* run_score) {
  int score = 0;
  while (mask) {
    // Counts from the first level up instead of from the last down; each level still scores by the
    // zeros just before it, so the sum is that of the plain form.
    const int run = __builtin_ctzll(mask);
    score += run_score[run];
    // Two shifts, since a lone level at position 63 would ask for a shift by 64, which is
    // undefined.
    mask = mask >> run >> 1;
  }
  return score;
}

// Whether any of 16 levels, as bytes, lies outside -1..1.
bool IsAnyLarge(__m128i levels) {
  // Adding 1 maps -1..1 to 0..2 and, read as unsigned, everything else above 2: -2 becomes 255.
  // The minimum with 2 then equals the value only inside the range.
  const __m128i shifted = _mm_add_epi8(levels, _mm_set1_epi8(1));
  return _mm_movemask_epi8(_mm_cmpeq_epi8(_mm_min_epu8(shifted, _mm_set1_epi8(2)), shifted)) !=
         0xffff;
}

int DecimateScore16(const int16_t dct[16]) {
  return IsAnyLarge(Levels16(dct)) ? 9 : Score(NonZero16(dct), kRunScore4x4);
}

int DecimateScore15(const int16_t dct[16]) {
  const __m128i ac = _mm_srli_si128(Levels16(dct), 1);
  // The DC is left out of both steps, so it neither forces a 9 nor counts in a run.
  return IsAnyLarge(ac) ? 9 : Score(NonZero16(dct) >> 1, kRunScore4x4);
}

int DecimateScore64(const int16_t dct[64]) {
  for (int i = 0; i < 64; i += 16) {
    if (IsAnyLarge(Levels16(dct + i))) return 9;
  }
  return Score(NonZero64(dct), kRunScore8x8);
}

}  // namespace

void h264_quant_init_sse2(h264_quant_function_t* table, bool flat_matrices) {
  // The entries for chroma DC and for 4 and 8 levels are not set here and keep the plain forms.
  table->quant_8x8 = Quantise<64>;
  table->quant_4x4 = Quantise<16>;
  table->quant_4x4x4 = Quantise4x4x4;
  table->quant_4x4_dc = Quantise4x4Dc;
  table->dequant_8x8 = flat_matrices ? Dequantise<64, 6, true> : Dequantise<64, 6, false>;
  table->dequant_4x4 = flat_matrices ? Dequantise<16, 4, true> : Dequantise<16, 4, false>;
  table->dequant_4x4_dc = Dequantise4x4Dc;
  table->denoise_dct = DenoiseDct;
  table->decimate_score15 = DecimateScore15;
  table->decimate_score16 = DecimateScore16;
  table->decimate_score64 = DecimateScore64;
  table->coeff_last[1] = Last<15>;
  table->coeff_last[2] = Last<16>;
  table->coeff_last[5] = Last<64>;
  table->coeff_level_run[1] = LevelRun<15>;
  table->coeff_level_run[2] = LevelRun<16>;
}

}  // namespace OrvanRTC
