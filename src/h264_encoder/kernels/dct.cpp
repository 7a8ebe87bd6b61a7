// Plain transforms between residuals and coefficients.
#include "h264_encoder/kernels/dct.h"

#include <algorithm>

#include "h264_encoder/kernels/quadrants.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

// Narrows without clipping. Forward transforms of 8-bit residuals fit: a 4x4 coefficient reaches
// at most 36 * 255 = 9180, an 8x8 one 64 * 255 = 16320.
int16_t Word(int value) { return static_cast<int16_t>(value); }

void AddClipped(uint8_t* sample, int residual) {
  *sample = static_cast<uint8_t>(std::clamp(*sample + residual, 0, 255));
}

// The result is packed, with rows `size` entries apart, whereas the two sources step by 16 and 32
// bytes.
template <int size>
void Residual(int16_t* difference, const uint8_t* fenc, const uint8_t* fdec) {
  for (int y = 0; y < size; ++y, fenc += FENC_STRIDE, fdec += FDEC_STRIDE) {
    for (int x = 0; x < size; ++x) difference[y * size + x] = Word(fenc[x] - fdec[x]);
  }
}

// Four values that follow each other; frequencies come out `step` apart.
void ForwardLine4(int16_t* out, int step, const int16_t* in) {
  // Sums feed the even frequencies and differences the odd ones, with weights 1 1 1 1, 2 1 -1 -2,
  // 1 -1 -1 1 and 1 -2 2 -1.
  const int s03 = in[0] + in[3];
  const int s12 = in[1] + in[2];
  const int d03 = in[0] - in[3];
  const int d12 = in[1] - in[2];
  out[0] = Word(s03 + s12);
  out[step] = Word(2 * d03 + d12);
  out[2 * step] = Word(s03 - s12);
  out[3 * step] = Word(d03 - 2 * d12);
}

void sub4x4_dct(int16_t dct[16], const uint8_t* fenc, const uint8_t* fdec) {
  int16_t residual[16];
  Residual<4>(residual, fenc, fdec);
  int16_t columns[16];
  // Row y goes to column y of the buffer, so the four values of one horizontal frequency lie
  // together for the second pass. That pass then leaves its results at 4 * u + v without a
  // separate transposition.
  for (int y = 0; y < 4; ++y) ForwardLine4(columns + y, 4, residual + 4 * y);
  for (int u = 0; u < 4; ++u) ForwardLine4(dct + 4 * u, 1, columns + 4 * u);
}

// Reads frequencies 4 entries apart. The halvings drop a bit, so the result depends on the order
// of the passes.
void InverseLine4(int (&out)[4], const int16_t* in) {
  const int s02 = in[0] + in[8];
  const int d02 = in[0] - in[8];
  const int s13 = in[4] + (in[12] >> 1);
  const int d13 = (in[4] >> 1) - in[12];
  out[0] = s02 + s13;
  out[1] = d02 + d13;
  out[2] = d02 - d13;
  out[3] = s02 - s13;
}

void add4x4_idct(uint8_t* fdec, const int16_t dct[16]) {
  int16_t rows[16];
  int out[4];
  // Horizontal pass first, then vertical, as the standard has it; the other order could round
  // differently and make the reconstruction drift from the decoder's.
  for (int v = 0; v < 4; ++v) {
    InverseLine4(out, dct + v);
    for (int x = 0; x < 4; ++x) rows[4 * v + x] = Word(out[x]);
  }
  for (int x = 0; x < 4; ++x) {
    InverseLine4(out, rows + x);
    // The two passes leave a scale of 64. A lone first coefficient of 32 adds 1 to all 16 samples,
    // one of 31 adds nothing.
    for (int y = 0; y < 4; ++y) AddClipped(fdec + y * FDEC_STRIDE + x, (out[y] + 32) >> 6);
  }
}

void sub8x8_dct(int16_t dct[4][16], const uint8_t* fenc, const uint8_t* fdec) {
  // Source and target offsets are separate because the two buffers have different strides.
  ForQuadrants<4>(
      [=](int i, int source, int target) { sub4x4_dct(dct[i], fenc + source, fdec + target); });
}

