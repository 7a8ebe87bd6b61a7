// The table of block metrics; plain SAD, SATD and variance.
#include "h264_encoder/kernels/pixel.h"

#include "h264_encoder/kernels/pixel_plain.h"
#include "h264_encoder/kernels/pixel_sizes.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

// Compares rows y - 1 and y, so the height counts rows but only height - 1 pairs are summed; a
// height of 1 gives 0.
int h264_pixel_vsad(const uint8_t* block, ptrdiff_t stride, int height) {
  int sum = 0;
  for (int y = 1; y < height; ++y, block += stride) {
    for (int x = 0; x < 16; ++x) sum += std::abs(block[x] - block[x + stride]);
  }
  return sum;
}

uint64_t TwoWords(uint32_t low, uint32_t high) { return low + (uint64_t{high} << 32); }

// The squares of a 16x16 block of 255 add up to 16646400, so 32 bits hold either sum and nothing
// carries from one word into the other.
template <int width, int height>
uint64_t h264_pixel_var(const uint8_t* block, ptrdiff_t stride) {
  uint32_t sum = 0;
  uint32_t squares = 0;
  for (int y = 0; y < height; ++y, block += stride) {
    for (int x = 0; x < width; ++x) {
      sum += block[x];
      squares += block[x] * block[x];
    }
  }
  return TwoWords(sum, squares);
}

template <int height>
int h264_pixel_var_diff(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2,
                        ptrdiff_t stride2, int32_t* ssd) {
  int sum = 0;
  int squares = 0;
  for (int y = 0; y < height; ++y, block1 += stride1, block2 += stride2) {
    for (int x = 0; x < 8; ++x) {
      const int difference = block1[x] - block2[x];
      sum += difference;
      squares += difference * difference;
    }
  }
  *ssd = squares;
  // Takes out what a constant offset contributes. If all 64 differences of an 8x8 block are 3, the
  // sum is 192 and the squares are 576; 192 * 192 / 64 is 576 too, so the result is 0 while ssd
  // still holds 576.
  return squares - static_cast<int>(int64_t{sum} * sum / (8 * height));
}

// Transforms the samples themselves by taking their difference to a row of zeros, which a stride
// of 0 repeats. The first coefficient of a transform is the sum of its samples, which the SAD
// against zeros yields as well. As neither transform is scaled, one dc total serves both sizes: a
// flat 8x8 block of 10 has sum4, sum8 and dc all at 640, so both results are 0.
template <int width, int height>
uint64_t h264_pixel_hadamard_ac(const uint8_t* block, ptrdiff_t stride) {
  static constexpr uint8_t zeros[8] = {};
  int sum4 = 0;
  int sum8 = 0;
  int dc = 0;
  for (int y = 0; y < height; y += 4) {
    for (int x = 0; x < width; x += 4) {
      const uint8_t* const part = block + y * stride + x;
      sum4 += HadamardSumOfDifference<4>(part, stride, zeros, 0);
      // True only where x and y are both multiples of 8, so one 8x8 transform is added for every
      // four 4x4 ones.
      if (((x | y) & 7) == 0) sum8 += HadamardSumOfDifference<8>(part, stride, zeros, 0);
      dc += h264_pixel_sad<4, 4>(part, stride, zeros, 0);
    }
  }
  return TwoWords(static_cast<uint32_t>(sum4 - dc) >> 1, static_cast<uint32_t>(sum8 - dc) >> 2);
}

}  // namespace

