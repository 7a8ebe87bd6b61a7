// Chroma of fewer samples than luma: its DC is transformed once more, and often is all that is
// left.
#include <bit>

#include "h264_encoder/macroblock/coding_steps.h"
#include "h264_encoder/macroblock/encode.h"
#include "h264_encoder/macroblock/lossless.h"
#include "h264_encoder/macroblock/quant_tables.h"

namespace OrvanRTC {
namespace {

// Above this factor every level of the DC shows.
constexpr int kLargestOptimizedDc = 32 * 64;

// 4:2:0 has 4 blocks in each plane, 4:2:2 has 8.
template <int blocks>
struct Chroma {
  static constexpr bool kTall = blocks == 8;
  static constexpr int kSize = kTall ? PIXEL_8x16 : PIXEL_8x8;
  static constexpr int kHalves = blocks / 4;

  // The longer transform of the DC has another scale.
  static int DcQp(int qp) { return kTall ? qp + 3 : qp; }

  static int Threshold(int qp) {
    return kTall ? (h264_lambda2_tab[qp] + 16) >> 5 : (h264_lambda2_tab[qp] + 32) >> 6;
  }

  static void Transform(h264_t* h, int16_t (*dct)[16], const uint8_t* fenc, const uint8_t* fdec) {
    for (int half = 0; half < kHalves; ++half)
      h->dctf.sub8x8_dct(dct + 4 * half, fenc + 8 * half * FENC_STRIDE,
                         fdec + 8 * half * FDEC_STRIDE);
  }

  static void TransformDcAlone(const h264_t* h, int16_t* dc, const uint8_t* fenc,
                               const uint8_t* fdec) {
    (kTall ? h->dctf.sub8x16_dct_dc : h->dctf.sub8x8_dct_dc)(dc, fenc, fdec);
  }

