// Transforms of two 4x4 blocks side by side, or of one 8x8 block: a register holds a row, so the
// steps down the columns need no shuffling, and a transposition turns rows into columns between
// them. The plain forms say which way comes first where that matters.
#include "h264_encoder/kernels/dct.h"
#include "h264_encoder/kernels/quadrants.h"
#include "h264_encoder/kernels/simd.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

// Turns the differences between samples at fenc and fdec into coefficients, and adds residuals
// rebuilt from coefficients to fdec. Rows are widened to 16 bits, a forward pass runs down the
// columns, the rows are transposed and the same pass runs again; the way back does likewise with
// the inverse pass, then divides by 64 with rounding. There is no second transposition, so blocks
// are stored with one horizontal frequency after the other, and the inverse expects that order.
// The DC forms skip the transform, and 16x16 blocks are made of 8x8 ones.
__m128i Add(__m128i a, __m128i b) { return _mm_add_epi16(a, b); }
__m128i Sub(__m128i a, __m128i b) { return _mm_sub_epi16(a, b); }
template <int shift>
__m128i Shift(__m128i a) {
  // The count is a template argument because the instruction wants a constant. The sign is kept
  // and the result rounds down, so -3 shifted by 1 gives -2.
  return _mm_srai_epi16(a, shift);
}
// The half rounds down: 5 gives 5 + 2 = 7, but -5 gives -5 - 3 = -8.
__m128i OneAndAHalf(__m128i a) { return Add(a, Shift<1>(a)); }

// Zero extension of the low 8 bytes, so the difference of two such words lies in -255..255 and
// cannot wrap.
__m128i Widen(__m128i samples) { return _mm_unpacklo_epi8(samples, _mm_setzero_si128()); }

__m128i Residual8(const uint8_t* fenc, const uint8_t* fdec) {
  return Sub(Widen(Load8(fenc)), Widen(Load8(fdec)));
}
__m128i Residual4(const uint8_t* fenc, const uint8_t* fdec) {
  // Four samples count here. Whatever the other four lanes give is transformed along with them and
  // dropped when the block is stored.
  return Sub(Widen(Load4(fenc)), Widen(Load4(fdec)));
}

void AddResidual8(uint8_t* fdec, __m128i residual) {
  // The sum is taken in 16 bits, and packing with unsigned saturation does the clipping: 250 + 20
  // becomes 255, 3 - 10 becomes 0. The second operand of the pack merely fills the half that is
  // not stored.
  Store8(fdec, _mm_packus_epi16(Add(Widen(Load8(fdec)), residual), residual));
}
void AddResidual4(uint8_t* fdec, __m128i residual) {
  Store4(fdec, _mm_packus_epi16(Add(Widen(Load4(fdec)), residual), residual));
}

// Both 4x4 blocks of four rows.
void Transpose4x4s(__m128i (&r)[4]) {
  // The left block sits in the lower four lanes, so a01 and a23 come from it, while b01 and b23
  // come from the right block.
  const __m128i a01 = _mm_unpacklo_epi16(r[0], r[1]);
  const __m128i a23 = _mm_unpacklo_epi16(r[2], r[3]);
  const __m128i b01 = _mm_unpackhi_epi16(r[0], r[1]);
  const __m128i b23 = _mm_unpackhi_epi16(r[2], r[3]);
  // a_low now has columns 0 and 1 of the left block, four words each, and a_high columns 2 and 3.
  const __m128i a_low = _mm_unpacklo_epi32(a01, a23);
  const __m128i a_high = _mm_unpackhi_epi32(a01, a23);
  const __m128i b_low = _mm_unpacklo_epi32(b01, b23);
  const __m128i b_high = _mm_unpackhi_epi32(b01, b23);
  // Joining halves puts column 0 of the left block beside column 0 of the right one, so both
  // blocks keep their places.
  r[0] = _mm_unpacklo_epi64(a_low, b_low);
  r[1] = _mm_unpackhi_epi64(a_low, b_low);
  r[2] = _mm_unpacklo_epi64(a_high, b_high);
  r[3] = _mm_unpackhi_epi64(a_high, b_high);
}

