// The searches and denoising filters in the kernel table, which vp8_common leaves to the encoder.
#ifndef VP8_ENCODER_SEARCH_ENCODER_KERNELS_H_
#define VP8_ENCODER_SEARCH_ENCODER_KERNELS_H_

#include "system_wrappers/cpu_info.h"
#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

void vp8_init_encoder_kernels(vp8_kernel_table* table, CpuFeatures features);
// The process's table, once, after vp8_rtcd.
void vp8_encoder_rtcd();
void vp8_init_variance_sets(vp8_comp* cpi);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_SEARCH_ENCODER_KERNELS_H_
