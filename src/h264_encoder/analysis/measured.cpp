/*
 * Replaces the estimated costs of a macroblock's types, partitions, modes, vectors, transform and
 * QP by measured ones. The cheap estimates rule out candidates first when early termination is on,
 * and the rest are set up in h->mb and measured there. The analysis structure carries choices and
 * costs between the steps, and a cost field that held an estimate may hold a measured cost
 * afterwards. Each trial changes the macroblock's state, so the best choice has to be written back
 * wherever the last one tried may have lost.
 */
#include "h264_encoder/analysis/measured.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <iterator>

#include "h264_encoder/analysis/intra_modes.h"
#include "h264_encoder/macroblock/encode.h"
#include "h264_encoder/macroblock/macroblock_cache.h"
#include "h264_encoder/macroblock/prediction.h"
#include "h264_encoder/macroblock/quant_tables.h"
#include "h264_encoder/macroblock/trellis.h"
#include "h264_encoder/measure/rd_cost.h"

namespace OrvanRTC {
namespace {

// Estimates up to this multiple of the best are worth a measurement.
int64_t Within(const h264_mb_analysis_t& a, int cost, int numerator, int denominator) {
  // Without early termination the limit is COST_MAX, so it rules out nothing that has an estimate.
  // The product is formed in 64 bits to keep large costs from overflowing.
  return a.b_early_terminate ? int64_t{cost} * numerator / denominator : int64_t{COST_MAX};
}

// Leaves the macroblock set to the type it measured, so the state afterwards is that of the last
// call. Types other than P_8x8 get whole sub-partitions, lest divisions from an earlier trial
// remain.
int Measure(h264_t* h, h264_mb_analysis_t* a, int type, int partition) {
  h->mb.i_type = type;
  h->mb.i_partition = partition;
  for (int i = 0; i < 4; ++i)
    h->mb.i_sub_partition[i] = type == P_8x8 ? a->i_sub_partition[i] : uint8_t{D_L0_8x8};
  h264_analyse_update_cache(h, a);
  return h264_rd_cost_mb(h, a->i_lambda2);
}

// How each 8x8 block is divided.
void ChooseDivisions(h264_t* h, h264_mb_analysis_t* a) {
  h->mb.i_type = P_8x8;
  h->mb.i_partition = D_8x8;
  h264_analyse_update_cache(h, a);
  for (int i8 = 0; i8 < 4; ++i8) {
    // The analysis, the macroblock and the vector cache have to agree on the division before
    // anything is predicted or measured.
    const auto divide = [&](int division) {
      a->i_sub_partition[i8] = h->mb.i_sub_partition[i8] = static_cast<uint8_t>(division);
      h264_mb_cache_mv_p8x8(h, *a, i8);
    };
    const int32_t(&parts)[3] = a->i_cost_sub[i8];
    // Indexed by division below, so the order has to match the values of the constants.
    const int32_t costs[4] = {parts[0], parts[1], parts[2], a->me8x8[i8].cost};
    const int64_t most = Within(*a, *std::min_element(costs, std::end(costs)), 5, 4);
    int best = D_L0_8x8;
    uint64_t best_cost = COST_MAX64;
    // The whole block comes last, when it is known whether a smaller division was measured. With
    // estimates 900, 1200 and 1100 for 4x4, 8x4 and 4x8, and 1000 for the whole, the limit is 1125
    // and only 8x4 is left out.
    for (const int division : {D_L0_4x4, D_L0_8x4, D_L0_4x8, D_L0_8x8}) {
      // The second test is needed where the limit itself is COST_MAX, which would let divisions
      // without an estimate through.
      if (costs[division] > most || costs[division] == COST_MAX) continue;
      // With nothing to compare to, the whole block needs no measurement.
      if (division == D_L0_8x8 && best_cost == COST_MAX64) continue;
      divide(division);
      h264_mb_mc_8x8(h, i8);
      const uint64_t cost = h264_rd_cost_part(h, a->i_lambda2, i8, PIXEL_8x8);
      if (cost >= best_cost) continue;
      best_cost = cost;
      best = division;
    }
    // The last division tried may have lost, or the whole block may have been passed over without
    // being set.
    divide(best);
  }
}

// The chroma QP depends on the luma QP, so the two are changed together.
void SetQp(h264_t* h, int qp) {
  h->mb.i_qp = qp;
  h->mb.i_chroma_qp = h->chroma_qp_table[qp];
}

// Expects the measured cost of the present mode in i_satd_i16x16, while the costs by direction are
// still estimates. The present mode is therefore passed over, and another replaces it only if it
// measures strictly less.
void Refine16x16(h264_t* h, h264_mb_analysis_t* a) {
  const int64_t most = Within(*a, a->i_satd_i16x16_dir[a->i_predict16x16], 9, 8);
  const int chosen = a->i_predict16x16;
  for (const int mode : h264_modes_16x16(h->mb.i_neighbour_intra)) {
    if (mode == chosen || a->i_satd_i16x16_dir[mode] > most) continue;
    h->mb.i_intra16x16_pred_mode = mode;
    const int cost = h264_rd_cost_mb(h, a->i_lambda2);
    if (cost >= a->i_satd_i16x16) continue;
    a->i_satd_i16x16 = cost;
    a->i_predict16x16 = mode;
  }
}

void RefineChroma(h264_t* h, h264_mb_analysis_t* a) {
  h264_mb_t& mb = h->mb;
  const int64_t most = Within(*a, a->i_satd_chroma, 5, 4);
  // Chroma is weighed by its own QP, not by the multiplier used for the whole macroblock.
  const int lambda2 = h264_lambda2_tab[mb.i_chroma_qp];
  int best_mode = mb.i_chroma_pred_mode;
  int best_cbp = mb.i_cbp_chroma;
  uint64_t best = 0;  // measured as soon as there is something to compare
  for (const int mode : h264_modes_chroma(mb.i_neighbour_intra)) {
    if (mode == best_mode || a->i_satd_chroma_dir[mode] >= most) continue;
    // Levels and reconstruction of the present mode are still in place.
    if (best == 0) best = h264_rd_cost_chroma(h, lambda2, best_mode, false);
    h264_mb_predict_chroma(h, mode);
    // Once a mode has needed no levels, those that need some are unlikely to win.
    const uint64_t cost = h264_rd_cost_chroma(h, lambda2, mode, mb.i_cbp_chroma != 0);
    if (cost >= best) continue;
    best = cost;
    best_mode = mode;
    best_cbp = mb.i_cbp_chroma;
  }
  // The loop leaves the pattern of the last mode tried, so mode and pattern are put back as a
  // pair.
  mb.i_chroma_pred_mode = best_mode;
  mb.i_cbp_chroma = best_cbp;
}

// The blocks that follow are predicted from the best choice for a block, which may not be the last
// one tried. What it left is put back in the end, in all planes that are coded like luma.
template <int size>
class BestBlock {
 public:
  // Block counts in 4x4 blocks, also for size 8, and must be the first one of its area. The cache
  // of counts has rows of 8 entries, hence the step between rows below.
  BestBlock(h264_t* h, int block) : planes_(h264_luma_planes(h)) {
    for (int i = 0; i < planes_; ++i) {
      fdec_[i] =
          h->mb.pic.p_fdec[i] + 4 * (h264_block_x[block] + h264_block_y[block] * FDEC_STRIDE);
      counts_[i] = &h->mb.cache.non_zero_count[h264_scan8[16 * i + block]];
    }
  }

