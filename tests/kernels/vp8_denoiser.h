// The filters of the VP8 encoder's temporal denoiser.
#include <algorithm>

#include "tests/kernels/kernel_subject.h"
#include "vp8/encoder/search/encoder_kernels.h"

namespace OrvanRTC {
namespace {

void ListKernels(KernelSubject& subject) {
  // The inner lambda is stored and runs after this one is gone, so it must take `size` by copy.
  const auto add = [&](const char* name, auto kernel, int size) {
    subject.Add(name, vp8_init_encoder_kernels, kernel, kCpuSse2, [=](auto filter, KernelRun& run) {
      const int mc_stride = run.Number(size, 40), average_stride = run.Number(size, 40);
      const int signal_stride = run.Number(size, 40);
      auto* const past = run.Random<uint8_t>(mc_stride * size);
      auto* const average = run.Random<uint8_t>(average_stride * size);
      auto* const signal = run.Random<uint8_t>(signal_stride * size);
      // Mostly noise around the past, to one side or the other.
      const int reach = run.Number(0, 40), shift = run.Number(-4, 4);
      for (int row = 0; row < size; ++row) {
        for (int x = 0; x < size; ++x) {
          // Turns a random byte into a distance from the past: with reach 40 and shift 4, 0 gives
          // -16 and 255 gives 23. Without the clamp, 250 + 23 would wrap to 17 in a byte. The gaps
          // between rows stay random.
          const int other = signal[row * signal_stride + x] * reach / 256 - reach / 2 + shift;
          signal[row * signal_stride + x] =
              static_cast<uint8_t>(std::clamp(past[row * mc_stride + x] + other, 0, 255));
        }
      }
      run.Call(filter, past, mc_stride, average, average_stride, signal, signal_stride,
               static_cast<uint32_t>(run.Number(0, 50)), run.Number(0, 1));
    });
  };
  // A macroblock has 16x16 samples of luma and 8x8 in each chroma plane.
  add("denoiser_filter", &vp8_kernel_table::denoiser_filter, 16);
  add("denoiser_filter_uv", &vp8_kernel_table::denoiser_filter_uv, 8);
}

}  // namespace
}  // namespace OrvanRTC
