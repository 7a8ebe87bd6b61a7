// Plain forms of the way from coefficients back to samples.
#include <algorithm>
#include <cstring>

#include "vp8/kernels/variants.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// Products with sqrt(2) * cos(pi / 8) and sqrt(2) * sin(pi / 8).
int TimesCosine(int value) { return value + ((value * 20091) >> 16); }
// Both factors are scaled by 65536. The cosine one is above 1, so only its fraction is multiplied
// and the value is added back; 100 becomes 130 there and 54 here.
int TimesSine(int value) { return (value * 35468) >> 16; }

uint8_t Clip(int value) { return static_cast<uint8_t>(std::clamp(value, 0, 255)); }

// Works down the columns first and then along the rows. Since the products are cut to whole
// numbers, swapping the passes could change results. predictor and dst may be the same block,
// because each sample is read before it is written.
void InverseDct(const int16_t* input, const uint8_t* predictor, int predictor_stride, uint8_t* dst,
                int dst_stride) {
  int16_t columns[16];
  for (int i = 0; i < 4; ++i) {
    // a and b combine the even coefficients of a column, c and d the odd ones. Sums and
    // differences of the two pairs then give the four outputs.
    const int a = input[i] + input[8 + i];
    const int b = input[i] - input[8 + i];
    const int c = TimesSine(input[4 + i]) - TimesCosine(input[12 + i]);
    const int d = TimesCosine(input[4 + i]) + TimesSine(input[12 + i]);
    columns[i] = static_cast<int16_t>(a + d);
    columns[4 + i] = static_cast<int16_t>(b + c);
    columns[8 + i] = static_cast<int16_t>(b - c);
    columns[12 + i] = static_cast<int16_t>(a - d);
  }
  for (int row = 0; row < 4; ++row) {
    const int16_t* const r = columns + 4 * row;
    const int a = r[0] + r[2];
    const int b = r[0] - r[2];
    const int c = TimesSine(r[1]) - TimesCosine(r[3]);
    const int d = TimesCosine(r[1]) + TimesSine(r[3]);
    const int residual[4] = {a + d, b + c, b - c, a - d};
    for (int column = 0; column < 4; ++column) {
      // Scaling down happens just once, here, with 4 added so that the shift by 3 rounds.
      dst[column] = Clip(predictor[column] + ((residual[column] + 4) >> 3));
    }
    predictor += predictor_stride;
    dst += dst_stride;
  }
}

// Gives what InverseDct would if only the first coefficient were set, since that one then reaches
// all 16 residuals unchanged. A dc of 20 adds (20 + 4) >> 3 = 3 to each sample.
void DcOnly(int16_t dc, const uint8_t* predictor, int predictor_stride, uint8_t* dst,
            int dst_stride) {
  const int residual = (dc + 4) >> 3;
  for (int row = 0; row < 4; ++row) {
    for (int column = 0; column < 4; ++column) dst[column] = Clip(predictor[column] + residual);
    predictor += predictor_stride;
    dst += dst_stride;
  }
}

void InverseWalsh(const int16_t* input, int16_t* mb_dqcoeff) {
  int columns[16];
  for (int i = 0; i < 4; ++i) {
    const int a = input[i] + input[12 + i];
    const int b = input[4 + i] + input[8 + i];
    const int c = input[4 + i] - input[8 + i];
    const int d = input[i] - input[12 + i];
    columns[i] = a + b;
    columns[4 + i] = c + d;
    columns[8 + i] = a - b;
    columns[12 + i] = d - c;
  }
  for (int row = 0; row < 4; ++row) {
    const int* const r = columns + 4 * row;
    const int a = r[0] + r[3];
    const int b = r[1] + r[2];
    const int c = r[1] - r[2];
    const int d = r[0] - r[3];
    const int values[4] = {a + b, c + d, a - b, d - c};
    for (int column = 0; column < 4; ++column) {
      // Each result becomes the first coefficient of one of 16 blocks, which lie 16 apart. The
      // other 15 of each block are not touched.
      mb_dqcoeff[16 * (4 * row + column)] = static_cast<int16_t>((values[column] + 3) >> 3);
    }
  }
}

void Dequantise(vp8_blockd* block, const int16_t* factors) {
  for (int i = 0; i < 16; ++i) {
    // qcoeff stays as it was; the product is kept in 16 bits.
    block->dqcoeff[i] = static_cast<int16_t>(block->qcoeff[i] * factors[i]);
  }
}

void DequantiseAndAdd(int16_t* coefficients, const int16_t* factors, uint8_t* dst, int stride) {
  for (int i = 0; i < 16; ++i) {
    coefficients[i] = static_cast<int16_t>(coefficients[i] * factors[i]);
  }
  // dst holds the prediction on entry and the finished samples afterwards.
  InverseDct(coefficients, dst, stride, dst, stride);
  // The coefficients are used up, and clearing them leaves the buffer at zero for the next use.
  std::memset(coefficients, 0, 16 * sizeof(*coefficients));
}

// `blocks` in a row and as many rows.
void AddBlocks(int blocks, int16_t* coefficients, const int16_t* factors, uint8_t* dst, int stride,
               const int8_t* eobs) {
  for (int row = 0; row < blocks; ++row, dst += 4 * stride) {
    for (int column = 0; column < blocks; ++column, coefficients += 16) {
      uint8_t* const block = dst + 4 * column;
      // Up to 1, coefficients past the first are taken to be zero already: they are not read, and
      // only the first two are cleared. Anything higher needs the full transform, which clears all
      // 16.
      if (*eobs++ > 1) {
        DequantiseAndAdd(coefficients, factors, block, stride);
      } else {
        DcOnly(static_cast<int16_t>(coefficients[0] * factors[0]), block, stride, block, stride);
        coefficients[0] = coefficients[1] = 0;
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
  // The V blocks follow the four U blocks, so they start at coefficient 4 * 16 = 64 and at the
  // fifth eob.
  AddBlocks(2, coefficients + 64, factors, dst_v, stride, eobs + 4);
}

}  // namespace

// Matches InverseWalsh when only input[0] is set, as that value then passes unchanged to all 16
// places before rounding. An input of 13 writes (13 + 3) >> 3 = 2 into the first coefficient of
// each block.
void vp8_short_inv_walsh4x4_dc_only(const int16_t* input, int16_t* mb_dqcoeff) {
  const int16_t value = static_cast<int16_t>((input[0] + 3) >> 3);
  for (int i = 0; i < 16; ++i) mb_dqcoeff[16 * i] = value;
}

void vp8_init_inverse_transforms(vp8_kernel_table* table) {
  table->short_idct4x4llm = InverseDct;
  table->dc_only_idct_add = DcOnly;
  table->short_inv_walsh4x4 = InverseWalsh;
  table->dequantize_b = Dequantise;
  table->dequant_idct_add = DequantiseAndAdd;
  table->dequant_idct_add_y_block = AddLuma;
  table->dequant_idct_add_uv_block = AddChroma;
}

}  // namespace OrvanRTC
