// What the ways to code a macroblock have in common. Blocks are numbered through all planes that
// are coded like luma: 16 blocks of 4x4, or 4 of 8x8, for each.
#ifndef H264_ENCODER_MACROBLOCK_CODING_STEPS_H_
#define H264_ENCODER_MACROBLOCK_CODING_STEPS_H_

#include <cstring>

#include "h264_encoder/common/encoder.h"
#include "h264_encoder/macroblock/trellis.h"

namespace OrvanRTC {

// Levels that are worth less than this (see decimate_score) are dropped: of an 8x8 block, of a
// macroblock, and of the AC of a chroma plane.
inline constexpr int kWorthBlock8x8 = 4;
inline constexpr int kWorthMacroblock = 6;
inline constexpr int kWorthChroma = 7;

// How a plane is quantised; `list` is the one of luma.
inline int h264_plane_qp(const h264_mb_t& mb, int plane) {
  return plane ? mb.i_chroma_qp : mb.i_qp;
}
constexpr int h264_plane_list(int list, int plane) {
  return plane ? list + (CQM_4IC - CQM_4IY) : list;
}

inline int LumaOffset(int block, int stride) {
  return 4 * (h264_block_y[block & 15] * stride + h264_block_x[block & 15]);
}
inline int QuadrantOffset(int i8, int stride) { return 8 * (((i8 >> 1) & 1) * stride + (i8 & 1)); }

inline uint8_t* BlockFlag(h264_t* h, int block) {
  return &h->mb.cache.non_zero_count[h264_scan8[block]];
}
inline void SetQuadrantFlags(h264_t* h, int i8, uint8_t value) {
  uint8_t* const flags = BlockFlag(h, 4 * i8);
  flags[0] = flags[1] = flags[8] = flags[9] = value;
}
// Of a plane that is coded like luma.
inline void ClearPlaneFlags(h264_t* h, int plane) {
  for (int row = 0; row < 4; ++row) std::memset(BlockFlag(h, 16 * plane) + 8 * row, 0, 4);
}
// Of U (1) or V (2) in fewer samples.
inline void ClearChromaFlags(h264_t* h, int plane) {
  const int rows = 4 >> h->mb.chroma_v_shift;
  for (int row = 0; row < rows; ++row) std::memset(BlockFlag(h, 16 * plane) + 8 * row, 0, 2);
}

inline void Denoise(h264_t* h, int16_t* dct, int category) {
  const bool big = category == NR_LUMA_8x8 || category == NR_CHROMA_8x8;
  h->quantf.denoise_dct(dct, h->nr_residual_sum[category], h->nr_offset[category], big ? 64 : 16);
}

inline int Quant4x4(h264_t* h, int16_t* dct, int list, int qp, int category, int block) {
  if (h->mb.b_trellis) return h264_quant_4x4_trellis(h, dct, list, qp, category, block);
  return h->quantf.quant_4x4(dct, h->quant4_mf[list][qp], h->quant4_bias[list][qp]);
}
inline int Quant8x8(h264_t* h, int16_t* dct, int list, int qp, int i8) {
  if (h->mb.b_noise_reduction) Denoise(h, dct, i8 < 4 ? NR_LUMA_8x8 : NR_CHROMA_8x8);
  if (h->mb.b_trellis) return h264_quant_8x8_trellis(h, dct, list, qp, i8);
  return h->quantf.quant_8x8(dct, h->quant8_mf[list][qp], h->quant8_bias[list][qp]);
}
// Four blocks from `block` on; a bit for each that has levels.
inline unsigned Quant4x4x4(h264_t* h, int16_t (*dct)[16], int list, int qp, int category,
                           int block) {
  if (!h->mb.b_trellis)
    return h->quantf.quant_4x4x4(dct, h->quant4_mf[list][qp], h->quant4_bias[list][qp]);
  unsigned blocks = 0;
  for (int i = 0; i < 4; ++i) {
    const bool levels = h264_quant_4x4_trellis(h, dct[i], list, qp, category, block + i);
    blocks |= unsigned{levels} << i;
  }
  return blocks;
}

// A DC of DCs has twice the scale.
inline int QuantDcMf(const h264_t* h, int list, int qp) { return h->quant4_mf[list][qp][0] >> 1; }
inline int QuantDcBias(const h264_t* h, int list, int qp) {
  return h->quant4_bias[list][qp][0] << 1;
}

}  // namespace OrvanRTC

#endif  // H264_ENCODER_MACROBLOCK_CODING_STEPS_H_
