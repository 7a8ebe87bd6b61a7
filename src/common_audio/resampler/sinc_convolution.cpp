/*
 * Computes one output sample by blending two 32-tap dot products over the same input. InitSinc
 * puts the plain or the SSE2 routine into the table, and callers go through that pointer. Both
 * routines add their four partial sums in the same order, since float addition gives different
 * bits in another order.
 */
#include "common_audio/resampler/sinc_convolution.h"

#if defined(__SSE2__)
#include <emmintrin.h>
#endif

namespace OrvanRTC {
namespace {

// Tap i goes into sum i mod 4, so that four taps at a time give the same bits.
float Sum(const float (&sums)[4]) { return (sums[0] + sums[2]) + (sums[1] + sums[3]); }

float Blend(float sum1, float sum2, double blend) {
  return static_cast<float>(1 - blend) * sum1 + static_cast<float>(blend) * sum2;
}

float ConvolvePlain(const float* input, const float* kernel1, const float* kernel2, double blend) {
  float sums1[4] = {};
  float sums2[4] = {};
  for (int i = 0; i < kSincTaps; ++i) {
    sums1[i % 4] += input[i] * kernel1[i];
    sums2[i % 4] += input[i] * kernel2[i];
  }
  return Blend(Sum(sums1), Sum(sums2), blend);
}

#if defined(__SSE2__)
float ConvolveSse2(const float* input, const float* kernel1, const float* kernel2, double blend) {
  __m128 sums1 = _mm_setzero_ps();
  __m128 sums2 = _mm_setzero_ps();
  for (int i = 0; i < kSincTaps; i += 4) {
    // The input start moves by single samples, so this load must allow any alignment; _mm_load_ps
    // requires the kernels to be 16-byte aligned.
    const __m128 samples = _mm_loadu_ps(input + i);
    sums1 = _mm_add_ps(sums1, _mm_mul_ps(samples, _mm_load_ps(kernel1 + i)));
    sums2 = _mm_add_ps(sums2, _mm_mul_ps(samples, _mm_load_ps(kernel2 + i)));
  }
  // (0 + 2), (1 + 3) of both sums, side by side.
  const __m128 pairs = _mm_add_ps(_mm_movelh_ps(sums1, sums2), _mm_movehl_ps(sums2, sums1));
  // Lane 0 now holds the total for kernel1 and lane 2 the one for kernel2.
  const __m128 totals = _mm_add_ps(pairs, _mm_shuffle_ps(pairs, pairs, _MM_SHUFFLE(3, 3, 1, 1)));
  return Blend(_mm_cvtss_f32(totals), _mm_cvtss_f32(_mm_movehl_ps(totals, totals)), blend);
}
#endif

}  // namespace

void InitSinc(SincTable* table, CpuFeatures features) {
  table->convolve = ConvolvePlain;
#if defined(__SSE2__)
  if ((features & kCpuSse2) != 0) table->convolve = ConvolveSse2;
#endif
}

}  // namespace OrvanRTC
