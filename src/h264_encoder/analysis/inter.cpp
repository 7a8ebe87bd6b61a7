// Motion searches of a P macroblock, from the whole to its parts, over all references.
#include <algorithm>
#include <climits>
#include <cstdlib>
#include <initializer_list>
#include <iterator>

#include "h264_encoder/analysis/analyse.h"
#include "h264_encoder/analysis/costs.h"
#include "h264_encoder/macroblock/encode.h"
#include "h264_encoder/macroblock/macroblock_cache.h"
#include "h264_encoder/macroblock/prediction.h"

namespace OrvanRTC {
namespace {

// The search has ended where a skipped macroblock points, and little is left to code.
bool IsSkip(h264_t* h, const h264_mb_analysis_t& a, const h264_me_t& m) {
  // The probe comes last because it has to look at the residual, while the other tests are plain
  // sums. The reference's cost must not be in m.cost yet, so that the difference is distortion
  // alone: with a lambda of 6 it has to stay below 1800. The vector may be off by one quarter
  // sample in one component, not in both.
  if (h->mb.i_subpel_refine < 3 || !h->param.analyse.b_fast_pskip) return false;
  const int16_t* const skip = h->mb.cache.pskip_mv;
  return m.cost - m.cost_mv < 300 * a.i_lambda &&
         std::abs(m.mv[0] - skip[0]) + std::abs(m.mv[1] - skip[1]) <= 1 &&
         h264_macroblock_probe_skip(h);
}

// Of an 8x8 block against one reference. Its cost includes that of the reference.
void SearchBlock(h264_t* h, h264_mb_analysis_t* a, int i, int ref, h264_me_t* m) {
  const int x = i & 1;
  const int y = i >> 1;
  h264_me_load(h, a, 0, ref, PIXEL_8x8, 8 * x, 8 * y, m);
  // The predicted vector depends on which neighbours use the same reference as this block, so the
  // reference has to be in the cache before the prediction is made.
  h264_macroblock_cache_ref<2, 2>(h, 2 * x, 2 * y, 0, ref);
  h264_mb_predict_mv(h, 0, 4 * i, 2, m->mvp);
  if (ref == h->mb.ref_blind_dupe) {
    // The duplicate shows the same picture as reference 0, so its search merely refines the vector
    // found there. Reference 0 must therefore have been searched for this block before.
    h264_copy_mv(m->mv, a->mvc[0][i + 1]);
    h264_me_refine_qpel_refdupe(h, m, nullptr);
  } else {
    // The candidates are the vector of the whole and those of the blocks before this one, all
    // against the same reference: one for block 0, four for block 3.
    h264_me_search(h, m, a->mvc[ref], i + 1);
  }
  h264_copy_mv(a->mvc[ref][i + 1], m->mv);
  m->cost += m->i_ref_cost;
}

// Trying references leaves the last one tried in the cache, so the winner is written again; the
// blocks that follow predict their vectors from it. The distortion is taken out before lambda for
// the kind of block is added, or it would contain that too.
void KeepBlock(h264_t* h, h264_mb_analysis_t* a, int i) {
  h264_me_t* const m = &a->me8x8[i];
  h264_macroblock_cache_ref<2, 2>(h, 2 * (i & 1), i & 2, 0, m->i_ref);
  h264_macroblock_cache_mv<2, 2>(h, 2 * (i & 1), i & 2, 0, m->mv);
  a->i_satd8x8[i] = m->cost - m->cost_mv - m->i_ref_cost;
  // Arithmetic coding hardly charges for the kind of each block.
  if (!h->pps.b_cabac || (h->param.analyse.inter & H264_ANALYSE_PSUB8x8)) m->cost += a->i_lambda;
}

// No 8x8 block is divided yet.
void StartWhole(h264_mb_analysis_t* a) {
  // Costs of divided blocks from an earlier search would belong to other vectors, so they are
  // reset along with the partitions.
  std::fill(std::begin(a->i_sub_partition), std::end(a->i_sub_partition), D_L0_8x8);
  for (auto& costs : a->i_cost_sub) std::fill(std::begin(costs), std::end(costs), COST_MAX);
}

// Blocks rarely go farther back than those around them.
int FarthestReference(const h264_t* h, const h264_mb_analysis_t& a) {
  const h264_mb_t& mb = h->mb;
  const int last = mb.pic.i_fref[0] - 1;
  // The duplicate counts as reference 0 here. If another reference won for the whole, or a
  // neighbour above or to the left is intra and so tells nothing about references, all of them are
  // tried.
  const bool first_won = a.me16x16.i_ref == 0 || a.me16x16.i_ref == mb.ref_blind_dupe;
  if (!a.b_early_terminate || !first_won || mb.i_mb_type_top <= I_4x4 || mb.i_mb_type_left <= I_4x4)
    return last;
  int farthest = 0;
  // Offsets in a cache with eight entries to a row: above left, two above, above right, and two on
  // the left, the last of them two rows down. Negative entries don't count, since the maximum
  // starts at 0.
  for (const int entry : {-9, -8, -6, -4, -1, 15}) {
    const int ref = mb.cache.ref[0][H264_SCAN8_0 + entry];
    // The duplicate often has a high index and would draw in all references before it; the caller
    // offers it separately.
    if (ref != mb.ref_blind_dupe) farthest = std::max(farthest, ref);
  }
  return std::min(farthest, last);
}

// The halves of a macroblock lie above each other or side by side, and each covers two 8x8 blocks.
struct Half {
  int size;
  int x, y;  // samples
  // The first 4x4 block in coding order, and the width in 4x4 blocks, as the prediction of vectors
  // wants them. The lower half starts at block 8, the right one at block 4.
  int first_block, width;
  int block[2];
};
constexpr Half kHalves16x8[2] = {{PIXEL_16x8, 0, 0, 0, 4, {0, 1}},
                                 {PIXEL_16x8, 0, 8, 8, 4, {2, 3}}};
constexpr Half kHalves8x16[2] = {{PIXEL_8x16, 0, 0, 0, 2, {0, 2}},
                                 {PIXEL_8x16, 8, 0, 4, 2, {1, 3}}};

// The cache counts in 4x4 blocks, so sample 8 becomes column or row 2.
void WriteReference(h264_t* h, const Half& half, int ref) {
  if (half.size == PIXEL_16x8) {
    h264_macroblock_cache_ref<4, 2>(h, 0, half.y / 4, 0, ref);
  } else {
    h264_macroblock_cache_ref<2, 4>(h, half.x / 4, 0, 0, ref);
  }
}
void WriteHalf(h264_t* h, const Half& half, const h264_me_t& m) {
  WriteReference(h, half, m.i_ref);
  if (half.size == PIXEL_16x8) {
    h264_macroblock_cache_mv<4, 2>(h, 0, half.y / 4, 0, m.mv);
  } else {
    h264_macroblock_cache_mv<2, 4>(h, half.x / 4, 0, 0, m.mv);
  }
}

// Against the references that its 8x8 blocks have chosen.
void SearchHalf(h264_t* h, h264_mb_analysis_t* a, const Half& half, h264_me_t* best) {
  // The lower reference is searched first and goes straight into *best. If both blocks chose the
  // same one, a single search is enough and `other` is left unset, which is why the loop returns
  // before the comparison.
  const int refs[2] = {a->me8x8[half.block[0]].i_ref, a->me8x8[half.block[1]].i_ref};
  const int first = std::min(refs[0], refs[1]);
  const int second = std::max(refs[0], refs[1]);
  h264_me_t other;
  for (const int ref : {first, second}) {
    h264_me_t* const m = ref == first ? best : &other;
    h264_me_load(h, a, 0, ref, half.size, half.x, half.y, m);
    WriteReference(h, half, ref);
    h264_mb_predict_mv(h, 0, half.first_block, half.width, m->mvp);
    // The short way needs a vector for reference 0, and *best holds one if the first search was
    // against it. Otherwise the duplicate gets a full search like any other reference.
    if (ref == h->mb.ref_blind_dupe && ref != first && first == 0) {
      h264_copy_mv(m->mv, best->mv);
      h264_me_refine_qpel_refdupe(h, m, nullptr);
    } else {
      int16_t mvc[3][2];
      // Candidates are the vectors of the whole and of the two 8x8 blocks this half covers,
      // against this very reference.
      h264_copy_mv(mvc[0], a->mvc[ref][0]);
      h264_copy_mv(mvc[1], a->mvc[ref][half.block[0] + 1]);
      h264_copy_mv(mvc[2], a->mvc[ref][half.block[1] + 1]);
      h264_me_search(h, m, mvc, 3);
    }
    // The search leaves this cost out; without it the two references could not be compared.
    m->cost += m->i_ref_cost;
    if (second == first) return;
  }
  if (other.cost < best->cost) *best = other;
}

// Returns the cost of both halves. COST_MAX: as far as the first tells, the second can't bring the
// whole below the best any more; its cost is estimated from the 8x8 blocks that it covers.
int SearchHalves(h264_t* h, h264_mb_analysis_t* a, const Half (&halves)[2], h264_me_t* found,
                 int i_best_satd) {
  SearchHalf(h, a, halves[0], &found[0]);
  const int* const covered = halves[1].block;
  const h264_me_t& block1 = a->me8x8[covered[0]];
  const h264_me_t& block2 = a->me8x8[covered[1]];
  // One vector and one reference will take the place of two, so half of their costs is counted,
  // rounded up. Distortions of 400 and 300 with side costs of 26 and 30 give 700 + 57 / 2 = 728.
  const int estimate =
      a->i_satd8x8[covered[0]] + a->i_satd8x8[covered[1]] +
      (block1.cost_mv + block1.i_ref_cost + block2.cost_mv + block2.i_ref_cost + 1) / 2;
  // Estimates may be a quarter above the best if costs are measured later, as the order can still
  // change then. For a best of 1300 the limit is 1625, otherwise 1300. The product is made in 64
  // bits so that a large bound can't overflow.
  const int64_t most = int64_t{i_best_satd} * (a->i_mbrd ? 5 : 4) / 4;
  if (a->b_early_terminate && found[0].cost + estimate > most) return COST_MAX;
  // The second half predicts its vector from the first, so this has to be in the cache before the
  // next search.
  WriteHalf(h, halves[0], found[0]);
  SearchHalf(h, a, halves[1], &found[1]);
  WriteHalf(h, halves[1], found[1]);
  return found[0].cost + found[1].cost;
}

}  // namespace

void h264_me_load(const h264_t* h, const h264_mb_analysis_t* a, int list, int ref, int size, int x,
                  int y, h264_me_t* m) {
  static constexpr h264_weight_t kNoWeights[3] = {};
  const h264_mb_pic_t& pic = h->mb.pic;
  m->i_pixel = size;
  m->p_cost_mv = a->p_cost_mv;
  m->i_ref = ref;
  // With four references and a lambda of 6, indexes 0 to 3 cost 6, 18, 18 and 30. With two, either
  // costs 6; a single one is free.
  m->i_ref_cost = h264_ref_cost(h264_lambda(a->i_qp), pic.i_fref[list], ref);
  // Just list 0 has weights. The zeroed ones are static because m keeps a pointer to them beyond
  // this call.
  m->weight = list ? kNoWeights : h->sh.weight[ref];
  m->i_stride = pic.i_stride[0];
  const ptrdiff_t offset = x + y * ptrdiff_t{m->i_stride};
  for (int plane = 0; plane < 4; ++plane) m->p_fref[plane] = pic.p_fref[list][ref][plane] + offset;
  m->p_fref_w = list ? m->p_fref[0] : pic.p_fref_w[ref] + offset;
  // Sums are of the samples as they are.
  const uint16_t* const sums = h->fref[list][ref]->integral[size > PIXEL_8x8];
  // The sums start at the corner of the picture, whereas the other pointers start at the
  // macroblock, so its position is added here. A weighted reference gets none, since they would
  // not match the weighted samples that are searched.
  const ptrdiff_t corner = 16 * (h->mb.i_mb_x + h->mb.i_mb_y * ptrdiff_t{m->i_stride});
  m->integral = sums && !m->weight[0].weight_fn ? sums + corner + offset : nullptr;
  const int chroma_x = x >> h->mb.chroma_h_shift;
  const int chroma_y = y >> h->mb.chroma_v_shift;
  // x isn't shifted, as the two chroma components alternate where chroma has half the width: x = 8
  // is the pair at index 4. The source keeps them in separate planes and takes the shifted offset.
  m->p_fref_chroma = pic.p_fref[list][ref][4] + x + chroma_y * ptrdiff_t{pic.i_stride[1]};
  m->p_fref_uv = pic.p_fref[list][ref] + 4;
  m->p_fenc[0] = pic.p_fenc[0] + x + y * FENC_STRIDE;
  for (int plane = 1; plane < 3; ++plane)
    m->p_fenc[plane] = pic.p_fenc[plane] + chroma_x + chroma_y * FENC_STRIDE;
}

bool h264_mb_analyse_inter_p16x16(h264_t* h, h264_mb_analysis_t* a) {
  h264_mb_t& mb = h->mb;
  const int references = mb.pic.i_fref[0];
  // The best so far: references that stay far above it get no closer look.
  int best = INT_MAX;
  int* const threshold = a->b_early_terminate && references > 1 ? &best : nullptr;
  for (int ref = 0; ref < references; ++ref) {
    h264_me_t other;
    h264_me_t* const m = ref ? &other : &a->me16x16;
    h264_me_load(h, a, 0, ref, PIXEL_16x16, 0, 0, m);
    // The searches compare costs without that of the reference, so it is taken off the bound for
    // the time of the search and put back after it. A best of 1000 and a reference cost of 18
    // leave 982 to beat. The searches lower the bound through the pointer.
    best -= m->i_ref_cost;
    h264_mb_predict_mv_16x16(h, 0, ref, m->mvp);
    if (ref == mb.ref_blind_dupe) {
      h264_copy_mv(m->mv, a->mvc[0][0]);
      h264_me_refine_qpel_refdupe(h, m, threshold);
    } else {
      int16_t mvc[9][2];
      int i_mvc = 0;
      h264_mb_predict_mv_ref16x16(h, 0, ref, mvc, &i_mvc);
      h264_me_search(h, m, mvc, i_mvc, threshold);
    }
    // Neighbours and the next picture start from here.
    h264_copy_mv(mb.mvr[0][ref][mb.i_mb_xy], m->mv);
    // Searches of the parts take this as their first candidate for the same reference.
    h264_copy_mv(a->mvc[ref][0], m->mv);
    // A skipped P macroblock refers to reference 0, so no other can lead to it. The test stands
    // before the cost of the reference is added, which IsSkip relies on.
    if (ref == 0 && IsSkip(h, *a, *m)) {
      h264_mb_forget_vectors(h, 0, 1);
      return false;
    }
    m->cost += m->i_ref_cost;
    best += m->i_ref_cost;
    // On a tie the lower reference stays.
    if (ref && m->cost < a->me16x16.cost) a->me16x16 = *m;
  }
  h264_macroblock_cache_ref<4, 4>(h, 0, 0, 0, a->me16x16.i_ref);
  return true;
}

void h264_mb_analyse_inter_p8x8(h264_t* h, h264_mb_analysis_t* a) {
  const bool cabac = h->pps.b_cabac;
  const int chosen = a->me16x16.i_ref;
  // If the duplicate won, the blocks are searched against reference 0, starting from the vector
  // that the duplicate found; the next copy puts it in place of that of reference 0.
  const int ref = chosen == h->mb.ref_blind_dupe ? 0 : chosen;
  h->mb.i_partition = D_8x8;
  h264_copy_mv(a->mvc[ref][0], a->me16x16.mv);
  h264_macroblock_cache_ref<4, 4>(h, 0, 0, 0, ref);
  StartWhole(a);
  a->i_cost8x8 = 0;
  for (int i = 0; i < 4; ++i) {
    h264_me_t* const m = &a->me8x8[i];
    SearchBlock(h, a, i, ref, m);
    // The cost is cleared in both places before KeepBlock, which subtracts i_ref_cost to get at
    // the distortion.
    if (!cabac && ref == 0) {
      // A type of its own says it for all four.
      m->cost -= m->i_ref_cost;
      m->i_ref_cost = 0;
    }
    KeepBlock(h, a, i);
    a->i_cost8x8 += m->cost;
  }
  // Four times the same is cheaper than four references.
  if (cabac) a->i_cost8x8 -= a->me8x8[0].i_ref_cost;
}

void h264_mb_analyse_inter_p8x8_mixed_ref(h264_t* h, h264_mb_analysis_t* a) {
  h264_mb_t& mb = h->mb;
  const int last = FarthestReference(h, *a);
  mb.i_partition = D_8x8;
  StartWhole(a);
  a->i_cost8x8 = 0;
  bool all_first = true;
  for (int i = 0; i < 4; ++i) {
    h264_me_t* const best = &a->me8x8[i];
    // Comes first because the duplicate starts from the vector found here.
    SearchBlock(h, a, i, 0, best);
    const auto offer = [&](int ref) {
      h264_me_t other;
      SearchBlock(h, a, i, ref, &other);
      if (other.cost < best->cost) *best = other;
    };
    for (int ref = 1; ref <= last; ++ref) offer(ref);
    // Made up for when the range ended before the duplicate; inside the range the loop has already
    // offered it.
    if (mb.ref_blind_dupe > last) offer(mb.ref_blind_dupe);
    KeepBlock(h, a, i);
    all_first &= best->i_ref == 0;
    a->i_cost8x8 += best->cost;
  }
  // With all four at reference 0 their costs are equal, so four times the first removes them. The
  // blocks' own costs keep theirs.
  if (!h->pps.b_cabac && all_first) a->i_cost8x8 -= 4 * a->me8x8[0].i_ref_cost;
}

// One of the 8x8 searches has to come first: it supplies the references, the candidates and the
// estimate for the second half. If the cost ends as COST_MAX, the second entry of me16x8 was not
// filled.
void h264_mb_analyse_inter_p16x8(h264_t* h, h264_mb_analysis_t* a, int i_best_satd) {
  h->mb.i_partition = D_16x8;
  a->i_cost16x8 = SearchHalves(h, a, kHalves16x8, a->me16x8, i_best_satd);
}

// Depends on the 8x8 results in the same way, here by columns: blocks 0 and 2, then 1 and 3.
void h264_mb_analyse_inter_p8x16(h264_t* h, h264_mb_analysis_t* a, int i_best_satd) {
  h->mb.i_partition = D_8x16;
  a->i_cost8x16 = SearchHalves(h, a, kHalves8x16, a->me8x16, i_best_satd);
}

}  // namespace OrvanRTC
