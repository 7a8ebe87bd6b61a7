/*
 * Turns the variance of each macroblock into a QP offset with its inverse quantiser factor, and
 * gathers the pixel statistics of the picture's planes on the way. Up to H264_AQ_VARIANCE an
 * offset depends on its macroblock alone. In higher modes f_qp_offset holds eighth roots until the
 * whole picture has been measured, and SpreadOffsets then replaces them. The caller's offsets are
 * added after that.
 */
#include "h264_encoder/analysis/adaptive_quant.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

namespace OrvanRTC {
namespace {

// log2(1 + i / 128), to five decimal places.
const std::array<float, 128> kLog2 = [] {
  std::array<float, 128> table;
  for (int i = 0; i < 128; ++i) {
    table[i] = static_cast<float>(std::round(std::log2(1 + i / 128.0) * 1e5) / 1e5);
  }
  return table;
}();

// 256 * (2^(i / 64) - 1).
const std::array<uint8_t, 64> kExp2 = [] {
  // The leading 256 is left out so that an entry fits a byte; h264_exp2fix8 adds it again.
  std::array<uint8_t, 64> table;
  for (int i = 0; i < 64; ++i) {
    table[i] = static_cast<uint8_t>(std::lround(256 * (std::exp2(i / 64.0) - 1)));
  }
  return table;
}();

// How much a block differs from its mean; its sums go into the statistics of the plane.
uint32_t Energy(uint64_t sums, int shift, int plane, h264_frame_t* frame) {
  const auto sum = static_cast<uint32_t>(sums);
  const auto squares = static_cast<uint32_t>(sums >> 32);
  frame->i_pixel_sum[plane] += sum;
  frame->i_pixel_ssd[plane] += squares;
  // The squares less sum * sum / 2^shift pixels. With 128 pixels of 10 and 128 of 20, that is
  // 64000 - 57600 = 6400.
  return squares - static_cast<uint32_t>((static_cast<uint64_t>(sum) * sum) >> shift);
}

uint32_t MacroblockEnergy(const h264_t* h, int mb_x, int mb_y, h264_frame_t* frame) {
  const ptrdiff_t stride = frame->i_stride[0];
  uint32_t energy = 0;
  for (int plane = 0; plane < h264_luma_planes(h); ++plane) {
    const uint8_t* const block = frame->plane[plane] + 16 * (mb_x + mb_y * stride);
    energy += Energy(h->pixf.var[PIXEL_16x16](block, stride), 8, plane, frame);
  }
  if (frame->i_plane == 3) return energy;

  const int rows = 16 >> h->mb.chroma_v_shift;
  const int size = h->mb.luma2chroma_pixel[PIXEL_16x16];
  // The base-2 logarithm of the pixels per chroma block: 8 x 8 gives 6, 8 x 16 gives 7.
  const int shift = 7 - h->mb.chroma_v_shift;
  alignas(64) uint8_t uv[16 * FENC_STRIDE];
  h->mc.load_deinterleave_chroma_fenc(uv, frame->plane[1] + 16 * mb_x + rows * mb_y * stride,
                                      stride, rows);
  for (int plane = 1; plane < 3; ++plane) {
    // The two chroma blocks lie side by side, the second half a stride to the right.
    const uint8_t* const block = uv + (plane - 1) * FENC_STRIDE / 2;
    energy += Energy(h->pixf.var[size](block, FENC_STRIDE), shift, plane, frame);
  }
  return energy;
}

void SetOffset(h264_frame_t* frame, int mb, float offset) {
  frame->f_qp_offset[mb] = frame->f_qp_offset_aq[mb] = offset;
  frame->i_inv_qscale_factor[mb] = static_cast<uint16_t>(h264_exp2fix8(offset));
}

float EighthRoot(float x) { return std::sqrt(std::sqrt(std::sqrt(x))); }

// Compares each macroblock (its root is in f_qp_offset) with the rest of the picture. With a bias,
// flat ones get still more.
void SpreadOffsets(const h264_t* h, h264_frame_t* frame) {
  // SetOffset writes to this same array, so both sums must be complete before the second loop,
  // which reads each root before replacing it.
  const float* const roots = frame->f_qp_offset;
  const int count = h->mb.i_mb_count;
  float sum = 0;
  float squares = 0;
  for (int mb = 0; mb < count; ++mb) {
    sum += roots[mb];
    squares += roots[mb] * roots[mb];
  }
  const float mean = sum / static_cast<float>(count);
  // A mean square above 14 lowers the centre, which raises all offsets. With every root 4, the
  // centre is 3.75 and each offset is f_aq_strength before any bias. Energy has 1 added before its
  // root is taken, so the mean can't be zero.
  const float centre = mean - 0.5f * (squares / static_cast<float>(count) - 14) / mean;
  const float strength = h->param.rc.f_aq_strength * mean;
  const bool biased = h->param.rc.i_aq_mode == H264_AQ_AUTOVARIANCE_BIASED;
  const float bias = biased ? h->param.rc.f_aq_strength : 0.0f;
  for (int mb = 0; mb < count; ++mb) {
    const float root = roots[mb];
    SetOffset(frame, mb, strength * (root - centre) + bias * (1 - 14 / (root * root)));
  }
}

}  // namespace

float h264_log2(uint32_t x) {
  const int zeros = std::countl_zero(x);
  // The highest set bit gives the whole part, the seven bits below it the table index: 12 gives 3
  // + kLog2[64], about 3.58.
  return kLog2[((x << zeros) >> 24) & 0x7f] + static_cast<float>(31 - zeros);
}

int h264_exp2fix8(float offset) {
  // Counts in 64ths of a doubling, with 512 for no offset. An offset of -3 gives 544, so kExp2[32]
  // + 256 = 362 is shifted up and down by 8 and stays 362.
  const int i = static_cast<int>(std::clamp(offset * (-64.0f / 6.0f) + 512.5f, -1.0f, 1024.0f));
  if (i < 0) return 0;
  if (i > 1023) return 0xffff;
  return ((kExp2[i & 63] + 256) << (i >> 6)) >> 8;
}

void h264_adaptive_quant_frame(h264_t* h, h264_frame_t* frame, const float* quant_offsets) {
  std::fill_n(frame->i_pixel_sum, 3, 0);
  std::fill_n(frame->i_pixel_ssd, 3, 0);
  const int mode = h->param.rc.i_aq_mode;
  // Without adaptive quantisation the offsets come out zero, but the loop still has to run for the
  // plane sums.
  const float strength = mode == H264_AQ_NONE ? 0.0f : h->param.rc.f_aq_strength * 1.0397f;
  for (int mb_y = 0; mb_y < h->mb.i_mb_height; ++mb_y) {
    for (int mb_x = 0; mb_x < h->mb.i_mb_width; ++mb_x) {
      const uint32_t energy = MacroblockEnergy(h, mb_x, mb_y, frame);
      const int mb_xy = mb_x + mb_y * h->mb.i_mb_stride;
      if (mode <= H264_AQ_VARIANCE) {
        SetOffset(frame, mb_xy, strength * (h264_log2(std::max(energy, 1u)) - 14.427f));
      } else {
        frame->f_qp_offset[mb_xy] = EighthRoot(static_cast<float>(energy) + 1);
      }
    }
  }
  if (mode > H264_AQ_VARIANCE) SpreadOffsets(h, frame);
  // Going through SetOffset keeps the inverse factors in step with the sums.
  for (int mb = 0; quant_offsets && mb < h->mb.i_mb_count; ++mb)
    SetOffset(frame, mb, frame->f_qp_offset[mb] + quant_offsets[mb]);
  for (int plane = 0; plane < 3; ++plane) {
    const int shift = plane ? h->mb.chroma_h_shift + h->mb.chroma_v_shift : 0;
    const uint64_t pixels = uint64_t{256u >> shift} * h->mb.i_mb_count;
    const uint64_t sum = frame->i_pixel_sum[plane];
    // Squares become squared differences from the plane's mean, with the subtracted quotient
    // rounded to nearest.
    frame->i_pixel_ssd[plane] -= (sum * sum + pixels / 2) / pixels;
  }
}

}  // namespace OrvanRTC
