// The four blocks of a larger one.
#ifndef H264_ENCODER_KERNELS_QUADRANTS_H_
#define H264_ENCODER_KERNELS_QUADRANTS_H_

#include "h264_encoder/kernels/block.h"

namespace OrvanRTC {

// Calls block(index, offset in the source, offset in the reconstruction), row by row.
template <int size, typename Block>
void ForQuadrants(const Block& block) {
  for (int i = 0; i < 4; ++i) {
    const int x = size * (i & 1);
    const int y = size * (i >> 1);
    block(i, y * FENC_STRIDE + x, y * FDEC_STRIDE + x);
  }
}

}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_QUADRANTS_H_