void add8x8_idct(uint8_t* fdec, const int16_t dct[4][16]) {
  ForQuadrants<4>([=](int i, int, int target) { add4x4_idct(fdec + target, dct[i]); });
}

void sub16x16_dct(int16_t dct[16][16], const uint8_t* fenc, const uint8_t* fdec) {
  // Quadrant i fills blocks 4 * i to 4 * i + 3, so dct[6] is the third block of the second
  // quadrant.
  ForQuadrants<8>([=](int i, int source, int target) {
    sub8x8_dct(dct + 4 * i, fenc + source, fdec + target);
  });
}

void add16x16_idct(uint8_t* fdec, const int16_t dct[16][16]) {
  ForQuadrants<8>([=](int i, int, int target) { add8x8_idct(fdec + target, dct + 4 * i); });
}

// Equals the first coefficient that sub4x4_dct would give for the block, without the rest of the
// transform.
int SumOfDifferences4x4(const uint8_t* fenc, const uint8_t* fdec) {
  int sum = 0;
  for (int y = 0; y < 4; ++y) {
    for (int x = 0; x < 4; ++x) sum += fenc[y * FENC_STRIDE + x] - fdec[y * FDEC_STRIDE + x];
  }
  return sum;
}

void sub8x8_dct_dc(int16_t dct[4], const uint8_t* fenc, const uint8_t* fdec) {
  const int d0 = SumOfDifferences4x4(fenc, fdec);
  const int d1 = SumOfDifferences4x4(fenc + 4, fdec + 4);
  const int d2 = SumOfDifferences4x4(fenc + 4 * FENC_STRIDE, fdec + 4 * FDEC_STRIDE);
  const int d3 = SumOfDifferences4x4(fenc + 4 * FENC_STRIDE + 4, fdec + 4 * FDEC_STRIDE + 4);
  // A 2x2 transform of the block sums. Entry 1 is top minus bottom and entry 2 left minus right,
  // so the horizontal frequency is the high bit of the index.
  dct[0] = Word(d0 + d1 + d2 + d3);
  dct[1] = Word(d0 + d1 - d2 - d3);
  dct[2] = Word(d0 - d1 + d2 - d3);
  dct[3] = Word(d0 - d1 - d2 + d3);
}

// Four values by rising frequency.
void Hadamard4(int (&values)[4]) {
  // The signs of the outputs are ++++, ++--, +--+ and +-+-. This matrix is symmetric and, up to a
  // factor of 4, its own inverse.
  const int s01 = values[0] + values[1];
  const int d01 = values[0] - values[1];
  const int s23 = values[2] + values[3];
  const int d23 = values[2] - values[3];
  values[0] = s01 + s23;
  values[1] = s01 - s23;
  values[2] = d01 - d23;
  values[3] = d01 + d23;
}

// Eight block values, two a row.
void TransformDc2x4(int16_t dct[8], const int (&dc)[8]) {
  int sums[4];
  int differences[4];
  for (int y = 0; y < 4; ++y) {
    sums[y] = dc[2 * y] + dc[2 * y + 1];
    differences[y] = dc[2 * y] - dc[2 * y + 1];
  }
  Hadamard4(sums);
  Hadamard4(differences);
  for (int v = 0; v < 4; ++v) {
    // Here the horizontal frequency is the low bit of the index, unlike in sub8x8_dct_dc. The
    // largest sum from 8-bit samples, 8 * 16 * 255 = 32640, still fits 16 bits.
    dct[2 * v] = Word(sums[v]);
    dct[2 * v + 1] = Word(differences[v]);
  }
}

void sub8x16_dct_dc(int16_t dct[8], const uint8_t* fenc, const uint8_t* fdec) {
  int dc[8];
  for (int i = 0; i < 8; ++i) {
    // Block 5, for example, starts at x 4, y 8.
    const int x = 4 * (i & 1);
    const int y = 4 * (i >> 1);
    dc[i] = SumOfDifferences4x4(fenc + y * FENC_STRIDE + x, fdec + y * FDEC_STRIDE + x);
  }
  TransformDc2x4(dct, dc);
}

void dct2x4dc(int16_t dct[8], int16_t dct4x4[8][16]) {
  int dc[8];
  for (int i = 0; i < 8; ++i) {
    dc[i] = dct4x4[i][0];
    // The value now travels in dct, so it is cleared here lest it count twice.
    dct4x4[i][0] = 0;
  }
  TransformDc2x4(dct, dc);
}

