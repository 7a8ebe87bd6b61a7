// Improves quantised coefficients by what they cost and what they save.
#ifndef VP8_ENCODER_MACROBLOCK_TRELLIS_H_
#define VP8_ENCODER_MACROBLOCK_TRELLIS_H_

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

// The whole macroblock, its luma with the second-order block, its chroma. The entropy contexts
// stay.
void vp8_optimize_mb(vp8_macroblock* x);
void vp8_optimize_mby(vp8_macroblock* x);
void vp8_optimize_mbuv(vp8_macroblock* x);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_MACROBLOCK_TRELLIS_H_
