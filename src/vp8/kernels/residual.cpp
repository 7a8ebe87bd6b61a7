// Plain forms of the encoder's way from samples to quantised coefficients, and of the errors that
// quantising leaves.
#include <cstdlib>
#include <cstring>

#include "vp8/common/vp8_tables.h"
#include "vp8/kernels/variants.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// Turns the differences between source and prediction into coefficients, quantises these and
// measures what that loses. The subtract kernels fill 16-bit residuals; the transforms read them
// through Row, whose pitch counts bytes and not residuals. The quantisers then write levels,
// dequantised values and the end of block to the descriptor, and the error kernels compare
// coefficients with dequantised values. In the arrays of a macroblock luma starts at 0 and chroma
// at 256.
const int16_t* Row(const int16_t* input, int pitch, int row) {
  return reinterpret_cast<const int16_t*>(reinterpret_cast<const uint8_t*>(input) + row * pitch);
}

// The uneven rounding constants make up for what the shifts lose.
void ForwardDct(const int16_t* input, int16_t* output, int pitch) {
  int rows[4][4];
  for (int i = 0; i < 4; ++i) {
    const int16_t* const x = Row(input, pitch, i);
    // The factor 8 keeps three more bits through the first pass. A flat residual of r gives 32r in
    // each row, 128r after both passes, and (128r + 7) >> 4 = 8r as the first coefficient.
    const int a = (x[0] + x[3]) * 8;
    const int b = (x[1] + x[2]) * 8;
    const int c = (x[1] - x[2]) * 8;
    const int d = (x[0] - x[3]) * 8;
    rows[i][0] = a + b;
    rows[i][1] = (c * 2217 + d * 5352 + 14500) >> 12;
    rows[i][2] = a - b;
    rows[i][3] = (d * 2217 - c * 5352 + 7500) >> 12;
  }
  for (int j = 0; j < 4; ++j) {
    const int a = rows[0][j] + rows[3][j];
    const int b = rows[1][j] + rows[2][j];
    const int c = rows[1][j] - rows[2][j];
    const int d = rows[0][j] - rows[3][j];
    output[j] = static_cast<int16_t>((a + b + 7) >> 4);
    // One more wherever d is not 0; another form has to repeat this to give equal coefficients.
    output[4 + j] = static_cast<int16_t>(((c * 2217 + d * 5352 + 12000) >> 16) + (d != 0));
    output[8 + j] = static_cast<int16_t>((a - b + 7) >> 4);
    output[12 + j] = static_cast<int16_t>((d * 2217 - c * 5352 + 51000) >> 16);
  }
}

void ForwardDct8x4(const int16_t* input, int16_t* output, int pitch) {
  ForwardDct(input, output, pitch);
  // The second block lies four residuals to the right in the same rows; its coefficients follow
  // the first 16.
  ForwardDct(input + 4, output + 16, pitch);
}

void ForwardWalsh(const int16_t* input, int16_t* output, int pitch) {
  int rows[4][4];
  for (int i = 0; i < 4; ++i) {
    const int16_t* const x = Row(input, pitch, i);
    const int a = (x[0] + x[2]) * 4;
    const int b = (x[0] - x[2]) * 4;
    const int c = (x[1] - x[3]) * 4;
    const int d = (x[1] + x[3]) * 4;
    rows[i][0] = a + d + (a != 0);
    rows[i][1] = b + c;
    rows[i][2] = b - c;
    rows[i][3] = a - d;
  }
  for (int j = 0; j < 4; ++j) {
    const int a = rows[0][j] + rows[2][j];
    const int b = rows[0][j] - rows[2][j];
    const int c = rows[1][j] - rows[3][j];
    const int d = rows[1][j] + rows[3][j];
    const int values[4] = {a + d, b + c, b - c, a - d};
    for (int i = 0; i < 4; ++i) {
      // Divides by 8 and rounds to the nearest, halves towards 0, alike for both signs: 4 and -4
      // give 0, 5 gives 8 >> 3 = 1 and -5 gives -1 >> 3 = -1.
      output[4 * i + j] = static_cast<int16_t>((values[i] + (values[i] < 0) + 3) >> 3);
    }
  }
}

// Puts the sign back and fills both arrays from one value, so that they can't disagree about a
// position.
void Store(vp8_blockd* descriptor, int position, int magnitude, bool negative) {
  const int16_t value = static_cast<int16_t>(negative ? -magnitude : magnitude);
  descriptor->qcoeff[position] = value;
  descriptor->dqcoeff[position] = static_cast<int16_t>(value * descriptor->dequant[position]);
}

