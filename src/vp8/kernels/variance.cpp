// Plain forms of variances, at whole positions and between them.
#include "vp8/kernels/variants.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// Measures how far two blocks differ, as the sum of squared differences and as that sum less the
// part due to a constant offset. Variance does the counting and hands out both numbers.
// SubPixelVariance first builds an interpolated block and passes it on, and the half-pixel and
// squared-error kernels are thin calls of these two.
template <int width, int height>
uint32_t Variance(const uint8_t* source, int source_stride, const uint8_t* reference,
                  int reference_stride, uint32_t* sse) {
  // An even offset cancels out: sixteen differences of 3 give squares of 144 and a sum of 48, and
  // 48 * 48 / 16 = 144 leaves 0.
  int32_t sum = 0;
  uint32_t squares = 0;
  for (int row = 0; row < height; ++row) {
    for (int column = 0; column < width; ++column) {
      const int difference = source[column] - reference[column];
      sum += difference;
      squares += difference * difference;
    }
    source += source_stride;
    reference += reference_stride;
  }
  *sse = squares;
  // The square of the largest sum just fits 32 bits without a sign.
  return squares - static_cast<uint32_t>(sum) * static_cast<uint32_t>(sum) / (width * height);
}

template <int width, int height>
uint32_t SubPixelVariance(const uint8_t* source, int source_stride, int xoffset, int yoffset,
                          const uint8_t* reference, int reference_stride, uint32_t* sse) {
  const auto blend = [](int first, int second, int offset) {
    // Offsets count eighths of a sample, and the weights add up to 128. Between 10 and 20 an
    // offset of 2 gives (960 + 640 + 64) >> 7 = 13.
    return static_cast<uint8_t>((first * (128 - 16 * offset) + second * 16 * offset + 64) >> 7);
  };
  // One row more than the block, because the vertical step blends each row with the one below.
  uint8_t rows[(height + 1) * width];
  for (int row = 0; row < height + 1; ++row, source += source_stride) {
    for (int column = 0; column < width; ++column) {
      // Reads one column beyond the width even at offset 0, where its weight is 0. Results are
      // rounded to 8 bits here, before the second step; keeping more precision would change the
      // outcome.
      rows[row * width + column] = blend(source[column], source[column + 1], xoffset);
    }
  }
  uint8_t filtered[height * width];
  for (int i = 0; i < height * width; ++i) filtered[i] = blend(rows[i], rows[i + width], yoffset);
  return Variance<width, height>(filtered, width, reference, reference_stride, sse);
}

template <int xoffset, int yoffset>
uint32_t HalfPixelVariance(const uint8_t* source, int source_stride, const uint8_t* reference,
                           int reference_stride, uint32_t* sse) {
  // An offset of 4 eighths is the half position.
  return SubPixelVariance<16, 16>(source, source_stride, xoffset, yoffset, reference,
                                  reference_stride, sse);
}

uint32_t SquaredError(const uint8_t* source, int source_stride, const uint8_t* reference,
                      int reference_stride, uint32_t* sse) {
  // Called only for what it writes to sse; the variance itself is dropped. The pointer must be
  // valid, as the result is read back through it.
  Variance<16, 16>(source, source_stride, reference, reference_stride, sse);
  return *sse;
}

uint32_t SubPixelSquaredError(const uint8_t* source, int source_stride, int xoffset, int yoffset,
                              const uint8_t* reference, int reference_stride, uint32_t* sse) {
  SubPixelVariance<16, 16>(source, source_stride, xoffset, yoffset, reference, reference_stride,
                           sse);
  return *sse;
}

uint32_t SquaredError4x4(const uint8_t* source, int source_stride, const uint8_t* reference,
                         int reference_stride) {
  uint32_t sse;
  Variance<4, 4>(source, source_stride, reference, reference_stride, &sse);
  return sse;
}

uint32_t SumOfSquares(const int16_t* residual) {
  uint32_t sum = 0;
  // Takes the 256 residuals of a 16x16 block in one run, without a stride.
  for (int i = 0; i < 256; ++i) sum += residual[i] * residual[i];
  return sum;
}

}  // namespace

void vp8_init_variance(vp8_kernel_table* table) {
  table->variance16x16 = Variance<16, 16>;
  table->variance16x8 = Variance<16, 8>;
  table->variance8x16 = Variance<8, 16>;
  table->variance8x8 = Variance<8, 8>;
  table->variance4x4 = Variance<4, 4>;
  table->sub_pixel_variance16x16 = SubPixelVariance<16, 16>;
  table->sub_pixel_variance16x8 = SubPixelVariance<16, 8>;
  table->sub_pixel_variance8x16 = SubPixelVariance<8, 16>;
  table->sub_pixel_variance8x8 = SubPixelVariance<8, 8>;
  table->sub_pixel_variance4x4 = SubPixelVariance<4, 4>;
  // The template arguments are the horizontal and the vertical offset, in this order.
  table->variance_halfpixvar16x16_h = HalfPixelVariance<4, 0>;
  table->variance_halfpixvar16x16_v = HalfPixelVariance<0, 4>;
  table->variance_halfpixvar16x16_hv = HalfPixelVariance<4, 4>;
  table->mse16x16 = SquaredError;
  table->sub_pixel_mse16x16 = SubPixelSquaredError;
  table->get_mb_ss = SumOfSquares;
  table->get4x4sse_cs = SquaredError4x4;
}

}  // namespace OrvanRTC
