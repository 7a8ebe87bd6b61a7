// Prediction between samples with vector instructions. Passes for an offset of 0 are left out.
#ifndef VP8_KERNELS_INTERPOLATION_SIMD_H_
#define VP8_KERNELS_INTERPOLATION_SIMD_H_

#include "common/simd.h"

namespace OrvanRTC {
namespace {  // Each file gets its own copy, made for its own instructions.

// From sums of products with taps to samples.
[[maybe_unused]] inline __m128i RoundedSamples(__m128i sums) {
  sums = _mm_srai_epi16(_mm_adds_epi16(sums, _mm_set1_epi16(64)), 7);
  return _mm_packus_epi16(sums, sums);
}

template <int width>
void StoreSamples(uint8_t* dst, __m128i samples) {
  if constexpr (width == 4) {
    Store4(dst, samples);
  } else {
    Store8(dst, samples);
  }
}

template <int width, int height>
void CopyBlock(const uint8_t* source, int source_stride, uint8_t* dst, int dst_stride) {
  for (int row = 0; row < height; ++row, source += source_stride, dst += dst_stride) {
    if constexpr (width == 16) {
      Store16(dst, Load16(source));
    } else {
      StoreSamples<width>(dst, width == 4 ? Load4(source) : Load8(source));
    }
  }
}

// `filter` makes eight sums from the place of the first of them.
template <int width, typename Filter>
void FilterRows(const Filter& filter, const uint8_t* source, int source_stride, uint8_t* dst,
                int dst_stride, int rows) {
  for (int row = 0; row < rows; ++row, source += source_stride, dst += dst_stride) {
    for (int x = 0; x < width; x += 8) {
      StoreSamples<width>(dst + x, RoundedSamples(filter(source + x)));
    }
  }
}

// `Taps` is made from an offset; its Across and Down make eight sums each. It reaches `before` rows
// above and `after` below the block.
template <typename Taps, int before, int after, int width, int height>
void PredictBetween(const uint8_t* source, int source_stride, int xoffset, int yoffset,
                    uint8_t* dst, int dst_stride) {
  if (xoffset == 0 && yoffset == 0) {
    CopyBlock<width, height>(source, source_stride, dst, dst_stride);
    return;
  }
  const Taps across(xoffset);
  const auto filter_across = [&](const uint8_t* at) { return across.Across(at); };
  if (yoffset == 0) {
    FilterRows<width>(filter_across, source, source_stride, dst, dst_stride, height);
    return;
  }
  constexpr int kStride = 16;
  alignas(16) uint8_t rows[(height + before + after) * kStride];
  if (xoffset != 0) {
    FilterRows<width>(filter_across, source - before * source_stride, source_stride, rows, kStride,
                      height + before + after);
    source = rows + before * kStride;
    source_stride = kStride;
  }
  const Taps down(yoffset);
  FilterRows<width>([&](const uint8_t* at) { return down.Down(at, source_stride); }, source,
                    source_stride, dst, dst_stride, height);
}

}  // namespace
}  // namespace OrvanRTC

#endif  // VP8_KERNELS_INTERPOLATION_SIMD_H_
