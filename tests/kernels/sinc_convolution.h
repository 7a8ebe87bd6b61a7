/*
 * Lists the convolution of the resampler, which gets kSincTaps samples, two kernels and a share
 * from 0 to 1.
 */
#include "common_audio/resampler/sinc_convolution.h"
#include "tests/kernels/kernel_subject.h"

namespace OrvanRTC {
namespace {

void ListKernels(KernelSubject& subject) {
  subject.Add("convolve", InitSinc, &SincTable::convolve, kCpuSse2,
              [](auto convolve, KernelRun& run) {
                const auto* input = run.Random<float>(kSincTaps, -32768, 32767);
                // One block, so that the second kernel follows the first; the input has no such
                // alignment.
                const auto* kernels = run.Random<float>(2 * kSincTaps, -1, 1, 16);
                run.Call(convolve, input, kernels, kernels + kSincTaps, run.Number(0, 32) / 32.0);
              });
}

}  // namespace
}  // namespace OrvanRTC
