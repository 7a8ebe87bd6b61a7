// Codes the background better bit by bit: each frame, other macroblocks get a finer quantiser.
#ifndef VP8_ENCODER_CONTROL_CYCLIC_REFRESH_H_
#define VP8_ENCODER_CONTROL_CYCLIC_REFRESH_H_

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

// `q` is the frame's quantiser index. Layers above the first get no segments.
void vp8_cyclic_background_refresh(vp8_comp* cpi, int q);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_CONTROL_CYCLIC_REFRESH_H_
