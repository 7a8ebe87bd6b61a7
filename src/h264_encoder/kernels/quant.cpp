// Plain quantisation and inspection of levels.
#include "h264_encoder/kernels/quant.h"

#include <algorithm>
#include <cstdlib>

#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

int16_t Word(int value) { return static_cast<int16_t>(value); }

// mf and bias keep the product below 2^31.
int Quantise(int16_t* coefficient, int mf, int bias) {
  // The magnitude is scaled and the sign put back afterwards, so both signs round alike: with mf
  // 16384 and bias 2, 9 and -9 give 11 * 16384 >> 16 = 2 and -2.
  const int level = ((bias + std::abs(*coefficient)) * mf) >> 16;
  *coefficient = Word(*coefficient > 0 ? level : -level);
  return *coefficient;
}

template <int count>
int QuantiseBlock(int16_t* dct, const uint16_t* mf, const uint16_t* bias) {
  int any = 0;
  for (int i = 0; i < count; ++i) any |= Quantise(dct + i, mf[i], bias[i]);
  return any != 0;
}

int quant_4x4x4(int16_t dct[4][16], const uint16_t mf[16], const uint16_t bias[16]) {
  int mask = 0;
  for (int i = 0; i < 4; ++i) mask |= QuantiseBlock<16>(dct[i], mf, bias) << i;
  return mask;
}

template <int count>
int QuantiseDc(int16_t* dct, int mf, int bias) {
  int any = 0;
  for (int i = 0; i < count; ++i) any |= Quantise(dct + i, mf, bias);
  return any != 0;
}

// Multiplied by 2^shift, rounded to nearest when the shift is negative.
int Scale(int value, int shift) {
  // Halves round upwards: with shift -3, 100 becomes 104 >> 3 = 13 and -100 becomes -96 >> 3 =
  // -12.
  return shift >= 0 ? value << shift : (value + (1 << (-shift - 1))) >> -shift;
}

template <int count, int unit>
void Dequantise(int16_t* dct, const int32_t (*dequant_mf)[count], int qp) {
  for (int i = 0; i < count; ++i) {
    // Six steps of QP double the scale, so the remainder picks the row of factors and the quotient
    // the shift; with unit 4, QP 28 takes row 4 unshifted.
    dct[i] = Word(Scale(dct[i] * dequant_mf[qp % 6][i], qp / 6 - unit));
  }
}

void dequant_4x4_dc(int16_t dct[16], const int32_t dequant_mf[6][16], int qp) {
  for (int i = 0; i < 16; ++i) dct[i] = Word(Scale(dct[i] * dequant_mf[qp % 6][0], qp / 6 - 6));
}

// The eight chroma DC of 4:2:2 from their levels, two a row.
void InverseDc2x4(int (&out)[8], const int16_t dct[8]) {
  for (int x = 0; x < 2; ++x) {
    int a[4];
    // The sum of row k for the left column, its difference for the right; the four-point transform
    // below runs over them.
    for (int k = 0; k < 4; ++k) a[k] = dct[2 * k] + (x ? -dct[2 * k + 1] : dct[2 * k + 1]);
    out[x] = a[0] + a[1] + a[2] + a[3];
    out[2 + x] = a[0] + a[1] - a[2] - a[3];
    out[4 + x] = a[0] - a[1] - a[2] + a[3];
    out[6 + x] = a[0] - a[1] + a[2] - a[3];
  }
}

void DequantiseDc2x4(int (&out)[8], const int16_t dct[8], const int32_t dequant_mf[6][16], int qp) {
  const int factor = dequant_mf[qp % 6][0] << (qp / 6);
  InverseDc2x4(out, dct);
  for (int& value : out) value = (value * factor + 32) >> 6;
}

void idct_dequant_2x4_dc(const int16_t dct[8], int16_t dct4x4[8][16],
                         const int32_t dequant_mf[6][16], int qp) {
  int out[8];
  DequantiseDc2x4(out, dct, dequant_mf, qp);
  for (int i = 0; i < 8; ++i) dct4x4[i][0] = Word(out[i]);
}

void idct_dequant_2x4_dconly(int16_t dct[8], const int32_t dequant_mf[6][16], int qp) {
  // Every output depends on all eight levels, so the results wait in out until the last level is
  // read.
  int out[8];
  DequantiseDc2x4(out, dct, dequant_mf, qp);
  for (int i = 0; i < 8; ++i) dct[i] = Word(out[i]);
}

// What the inverse transform adds to each block's samples, in 1/64.
void ReconstructDc(int16_t (&out)[4], const int16_t dct[4], int dmf) {
  const int s01 = dct[0] + dct[1];
  const int d01 = dct[0] - dct[1];
  const int s23 = dct[2] + dct[3];
  const int d23 = dct[2] - dct[3];
  // The 32 is the rounding for a later >> 6. A single level of 1 in dct[0] with dmf 1024 gives 32
  // + 32 = 64 everywhere, which is one whole step of the samples.
  out[0] = Word((((s01 + s23) * dmf) >> 5) + 32);
  out[1] = Word((((s01 - s23) * dmf) >> 5) + 32);
  out[2] = Word((((d01 + d23) * dmf) >> 5) + 32);
  out[3] = Word((((d01 - d23) * dmf) >> 5) + 32);
}

void ReconstructDc(int16_t (&out)[8], const int16_t dct[8], int dmf) {
  int sums[8];
  InverseDc2x4(sums, dct);
  // 2080 is 32 * 64 + 32: the rounding of this shift and, after it, the 32 that the other form
  // adds.
  for (int i = 0; i < 8; ++i) out[i] = Word((sums[i] * dmf + 2080) >> 6);
}

