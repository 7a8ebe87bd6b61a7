// Costs of three intra predictions with any fast metric. Vertical and DC predictions repeat one
// row, which a stride of 0 says without writing them out; only the horizontal one is built.
#ifndef H264_ENCODER_KERNELS_INTRA_COST_SIMD_H_
#define H264_ENCODER_KERNELS_INTRA_COST_SIMD_H_

#include "h264_encoder/kernels/pixel.h"
#include "h264_encoder/kernels/simd.h"

namespace OrvanRTC {
namespace {  // See simd.h.

inline __m128i RepeatByte(int value) { return _mm_set1_epi8(static_cast<char>(value)); }

inline int SumOf8Samples(const uint8_t* p) {
  return _mm_cvtsi128_si32(_mm_sad_epu8(Load8(p), _mm_setzero_si128()));
}

// The samples left of the block, each repeated along its row; step leads from one to the next.
template <int height>
struct HorizontalPrediction {
  HorizontalPrediction(const uint8_t* left, ptrdiff_t step) {
    for (int y = 0; y < height; ++y) {
      sum += left[y * step];
      Store16(rows + 16 * y, RepeatByte(left[y * step]));
    }
  }
  int sum = 0;
  alignas(16) uint8_t rows[16 * height];
};

template <h264_pixel_cmp_t metric>
int CostOfFlat(const uint8_t* fenc, int value) {
  alignas(16) uint8_t row[16];
  Store16(row, RepeatByte(value));
  return metric(fenc, FENC_STRIDE, row, 0);
}

template <h264_pixel_cmp_t metric, int size>
void IntraX3(const uint8_t* fenc, uint8_t* fdec, int32_t costs[3]) {
  const uint8_t* const above = fdec - FDEC_STRIDE;
  const HorizontalPrediction<size> left(fdec - 1, FDEC_STRIDE);
  int sum = left.sum;
  if constexpr (size == 16) {
    sum += SumOf8Samples(above) + SumOf8Samples(above + 8);
  } else {
    sum += above[0] + above[1] + above[2] + above[3];
  }
  costs[0] = metric(fenc, FENC_STRIDE, above, 0);
  costs[1] = metric(fenc, FENC_STRIDE, left.rows, 16);
  costs[2] = CostOfFlat<metric>(fenc, (sum + size) / (2 * size));
}

template <h264_pixel_cmp_t metric>
void IntraX3From8x8Edge(const uint8_t* fenc, const uint8_t* edge, int32_t costs[3]) {
  const HorizontalPrediction<8> left(edge + 14, -1);
  const uint8_t* const above = edge + 16;
  costs[0] = metric(fenc, FENC_STRIDE, above, 0);
  costs[1] = metric(fenc, FENC_STRIDE, left.rows, 16);
  costs[2] = CostOfFlat<metric>(fenc, (left.sum + SumOf8Samples(above) + 8) >> 4);
}

// DC of chroma: each 4x4 block from the sides that it is closest to.
template <h264_pixel_cmp_t metric8x8, h264_pixel_cmp_t metric8x4>
void IntraX3Chroma(const uint8_t* fenc, uint8_t* fdec, int32_t costs[3]) {
  const uint8_t* const above = fdec - FDEC_STRIDE;
  const HorizontalPrediction<8> left(fdec - 1, FDEC_STRIDE);
  const int above0 = above[0] + above[1] + above[2] + above[3];
  const int above1 = above[4] + above[5] + above[6] + above[7];
  const int left0 = left.rows[0] + left.rows[16] + left.rows[32] + left.rows[48];
  const int left1 = left.sum - left0;
  alignas(16) uint8_t dc[16];
  const __m128i upper =
      _mm_unpacklo_epi32(RepeatByte((above0 + left0 + 4) >> 3), RepeatByte((above1 + 2) >> 2));
  const __m128i lower =
      _mm_unpacklo_epi32(RepeatByte((left1 + 2) >> 2), RepeatByte((above1 + left1 + 4) >> 3));
  Store16(dc, _mm_unpacklo_epi64(upper, lower));
  costs[0] = metric8x4(fenc, FENC_STRIDE, dc, 0) +
             metric8x4(fenc + 4 * FENC_STRIDE, FENC_STRIDE, dc + 8, 0);
  costs[1] = metric8x8(fenc, FENC_STRIDE, left.rows, 16);
  costs[2] = metric8x8(fenc, FENC_STRIDE, above, 0);
}

}  // namespace
}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_INTRA_COST_SIMD_H_
