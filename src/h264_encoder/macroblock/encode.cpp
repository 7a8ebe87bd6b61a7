// Codes a macroblock: prediction, transform, quantisation, and the reconstruction that a decoder
// will show.
#include "h264_encoder/macroblock/encode.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "h264_encoder/macroblock/coding_steps.h"
#include "h264_encoder/macroblock/lossless.h"
#include "h264_encoder/macroblock/macroblock_cache.h"
#include "h264_encoder/macroblock/prediction.h"
#include "h264_encoder/macroblock/quant_tables.h"

namespace OrvanRTC {
namespace {

int QuantLumaDc(h264_t* h, int16_t dc[16], int qp, int plane) {
  if (h->mb.b_trellis) return h264_quant_luma_dc_trellis(h, dc, qp, plane);
  const int list = h264_plane_list(CQM_4IY, plane);
  return h->quantf.quant_4x4_dc(dc, QuantDcMf(h, list, qp), QuantDcBias(h, list, qp));
}

// Predicts into the reconstruction and transforms the difference to the source. The 16 DCs go
// through a second transform of their own, while the AC is quantised block by block; both meet
// again in the inverse transform.
void EncodeI16x16(h264_t* h, int plane) {
  h264_mb_t& mb = h->mb;
  const int qp = h264_plane_qp(mb, plane);
  const int list = h264_plane_list(CQM_4IY, plane);
  uint8_t* const fdec = mb.pic.p_fdec[plane];
  alignas(32) int16_t dct[16][16];
  alignas(32) int16_t dc[16];

  h->predict_16x16[mb.i_intra16x16_pred_mode](fdec);
  ClearPlaneFlags(h, plane);
  h->dctf.sub16x16_dct(dct, mb.pic.p_fenc[plane], fdec);
  for (int i = 0; i < 16; ++i) {
    if (mb.b_noise_reduction) Denoise(h, dct[i], NR_LUMA_4x4);
    // The DCs are laid out by position, not by block number: the block in column 1 of row 1 goes
    // to dc[5].
    dc[h264_block_x[i] + 4 * h264_block_y[i]] = dct[i][0];
    // Without its DC, the block gives levels for the AC only.
    dct[i][0] = 0;
  }

  // Starting at 9, above kWorthMacroblock, turns dropping off, as no score can then fall short.
  int score = mb.b_dct_decimate ? 0 : 9;
  bool ac = false;
  const int category = h264_plane_category(DCT_LUMA_AC, plane);
  for (int i8 = 0; i8 < 4; ++i8) {
    const int first = 16 * plane + 4 * i8;
    unsigned blocks = Quant4x4x4(h, &dct[4 * i8], list, qp, category, first);
    // Each round clears the lowest set bit, so a mask of 1010 visits block 1 and then block 3.
    for (; blocks; blocks &= blocks - 1) {
      const int i = std::countr_zero(blocks);
      int16_t* const block = dct[4 * i8 + i];
      int16_t* const levels = h->dct.luma4x4[first + i];
      ac = true;
      h->zigzagf.scan_4x4(levels, block);
      h->quantf.dequant_4x4(block, h->dequant4_mf[list], qp);
      if (score < kWorthMacroblock) score += h->quantf.decimate_score15(levels);
      *BlockFlag(h, first + i) = 1;
    }
  }
  // The levels stay in h->dct, but with the flags cleared and ac false they are neither signalled
  // nor reconstructed.
  if (score < kWorthMacroblock) {
    ac = false;
    ClearPlaneFlags(h, plane);
  }
  // This macroblock type can only signal AC for all four quadrants or for none, so a single block
  // with levels sets all bits.
  if (ac) mb.i_cbp_luma = 15;

  h->dctf.dct4x4dc(dc);
  const bool has_dc = QuantLumaDc(h, dc, qp, plane);
  *BlockFlag(h, LUMA_DC + plane) = has_dc;
  if (has_dc) {
    // The levels have to be stored first, because the inverse transform and the scaling below work
    // in place.
    h->zigzagf.scan_4x4(h->dct.luma16x16_dc[plane], dc);
    h->dctf.idct4x4dc(dc);
    h->quantf.dequant_4x4_dc(dc, h->dequant4_mf[list], qp);
    // The AC scaling left these places at zero. Now they take the finished DCs, so that one
    // inverse transform covers both.
    for (int i = 0; i < 16; ++i) dct[i][0] = dc[h264_block_x[i] + 4 * h264_block_y[i]];
  }
  if (ac) {
    h->dctf.add16x16_idct(fdec, dct);
  } else if (has_dc) {
    // With DCs alone the full inverse transform isn't needed. With neither kind of level, the
    // prediction is already the reconstruction.
    h->dctf.add16x16_idct_dc(fdec, dc);
  }
}

// Intra analysis has coded all blocks but the last; its work is taken over.
void RestoreIntra(h264_t* h, const uint8_t* fdec, const uint32_t nnz[4], int cbp) {
  // The saved samples are packed 16 to a row, unlike the reconstruction, which has FDEC_STRIDE.
  // Only the first plane is restored.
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
    // Samples, flags and pattern come back for any value but 0; the levels only for 2.
    if (mb.i_skip_intra == 2)
      std::memcpy(h->dct.luma8x8, pic.i8x8_dct_buf, sizeof(pic.i8x8_dct_buf));
    // Goes on with the last luma block. The loop also codes the blocks of U and V when they are
    // coded like luma, as those were not restored.
    i8 = 3;
  }
  for (; i8 < 4 * h264_luma_planes(h); ++i8) {
    // U and V share the modes of luma: block 5 takes the mode of block 1.
    const int mode = mb.cache.intra4x4_pred_mode[h264_scan8[4 * (i8 & 3)]];
    h264_mb_encode_i8x8(h, i8, mode, nullptr, true);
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
  for (; block < 16 * h264_luma_planes(h); ++block) {
    // Has to come right before the block is predicted, since it reads samples that the blocks
    // before it have reconstructed.
    h264_mb_fill_topright(h, block);
    const int mode = mb.cache.intra4x4_pred_mode[h264_scan8[block & 15]];
    h264_mb_encode_i4x4(h, block, mode, true);
  }
}

// The search for the best levels knows by itself which blocks aren't worth it.
bool Decimates8x8(const h264_t* h) {
  return h->mb.b_dct_decimate && !(h->mb.b_trellis && h->pps.b_cabac);
}

// score_mb: what the levels of all planes so far are worth.
void EncodeInter8x8Transform(h264_t* h, int plane, int* score_mb) {
  h264_mb_t& mb = h->mb;
  const int qp = h264_plane_qp(mb, plane);
  const int list = h264_plane_list(CQM_4PY, plane);
  uint8_t* const fdec = mb.pic.p_fdec[plane];
  alignas(32) int16_t dct[4][64];
  ClearPlaneFlags(h, plane);
  h->dctf.sub16x16_dct8(dct, mb.pic.p_fenc[plane], fdec);
  // Only the count is kept here; Quant8x8 does the denoising itself, under the same category.
  if (mb.b_noise_reduction) h->nr_count[plane ? NR_CHROMA_8x8 : NR_LUMA_8x8] += 4;

  int marked = 0;
  const bool decimate = Decimates8x8(h);
  // From this start the check after the loop can't drop anything.
  if (!decimate) *score_mb = kWorthMacroblock;
  for (int i8 = 0; i8 < 4; ++i8) {
    const int block = 4 * plane + i8;
    if (!Quant8x8(h, dct[i8], list, qp, block)) continue;
    int16_t* const levels = h->dct.luma8x8[block];
    h->zigzagf.scan_8x8(levels, dct[i8]);
    const int score = decimate ? h->quantf.decimate_score64(levels) : kWorthBlock8x8;
    *score_mb += score;
    if (score >= kWorthBlock8x8) marked |= 1 << i8;
  }
  // The score runs on over the planes: if the first has 5 it is dropped, but 3 more from the
  // second make 8 and keep that one. Flags and reconstruction are untouched so far, so leaving
  // here needs no undoing.
  if (*score_mb < kWorthMacroblock) return;
  mb.i_cbp_luma |= marked;
  for (int i8 = 0; i8 < 4; ++i8) {
    if (!(marked & (1 << i8))) continue;
    h->quantf.dequant_8x8(dct[i8], h->dequant8_mf[list], qp);
    h->dctf.add8x8_idct8(fdec + QuadrantOffset(i8, FDEC_STRIDE), dct[i8]);
    SetQuadrantFlags(h, 4 * plane + i8, 1);
  }
}

void EncodeInter4x4Transform(h264_t* h, int plane, int* score_mb) {
  h264_mb_t& mb = h->mb;
  const int qp = h264_plane_qp(mb, plane);
  const int list = h264_plane_list(CQM_4PY, plane);
  const int category = h264_plane_category(DCT_LUMA_4x4, plane);
  uint8_t* const fdec = mb.pic.p_fdec[plane];
  alignas(32) int16_t dct[16][16];
  ClearPlaneFlags(h, plane);
  h->dctf.sub16x16_dct(dct, mb.pic.p_fenc[plane], fdec);
  if (mb.b_noise_reduction) {
    const int kind = plane ? NR_CHROMA_4x4 : NR_LUMA_4x4;
    h->nr_count[kind] += 16;
    for (auto& block : dct) Denoise(h, block, kind);
  }

  int marked = 0;
  for (int i8 = 0; i8 < 4; ++i8) {
    const int first = 16 * plane + 4 * i8;
    unsigned blocks = Quant4x4x4(h, &dct[4 * i8], list, qp, category, first);
    if (!blocks) continue;
    // Without decimation, a quadrant with levels passes both limits at once.
    int score = mb.b_dct_decimate ? 0 : kWorthMacroblock;
    for (; blocks; blocks &= blocks - 1) {
      const int i = std::countr_zero(blocks);
      int16_t* const block = dct[4 * i8 + i];
      int16_t* const levels = h->dct.luma4x4[first + i];
      // Stored before the scaling, which overwrites the block with its dequantised values.
      h->zigzagf.scan_4x4(levels, block);
      h->quantf.dequant_4x4(block, h->dequant4_mf[list], qp);
      if (score < kWorthMacroblock) score += h->quantf.decimate_score16(levels);
      *BlockFlag(h, first + i) = 1;
    }
    *score_mb += score;
    // Quadrant scores of 3, 5, 0 and 0 add up to 8, so the macroblock passes, but only quadrant 1
    // reaches 4 and is marked. The flags that the loop set for quadrant 0 have to be taken back.
    if (score < kWorthBlock8x8) {
      SetQuadrantFlags(h, 4 * plane + i8, 0);
    } else {
      marked |= 1 << i8;
    }
  }
  // Unlike in the 8x8 transform, flags were already set in the loop and must go.
  if (*score_mb < kWorthMacroblock) return ClearPlaneFlags(h, plane);
  mb.i_cbp_luma |= marked;
  for (int i8 = 0; i8 < 4; ++i8) {
    if (marked & (1 << i8))
      h->dctf.add8x8_idct(fdec + QuadrantOffset(i8, FDEC_STRIDE), &dct[4 * i8]);
  }
}

void EncodeInter(h264_t* h) {
  // When this is skipped, the reconstruction buffer must already hold the prediction, since the
  // residual is taken against it.
  if (!h->mb.b_skip_mc) h264_mb_mc(h);
  // Shared by all planes, so that their levels are judged together.
  int score = 0;
  for (int plane = 0; plane < h264_luma_planes(h); ++plane) {
    if (h->mb.b_lossless) {
      for (int i8 = 4 * plane; i8 < 4 * plane + 4; ++i8) h264_lossless_inter_8x8(h, i8);
    } else if (h->mb.b_transform_8x8) {
      EncodeInter8x8Transform(h, plane, &score);
    } else {
      EncodeInter4x4Transform(h, plane, &score);
    }
  }
}

// The prediction is the whole result. Flags and patterns are still cleared, because neighbouring
// macroblocks read them.
void EncodeSkip(h264_t* h) {
  h264_mb_t& mb = h->mb;
  if (!mb.b_skip_mc && mb.i_type == B_SKIP) {
    h264_mb_mc(h);
  } else if (!mb.b_skip_mc) {
    h264_mb_mc_pskip_luma(h);
    h264_mb_mc_pskip_chroma(h);
  }
  ClearPlaneFlags(h, 0);
  for (int plane = 1; plane < 3; ++plane) {
    if (mb.i_chroma_format == CHROMA_444) {
      ClearPlaneFlags(h, plane);
    } else {
      ClearChromaFlags(h, plane);
    }
  }
  mb.i_cbp_luma = mb.i_cbp_chroma = 0;
  mb.cbp[mb.i_mb_xy] = 0;
}

// The samples are sent as they are.
void EncodePcm(h264_t* h) {
  h264_mb_t& mb = h->mb;
  const h264_mb_pic_t& pic = mb.pic;
  h->mc.copy[PIXEL_16x16](pic.p_fdec[0], FDEC_STRIDE, pic.p_fenc[0], FENC_STRIDE, 16);
  // The size sets only the width, and the height is passed separately: halved both ways, chroma is
  // 8x8; halved only across, it is 8x16.
  const int size = mb.chroma_h_shift ? PIXEL_8x8 : PIXEL_16x16;
  for (int plane = 1; plane < 3; ++plane) {
    h->mc.copy[size](pic.p_fdec[plane], FDEC_STRIDE, pic.p_fenc[plane], FENC_STRIDE,
                     16 >> mb.chroma_v_shift);
  }
  // Neighbours take it for a macroblock that is full of levels.
  mb.b_transform_8x8 = 0;
  mb.i_cbp_luma = 15;
  // Chroma that is coded like luma is covered by the luma pattern and has none of its own.
  mb.i_cbp_chroma = mb.i_chroma_format == CHROMA_444 ? 0 : 2;
  // The factor 7 sets the DC bits of all three planes, which lie next to each other.
  mb.cbp[mb.i_mb_xy] =
      static_cast<int16_t>(7 * H264_CBP_LUMA_DC | mb.i_cbp_chroma << 4 | mb.i_cbp_luma);
  constexpr int kMostLevels = 16;
  // CABAC contexts only ask whether a block has levels, while CAVLC picks its tables by their
  // number.
  const int count = h->pps.b_cabac ? 1 : kMostLevels;
  for (int block = 0; block < 48; ++block) *BlockFlag(h, block) = static_cast<uint8_t>(count);
}

}  // namespace

void h264_mb_fill_topright(h264_t* h, int block) {
  // Acts only if the row above exists but its continuation to the right doesn't. The last sample
  // above the block is then repeated four times, in the reconstruction buffer itself.
  if ((h->mb.i_neighbour4[block & 15] & (MB_TOP | MB_TOPRIGHT)) != MB_TOP) return;
  uint8_t* const above =
      h->mb.pic.p_fdec[block >> 4] + LumaOffset(block, FDEC_STRIDE) - FDEC_STRIDE;
  std::memset(above + 4, above[3], 4);
}

// Codes one block and reconstructs it at once, because the blocks after it are predicted from its
// samples. Without `predict`, the prediction must already be in the reconstruction buffer.
void h264_mb_encode_i4x4(h264_t* h, int block, int mode, bool predict) {
  h264_mb_t& mb = h->mb;
  if (mb.b_lossless) {
    if (predict) h264_predict_lossless_4x4(h, block, mode);
    return h264_lossless_i4x4(h, block);
  }
  const int plane = block >> 4;
  const int qp = h264_plane_qp(mb, plane);
  const int list = h264_plane_list(CQM_4IY, plane);
  uint8_t* const fdec = mb.pic.p_fdec[plane] + LumaOffset(block, FDEC_STRIDE);
  alignas(32) int16_t dct[16];
  if (predict) h->predict_4x4[mode](fdec);
  h->dctf.sub4x4_dct(dct, mb.pic.p_fenc[plane] + LumaOffset(block, FENC_STRIDE), fdec);
  if (mb.b_noise_reduction) Denoise(h, dct, plane ? NR_CHROMA_4x4 : NR_LUMA_4x4);
  const bool levels = Quant4x4(h, dct, list, qp, h264_plane_category(DCT_LUMA_4x4, plane), block);
  *BlockFlag(h, block) = levels;
  // The prediction stays as the reconstruction, and the cleared flag tells that the stored levels
  // don't belong to this block.
  if (!levels) return;
  // Planes share the four bits: block 22, in the second plane, gives (22 >> 2) & 3 = 1 and sets
  // bit 1.
  mb.i_cbp_luma |= 1 << ((block >> 2) & 3);
  h->zigzagf.scan_4x4(h->dct.luma4x4[block], dct);
  h->quantf.dequant_4x4(dct, h->dequant4_mf[list], qp);
  h->dctf.add4x4_idct(fdec, dct);
}

// `edge` may hold neighbouring samples that are already filtered; if it is null, they are filtered
// here for the given mode. It isn't read when `predict` is false.
void h264_mb_encode_i8x8(h264_t* h, int block, int mode, uint8_t* edge, bool predict) {
  h264_mb_t& mb = h->mb;
  const int plane = block >> 2;
  const int qp = h264_plane_qp(mb, plane);
  const int list = h264_plane_list(CQM_4IY, plane);
  uint8_t* const fdec = mb.pic.p_fdec[plane] + QuadrantOffset(block, FDEC_STRIDE);
  alignas(32) int16_t dct[64];
  if (predict) {
    alignas(32) uint8_t own_edge[36];
    if (!edge) {
      edge = own_edge;
      h->predict_8x8_filter(fdec, edge, static_cast<int>(mb.i_neighbour8[block & 3]),
                            h264_pred_i4x4_neighbors[mode]);
    }
    h->predict_8x8[mode](fdec, edge);
  }
  h->dctf.sub8x8_dct8(dct, mb.pic.p_fenc[plane] + QuadrantOffset(block, FENC_STRIDE), fdec);
  const bool levels = Quant8x8(h, dct, list, qp, block);
  // One 8x8 block stands for four flags, as neighbours look at units of 4x4.
  SetQuadrantFlags(h, block, levels);
  if (!levels) return;
  mb.i_cbp_luma |= 1 << (block & 3);
  h->zigzagf.scan_8x8(h->dct.luma8x8[block], dct);
  h->quantf.dequant_8x8(dct, h->dequant8_mf[list], qp);
  h->dctf.add8x8_idct8(fdec, dct);
}

// Intra macroblocks are refused because their type already decides the transform. In P_8x8, each
// quadrant must be undivided, or a transform would span blocks with different vectors.
bool h264_mb_transform_8x8_allowed(const h264_t* h) {
  const h264_mb_t& mb = h->mb;
  if (!h->pps.b_transform_8x8_mode || is_intra(mb.i_type) || is_skip(mb.i_type)) return false;
  return mb.i_type != P_8x8 || std::all_of(mb.i_sub_partition, mb.i_sub_partition + 4,
                                           [](int division) { return division == D_L0_8x8; });
}

// Expects type, modes and vectors to be chosen. Leaves levels, flags, patterns and the
// reconstruction behind, and may turn the type into a skipped one at the end.
void h264_macroblock_encode(h264_t* h) {
  h264_mb_t& mb = h->mb;
  if (mb.i_type == I_PCM) return EncodePcm(h);
  // The coders below mostly add bits to the pattern, so it has to start empty.
  mb.i_cbp_luma = 0;
  const int planes = h264_luma_planes(h);
  // Only 16x16 intra coding sets these for luma, so flags of an earlier macroblock would otherwise
  // remain.
  for (int plane = 0; plane < planes; ++plane) *BlockFlag(h, LUMA_DC + plane) = 0;
  if (is_skip(mb.i_type)) return EncodeSkip(h);

  const bool inter = !is_intra(mb.i_type);
  if (mb.i_type == I_16x16) {
    mb.b_transform_8x8 = 0;
    for (int plane = 0; plane < planes; ++plane) {
      if (mb.b_lossless) {
        h264_predict_lossless_16x16(h, plane, mb.i_intra16x16_pred_mode);
        h264_lossless_i16x16(h, plane);
      } else {
        EncodeI16x16(h, plane);
      }
    }
  } else if (mb.i_type == I_8x8) {
    EncodeI8x8(h);
  } else if (mb.i_type == I_4x4) {
    EncodeI4x4(h);
  } else {
    EncodeInter(h);
  }
  if (planes == 3) {
    mb.i_cbp_chroma = 0;
  } else {
    if (!inter) h264_mb_predict_chroma(h, mb.i_chroma_pred_mode);
    h264_mb_encode_chroma(h, inter);
  }

  // Luma takes the lowest four bits and chroma the next ones: chroma 2 with luma 5 gives 0x25. The
  // DC flags are added below.
  int cbp = mb.i_cbp_chroma << 4 | mb.i_cbp_luma;
  for (int plane = 0; plane < 3; ++plane) {
    if (*BlockFlag(h, LUMA_DC + plane)) cbp |= H264_CBP_LUMA_DC << plane;
  }
  mb.cbp[mb.i_mb_xy] = static_cast<int16_t>(cbp);

  // A skipped macroblock sends neither vector nor levels, so this holds only if the decoder would
  // arrive at the same: one partition, reference 0, the predicted skip vector and an empty
  // pattern, DC bits included.
  if (mb.i_type == P_L0 && mb.i_partition == D_16x16 && cbp == 0 &&
      mb.cache.ref[0][H264_SCAN8_0] == 0 &&
      h264_pack_mv(mb.cache.mv[0][H264_SCAN8_0]) == h264_pack_mv(mb.cache.pskip_mv)) {
    mb.i_type = P_SKIP;
  }
  // Direct vectors are derived anyway, so a lack of levels is enough.
  if (mb.i_type == B_DIRECT && mb.i_cbp_luma == 0 && mb.i_cbp_chroma == 0) mb.i_type = B_SKIP;
}

// For a 16x16 macroblock with an empty pattern, a delta of 3 becomes 0 while -2 stays -2.
int h264_macroblock_qp_delta(const h264_t* h) {
  const h264_mb_t& mb = h->mb;
  const int delta = mb.i_qp - mb.i_last_qp;
  // A 16x16 macroblock always sends it. A higher QP for nothing would make the loop filter blur
  // more.
  if (mb.i_type == I_16x16) return mb.cbp[mb.i_mb_xy] == 0 ? std::min(delta, 0) : delta;
  // Without levels the delta isn't sent, so the decoder stays at the last QP.
  return mb.i_cbp_luma || mb.i_cbp_chroma ? delta : 0;
}

// Derives new offsets from the residuals gathered so far. Coefficients with a small sum get large
// offsets, and those with a large sum hardly any.
void h264_noise_reduction_update(h264_t* h) {
  h->nr_offset = h->nr_offset_denoise;
  h->nr_residual_sum = h->nr_residual_sum_buf[0];
  h->nr_count = h->nr_count_buf[0];
  for (int category = 0; category < H264_NR_CATEGORIES; ++category) {
    const bool big = category == NR_LUMA_8x8 || category == NR_CHROMA_8x8;
    const int size = big ? 64 : 16;
    uint32_t* const sum = h->nr_residual_sum[category];
    // Halving sums and count together keeps their ratio, bounds them, and lets newer residuals
    // weigh more than old ones.
    if (h->nr_count[category] > (big ? 1u << 16 : 1u << 18)) {
      for (int i = 0; i < size; ++i) sum[i] >>= 1;
      h->nr_count[category] >>= 1;
    }
    for (int i = 0; i < size; ++i) {
      const uint32_t weight = big ? h264_dct8_weight(i) : h264_dct4_weight(i);
      // With a strength of 100, a count of 1000, a sum of 20000 and a weight of 256, this is
      // 100000 + 10000, and the offset is 110000 / 20001 = 5.
      const uint64_t wanted = uint64_t{static_cast<uint32_t>(h->param.analyse.i_noise_reduction)} *
                                  h->nr_count[category] +
                              sum[i] / 2;
      // The added 1 keeps a sum of 0 from dividing by zero; the quotient can then be huge, hence
      // the limit below.
      const uint64_t offset = wanted / (uint64_t{sum[i]} * weight / 256 + 1);
      // The kernels compare signed words.
      h->nr_offset_denoise[category][i] =
          static_cast<uint16_t>(std::min<uint64_t>(offset, INT16_MAX));
    }
    // The DC carries the block's mean, so it is exempt from denoising.
    h->nr_offset_denoise[category][0] = 0;
  }
}

}  // namespace OrvanRTC