void Transpose8x8(__m128i (&r)[8]) {
  __m128i a[8];
  __m128i b[8];
  // Pairs of rows are interleaved here, pairs of pairs next, and halves last; a column grows from
  // 2 to 4 to 8 neighbouring words.
  for (int i = 0; i < 4; ++i) {
    a[2 * i] = _mm_unpacklo_epi16(r[2 * i], r[2 * i + 1]);
    a[2 * i + 1] = _mm_unpackhi_epi16(r[2 * i], r[2 * i + 1]);
  }
  // i is 0 for rows 0..3 and 4 for rows 4..7. b[i] gets columns 0 and 1 of its four rows, b[i + 1]
  // columns 2 and 3, and so on.
  for (int i = 0; i < 8; i += 4) {
    b[i] = _mm_unpacklo_epi32(a[i], a[i + 2]);
    b[i + 1] = _mm_unpackhi_epi32(a[i], a[i + 2]);
    b[i + 2] = _mm_unpacklo_epi32(a[i + 1], a[i + 3]);
    b[i + 3] = _mm_unpackhi_epi32(a[i + 1], a[i + 3]);
  }
  for (int i = 0; i < 4; ++i) {
    r[2 * i] = _mm_unpacklo_epi64(b[i], b[i + 4]);
    r[2 * i + 1] = _mm_unpackhi_epi64(b[i], b[i + 4]);
  }
}

// Rows 1, 2, 3, 4 give sums 5 and 5 and differences -3 and -1, and become 10, -7, 0, -1. A pass
// enlarges values at most 6 times, so two passes over differences up to 255 stay within 36 * 255 =
// 9180 and fit 16 bits.
void Forward4(__m128i (&r)[4]) {
  const __m128i s03 = Add(r[0], r[3]);
  const __m128i s12 = Add(r[1], r[2]);
  const __m128i d03 = Sub(r[0], r[3]);
  const __m128i d12 = Sub(r[1], r[2]);
  r[0] = Add(s03, s12);
  r[1] = Add(Add(d03, d03), d12);
  r[2] = Sub(s03, s12);
  r[3] = Sub(d03, Add(d12, d12));
}

// With 4 in row 1 and 0 elsewhere, s13 is 4 and d13 is 2, so the rows become 4, 2, -2, -4. Halves
// are shifted before they are added, and an odd value loses its last bit there.
void Inverse4(__m128i (&r)[4]) {
  const __m128i s02 = Add(r[0], r[2]);
  const __m128i d02 = Sub(r[0], r[2]);
  const __m128i s13 = Add(r[1], Shift<1>(r[3]));
  const __m128i d13 = Sub(Shift<1>(r[1]), r[3]);
  r[0] = Add(s02, s13);
  r[1] = Add(d02, d13);
  r[2] = Sub(d02, d13);
  r[3] = Sub(s02, s13);
}

// After the transposition r[x] is sample column x with its vertical frequencies in the lanes; the
// second pass turns x into the horizontal frequency.
void ForwardBlocks(__m128i (&r)[4]) {
  Forward4(r);
  Transpose4x4s(r);
  Forward4(r);
}

// Rows of finished samples' residuals.
void InverseBlocks(__m128i (&r)[4]) {
  Inverse4(r);
  // The pass above works along the sample rows, the one below down the columns. Because the shifts
  // drop bits, swapping them could change the samples.
  Transpose4x4s(r);
  // A lone DC of 64 fills its block's four lanes of r[0] by now; 64 + 32 = 96 reaches all rows,
  // and 96 >> 6 adds 1 to each sample.
  r[0] = Add(r[0], _mm_set1_epi16(32));  // reaches all rows with weight 1
  Inverse4(r);
  for (__m128i& row : r) row = Shift<6>(row);
}