void AddDc4x4(uint8_t* fdec, int dc) {
  // The same rounding as in add4x4_idct, whose result for a block with nothing but its first
  // coefficient this equals.
  const int residual = (dc + 32) >> 6;
  for (int y = 0; y < 4; ++y) {
    for (int x = 0; x < 4; ++x) AddClipped(fdec + y * FDEC_STRIDE + x, residual);
  }
}

// Takes one value for each 4x4 block, row by row, so with four blocks a row the order is not the
// quadrant order of add16x16_idct.
template <int blocks>
void AddDc(uint8_t* fdec, const int16_t* dct) {
  for (int y = 0; y < blocks; ++y) {
    for (int x = 0; x < blocks; ++x) {
      AddDc4x4(fdec + 4 * (y * FDEC_STRIDE + x), dct[y * blocks + x]);
    }
  }
}

// Eight values `step` apart, in place. The shifts make the order of the passes part of the result.
void ForwardLine8(int16_t* line, int step) {
  const auto at = [=](int i) -> int { return line[i * step]; };
  const int s07 = at(0) + at(7);
  const int s16 = at(1) + at(6);
  const int s25 = at(2) + at(5);
  const int s34 = at(3) + at(4);
  const int d07 = at(0) - at(7);
  const int d16 = at(1) - at(6);
  const int d25 = at(2) - at(5);
  const int d34 = at(3) - at(4);
  // From here on only the sums and differences are used: `at` reads the line itself, which the
  // writes below replace. The a0 to a3 terms make the even frequencies, a4 to a7 the odd ones.
  // Eight ones give 8, then zeros.
  const int a0 = s07 + s34;
  const int a1 = s16 + s25;
  const int a2 = s07 - s34;
  const int a3 = s16 - s25;
  const int a4 = d16 + d25 + (d07 + (d07 >> 1));
  const int a5 = d07 - d34 - (d25 + (d25 >> 1));
  const int a6 = d07 + d34 - (d16 + (d16 >> 1));
  const int a7 = d16 - d25 + (d34 + (d34 >> 1));
  line[0] = Word(a0 + a1);
  line[step] = Word(a4 + (a7 >> 2));
  line[2 * step] = Word(a2 + (a3 >> 1));
  line[3 * step] = Word(a5 + (a6 >> 2));
  line[4 * step] = Word(a0 - a1);
  line[5 * step] = Word(a6 - (a5 >> 2));
  line[6 * step] = Word((a2 >> 1) - a3);
  line[7 * step] = Word((a4 >> 2) - a7);
}

void sub8x8_dct8(int16_t dct[64], const uint8_t* fenc, const uint8_t* fdec) {
  int16_t d[64];
  Residual<8>(d, fenc, fdec);
  // Vertical pass first, then horizontal.
  for (int x = 0; x < 8; ++x) ForwardLine8(d + x, 8);
  for (int v = 0; v < 8; ++v) ForwardLine8(d + 8 * v, 1);
  for (int u = 0; u < 8; ++u) {
    // The passes leave rows of horizontal frequencies; this turns them into the 8 * u + v layout.
    for (int v = 0; v < 8; ++v) dct[8 * u + v] = d[8 * v + u];
  }
}

// The even coefficients make b0 to b6 and the odd ones b1 to b7; samples i and 7 - i are the sum
// and difference of one pair. A separate output lets the caller overwrite the line it came from.
void InverseLine8(const int16_t* line, int step, int (&out)[8]) {
  const auto at = [=](int i) -> int { return line[i * step]; };
  const int a0 = at(0) + at(4);
  const int a2 = at(0) - at(4);
  const int a4 = (at(2) >> 1) - at(6);
  const int a6 = (at(6) >> 1) + at(2);
  const int b0 = a0 + a6;
  const int b2 = a2 + a4;
  const int b4 = a2 - a4;
  const int b6 = a0 - a6;
  const int a1 = -at(3) + at(5) - at(7) - (at(7) >> 1);
  const int a3 = at(1) + at(7) - at(3) - (at(3) >> 1);
  const int a5 = -at(1) + at(7) + at(5) + (at(5) >> 1);
  const int a7 = at(3) + at(5) + at(1) + (at(1) >> 1);
  const int b1 = (a7 >> 2) + a1;
  const int b3 = a3 + (a5 >> 2);
  const int b5 = (a3 >> 2) - a5;
  const int b7 = a7 - (a1 >> 2);
  out[0] = b0 + b7;
  out[1] = b2 + b5;
  out[2] = b4 + b3;
  out[3] = b6 + b1;
  out[4] = b6 - b1;
  out[5] = b4 - b3;
  out[6] = b2 - b5;
  out[7] = b0 - b7;
}

