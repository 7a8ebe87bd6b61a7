#include "h264_encoder/macroblock/lossless.h"

#include <cstring>

namespace OrvanRTC {
namespace {

// Vertical and horizontal prediction go sample by sample: each from the one before it, which is
// known exactly.
void PredictDown(uint8_t* fdec, const uint8_t* fenc, int size) {
  std::memcpy(fdec, fdec - FDEC_STRIDE, size);
  for (int y = 1; y < size; ++y)
    std::memcpy(fdec + y * FDEC_STRIDE, fenc + (y - 1) * FENC_STRIDE, size);
}
void PredictRight(uint8_t* fdec, const uint8_t* fenc, int size) {
  for (int y = 0; y < size; ++y) {
    uint8_t* const row = fdec + y * FDEC_STRIDE;
    row[0] = row[-1];
    std::memcpy(row + 1, fenc + y * FENC_STRIDE, size - 1);
  }
}

uint8_t* Flag(h264_t* h, int block) { return &h->mb.cache.non_zero_count[h264_scan8[block]]; }

}  // namespace

void h264_lossless_i4x4(h264_t* h, int block, int mode) {
  h264_mb_t& mb = h->mb;
  const int x = 4 * h264_block_x[block];
  const int y = 4 * h264_block_y[block];
  const uint8_t* const fenc = mb.pic.p_fenc[0] + x + y * FENC_STRIDE;
  uint8_t* const fdec = mb.pic.p_fdec[0] + x + y * FDEC_STRIDE;
  if (mode == I_PRED_4x4_V) {
    PredictDown(fdec, fenc, 4);
  } else if (mode == I_PRED_4x4_H) {
    PredictRight(fdec, fenc, 4);
  } else {
    h->predict_4x4[mode](fdec);
  }
  const bool levels = h->zigzagf.sub_scan_4x4(h->dct.luma4x4[block], fenc, fdec) != 0;
  *Flag(h, block) = levels;
  if (levels) mb.i_cbp_luma |= 1 << (block >> 2);
}

void h264_lossless_i16x16(h264_t* h) {
  h264_mb_t& mb = h->mb;
  const uint8_t* const fenc = mb.pic.p_fenc[0];
  uint8_t* const fdec = mb.pic.p_fdec[0];
  const int mode = mb.i_intra16x16_pred_mode;
  if (mode == I_PRED_16x16_V) {
    PredictDown(fdec, fenc, 16);
  } else if (mode == I_PRED_16x16_H) {
    PredictRight(fdec, fenc, 16);
  } else {
    h->predict_16x16[mode](fdec);
  }
  alignas(32) int16_t dc[16];
  bool any_dc = false;
  for (int i = 0; i < 16; ++i) {
    const int x = h264_block_x[i];
    const int y = h264_block_y[i];
    int16_t* const first = &dc[4 * x + y];
    const bool levels =
        h->zigzagf.sub_scan_4x4ac(h->dct.luma4x4[i], fenc + 4 * x + 4 * y * FENC_STRIDE,
                                  fdec + 4 * x + 4 * y * FDEC_STRIDE, first) != 0;
    *Flag(h, i) = levels;
    if (levels) mb.i_cbp_luma = 15;
    any_dc |= *first != 0;
  }
  *Flag(h, LUMA_DC) = any_dc;
  h->zigzagf.scan_4x4(h->dct.luma16x16_dc, dc);
}

void h264_lossless_inter(h264_t* h) {
  h264_mb_t& mb = h->mb;
  for (int i = 0; i < 16; ++i) {
    const int x = 4 * h264_block_x[i];
    const int y = 4 * h264_block_y[i];
    const uint8_t* const fenc = mb.pic.p_fenc[0] + x + y * FENC_STRIDE;
    uint8_t* const fdec = mb.pic.p_fdec[0] + x + y * FDEC_STRIDE;
    bool levels;
    if (!mb.b_transform_8x8) {
      levels = h->zigzagf.sub_scan_4x4(h->dct.luma4x4[i], fenc, fdec) != 0;
    } else if (i % 4 == 0) {
      levels = h->zigzagf.sub_scan_8x8(h->dct.luma8x8[i / 4], fenc, fdec) != 0;
    } else {
      levels = *Flag(h, i & ~3) != 0;
    }
    *Flag(h, i) = levels;
    if (levels) mb.i_cbp_luma |= 1 << (i >> 2);
  }
}

void h264_lossless_chroma(h264_t* h, bool inter) {
  h264_mb_t& mb = h->mb;
  mb.i_cbp_chroma = 0;
  for (int plane = 1; plane < 3; ++plane) {
    const uint8_t* const fenc = mb.pic.p_fenc[plane];
    uint8_t* const fdec = mb.pic.p_fdec[plane];
    if (!inter && mb.i_chroma_pred_mode == I_PRED_CHROMA_V) {
      PredictDown(fdec, fenc, 8);
    } else if (!inter && mb.i_chroma_pred_mode == I_PRED_CHROMA_H) {
      PredictRight(fdec, fenc, 8);
    }
    int16_t* const dc = h->dct.chroma_dc[plane - 1];
    bool any_dc = false;
    for (int i = 0; i < 4; ++i) {
      const int x = 4 * (i & 1);
      const int y = 4 * (i >> 1);
      const int block = 16 * plane + i;
      const bool levels =
          h->zigzagf.sub_scan_4x4ac(h->dct.luma4x4[block], fenc + x + y * FENC_STRIDE,
                                    fdec + x + y * FDEC_STRIDE, &dc[i]) != 0;
      *Flag(h, block) = levels;
      if (levels) mb.i_cbp_chroma = 2;
      any_dc |= dc[i] != 0;
    }
    *Flag(h, CHROMA_DC + plane - 1) = any_dc;
    if (any_dc && mb.i_cbp_chroma == 0) mb.i_cbp_chroma = 1;
  }
}

}  // namespace OrvanRTC
