// Plain forms of the sums of absolute differences.
#include <cstdlib>

#include "vp8/kernels/variants.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// Adds up absolute differences between a source block and one candidate, several neighbouring ones
// or four separate ones. Sad does the work for all; the other two call it once for each candidate,
// with a limit that no sum exceeds, so their results are complete.
template <int width, int height>
uint32_t Sad(const uint8_t* source, int source_stride, const uint8_t* reference,
             int reference_stride, uint32_t max_sad) {
  uint32_t sum = 0;
  for (int row = 0; row < height; ++row) {
    for (int column = 0; column < width; ++column) {
      sum += std::abs(source[column] - reference[column]);
    }
    // Sums only grow, so a partial one above the limit already settles the comparison. A result
    // above max_sad is therefore no exact sum, just proof of being over.
    if (sum > max_sad) break;
    source += source_stride;
    reference += reference_stride;
  }
  return sum;
}

// At `count` positions in a row.
template <int width, int height, int count, typename Result>
void SadInARow(const uint8_t* source, int source_stride, const uint8_t* reference,
               int reference_stride, Result* sads) {
  for (int i = 0; i < count; ++i) {
    // The largest sum, 16 * 16 * 255 = 65280, fits a Result of 16 bits. The last of eight
    // positions at width 16 reads up to column 22.
    sads[i] = static_cast<Result>(
        Sad<width, height>(source, source_stride, reference + i, reference_stride, UINT32_MAX));
  }
}

template <int width, int height>
void SadX4(const uint8_t* source, int source_stride, const uint8_t* const references[4],
           int reference_stride, uint32_t* sads) {
  for (int i = 0; i < 4; ++i) {
    sads[i] =
        Sad<width, height>(source, source_stride, references[i], reference_stride, UINT32_MAX);
  }
}

}  // namespace

void vp8_init_sad(vp8_kernel_table* table) {
  table->sad16x16 = Sad<16, 16>;
  table->sad16x8 = Sad<16, 8>;
  table->sad8x16 = Sad<8, 16>;
  table->sad8x8 = Sad<8, 8>;
  table->sad4x4 = Sad<4, 4>;
  table->sad16x16x3 = SadInARow<16, 16, 3>;
  table->sad16x8x3 = SadInARow<16, 8, 3>;
  table->sad8x16x3 = SadInARow<8, 16, 3>;
  table->sad8x8x3 = SadInARow<8, 8, 3>;
  table->sad4x4x3 = SadInARow<4, 4, 3>;
  table->sad16x16x8 = SadInARow<16, 16, 8>;
  table->sad16x8x8 = SadInARow<16, 8, 8>;
  table->sad8x16x8 = SadInARow<8, 16, 8>;
  table->sad8x8x8 = SadInARow<8, 8, 8>;
  table->sad4x4x8 = SadInARow<4, 4, 8>;
  table->sad16x16x4d = SadX4<16, 16>;
  table->sad16x8x4d = SadX4<16, 8>;
  table->sad8x16x4d = SadX4<8, 16>;
  table->sad8x8x4d = SadX4<8, 8>;
  table->sad4x4x4d = SadX4<4, 4>;
}

}  // namespace OrvanRTC
