#include "h264_encoder/analysis/inter_b.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>

#include "h264_encoder/analysis/measured.h"
#include "h264_encoder/macroblock/encode.h"
#include "h264_encoder/macroblock/macroblock_cache.h"
#include "h264_encoder/macroblock/prediction.h"
#include "h264_encoder/measure/rd_cost.h"

namespace OrvanRTC {
namespace {

// Bits of types, by direction.
constexpr int kBits16x16[3] = {3, 3, 5};
constexpr int kBits8x8[3] = {3, 3, 5};
constexpr int kBitsB8x8 = 9;
constexpr int kBitsHalves[3][3] = {{5, 7, 7}, {7, 5, 7}, {9, 9, 9}};

constexpr uint8_t kSubPartition[4] = {D_L0_8x8, D_L1_8x8, D_BI_8x8, D_DIRECT_8x8};

int TypeOf(h264_direction first, h264_direction second) { return B_L0_L0 + 3 * first + second; }
bool Uses(h264_direction direction, int list) {
  return direction == H264_FROM_BOTH || direction == (list ? H264_FROM_L1 : H264_FROM_L0);
}

int CostOfBoth(const h264_t* h, const h264_part_t& part) {
  constexpr int kStride = 16;
  alignas(64) uint8_t buffer[2][16 * kStride];
  alignas(64) uint8_t mean[16 * kStride];
  const uint8_t* from[2];
  ptrdiff_t stride[2] = {kStride, kStride};
  const int size = part.me[0].i_pixel;
  int cost = 0;
  for (int list = 0; list < 2; ++list) {
    const h264_me_t& m = part.me[list];
    from[list] = h->mc.get_ref(buffer[list], &stride[list], m.p_fref, m.i_stride, m.mv[0], m.mv[1],
                               h264_pixel_width[size], h264_pixel_height[size], m.weight);
    cost += m.cost_mv;
  }
  h->mc.avg[size](mean, kStride, from[0], stride[0], from[1], stride[1], h->mb.bipred_weight[0][0]);
  return cost + h->pixf.mbcmp[size](part.me[0].p_fenc[0], FENC_STRIDE, mean, kStride);
}

// The cheapest direction of a part whose vectors are found.
void ChooseDirection(const h264_t* h, const h264_mb_analysis_t& a, const int (&bits)[3],
                     h264_part_t* part) {
  const int costs[3] = {part->me[0].cost, part->me[1].cost, CostOfBoth(h, *part)};
  part->cost = COST_MAX;
  for (const h264_direction direction : {H264_FROM_L0, H264_FROM_L1, H264_FROM_BOTH}) {
    const int cost = costs[direction] + a.i_lambda * bits[direction];
    if (cost >= part->cost) continue;
    part->cost = cost;
    part->direction = direction;
  }
}

template <int width, int height>
void WritePart(h264_t* h, int x, int y, const h264_part_t& part) {
  constexpr int16_t kZero[2] = {};
  for (int list = 0; list < 2; ++list) {
    const bool used = Uses(part.direction, list);
    h264_macroblock_cache_ref<width, height>(h, x, y, list, used ? 0 : -1);
    h264_macroblock_cache_mv<width, height>(h, x, y, list, used ? part.me[list].mv : kZero);
  }
}

void Search(h264_t* h, h264_mb_analysis_t* a, int size, int block, const int16_t (*mvc)[2],
            int count, int list, h264_me_t* m) {
  const int width = h264_pixel_width[size] / 4;
  h264_me_load(h, a, list, 0, size, 4 * h264_block_x[block], 4 * h264_block_y[block], m);
  h264_mb_predict_mv(h, list, block, width, m->mvp);
  h264_me_search(h, m, mvc, count);
}

void AnalyseDirect(h264_t* h, h264_mb_analysis_t* a) {
  h264_mb_analysis_b_t* const b = a->b;
  const h264_mb_pic_t& pic = h->mb.pic;
  b->i_cost_direct = a->i_lambda;
  for (int i = 0; i < 4; ++i) {
    const int x = 8 * (i & 1);
    const int y = 8 * (i >> 1);
    const int cost = h->pixf.mbcmp[PIXEL_8x8](pic.p_fenc[0] + x + y * FENC_STRIDE, FENC_STRIDE,
                                              pic.p_fdec[0] + x + y * FDEC_STRIDE, FDEC_STRIDE);
    b->i_cost_direct += cost;
    b->i_cost_direct8x8[i] = cost + a->i_lambda;
  }
}

void Analyse16x16(h264_t* h, h264_mb_analysis_t* a) {
  h264_part_t* const part = &a->b->whole;
  h->mb.i_partition = D_16x16;
  for (int list = 0; list < 2; ++list) {
    h264_me_t* const m = &part->me[list];
    h264_me_load(h, a, list, 0, PIXEL_16x16, 0, 0, m);
    h264_mb_predict_mv_16x16(h, list, 0, m->mvp);
    int16_t mvc[9][2];
    int count = 0;
    h264_mb_predict_mv_ref16x16(h, list, 0, mvc, &count);
    h264_me_search(h, m, mvc, count);
    h264_copy_mv(h->mb.mvr[list][0][h->mb.i_mb_xy], m->mv);
  }
  ChooseDirection(h, *a, kBits16x16, part);
}

int Analyse8x8(h264_t* h, h264_mb_analysis_t* a) {
  h264_mb_analysis_b_t* const b = a->b;
  h->mb.i_partition = D_8x8;
  int cost = kBitsB8x8 * a->i_lambda;
  for (int i = 0; i < 4; ++i) {
    h264_part_t* const part = &b->block8x8[i];
    for (int list = 0; list < 2; ++list) {
      // Neighbours inside the macroblock count as if they had this list's vectors.
      h264_macroblock_cache_ref<2, 2>(h, 2 * (i & 1), i & 2, list, 0);
      Search(h, a, PIXEL_8x8, 4 * i, &b->whole.me[list].mv, 1, list, &part->me[list]);
      h264_macroblock_cache_mv<2, 2>(h, 2 * (i & 1), i & 2, list, part->me[list].mv);
    }
    ChooseDirection(h, *a, kBits8x8, part);
    if (b->b_direct_available && b->i_cost_direct8x8[i] < part->cost) {
      part->cost = b->i_cost_direct8x8[i];
      part->direction = H264_DIRECT;
    }
    cost += part->cost;
  }
  return cost;
}

int AnalyseHalves(h264_t* h, h264_mb_analysis_t* a, bool above, h264_part_t* halves) {
  constexpr int kNoBits[3] = {0, 0, 1};
  const h264_mb_analysis_b_t& b = *a->b;
  h->mb.i_partition = above ? D_16x8 : D_8x16;
  for (int list = 0; list < 2; ++list) h264_macroblock_cache_ref<4, 4>(h, 0, 0, list, 0);
  int cost = 0;
  for (int i = 0; i < 2; ++i) {
    const int first = above ? 2 * i : i;
    const int second = above ? 2 * i + 1 : i + 2;
    for (int list = 0; list < 2; ++list) {
      int16_t mvc[3][2];
      h264_copy_mv(mvc[0], b.whole.me[list].mv);
      h264_copy_mv(mvc[1], b.block8x8[first].me[list].mv);
      h264_copy_mv(mvc[2], b.block8x8[second].me[list].mv);
      Search(h, a, above ? PIXEL_16x8 : PIXEL_8x16, above ? 8 * i : 4 * i, mvc, 3, list,
             &halves[i].me[list]);
    }
    ChooseDirection(h, *a, kNoBits, &halves[i]);
    if (above) {
      WritePart<4, 2>(h, 0, 2 * i, halves[i]);
    } else {
      WritePart<2, 4>(h, 2 * i, 0, halves[i]);
    }
    cost += halves[i].cost;
  }
  return cost + a->i_lambda * kBitsHalves[halves[0].direction][halves[1].direction];
}

void RefinePart(const h264_t* h, h264_part_t* part) {
  for (int list = 0; list < 2; ++list) {
    if (Uses(part->direction, list)) h264_me_refine_qpel(h, &part->me[list]);
  }
}

struct Choice {
  int type, partition, cost;
  void Offer(int other_type, int other_partition, int other_cost) {
    if (other_cost < cost) *this = {other_type, other_partition, other_cost};
  }
};

void SetChoice(h264_t* h, const h264_mb_analysis_b_t& b, const Choice& choice) {
  h->mb.i_type = choice.type;
  h->mb.i_partition = choice.partition;
  for (int i = 0; i < 4; ++i) h->mb.i_sub_partition[i] = kSubPartition[b.block8x8[i].direction];
}

void Refine(h264_t* h, h264_mb_analysis_b_t* b) {
  if (h->mb.i_type == B_DIRECT) return;
  if (h->mb.i_partition == D_16x16) return RefinePart(h, &b->whole);
  if (h->mb.i_partition == D_8x8) {
    for (h264_part_t& part : b->block8x8) {
      if (part.direction != H264_DIRECT) RefinePart(h, &part);
    }
    return;
  }
  for (h264_part_t& part : h->mb.i_partition == D_16x8 ? b->half16x8 : b->half8x16)
    RefinePart(h, &part);
}

// Whether the direct prediction, which is in place, needs nothing more.
bool IsSkip(h264_t* h, const h264_mb_analysis_t& a) {
  if (!a.b->b_direct_available) return false;
  h->mb.i_type = B_SKIP;
  h->mb.i_partition = D_8x8;
  if (a.i_mbrd == 0) return h264_macroblock_probe_skip(h, true);
  // No other type takes fewer than 6 bits.
  if (h264_rd_cost_mb(h, 0) > (6 * int64_t{a.i_lambda2} + 128) >> 8) return false;
  return true;
}

}  // namespace

void h264_analyse_update_cache_b(h264_t* h, const h264_mb_analysis_b_t& b) {
  const h264_mb_t& mb = h->mb;
  if (mb.i_type == B_SKIP || mb.i_type == B_DIRECT) {
    for (int i = 0; i < 4; ++i) h264_mb_load_mv_direct8x8(h, i);
  } else if (mb.i_type == B_8x8) {
    for (int i = 0; i < 4; ++i) {
      if (b.block8x8[i].direction == H264_DIRECT) {
        h264_mb_load_mv_direct8x8(h, i);
      } else {
        WritePart<2, 2>(h, 2 * (i & 1), i & 2, b.block8x8[i]);
      }
    }
  } else if (mb.i_partition == D_16x16) {
    WritePart<4, 4>(h, 0, 0, b.whole);
  } else if (mb.i_partition == D_16x8) {
    for (int i = 0; i < 2; ++i) WritePart<4, 2>(h, 0, 2 * i, b.half16x8[i]);
  } else {
    for (int i = 0; i < 2; ++i) WritePart<2, 4>(h, 2 * i, 0, b.half8x16[i]);
  }
}

void h264_macroblock_analyse_b(h264_t* h, h264_mb_analysis_t* a) {
  h264_mb_analysis_b_t* const b = a->b;
  if (a->i_mbrd) h264_mb_init_fenc_cache(h);
  b->b_direct_available = h264_mb_predict_mv_direct16x16(h);
  h->mb.i_partition = D_8x8;
  if (b->b_direct_available) {
    h264_mb_mc(h);
    if (IsSkip(h, *a)) {
      constexpr int16_t kStill[2] = {};
      for (int list = 0; list < 2; ++list) h264_copy_mv(h->mb.mvr[list][0][h->mb.i_mb_xy], kStill);
      return;
    }
    h->mb.b_skip_mc = 0;
    AnalyseDirect(h, a);
  }

  Analyse16x16(h, a);
  const int type16x16 = TypeOf(b->whole.direction, b->whole.direction);
  Choice best = {type16x16, D_16x16, b->whole.cost};
  if (b->b_direct_available) best.Offer(B_DIRECT, D_8x8, b->i_cost_direct);
  Choice others[3] = {};
  int count = 0;
  if (h->param.analyse.inter & H264_ANALYSE_BSUB16x16) {
    others[count++] = {B_8x8, D_8x8, Analyse8x8(h, a)};
    const int cost16x8 = AnalyseHalves(h, a, true, b->half16x8);
    others[count++] = {TypeOf(b->half16x8[0].direction, b->half16x8[1].direction), D_16x8,
                       cost16x8};
    const int cost8x16 = AnalyseHalves(h, a, false, b->half8x16);
    others[count++] = {TypeOf(b->half8x16[0].direction, b->half8x16[1].direction), D_8x16,
                       cost8x16};
  }
  for (int i = 0; i < count; ++i) best.Offer(others[i].type, others[i].partition, others[i].cost);
  SetChoice(h, *b, best);
  if (a->i_mbrd == 0) {
    Refine(h, b);
    h264_mb_analyse_intra(h, a, best.cost);
    h264_mb_choose_intra(h, *a, best.cost);
    return;
  }

  // What comes close is measured.
  int satd = best.cost;
  const int64_t most = a->b_early_terminate ? int64_t{satd} * 17 / 16 + 1 : int64_t{COST_MAX};
  Choice measured = {best.type, best.partition, COST_MAX};
  const auto measure = [&](const Choice& choice) {
    if (choice.cost > most) return;
    SetChoice(h, *b, choice);
    h264_analyse_update_cache(h, a);
    measured.Offer(choice.type, choice.partition, h264_rd_cost_mb(h, a->i_lambda2));
  };
  if (b->b_direct_available) measure({B_DIRECT, D_8x8, b->i_cost_direct});
  measure({type16x16, D_16x16, b->whole.cost});
  for (int i = 0; i < count; ++i) measure(others[i]);
  SetChoice(h, *b, measured);
  h264_mb_analyse_transform_rd(h, a, &satd, &measured.cost);
  const int32_t b_transform_8x8 = h->mb.b_transform_8x8;
  h264_mb_analyse_intra(h, a, satd);
  h264_intra_rd(h, a, static_cast<int>(std::min<int64_t>(int64_t{satd} * 17 / 16 + 1, COST_MAX)));
  SetChoice(h, *b, measured);
  h->mb.b_transform_8x8 = b_transform_8x8;
  h264_mb_choose_intra(h, *a, measured.cost);
  if (a->i_mbrd >= 2 && is_intra(h->mb.i_type)) h264_intra_rd_refine(h, a);
}

}  // namespace OrvanRTC
