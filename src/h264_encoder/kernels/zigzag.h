// Coefficients in the order in which they are coded.
#ifndef H264_ENCODER_KERNELS_ZIGZAG_H_
#define H264_ENCODER_KERNELS_ZIGZAG_H_

#include <cstdint>

#include "h264_encoder/kernels/block.h"
#include "system_wrappers/cpu_info.h"

namespace OrvanRTC {

// Level and coefficient arrays are aligned to 32 bytes.
struct h264_zigzag_function_t {
  void (*scan_8x8)(int16_t level[64], const int16_t dct[64]);
  void (*scan_4x4)(int16_t level[16], const int16_t dct[16]);
  // Without a transform: the residual itself in scan order, and fenc copied to fdec. Non-zero when
  // a level is; the AC form keeps the first residual apart and does not count it.
  int (*sub_scan_8x8)(int16_t level[64], const uint8_t* fenc, uint8_t* fdec);
  int (*sub_scan_4x4)(int16_t level[16], const uint8_t* fenc, uint8_t* fdec);
  int (*sub_scan_4x4ac)(int16_t level[16], const uint8_t* fenc, uint8_t* fdec, int16_t* dc);
  // Four lists of every fourth level; their flags go to nnz 0, 1, 8 and 9.
  void (*interleave_8x8_cavlc)(int16_t dst[64], const int16_t src[64], uint8_t* nnz);
};

void h264_zigzag_init(h264_zigzag_function_t* table, CpuFeatures features);

// Coefficient at each place of the scan.
extern const uint8_t h264_zigzag_scan4[16];
extern const uint8_t h264_zigzag_scan8[64];

}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_ZIGZAG_H_
