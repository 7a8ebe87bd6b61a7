// Codes the macroblocks of a frame.
#ifndef VP8_ENCODER_MACROBLOCK_ENCODE_FRAME_H_
#define VP8_ENCODER_MACROBLOCK_ENCODE_FRAME_H_

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

// Into the new frame buffer and the token lists; leaves the frame's statistics in cpi->mb.
void vp8_encode_frame(vp8_comp* cpi);

// One row, on any thread that has a record of its own.
void vp8_encode_mb_row(vp8_comp* cpi, vp8_macroblock* x, int mb_row);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_MACROBLOCK_ENCODE_FRAME_H_