template <int count>
int OptimiseChromaDc(int16_t* dct, int dmf) {
  int16_t wanted[count];
  int16_t got[count];
  ReconstructDc(wanted, dct, dmf);
  // No block would change by a whole step. The levels stay as they are, and the zero alone tells
  // the caller.
  if (std::all_of(wanted, wanted + count, [](int value) { return value >> 6 == 0; })) return 0;
  const auto shows = [&] {
    ReconstructDc(got, dct, dmf);
    for (int i = 0; i < count; ++i) {
      // Only whole steps count: 70 and 100 are both 1 after >> 6, so a change between them does
      // not show.
      if ((got[i] ^ wanted[i]) >> 6) return true;
    }
    return false;
  };
  int any = 0;
  // Each level goes towards zero in steps of 1 until a step shows, and that step is taken back.
  // wanted stays that of the first levels, so small deviations can't add up unnoticed over several
  // levels.
  for (int i = count - 1; i >= 0; --i) {
    while (dct[i]) {
      const int16_t level = dct[i];
      dct[i] = Word(level > 0 ? level - 1 : level + 1);
      if (shows()) {
        dct[i] = level;
        any = 1;
        break;
      }
    }
  }
  return any;
}

void denoise_dct(int16_t* dct, uint32_t* sum, const uint16_t* offset, int size) {
  for (int i = 0; i < size; ++i) {
    const int magnitude = std::abs(dct[i]);
    sum[i] += magnitude;
    const int kept = std::max(magnitude - offset[i], 0);
    dct[i] = Word(dct[i] < 0 ? -kept : kept);
  }
}

template <int count>
int Last(const int16_t* dct) {
  int i = count - 1;
  while (i >= 0 && dct[i] == 0) --i;
  return i;
}

// Worth of a level by the zeros before it.
constexpr uint8_t kRunScore4x4[16] = {3, 2, 2, 1, 1, 1};
// Entries left out are 0: a level after 24 zeros or more is worth nothing, in a 4x4 block after 6
// or more.
constexpr uint8_t kRunScore8x8[64] = {3, 3, 3, 3, 2, 2, 2, 2, 2, 2, 2, 2,
                                      1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1};

template <int count>
int DecimateScore(const int16_t* dct) {
  const uint8_t* const scores = count == 64 ? kRunScore8x8 : kRunScore4x4;
  int score = 0;
  int i = Last<count>(dct);
  while (i >= 0) {
    if (std::abs(dct[i]) > 1) return 9;
    int run = 0;
    // Stops at the next level or at -1. Levels at 0 and 3 give a run of 2, worth 2, and a run of
    // 0, worth 3, so a 4x4 block scores 5.
    for (--i; i >= 0 && dct[i] == 0; --i) ++run;
    score += scores[run];
  }
  return score;
}

int decimate_score15(const int16_t dct[16]) { return DecimateScore<15>(dct + 1); }

template <int count>
int LevelRun(const int16_t* dct, h264_run_level_t* run_level) {
  run_level->last = Last<count>(dct);
  run_level->mask = 0;
  int levels = 0;
  for (int i = run_level->last; i >= 0; --i) {
    if (dct[i] == 0) continue;
    run_level->level[levels++] = dct[i];
    run_level->mask |= 1 << i;
  }
  return levels;
}

}  // namespace

void h264_quant_init(h264_quant_function_t* table, CpuFeatures features, bool flat_matrices) {
  *table = {};
  table->quant_8x8 = QuantiseBlock<64>;
  table->quant_4x4 = QuantiseBlock<16>;
  table->quant_4x4x4 = quant_4x4x4;
  table->quant_4x4_dc = QuantiseDc<16>;
  table->quant_2x2_dc = QuantiseDc<4>;
  table->dequant_8x8 = Dequantise<64, 6>;
  table->dequant_4x4 = Dequantise<16, 4>;
  table->dequant_4x4_dc = dequant_4x4_dc;
  table->idct_dequant_2x4_dc = idct_dequant_2x4_dc;
  table->idct_dequant_2x4_dconly = idct_dequant_2x4_dconly;
  table->optimize_chroma_2x2_dc = OptimiseChromaDc<4>;
  table->optimize_chroma_2x4_dc = OptimiseChromaDc<8>;
  table->denoise_dct = denoise_dct;
  table->decimate_score15 = decimate_score15;
  table->decimate_score16 = DecimateScore<16>;
  table->decimate_score64 = DecimateScore<64>;
  table->coeff_last4 = Last<4>;
  table->coeff_last8 = Last<8>;
  table->coeff_last[1] = Last<15>;
  table->coeff_last[2] = Last<16>;
  table->coeff_last[5] = Last<64>;
  table->coeff_level_run4 = LevelRun<4>;
  table->coeff_level_run8 = LevelRun<8>;
  table->coeff_level_run[1] = LevelRun<15>;
  table->coeff_level_run[2] = LevelRun<16>;
  // Later sets overwrite earlier ones, so AVX2 forms win over SSE2 forms, and entries that neither
  // sets stay plain.
  if (features & kCpuSse2) h264_quant_init_sse2(table, flat_matrices);
  if (features & kCpuAvx2) h264_quant_init_avx2(table, flat_matrices);

  // Copied after the processor forms are in, so that these categories get them as well. Entry 3 of
  // both tables and entries 5 and 9 of coeff_level_run remain null here.
  for (const int category : {4, 7, 11}) {
    table->coeff_last[category] = table->coeff_last[1];
    table->coeff_level_run[category] = table->coeff_level_run[1];
  }
  for (const int category : {0, 6, 8, 10, 12}) {
    table->coeff_last[category] = table->coeff_last[2];
    table->coeff_level_run[category] = table->coeff_level_run[2];
  }
  table->coeff_last[9] = table->coeff_last[13] = table->coeff_last[5];
}

}  // namespace OrvanRTC
