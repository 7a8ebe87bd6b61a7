// Types of macroblocks in B pictures, as the stream numbers them.
#ifndef H264_ENCODER_STREAM_B_TYPES_H_
#define H264_ENCODER_STREAM_B_TYPES_H_

#include "h264_encoder/common/macroblock.h"

namespace OrvanRTC {

constexpr int H264_B_8x8_NUMBER = 22;

// Not for intra macroblocks.
constexpr int h264_b_type_number(int type, int partition) {
  // Of two halves, side by side: one more.
  constexpr int kHalves[9] = {4, 8, 12, 10, 6, 14, 16, 18, 20};
  if (type == B_DIRECT) return 0;
  if (type == B_8x8) return H264_B_8x8_NUMBER;
  if (partition == D_16x16) return type == B_L0_L0 ? 1 : type == B_L1_L1 ? 2 : 3;
  return kHalves[type - B_L0_L0] + (partition == D_8x16);
}

constexpr int h264_b_sub_type_number(int sub_partition) {
  return sub_partition == D_DIRECT_8x8 ? 0 : 1 + (sub_partition >> 2);
}

// Whether the first or second half of a macroblock, or an 8x8 block, uses a list.
constexpr bool h264_b_half_uses(int type, int half, int list) {
  const int direction = half ? (type - B_L0_L0) % 3 : (type - B_L0_L0) / 3;
  return direction == list || direction == 2;
}
constexpr bool h264_b_block_uses(int sub_partition, int list) {
  return sub_partition == D_BI_8x8 || sub_partition == (list ? D_L1_8x8 : D_L0_8x8);
}

}  // namespace OrvanRTC

#endif  // H264_ENCODER_STREAM_B_TYPES_H_