  // Takes the DC out of the blocks and transforms them once more.
  static void TakeDc(const h264_t* h, int16_t* dc, int16_t (*dct)[16]) {
    if constexpr (kTall) return h->dctf.dct2x4dc(dc, dct);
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

  static bool QuantDc(h264_t* h, int16_t* dc, int list, int qp) {
    if (h->mb.b_trellis) return h264_quant_chroma_dc_trellis(h, dc, list, DcQp(qp));
    return QuantDcPlain(h, dc, list, qp);
  }
  static bool QuantDcPlain(const h264_t* h, int16_t* dc, int list, int qp) {
    const int mf = QuantDcMf(h, list, DcQp(qp));
    const int bias = QuantDcBias(h, list, DcQp(qp));
    int levels = 0;
    for (int half = 0; half < kHalves; ++half)
      levels |= h->quantf.quant_2x2_dc(dc + 4 * half, mf, bias);
    return levels != 0;
  }

  static int DcFactor(const h264_t* h, int list, int qp) {
    return h->dequant4_mf[list][DcQp(qp) % 6][0] << (DcQp(qp) / 6);
  }

  // False when no level is left that would show.
  static bool OptimizeDc(const h264_t* h, int16_t* dc, int list, int qp) {
    const int factor = DcFactor(h, list, qp);
    if (factor > kLargestOptimizedDc) return true;
    return (kTall ? h->quantf.optimize_chroma_2x4_dc : h->quantf.optimize_chroma_2x2_dc)(
               dc, factor) != 0;
  }

  // The levels as they are written.
  static void KeepDc(h264_t* h, int plane, const int16_t* dc) {
    const uint8_t* const scan = kTall ? h264_scan_dc422 : h264_scan_dc420;
    for (int i = 0; i < blocks; ++i) h->dct.chroma_dc[plane - 1][i] = dc[scan[i]];
  }

  // What each block gets of them, row by row.
  static void InverseDc(const h264_t* h, int16_t* dc, int list, int qp) {
    if constexpr (kTall)
      return h->quantf.idct_dequant_2x4_dconly(dc, h->dequant4_mf[list], DcQp(qp));
    const int factor = DcFactor(h, list, qp);
    const int top = dc[0] + dc[1];
    const int top_difference = dc[2] + dc[3];
    const int bottom = dc[0] - dc[1];
    const int bottom_difference = dc[2] - dc[3];
    dc[0] = static_cast<int16_t>(((top + top_difference) * factor) >> 5);
    dc[1] = static_cast<int16_t>(((top - top_difference) * factor) >> 5);
    dc[2] = static_cast<int16_t>(((bottom + bottom_difference) * factor) >> 5);
    dc[3] = static_cast<int16_t>(((bottom - bottom_difference) * factor) >> 5);
  }

  static bool DropOrKeepDc(h264_t* h, int plane, int16_t* dc, int list, int qp) {
    if (!OptimizeDc(h, dc, list, qp)) return false;
    KeepDc(h, plane, dc);
    InverseDc(h, dc, list, qp);
    for (int half = 0; half < kHalves; ++half)
      h->dctf.add8x8_idct_dc(h->mb.pic.p_fdec[plane] + 8 * half * FDEC_STRIDE, dc + 4 * half);
    return true;
  }

  // Where prediction and source are close, only their DC may still be worth coding. False when they
  // aren't close.
  static bool EncodeDcOnly(h264_t* h, int list, int qp) {
    h264_mb_t& mb = h->mb;
    const int threshold = Threshold(qp);
    int32_t ssd[3];
    int score = 0;
    for (int plane = 1; plane < 3; ++plane) {
      score += h->pixf.var_diff[kSize](mb.pic.p_fenc[plane], FENC_STRIDE, mb.pic.p_fdec[plane],
                                       FDEC_STRIDE, &ssd[plane]);
      if (score >= 4 * threshold) return false;
    }
    for (int plane = 1; plane < 3; ++plane) {
      uint8_t* const flag = BlockFlag(h, CHROMA_DC + plane - 1);
      *flag = 0;
      if (ssd[plane] <= threshold) continue;
      alignas(32) int16_t dc[blocks];
      TransformDcAlone(h, dc, mb.pic.p_fenc[plane], mb.pic.p_fdec[plane]);
      if (QuantDc(h, dc, list, qp) && DropOrKeepDc(h, plane, dc, list, qp)) {
        *flag = 1;
        mb.i_cbp_chroma = 1;
      }
    }
    return true;
  }

  // True when AC is coded.
  static bool EncodePlane(h264_t* h, int plane, int list, int qp, bool decimate) {
    h264_mb_t& mb = h->mb;
    uint8_t* const fdec = mb.pic.p_fdec[plane];
    alignas(32) int16_t dct[blocks][16];
    alignas(32) int16_t dc[blocks];
    Transform(h, dct, mb.pic.p_fenc[plane], fdec);
    if (mb.b_noise_reduction) {
      for (auto& block : dct) Denoise(h, block, NR_CHROMA_4x4);
    }
    TakeDc(h, dc, dct);

    int score = decimate ? 0 : kWorthChroma;
    bool ac = false;
    for (int half = 0; half < kHalves; ++half) {
      const int first = h264_chroma_block(plane, 4 * half);
      unsigned levels = Quant4x4x4(h, dct + 4 * half, list, qp, DCT_CHROMA_AC, first);
      ac |= levels != 0;
      for (; levels; levels &= levels - 1) {
        const int i = std::countr_zero(levels);
        int16_t* const block = dct[4 * half + i];
        int16_t* const kept = h->dct.luma4x4[first + i];
        h->zigzagf.scan_4x4(kept, block);
        h->quantf.dequant_4x4(block, h->dequant4_mf[list], qp);
        if (score < kWorthChroma) score += h->quantf.decimate_score15(kept);
        *BlockFlag(h, first + i) = 1;
      }
    }

    uint8_t* const dc_flag = BlockFlag(h, CHROMA_DC + plane - 1);
    *dc_flag = QuantDc(h, dc, list, qp);
    if (!ac || score < kWorthChroma) {
      ClearChromaFlags(h, plane);
      if (*dc_flag) *dc_flag = DropOrKeepDc(h, plane, dc, list, qp);
      return false;
    }
    if (*dc_flag) {
      KeepDc(h, plane, dc);
      InverseDc(h, dc, list, qp);
      for (int i = 0; i < blocks; ++i) dct[i][0] = dc[i];
    }
    for (int half = 0; half < kHalves; ++half)
      h->dctf.add8x8_idct(fdec + 8 * half * FDEC_STRIDE, dct + 4 * half);
    return true;
  }

  static void Encode(h264_t* h, bool inter) {
    h264_mb_t& mb = h->mb;
    const int lowest_dc_only_qp = mb.b_trellis ? 12 : 18;
    const int qp = mb.i_chroma_qp;
    const int list = inter ? CQM_4PC : CQM_4IC;
    const bool decimate = inter && mb.b_dct_decimate;
    mb.i_cbp_chroma = 0;
    if (mb.b_noise_reduction) h->nr_count[NR_CHROMA_4x4] += blocks;
    ClearChromaFlags(h, 1);
    ClearChromaFlags(h, 2);
    if (decimate && qp >= lowest_dc_only_qp && !mb.b_noise_reduction && EncodeDcOnly(h, list, qp))
      return;

    bool ac = false;
    for (int plane = 1; plane < 3; ++plane) ac |= EncodePlane(h, plane, list, qp, decimate);
    const bool dc = *BlockFlag(h, CHROMA_DC) || *BlockFlag(h, CHROMA_DC + 1);
    mb.i_cbp_chroma = ac ? 2 : dc;
  }

  // Whether the prediction will do without levels.
  static bool NeedsNothing(h264_t* h) {
    const h264_mb_t& mb = h->mb;
    const int qp = mb.i_chroma_qp;
    const int threshold = Threshold(qp);
    for (int plane = 1; plane < 3; ++plane) {
      const uint8_t* const fenc = mb.pic.p_fenc[plane];
      const uint8_t* const fdec = mb.pic.p_fdec[plane];
      const int ssd = h->pixf.ssd[kSize](fenc, FENC_STRIDE, fdec, FDEC_STRIDE);
      if (ssd < threshold) continue;

      alignas(32) int16_t dct[blocks][16];
      alignas(32) int16_t dc[blocks];
      if (mb.b_noise_reduction) {
        Transform(h, dct, fenc, fdec);
        for (auto& block : dct) Denoise(h, block, NR_CHROMA_4x4);
        TakeDc(h, dc, dct);
      } else {
        TransformDcAlone(h, dc, fenc, fdec);
      }
      if (QuantDcPlain(h, dc, CQM_4PC, qp)) return false;
      if (ssd < 4 * threshold) continue;

      if (!mb.b_noise_reduction) {
        Transform(h, dct, fenc, fdec);
        for (auto& block : dct) block[0] = 0;
      }
      int score = 0;
      for (int half = 0; half < kHalves; ++half) {
        unsigned coded = h->quantf.quant_4x4x4(dct + 4 * half, h->quant4_mf[CQM_4PC][qp],
                                               h->quant4_bias[CQM_4PC][qp]);
        for (; coded; coded &= coded - 1) {
          alignas(32) int16_t levels[16];
          h->zigzagf.scan_4x4(levels, dct[4 * half + std::countr_zero(coded)]);
          score += h->quantf.decimate_score15(levels);
          if (score >= kWorthChroma) return false;
        }
      }
    }
    return true;
  }
};

}  // namespace

void h264_mb_predict_chroma(h264_t* h, int mode) {
  if (h->mb.b_lossless) return h264_predict_lossless_chroma(h, mode);
  for (int plane = 1; plane < 3; ++plane) h->predict_chroma[mode](h->mb.pic.p_fdec[plane]);
}

void h264_mb_encode_chroma(h264_t* h, bool inter) {
  if (h->mb.b_lossless) return h264_lossless_chroma(h);
  if (h->mb.i_chroma_format == CHROMA_420) {
    Chroma<4>::Encode(h, inter);
  } else {
    Chroma<8>::Encode(h, inter);
  }
}

bool h264_mb_chroma_needs_nothing(h264_t* h) {
  return h->mb.i_chroma_format == CHROMA_420 ? Chroma<4>::NeedsNothing(h)
                                             : Chroma<8>::NeedsNothing(h);
}

void h264_mb_encode_chroma_p8x8(h264_t* h, int i8) {
  h264_mb_t& mb = h->mb;
  const int qp = mb.i_chroma_qp;
  const int rows = 2 >> mb.chroma_v_shift;  // of blocks
  for (int plane = 1; plane < 3; ++plane) {
    for (int row = 0; row < rows; ++row) {
      const int x = i8 & 1;
      const int y = (i8 >> 1) * rows + row;
      const int block = h264_chroma_block(plane, 2 * y + x);
      const uint8_t* const fenc = mb.pic.p_fenc[plane] + 4 * (y * FENC_STRIDE + x);
      uint8_t* const fdec = mb.pic.p_fdec[plane] + 4 * (y * FDEC_STRIDE + x);
      bool levels;
      if (mb.b_lossless) {
        int16_t dc;
        levels = h->zigzagf.sub_scan_4x4ac(h->dct.luma4x4[block], fenc, fdec, &dc) != 0;
        *BlockFlag(h, block) = levels;
        continue;
      }
      alignas(32) int16_t dct[16];
      h->dctf.sub4x4_dct(dct, fenc, fdec);
      if (mb.b_noise_reduction) Denoise(h, dct, NR_CHROMA_4x4);
      dct[0] = 0;
      levels = Quant4x4(h, dct, CQM_4PC, qp, DCT_CHROMA_AC, block);
      *BlockFlag(h, block) = levels;
      if (!levels) continue;
      h->zigzagf.scan_4x4(h->dct.luma4x4[block], dct);
      h->quantf.dequant_4x4(dct, h->dequant4_mf[CQM_4PC], qp);
      h->dctf.add4x4_idct(fdec, dct);
    }
  }
  mb.i_cbp_chroma = 2;
}

}  // namespace OrvanRTC
