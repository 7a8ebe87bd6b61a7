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

// Hadamard transform of n values that lie `step` apart, in an order of its own.
template <int n>
void HadamardLine(int32_t* values, int step) {
  for (int half = 1; half < n; half *= 2) {
    for (int first = 0; first < n; first += 2 * half) {
      for (int i = first; i < first + half; ++i) {
        const int32_t a = values[i * step];
        const int32_t b = values[(i + half) * step];
        values[i * step] = a + b;
        values[(i + half) * step] = a - b;
      }
    }
  }
}

// Sum of the magnitudes of the transformed n x n block.
template <int n>
int HadamardSum(int32_t (&block)[n * n]) {
  for (int i = 0; i < n; ++i) HadamardLine<n>(block + i * n, 1);
  for (int i = 0; i < n; ++i) HadamardLine<n>(block + i, n);
  int sum = 0;
  for (const int32_t value : block) sum += std::abs(value);
  return sum;
}

template <int n>
int HadamardSumOfDifference(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2,
                            ptrdiff_t stride2) {
  int32_t difference[n * n];
  for (int y = 0; y < n; ++y, block1 += stride1, block2 += stride2) {
    for (int x = 0; x < n; ++x) difference[y * n + x] = block1[x] - block2[x];
  }
  return HadamardSum<n>(difference);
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
