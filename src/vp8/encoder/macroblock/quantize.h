// Quantiser set-up of frames and macroblocks.
#ifndef VP8_ENCODER_MACROBLOCK_QUANTIZE_H_
#define VP8_ENCODER_MACROBLOCK_QUANTIZE_H_

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

void vp8_init_quantizer_tables(vp8_comp* cpi);
// The frame's quantiser index, at most ten steps from that of the frame before.
void vp8_set_quantizer(vp8_comp* cpi, int q);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_MACROBLOCK_QUANTIZE_H_