void RegularQuantise(const vp8_block* block, vp8_blockd* descriptor) {
  // Coefficients inside the zero bin never reach Store, so their places have to be 0 beforehand.
  std::memset(descriptor->qcoeff, 0, 16 * sizeof(int16_t));
  std::memset(descriptor->dqcoeff, 0, 16 * sizeof(int16_t));
  int eob = 0;
  int zeros = 0;  // since the last coefficient; they widen the zero bin
  for (int i = 0; i < 16; ++i) {
    const int position = kVp8ZigZag[i];
    const int z = block->coeff[position];
    // The boost is looked up by the length of the run before this coefficient, then the run grows;
    // it starts again at 0 only after a level other than 0.
    const int zbin = block->zbin[position] + block->zrun_zbin_boost[zeros++] + block->zbin_extra;
    int x = std::abs(z);
    if (x < zbin) continue;
    x += block->round[position];
    // Multiplies by 1 + quant / 65536 and then by quant_shift / 65536 instead of dividing. With
    // quant 0 and quant_shift 4096, an x of 100 gives 409600 >> 16 = 6.
    const int y = ((((x * block->quant[position]) >> 16) + x) * block->quant_shift[position]) >> 16;
    Store(descriptor, position, y, z < 0);
    // A coefficient can pass the zero bin and still become 0; it then prolongs the run and leaves
    // the end of block where it was.
    if (y) {
      eob = i + 1;
      zeros = 0;
    }
  }
  *descriptor->eob = static_cast<int8_t>(eob);
}

void FastQuantise(const vp8_block* block, vp8_blockd* descriptor) {
  int eob = 0;
  // Without a zero bin every position is stored, so nothing has to be cleared first. The scan
  // order matters only for the end of block.
  for (int i = 0; i < 16; ++i) {
    const int position = kVp8ZigZag[i];
    const int z = block->coeff[position];
    const int y = ((std::abs(z) + block->round[position]) * block->quant_fast[position]) >> 16;
    Store(descriptor, position, y, z < 0);
    if (y) eob = i + 1;
  }
  *descriptor->eob = static_cast<int8_t>(eob);
}

int SquaredDifferences(const int16_t* coefficients, const int16_t* dequantised, int blocks,
                       int first) {
  int sum = 0;
  for (int block = 0; block < blocks; ++block) {
    for (int i = first; i < 16; ++i) {
      const int difference = coefficients[16 * block + i] - dequantised[16 * block + i];
      sum += difference * difference;
    }
  }
  return sum;
}

int BlockError(const int16_t* coefficients, const int16_t* dequantised) {
  return SquaredDifferences(coefficients, dequantised, 1, 0);
}
int LumaError(const vp8_macroblock_base* mb, int dc) {
  // Here dc is the index to start from: 0 counts all coefficients, 1 leaves out the first of each
  // block.
  return SquaredDifferences(mb->coeff, mb->xd.dqcoeff, 16, dc);
}
int ChromaError(const vp8_macroblock_base* mb) {
  return SquaredDifferences(mb->coeff + 256, mb->xd.dqcoeff + 256, 8, 0);
}

void Subtract(int width, int height, int16_t* diff, int pitch, const uint8_t* source,
              int source_stride, const uint8_t* predictor, int predictor_stride) {
  for (int row = 0; row < height; ++row) {
    for (int column = 0; column < width; ++column) {
      diff[column] = static_cast<int16_t>(source[column] - predictor[column]);
    }
    // This pitch counts residuals, unlike the one that Row takes.
    diff += pitch;
    source += source_stride;
    predictor += predictor_stride;
  }
}

void SubtractBlock(const vp8_block* block, const vp8_blockd* descriptor, int pitch) {
  // The residuals and the predictor share one pitch; only the source has its own stride.
  Subtract(4, 4, block->src_diff, pitch, *block->base_src + block->src, block->src_stride,
           descriptor->predictor, pitch);
}

void SubtractLuma(int16_t* diff, const uint8_t* source, int source_stride, const uint8_t* predictor,
                  int predictor_stride) {
  Subtract(16, 16, diff, 16, source, source_stride, predictor, predictor_stride);
}

void SubtractChroma(int16_t* diff, const uint8_t* u_source, const uint8_t* v_source,
                    int source_stride, const uint8_t* u_predictor, const uint8_t* v_predictor,
                    int predictor_stride) {
  Subtract(8, 8, diff + 256, 8, u_source, source_stride, u_predictor, predictor_stride);
  // The 64 residuals of U fill 256 to 319, so V starts at 320.
  Subtract(8, 8, diff + 320, 8, v_source, source_stride, v_predictor, predictor_stride);
}

}  // namespace

void vp8_init_residual(vp8_kernel_table* table) {
  table->short_fdct4x4 = ForwardDct;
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