void Sub4x4Dct(int16_t dct[16], const uint8_t* fenc, const uint8_t* fdec) {
  __m128i r[4];
  for (int y = 0; y < 4; ++y) r[y] = Residual4(fenc + y * FENC_STRIDE, fdec + y * FDEC_STRIDE);
  ForwardBlocks(r);
  // Entry 4 * u + v has horizontal frequency u and vertical frequency v. The upper halves are the
  // unused second block.
  Store16(dct, _mm_unpacklo_epi64(r[0], r[1]));
  Store16(dct + 8, _mm_unpacklo_epi64(r[2], r[3]));
}

void Sub8x4Dct(int16_t (*dct)[16], const uint8_t* fenc, const uint8_t* fdec) {
  __m128i r[4];
  for (int y = 0; y < 4; ++y) r[y] = Residual8(fenc + y * FENC_STRIDE, fdec + y * FDEC_STRIDE);
  ForwardBlocks(r);
  // Lower halves are the left block, dct[0], and upper halves the right one, dct[1].
  Store16(dct[0], _mm_unpacklo_epi64(r[0], r[1]));
  Store16(dct[0] + 8, _mm_unpacklo_epi64(r[2], r[3]));
  Store16(dct[1], _mm_unpackhi_epi64(r[0], r[1]));
  Store16(dct[1] + 8, _mm_unpackhi_epi64(r[2], r[3]));
}

void Sub8x8Dct(int16_t dct[4][16], const uint8_t* fenc, const uint8_t* fdec) {
  Sub8x4Dct(dct, fenc, fdec);
  Sub8x4Dct(dct + 2, fenc + 4 * FENC_STRIDE, fdec + 4 * FDEC_STRIDE);
}

void Add4x4Idct(uint8_t* fdec, const int16_t dct[16]) {
  const __m128i columns01 = Load16(dct);
  const __m128i columns23 = Load16(dct + 8);
  // A load brings two groups of four, so the second is moved to the lower half. Leftovers in the
  // upper halves pass through the transform as a second block and are not added to fdec.
  __m128i r[4] = {columns01, _mm_unpackhi_epi64(columns01, columns01), columns23,
                  _mm_unpackhi_epi64(columns23, columns23)};
  InverseBlocks(r);
  for (int y = 0; y < 4; ++y) AddResidual4(fdec + y * FDEC_STRIDE, r[y]);
}

void Add8x4Idct(uint8_t* fdec, const int16_t (*dct)[16]) {
  const __m128i a01 = Load16(dct[0]);
  const __m128i a23 = Load16(dct[0] + 8);
  const __m128i b01 = Load16(dct[1]);
  const __m128i b23 = Load16(dct[1] + 8);
  // Group u of the left block is joined with group u of the right one, the layout that
  // Transpose4x4s and AddResidual8 need.
  __m128i r[4] = {_mm_unpacklo_epi64(a01, b01), _mm_unpackhi_epi64(a01, b01),
                  _mm_unpacklo_epi64(a23, b23), _mm_unpackhi_epi64(a23, b23)};
  InverseBlocks(r);
  for (int y = 0; y < 4; ++y) AddResidual8(fdec + y * FDEC_STRIDE, r[y]);
}

void Add8x8Idct(uint8_t* fdec, const int16_t dct[4][16]) {
  Add8x4Idct(fdec, dct);
  Add8x4Idct(fdec + 4 * FDEC_STRIDE, dct + 2);
}

