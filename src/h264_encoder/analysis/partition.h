// Cache entries of a partition, by its size (PIXEL_...) and the 4x4 block at which it starts.
#ifndef H264_ENCODER_ANALYSIS_PARTITION_H_
#define H264_ENCODER_ANALYSIS_PARTITION_H_

#include <algorithm>
#include <cstdlib>

#include "h264_encoder/macroblock/macroblock_cache.h"

namespace OrvanRTC {

// Calls fill<width, height>(), in 4x4 blocks.
template <typename Fill>
void h264_for_size(int size, Fill fill) {
  switch (size) {
    case PIXEL_16x16:
      return fill.template operator()<4, 4>();
    case PIXEL_16x8:
      return fill.template operator()<4, 2>();
    case PIXEL_8x16:
      return fill.template operator()<2, 4>();
    case PIXEL_8x8:
      return fill.template operator()<2, 2>();
    case PIXEL_8x4:
      return fill.template operator()<2, 1>();
    case PIXEL_4x8:
      return fill.template operator()<1, 2>();
    default:
      return fill.template operator()<1, 1>();
  }
}

inline void h264_mb_cache_mv(h264_t* h, int size, int block, int list, const int16_t mv[2]) {
  h264_for_size(size, [&]<int width, int height>() {
    h264_macroblock_cache_mv<width, height>(h, h264_block_x[block], h264_block_y[block], list, mv);
  });
}

// How far the vector is from its prediction, as the next partitions want to know it.
inline void h264_mb_cache_mvd(h264_t* h, int size, int block, int list, const int16_t mv[2],
                              const int16_t mvp[2]) {
  constexpr int kLargestKept = 66;  // Beyond this no context depends on it.
  uint32_t mvd = 0;
  for (int i = 0; i < 2; ++i)
    mvd |= static_cast<uint32_t>(std::min(std::abs(mv[i] - mvp[i]), kLargestKept)) << (8 * i);
  h264_for_size(size, [&]<int width, int height>() {
    h264_macroblock_cache_mvd<width, height>(h, h264_block_x[block], h264_block_y[block], list,
                                             mvd);
  });
}

}  // namespace OrvanRTC

#endif  // H264_ENCODER_ANALYSIS_PARTITION_H_
