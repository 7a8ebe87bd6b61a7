// Squared differences and structural similarity, of blocks and of whole planes.
#include <algorithm>
#include <utility>

#include "h264_encoder/kernels/pixel_plain.h"

namespace OrvanRTC {
namespace {

// Each block moves on by its own stride, so the two may lie in planes of different layout. The
// largest total, 256 samples at 255 * 255, is 16646400, so an int holds it for each size in the
// table.
template <int width, int height>
int h264_pixel_ssd(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2,
                   ptrdiff_t stride2) {
  int sum = 0;
  for (int y = 0; y < height; ++y, block1 += stride1, block2 += stride2) {
    for (int x = 0; x < width; ++x) {
      const int difference = block1[x] - block2[x];
      sum += difference * difference;
    }
  }
  return sum;
}

// Signs are kept while summing and dropped only at the end: differences of +3 and -3 cancel to 0.
// The result tells how far apart the block totals lie, not how alike the samples are.
int h264_pixel_asd8(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2,
                    ptrdiff_t stride2, int height) {
  int sum = 0;
  for (int y = 0; y < height; ++y, block1 += stride1, block2 += stride2) {
    for (int x = 0; x < 8; ++x) sum += block1[x] - block2[x];
  }
  return std::abs(sum);
}

// width counts pairs of samples, so a row has 2 * width bytes. The results are assigned, not added
// to what the caller had there.
void h264_pixel_ssd_nv12_core(const uint8_t* plane1, ptrdiff_t stride1, const uint8_t* plane2,
                              ptrdiff_t stride2, int width, int height, uint64_t* ssd_u,
                              uint64_t* ssd_v) {
  uint64_t sums[2] = {};
  for (int y = 0; y < height; ++y, plane1 += stride1, plane2 += stride2) {
    for (int x = 0; x < 2 * width; ++x) {
      const int difference = plane1[x] - plane2[x];
      // Even bytes go to the first sum, odd ones to the second. 66052 differences of 255 already
      // pass 32 bits, hence the 64-bit sums for whole planes.
      sums[x & 1] += difference * difference;
    }
  }
  *ssd_u = sums[0];
  *ssd_v = sums[1];
}

// Takes two neighbouring 4x4 blocks, so 8 samples are read in each of 4 rows. Raw sums are stored
// instead of a score because they can be added: h264_pixel_ssim_end4 joins those of four blocks
// into one window.
void h264_pixel_ssim_4x4x2_core(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2,
                                ptrdiff_t stride2, int32_t sums[2][4]) {
  for (int block = 0; block < 2; ++block) {
    int32_t sum1 = 0;
    int32_t sum2 = 0;
    int32_t squares = 0;
    int32_t products = 0;
    for (int y = 0; y < 4; ++y) {
      for (int x = 4 * block; x < 4 * block + 4; ++x) {
        const int a = block1[x + y * stride1];
        const int b = block2[x + y * stride2];
        sum1 += a;
        sum2 += b;
        squares += a * a + b * b;
        products += a * b;
      }
    }
    sums[block][0] = sum1;
    sums[block][1] = sum2;
    sums[block][2] = squares;
    sums[block][3] = products;
  }
}

// Similarity of one window of 8x8 samples.
float WindowSimilarity(int32_t sum1, int32_t sum2, int32_t squares, int32_t products) {
  // (0.01 * 255)^2 * 64 and (0.03 * 255)^2 * 64 * 63: they steady the quotient of dark, flat
  // blocks.
  constexpr int32_t c1 = 416;
  constexpr int32_t c2 = 235963;
  // For 64 samples, 64 * (sum of squares) - (sum)^2 is 64^2 times the variance, and the covariance
  // carries the same factor, so the two can be compared directly. 64 * squares is at most 64 * 128
  // * 65025 = 532684800, which fits 32 bits.
  const int32_t variances = 64 * squares - sum1 * sum1 - sum2 * sum2;
  const int32_t covariance = 64 * products - sum1 * sum2;
  // Equal windows have equal sums and variances of twice the covariance, so both products match
  // and the result is 1.
  return static_cast<float>(2 * sum1 * sum2 + c1) * static_cast<float>(2 * covariance + c2) /
         (static_cast<float>(sum1 * sum1 + sum2 * sum2 + c1) * static_cast<float>(variances + c2));
}

// Window i covers blocks i and i + 1 of both rows, so count windows read count + 1 entries from
// each array. The scores are summed, not averaged.
float h264_pixel_ssim_end4(const int32_t (*sums0)[4], const int32_t (*sums1)[4], int count) {
  float total = 0;
  for (int i = 0; i < count; ++i) {
    int32_t window[4];
    for (int k = 0; k < 4; ++k) {
      window[k] = sums0[i][k] + sums0[i + 1][k] + sums1[i][k] + sums1[i + 1][k];
    }
    total += WindowSimilarity(window[0], window[1], window[2], window[3]);
  }
  return total;
}

// The OR has its low four bits clear only if both values do, and then each row starts on a
// multiple of 16. A stride of 24 fails even with an aligned plane.
bool IsAligned16(const uint8_t* plane, ptrdiff_t stride) {
  return ((reinterpret_cast<uintptr_t>(plane) | static_cast<uintptr_t>(stride)) & 15) == 0;
}

}  // namespace

// Overwrites the entries whatever they hold, so it has to run before the functions that put faster
// kernels in the same places.
void h264_pixel_init_ssd_plain(h264_pixel_function_t* table) {
  table->ssd[PIXEL_16x16] = h264_pixel_ssd<16, 16>;
  table->ssd[PIXEL_16x8] = h264_pixel_ssd<16, 8>;
  table->ssd[PIXEL_8x16] = h264_pixel_ssd<8, 16>;
  table->ssd[PIXEL_8x8] = h264_pixel_ssd<8, 8>;
  table->ssd[PIXEL_8x4] = h264_pixel_ssd<8, 4>;
  table->ssd[PIXEL_4x8] = h264_pixel_ssd<4, 8>;
  table->ssd[PIXEL_4x4] = h264_pixel_ssd<4, 4>;
  table->ssd[PIXEL_4x16] = h264_pixel_ssd<4, 16>;
  table->asd8 = h264_pixel_asd8;
  table->ssd_nv12_core = h264_pixel_ssd_nv12_core;
  table->ssim_4x4x2_core = h264_pixel_ssim_4x4x2_core;
  table->ssim_end4 = h264_pixel_ssim_end4;
}

// Covers the plane with the largest kernels that fit and does the rest by sample. For 27x26,
// blocks cover 24x24: a band of 16 rows, then one of 8. Left are columns 24 to 26 of those rows
// and the whole of rows 24 and 25.
uint64_t h264_pixel_ssd_wxh(const h264_pixel_function_t* table, const uint8_t* plane1,
                            ptrdiff_t stride1, const uint8_t* plane2, ptrdiff_t stride2, int width,
                            int height) {
  // The 16x16 kernel is called only if both planes pass, so it sees aligned rows. Otherwise x
  // stays 0 and 8x16 blocks take the full block width.
  const bool aligned = IsAligned16(plane1, stride1) && IsAligned16(plane2, stride2);
  const int block_width = width & ~7;
  const int block_height = height & ~7;
  uint64_t total = 0;
  const auto add_block = [&](h264_block_size size, int x, int y) {
    total += static_cast<uint32_t>(
        table->ssd[size](plane1 + y * stride1 + x, stride1, plane2 + y * stride2 + x, stride2));
  };
  int y = 0;
  for (; y <= height - 16; y += 16) {
    int x = 0;
    if (aligned) {
      for (; x <= width - 16; x += 16) add_block(PIXEL_16x16, x, y);
    }
    for (; x < block_width; x += 8) add_block(PIXEL_8x16, x, y);
  }
  // Fewer than 16 rows are left here, so there is at most one band of 8.
  if (y < block_height) {
    for (int x = 0; x < block_width; x += 8) add_block(PIXEL_8x8, x, y);
  }
  for (y = 0; y < height; ++y) {
    for (int x = y < block_height ? block_width : 0; x < width; ++x) {
      const int difference = plane1[y * stride1 + x] - plane2[y * stride2 + x];
      total += difference * difference;
    }
  }
  return total;
}

void h264_pixel_ssd_nv12(const h264_pixel_function_t* table, const uint8_t* plane1,
                         ptrdiff_t stride1, const uint8_t* plane2, ptrdiff_t stride2, int width,
                         int height, uint64_t* ssd_u, uint64_t* ssd_v) {
  // The kernel from the table gets only multiples of 8 pairs. With 20 pairs it takes 16, and the
  // plain one takes the last 4, from byte 32 on.
  const int core_width = width & ~7;
  table->ssd_nv12_core(plane1, stride1, plane2, stride2, core_width, height, ssd_u, ssd_v);
  if (core_width == width) return;
  // The plain core assigns its results, so they need their own variables to be added to those of
  // the first part.
  uint64_t rest_u;
  uint64_t rest_v;
  h264_pixel_ssd_nv12_core(plane1 + 2 * core_width, stride1, plane2 + 2 * core_width, stride2,
                           width - core_width, height, &rest_u, &rest_v);
  *ssd_u += rest_u;
  *ssd_v += rest_v;
}

float h264_pixel_ssim_wxh(const h264_pixel_function_t* table, const uint8_t* plane1,
                          ptrdiff_t stride1, const uint8_t* plane2, ptrdiff_t stride2, int width,
                          int height, void* buffer, int* count) {
  const int blocks_wide = width / 4;
  const int blocks_high = height / 4;
  // Windows overlap: each row of blocks is summed once and serves the windows above and below it.
  auto* sums = static_cast<int32_t(*)[4]>(buffer);
  // The buffer holds two rows of blocks_wide + 3 entries, four int32_t each: 38 entries for a
  // width of 64. The spare ones matter when blocks_wide is odd, as the kernel writes entries in
  // pairs.
  auto* sums_above = sums + blocks_wide + 3;
  float total = 0;
  int summed = 0;
  for (int y = 1; y < blocks_high; ++y) {
    // Two rows are summed for y = 1, and one for each later y. The swap comes first, so the newest
    // row moves to sums_above and the older one is overwritten.
    for (; summed <= y; ++summed) {
      std::swap(sums, sums_above);
      for (int x = 0; x < blocks_wide; x += 2) {
        table->ssim_4x4x2_core(plane1 + 4 * (x + summed * stride1), stride1,
                               plane2 + 4 * (x + summed * stride2), stride2, sums + x);
      }
    }
    // A row has one window fewer than blocks: 8 blocks give 7 windows, done as 4 and 3.
    for (int x = 0; x < blocks_wide - 1; x += 4) {
      total += table->ssim_end4(sums + x, sums_above + x, std::min(4, blocks_wide - x - 1));
    }
  }
  *count = blocks_wide > 0 && blocks_high > 0 ? (blocks_high - 1) * (blocks_wide - 1) : 0;
  // This is the total over *count windows, not the mean. A plane with fewer than two blocks in
  // either direction gives 0 for both, so check the count before dividing.
  return total;
}

}  // namespace OrvanRTC
