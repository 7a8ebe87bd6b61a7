// Plain block metrics, as the tables start with them and as the plain intra costs use them. Not for
// files with a processor flag of their own.
#ifndef H264_ENCODER_KERNELS_PIXEL_PLAIN_H_
#define H264_ENCODER_KERNELS_PIXEL_PLAIN_H_

#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include "h264_encoder/kernels/pixel.h"

namespace OrvanRTC {

template <int width, int height>
int h264_pixel_sad(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2,
                   ptrdiff_t stride2) {
  int sum = 0;
  for (int y = 0; y < height; ++y, block1 += stride1, block2 += stride2) {
    for (int x = 0; x < width; ++x) sum += std::abs(block1[x] - block2[x]);
  }
  return sum;
}

// Hadamard transform down the columns of an n x n block, in an order of its own.
template <int n>
void HadamardColumns(int32_t (&block)[n][n]) {
  for (int half = 1; half < n; half *= 2) {
    for (int y = 0; y < n; ++y) {
      if (y & half) continue;
      for (int x = 0; x < n; ++x) {
        const int32_t a = block[y][x];
        const int32_t b = block[y + half][x];
        block[y][x] = a + b;
        block[y + half][x] = a - b;
      }
    }
  }
}

// Sum of the magnitudes of the transformed block.
template <int n>
int HadamardSum(int32_t (&block)[n][n]) {
  HadamardColumns(block);
  int32_t turned[n][n];
  for (int y = 0; y < n; ++y) {
    for (int x = 0; x < n; ++x) turned[x][y] = block[y][x];
  }
  HadamardColumns(turned);
  int sum = 0;
  for (const auto& row : turned) {
    for (const int32_t value : row) sum += std::abs(value);
  }
  return sum;
}

template <int n>
int HadamardSumOfDifference(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2,
                            ptrdiff_t stride2) {
  int32_t difference[n][n];
  for (int y = 0; y < n; ++y, block1 += stride1, block2 += stride2) {
    for (int x = 0; x < n; ++x) difference[y][x] = block1[x] - block2[x];
  }
  return HadamardSum(difference);
}

// Sums of 4x4 transforms are even, so halving the total loses nothing.
template <int width, int height>
int h264_pixel_satd(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2,
                    ptrdiff_t stride2) {
  int sum = 0;
  for (int y = 0; y < height; y += 4) {
    for (int x = 0; x < width; x += 4) {
      sum += HadamardSumOfDifference<4>(block1 + y * stride1 + x, stride1, block2 + y * stride2 + x,
                                        stride2);
    }
  }
  return sum >> 1;
}

template <int size>
int h264_pixel_sa8d(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2,
                    ptrdiff_t stride2) {
  int sum = 0;
  for (int y = 0; y < size; y += 8) {
    for (int x = 0; x < size; x += 8) {
      sum += HadamardSumOfDifference<8>(block1 + y * stride1 + x, stride1, block2 + y * stride2 + x,
                                        stride2);
    }
  }
  return (sum + 2) >> 2;
}

// Parts of the pixel table, each in a file of its own.
void h264_pixel_init_ssd_plain(h264_pixel_function_t* table);
void h264_pixel_init_intra_plain(h264_pixel_function_t* table);
void h264_pixel_init_ads_plain(h264_pixel_function_t* table);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_PIXEL_PLAIN_H_
