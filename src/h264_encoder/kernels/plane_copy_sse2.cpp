// Chroma planes joined, parted and swapped, 16 samples at once; what is left of a row goes one by
// one, so nothing beside the rows is touched.
#include "h264_encoder/kernels/mc.h"
#include "h264_encoder/kernels/simd.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

// Rearranges interleaved chroma with SSE2 and replaces three entries of the function table. Each
// function has a vector loop followed by a scalar loop that continues from the same x, and both
// give the same result per sample. Loads and stores go through Load16 and Store16, and source and
// destination must not overlap.
void Swap(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride, int width,
          int height) {
  for (int y = 0; y < height; ++y, dst += dst_stride, src += src_stride) {
    int x = 0;
    // A step covers 8 pairs. With a width of 11, a row has 22 bytes: one step takes 16 and the
    // loop below swaps the last 3 pairs.
    for (; x <= 2 * width - 16; x += 16) {
      const __m128i pairs = Load16(src + x);
      Store16(dst + x, _mm_or_si128(_mm_slli_epi16(pairs, 8), _mm_srli_epi16(pairs, 8)));
    }
    for (; x < 2 * width; x += 2) {
      dst[x] = src[x + 1];
      dst[x + 1] = src[x];
    }
  }
}

void Interleave(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src_u, ptrdiff_t stride_u,
                const uint8_t* src_v, ptrdiff_t stride_v, int width, int height) {
  for (int y = 0; y < height; ++y, dst += dst_stride, src_u += stride_u, src_v += stride_v) {
    int x = 0;
    // The bound is signed, so a width below 16 makes it negative and leaves the whole row to the
    // scalar loop.
    for (; x <= width - 16; x += 16) {
      const __m128i u = Load16(src_u + x);
      const __m128i v = Load16(src_v + x);
      Store16(dst + 2 * x, _mm_unpacklo_epi8(u, v));
      Store16(dst + 2 * x + 16, _mm_unpackhi_epi8(u, v));
    }
    for (; x < width; ++x) {
      dst[2 * x] = src_u[x];
      dst[2 * x + 1] = src_v[x];
    }
  }
}

void Deinterleave(uint8_t* dst_u, ptrdiff_t stride_u, uint8_t* dst_v, ptrdiff_t stride_v,
                  const uint8_t* src, ptrdiff_t src_stride, int width, int height) {
  // The mask clears the second sample of each pair before packing, which clamps words to 0 to 255.
  // Unmasked, the pair 5, 1 would be the word 261 and come out as 255 instead of 5.
  const __m128i low = _mm_set1_epi16(0xff);
  for (int y = 0; y < height; ++y, dst_u += stride_u, dst_v += stride_v, src += src_stride) {
    int x = 0;
    for (; x <= width - 16; x += 16) {
      const __m128i first = Load16(src + 2 * x);
      const __m128i second = Load16(src + 2 * x + 16);
      Store16(dst_u + x, _mm_packus_epi16(_mm_and_si128(first, low), _mm_and_si128(second, low)));
      Store16(dst_v + x, _mm_packus_epi16(_mm_srli_epi16(first, 8), _mm_srli_epi16(second, 8)));
    }
    for (; x < width; ++x) {
      dst_u[x] = src[2 * x];
      dst_v[x] = src[2 * x + 1];
    }
  }
}

}  // namespace

// The other copy entries keep what the table already holds.
void h264_copies_init_sse2(h264_mc_functions_t* table) {
  table->plane_copy_swap = Swap;
  table->plane_copy_interleave = Interleave;
  table->plane_copy_deinterleave = Deinterleave;
}

}  // namespace OrvanRTC
