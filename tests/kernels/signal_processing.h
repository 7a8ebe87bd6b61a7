/*
 * Lists fixed-point kernels for vectors: extremes, scaled sums, correlation, downsampling and the
 * real FFT, out of the table that InitSpl fills. All of them name kCpuPlain, so the test demands
 * the same function for every feature set, and what remains to check is that the plain one does
 * not write beside its memory. Where sizes vary, the lambdas draw them first, because the blocks
 * are measured by them.
 */
#include "common_audio/signal_processing/routine_table.h"
#include "tests/kernels/kernel_subject.h"

namespace OrvanRTC {
namespace {

void ListKernels(KernelSubject& subject) {
  // Sample follows from the kernel's own type, int16_t or int32_t, so one lambda serves all six.
  // The length starts at 1, since an empty vector has no extreme.
  const auto vector = []<typename Sample>(Sample (*extreme)(const Sample*, int), KernelRun& run) {
    const int length = run.Number(1, 480);
    run.Call(extreme, run.Random<Sample>(length), length);
  };
  subject.Add("max_abs_w16", InitSpl, &SplTable::max_abs_w16, kCpuPlain, vector);
  subject.Add("max_abs_w32", InitSpl, &SplTable::max_abs_w32, kCpuPlain, vector);
  subject.Add("max_w16", InitSpl, &SplTable::max_w16, kCpuPlain, vector);
  subject.Add("max_w32", InitSpl, &SplTable::max_w32, kCpuPlain, vector);
  subject.Add("min_w16", InitSpl, &SplTable::min_w16, kCpuPlain, vector);
  subject.Add("min_w32", InitSpl, &SplTable::min_w32, kCpuPlain, vector);
  subject.Add(
      "scale_and_add_vectors_with_round", InitSpl, &SplTable::scale_and_add_vectors_with_round,
      kCpuPlain, [](auto scale_and_add, KernelRun& run) {
        const int length = run.Number(1, 480);
        const auto* scales = run.Random<int16_t>(2);
        run.Call(scale_and_add, run.Random<int16_t>(length), scales[0], run.Random<int16_t>(length),
                 scales[1], run.Number(0, 31), run.Room<int16_t>(length), length);
      });
  // As large as the jitter buffer's searches.
  subject.Add("cross_correlation", InitSpl, &SplTable::cross_correlation, kCpuPlain,
              [](auto correlate, KernelRun& run) {
                const int samples = run.Number(1, 60);
                const int lags = run.Number(1, 60);
                // The last lag starts at lags - 1 and still needs `samples` numbers: 60 and 60
                // take 119.
                run.Call(correlate, run.Room<int32_t>(lags), run.Random<int16_t>(samples),
                         run.Random<int16_t>(samples + lags - 1), samples, lags, run.Number(0, 15),
                         1);
              });
  subject.Add("downsample_fast", InitSpl, &SplTable::downsample_fast, kCpuPlain,
              [](auto downsample, KernelRun& run) {
                const int taps = run.Number(1, 7);
                const int factor = run.Number(2, 12);
                const int length = run.Number(1, 40);
                // Results lie `factor` apart, and each looks back over taps - 1 earlier numbers.
                // Factor 2, length 3 and 4 taps need 5 + 3 = 8; the pointer below skips the 3, and
                // the 5 is passed as the length.
                const int needed = factor * (length - 1) + 1 + taps - 1;
                run.Call(downsample, run.Random<int16_t>(needed) + taps - 1, needed - taps + 1,
                         run.Room<int16_t>(length), length, run.Random<int16_t>(taps), taps, factor,
                         0);
              });
  const auto transform = [](auto fft, KernelRun& run) {
    constexpr int kOrder = 7;
    // 128 real samples have a spectrum of 65 complex numbers, which is 130 values. Input and
    // output both get this size, so the lambda fits either direction.
    constexpr int kNumbers = (1 << kOrder) + 2;
    static const SplRealFft* const plan = portable::RealFftCreate(kOrder);
    run.Call(fft, plan, run.Random<int16_t>(kNumbers), run.Room<int16_t>(kNumbers));
  };
  subject.Add("real_fft_forward", InitSpl, &SplTable::real_fft_forward, kCpuPlain, transform);
  subject.Add("real_fft_inverse", InitSpl, &SplTable::real_fft_inverse, kCpuPlain, transform);
}

}  // namespace
}  // namespace OrvanRTC
