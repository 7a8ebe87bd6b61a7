// Intra modes of a macroblock: whole, in 8x8 and in 4x4 blocks, and of its chroma.
#include <algorithm>
#include <cstring>
#include <span>

#include "h264_encoder/analysis/analyse.h"
#include "h264_encoder/analysis/intra_modes.h"
#include "h264_encoder/macroblock/encode.h"
#include "h264_encoder/macroblock/lossless.h"
#include "h264_encoder/macroblock/macroblock_cache.h"
#include "h264_encoder/macroblock/prediction.h"

namespace OrvanRTC {
namespace {

// Bits of a 16x16 or chroma mode in the stream.
int ModeBits(int mode) { return bs_size_ue(static_cast<uint32_t>(mode)); }
// In B pictures intra types are far down the list.
int TypeCost(const h264_t* h, const h264_mb_analysis_t& a) {
  return h->sh.i_type == SLICE_TYPE_B ? 9 * a.i_lambda : 0;
}

// Without loss, predictions are others than those that can be compared three at a time.
enum Thoroughness { kShortcuts, kUntilPerfect, kEveryMode, kOneByOne };

// Keeps the cheapest offer, and the first one among equals, so the order in which modes are
// offered matters. An offer of COST_MAX is never taken.
struct Choice {
  int cost = COST_MAX;
  int mode = 0;
  void Offer(int other_cost, int other_mode) {
    if (other_cost < cost) *this = {other_cost, other_mode};
  }
};

// The cheapest mode of a 4x4 or 8x8 block. Costs are without the 3 bits that every mode but the
// predicted one takes: that one gets them back. `report` hears of every mode tried.
template <typename CostsOfThree, typename CostOf, typename Report>
Choice ChooseBlockMode(uint32_t neighbours, int predicted, int three_bits,
                       Thoroughness thoroughness, CostsOfThree costs_of_three, CostOf cost_of,
                       Report report) {
  Choice best;
  std::span<const int8_t> modes = h264_modes_block(neighbours);
  // Every list with more than four modes begins with DC, horizontal and vertical, the three that
  // are measured together. Shorter lists go through the loop below from their first mode.
  if (modes.size() > 4 && thoroughness != kOneByOne) {
    int32_t costs[9] = {};
    costs_of_three(costs);
    // Read before the predicted mode gets its bits back, so that the direction depends on the
    // picture alone.
    const bool favour_vertical = costs[I_PRED_4x4_H] > costs[I_PRED_4x4_V];
    // The mode is used as an index and must be one of the nine real ones. If it isn't among the
    // first three, this entry isn't read, and the mode gets its bits back in the loop below.
    costs[predicted] -= three_bits;
    for (const int mode : modes.first(3)) {
      report(mode, costs[mode]);
      best.Offer(costs[mode], mode);
    }
    // The shortcut list has just the directions near the better of horizontal and vertical;
    // otherwise everything after the first three follows.
    modes = thoroughness == kShortcuts ? h264_modes_block_shortcut(neighbours, favour_vertical)
                                       : modes.subspan(3);
  }
  for (const int mode : modes) {
    // At 0 or below, the prediction is exact or differs by no more than the bits given back. Modes
    // skipped here are never reported, so whoever collects costs must have set them beforehand.
    if (best.cost <= 0 && thoroughness < kEveryMode) break;
    // DC has variants for missing neighbours, which the stream doesn't tell apart, so the mode is
    // mapped before it is compared.
    const bool free = h264_mb_pred_mode4x4_fix(mode) == predicted;
    const int cost = cost_of(mode) - (free ? three_bits : 0);
    report(mode, cost);
    best.Offer(cost, mode);
  }
  return best;
}

// What the blocks coded on the way leave behind, for the final encoding.
void KeepBlocks(const h264_t* h, uint8_t* fdec_buf, uint32_t nnz_buf[4], int32_t* cbp) {
  h->mc.copy[PIXEL_16x16](fdec_buf, 16, h->mb.pic.p_fdec[0], FDEC_STRIDE, 16);
  for (int row = 0; row < 4; ++row) {
    // The four counts of a row lie side by side in the cache, but rows are 8 apart, so each row is
    // packed into one 32-bit word.
    std::memcpy(&nnz_buf[row], &h->mb.cache.non_zero_count[H264_SCAN8_0 + 8 * row], 4);
  }
  *cbp = h->mb.i_cbp_luma;
}

// Where modes are measured afterwards, the shortcuts would hide the best of them.
Thoroughness How(const h264_t* h, const h264_mb_analysis_t& a, bool measured_by_mode) {
  if (h->mb.b_lossless) return kOneByOne;
  // Without fast intra this holds for i_mbrd 0 alone, with it also for 1.
  if (a.i_mbrd < 1 + a.b_fast_intra) return kShortcuts;
  return a.i_mbrd >= 2 && measured_by_mode ? kEveryMode : kUntilPerfect;
}

void Analyse16x16(h264_t* h, h264_mb_analysis_t* a, int limit) {
  const uint8_t* fenc = h->mb.pic.p_fenc[0];
  uint8_t* fdec = h->mb.pic.p_fdec[0];
  const auto cost_of = [&](int mode) {
    if (h->mb.b_lossless) {
      h264_predict_lossless_16x16(h, 0, mode);
    } else {
      // Predictions are written over the reconstruction. After this function it holds the mode
      // tried last, which need not be the best one.
      h->predict_16x16[mode](fdec);
    }
    return h->pixf.mbcmp[PIXEL_16x16](fenc, FENC_STRIDE, fdec, FDEC_STRIDE) +
           a->i_lambda * ModeBits(h264_mb_pred_mode16x16_fix[mode]);
  };
  Choice best;
  // Modes that are unavailable or left out keep COST_MAX and so can't be taken for measured ones.
  std::fill(std::begin(a->i_satd_i16x16_dir), std::end(a->i_satd_i16x16_dir), COST_MAX);
  const auto offer = [&](int cost, int mode) {
    a->i_satd_i16x16_dir[mode] = cost;
    best.Offer(cost, mode);
  };
  const std::span<const int8_t> modes = h264_modes_16x16(h->mb.i_neighbour_intra);
  // Four modes means that left, top and corner all exist, which the combined measurement needs.
  if (modes.size() == 4 && !h->mb.b_lossless) {
    int32_t costs[4];
    h->pixf.intra_mbcmp_x3_16x16(fenc, fdec, costs);
    for (const int mode : modes.first(3)) offer(costs[mode] + a->i_lambda * ModeBits(mode), mode);
    // The plane is expensive to predict, and only good where one of the others is useful.
    if (best.cost <= limit) offer(cost_of(I_PRED_16x16_P), I_PRED_16x16_P);
  } else {
    for (const int mode : modes) offer(cost_of(mode), mode);
  }
  // The type's cost is added to the total only; the costs by mode are without it.
  a->i_satd_i16x16 = best.cost + TypeCost(h, *a);
  a->i_predict16x16 = best.mode;
}

// Each block is coded at once, as the next one is predicted from it. Returns the cost for all four,
// also where it gave up earlier.
int Analyse8x8(h264_t* h, h264_mb_analysis_t* a, int limit) {
  // SATD is replaced by its 8x8 counterpart, to match the size of the transform. Any other metric
  // is used as it is.
  const bool satd = h->pixf.mbcmp[PIXEL_8x8] == h->pixf.satd[PIXEL_8x8];
  const h264_pixel_cmp_t metric = satd ? h->pixf.sa8d[PIXEL_8x8] : h->pixf.mbcmp[PIXEL_8x8];
  alignas(32) uint8_t edge[36];
  // One bit for each block. With the 3 added per block below, a mode costs 4 bits, and the
  // predicted one, which gets 3 back, costs 1.
  int cost = 4 * a->i_lambda + TypeCost(h, *a);
  h->mb.i_cbp_luma = 0;
  for (int i = 0; i < 4; ++i) {
    const int x = i & 1;
    const int y = i >> 1;
    const uint8_t* fenc = h->mb.pic.p_fenc[0] + 8 * x + 8 * y * FENC_STRIDE;
    uint8_t* fdec = h->mb.pic.p_fdec[0] + 8 * x + 8 * y * FDEC_STRIDE;
    const uint32_t neighbours = h->mb.i_neighbour8[i];
    std::fill(std::begin(a->i_satd_i8x8_dir[i]), std::end(a->i_satd_i8x8_dir[i]), COST_MAX);
    // The filtered neighbours are made once and serve all modes of this block as well as its final
    // prediction.
    h->predict_8x8_filter(fdec, edge, static_cast<int>(neighbours), MB_LEFT | MB_TOP | MB_TOPRIGHT);
    const Choice best = ChooseBlockMode(
        neighbours, h264_mb_predict_intra4x4_mode(h, 4 * i), 3 * a->i_lambda, How(h, *a, true),
        [&](int32_t* costs) { h->pixf.intra_mbcmp_x3_8x8(fenc, edge, costs); },
        [&](int mode) {
          h->predict_8x8[mode](fdec, edge);
          return metric(fenc, FENC_STRIDE, fdec, FDEC_STRIDE);
        },
        [&](int mode, int mode_cost) {
          // Puts the 4 bits back, so that these entries are complete: distortion plus 4 lambda, or
          // plus 1 lambda for the predicted mode.
          a->i_satd_i8x8_dir[i][mode] = mode_cost + 4 * a->i_lambda;
        });
    a->i_predict8x8[i] = best.mode;
    cost += best.cost + 3 * a->i_lambda;
    // No other block is predicted from the last one, so it isn't coded here. What KeepBlocks saves
    // therefore has three coded blocks.
    if (i == 3) break;
    // The cost so far is scaled up to four blocks: 900 after two of them returns 1800. i_satd_i8x8
    // isn't written then.
    if (cost > limit) return cost * 4 / (i + 1);
    // The modes tried have overwritten the block, so the best one is predicted again before the
    // residual is coded on top of it.
    h->predict_8x8[best.mode](fdec, edge);
    // The next block derives its predicted mode from this entry.
    h264_macroblock_cache_intra8x8_pred(h, 2 * x, 2 * y, best.mode);
    h264_mb_encode_i8x8(h, i, best.mode, edge, false);
  }
  a->i_satd_i8x8 = cost;
  if (h->mb.i_skip_intra) {
    h264_mb_pic_t& pic = h->mb.pic;
    KeepBlocks(h, pic.i8x8_fdec_buf, pic.i8x8_nnz_buf, &pic.i8x8_cbp);
    if (h->mb.i_skip_intra == 2)
      std::memcpy(pic.i8x8_dct_buf, h->dct.luma8x8, sizeof(pic.i8x8_dct_buf));
  }
  return cost;
}

void Analyse4x4(h264_t* h, h264_mb_analysis_t* a, int limit) {
  const auto predict = [h](int block, int mode) {
    if (h->mb.b_lossless) return h264_predict_lossless_4x4(h, block, mode);
    h->predict_4x4[mode](h->mb.pic.p_fdec[0] + 4 * h264_block_x[block] +
                         4 * h264_block_y[block] * FDEC_STRIDE);
  };
  // Many small modes cost more than their bits say.
  int cost = 40 * a->i_lambda + TypeCost(h, *a);
  h->mb.i_cbp_luma = 0;
  for (int i = 0; i < 16; ++i) {
    const int x = 4 * h264_block_x[i];
    const int y = 4 * h264_block_y[i];
    const uint8_t* fenc = h->mb.pic.p_fenc[0] + x + y * FENC_STRIDE;
    uint8_t* fdec = h->mb.pic.p_fdec[0] + x + y * FDEC_STRIDE;
    // Modes that reach to the upper right read these samples, so they have to be in place before
    // the first one is tried.
    h264_mb_fill_topright(h, i);
    const Choice best = ChooseBlockMode(
        h->mb.i_neighbour4[i], h264_mb_predict_intra4x4_mode(h, i), 3 * a->i_lambda,
        How(h, *a, false), [&](int32_t* costs) { h->pixf.intra_mbcmp_x3_4x4(fenc, fdec, costs); },
        [&](int mode) {
          predict(i, mode);
          return h->pixf.mbcmp[PIXEL_4x4](fenc, FENC_STRIDE, fdec, FDEC_STRIDE);
        },
        [](int, int) {});
    a->i_predict4x4[i] = best.mode;
    cost += best.cost + 3 * a->i_lambda;
    if (i == 15) break;
    // Giving up leaves i_satd_i4x4 and the saved blocks as they were, so the modes chosen so far
    // don't count.
    if (cost > limit) return;
    predict(i, best.mode);
    // Both this and the coding below must precede the next block, which takes its predicted mode
    // and its neighbouring samples from them.
    h->mb.cache.intra4x4_pred_mode[h264_scan8[i]] = static_cast<int8_t>(best.mode);
    h264_mb_encode_i4x4(h, i, best.mode, false);
  }
  a->i_satd_i4x4 = cost;
  if (h->mb.i_skip_intra) {
    h264_mb_pic_t& pic = h->mb.pic;
    KeepBlocks(h, pic.i4x4_fdec_buf, pic.i4x4_nnz_buf, &pic.i4x4_cbp);
    if (h->mb.i_skip_intra == 2)
      std::memcpy(pic.i4x4_dct_buf, h->dct.luma4x4, sizeof(pic.i4x4_dct_buf));
  }
}

}  // namespace

void h264_mb_analyse_intra(h264_t* h, h264_mb_analysis_t* a, int i_satd_inter) {
  // How far above inter the costs of whole and of 8x8 blocks may lie for the smaller ones to be
  // tried, by sub-sample level.
  constexpr int kHalves16x16[12] = {2, 2, 2, 3, 3, 4, 4, 4, 4, 4, 4, 4};
  constexpr int kQuarters8x8[12] = {4, 4, 4, 5, 5, 5, 6, 6, 6, 6, 6, 6};
  const int level = h->mb.i_subpel_refine;
  const uint32_t flags =
      h->sh.i_type == SLICE_TYPE_I ? h->param.analyse.intra : h->param.analyse.inter;
  // At level 5 the factor is 4 / 2, so with 1000 for inter the whole macroblock may cost up to
  // 2000.
  const int limit = a->b_fast_intra ? kHalves16x16[level] * i_satd_inter / 2 : COST_MAX;
  Analyse16x16(h, a, limit);
  // The costs of smaller blocks then keep the values they had before the call.
  if (a->i_satd_i16x16 > limit) return;

  if (flags & H264_ANALYSE_I8x8) {
    // If modes are measured afterwards, the 8x8 search must not stop early, so that all four
    // blocks have their costs.
    const int cost =
        Analyse8x8(h, a, a->i_mbrd ? COST_MAX : std::min(i_satd_inter, a->i_satd_i16x16));
    // At level 8 this is 6 / 4, so 1000 for inter gives 1500.
    const int64_t most = int64_t{i_satd_inter} * kQuarters8x8[level] / 4;
    if (a->b_early_terminate && std::min(cost, a->i_satd_i16x16) > most) return;
  }
  if (flags & H264_ANALYSE_I4x4) {
    int64_t most = std::min({i_satd_inter, a->i_satd_i16x16, a->i_satd_i8x8});
    // Raises the limit by a quarter, or by an eighth with fast intra: 800 becomes 1000 or 900. As
    // this may exceed COST_MAX, it is done in 64 bits and clamped below.
    if (a->i_mbrd) most = most * (10 - a->b_fast_intra) / 8;
    Analyse4x4(
        h, a,
        a->b_early_terminate ? static_cast<int>(std::min<int64_t>(most, COST_MAX)) : COST_MAX);
  }
}

void h264_mb_analyse_intra_chroma(h264_t* h, h264_mb_analysis_t* a) {
  // Chroma is analysed once per macroblock: further calls return at once until the cost is set
  // back to COST_MAX.
  if (a->i_satd_chroma < COST_MAX) return;
  uint8_t* const* fdec = h->mb.pic.p_fdec;
  uint8_t* const* fenc = h->mb.pic.p_fenc;
  const h264_pixel_cmp_t metric = h->pixf.mbcmp[h->mb.luma2chroma_pixel[PIXEL_16x16]];
  const auto difference = [&](int plane) {
    return metric(fenc[plane], FENC_STRIDE, fdec[plane], FDEC_STRIDE);
  };
  if (h264_luma_planes(h) == 3) {
    // There is nothing to choose.
    a->i_satd_chroma = 0;
    // With 4:4:4 the chroma planes follow the luma mode, so i_predict16x16 has to be chosen
    // before. If chroma isn't considered, the cost stays 0.
    for (int plane = 1; h->mb.b_chroma_me && plane < 3; ++plane) {
      h->predict_16x16[a->i_predict16x16](fdec[plane]);
      a->i_satd_chroma += difference(plane);
    }
    return;
  }
  const auto cost_of = [&](int mode) {
    h264_mb_predict_chroma(h, mode);
    // One mode serves both planes, so its bits count once for the sum of both differences.
    return a->i_lambda * ModeBits(h264_mb_chroma_pred_mode_fix[mode]) + difference(1) +
           difference(2);
  };
  Choice best;
  const auto offer = [&](int cost, int mode) {
    // Unlike those of 16x16 luma, these entries aren't reset here; modes that aren't available
    // keep what they had.
    a->i_satd_chroma_dir[mode] = cost;
    best.Offer(cost, mode);
  };
  const std::span<const int8_t> modes = h264_modes_chroma(h->mb.i_neighbour_intra);
  if (modes.size() == 4 && !h->mb.b_lossless) {
    int32_t u[4];
    int32_t v[4];
    h->pixf.intra_mbcmp_x3_chroma(fenc[1], fdec[1], u);
    h->pixf.intra_mbcmp_x3_chroma(fenc[2], fdec[2], v);
    for (const int mode : modes.first(3))
      offer(u[mode] + v[mode] + a->i_lambda * ModeBits(mode), mode);
    // Plane has no limit to pass, unlike with luma, and is always tried here.
    offer(cost_of(I_PRED_CHROMA_P), I_PRED_CHROMA_P);
  } else {
    for (const int mode : modes) offer(cost_of(mode), mode);
  }
  a->i_satd_chroma = best.cost;
  h->mb.i_chroma_pred_mode = best.mode;
}

}  // namespace OrvanRTC
