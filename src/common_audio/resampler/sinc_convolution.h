// The inner loop of the sinc resampler: one output from 32 samples and two neighbouring kernels.
#ifndef COMMON_AUDIO_RESAMPLER_SINC_CONVOLUTION_H_
#define COMMON_AUDIO_RESAMPLER_SINC_CONVOLUTION_H_

namespace OrvanRTC {

constexpr int kSincTaps = 32;

// (1 - blend) * (input . kernel1) + blend * (input . kernel2). Kernels are 16-byte aligned.
using SincConvolution = float (*)(const float* input, const float* kernel1, const float* kernel2,
                                  double blend);

float ConvolvePlain(const float* input, const float* kernel1, const float* kernel2, double blend);
// The same bits, four taps at a time.
float ConvolveSse2(const float* input, const float* kernel1, const float* kernel2, double blend);

SincConvolution ChooseSincConvolution();

}  // namespace OrvanRTC

#endif  // COMMON_AUDIO_RESAMPLER_SINC_CONVOLUTION_H_