  void Keep() {
    for (int i = 0; i < planes_; ++i) {
      for (int y = 0; y < size; ++y) std::memcpy(samples_[i][y], fdec_[i] + y * FDEC_STRIDE, size);
      for (int y = 0; y < size / 4; ++y)
        std::memcpy(best_counts_[i][y], counts_[i] + 8 * y, size / 4);
    }
  }
  // Needs a Keep before it, or the zeros the buffers start with would be written.
  void PutBack() const {
    for (int i = 0; i < planes_; ++i) {
      for (int y = 0; y < size; ++y) std::memcpy(fdec_[i] + y * FDEC_STRIDE, samples_[i][y], size);
      for (int y = 0; y < size / 4; ++y)
        std::memcpy(counts_[i] + 8 * y, best_counts_[i][y], size / 4);
    }
  }

 private:
  const int planes_;
  uint8_t* fdec_[3];
  uint8_t* counts_[3];
  uint8_t samples_[3][size][size] = {};
  uint8_t best_counts_[3][size / 4][size / 4] = {};
};

// Blocks are settled one after the other: the winner's samples, counts and mode are in place
// before the next block is prepared. The first mode always beats COST_MAX64 or leaves the best as
// it was, so ties go to the earlier mode.
void Refine4x4(h264_t* h, h264_mb_analysis_t* a) {
  h264_mb_t& mb = h->mb;
  for (int i = 0; i < 16; ++i) {
    for (int plane = 0; plane < h264_luma_planes(h); ++plane)
      h264_mb_fill_topright(h, 16 * plane + i);
    BestBlock<4> block(h, i);
    uint64_t best = COST_MAX64;
    for (const int mode : h264_modes_block(mb.i_neighbour4[i])) {
      const uint64_t cost = h264_rd_cost_i4x4(h, a->i_lambda2, i, mode);
      if (cost >= best) continue;
      best = cost;
      a->i_predict4x4[i] = mode;
      block.Keep();
    }
    block.PutBack();
    mb.cache.intra4x4_pred_mode[h264_scan8[i]] = static_cast<int8_t>(a->i_predict4x4[i]);
  }
}

void Refine8x8(h264_t* h, h264_mb_analysis_t* a) {
  h264_mb_t& mb = h->mb;
  for (int i = 0; i < 4; ++i) {
    const int x = i & 1;
    const int y = i >> 1;
    // Taken from the mode chosen so far, which therefore passes its own limit. An estimate of 800
    // admits modes up to 1100.
    const int64_t most = Within(*a, a->i_satd_i8x8_dir[i][a->i_predict8x8[i]], 11, 8);
    alignas(32) uint8_t edge[3 * H264_EDGE_SIZE];
    for (int plane = 0; plane < h264_luma_planes(h); ++plane) {
      // The filtered neighbours are the same for all modes of a block, so they are prepared once,
      // after the blocks before it are settled.
      h->predict_8x8_filter(mb.pic.p_fdec[plane] + 8 * x + 8 * y * FDEC_STRIDE,
                            edge + plane * H264_EDGE_SIZE, static_cast<int>(mb.i_neighbour8[i]),
                            MB_LEFT | MB_TOP | MB_TOPRIGHT);
    }
    BestBlock<8> block(h, 4 * i);
    int best_cbp = 0;
    uint64_t best = COST_MAX64;
    for (const int mode : h264_modes_block(mb.i_neighbour8[i])) {
      if (a->i_satd_i8x8_dir[i][mode] > most) continue;
      // A measurement may change the pattern, so each mode starts from the one settled with the
      // blocks before.
      mb.i_cbp_luma = a->i_cbp_i8x8_luma;
      const uint64_t cost = h264_rd_cost_i8x8(h, a->i_lambda2, i, mode, edge);
      if (cost >= best) continue;
      best = cost;
      a->i_predict8x8[i] = mode;
      best_cbp = mb.i_cbp_luma;
      block.Keep();
    }
    block.PutBack();
    a->i_cbp_i8x8_luma = best_cbp;
    // The position is in 4x4 blocks: the last 8x8 block lies at 2, 2.
    h264_macroblock_cache_intra8x8_pred(h, 2 * x, 2 * y, a->i_predict8x8[i]);
  }
}

}  // namespace

// Has to run before a macroblock is measured, so that nothing cached from the source of another
// one is used.
void h264_mb_init_fenc_cache(h264_t* h) {
  if (h->mb.i_psy_trellis && h->param.analyse.i_trellis == 2)
    h264_psy_trellis_init(h, h->param.analyse.b_transform_8x8);
  h264_mb_pic_t& pic = h->mb.pic;
  std::memset(pic.fenc_hadamard_cache, 0, sizeof(pic.fenc_hadamard_cache));
  std::memset(pic.fenc_satd_cache, 0, sizeof(pic.fenc_satd_cache));
}

// Turns estimates into measured costs in place. A type that is not below the limit gets COST_MAX,
// which takes it out of later comparisons.
void h264_intra_rd(h264_t* h, h264_mb_analysis_t* a, int i_satd_thresh) {
  const int most = a->b_early_terminate ? i_satd_thresh : COST_MAX;
  const auto measure = [&](int type, int* cost) {
    *cost = *cost < most ? Measure(h, a, type, D_16x16) : COST_MAX;
  };
  measure(I_16x16, &a->i_satd_i16x16);
  measure(I_4x4, &a->i_satd_i4x4);
  measure(I_8x8, &a->i_satd_i8x8);
  // I_8x8 is measured last so that the pattern read here is its own. Where it was not measured,
  // its cost is COST_MAX.
  a->i_cbp_i8x8_luma = h->mb.i_cbp_luma;
}

void h264_mb_analyse_p_rd(h264_t* h, h264_mb_analysis_t* a, int i_satd) {
  // The added 1 makes the strict comparisons below include the limit: for 4000, an estimate of
  // 5000 is still measured. Capping at COST_MAX there keeps out partitions without an estimate.
  const int64_t most = Within(*a, i_satd, 5, 4) + 1;
  // Measured only if that has not happened yet, and with a wider limit than the others: one and a
  // half times the best estimate.
  if (a->i_rd16x16 == COST_MAX &&
      (!a->b_early_terminate || a->me16x16.cost <= int64_t{i_satd} * 3 / 2)) {
    a->i_rd16x16 = Measure(h, a, P_L0, D_16x16);
  }
  a->i_cost16x8 =
      a->i_cost16x8 < std::min<int64_t>(most, COST_MAX) ? Measure(h, a, P_L0, D_16x8) : COST_MAX;
  a->i_cost8x16 =
      a->i_cost8x16 < std::min<int64_t>(most, COST_MAX) ? Measure(h, a, P_L0, D_8x16) : COST_MAX;
  if (a->i_cost8x8 < std::min<int64_t>(most, COST_MAX)) {
    // Divisions are settled first, because the measurement of the whole macroblock takes them from
    // i_sub_partition.
    if (h->param.analyse.inter & H264_ANALYSE_PSUB8x8) ChooseDivisions(h, a);
    a->i_cost8x8 = Measure(h, a, P_8x8, D_8x8);
  } else {
    a->i_cost8x8 = COST_MAX;
  }
}

void h264_intra_rd_refine(h264_t* h, h264_mb_analysis_t* a) {
  if (h->mb.i_type == I_PCM) return;
  h->mb.i_skip_intra = 0;  // The modes that were coded on the way may change.
  if (h->mb.i_type == I_16x16) {
    Refine16x16(h, a);
    // Refine16x16 leaves the last mode it tried in the macroblock.
    h->mb.i_intra16x16_pred_mode = a->i_predict16x16;
  }
  if (h264_luma_planes(h) == 1) RefineChroma(h, a);
  if (h->mb.i_type == I_4x4) Refine4x4(h, a);
  if (h->mb.i_type == I_8x8) Refine8x8(h, a);
}

// The partition must be chosen already. i_cost is the measured cost of the macroblock and serves
// only 16x16, whose refinement starts from it. Parts are taken in coding order, since a later one
// may be predicted from an earlier one.
void h264_mb_refine_vectors_rd(h264_t* h, h264_mb_analysis_t* a, int i_cost) {
  h264_analyse_update_cache(h, a);
  switch (h->mb.i_partition) {
    case D_16x16:
      a->me16x16.cost = i_cost;
      h264_me_refine_qpel_rd(h, &a->me16x16, a->i_lambda2, 0);
      break;
    case D_16x8:
      // Indices count 4x4 blocks, four to each 8x8 block, so the lower half begins at 8 and the
      // right half of 8x16 at 4.
      for (int i = 0; i < 2; ++i) h264_me_refine_qpel_rd(h, &a->me16x8[i], a->i_lambda2, 8 * i);
      break;
    case D_8x16:
      for (int i = 0; i < 2; ++i) h264_me_refine_qpel_rd(h, &a->me8x16[i], a->i_lambda2, 4 * i);
      break;
    default:
      for (int i8 = 0; i8 < 4; ++i8) {
        const h264_block_parts_t parts = h264_mb_parts8x8(a, i8);
        for (int i = 0; i < parts.count; ++i)
          h264_me_refine_qpel_rd(h, &parts.me[i], a->i_lambda2, 4 * i8 + parts.first[i]);
      }
  }
}

void h264_mb_analyse_transform_rd(h264_t* h, h264_mb_analysis_t* a, int* i_satd, int* i_rd) {
  h264_mb_t& mb = h->mb;
  if (!h->param.analyse.b_transform_8x8) return;
  // The larger transform takes whole 8x8 blocks.
  uint8_t divisions[4] = {};
  if (mb.i_type == P_8x8) std::copy_n(a->i_sub_partition, 4, divisions);
  const auto divide = [&](const uint8_t(&as)[4]) {
    if (mb.i_type != P_8x8) return;
    std::copy_n(as, 4, a->i_sub_partition);
    std::copy_n(as, 4, mb.i_sub_partition);
  };
  divide({D_L0_8x8, D_L0_8x8, D_L0_8x8, D_L0_8x8});
  // Asked only after the sub-partitions are made whole, as the answer may depend on them. If it is
  // no, the old divisions return.
  if (!h264_mb_transform_8x8_allowed(h)) return divide(divisions);
  h264_analyse_update_cache(h, a);
  mb.b_transform_8x8 ^= 1;
  const int cost = h264_rd_cost_mb(h, a->i_lambda2);
  // On a tie the changed transform stays; otherwise flag and divisions go back.
  if (*i_rd < cost) {
    mb.b_transform_8x8 ^= 1;
    return divide(divisions);
  }
  // What is asked of intra modes follows.
  if (*i_rd > 0) *i_satd = static_cast<int>(int64_t{*i_satd} * cost / *i_rd);
  *i_rd = cost;
}

// Walks away from the present QP one step at a time, in one or both directions, and stops once the
// cost has risen too often in a row. The last macroblock's QP is offered separately if the walk
// did not meet it.
void h264_mb_analyse_qp_rd(h264_t* h, const h264_mb_analysis_t* a) {
  h264_mb_t& mb = h->mb;
  const int lowest = std::min(h->param.rc.i_qp_min, QP_MAX_SPEC);
  const int highest = std::min(h->param.rc.i_qp_max, QP_MAX_SPEC);
  const int first_qp = mb.i_qp;
  const auto measure = [&](int qp) {
    SetQp(h, qp);
    return h264_rd_cost_mb(h, a->i_lambda2);
  };
  // Tells about the latest measurement only, so it has to be asked before the next one.
  const auto coded = [&mb] { return mb.cbp[mb.i_mb_xy] != 0; };

  const int first_cost = measure(first_qp);
  const bool first_coded = coded();
  int best_qp = first_qp;
  int best_cost = first_cost;
  const auto offer = [&](int qp, int cost) {
    if (cost >= best_cost) return;
    best_cost = cost;
    best_qp = qp;
  };

  bool last_tried = false;
  // Without levels a higher QP changes nothing.
  const std::initializer_list<int> both = {1, -1};
  const std::initializer_list<int> down = {-1};
  for (const int direction : first_coded ? both : down) {
    const bool towards_last = direction < 0 ? mb.i_last_qp < first_qp : mb.i_last_qp > first_qp;
    // From 0 to 2 failures in a row are forgiven, one of them only on the way to the last QP.
    const int patience = (mb.i_psy_rd != 0) + towards_last;
    int known_qp = -1;
    int known_cost = 0;
    if (!first_coded) {
      // A look ahead, lest many QPs are tried that code nothing either.
      known_qp = std::max(first_qp - patience - 1, lowest);
      known_cost = measure(known_qp);
      if (!coded()) {
        // Nothing was coded even at this lower QP, so a last QP above it is taken to code nothing
        // either and is not tried.
        last_tried = mb.i_last_qp > known_qp;
        break;
      }
    }
    int failures = 0;
    int previous = first_cost;
    for (int qp = first_qp + direction; qp >= lowest && qp <= highest; qp += direction) {
      last_tried |= qp == mb.i_last_qp;
      const int cost = qp == known_qp ? known_cost : measure(qp);
      if (qp != known_qp) offer(qp, cost);
      // Compared with the step before, not with the best, so a cost that falls again resets the
      // count.
      failures = cost < previous ? 0 : failures + 1;
      previous = cost;
      if (failures > patience || (direction > 0 && !coded())) break;
    }
  }
  // It saves the bits that tell a change.
  if (!last_tried) offer(mb.i_last_qp, measure(mb.i_last_qp));

  // The last QP measured need not be the best. The transform was weighed at the old QP, so after a
  // change the other one gets another chance.
  SetQp(h, best_qp);
  if (best_qp != first_qp && h->param.analyse.b_transform_8x8 && h264_mb_transform_8x8_allowed(h)) {
    mb.b_transform_8x8 ^= 1;
    if (h264_rd_cost_mb(h, a->i_lambda2) > best_cost) mb.b_transform_8x8 ^= 1;
  }
}

}  // namespace OrvanRTC
