// Plain forms of prediction between samples, and block copies.
#include <algorithm>
#include <cstring>

#include "vp8/kernels/interpolation_taps.h"
#include "vp8/kernels/variants.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// Predicts blocks at offsets of eighths of a sample, and copies blocks, one sample at a time. Both
// filters work in two passes: the first goes across into a local array with extra rows, the second
// goes down that array into dst. Neither pass is skipped at offset 0, where the weights give each
// sample back unchanged. The function at the end enters every block size into the caller's table.
uint8_t Filtered(const uint8_t* samples, ptrdiff_t step, const int16_t taps[6]) {
  // Each set of taps adds up to 128, so 64 is half a unit and the shift by 7 rounds to the
  // nearest. Negative taps can push the result outside 0..255, hence the clamp.
  int sum = 64;
  for (int t = 0; t < 6; ++t) sum += samples[(t - 2) * step] * taps[t];
  return static_cast<uint8_t>(std::clamp(sum >> 7, 0, 255));
}

template <int width, int height>
void SixTap(const uint8_t* source, int source_stride, int xoffset, int yoffset, uint8_t* dst,
            int dst_stride) {
  // The pass down reaches 2 rows above and 3 below, which makes five extra rows. Row 0 of the
  // block is therefore row 2 here.
  uint8_t rows[(height + 5) * width];
  const uint8_t* from = source - 2 * source_stride;
  for (int row = 0; row < height + 5; ++row, from += source_stride) {
    for (int column = 0; column < width; ++column) {
      rows[row * width + column] = Filtered(from + column, 1, kVp8SixTaps[xoffset]);
    }
  }
  for (int row = 0; row < height; ++row, dst += dst_stride) {
    for (int column = 0; column < width; ++column) {
      dst[column] = Filtered(rows + (row + 2) * width + column, width, kVp8SixTaps[yoffset]);
    }
  }
}

template <int width, int height>
void Bilinear(const uint8_t* source, int source_stride, int xoffset, int yoffset, uint8_t* dst,
              int dst_stride) {
  const auto blend = [](int first, int second, int offset) {
    // The weights add up to 128. At offset 2 they are 96 and 32, so samples 10 and 20 give (960 +
    // 640 + 64) >> 7 = 13.
    return static_cast<uint8_t>((first * (128 - 16 * offset) + second * 16 * offset + 64) >> 7);
  };
  uint8_t rows[(height + 1) * width];
  for (int row = 0; row < height + 1; ++row, source += source_stride) {
    for (int column = 0; column < width; ++column) {
      // The column right of the block and the row below it are read even at offset 0, so both must
      // be readable.
      rows[row * width + column] = blend(source[column], source[column + 1], xoffset);
    }
  }
  for (int row = 0; row < height; ++row, dst += dst_stride) {
    const uint8_t* const from = rows + row * width;
    for (int column = 0; column < width; ++column) {
      dst[column] = blend(from[column], from[column + width], yoffset);
    }
  }
}

template <int width, int height>
void Copy(const uint8_t* source, int source_stride, uint8_t* dst, int dst_stride) {
  for (int row = 0; row < height; ++row) {
    std::memcpy(dst + row * dst_stride, source + row * source_stride, width);
  }
}

}  // namespace

void vp8_init_interpolation(vp8_kernel_table* table) {
  table->sixtap_predict16x16 = SixTap<16, 16>;
  table->sixtap_predict8x8 = SixTap<8, 8>;
  table->sixtap_predict8x4 = SixTap<8, 4>;
  table->sixtap_predict4x4 = SixTap<4, 4>;
  table->bilinear_predict16x16 = Bilinear<16, 16>;
  table->bilinear_predict8x8 = Bilinear<8, 8>;
  table->bilinear_predict8x4 = Bilinear<8, 4>;
  table->bilinear_predict4x4 = Bilinear<4, 4>;
  table->copy_mem16x16 = Copy<16, 16>;
  table->copy_mem8x8 = Copy<8, 8>;
  table->copy_mem8x4 = Copy<8, 4>;
}

}  // namespace OrvanRTC