void h264_pixel_init(h264_pixel_function_t* table, CpuFeatures features) {
  *table = {};
  ForSizes([=]<h264_block_size size, int width, int height>() {
    table->sad[size] = h264_pixel_sad<width, height>;
    table->sad_aligned[size] = h264_pixel_sad<width, height>;
    table->satd[size] = h264_pixel_satd<width, height>;
    // The x3 and x4 arrays have seven slots, one less than the others, and 4x16 has no place in
    // them.
    if constexpr (size < PIXEL_4x16) {
      table->sad_x3[size] = CompareX3<h264_pixel_sad<width, height>>;
      table->sad_x4[size] = CompareX4<h264_pixel_sad<width, height>>;
      table->satd_x3[size] = CompareX3<h264_pixel_satd<width, height>>;
      table->satd_x4[size] = CompareX4<h264_pixel_satd<width, height>>;
    }
  });
  table->sa8d[PIXEL_16x16] = h264_pixel_sa8d<16>;
  table->sa8d[PIXEL_8x8] = h264_pixel_sa8d<8>;
  table->vsad = h264_pixel_vsad;
  table->var[PIXEL_16x16] = h264_pixel_var<16, 16>;
  table->var[PIXEL_8x16] = h264_pixel_var<8, 16>;
  table->var[PIXEL_8x8] = h264_pixel_var<8, 8>;
  table->var_diff[PIXEL_8x16] = h264_pixel_var_diff<16>;
  table->var_diff[PIXEL_8x8] = h264_pixel_var_diff<8>;
  table->hadamard_ac[PIXEL_16x16] = h264_pixel_hadamard_ac<16, 16>;
  table->hadamard_ac[PIXEL_16x8] = h264_pixel_hadamard_ac<16, 8>;
  table->hadamard_ac[PIXEL_8x16] = h264_pixel_hadamard_ac<8, 16>;
  table->hadamard_ac[PIXEL_8x8] = h264_pixel_hadamard_ac<8, 8>;
  h264_pixel_init_ssd_plain(table);
  h264_pixel_init_intra_plain(table);
  h264_pixel_init_ads_plain(table);
  // From here on the order matters: each step overwrites slots filled before it, so the widest
  // instructions the processor has must come last.
  if (features & kCpuSse2) h264_pixel_init_sse2(table);
  if (features & kCpuSsse3) h264_pixel_init_ssse3(table);
  if (features & kCpuAvx2) h264_pixel_init_avx2(table);
}

// Copies pointers out of the table, so it has to run after h264_pixel_init, and again after each
// further call of it, since that clears the selected slots.
void h264_pixel_select_metrics(h264_pixel_function_t* table, bool satd, bool satd_full_search) {
  for (int size = 0; size < 8; ++size) {
    // SATD has no form for aligned blocks, so with it both mbcmp arrays get the same kernel; with
    // SAD only mbcmp may rely on alignment.
    table->mbcmp[size] = satd ? table->satd[size] : table->sad_aligned[size];
    table->mbcmp_unaligned[size] = satd ? table->satd[size] : table->sad[size];
    table->fpelcmp[size] = satd_full_search ? table->satd[size] : table->sad[size];
  }
  for (int size = 0; size < 7; ++size) {
    table->fpelcmp_x3[size] = satd_full_search ? table->satd_x3[size] : table->sad_x3[size];
    table->fpelcmp_x4[size] = satd_full_search ? table->satd_x4[size] : table->sad_x4[size];
  }
  table->intra_mbcmp_x3_16x16 = satd ? table->intra_satd_x3_16x16 : table->intra_sad_x3_16x16;
  table->intra_mbcmp_x3_4x4 = satd ? table->intra_satd_x3_4x4 : table->intra_sad_x3_4x4;
  table->intra_mbcmp_x3_8x16c = satd ? table->intra_satd_x3_8x16c : table->intra_sad_x3_8x16c;
  table->intra_mbcmp_x3_8x8c = satd ? table->intra_satd_x3_8x8c : table->intra_sad_x3_8x8c;
  // For 8x8 luma the transformed cost is the one from 8x8 transforms, not 4x4 ones.
  table->intra_mbcmp_x3_8x8 = satd ? table->intra_sa8d_x3_8x8 : table->intra_sad_x3_8x8;
}

}  // namespace OrvanRTC