// Even outputs come from sums of mirrored rows, odd ones from their differences. With 8 in row 0
// and 0 elsewhere, a4 is 12, a5 and a6 are 8 and a7 is 0, so the rows become 8, 12, 8, 10, 8, 6,
// 4, 3. A flat difference of 255 reaches 64 * 255 = 16320 after two passes, which still fits 16
// bits.
void Forward8(__m128i (&r)[8]) {
  const __m128i s07 = Add(r[0], r[7]);
  const __m128i s16 = Add(r[1], r[6]);
  const __m128i s25 = Add(r[2], r[5]);
  const __m128i s34 = Add(r[3], r[4]);
  const __m128i d07 = Sub(r[0], r[7]);
  const __m128i d16 = Sub(r[1], r[6]);
  const __m128i d25 = Sub(r[2], r[5]);
  const __m128i d34 = Sub(r[3], r[4]);
  const __m128i a0 = Add(s07, s34);
  const __m128i a1 = Add(s16, s25);
  const __m128i a2 = Sub(s07, s34);
  const __m128i a3 = Sub(s16, s25);
  const __m128i a4 = Add(Add(d16, d25), OneAndAHalf(d07));
  const __m128i a5 = Sub(Sub(d07, d34), OneAndAHalf(d25));
  const __m128i a6 = Sub(Add(d07, d34), OneAndAHalf(d16));
  const __m128i a7 = Add(Sub(d16, d25), OneAndAHalf(d34));
  r[0] = Add(a0, a1);
  r[1] = Add(a4, Shift<2>(a7));
  r[2] = Add(a2, Shift<1>(a3));
  r[3] = Add(a5, Shift<2>(a6));
  r[4] = Sub(a0, a1);
  r[5] = Sub(a6, Shift<2>(a5));
  r[6] = Sub(Shift<1>(a2), a3);
  r[7] = Sub(Shift<2>(a4), a7);
}

// The b with even numbers come from rows 0, 2, 4, 6, those with odd numbers from rows 1, 3, 5, 7.
// With 8 in row 1 and 0 elsewhere, b7, b5, b3 and b1 are 12, 10, 6 and 3.
void Inverse8(__m128i (&r)[8]) {
  const __m128i a0 = Add(r[0], r[4]);
  const __m128i a2 = Sub(r[0], r[4]);
  const __m128i a4 = Sub(Shift<1>(r[2]), r[6]);
  const __m128i a6 = Add(Shift<1>(r[6]), r[2]);
  const __m128i b0 = Add(a0, a6);
  const __m128i b2 = Add(a2, a4);
  const __m128i b4 = Sub(a2, a4);
  const __m128i b6 = Sub(a0, a6);
  const __m128i a1 = Sub(Sub(r[5], r[3]), OneAndAHalf(r[7]));
  const __m128i a3 = Sub(Add(r[1], r[7]), OneAndAHalf(r[3]));
  const __m128i a5 = Add(Sub(r[7], r[1]), OneAndAHalf(r[5]));
  const __m128i a7 = Add(Add(r[3], r[5]), OneAndAHalf(r[1]));
  const __m128i b1 = Add(Shift<2>(a7), a1);
  const __m128i b3 = Add(a3, Shift<2>(a5));
  const __m128i b5 = Sub(Shift<2>(a3), a5);
  const __m128i b7 = Sub(a7, Shift<2>(a1));
  // Rows k and 7 - k share their even part and take the odd part with opposite signs, so the
  // example gives 12, 10, 6, 3, -3, -6, -10, -12.
  r[0] = Add(b0, b7);
  r[1] = Add(b2, b5);
  r[2] = Add(b4, b3);
  r[3] = Add(b6, b1);
  r[4] = Sub(b6, b1);
  r[5] = Sub(b4, b3);
  r[6] = Sub(b2, b5);
  r[7] = Sub(b0, b7);
}

void Sub8x8Dct8(int16_t dct[64], const uint8_t* fenc, const uint8_t* fdec) {
  __m128i r[8];
  for (int y = 0; y < 8; ++y) r[y] = Residual8(fenc + y * FENC_STRIDE, fdec + y * FDEC_STRIDE);
  Forward8(r);
  Transpose8x8(r);
  Forward8(r);
  // Entry 8 * u + v has horizontal frequency u and vertical frequency v, the order Add8x8Idct8
  // loads.
  for (int u = 0; u < 8; ++u) Store16(dct + 8 * u, r[u]);
}

