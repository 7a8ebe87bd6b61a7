/*
 * Decides a B macroblock, beginning with the direct prediction, which may end the work at once as
 * a skip. Otherwise each kind of inter coding gets an estimate, those close to the best are
 * measured if that is wanted, and the winner meets intra before its vectors are refined. Both cost
 * arrays are indexed by kind, with COST_MAX for what was not tried. SetKind writes a kind into
 * h->mb, and the steps after it find their parts from there, so it has to come before any cache
 * update or refinement.
 */
#include "h264_encoder/analysis/inter_b.h"

#include <algorithm>
#include <iterator>

#include "h264_encoder/analysis/measured.h"
#include "h264_encoder/macroblock/encode.h"
#include "h264_encoder/macroblock/macroblock_cache.h"
#include "h264_encoder/macroblock/prediction.h"
#include "h264_encoder/measure/rd_cost.h"

namespace OrvanRTC {
namespace {

// Indexed by direction.
constexpr uint8_t kSubPartition[4] = {D_L0_8x8, D_L1_8x8, D_BI_8x8, D_DIRECT_8x8};

// Counts on the order of the types: three for each first direction. List 1 followed by both gives
// B_L0_L0 + 5. Direct has no place here, as its 3 would run into the next group.
int TypeOf(h264_direction first, h264_direction second) { return B_L0_L0 + 3 * first + second; }

template <int width, int height>
void WritePart(h264_t* h, int x, int y, const h264_part_t& part) {
  constexpr int16_t kZero[2] = {};
  for (int list = 0; list < 2; ++list) {
    // A list that isn't used gets reference -1 and a zero vector, so that nothing from a kind
    // tried earlier stays behind for the prediction of neighbours.
    const bool used = h264_uses_list(part.direction, list);
    const h264_me_t& m = part.me[list];
    h264_macroblock_cache_ref<width, height>(h, x, y, list, used ? m.i_ref : -1);
    h264_macroblock_cache_mv<width, height>(h, x, y, list, used ? m.mv : kZero);
  }
}

// The parts of the chosen partition, and the 4x4 blocks at which they start.
struct Parts {
  h264_part_t* first;
  int count;
  int step;
};
// Two halves that both use both lists also have the type B_BI_BI, so the partition is looked at
// before the type tells `together` from `whole`. A direct macroblock has no parts and must be
// turned away by the caller.
Parts PartsOf(const h264_mb_t& mb, h264_mb_analysis_b_t* b) {
  if (mb.i_type == B_8x8) return {b->block8x8, 4, 4};
  if (mb.i_partition == D_16x8) return {b->half16x8, 2, 8};
  if (mb.i_partition == D_8x16) return {b->half8x16, 2, 4};
  return {mb.i_type == B_BI_BI ? &b->together : &b->whole, 1, 16};
}

void SetKind(h264_t* h, h264_mb_analysis_b_t* b, h264_b_kind kind) {
  h264_mb_t& mb = h->mb;
  const auto set = [&mb](int type, int partition) {
    mb.i_type = type;
    mb.i_partition = partition;
  };
  const auto set_halves = [&](const h264_part_t(&halves)[2], int partition) {
    set(TypeOf(halves[0].direction, halves[1].direction), partition);
    // Halves above each other give blocks 0 and 1 the first direction; side by side, blocks 0 and
    // 2 get it.
    for (int i = 0; i < 4; ++i)
      mb.i_sub_partition[i] = kSubPartition[halves[partition == D_16x8 ? i / 2 : i % 2].direction];
  };
  switch (kind) {
    case H264_B_FROM_L0:
    case H264_B_FROM_L1:
    case H264_B_FROM_BOTH: {
      // The first three kinds have the values of the directions.
      const auto direction = static_cast<h264_direction>(kind);
      // `whole` holds the vectors of both lists, and its direction tells which one counts.
      b->whole.direction = direction;
      set(TypeOf(direction, direction), D_16x16);
      std::fill_n(mb.i_sub_partition, 4, kSubPartition[direction]);
      break;
    }
    case H264_B_IN_16x8:
      return set_halves(b->half16x8, D_16x8);
    case H264_B_IN_8x16:
      return set_halves(b->half8x16, D_8x16);
    case H264_B_IN_8x8:
      set(B_8x8, D_8x8);
      for (int i = 0; i < 4; ++i) mb.i_sub_partition[i] = kSubPartition[b->block8x8[i].direction];
      break;
    default:
      set(B_DIRECT, mb.cache.i_direct_partition);
  }
}

// The first of equal costs wins, so the order of the kinds settles ties.
h264_b_kind Cheapest(const int32_t (&costs)[H264_B_KINDS]) {
  return static_cast<h264_b_kind>(std::min_element(costs, std::end(costs)) - costs);
}

// Tries both ways of direct prediction, to learn which of them suits the picture. That of the slice
// comes last, and stays. Returns whether it needs nothing more.
bool TryBothWays(h264_t* h, h264_mb_analysis_b_t* b) {
  bool skip = false;
  b->b_direct_available = false;
  for (int i = 0; i < 2; ++i) {
    // Flipped twice, so the slice's own way is restored for the second round, and its vectors and
    // samples are what remains.
    h->sh.b_direct_spatial_mv_pred ^= 1;
    const bool predicted = b->b_direct_available;
    bool changed = false;
    b->b_direct_available = h264_mb_predict_mv_direct16x16(h, &changed);
    if (!b->b_direct_available) {
      // If the second way gives the same vectors as the first, the samples in place and the answer
      // of the probe still hold, and both ways score alike. Without a prediction the answer is no.
      skip = false;
    } else if (changed || !predicted) {
      h264_mb_mc(h);
      skip = h264_macroblock_probe_skip(h, true);
    }
    h->stat.frame.i_direct_score[h->sh.b_direct_spatial_mv_pred] += skip;
  }
  return skip;
}

// Leaves the direct prediction in place, where there is one, and returns whether the macroblock is
// skipped. *error: what a skipped macroblock would show; only where costs are measured.
bool PredictDirect(h264_t* h, h264_mb_analysis_t* a, int* error) {
  h264_mb_analysis_b_t* const b = a->b;
  h264_mb_t& mb = h->mb;
  mb.i_type = B_SKIP;
  bool skip = false;
  if (mb.b_direct_auto) {
    skip = TryBothWays(h, b);
  } else {
    b->b_direct_available = h264_mb_predict_mv_direct16x16(h, nullptr);
    if (b->b_direct_available) h264_mb_mc(h);
  }
  if (!b->b_direct_available) return false;
  // i_lambda2 has eight fractional bits: 2560 stands for 10, six bits then cost 60, and an error
  // up to 60 means skip.
  if (a->i_mbrd) {
    *error = h264_ssd_mb(h);
    // No other type takes fewer than 6 bits.
    skip = *error <= (6 * int64_t{a->i_lambda2} + 128) >> 8;
  } else if (!mb.b_direct_auto) {
    // Kept even when it doesn't end the analysis here: from refinement level 3 on, the search of
    // the whole still gets its say.
    b->b_try_skip = h264_macroblock_probe_skip(h, true);
    skip = b->b_try_skip && mb.i_subpel_refine < 3;
  }
  // Tells the coding that the samples of the prediction are already there.
  mb.b_skip_mc = skip;
  return skip;
}

void EstimateDirect(h264_t* h, h264_mb_analysis_t* a) {
  h264_mb_analysis_b_t* const b = a->b;
  const h264_mb_t& mb = h->mb;
  const h264_mb_pic_t& pic = mb.pic;
  // The whole pays lambda once, while each block's own cost includes it for use beside other
  // blocks. Distortions of 100, 120, 90 and 110 with a lambda of 6 make 426 for the whole, and 106
  // for the first block. The samples compared are those PredictDirect left, so no other prediction
  // may be made in between.
  int total = a->i_lambda;
  for (int i = 0; i < 4; ++i) {
    int cost = 0;
    for (int plane = 0; plane < (mb.b_chroma_me ? 3 : 1); ++plane) {
      const int x = 8 * (i & 1) >> (plane ? mb.chroma_h_shift : 0);
      const int y = 8 * (i >> 1) >> (plane ? mb.chroma_v_shift : 0);
      cost += h->pixf.mbcmp[plane ? int{mb.luma2chroma_pixel[PIXEL_8x8]} : int{PIXEL_8x8}](
          pic.p_fenc[plane] + x + y * FENC_STRIDE, FENC_STRIDE,
          pic.p_fdec[plane] + x + y * FDEC_STRIDE, FDEC_STRIDE);
    }
    total += cost;
    b->i_cost_direct8x8[i] = cost + a->i_lambda;
  }
  b->estimate[H264_B_DIRECT] = total;
}

// Spends more on the vectors that were chosen. Returns the new cost.
int RefineByEstimate(const h264_t* h, const h264_mb_analysis_t& a, int cost) {
  if (h->mb.i_type == B_DIRECT) return cost;
  const Parts parts = PartsOf(h->mb, a.b);
  for (h264_part_t* part = parts.first; part < parts.first + parts.count; ++part) {
    for (int list = 0; list < 2; ++list) {
      if (!h264_uses_list(part->direction, list)) continue;
      h264_me_t* const m = &part->me[list];
      const int before = m->cost;
      // Vectors of pairs and halves are refined as well, but the total stays as it was for them.
      // For a single vector it moves along: from 500 to 480 takes 20 off the total.
      h264_me_refine_qpel(h, m);
      // What a vector gains alone, it needn't gain beside another.
      const bool halves = h->mb.i_partition == D_16x8 || h->mb.i_partition == D_8x16;
      if (part->direction != H264_FROM_BOTH && !halves) cost += m->cost - before;
    }
  }
  return cost;
}

// What comes close is measured, unless it was before.
void Measure(h264_t* h, h264_mb_analysis_t* a, int i_satd) {
  h264_mb_analysis_b_t* const b = a->b;
  // For a least estimate of 1600 the limit is 1701, or 1801 with psychovisual optimisation, which
  // moves measured costs farther from the estimates.
  const int64_t most = a->b_early_terminate ? int64_t{i_satd} * (17 + (h->mb.i_psy_rd > 0)) / 16 + 1
                                            : int64_t{COST_MAX};
  // The direct prediction is in place until the next one is made.
  for (const h264_b_kind kind : {H264_B_DIRECT, H264_B_FROM_L0, H264_B_FROM_L1, H264_B_FROM_BOTH,
                                 H264_B_IN_8x8, H264_B_IN_16x8, H264_B_IN_8x16}) {
    const bool direct = kind == H264_B_DIRECT;
    // A second call with another limit adds what is new and keeps the rest.
    if (b->measured[kind] < COST_MAX) continue;
    // The direct kind is measured whatever its estimate. The limit is capped at COST_MAX so that a
    // kind without an estimate stays out even when there is no early end.
    if (direct ? !b->b_direct_available : b->estimate[kind] >= std::min<int64_t>(most, COST_MAX))
      continue;
    // The cache is filled from the type and partition set here.
    SetKind(h, b, kind);
    h264_analyse_update_cache(h, a);
    // Direct samples are reused rather than predicted again. The flag is cleared afterwards, since
    // the next kind overwrites them.
    h->mb.b_skip_mc = direct;
    b->measured[kind] = h264_rd_cost_mb(h, a->i_lambda2);
    h->mb.b_skip_mc = 0;
  }
}

// Vectors of two lists, moved together.
void RefinePairs(h264_t* h, h264_mb_analysis_b_t* b) {
  // Guards PartsOf, which would hand out `whole` for a direct macroblock.
  if (h->mb.i_type == B_DIRECT) return;
  const Parts parts = PartsOf(h->mb, b);
  for (h264_part_t* part = parts.first; part < parts.first + parts.count; ++part) {
    if (part->direction == H264_FROM_BOTH) h264_me_refine_bidir_satd(h, part->me);
  }
}

void RefineByMeasure(h264_t* h, h264_mb_analysis_t* a, int cost) {
  if (h->mb.i_type == B_DIRECT) return;
  // All parts go to the cache first, because measuring one of them depends on the vectors around
  // it.
  h264_analyse_update_cache(h, a);
  const Parts parts = PartsOf(h->mb, a->b);
  for (int i = 0; i < parts.count; ++i) {
    h264_part_t* const part = &parts.first[i];
    const int block = i * parts.step;
    if (part->direction == H264_FROM_BOTH) {
      h264_me_refine_bidir_rd(h, part->me, a->i_lambda2, block);
    } else if (part->direction != H264_DIRECT) {
      // For a single list the direction is also its index; both and direct were dealt with above.
      h264_me_t* const m = &part->me[part->direction];
      // With one part, the cost of the macroblock is that of its vector. With several it would say
      // nothing about a single one.
      if (parts.count == 1) m->cost = cost;
      h264_me_refine_qpel_rd(h, m, a->i_lambda2, block, part->direction);
    }
  }
}

void SetSkip(h264_t* h) {
  h->mb.i_type = B_SKIP;
  h->mb.i_partition = h->mb.cache.i_direct_partition;
}

// True when the macroblock turns out to be skipped.
bool EstimateAll(h264_t* h, h264_mb_analysis_t* a, int skip_cost) {
  h264_mb_analysis_b_t* const b = a->b;
  // The searches make predictions of their own, so the samples in place can't be relied on from
  // here.
  h->mb.b_skip_mc = 0;
  if (b->b_direct_available) EstimateDirect(h, a);
  if (h264_mb_analyse_inter_b16x16(h, a)) {
    // Reference 0 was searched before the skip was found, so its vectors stay.
    for (int list = 0; list < 2; ++list) h264_mb_forget_vectors(h, list, 1);
    return true;
  }
  const int satd = b->estimate[Cheapest(b->estimate)];
  // Direct within 1/32 of the least estimate, such as 3300 against 3200, makes a skip likely
  // enough to measure now. If the skip beats all that was measured, the smaller partitions are
  // left out; if not, the measurements are kept for MeasureAll.
  if (a->i_mbrd && a->b_early_terminate && b->estimate[H264_B_DIRECT] <= int64_t{satd} * 33 / 32) {
    Measure(h, a, satd);
    if (skip_cost < b->measured[Cheapest(b->measured)]) return true;
  }
  if (h->param.analyse.inter & H264_ANALYSE_BSUB16x16) {
    h264_mb_analyse_inter_b8x8(h, a);
    // The halves come after the 8x8 blocks and have to beat the better of these and the whole.
    h264_mb_analyse_inter_b_halves(h, a, std::min(satd, b->estimate[H264_B_IN_8x8]));
  }
  return false;
}

// Sets what is best by measure, and returns its cost. *satd, the least estimate, follows it.
int MeasureAll(h264_t* h, h264_mb_analysis_t* a, int skip_cost, int* satd) {
  h264_mb_analysis_b_t* const b = a->b;
  Measure(h, a, *satd);
  const h264_b_kind best = Cheapest(b->measured);
  int cost = b->measured[best];
  // A tie goes to the skip.
  if (skip_cost <= cost) {
    SetSkip(h);
    return skip_cost;
  }
  // Measuring left the last kind it tried in h->mb, so the best one is set again before the
  // transform is chosen for it.
  SetKind(h, b, best);
  h264_mb_analyse_transform_rd(h, a, satd, &cost);
  return cost;
}

void CompareWithIntra(h264_t* h, h264_mb_analysis_t* a, int satd, int cost) {
  h264_mb_t& mb = h->mb;
  h264_mb_analyse_intra_beside(h, a, satd);
  if (a->i_mbrd) {
    // Measuring intra writes its own types and transform into h->mb. The inter decision is put
    // back afterwards, so that it stands if no intra type costs less.
    const int32_t i_type = mb.i_type;
    const int32_t i_partition = mb.i_partition;
    const int32_t b_transform_8x8 = mb.b_transform_8x8;
    uint8_t i_sub_partition[4];
    std::copy_n(mb.i_sub_partition, 4, i_sub_partition);
    // Intra is measured up to 1/16 above the inter estimate: for 1600 the limit is 1701.
    h264_intra_rd(h, a, static_cast<int>(std::min<int64_t>(int64_t{satd} * 17 / 16 + 1, COST_MAX)));
    mb.i_type = i_type;
    mb.i_partition = i_partition;
    mb.b_transform_8x8 = b_transform_8x8;
    std::copy_n(i_sub_partition, 4, mb.i_sub_partition);
  }
  h264_mb_choose_intra(h, *a, cost);
}

}  // namespace

void h264_mb_cache_part(h264_t* h, int block, const h264_part_t& part) {
  const int x = h264_block_x[block];
  const int y = h264_block_y[block];
  // Block 12 is 8x8 block 3. Vectors of both lists come from the direct prediction.
  if (part.direction == H264_DIRECT) return h264_mb_load_mv_direct8x8(h, block / 4);
  // The size is read from list 0 even for a part that uses just list 1, so it has to be set there
  // too.
  switch (part.me[0].i_pixel) {
    case PIXEL_16x16:
      return WritePart<4, 4>(h, x, y, part);
    case PIXEL_16x8:
      return WritePart<4, 2>(h, x, y, part);
    case PIXEL_8x16:
      return WritePart<2, 4>(h, x, y, part);
    default:
      return WritePart<2, 2>(h, x, y, part);
  }
}

void h264_analyse_update_cache_b(h264_t* h, h264_mb_analysis_b_t* b) {
  h264_mb_t& mb = h->mb;
  if (mb.i_type == B_SKIP || mb.i_type == B_DIRECT) {
    // Restores vectors and references that other kinds overwrote when they were measured.
    for (int i = 0; i < 4; ++i) h264_mb_load_mv_direct8x8(h, i);
    return;
  }
  const Parts parts = PartsOf(mb, b);
  for (int i = 0; i < parts.count; ++i) h264_mb_cache_part(h, i * parts.step, parts.first[i]);
}

void h264_macroblock_analyse_b(h264_t* h, h264_mb_analysis_t* a) {
  h264_mb_analysis_b_t* const b = a->b;
  std::fill(std::begin(b->estimate), std::end(b->estimate), COST_MAX);
  std::fill(std::begin(b->measured), std::end(b->measured), COST_MAX);
  b->b_try_skip = false;
  int skip_cost = COST_MAX;
  // Has to come before the first measurement, which PredictDirect already makes.
  if (a->i_mbrd) h264_mb_init_fenc_cache(h);
  if (PredictDirect(h, a, &skip_cost)) {
    // Nothing was searched at all, so not even reference 0 has a vector to pass on.
    for (int list = 0; list < 2; ++list) h264_mb_forget_vectors(h, list, 0);
    return;
  }
  if (EstimateAll(h, a, skip_cost)) return SetSkip(h);

  const h264_b_kind likeliest = Cheapest(b->estimate);
  int satd = b->estimate[likeliest];
  SetKind(h, b, likeliest);
  int cost;
  if (a->i_mbrd) {
    cost = MeasureAll(h, a, skip_cost, &satd);
  } else {
    // Without measuring, the estimate serves as cost as well, and intra is compared with the
    // refined one.
    cost = satd = RefineByEstimate(h, *a, satd);
  }
  CompareWithIntra(h, a, satd, cost);
  if (is_intra(h->mb.i_type) && a->i_mbrd >= 2) h264_intra_rd_refine(h, a);
  if (is_intra(h->mb.i_type) || h->mb.i_type == B_SKIP) return;
  // Pairs are first moved by estimate, which is cheap, and then by measured cost from where that
  // ended. Intra and skipped macroblocks have left by now, as they have no vectors to refine.
  if (h->mb.i_subpel_refine >= 5) RefinePairs(h, b);
  if (a->i_mbrd >= 2) RefineByMeasure(h, a, cost);
}

}  // namespace OrvanRTC
