// Half-sample planes and block sums of a reference frame.
#include <algorithm>

#include "h264_encoder/kernels/frame_planes.h"
#include "h264_encoder/kernels/mc_plain.h"

namespace OrvanRTC {
namespace {

// Interpolates three half-sample planes of a reference frame with six-tap filters and, where
// wanted, sums its sample blocks. h264_frame_filter takes one macroblock row at a time and reaches
// the kernels through the function table, which must be filled before. Running column sums stay in
// frame.integral until rows 8 further down arrive and are then replaced by block sums, so a
// skipped or repeated row would spoil what follows.
template <typename Sample>
int32_t SixTaps(const Sample* p, ptrdiff_t step) {
  return p[-2 * step] - 5 * p[-step] + 20 * p[0] + 20 * p[step] - 5 * p[2 * step] + p[3 * step];
}

uint8_t Clip(int value) { return static_cast<uint8_t>(std::clamp(value, 0, 255)); }

// Unrounded vertical sums (-2550..10710) serve the plane below and, filtered once more, the
// diagonal one. The latter sum needs 32 bits: black and white samples in turn pass 16.
void hpel_filter(uint8_t* dst_h, uint8_t* dst_v, uint8_t* dst_c, const uint8_t* src,
                 ptrdiff_t stride, int width, int height, int16_t* scratch) {
  int16_t* const vertical = scratch + 2;
  for (int y = 0; y < height; ++y) {
    for (int x = -2; x < width + 3; ++x) {
      vertical[x] = static_cast<int16_t>(SixTaps(src + x, stride));
    }
    for (int x = 0; x < width; ++x) dst_v[x] = Clip((vertical[x] + 16) >> 5);
    // The taps add up to 32, so two passes scale by 1024. A flat area of 100 gives vertical sums
    // of 3200, then 102400, and (102400 + 512) >> 10 is 100 again.
    for (int x = 0; x < width; ++x) dst_c[x] = Clip((SixTaps(vertical + x, 1) + 512) >> 10);
    for (int x = 0; x < width; ++x) dst_h[x] = Clip((SixTaps(src + x, 1) + 16) >> 5);
    dst_h += stride;
    dst_v += stride;
    dst_c += stride;
    src += stride;
  }
}

template <int size>
void AddRunningSums(uint16_t* sum, const uint8_t* pix, ptrdiff_t stride) {
  int window = 0;
  for (int x = 0; x < size; ++x) window += pix[x];
  for (ptrdiff_t x = 0; x < stride - size; ++x) {
    // This may wrap at 16 bits. Differences over 4 or 8 rows still come out right, as 64 samples
    // of 255 make just 16320.
    sum[x] = static_cast<uint16_t>(window + sum[x - stride]);
    window += pix[x + size] - pix[x];
  }
}

void integral_init4v(uint16_t* sum8, uint16_t* sum4, ptrdiff_t stride) {
  // Must run before the loop below, which replaces the running sums in sum8 that are read here.
  for (ptrdiff_t x = 0; x < stride - 8; ++x) {
    sum4[x] = static_cast<uint16_t>(sum8[x + 4 * stride] - sum8[x]);
  }
  for (ptrdiff_t x = 0; x < stride - 8; ++x) {
    sum8[x] = static_cast<uint16_t>(sum8[x + 8 * stride] + sum8[x + 8 * stride + 4] - sum8[x] -
                                    sum8[x + 4]);
  }
}

void integral_init8v(uint16_t* sum8, ptrdiff_t stride) {
  for (ptrdiff_t x = 0; x < stride - 8; ++x) {
    sum8[x] = static_cast<uint16_t>(sum8[x + 8 * stride] - sum8[x]);
  }
}

// Sums of full rows, borders included. Block sums follow 8 rows behind, when all their rows are in.
void SumBlocks(const h264_mc_functions_t* mc, const h264_filter_frame_t& frame, int start, int end,
               bool b_end) {
  constexpr int border = 32;
  const ptrdiff_t stride = frame.plane[0].stride;
  if (start < 0) {
    std::fill_n(frame.integral - border * stride - border, stride, uint16_t{0});
    start = -border;
  }
  // With 1088 lines, end goes from 1096 to 1119: the last y is 1118, whose sums land in row 1119,
  // the last of the border.
  if (b_end) end += border - 9;
  for (int y = start; y < end; ++y) {
    const uint8_t* const pix = frame.plane[0].filtered[0] + y * stride - border;
    uint16_t* const sums = frame.integral + (y + 1) * stride - border;
    uint16_t* const blocks = sums - 8 * stride;
    // The blocks finished at y start at row y - 7. Before y = -24 they would fall on the row of
    // zeros or above it.
    const bool whole = y >= 8 - border;
    if (frame.integral_4x4) {
      mc->integral_init4h(sums, pix, stride);
      if (whole) mc->integral_init4v(blocks, blocks + (frame.lines + 2 * border) * stride, stride);
    } else {
      mc->integral_init8h(sums, pix, stride);
      if (whole) mc->integral_init8v(blocks, stride);
    }
  }
}

}  // namespace

void h264_mc_init_half_samples(h264_mc_functions_t* table) {
  table->hpel_filter = hpel_filter;
  table->integral_init4h = AddRunningSums<4>;
  table->integral_init8h = AddRunningSums<8>;
  table->integral_init4v = integral_init4v;
  table->integral_init8v = integral_init8v;
}

void h264_frame_filter(const h264_mc_functions_t* mc, const h264_filter_frame_t& frame, int mb_y,
                       bool b_end) {
  // From 8 rows above the macroblock row's top to 8 below: -8 to 7 for row 0, 8 to 23 for row 1,
  // without gap or overlap.
  const int start = 16 * mb_y - 8;
  const int end = (b_end ? frame.lines : 16 * mb_y) + 8;
  for (int p = 0; p < frame.planes; ++p) {
    const auto& plane = frame.plane[p];
    const ptrdiff_t offset = start * plane.stride - 8;
    mc->hpel_filter(plane.filtered[1] + offset, plane.filtered[2] + offset,
                    plane.filtered[3] + offset, plane.filtered[0] + offset, plane.stride,
                    plane.width + 16, end - start, frame.scratch);
  }
  if (frame.integral) SumBlocks(mc, frame, start, end, b_end);
}

}  // namespace OrvanRTC