void Add8x8Idct8(uint8_t* fdec, int16_t dct[64]) {
  __m128i r[8];
  for (int u = 0; u < 8; ++u) r[u] = Load16(dct + 8 * u);
  // It is enough to raise lane 0, the DC: the first pass copies it to lane 0 of all rows, the
  // transposition spreads it over r[0], and the second pass brings it to all rows.
  r[0] = Add(r[0], _mm_cvtsi32_si128(32));  // the rounding of all samples
  Inverse8(r);
  Transpose8x8(r);
  Inverse8(r);
  for (int y = 0; y < 8; ++y) AddResidual8(fdec + y * FDEC_STRIDE, Shift<6>(r[y]));
}

void Sub16x16Dct(int16_t dct[16][16], const uint8_t* fenc, const uint8_t* fdec) {
  // Quadrant i fills blocks 4 * i to 4 * i + 3, so blocks are numbered within quadrants and not
  // across the whole width.
  ForQuadrants<8>(
      [=](int i, int source, int target) { Sub8x8Dct(dct + 4 * i, fenc + source, fdec + target); });
}

void Add16x16Idct(uint8_t* fdec, const int16_t dct[16][16]) {
  ForQuadrants<8>([=](int i, int, int target) { Add8x8Idct(fdec + target, dct + 4 * i); });
}

void Sub16x16Dct8(int16_t dct[4][64], const uint8_t* fenc, const uint8_t* fdec) {
  ForQuadrants<8>(
      [=](int i, int source, int target) { Sub8x8Dct8(dct[i], fenc + source, fdec + target); });
}

void Add16x16Idct8(uint8_t* fdec, int16_t dct[4][64]) {
  ForQuadrants<8>([=](int i, int, int target) { Add8x8Idct8(fdec + target, dct[i]); });
}

// What is added and what is taken away, four bytes for each of four blocks.
struct FlatResiduals {
  explicit FlatResiduals(__m128i dc) {
    // The saturating addition keeps a DC near 32767 from wrapping to a negative residual. A DC of
    // 100 gives 132 >> 6 = 2, one of -96 gives -64 >> 6 = -1.
    const __m128i residuals = Shift<6>(_mm_adds_epi16(dc, _mm_set1_epi16(32)));
    more = FourTimes(_mm_packus_epi16(residuals, residuals));
    // Packing turns negative words into 0, so a residual of -1 leaves 0 in more and 1 in less; one
    // of the two is 0 for every block.
    const __m128i negative = Sub(_mm_setzero_si128(), residuals);
    less = FourTimes(_mm_packus_epi16(negative, negative));
  }
  static __m128i FourTimes(__m128i bytes) {
    // Bytes a b c d become aabbccdd and then aaaabbbbccccdddd, one DC for the four columns of its
    // block.
    bytes = _mm_unpacklo_epi8(bytes, bytes);
    return _mm_unpacklo_epi16(bytes, bytes);
  }
  __m128i operator()(__m128i samples) const {
    // Saturating byte arithmetic clips without widening. As one of the operands is 0, clipping in
    // the first step cannot spoil the second.
    return _mm_subs_epu8(_mm_adds_epu8(samples, more), less);
  }
  __m128i more;
  __m128i less;
};

void Add16x16IdctDc(uint8_t* fdec, const int16_t dct[16]) {
  for (int row = 0; row < 4; ++row) {
    // The DCs are in raster order here, four blocks from left to right, unlike the quadrant order
    // of Add16x16Idct.
    const FlatResiduals residuals(Load8(dct + 4 * row));
    for (int y = 0; y < 4; ++y, fdec += FDEC_STRIDE) Store16(fdec, residuals(Load16(fdec)));
  }
}

