// The inner loop of the sinc resampler: one output from 32 samples and two neighbouring kernels.
#ifndef COMMON_AUDIO_RESAMPLER_SINC_CONVOLUTION_H_
#define COMMON_AUDIO_RESAMPLER_SINC_CONVOLUTION_H_

#include "system_wrappers/cpu_info.h"

namespace OrvanRTC {

constexpr int kSincTaps = 32;

// (1 - blend) * (input . kernel1) + blend * (input . kernel2). Kernels are 16-byte aligned.
using SincConvolution = float (*)(const float* input, const float* kernel1, const float* kernel2,
                                  double blend);

struct SincTable {
  SincConvolution convolve;
};
void InitSinc(SincTable* table, CpuFeatures features);

}  // namespace OrvanRTC

#endif  // COMMON_AUDIO_RESAMPLER_SINC_CONVOLUTION_H_
