// Measures the noise of the source and switches the temporal denoiser by it.
#ifndef VP8_ENCODER_CONTROL_DENOISER_MODE_H_
#define VP8_ENCODER_CONTROL_DENOISER_MODE_H_

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

void vp8_adaptive_denoiser_mode(vp8_comp* cpi);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_CONTROL_DENOISER_MODE_H_
