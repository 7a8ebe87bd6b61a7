/*
 * Chooses how a macroblock is coded: its type, partition, vectors, intra modes and transform.
 * h264_macroblock_analyse has Init prepare QP, limits and costs, takes a path by slice type and
 * the macroblock's situation, and then copies the result to the cache, which the closing steps
 * rely on. Candidates and their costs collect in h264_mb_analysis_t, while the current choice
 * stands in h->mb. Costs start as estimates; with i_mbrd above 0 measured ones replace them before
 * the final comparison, and from 2 on the winner is refined too.
 */
#include "h264_encoder/analysis/analyse.h"

#include <algorithm>
#include <cstdlib>

#include "h264_encoder/analysis/costs.h"
#include "h264_encoder/analysis/inter_b.h"
#include "h264_encoder/analysis/intra_refresh.h"
#include "h264_encoder/analysis/measured.h"
#include "h264_encoder/macroblock/encode.h"
#include "h264_encoder/macroblock/macroblock_cache.h"
#include "h264_encoder/macroblock/prediction.h"
#include "h264_encoder/macroblock/quant_tables.h"
#include "h264_encoder/macroblock/trellis.h"
#include "h264_encoder/measure/rd_cost.h"

namespace OrvanRTC {
namespace {

// Above QP 51 the stream stays at 51: lambda grows on, and ever more of each coefficient goes.
void SetQp(h264_t* h, h264_mb_analysis_t* a, int qp) {
  h264_mb_t& mb = h->mb;
  a->i_lambda = h264_lambda(qp);
  a->i_lambda2 = h264_lambda2_tab[qp];
  // The table ends at the highest QP of the stream, so the excess is added on top: QP 55 gives the
  // entry for 51 plus 4.
  const int chroma_qp =
      h->chroma_qp_table[std::min(qp, QP_MAX_SPEC)] + std::max(qp - QP_MAX_SPEC, 0);
  // This holds during analysis; h264_macroblock_analyse sets the value for the final coding at its
  // end.
  mb.b_trellis = h->param.analyse.i_trellis > 1 && a->i_mbrd > 0;
  for (int intra = 0; intra < 2; ++intra) {
    mb.i_trellis_lambda2[0][intra] = h264_trellis_lambda2_tab[intra][qp];
    mb.i_trellis_lambda2[1][intra] = h264_trellis_lambda2_tab[intra][chroma_qp];
  }
  mb.i_psy_rd_lambda = a->i_lambda;
  // The lower the QP of chroma is beside that of luma, the more its errors count.
  constexpr int kEqual = 12;
  constexpr auto kChromaWeights = h264_lambda2_table(16);
  // Equal QPs use entry 12. Differences from -12 to 24 have entries of their own, and those beyond
  // share the outermost ones.
  mb.i_chroma_lambda2_offset =
      h->param.analyse.b_psy ? kChromaWeights[std::clamp(qp - chroma_qp + kEqual, 0, 36)] : 256;
  const bool emergency = qp > QP_MAX_SPEC;
  // The first emergency table belongs to QP 52. Emergency sums and counts have their own buffers,
  // so they don't mix with those of ordinary noise reduction.
  h->nr_offset = emergency ? h->nr_offset_emergency[qp - QP_MAX_SPEC - 1] : h->nr_offset_denoise;
  h->nr_residual_sum = h->nr_residual_sum_buf[emergency];
  h->nr_count = h->nr_count_buf[emergency];
  mb.b_noise_reduction = emergency;
  // From here on the QP is capped, vector costs included, while the lambdas above keep following
  // the uncapped one.
  a->i_qp = mb.i_qp = std::min(qp, QP_MAX_SPEC);
  mb.i_chroma_qp = h->chroma_qp_table[mb.i_qp];
  a->p_cost_mv = h264_mv_cost(a->i_qp);
}

int MacroblockQp(const h264_t* h, int qp) {
  // A difference of one isn't worth its bits.
  const bool close = std::abs(qp - h->mb.i_last_qp) == 1 && h->mb.i_subpel_refine < 10;
  // After a QP of 30, a wanted 31 becomes 30 but 32 stands. With adaptive quantisation off, the
  // wanted QP is taken as it is.
  return close && h->param.rc.i_aq_mode != H264_AQ_NONE ? h->mb.i_last_qp : qp;
}

// How far vectors may point along one dimension, in which the macroblock is number `mb` of `count`.
void SetVectorLimits(h264_t* h, int dimension, int mb, int count) {
  h264_mb_t& state = h->mb;
  const int range = 4 * h->param.analyse.i_mv_range;
  // In quarter samples, reaching 24 samples past the picture's edge: the first of 10 macroblocks
  // gets -96 to 672.
  state.mv_min[dimension] = 4 * (-16 * mb - 24);
  state.mv_max[dimension] = 4 * (16 * (count - mb - 1) + 24);
  state.mv_min_spel[dimension] = std::clamp(state.mv_min[dimension], -range, range - 1);
  state.mv_max_spel[dimension] = std::clamp(state.mv_max[dimension], -range, range - 1);
  // Some searches step a little beyond.
  state.mv_limit_fpel[0][dimension] = static_cast<int16_t>((state.mv_min_spel[dimension] >> 2) + 6);
  // The margin of six samples narrows the range at both ends: -96 and 672 become -18 and 162 in
  // full samples, if i_mv_range doesn't cut them first.
  state.mv_limit_fpel[1][dimension] = static_cast<int16_t>((state.mv_max_spel[dimension] >> 2) - 6);
}

// Asked where there is time for a closer look.
bool IntraIsLikely(const h264_t* h) {
  const h264_mb_t& mb = h->mb;
  if (mb.i_subpel_refine < 3) return false;
  const int* const count = h->stat.frame.i_mb_count;
  // The last test asks whether intra macroblocks exceed a third of those passed since the start of
  // the slice: after 90, it takes 31. The reference's types are looked up in P slices alone.
  return is_intra(mb.i_mb_type_left) || is_intra(mb.i_mb_type_top) ||
         is_intra(mb.i_mb_type_topleft) || is_intra(mb.i_mb_type_topright) ||
         (h->sh.i_type == SLICE_TYPE_P && is_intra(h->fref[0][0]->mb_type[mb.i_mb_xy])) ||
         mb.i_mb_xy - h->sh.i_first_mb < 3 * (count[I_4x4] + count[I_8x8] + count[I_16x16]);
}

// Only measured costs compare with it, and only where every error counts alike.
int PcmCost(const h264_t* h, const h264_mb_analysis_t& a) {
  const h264_mb_t& mb = h->mb;
  if (a.i_mbrd == 0 || mb.i_psy_rd) return COST_MAX;
  // With chroma halved both ways there are 256 + 2 * 64 = 384 samples, hence 3088 bits; a lambda2
  // of 256 makes that a cost of 3088. The product is formed in 64 bits because lambda2 grows with
  // QP.
  const int samples = 256 + 2 * (256 >> (mb.chroma_h_shift + mb.chroma_v_shift));
  const int64_t bits = 8 * samples + 16;
  return static_cast<int>(std::min<int64_t>((bits * a.i_lambda2 + 128) >> 8, COST_MAX));
}

void Init(h264_t* h, int qp, h264_mb_analysis_t* a) {
  h264_mb_t& mb = h->mb;
  // There are many B pictures, and nobody refers to most of them.
  const int level = mb.i_subpel_refine - (h->sh.i_type == SLICE_TYPE_B);
  // 0 works by estimates, 1 measures costs, 2 also refines the winner, and 3 tries other QPs as
  // well. A refinement of 8 gives 2 in P but 1 in B slices, while 10 gives 3 in both.
  a->i_mbrd = (level >= 6) + (level >= 8) + (mb.i_subpel_refine >= 10);
  a->b_early_terminate = mb.i_subpel_refine < 11;
  mb.b_deblock_rdo = mb.i_subpel_refine >= 9 && h->sh.i_disable_deblocking_filter_idc != 1;
  // Must follow i_mbrd, which decides about trellis, and precede PcmCost and the noise reduction
  // test, which read what it sets.
  SetQp(h, a, MacroblockQp(h, qp));
  mb.b_transform_8x8 = 0;
  // ChooseTransform may have left this set for the previous macroblock, whose prediction is of no
  // use here.
  mb.b_skip_mc = 0;
  // Emergency noise reduction changes what analysis has coded on the way.
  const bool noise_reduction = mb.b_noise_reduction || h->param.analyse.i_noise_reduction != 0;
  mb.i_skip_intra = a->i_mbrd ? 2 : h->param.analyse.i_trellis == 0 && !noise_reduction;
  if (mb.b_lossless) mb.i_skip_intra = 0;
  a->i_satd_i16x16 = a->i_satd_i8x8 = a->i_satd_i4x4 = a->i_satd_chroma = COST_MAX;
  a->i_satd_pcm = PcmCost(h, *a);
  a->b_fast_intra = false;
  if (h->sh.i_type == SLICE_TYPE_I) return;
  SetVectorLimits(h, 0, mb.i_mb_x, mb.i_mb_width);
  SetVectorLimits(h, 1, mb.i_mb_y, mb.i_mb_height);
  h264_refresh_limit_vectors(h);
  // Stays false for the first five macroblocks of a slice, which have too little before them to
  // judge by.
  a->b_fast_intra = a->b_early_terminate && mb.i_mb_xy - h->sh.i_first_mb > 4 && !IntraIsLikely(h);
  // A partition that isn't tried thus loses every comparison.
  a->i_rd16x16 = a->i_cost16x8 = a->i_cost8x16 = a->i_cost8x8 = COST_MAX;
}

// A macroblock next to a skipped one is likely to need nothing either. Where there is more time
// the search decides whether to ask.
bool MaySkip(h264_t* h) {
  const h264_mb_t& mb = h->mb;
  // A skipped macroblock can't choose its vector, so one beyond the right limit rules skipping
  // out. Intra refresh may have narrowed that limit.
  if (mb.i_subpel_refine >= 3 || mb.cache.pskip_mv[0] > mb.mv_max_spel[0]) return false;
  const bool near_skip = mb.i_mb_type_left == P_SKIP || mb.i_mb_type_top == P_SKIP ||
                         mb.i_mb_type_topleft == P_SKIP || mb.i_mb_type_topright == P_SKIP;
  return near_skip && h->param.analyse.b_fast_pskip && h264_macroblock_probe_skip(h);
}

// Refines the vectors of the chosen partition; returns its cost.
int Refine(h264_t* h, h264_mb_analysis_t* a) {
  const auto all = [&](h264_me_t* first, int count) {
    int cost = 0;
    for (h264_me_t* m = first; m < first + count; ++m) {
      // Works in place: h264_analyse_update_cache later takes the refined vectors from these same
      // entries.
      h264_me_refine_qpel(h, m);
      cost += m->cost;
    }
    return cost;
  };
  switch (h->mb.i_partition) {
    case D_16x8:
      return all(a->me16x8, 2);
    case D_8x16:
      return all(a->me8x16, 2);
    case D_8x8: {
      int cost = 0;
      for (int i = 0; i < 4; ++i) {
        const h264_block_parts_t parts = h264_mb_parts8x8(a, i);
        cost += all(parts.me, parts.count);
      }
      return cost;
    }
    default:
      return all(&a->me16x16, 1);
  }
}

// By its measured cost.
bool IsSkipByMeasure(h264_t* h, h264_mb_analysis_t* a) {
  // P_SKIP implies reference 0 and the predicted vector, so any other result of the search can't
  // be expressed as a skip.
  if (a->me16x16.i_ref != 0 || h264_pack_mv(a->me16x16.mv) != h264_pack_mv(h->mb.cache.pskip_mv)) {
    return false;
  }
  // Measuring reads the type, partition and cached vectors, so these must be in place first. It is
  // a skip if no coefficients are left; otherwise i_rd16x16 still holds the measured cost.
  h->mb.i_type = P_L0;
  h->mb.i_partition = D_16x16;
  h264_analyse_update_cache(h, a);
  a->i_rd16x16 = h264_rd_cost_mb(h, a->i_lambda2);
  return h->mb.i_cbp_luma == 0 && h->mb.i_cbp_chroma == 0;
}

struct InterChoice {
  int type, partition, cost;
  void Offer(int other_type, int other_partition, int other_cost) {
    // At equal cost the earlier offer stays, so 16x16 wins its ties.
    if (other_cost < cost) *this = {other_type, other_partition, other_cost};
  }
};

void SetChoice(h264_t* h, const h264_mb_analysis_t& a, const InterChoice& choice) {
  h->mb.i_type = choice.type;
  h->mb.i_partition = choice.partition;
  // Other types get plain 8x8 entries, lest sub-partitions from a rejected P_8x8 remain.
  for (int i = 0; i < 4; ++i)
    h->mb.i_sub_partition[i] = choice.type == P_8x8 ? a.i_sub_partition[i] : uint8_t{D_L0_8x8};
}

// By estimates. Sets type and partition, and returns the cost; 0 for a skipped macroblock.
int AnalyseInter(h264_t* h, h264_mb_analysis_t* a) {
  bool skip = !h264_mb_analyse_inter_p16x16(h, a);
  if (!skip && a->i_mbrd) {
    // The source cache must be ready before the first measurement, which IsSkipByMeasure makes.
    h264_mb_init_fenc_cache(h);
    skip = IsSkipByMeasure(h, a);
  }
  if (skip) {
    SetChoice(h, *a, {P_SKIP, D_16x16, 0});
    return 0;
  }
  InterChoice best = {P_L0, D_16x16, a->me16x16.cost};
  if (h->param.analyse.inter & H264_ANALYSE_PSUB16x16) {
    if (h->param.analyse.b_mixed_references) {
      h264_mb_analyse_inter_p8x8_mixed_ref(h, a);
    } else {
      h264_mb_analyse_inter_p8x8(h, a);
    }
    if ((h->param.analyse.inter & H264_ANALYSE_PSUB8x8) &&
        (!a->b_early_terminate || a->i_cost8x8 < best.cost)) {
      h264_mb_analyse_inter_sub8x8(h, a);
    }
    best.Offer(P_8x8, D_8x8, a->i_cost8x8);
    // Halves are worth a try if quarters come close to the whole, allowing for two vectors: at
    // 1000 for 16x16 and vector costs of 12 and 10, 8x8 must stay below 1022.
    if (!a->b_early_terminate ||
        a->i_cost8x8 < a->me16x16.cost + a->me8x8[1].cost_mv + a->me8x8[2].cost_mv) {
      h264_mb_analyse_inter_p16x8(h, a, best.cost);
      best.Offer(P_L0, D_16x8, a->i_cost16x8);
      h264_mb_analyse_inter_p8x16(h, a, best.cost);
      best.Offer(P_L0, D_8x16, a->i_cost8x16);
    }
  }
  SetChoice(h, *a, best);
  // Without measuring, the vectors are refined now, so that intra competes with the final
  // estimate. Otherwise MeasureP continues from the unrefined one.
  return a->i_mbrd ? best.cost : Refine(h, a);
}

// Among inter and intra alike. Returns the cost of the best inter choice, which is set.
int MeasureP(h264_t* h, h264_mb_analysis_t* a, int i_satd_inter, int i_satd_intra) {
  // From here on the inter cost fields are read as measured costs, whereas i_satd_inter remains an
  // estimate and serves as a threshold.
  h264_mb_analyse_p_rd(h, a, std::min(i_satd_inter, i_satd_intra));
  InterChoice best = {P_L0, D_16x16, a->i_rd16x16};
  best.Offer(P_L0, D_16x8, a->i_cost16x8);
  best.Offer(P_L0, D_8x16, a->i_cost8x16);
  best.Offer(P_8x8, D_8x8, a->i_cost8x8);
  SetChoice(h, *a, best);
  if (best.cost < COST_MAX) h264_mb_analyse_transform_rd(h, a, &i_satd_inter, &best.cost);
  // h264_intra_rd tries its own types and transforms in h->mb, so the inter choice and its
  // transform are put back afterwards.
  const int32_t b_transform_8x8 = h->mb.b_transform_8x8;
  // Intra may exceed the inter estimate by a quarter and still be measured: 1000 allows 1251. The
  // 64-bit product keeps large estimates from overflowing.
  h264_intra_rd(h, a,
                static_cast<int>(std::min<int64_t>(int64_t{i_satd_inter} * 5 / 4 + 1, COST_MAX)));
  SetChoice(h, *a, best);
  h->mb.b_transform_8x8 = b_transform_8x8;
  return best.cost;
}

void AnalyseP(h264_t* h, h264_mb_analysis_t* a) {
  int cost = AnalyseInter(h, a);
  if (is_skip(h->mb.i_type)) return;
  const int intra = h264_mb_analyse_intra_beside(h, a, cost);
  if (a->i_mbrd) cost = MeasureP(h, a, cost, intra);
  // Both sides must be of one kind here: estimates without i_mbrd, measured costs with it.
  h264_mb_choose_intra(h, *a, cost);
  if (a->i_mbrd < 2) return;
  if (is_intra(h->mb.i_type)) {
    h264_intra_rd_refine(h, a);
  } else {
    h264_mb_refine_vectors_rd(h, a, cost);
  }
}

void AnalyseI(h264_t* h, h264_mb_analysis_t* a) {
  if (a->i_mbrd) h264_mb_init_fenc_cache(h);
  h264_mb_analyse_intra(h, a, COST_MAX);
  if (a->i_mbrd) h264_intra_rd(h, a, COST_MAX);
  h264_mb_choose_intra(h, *a, COST_MAX);
  if (a->i_mbrd >= 2) h264_intra_rd_refine(h, a);
}

// Refinement may have made both halves equal.
void JoinEqualHalves(h264_t* h) {
  h264_mb_t& mb = h->mb;
  const bool one_list = mb.i_type == P_L0 || mb.i_type == B_L0_L0 || mb.i_type == B_L1_L1;
  if (!one_list || mb.i_partition == D_16x16) return;
  const int list = mb.i_type == B_L1_L1;
  const h264_mb_cache_t& cache = mb.cache;
  // Blocks 0 and 12 lie in opposite corner quarters, so they belong to different halves whether
  // the split is horizontal or vertical. The cache must already hold the final vectors.
  const int first = h264_scan8[0];
  const int last = h264_scan8[12];
  if (cache.ref[list][first] == cache.ref[list][last] &&
      h264_pack_mv(cache.mv[list][first]) == h264_pack_mv(cache.mv[list][last])) {
    mb.i_partition = D_16x16;
  }
}

// The transform whose coefficients of the residual are smaller.
void ChooseTransform(h264_t* h) {
  if (!h->param.analyse.b_transform_8x8 || !h264_mb_transform_8x8_allowed(h)) return;
  if (h->mb.b_lossless) return;
  // The prediction is needed for the residual, and b_skip_mc keeps it from being made again. A tie
  // below leaves the 4x4 transform.
  h264_mb_mc(h);
  h->mb.b_skip_mc = 1;
  const h264_mb_pic_t& pic = h->mb.pic;
  const int planes = h->mb.b_chroma_me ? h264_luma_planes(h) : 1;
  const auto measure = [&](h264_pixel_cmp_t metric) {
    int sum = 0;
    for (int i = 0; i < planes; ++i)
      sum += metric(pic.p_fenc[i], FENC_STRIDE, pic.p_fdec[i], FDEC_STRIDE);
    return sum;
  };
  h->mb.b_transform_8x8 = measure(h->pixf.sa8d[PIXEL_16x16]) < measure(h->pixf.satd[PIXEL_16x16]);
}

// Intra, whatever it costs. It is to look like the inter blocks around it, lest the eye follow the
// columns that are renewed: what inter would have made of it takes the place of the source.
void AnalyseRenewed(h264_t* h, int qp, h264_mb_analysis_t* a) {
  h264_mb_t& mb = h->mb;
  if (h->param.analyse.b_psy) {
    AnalyseP(h, a);
    if (is_intra(mb.i_type)) return;
    h264_analyse_update_cache(h, a);
    if (a->i_mbrd == 0) ChooseTransform(h);
    // Encoding leaves the reconstructed inter version in p_fdec, from where it is copied over the
    // source that AnalyseI then works on.
    h264_macroblock_encode(h);
    const h264_mb_pic_t& pic = mb.pic;
    h->mc.copy[PIXEL_16x16](pic.p_fenc[0], FENC_STRIDE, pic.p_fdec[0], FDEC_STRIDE, 16);
    for (int plane = 1; plane < 3; ++plane) {
      h->mc.copy[mb.chroma_h_shift ? PIXEL_8x8 : PIXEL_16x16](
          pic.p_fenc[plane], FENC_STRIDE, pic.p_fdec[plane], FDEC_STRIDE, 16 >> mb.chroma_v_shift);
    }
    // Clears the costs, transform and b_skip_mc that the inter attempt has left, and goes back to
    // the QP asked for.
    Init(h, qp, a);
  }
  // No inter choice is there to fall back on, so intra gets the full search.
  a->b_fast_intra = false;
  const int finer = static_cast<int>(h264_ip_offset(h->param.rc) + 0.5);
  SetQp(h, a, std::clamp(a->i_qp - finer, h->param.rc.i_qp_min, h->param.rc.i_qp_max));
  AnalyseI(h, a);
}

// The caller says that nothing has changed here, and what is there is good enough.
bool IsConstant(h264_t* h) {
  const h264_frame_t* const fenc = h->fenc;
  const int mb_xy = h->mb.i_mb_xy;
  if (!fenc->mb_info || !(fenc->mb_info[mb_xy] & H264_MBINFO_CONSTANT)) return false;
  const h264_frame_t* const ref = h->fref[0][0];
  const auto has_weight = [](const h264_weight_t& weight) { return weight.weight_fn != nullptr; };
  // The reference must be the picture directly before, unweighted, and at least as finely
  // quantised here: an effective QP of 26 will do for 28, but 30 won't.
  if (fenc->i_frame - ref->i_frame == 1 && ref->effective_qp[mb_xy] <= h->mb.i_qp &&
      std::none_of(h->sh.weight[0], h->sh.weight[0] + 3, has_weight)) {
    return true;
  }
  // Coding it anew may change the picture here, so the mark is withdrawn if the caller wants it
  // kept up to date.
  if (h->param.analyse.b_mb_info_update) fenc->mb_info[mb_xy] &= ~H264_MBINFO_CONSTANT;
  return false;
}

void KeepConstant(h264_t* h, h264_mb_analysis_t* a) {
  constexpr int16_t kStill[2] = {};
  // The block is to be copied from the same place. A skip does that if its predicted vector is
  // zero; otherwise a zero vector has to be coded explicitly.
  const bool skip = h264_pack_mv(h->mb.cache.pskip_mv) == 0;
  SetChoice(h, *a, {skip ? P_SKIP : P_L0, D_16x16, 0});
  a->me16x16.i_ref = 0;
  h264_copy_mv(a->me16x16.mv, kStill);
  h264_mb_forget_vectors(h, 0, 0);
  // As P_L0 the macroblock can still reach h264_mb_analyse_qp_rd, which measures.
  if (a->i_mbrd) h264_mb_init_fenc_cache(h);
}

}  // namespace

void h264_mb_forget_vectors(h264_t* h, int list, int first) {
  constexpr int16_t kStill[2] = {};
  // No search stores vectors for these references, so zeros replace whatever an earlier macroblock
  // pass left in this place.
  for (int ref = first; ref < h->mb.pic.i_fref[list]; ++ref)
    h264_copy_mv(h->mb.mvr[list][ref][h->mb.i_mb_xy], kStill);
}

int h264_mb_analyse_intra_beside(h264_t* h, h264_mb_analysis_t* a, int i_satd_inter) {
  if (h->mb.b_chroma_me) {
    // With 4:4:4 chroma takes the modes of luma, which come first.
    const bool like_luma = h264_luma_planes(h) == 3;
    if (!like_luma) h264_mb_analyse_intra_chroma(h, a);
    // Luma gets what chroma leaves of the inter cost: 1000 with a chroma cost of 200 leaves 800.
    // With 4:4:4, chroma isn't known yet and the whole cost is the bound.
    h264_mb_analyse_intra(h, a, like_luma ? i_satd_inter : i_satd_inter - a->i_satd_chroma);
    if (like_luma) h264_mb_analyse_intra_chroma(h, a);
    // The inter cost includes chroma here, so intra must too. The cap keeps unavailable modes at
    // COST_MAX.
    for (int* const intra : {&a->i_satd_i16x16, &a->i_satd_i8x8, &a->i_satd_i4x4})
      *intra = std::min(*intra + a->i_satd_chroma, COST_MAX);
  } else {
    h264_mb_analyse_intra(h, a, i_satd_inter);
  }
  return std::min({a->i_satd_i16x16, a->i_satd_i8x8, a->i_satd_i4x4});
}

void h264_mb_choose_intra(h264_t* h, const h264_mb_analysis_t& a, int cost) {
  const struct {
    int cost, type;
  } candidates[] = {{a.i_satd_i16x16, I_16x16},
                    {a.i_satd_i8x8, I_8x8},
                    {a.i_satd_i4x4, I_4x4},
                    {a.i_satd_pcm, I_PCM}};
  for (const auto& candidate : candidates) {
    // A tie keeps the inter choice, or the earlier of two intra types.
    if (candidate.cost >= cost) continue;
    cost = candidate.cost;
    h->mb.i_type = candidate.type;
  }
}

void h264_analyse_update_cache(h264_t* h, h264_mb_analysis_t* a) {
  h264_mb_t& mb = h->mb;
  switch (mb.i_type) {
    case I_4x4:
      for (int i = 0; i < 16; ++i) {
        mb.cache.intra4x4_pred_mode[h264_scan8[i]] = static_cast<int8_t>(a->i_predict4x4[i]);
      }
      break;
    case I_8x8:
      for (int i = 0; i < 4; ++i) {
        h264_macroblock_cache_intra8x8_pred(h, 2 * (i & 1), 2 * (i >> 1), a->i_predict8x8[i]);
      }
      break;
    case I_16x16:
      mb.i_intra16x16_pred_mode = a->i_predict16x16;
      break;
    case I_PCM:
      // PCM carries raw samples, so there is no prediction mode to store, for chroma either.
      return;
    case P_SKIP:
      h264_macroblock_cache_ref<4, 4>(h, 0, 0, 0, 0);
      h264_macroblock_cache_mv<4, 4>(h, 0, 0, 0, mb.cache.pskip_mv);
      break;
    default:
      // In a B slice this hands over the inter types; intra ones are dealt with in the cases
      // above.
      if (a->b) return h264_analyse_update_cache_b(h, a->b);
      if (mb.i_partition == D_16x16) {
        h264_macroblock_cache_ref<4, 4>(h, 0, 0, 0, a->me16x16.i_ref);
        h264_macroblock_cache_mv<4, 4>(h, 0, 0, 0, a->me16x16.mv);
      } else if (mb.i_partition == D_16x8) {
        for (int i = 0; i < 2; ++i) {
          h264_macroblock_cache_ref<4, 2>(h, 0, 2 * i, 0, a->me16x8[i].i_ref);
          h264_macroblock_cache_mv<4, 2>(h, 0, 2 * i, 0, a->me16x8[i].mv);
        }
      } else if (mb.i_partition == D_8x16) {
        for (int i = 0; i < 2; ++i) {
          h264_macroblock_cache_ref<2, 4>(h, 2 * i, 0, 0, a->me8x16[i].i_ref);
          h264_macroblock_cache_mv<2, 4>(h, 2 * i, 0, 0, a->me8x16[i].mv);
        }
      } else {
        for (int i = 0; i < 4; ++i) {
          h264_macroblock_cache_ref<2, 2>(h, 2 * (i & 1), i & 2, 0, a->me8x8[i].i_ref);
          h264_mb_cache_mv_p8x8(h, *a, i);
        }
      }
  }
  // The chroma mode is settled once luma has turned out to be intra.
  if (is_intra(mb.i_type)) h264_mb_analyse_intra_chroma(h, a);
}

void h264_macroblock_analyse(h264_t* h, int qp) {
  h264_mb_analysis_t a;
  h264_mb_analysis_b_t b;
  a.b = nullptr;
  Init(h, qp, &a);
  h264_mb_t& mb = h->mb;
  // IsConstant compares with this once the picture serves as a reference.
  if (h->fdec->effective_qp) h->fdec->effective_qp[mb.i_mb_xy] = static_cast<uint8_t>(mb.i_qp);
  if (h->sh.i_type == SLICE_TYPE_I) {
    AnalyseI(h, &a);
  } else if (h->sh.i_type == SLICE_TYPE_B) {
    a.b = &b;
    h264_macroblock_analyse_b(h, &a);
  } else if (h264_refresh_is_due(h)) {
    // Comes before the shortcuts below, since a macroblock due for renewal must be intra even if
    // nothing has changed in it.
    AnalyseRenewed(h, qp, &a);
  } else if (IsConstant(h)) {
    KeepConstant(h, &a);
  } else if (h->fenc->b_skip_frame || MaySkip(h)) {
    mb.i_type = P_SKIP;
    mb.i_partition = D_16x16;
    h264_mb_forget_vectors(h, 0, 0);
  } else {
    AnalyseP(h, &a);
  }
  h264_analyse_update_cache(h, &a);
  if (a.i_mbrd >= 2) JoinEqualHalves(h);
  if (a.i_mbrd == 0) ChooseTransform(h);
  // Skipped and PCM macroblocks have no coefficients for which another QP could pay off.
  if (a.i_mbrd == 3 && !is_skip(mb.i_type) && mb.i_type != I_PCM) h264_mb_analyse_qp_rd(h, &a);
  mb.b_trellis = h->param.analyse.i_trellis;
  // Ordinary noise reduction joins in for inter types, after all measuring is done.
  mb.b_noise_reduction |= h->param.analyse.i_noise_reduction != 0 && !is_intra(mb.i_type);
  // Measuring has needed them before where it asked for the best levels.
  if (mb.i_psy_trellis && !(a.i_mbrd && mb.b_trellis == 2) && !is_skip(mb.i_type))
    h264_psy_trellis_init(h, false);
  // Trellis 1 and ordinary noise reduction were off during analysis, so intra blocks coded on the
  // way don't match the final settings.
  if (mb.b_trellis == 1 || mb.b_noise_reduction) mb.i_skip_intra = 0;
}

}  // namespace OrvanRTC
