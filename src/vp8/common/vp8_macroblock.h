// The part of the encoder's macroblock that the kernels work on.
#ifndef VP8_COMMON_VP8_MACROBLOCK_H_
#define VP8_COMMON_VP8_MACROBLOCK_H_

#include <cstdint>

#include "vp8/common/vp8_macroblockd.h"

namespace OrvanRTC {

// One 4x4 block. The tables hold 16 values in raster order.
struct vp8_block {
  int16_t* src_diff;  // residual
  int16_t* coeff;
  const int16_t* quant;
  const int16_t* quant_fast;
  const int16_t* quant_shift;  // multipliers, 2^(16 - shift)
  const int16_t* zbin;
  const int16_t* zrun_zbin_boost;  // by the length of the present run of zeros
  const int16_t* round;
  int16_t zbin_extra;  // on top of every zero bin

  uint8_t** base_src;  // plane of the source frame
  int32_t src;         // the block's offset in it
  int32_t src_stride;
};

// The encoder's vp8_macroblock derives from it.
struct alignas(32) vp8_macroblock_base {
  // 16 luma blocks, 4 of U, 4 of V, the second-order one. Residuals have whole rows: 16 luma
  // values, from 256 on 8 of U, from 320 on 8 of V; coefficients follow block by block.
  alignas(32) int16_t src_diff[400];
  alignas(32) int16_t coeff[400];
  vp8_block block[25];
  vp8_macroblockd xd;
};

}  // namespace OrvanRTC

#endif  // VP8_COMMON_VP8_MACROBLOCK_H_
