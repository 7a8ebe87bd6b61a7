/*
 * Ties the 25 block records of a macroblock to their slices of its arrays and to their places in
 * the destination planes. The pointers lead into the same object, so a copy needs them set anew,
 * and the offsets must be worked out again when the strides of `dst` change.
 */
#include "vp8/common/vp8_macroblockd.h"

namespace OrvanRTC {

void vp8_setup_block_dptrs(vp8_macroblockd* xd) {
  for (int i = 0; i < 25; ++i) {
    vp8_blockd& block = xd->block[i];
    block.qcoeff = xd->qcoeff + 16 * i;
    block.dqcoeff = xd->dqcoeff + 16 * i;
    block.eob = xd->eobs + i;
    block.dequant = i < 16 ? xd->dequant_y1 : i < 24 ? xd->dequant_uv : xd->dequant_y2;
    if (i < 16) {
      block.predictor = xd->predictor + (i / 4) * 4 * 16 + (i % 4) * 4;
    } else if (i < 24) {
      const int plane = (i - 16) / 4;
      // Block 23 is in plane 1, second row, second column: 256 + 64 + 32 + 4 = 356.
      block.predictor = xd->predictor + 256 + plane * 64 + (i % 4 / 2) * 4 * 8 + (i % 2) * 4;
    } else {
      block.predictor = nullptr;  // the second-order block is not predicted
    }
  }
}

void vp8_build_block_doffsets(vp8_macroblockd* xd) {
  for (int i = 0; i < 16; ++i) {
    xd->block[i].offset = (i / 4) * 4 * xd->dst.y_stride + (i % 4) * 4;
  }
  for (int i = 16; i < 24; ++i) {
    xd->block[i].offset = (i % 4 / 2) * 4 * xd->dst.uv_stride + (i % 2) * 4;
  }
}

}  // namespace OrvanRTC
