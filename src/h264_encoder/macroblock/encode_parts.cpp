// Parts of a macroblock coded on trial, and whether it needs to be coded at all.
#include <bit>

#include "h264_encoder/macroblock/coding_steps.h"
#include "h264_encoder/macroblock/encode.h"
#include "h264_encoder/macroblock/lossless.h"
#include "h264_encoder/macroblock/prediction.h"

namespace OrvanRTC {
namespace {

void Encode8x8Transform(h264_t* h, int block, const uint8_t* fenc, uint8_t* fdec, int list,
                        int qp) {
  const h264_mb_t& mb = h->mb;
  alignas(32) int16_t dct[64];
  h->dctf.sub8x8_dct8(dct, fenc, fdec);
  bool levels = Quant8x8(h, dct, list, qp, block);
  if (levels) {
    h->zigzagf.scan_8x8(h->dct.luma8x8[block], dct);
    levels = !mb.b_dct_decimate || mb.b_trellis ||
             h->quantf.decimate_score64(h->dct.luma8x8[block]) >= kWorthBlock8x8;
  }
  SetQuadrantFlags(h, block, levels);
  if (!levels) return;
  h->quantf.dequant_8x8(dct, h->dequant8_mf[list], qp);
  h->dctf.add8x8_idct8(fdec, dct);
  h->mb.i_cbp_luma |= 1 << (block & 3);
}

void Encode4x4Transform(h264_t* h, int block, const uint8_t* fenc, uint8_t* fdec, int list,
                        int qp) {
  const h264_mb_t& mb = h->mb;
  const int plane = block >> 2;
  alignas(32) int16_t dct[4][16];
  h->dctf.sub8x8_dct(dct, fenc, fdec);
  SetQuadrantFlags(h, block, 0);
  if (mb.b_noise_reduction) {
    for (auto& small : dct) Denoise(h, small, plane ? NR_CHROMA_4x4 : NR_LUMA_4x4);
  }
  int score = mb.b_dct_decimate ? 0 : kWorthBlock8x8;
  unsigned blocks =
      Quant4x4x4(h, dct, list, qp, h264_plane_category(DCT_LUMA_4x4, plane), 4 * block);
  if (!blocks) return;
  for (; blocks; blocks &= blocks - 1) {
    const int i = std::countr_zero(blocks);
    int16_t* const levels = h->dct.luma4x4[4 * block + i];
    h->zigzagf.scan_4x4(levels, dct[i]);
    h->quantf.dequant_4x4(dct[i], h->dequant4_mf[list], qp);
    if (score < kWorthBlock8x8) score += h->quantf.decimate_score16(levels);
    *BlockFlag(h, 4 * block + i) = 1;
  }
  if (score < kWorthBlock8x8) return SetQuadrantFlags(h, block, 0);
  h->dctf.add8x8_idct(fdec, dct);
  h->mb.i_cbp_luma |= 1 << (block & 3);
}

// One running score for the plane.
bool PlaneNeedsNothing(h264_t* h, int plane) {
  const h264_mb_t& mb = h->mb;
  const int qp = h264_plane_qp(mb, plane);
  const int list = h264_plane_list(CQM_4PY, plane);
  alignas(32) int16_t dct[4][16];
  alignas(32) int16_t levels[16];
  int score = 0;
  for (int i8 = 0; i8 < 4; ++i8) {
    h->dctf.sub8x8_dct(dct, mb.pic.p_fenc[plane] + QuadrantOffset(i8, FENC_STRIDE),
                       mb.pic.p_fdec[plane] + QuadrantOffset(i8, FDEC_STRIDE));
    if (mb.b_noise_reduction) {
      for (auto& block : dct) Denoise(h, block, plane ? NR_CHROMA_4x4 : NR_LUMA_4x4);
    }
    unsigned blocks = h->quantf.quant_4x4x4(dct, h->quant4_mf[list][qp], h->quant4_bias[list][qp]);
    for (; blocks; blocks &= blocks - 1) {
      h->zigzagf.scan_4x4(levels, dct[std::countr_zero(blocks)]);
      score += h->quantf.decimate_score16(levels);
      if (score >= kWorthMacroblock) return false;
    }
  }
  return true;
}

}  // namespace

void h264_macroblock_encode_p8x8(h264_t* h, int i8) {
  h264_mb_t& mb = h->mb;
  mb.i_cbp_luma &= ~(1 << i8);
  mb.i_cbp_chroma = 0;
  const int planes = h264_luma_planes(h);
  for (int plane = 0; plane < planes; ++plane) {
    const int block = 4 * plane + i8;
    const int qp = h264_plane_qp(mb, plane);
    const int list = h264_plane_list(CQM_4PY, plane);
    const uint8_t* const fenc = mb.pic.p_fenc[plane] + QuadrantOffset(i8, FENC_STRIDE);
    uint8_t* const fdec = mb.pic.p_fdec[plane] + QuadrantOffset(i8, FDEC_STRIDE);
    if (mb.b_lossless) {
      h264_lossless_inter_8x8(h, block);
    } else if (mb.b_transform_8x8) {
      Encode8x8Transform(h, block, fenc, fdec, list, qp);
    } else {
      Encode4x4Transform(h, block, fenc, fdec, list, qp);
    }
  }
  if (planes == 1) h264_mb_encode_chroma_p8x8(h, i8);
}

void h264_macroblock_encode_p4x4(h264_t* h, int block) {
  const h264_mb_t& mb = h->mb;
  for (int plane = 0; plane < h264_luma_planes(h); ++plane) {
    const int number = 16 * plane + block;
    if (mb.b_lossless) {
      h264_lossless_i4x4(h, number);
      continue;
    }
    const int qp = h264_plane_qp(mb, plane);
    const int list = h264_plane_list(CQM_4PY, plane);
    uint8_t* const fdec = mb.pic.p_fdec[plane] + LumaOffset(block, FDEC_STRIDE);
    alignas(32) int16_t dct[16];
    h->dctf.sub4x4_dct(dct, mb.pic.p_fenc[plane] + LumaOffset(block, FENC_STRIDE), fdec);
    const int category = h264_plane_category(DCT_LUMA_4x4, plane);
    const bool levels = Quant4x4(h, dct, list, qp, category, number) != 0;
    *BlockFlag(h, number) = levels;
    if (!levels) continue;
    h->zigzagf.scan_4x4(h->dct.luma4x4[number], dct);
    h->quantf.dequant_4x4(dct, h->dequant4_mf[list], qp);
    h->dctf.add4x4_idct(fdec, dct);
  }
}

bool h264_macroblock_probe_skip(h264_t* h, bool predicted) {
  if (!predicted) h264_mb_mc_pskip_luma(h);
  if (!PlaneNeedsNothing(h, 0)) return false;
  if (!predicted) h264_mb_mc_pskip_chroma(h);
  if (h264_luma_planes(h) == 3) {
    if (!PlaneNeedsNothing(h, 1) || !PlaneNeedsNothing(h, 2)) return false;
  } else if (!h264_mb_chroma_needs_nothing(h)) {
    return false;
  }
  h->mb.b_skip_mc = 1;
  return true;
}

}  // namespace OrvanRTC
