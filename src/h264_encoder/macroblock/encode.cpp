// Codes a macroblock: prediction, transform, quantisation, and the reconstruction that a decoder
// will show.
#include "h264_encoder/macroblock/encode.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "h264_encoder/macroblock/lossless.h"
#include "h264_encoder/macroblock/macroblock_cache.h"
#include "h264_encoder/macroblock/prediction.h"
#include "h264_encoder/macroblock/quant_tables.h"
#include "h264_encoder/measure/trellis.h"

namespace OrvanRTC {
namespace {

// Levels that are worth less than this (see decimate_score) are dropped: of an 8x8 block, of a
// macroblock, and of the AC of a chroma plane.
constexpr int kWorthBlock8x8 = 4;
constexpr int kWorthMacroblock = 6;
constexpr int kWorthChroma = 7;

// Above this factor every level of the chroma DC shows.
constexpr int kLargestOptimizedDc = 32 * 64;

int LumaOffset(int block, int stride) {
  return 4 * (h264_block_y[block] * stride + h264_block_x[block]);
}
int QuadrantOffset(int i8, int stride) { return 8 * ((i8 >> 1) * stride + (i8 & 1)); }

void SetQuadrantFlags(h264_t* h, int i8, uint8_t value) {
  uint8_t* const flags = &h->mb.cache.non_zero_count[h264_scan8[4 * i8]];
  flags[0] = flags[1] = flags[8] = flags[9] = value;
}
void ClearLumaFlags(h264_t* h) {
  for (int row = 0; row < 4; ++row)
    std::memset(&h->mb.cache.non_zero_count[H264_SCAN8_0 + 8 * row], 0, 4);
}
// Of U (1) or V (2).
void ClearChromaFlags(h264_t* h, int plane) {
  for (int row = 0; row < 2; ++row)
    std::memset(&h->mb.cache.non_zero_count[h264_scan8[16 * plane] + 8 * row], 0, 2);
}

void Denoise(h264_t* h, int16_t* dct, int category) {
  h->quantf.denoise_dct(dct, h->nr_residual_sum[category], h->nr_offset[category],
                        category == NR_LUMA_8x8 ? 64 : 16);
}

int Quant4x4(h264_t* h, int16_t* dct, int list, int qp, int category, int block) {
  if (h->mb.b_trellis) return h264_quant_4x4_trellis(h, dct, list, qp, category, block);
  return h->quantf.quant_4x4(dct, h->quant4_mf[list][qp], h->quant4_bias[list][qp]);
}
int Quant8x8(h264_t* h, int16_t* dct, int list, int qp, int i8) {
  if (h->mb.b_noise_reduction) Denoise(h, dct, NR_LUMA_8x8);
  if (h->mb.b_trellis) return h264_quant_8x8_trellis(h, dct, list, qp, i8);
  return h->quantf.quant_8x8(dct, h->quant8_mf[list][qp], h->quant8_bias[list][qp]);
}
// Four blocks from `block` on; a bit for each that has levels.
unsigned Quant4x4x4(h264_t* h, int16_t (*dct)[16], int list, int qp, int category, int block) {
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
int QuantDcMf(const h264_t* h, int list, int qp) { return h->quant4_mf[list][qp][0] >> 1; }
int QuantDcBias(const h264_t* h, int list, int qp) { return h->quant4_bias[list][qp][0] << 1; }

int QuantLumaDc(h264_t* h, int16_t dc[16], int qp) {
  if (h->mb.b_trellis) return h264_quant_luma_dc_trellis(h, dc, qp);
  return h->quantf.quant_4x4_dc(dc, QuantDcMf(h, CQM_4IY, qp), QuantDcBias(h, CQM_4IY, qp));
}
int QuantChromaDc(h264_t* h, int16_t dc[4], int list, int qp) {
  if (h->mb.b_trellis) return h264_quant_chroma_dc_trellis(h, dc, list, qp);
  return h->quantf.quant_2x2_dc(dc, QuantDcMf(h, list, qp), QuantDcBias(h, list, qp));
}

void EncodeI16x16(h264_t* h) {
  h264_mb_t& mb = h->mb;
  const int qp = mb.i_qp;
  uint8_t* const fdec = mb.pic.p_fdec[0];
  alignas(32) int16_t dct[16][16];
  alignas(32) int16_t dc[16];

  h->predict_16x16[mb.i_intra16x16_pred_mode](fdec);
  ClearLumaFlags(h);
  h->dctf.sub16x16_dct(dct, mb.pic.p_fenc[0], fdec);
  for (int i = 0; i < 16; ++i) {
    if (mb.b_noise_reduction) Denoise(h, dct[i], NR_LUMA_4x4);
    dc[h264_block_x[i] + 4 * h264_block_y[i]] = dct[i][0];
    dct[i][0] = 0;
  }

  int score = mb.b_dct_decimate ? 0 : 9;
  bool ac = false;
  for (int i8 = 0; i8 < 4; ++i8) {
    unsigned blocks = Quant4x4x4(h, &dct[4 * i8], CQM_4IY, qp, DCT_LUMA_AC, 4 * i8);
    for (; blocks; blocks &= blocks - 1) {
      const int i = 4 * i8 + std::countr_zero(blocks);
      ac = true;
      h->zigzagf.scan_4x4(h->dct.luma4x4[i], dct[i]);
      h->quantf.dequant_4x4(dct[i], h->dequant4_mf[CQM_4IY], qp);
      if (score < kWorthMacroblock) score += h->quantf.decimate_score15(h->dct.luma4x4[i]);
      mb.cache.non_zero_count[h264_scan8[i]] = 1;
    }
  }
  if (score < kWorthMacroblock) {
    ac = false;
    ClearLumaFlags(h);
  }
  if (ac) mb.i_cbp_luma = 15;

  h->dctf.dct4x4dc(dc);
  const bool has_dc = QuantLumaDc(h, dc, qp);
  mb.cache.non_zero_count[h264_scan8[LUMA_DC]] = has_dc;
  if (has_dc) {
    h->zigzagf.scan_4x4(h->dct.luma16x16_dc, dc);
    h->dctf.idct4x4dc(dc);
    h->quantf.dequant_4x4_dc(dc, h->dequant4_mf[CQM_4IY], qp);
    for (int i = 0; i < 16; ++i) dct[i][0] = dc[h264_block_x[i] + 4 * h264_block_y[i]];
  }
  if (ac) {
    h->dctf.add16x16_idct(fdec, dct);
  } else if (has_dc) {
    h->dctf.add16x16_idct_dc(fdec, dc);
  }
}

// Intra analysis has coded all blocks but the last; its work is taken over.
void RestoreIntra(h264_t* h, const uint8_t* fdec, const uint32_t nnz[4], int cbp) {
  h->mc.copy[PIXEL_16x16](h->mb.pic.p_fdec[0], FDEC_STRIDE, fdec, 16, 16);
  for (int row = 0; row < 4; ++row)
    std::memcpy(&h->mb.cache.non_zero_count[H264_SCAN8_0 + 8 * row], &nnz[row], 4);
  h->mb.i_cbp_luma = cbp;
}

void EncodeI8x8(h264_t* h) {
  h264_mb_t& mb = h->mb;
  const h264_mb_pic_t& pic = mb.pic;
  mb.b_transform_8x8 = 1;
  int i8 = 0;
  if (mb.i_skip_intra) {
    RestoreIntra(h, pic.i8x8_fdec_buf, pic.i8x8_nnz_buf, pic.i8x8_cbp);
    if (mb.i_skip_intra == 2)
      std::memcpy(h->dct.luma8x8, pic.i8x8_dct_buf, sizeof(pic.i8x8_dct_buf));
    i8 = 3;
  }
  for (; i8 < 4; ++i8) {
    const int mode = mb.cache.intra4x4_pred_mode[h264_scan8[4 * i8]];
    h264_mb_encode_i8x8(h, i8, mb.i_qp, mode, nullptr, true);
  }
}

void EncodeI4x4(h264_t* h) {
  h264_mb_t& mb = h->mb;
  const h264_mb_pic_t& pic = mb.pic;
  mb.b_transform_8x8 = 0;
  int block = 0;
  if (mb.i_skip_intra) {
    RestoreIntra(h, pic.i4x4_fdec_buf, pic.i4x4_nnz_buf, pic.i4x4_cbp);
    if (mb.i_skip_intra == 2)
      std::memcpy(h->dct.luma4x4, pic.i4x4_dct_buf, sizeof(pic.i4x4_dct_buf));
    block = 15;
  }
  for (; block < 16; ++block) {
    h264_mb_fill_topright(h, block);
    const int mode = mb.cache.intra4x4_pred_mode[h264_scan8[block]];
    h264_mb_encode_i4x4(h, block, mb.i_qp, mode, true);
  }
}

// The search for the best levels knows by itself which blocks aren't worth it.
bool Decimates8x8(const h264_t* h) {
  return h->mb.b_dct_decimate && !(h->mb.b_trellis && h->pps.b_cabac);
}

void EncodeInter8x8Transform(h264_t* h) {
  h264_mb_t& mb = h->mb;
  const int qp = mb.i_qp;
  alignas(32) int16_t dct[4][64];
  ClearLumaFlags(h);
  h->dctf.sub16x16_dct8(dct, mb.pic.p_fenc[0], mb.pic.p_fdec[0]);
  if (mb.b_noise_reduction) h->nr_count[NR_LUMA_8x8] += 4;

  int marked = 0;
  const bool decimate = Decimates8x8(h);
  int score_mb = decimate ? 0 : kWorthMacroblock;
  for (int i8 = 0; i8 < 4; ++i8) {
    if (!Quant8x8(h, dct[i8], CQM_4PY, qp, i8)) continue;
    h->zigzagf.scan_8x8(h->dct.luma8x8[i8], dct[i8]);
    const int score = decimate ? h->quantf.decimate_score64(h->dct.luma8x8[i8]) : kWorthBlock8x8;
    score_mb += score;
    if (score >= kWorthBlock8x8) marked |= 1 << i8;
  }
  if (score_mb < kWorthMacroblock) return;
  mb.i_cbp_luma = marked;
  for (int i8 = 0; i8 < 4; ++i8) {
    if (!(marked & (1 << i8))) continue;
    h->quantf.dequant_8x8(dct[i8], h->dequant8_mf[CQM_4PY], qp);
    h->dctf.add8x8_idct8(mb.pic.p_fdec[0] + QuadrantOffset(i8, FDEC_STRIDE), dct[i8]);
    SetQuadrantFlags(h, i8, 1);
  }
}

void EncodeInter4x4Transform(h264_t* h) {
  h264_mb_t& mb = h->mb;
  const int qp = mb.i_qp;
  alignas(32) int16_t dct[16][16];
  ClearLumaFlags(h);
  h->dctf.sub16x16_dct(dct, mb.pic.p_fenc[0], mb.pic.p_fdec[0]);
  if (mb.b_noise_reduction) {
    h->nr_count[NR_LUMA_4x4] += 16;
    for (auto& block : dct) Denoise(h, block, NR_LUMA_4x4);
  }

  int marked = 0;
  int score_mb = 0;
  for (int i8 = 0; i8 < 4; ++i8) {
    unsigned blocks = Quant4x4x4(h, &dct[4 * i8], CQM_4PY, qp, DCT_LUMA_4x4, 4 * i8);
    if (!blocks) continue;
    int score = mb.b_dct_decimate ? 0 : kWorthMacroblock;
    for (; blocks; blocks &= blocks - 1) {
      const int i = 4 * i8 + std::countr_zero(blocks);
      h->zigzagf.scan_4x4(h->dct.luma4x4[i], dct[i]);
      h->quantf.dequant_4x4(dct[i], h->dequant4_mf[CQM_4PY], qp);
      if (score < kWorthMacroblock) score += h->quantf.decimate_score16(h->dct.luma4x4[i]);
      mb.cache.non_zero_count[h264_scan8[i]] = 1;
    }
    score_mb += score;
    if (score < kWorthBlock8x8) {
      SetQuadrantFlags(h, i8, 0);
    } else {
      marked |= 1 << i8;
    }
  }
  if (score_mb < kWorthMacroblock) {
    ClearLumaFlags(h);
    return;
  }
  mb.i_cbp_luma = marked;
  for (int i8 = 0; i8 < 4; ++i8) {
    if (marked & (1 << i8))
      h->dctf.add8x8_idct(mb.pic.p_fdec[0] + QuadrantOffset(i8, FDEC_STRIDE), &dct[4 * i8]);
  }
}

int ChromaDcFactor(const h264_t* h, int list, int qp) {
  return h->dequant4_mf[list][qp % 6][0] << (qp / 6);
}

// False when no level is left that would show.
bool OptimizeChromaDc(const h264_t* h, int16_t dc[4], int factor) {
  return factor > kLargestOptimizedDc || h->quantf.optimize_chroma_2x2_dc(dc, factor);
}

// The levels as they are written: row by row.
void KeepChromaDc(h264_t* h, int plane, const int16_t dc[4]) {
  int16_t* const kept = h->dct.chroma_dc[plane - 1];
  kept[0] = dc[0];
  kept[1] = dc[2];
  kept[2] = dc[1];
  kept[3] = dc[3];
}

// Into the DC of the four blocks.
void InverseChromaDc(int16_t dc[4], int factor) {
  const int top = dc[0] + dc[1];
  const int top_difference = dc[2] + dc[3];
  const int bottom = dc[0] - dc[1];
  const int bottom_difference = dc[2] - dc[3];
  dc[0] = static_cast<int16_t>(((top + top_difference) * factor) >> 5);
  dc[1] = static_cast<int16_t>(((top - top_difference) * factor) >> 5);
  dc[2] = static_cast<int16_t>(((bottom + bottom_difference) * factor) >> 5);
  dc[3] = static_cast<int16_t>(((bottom - bottom_difference) * factor) >> 5);
}

// Takes the DC out of the four blocks of a chroma plane and transforms them once more.
void TakeChromaDc(int16_t dc[4], int16_t (*dct)[16]) {
  const int sum01 = dct[0][0] + dct[1][0];
  const int sum23 = dct[2][0] + dct[3][0];
  const int difference01 = dct[0][0] - dct[1][0];
  const int difference23 = dct[2][0] - dct[3][0];
  dc[0] = static_cast<int16_t>(sum01 + sum23);
  dc[1] = static_cast<int16_t>(sum01 - sum23);
  dc[2] = static_cast<int16_t>(difference01 + difference23);
  dc[3] = static_cast<int16_t>(difference01 - difference23);
  for (int i = 0; i < 4; ++i) dct[i][0] = 0;
}

int ChromaThreshold(int chroma_qp) { return (h264_lambda2_tab[chroma_qp] + 32) >> 6; }

bool DropOrKeepChromaDc(h264_t* h, int plane, int16_t dc[4], int list, int qp) {
  const int factor = ChromaDcFactor(h, list, qp);
  if (!OptimizeChromaDc(h, dc, factor)) return false;
  KeepChromaDc(h, plane, dc);
  InverseChromaDc(dc, factor);
  h->dctf.add8x8_idct_dc(h->mb.pic.p_fdec[plane], dc);
  return true;
}

// Where prediction and source are close, only their DC may still be worth coding. False when they
// aren't close.
bool EncodeChromaDcOnly(h264_t* h, int list, int qp) {
  h264_mb_t& mb = h->mb;
  const int threshold = ChromaThreshold(qp);
  int32_t ssd[3];
  int score = 0;
  for (int plane = 1; plane < 3; ++plane) {
    score += h->pixf.var_diff[PIXEL_8x8](mb.pic.p_fenc[plane], FENC_STRIDE, mb.pic.p_fdec[plane],
                                         FDEC_STRIDE, &ssd[plane]);
    if (score >= 4 * threshold) return false;
  }
  for (int plane = 1; plane < 3; ++plane) {
    uint8_t* const flag = &mb.cache.non_zero_count[h264_scan8[CHROMA_DC + plane - 1]];
    *flag = 0;
    if (ssd[plane] <= threshold) continue;
    alignas(32) int16_t dc[4];
    h->dctf.sub8x8_dct_dc(dc, mb.pic.p_fenc[plane], mb.pic.p_fdec[plane]);
    if (QuantChromaDc(h, dc, list, qp) && DropOrKeepChromaDc(h, plane, dc, list, qp)) {
      *flag = 1;
      mb.i_cbp_chroma = 1;
    }
  }
  return true;
}

// True when AC is coded.
bool EncodeChromaPlane(h264_t* h, int plane, int list, int qp, bool decimate) {
  h264_mb_t& mb = h->mb;
  uint8_t* const fdec = mb.pic.p_fdec[plane];
  alignas(32) int16_t dct[4][16];
  alignas(32) int16_t dc[4];
  h->dctf.sub8x8_dct(dct, mb.pic.p_fenc[plane], fdec);
  if (mb.b_noise_reduction) {
    for (auto& block : dct) Denoise(h, block, NR_CHROMA_4x4);
  }
  TakeChromaDc(dc, dct);

  int score = decimate ? 0 : kWorthChroma;
  unsigned blocks = Quant4x4x4(h, dct, list, qp, DCT_CHROMA_AC, 16 * plane);
  const bool ac = blocks != 0;
  for (; blocks; blocks &= blocks - 1) {
    const int i = std::countr_zero(blocks);
    int16_t* const levels = h->dct.luma4x4[16 * plane + i];
    h->zigzagf.scan_4x4(levels, dct[i]);
    h->quantf.dequant_4x4(dct[i], h->dequant4_mf[list], qp);
    if (score < kWorthChroma) score += h->quantf.decimate_score15(levels);
    mb.cache.non_zero_count[h264_scan8[16 * plane + i]] = 1;
  }

  uint8_t* const dc_flag = &mb.cache.non_zero_count[h264_scan8[CHROMA_DC + plane - 1]];
  *dc_flag = QuantChromaDc(h, dc, list, qp) != 0;
  if (!ac || score < kWorthChroma) {
    ClearChromaFlags(h, plane);
    if (*dc_flag) *dc_flag = DropOrKeepChromaDc(h, plane, dc, list, qp);
    return false;
  }
  if (*dc_flag) {
    KeepChromaDc(h, plane, dc);
    InverseChromaDc(dc, ChromaDcFactor(h, list, qp));
    for (int i = 0; i < 4; ++i) dct[i][0] = dc[i];
  }
  h->dctf.add8x8_idct(fdec, dct);
  return true;
}

void EncodeSkip(h264_t* h) {
  h264_mb_t& mb = h->mb;
  if (!mb.b_skip_mc && mb.i_type == B_SKIP) {
    h264_mb_mc(h);
  } else if (!mb.b_skip_mc) {
    h264_mb_mc_pskip_luma(h);
    h264_mb_mc_pskip_chroma(h);
  }
  ClearLumaFlags(h);
  ClearChromaFlags(h, 1);
  ClearChromaFlags(h, 2);
  mb.i_cbp_luma = mb.i_cbp_chroma = 0;
  mb.cbp[mb.i_mb_xy] = 0;
}

}  // namespace

void h264_mb_fill_topright(h264_t* h, int block) {
  if ((h->mb.i_neighbour4[block] & (MB_TOP | MB_TOPRIGHT)) != MB_TOP) return;
  uint8_t* const above = h->mb.pic.p_fdec[0] + LumaOffset(block, FDEC_STRIDE) - FDEC_STRIDE;
  std::memset(above + 4, above[3], 4);
}

void h264_mb_encode_i4x4(h264_t* h, int block, int qp, int mode, bool predict) {
  h264_mb_t& mb = h->mb;
  if (mb.b_lossless) return h264_lossless_i4x4(h, block, mode);
  uint8_t* const fdec = mb.pic.p_fdec[0] + LumaOffset(block, FDEC_STRIDE);
  alignas(32) int16_t dct[16];
  if (predict) h->predict_4x4[mode](fdec);
  h->dctf.sub4x4_dct(dct, mb.pic.p_fenc[0] + LumaOffset(block, FENC_STRIDE), fdec);
  if (mb.b_noise_reduction) Denoise(h, dct, NR_LUMA_4x4);
  const bool levels = Quant4x4(h, dct, CQM_4IY, qp, DCT_LUMA_4x4, block);
  mb.cache.non_zero_count[h264_scan8[block]] = levels;
  if (!levels) return;
  mb.i_cbp_luma |= 1 << (block >> 2);
  h->zigzagf.scan_4x4(h->dct.luma4x4[block], dct);
  h->quantf.dequant_4x4(dct, h->dequant4_mf[CQM_4IY], qp);
  h->dctf.add4x4_idct(fdec, dct);
}

void h264_mb_encode_i8x8(h264_t* h, int block, int qp, int mode, uint8_t* edge, bool predict) {
  h264_mb_t& mb = h->mb;
  uint8_t* const fdec = mb.pic.p_fdec[0] + QuadrantOffset(block, FDEC_STRIDE);
  alignas(32) int16_t dct[64];
  if (predict) {
    alignas(32) uint8_t own_edge[36];
    if (!edge) {
      edge = own_edge;
      h->predict_8x8_filter(fdec, edge, static_cast<int>(mb.i_neighbour8[block]),
                            h264_pred_i4x4_neighbors[mode]);
    }
    h->predict_8x8[mode](fdec, edge);
  }
  h->dctf.sub8x8_dct8(dct, mb.pic.p_fenc[0] + QuadrantOffset(block, FENC_STRIDE), fdec);
  const bool levels = Quant8x8(h, dct, CQM_4IY, qp, block);
  SetQuadrantFlags(h, block, levels);
  if (!levels) return;
  mb.i_cbp_luma |= 1 << block;
  h->zigzagf.scan_8x8(h->dct.luma8x8[block], dct);
  h->quantf.dequant_8x8(dct, h->dequant8_mf[CQM_4IY], qp);
  h->dctf.add8x8_idct8(fdec, dct);
}

void h264_mb_encode_chroma(h264_t* h, bool inter) {
  if (h->mb.b_lossless) return h264_lossless_chroma(h, inter);
  const int lowest_dc_only_qp = h->mb.b_trellis ? 12 : 18;
  h264_mb_t& mb = h->mb;
  const int qp = mb.i_chroma_qp;
  const int list = inter ? CQM_4PC : CQM_4IC;
  const bool decimate = inter && mb.b_dct_decimate;
  mb.i_cbp_chroma = 0;
  if (mb.b_noise_reduction) h->nr_count[NR_CHROMA_4x4] += 4;
  ClearChromaFlags(h, 1);
  ClearChromaFlags(h, 2);
  if (decimate && qp >= lowest_dc_only_qp && !mb.b_noise_reduction &&
      EncodeChromaDcOnly(h, list, qp))
    return;

  bool ac = false;
  for (int plane = 1; plane < 3; ++plane) ac |= EncodeChromaPlane(h, plane, list, qp, decimate);
  const bool dc = mb.cache.non_zero_count[h264_scan8[CHROMA_DC]] ||
                  mb.cache.non_zero_count[h264_scan8[CHROMA_DC + 1]];
  mb.i_cbp_chroma = ac ? 2 : dc;
}

bool h264_mb_transform_8x8_allowed(const h264_t* h) {
  const h264_mb_t& mb = h->mb;
  if (!h->pps.b_transform_8x8_mode || is_intra(mb.i_type) || is_skip(mb.i_type)) return false;
  return mb.i_type != P_8x8 || std::all_of(mb.i_sub_partition, mb.i_sub_partition + 4,
                                           [](int division) { return division == D_L0_8x8; });
}

void h264_macroblock_encode(h264_t* h) {
  h264_mb_t& mb = h->mb;
  mb.i_cbp_luma = 0;
  uint8_t* const nnz = mb.cache.non_zero_count;
  nnz[h264_scan8[LUMA_DC]] = 0;
  if (is_skip(mb.i_type)) return EncodeSkip(h);

  const bool inter = !is_intra(mb.i_type);
  if (mb.i_type == I_16x16) {
    mb.b_transform_8x8 = 0;
    if (mb.b_lossless) {
      h264_lossless_i16x16(h);
    } else {
      EncodeI16x16(h);
    }
  } else if (mb.i_type == I_8x8) {
    EncodeI8x8(h);
  } else if (mb.i_type == I_4x4) {
    EncodeI4x4(h);
  } else {
    if (!mb.b_skip_mc) h264_mb_mc(h);
    if (mb.b_lossless) {
      h264_lossless_inter(h);
    } else if (mb.b_transform_8x8) {
      EncodeInter8x8Transform(h);
    } else {
      EncodeInter4x4Transform(h);
    }
  }
  if (!inter) {
    h->predict_8x8c[mb.i_chroma_pred_mode](mb.pic.p_fdec[1]);
    h->predict_8x8c[mb.i_chroma_pred_mode](mb.pic.p_fdec[2]);
  }
  h264_mb_encode_chroma(h, inter);

  int cbp = mb.i_cbp_chroma << 4 | mb.i_cbp_luma;
  if (nnz[h264_scan8[LUMA_DC]]) cbp |= H264_CBP_LUMA_DC;
  if (nnz[h264_scan8[CHROMA_DC]]) cbp |= H264_CBP_CHROMA_DC;
  if (nnz[h264_scan8[CHROMA_DC + 1]]) cbp |= H264_CBP_CHROMA_DC << 1;
  mb.cbp[mb.i_mb_xy] = static_cast<int16_t>(cbp);

  if (mb.i_type == P_L0 && mb.i_partition == D_16x16 && cbp == 0 &&
      mb.cache.ref[0][H264_SCAN8_0] == 0 &&
      h264_pack_mv(mb.cache.mv[0][H264_SCAN8_0]) == h264_pack_mv(mb.cache.pskip_mv)) {
    mb.i_type = P_SKIP;
  }
  if (mb.i_type == B_DIRECT && mb.i_cbp_luma == 0 && mb.i_cbp_chroma == 0) mb.i_type = B_SKIP;
}

void h264_macroblock_encode_p8x8(h264_t* h, int i8) {
  h264_mb_t& mb = h->mb;
  const int qp = mb.i_qp;
  uint8_t* const fdec = mb.pic.p_fdec[0] + QuadrantOffset(i8, FDEC_STRIDE);
  const uint8_t* const fenc = mb.pic.p_fenc[0] + QuadrantOffset(i8, FENC_STRIDE);
  mb.i_cbp_luma &= ~(1 << i8);
  if (mb.b_transform_8x8) {
    alignas(32) int16_t dct[64];
    h->dctf.sub8x8_dct8(dct, fenc, fdec);
    bool levels = Quant8x8(h, dct, CQM_4PY, qp, i8);
    if (levels) {
      h->zigzagf.scan_8x8(h->dct.luma8x8[i8], dct);
      levels = !mb.b_dct_decimate || mb.b_trellis ||
               h->quantf.decimate_score64(h->dct.luma8x8[i8]) >= kWorthBlock8x8;
    }
    SetQuadrantFlags(h, i8, levels);
    if (levels) {
      h->quantf.dequant_8x8(dct, h->dequant8_mf[CQM_4PY], qp);
      h->dctf.add8x8_idct8(fdec, dct);
      mb.i_cbp_luma |= 1 << i8;
    }
  } else {
    alignas(32) int16_t dct[4][16];
    h->dctf.sub8x8_dct(dct, fenc, fdec);
    SetQuadrantFlags(h, i8, 0);
    if (mb.b_noise_reduction) {
      for (auto& block : dct) Denoise(h, block, NR_LUMA_4x4);
    }
    int score = mb.b_dct_decimate ? 0 : kWorthBlock8x8;
    unsigned blocks = Quant4x4x4(h, dct, CQM_4PY, qp, DCT_LUMA_4x4, 4 * i8);
    const bool levels = blocks != 0;
    for (; blocks; blocks &= blocks - 1) {
      const int i = std::countr_zero(blocks);
      h->zigzagf.scan_4x4(h->dct.luma4x4[4 * i8 + i], dct[i]);
      h->quantf.dequant_4x4(dct[i], h->dequant4_mf[CQM_4PY], qp);
      if (score < kWorthBlock8x8) score += h->quantf.decimate_score16(h->dct.luma4x4[4 * i8 + i]);
      mb.cache.non_zero_count[h264_scan8[4 * i8 + i]] = 1;
    }
    if (levels && score >= kWorthBlock8x8) {
      h->dctf.add8x8_idct(fdec, dct);
      mb.i_cbp_luma |= 1 << i8;
    } else {
      SetQuadrantFlags(h, i8, 0);
    }
  }

  const int x = 4 * (i8 & 1);
  const int y = 4 * (i8 >> 1);
  for (int plane = 1; plane < 3; ++plane) {
    alignas(32) int16_t dct[16];
    uint8_t* const chroma = mb.pic.p_fdec[plane] + y * FDEC_STRIDE + x;
    const int block = 16 * plane + i8;
    h->dctf.sub4x4_dct(dct, mb.pic.p_fenc[plane] + y * FENC_STRIDE + x, chroma);
    if (mb.b_noise_reduction) Denoise(h, dct, NR_CHROMA_4x4);
    dct[0] = 0;
    const bool levels = Quant4x4(h, dct, CQM_4PC, mb.i_chroma_qp, DCT_CHROMA_AC, block);
    mb.cache.non_zero_count[h264_scan8[block]] = levels;
    if (!levels) continue;
    h->zigzagf.scan_4x4(h->dct.luma4x4[block], dct);
    h->quantf.dequant_4x4(dct, h->dequant4_mf[CQM_4PC], mb.i_chroma_qp);
    h->dctf.add4x4_idct(chroma, dct);
  }
  mb.i_cbp_chroma = 2;
}

bool h264_macroblock_probe_skip(h264_t* h, bool predicted) {
  h264_mb_t& mb = h->mb;
  const h264_mb_pic_t& pic = mb.pic;
  alignas(32) int16_t dct[4][16];
  alignas(32) int16_t levels[16];

  if (!predicted) h264_mb_mc_pskip_luma(h);
  int score = 0;
  for (int i8 = 0; i8 < 4; ++i8) {
    h->dctf.sub8x8_dct(dct, pic.p_fenc[0] + QuadrantOffset(i8, FENC_STRIDE),
                       pic.p_fdec[0] + QuadrantOffset(i8, FDEC_STRIDE));
    if (mb.b_noise_reduction) {
      for (auto& block : dct) Denoise(h, block, NR_LUMA_4x4);
    }
    unsigned blocks = h->quantf.quant_4x4x4(dct, h->quant4_mf[CQM_4PY][mb.i_qp],
                                            h->quant4_bias[CQM_4PY][mb.i_qp]);
    for (; blocks; blocks &= blocks - 1) {
      h->zigzagf.scan_4x4(levels, dct[std::countr_zero(blocks)]);
      score += h->quantf.decimate_score16(levels);
      if (score >= kWorthMacroblock) return false;
    }
  }

  const int qp = mb.i_chroma_qp;
  const int threshold = ChromaThreshold(qp);
  if (!predicted) h264_mb_mc_pskip_chroma(h);
  for (int plane = 1; plane < 3; ++plane) {
    const uint8_t* const fenc = pic.p_fenc[plane];
    const uint8_t* const fdec = pic.p_fdec[plane];
    const int ssd = h->pixf.ssd[PIXEL_8x8](fenc, FENC_STRIDE, fdec, FDEC_STRIDE);
    if (ssd < threshold) continue;

    alignas(32) int16_t dc[4];
    if (mb.b_noise_reduction) {
      h->dctf.sub8x8_dct(dct, fenc, fdec);
      for (auto& block : dct) Denoise(h, block, NR_CHROMA_4x4);
      TakeChromaDc(dc, dct);
    } else {
      h->dctf.sub8x8_dct_dc(dc, fenc, fdec);
    }
    if (h->quantf.quant_2x2_dc(dc, QuantDcMf(h, CQM_4PC, qp), QuantDcBias(h, CQM_4PC, qp)))
      return false;
    if (ssd < 4 * threshold) continue;

    if (!mb.b_noise_reduction) {
      h->dctf.sub8x8_dct(dct, fenc, fdec);
      for (auto& block : dct) block[0] = 0;
    }
    unsigned blocks =
        h->quantf.quant_4x4x4(dct, h->quant4_mf[CQM_4PC][qp], h->quant4_bias[CQM_4PC][qp]);
    score = 0;
    for (; blocks; blocks &= blocks - 1) {
      h->zigzagf.scan_4x4(levels, dct[std::countr_zero(blocks)]);
      score += h->quantf.decimate_score15(levels);
      if (score >= kWorthChroma) return false;
    }
  }
  mb.b_skip_mc = 1;
  return true;
}

int h264_macroblock_qp_delta(const h264_t* h) {
  const h264_mb_t& mb = h->mb;
  const int delta = mb.i_qp - mb.i_last_qp;
  // A 16x16 macroblock always sends it. A higher QP for nothing would make the loop filter blur
  // more.
  if (mb.i_type == I_16x16) return mb.cbp[mb.i_mb_xy] == 0 ? std::min(delta, 0) : delta;
  return mb.i_cbp_luma || mb.i_cbp_chroma ? delta : 0;
}

void h264_noise_reduction_update(h264_t* h) {
  h->nr_offset = h->nr_offset_denoise;
  h->nr_residual_sum = h->nr_residual_sum_buf[0];
  h->nr_count = h->nr_count_buf[0];
  for (int category = 0; category < 3; ++category) {
    const bool big = category == NR_LUMA_8x8;
    const int size = big ? 64 : 16;
    uint32_t* const sum = h->nr_residual_sum[category];
    if (h->nr_count[category] > (big ? 1u << 16 : 1u << 18)) {
      for (int i = 0; i < size; ++i) sum[i] >>= 1;
      h->nr_count[category] >>= 1;
    }
    for (int i = 0; i < size; ++i) {
      const uint32_t weight = big ? h264_dct8_weight(i) : h264_dct4_weight(i);
      const uint64_t wanted = uint64_t{static_cast<uint32_t>(h->param.analyse.i_noise_reduction)} *
                                  h->nr_count[category] +
                              sum[i] / 2;
      const uint64_t offset = wanted / (uint64_t{sum[i]} * weight / 256 + 1);
      // The kernels compare signed words.
      h->nr_offset_denoise[category][i] =
          static_cast<uint16_t>(std::min<uint64_t>(offset, INT16_MAX));
    }
    h->nr_offset_denoise[category][0] = 0;
  }
}

}  // namespace OrvanRTC
