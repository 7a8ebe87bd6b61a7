// Half resolution of input frames.
#include "h264_encoder/kernels/mc.h"
#include "h264_encoder/kernels/simd.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

// The mean of each sample and its right neighbour: even places make one plane, odd ones the other.
void HalveRow(const uint8_t* row0, const uint8_t* row1, uint8_t* even, uint8_t* odd) {
  // Rows are averaged first, then neighbours, and each step rounds up. Columns of 0, 1 and 0, 0
  // give 1 and 0, then 1, although the exact mean is 0.25.
  const __m128i here = _mm_avg_epu8(Load16(row0), Load16(row1));
  // The shifted load makes each call read 17 bytes of both rows.
  const __m128i next = _mm_avg_epu8(Load16(row0 + 1), Load16(row1 + 1));
  const __m128i means = _mm_avg_epu8(here, next);
  const __m128i planes =
      _mm_packus_epi16(_mm_and_si128(means, _mm_set1_epi16(0xff)), _mm_srli_epi16(means, 8));
  Store8(even, planes);
  Store8(odd, _mm_unpackhi_epi64(planes, planes));
}

// The four outputs sample the same picture at different offsets: dst_h is one source sample to the
// right of dst0, dst_v one row down, dst_c both.
void FrameInitLowresCore(const uint8_t* src, uint8_t* dst0, uint8_t* dst_h, uint8_t* dst_v,
                         uint8_t* dst_c, ptrdiff_t src_stride, ptrdiff_t dst_stride, int width,
                         int height) {
  for (int y = 0; y < height; ++y) {
    const uint8_t* const row0 = src + 2 * y * src_stride;
    const uint8_t* const row1 = row0 + src_stride;
    const uint8_t* const row2 = row1 + src_stride;
    const ptrdiff_t to = y * dst_stride;
    // Output comes in whole groups of 8: a width of 20 writes 24 samples and reads 49 from each
    // source row. The last row also needs source row 2 * height.
    for (int x = 0; x < width; x += 8) {
      HalveRow(row0 + 2 * x, row1 + 2 * x, dst0 + to + x, dst_h + to + x);
      HalveRow(row1 + 2 * x, row2 + 2 * x, dst_v + to + x, dst_c + to + x);
    }
  }
}

}  // namespace

void h264_planes_init_sse2(h264_mc_functions_t* table) {
  table->frame_init_lowres_core = FrameInitLowresCore;
}

}  // namespace OrvanRTC