void add8x8_idct8(uint8_t* fdec, int16_t dct[64]) {
  // The first coefficient reaches every sample with weight 1, and with it the rounding.
  dct[0] = Word(dct[0] + 32);
  int out[8];
  for (int v = 0; v < 8; ++v) {
    InverseLine8(dct + v, 8, out);
    // Goes back over the line just read, so dct holds half-transformed values from here on and
    // can't serve as coefficients again.
    for (int x = 0; x < 8; ++x) dct[8 * x + v] = Word(out[x]);
  }
  for (int x = 0; x < 8; ++x) {
    InverseLine8(dct + 8 * x, 1, out);
    for (int y = 0; y < 8; ++y) AddClipped(fdec + y * FDEC_STRIDE + x, out[y] >> 6);
  }
}

void sub16x16_dct8(int16_t dct[4][64], const uint8_t* fenc, const uint8_t* fdec) {
  ForQuadrants<8>(
      [=](int i, int source, int target) { sub8x8_dct8(dct[i], fenc + source, fdec + target); });
}

void add16x16_idct8(uint8_t* fdec, int16_t dct[4][64]) {
  ForQuadrants<8>([=](int i, int, int target) { add8x8_idct8(fdec + target, dct[i]); });
}

// Block values row by row become coefficients, which lie by columns.
template <int rounding, int shift>
void TransformDc4x4(int16_t dct[16]) {
  // Each call transposes. Forward, rows of block values become 4 * u + v; backward, that layout
  // becomes rows again, so one function serves both directions.
  int16_t rows[4][4];
  for (int y = 0; y < 4; ++y) {
    int line[4] = {dct[4 * y], dct[4 * y + 1], dct[4 * y + 2], dct[4 * y + 3]};
    Hadamard4(line);
    for (int u = 0; u < 4; ++u) rows[y][u] = Word(line[u]);
  }
  for (int u = 0; u < 4; ++u) {
    int line[4] = {rows[0][u], rows[1][u], rows[2][u], rows[3][u]};
    Hadamard4(line);
    // Forward, sixteen block values of 4080 sum to 65280, too much for 16 bits; halving gives
    // 32640. The inverse neither rounds nor shifts.
    for (int v = 0; v < 4; ++v) dct[4 * u + v] = Word((line[v] + rounding) >> shift);
  }
}

}  // namespace

// The plain functions fill the whole table first, so the SSE2 initialiser has to come last for its
// entries to stay.
void h264_dct_init(h264_dct_function_t* table, CpuFeatures features) {
  table->sub4x4_dct = sub4x4_dct;
  table->add4x4_idct = add4x4_idct;
  table->sub8x8_dct = sub8x8_dct;
  table->sub8x8_dct_dc = sub8x8_dct_dc;
  table->add8x8_idct = add8x8_idct;
  table->add8x8_idct_dc = AddDc<2>;
  table->sub8x16_dct_dc = sub8x16_dct_dc;
  table->sub16x16_dct = sub16x16_dct;
  table->add16x16_idct = add16x16_idct;
  table->add16x16_idct_dc = AddDc<4>;
  table->sub8x8_dct8 = sub8x8_dct8;
  table->add8x8_idct8 = add8x8_idct8;
  table->sub16x16_dct8 = sub16x16_dct8;
  table->add16x16_idct8 = add16x16_idct8;
  table->dct4x4dc = TransformDc4x4<1, 1>;
  table->idct4x4dc = TransformDc4x4<0, 0>;
  table->dct2x4dc = dct2x4dc;
  if (features & kCpuSse2) h264_dct_init_sse2(table);
}

}  // namespace OrvanRTC