void Add8x8IdctDc(uint8_t* fdec, const int16_t dct[4]) {
  const FlatResiduals residuals(Load8(dct));
  FlatResiduals lower = residuals;
  // The upper 8 bytes belong to blocks 2 and 3. They are moved down because Load8 and Store8 work
  // with the lower half.
  lower.more = _mm_unpackhi_epi64(residuals.more, residuals.more);
  lower.less = _mm_unpackhi_epi64(residuals.less, residuals.less);
  for (int y = 0; y < 4; ++y, fdec += FDEC_STRIDE) Store8(fdec, residuals(Load8(fdec)));
  // fdec has already advanced by four rows in the loop above.
  for (int y = 0; y < 4; ++y, fdec += FDEC_STRIDE) Store8(fdec, lower(Load8(fdec)));
}

// Sums of both blocks of four rows, in halves.
__m128i SumsOf8x4(const uint8_t* fenc, const uint8_t* fdec) {
  __m128i sum = _mm_setzero_si128();
  for (int y = 0; y < 4; ++y) {
    sum = Add(sum, Residual8(fenc + y * FENC_STRIDE, fdec + y * FDEC_STRIDE));
  }
  // Columns are summed in 16 bits, at most 4 * 255 = 1020. Multiplying by 1 adds neighbours into
  // 32 bits: lanes 0 and 1 are the halves of the left block, 2 and 3 those of the right.
  return _mm_madd_epi16(sum, _mm_set1_epi16(1));
}

void Sub8x8DctDc(int16_t dct[4], const uint8_t* fenc, const uint8_t* fdec) {
  const __m128i upper = SumsOf8x4(fenc, fdec);
  const __m128i lower = SumsOf8x4(fenc + 4 * FENC_STRIDE, fdec + 4 * FDEC_STRIDE);
  // Sum and difference of the rows, then of the blocks in each.
  const __m128i sum = _mm_add_epi32(upper, lower);
  const __m128i difference = _mm_sub_epi32(upper, lower);
  const __m128i left = _mm_unpacklo_epi32(sum, difference);
  const __m128i right = _mm_unpackhi_epi32(sum, difference);
  // Adding the two halves completes the block sums: lane 0 is upper plus lower, lane 1 upper minus
  // lower.
  const __m128i both_left = _mm_add_epi32(left, _mm_unpackhi_epi64(left, left));
  const __m128i both_right = _mm_add_epi32(right, _mm_unpackhi_epi64(right, right));
  // Block sums 10, 20 above 30, 40 give 100, then -40 for upper minus lower, -20 for left minus
  // right, and 0. The vertical difference comes first, as in the stored transforms.
  const __m128i all = _mm_unpacklo_epi64(_mm_add_epi32(both_left, both_right),
                                         _mm_sub_epi32(both_left, both_right));
  // The greatest sum is 64 * 255 = 16320, so the saturation of the pack does not change a value.
  Store8(dct, _mm_packs_epi32(all, all));
}

}  // namespace

// Entries not named here keep what the table held before.
void h264_dct_init_sse2(h264_dct_function_t* table) {
  table->sub4x4_dct = Sub4x4Dct;
  table->add4x4_idct = Add4x4Idct;
  table->sub8x8_dct = Sub8x8Dct;
  table->sub8x8_dct_dc = Sub8x8DctDc;
  table->add8x8_idct = Add8x8Idct;
  table->add8x8_idct_dc = Add8x8IdctDc;
  table->sub16x16_dct = Sub16x16Dct;
  table->add16x16_idct = Add16x16Idct;
  table->add16x16_idct_dc = Add16x16IdctDc;
  table->sub8x8_dct8 = Sub8x8Dct8;
  table->add8x8_idct8 = Add8x8Idct8;
  table->sub16x16_dct8 = Sub16x16Dct8;
  table->add16x16_idct8 = Add16x16Idct8;
}

}  // namespace OrvanRTC
