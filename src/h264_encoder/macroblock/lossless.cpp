/*
 * Predicts and codes macroblocks without transform or quantisation: the levels are the differences
 * between the source in p_fenc and the prediction in p_fdec, put in scan order. For intra blocks a
 * predict function fills p_fdec first, and the matching coding function then reads it. Coding
 * leaves levels in h->dct, a flag for each block, and bits in the coded block pattern. Luma bits
 * are only added to that pattern, so it has to be cleared before the first block; the chroma
 * function sets its own part anew.
 */
#include "h264_encoder/macroblock/lossless.h"

#include <cstring>

#include "h264_encoder/macroblock/coding_steps.h"

namespace OrvanRTC {
namespace {

// Vertical and horizontal prediction go sample by sample: each from the one before it, which is
// known exactly.
void PredictDown(uint8_t* fdec, const uint8_t* fenc, int width, int height) {
  // The first row comes from the reconstruction above the block. Row 3, for example, is source row
  // 2, which stands in for the reconstruction because nothing is lost.
  std::memcpy(fdec, fdec - FDEC_STRIDE, width);
  for (int y = 1; y < height; ++y)
    std::memcpy(fdec + y * FDEC_STRIDE, fenc + (y - 1) * FENC_STRIDE, width);
}
void PredictRight(uint8_t* fdec, const uint8_t* fenc, int width, int height) {
  for (int y = 0; y < height; ++y) {
    uint8_t* const row = fdec + y * FDEC_STRIDE;
    // Column 0 continues the reconstructed left neighbour; the others are the source moved right
    // by one, so its last column isn't used.
    row[0] = row[-1];
    std::memcpy(row + 1, fenc + y * FENC_STRIDE, width - 1);
  }
}

}  // namespace

void h264_predict_lossless_4x4(h264_t* h, int block, int mode) {
  // Blocks count through all planes, 16 in each: 21 is block 5 of plane 1.
  const int plane = block >> 4;
  const uint8_t* const fenc = h->mb.pic.p_fenc[plane] + LumaOffset(block, FENC_STRIDE);
  uint8_t* const fdec = h->mb.pic.p_fdec[plane] + LumaOffset(block, FDEC_STRIDE);
  if (mode == I_PRED_4x4_V) return PredictDown(fdec, fenc, 4, 4);
  if (mode == I_PRED_4x4_H) return PredictRight(fdec, fenc, 4, 4);
  h->predict_4x4[mode](fdec);
}

void h264_predict_lossless_16x16(h264_t* h, int plane, int mode) {
  const uint8_t* const fenc = h->mb.pic.p_fenc[plane];
  uint8_t* const fdec = h->mb.pic.p_fdec[plane];
  if (mode == I_PRED_16x16_V) return PredictDown(fdec, fenc, 16, 16);
  if (mode == I_PRED_16x16_H) return PredictRight(fdec, fenc, 16, 16);
  h->predict_16x16[mode](fdec);
}

void h264_predict_lossless_chroma(h264_t* h, int mode) {
  const int height = 16 >> h->mb.chroma_v_shift;
  for (int plane = 1; plane < 3; ++plane) {
    const uint8_t* const fenc = h->mb.pic.p_fenc[plane];
    uint8_t* const fdec = h->mb.pic.p_fdec[plane];
    if (mode == I_PRED_CHROMA_V) {
      PredictDown(fdec, fenc, 8, height);
    } else if (mode == I_PRED_CHROMA_H) {
      PredictRight(fdec, fenc, 8, height);
    } else {
      h->predict_chroma[mode](fdec);
    }
  }
}

void h264_lossless_i4x4(h264_t* h, int block) {
  h264_mb_t& mb = h->mb;
  const int plane = block >> 4;
  const bool levels =
      h->zigzagf.sub_scan_4x4(h->dct.luma4x4[block],
                              mb.pic.p_fenc[plane] + LumaOffset(block, FENC_STRIDE),
                              mb.pic.p_fdec[plane] + LumaOffset(block, FDEC_STRIDE)) != 0;
  *BlockFlag(h, block) = levels;
  // Four blocks share a bit: 21 gives (21 >> 2) & 3 = 1, so bit 1 is set whatever the plane.
  if (levels) mb.i_cbp_luma |= 1 << ((block >> 2) & 3);
}

void h264_lossless_i16x16(h264_t* h, int plane) {
  h264_mb_t& mb = h->mb;
  const uint8_t* const fenc = mb.pic.p_fenc[plane];
  uint8_t* const fdec = mb.pic.p_fdec[plane];
  alignas(32) int16_t dc[16];
  bool any_dc = false;
  for (int i = 0; i < 16; ++i) {
    const int block = 16 * plane + i;
    // The DC goes to a table ordered by columns: column 1, row 0 is entry 4. The scan below reads
    // it in that order.
    int16_t* const first = &dc[4 * h264_block_x[i] + h264_block_y[i]];
    const bool levels =
        h->zigzagf.sub_scan_4x4ac(h->dct.luma4x4[block], fenc + LumaOffset(i, FENC_STRIDE),
                                  fdec + LumaOffset(i, FDEC_STRIDE), first) != 0;
    *BlockFlag(h, block) = levels;
    // A 16x16 intra macroblock sends its AC levels for all four quadrants or for none. DC levels
    // alone leave the pattern as it is.
    if (levels) mb.i_cbp_luma = 15;
    any_dc |= *first != 0;
  }
  *BlockFlag(h, LUMA_DC + plane) = any_dc;
  h->zigzagf.scan_4x4(h->dct.luma16x16_dc[plane], dc);
}

void h264_lossless_inter_8x8(h264_t* h, int i8) {
  h264_mb_t& mb = h->mb;
  // Quadrants count through the planes too: 6 is quadrant 2 of plane 1, with blocks 24 to 27 and
  // pattern bit 2.
  const int plane = i8 >> 2;
  bool any = false;
  if (mb.b_transform_8x8) {
    any = h->zigzagf.sub_scan_8x8(h->dct.luma8x8[i8],
                                  mb.pic.p_fenc[plane] + QuadrantOffset(i8, FENC_STRIDE),
                                  mb.pic.p_fdec[plane] + QuadrantOffset(i8, FDEC_STRIDE)) != 0;
    SetQuadrantFlags(h, i8, any);
  } else {
    for (int block = 4 * i8; block < 4 * i8 + 4; ++block) {
      const bool levels =
          h->zigzagf.sub_scan_4x4(h->dct.luma4x4[block],
                                  mb.pic.p_fenc[plane] + LumaOffset(block, FENC_STRIDE),
                                  mb.pic.p_fdec[plane] + LumaOffset(block, FDEC_STRIDE)) != 0;
      *BlockFlag(h, block) = levels;
      any |= levels;
    }
  }
  if (any) mb.i_cbp_luma |= 1 << (i8 & 3);
}

void h264_lossless_chroma(h264_t* h) {
  h264_mb_t& mb = h->mb;
  // Four blocks in a plane of 4:2:0, eight in one of 4:2:2, in rows of two: block 5 lies at x 4, y
  // 8.
  const int blocks = 8 >> mb.chroma_v_shift;
  mb.i_cbp_chroma = 0;
  for (int plane = 1; plane < 3; ++plane) {
    int16_t dc[8];
    bool any_dc = false;
    for (int i = 0; i < blocks; ++i) {
      const int x = 4 * (i & 1);
      const int y = 4 * (i >> 1);
      const int block = h264_chroma_block(plane, i);
      const bool levels = h->zigzagf.sub_scan_4x4ac(
                              h->dct.luma4x4[block], mb.pic.p_fenc[plane] + x + y * FENC_STRIDE,
                              mb.pic.p_fdec[plane] + x + y * FDEC_STRIDE, &dc[i]) != 0;
      *BlockFlag(h, block) = levels;
      // 2 says that AC levels follow, and covers both planes.
      if (levels) mb.i_cbp_chroma = 2;
      any_dc |= dc[i] != 0;
    }
    // The eight DC values of 4:2:2 have a scan of their own; the four of 4:2:0 stay in block
    // order.
    for (int i = 0; i < blocks; ++i)
      h->dct.chroma_dc[plane - 1][i] = dc[blocks == 8 ? h264_scan_dc422[i] : i];
    *BlockFlag(h, CHROMA_DC + plane - 1) = any_dc;
    // 1 stands for DC only, and must not replace a 2 from AC levels of either plane.
    if (any_dc && mb.i_cbp_chroma == 0) mb.i_cbp_chroma = 1;
  }
}

}  // namespace OrvanRTC
