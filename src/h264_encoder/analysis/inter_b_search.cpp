// Motion searches of a B macroblock, from the whole to its parts.
#include <algorithm>
#include <cstdlib>

#include "h264_encoder/analysis/inter_b.h"
#include "h264_encoder/macroblock/macroblock_cache.h"
#include "h264_encoder/macroblock/prediction.h"

namespace OrvanRTC {
namespace {

// Bits of types, by direction.
constexpr int kBits16x16[3] = {3, 3, 5};
// Indexed by h264_direction. Direct has no entry, as its cost goes into the 8x8 comparison without
// any type bits.
constexpr int kBits8x8[3] = {3, 3, 5};
constexpr int kBitsB8x8 = 9;
// The first index is the direction of the first half, the second that of the second half. It is
// not symmetrical: L0 then both takes 7 bits, both then L0 takes 9.
constexpr int kBitsHalves[3][3] = {{5, 7, 7}, {7, 5, 7}, {9, 9, 9}};

// These parts are already on the scale of cost, so lambda must not be applied to them again.
int BitsOf(const h264_me_t& m) { return m.cost_mv + m.i_ref_cost; }
// Right only after the reference's bits were added to cost, which Search and Search16x16 do once
// the motion search returns.
int DistortionOf(const h264_me_t& m) { return m.cost - BitsOf(m); }

int ChromaOfBoth(const h264_t* h, const h264_me_t (&me)[2], int weight) {
  constexpr int kStride = 32;
  alignas(64) uint8_t chroma[2][16 * kStride];  // U on the left, V on the right
  alignas(64) uint8_t mean[16 * kStride];
  for (int list = 0; list < 2; ++list) {
    const h264_me_t& m = me[list];
    h264_me_predict_chroma(h, m, m.mv[0], m.mv[1], chroma[list], chroma[list] + kStride / 2,
                           kStride);
  }
  int cost = 0;
  // Both vectors belong to the same part, so the size of the first one holds for the second too.
  const int chroma_size = h->mb.luma2chroma_pixel[me[0].i_pixel];
  for (int plane = 1; plane < 3; ++plane) {
    // Plane 1 gives 0 and plane 2 gives 16, the column where V starts in each row of 32.
    const int side = kStride / 2 * (plane - 1);
    h->mc.avg[chroma_size](mean, kStride, chroma[0] + side, kStride, chroma[1] + side, kStride,
                           weight);
    cost += h->pixf.mbcmp[chroma_size](me[0].p_fenc[plane], FENC_STRIDE, mean, kStride);
  }
  return cost;
}

// Of the mean of both predictions, without any bits.
int DistortionOfBoth(const h264_t* h, const h264_me_t (&me)[2]) {
  constexpr int kStride = 16;
  alignas(64) uint8_t buffer[2][16 * kStride];
  alignas(64) uint8_t mean[16 * kStride];
  const uint8_t* from[2];
  // get_ref receives the stride by pointer and returns where the prediction lies. The averaging
  // therefore has to use from and stride, not buffer and kStride.
  ptrdiff_t stride[2] = {kStride, kStride};
  const int size = me[0].i_pixel;
  for (int list = 0; list < 2; ++list) {
    const h264_me_t& m = me[list];
    from[list] = h->mc.get_ref(buffer[list], &stride[list], m.p_fref, m.i_stride, m.mv[0], m.mv[1],
                               h264_pixel_width[size], h264_pixel_height[size], m.weight);
  }
  // The weight depends on the pair of references, so it has to be looked up again whenever either
  // of them changes.
  const int weight = h->mb.bipred_weight[me[0].i_ref][me[1].i_ref];
  h->mc.avg[size](mean, kStride, from[0], stride[0], from[1], stride[1], weight);
  const int cost = h->pixf.mbcmp[size](me[0].p_fenc[0], FENC_STRIDE, mean, kStride);
  return h->mb.b_chroma_me ? cost + ChromaOfBoth(h, me, weight) : cost;
}

// The part that starts at a 4x4 block, against one reference.
h264_me_t Search(h264_t* h, const h264_mb_analysis_t* a, int size, int block, int list, int ref,
                 const int16_t (*mvc)[2], int count) {
  const int x = h264_block_x[block];
  const int y = h264_block_y[block];
  h264_me_t m;
  h264_me_load(h, a, list, ref, size, 4 * x, 4 * y, &m);
  // h264_mb_predict_mv is not told the reference, so the cache has to name it before the call.
  h->mb.cache.ref[list][h264_scan8[block]] = static_cast<int8_t>(ref);
  h264_mb_predict_mv(h, list, block, h264_pixel_width[size] / 4, m.mvp);
  h264_me_search(h, &m, mvc, count);
  // The search itself doesn't count the reference's bits. BitsOf and DistortionOf rely on their
  // being in cost from here on.
  m.cost += m.i_ref_cost;
  return m;
}

// The whole macroblock against one reference. *threshold: the least cost among those before.
void Search16x16(h264_t* h, h264_mb_analysis_t* a, int list, int ref, int* threshold) {
  h264_mb_analysis_b_t* const b = a->b;
  h264_me_t m;
  h264_me_load(h, a, list, ref, PIXEL_16x16, 0, 0, &m);
  h264_mb_predict_mv_16x16(h, list, ref, m.mvp);
  int16_t mvc[9][2];
  int count = 0;
  h264_mb_predict_mv_ref16x16(h, list, ref, mvc, &count);
  *threshold -= m.i_ref_cost;
  // The search knows nothing of the reference's bits, so they are taken off the threshold before
  // it and put back after it. With a threshold of 1000 and 12 for the reference it sees 988; if it
  // lowers that to 950, 962 remains for the next reference.
  h264_me_search(h, &m, mvc, count,
                 a->b_early_terminate && h->i_ref[list] > 1 ? threshold : nullptr);
  *threshold += m.i_ref_cost;
  m.cost += m.i_ref_cost;
  h264_copy_mv(h->mb.mvr[list][ref][h->mb.i_mb_xy], m.mv);
  // Slot 0 holds the vector of the whole macroblock. Searches of 8x8 blocks and halves start from
  // it, slots 1 to 4 being for the 8x8 blocks.
  h264_copy_mv(b->mvc[list][ref][0], m.mv);
  // Reference 0 overwrites whatever an earlier macroblock left, so it has to be searched first.
  // With equal costs the lower reference stays.
  if (ref == 0 || m.cost < b->whole.me[list].cost) b->whole.me[list] = m;
}

// Whether the search ended where the direct prediction points. That may do without the list.
bool AgreesWithDirect(const h264_t* h, int list, const h264_me_t& m) {
  // A negative reference means that the direct prediction doesn't use this list, so there is
  // nothing to disagree with.
  if (h->mb.cache.direct_ref[list][0] < 0) return true;
  const int16_t* const direct = h->mb.cache.direct_mv[list][0];
  // The differences of both components are added: (5, 3) agrees with (5, 4), but not with (6, 4).
  return std::abs(m.mv[0] - direct[0]) + std::abs(m.mv[1] - direct[1]) <= 1;
}

// Both vectors as they were found, or none at all.
int Together(const h264_t* h, h264_mb_analysis_b_t* b) {
  h264_part_t* const part = &b->together;
  *part = b->whole;
  part->direction = H264_FROM_BOTH;
  h264_me_t(&me)[2] = part->me;
  const int found = DistortionOfBoth(h, me) + BitsOf(me[0]) + BitsOf(me[1]);
  // Zero vectors were just measured, so a second round would give the same result.
  if (h264_pack_mv(me[0].mv) == 0 && h264_pack_mv(me[1].mv) == 0) return found;
  for (h264_me_t& m : me) {
    m.mv[0] = m.mv[1] = 0;
    // p_cost_mv is indexed by vector minus predictor, which for a zero vector leaves the negated
    // predictor. The member cost still belongs to the vector found, so just mv and cost_mv may be
    // used for the zero pair.
    m.cost_mv = m.p_cost_mv[-m.mvp[0]] + m.p_cost_mv[-m.mvp[1]];
  }
  const int still = DistortionOfBoth(h, me) + BitsOf(me[0]) + BitsOf(me[1]);
  if (still < found) return still;
  // The vectors were zeroed in place, so the found ones have to be brought back. This also happens
  // when both pairs cost the same.
  for (int list = 0; list < 2; ++list) me[list] = b->whole.me[list];
  return found;
}

// How many references of a list the 8x8 blocks try: none that is beyond those of the neighbours,
// where these are of use.
int CountReferences(const h264_t* h, const h264_mb_analysis_t& a, int list) {
  const h264_mb_t& mb = h->mb;
  const bool known = mb.i_mb_type_top > I_4x4 && mb.i_mb_type_left > I_4x4;
  // If the whole macroblock did best with a later reference, or the neighbours tell nothing, the
  // entire list is tried.
  if (!a.b_early_terminate || a.b->whole.me[list].i_ref > 0 || !known) return h->i_ref[list];
  // Rows of the cache are 8 entries apart. So -9 is the corner above left, -8 and -6 lie above the
  // two upper 8x8 blocks, -4 is above right, and -1 and 15 are to the left of the upper and lower
  // ones. The 0 covers neighbours with negative references; a highest reference of 2 gives 3 to
  // try.
  const int8_t* const refs = &mb.cache.ref[list][H264_SCAN8_0];
  return 1 + std::max({0, int{refs[-9]}, int{refs[-8]}, int{refs[-6]}, int{refs[-4]}, int{refs[-1]},
                       int{refs[15]}});
}

// Cheapest way to predict both halves, as far as their 8x8 blocks tell.
struct Estimate {
  int total;
  // Contains the type bits of both halves, so that the measured cost of the first half plus this
  // can be compared with a complete cost.
  int second;
};
// Needs block8x8 filled by h264_mb_analyse_inter_b8x8. Nothing is searched here; the costs of the
// blocks are just combined in another way.
Estimate EstimateHalves(const h264_mb_analysis_t& a, bool above) {
  int cost[2];
  h264_direction direction[2];
  for (int half = 0; half < 2; ++half) {
    // Halves one above the other consist of blocks 0, 1 and 2, 3; halves side by side of blocks 0,
    // 2 and 1, 3.
    const h264_part_t& first = a.b->block8x8[above ? 2 * half : half];
    const h264_part_t& last = a.b->block8x8[above ? 2 * half + 1 : half + 2];
    // A half sends one reference and vector per list where its two blocks sent two, so their bits
    // are averaged and rounded up: 7 and 10 give 9.
    int bits[2];
    for (int list = 0; list < 2; ++list)
      bits[list] = (BitsOf(first.me[list]) + BitsOf(last.me[list]) + 1) >> 1;
    const int costs[3] = {DistortionOf(first.me[0]) + DistortionOf(last.me[0]) + bits[0],
                          DistortionOf(first.me[1]) + DistortionOf(last.me[1]) + bits[1],
                          first.i_satd_both + last.i_satd_both + bits[0] + bits[1]};
    // The costs stand in the order of h264_direction, so the position of the least is the
    // direction. The first one wins a tie.
    const int* const least = std::min_element(costs, costs + 3);
    cost[half] = *least;
    direction[half] = static_cast<h264_direction>(least - costs);
  }
  cost[1] += a.i_lambda * kBitsHalves[direction[0]][direction[1]];
  return {cost[0] + cost[1], cost[1]};
}

// The cost of both, or COST_MAX where the first half says that they won't get below the best.
int SearchHalves(h264_t* h, h264_mb_analysis_t* a, bool above, int second_estimate, int best) {
  h264_mb_analysis_b_t* const b = a->b;
  h264_part_t* const halves = above ? b->half16x8 : b->half8x16;
  h->mb.i_partition = above ? D_16x8 : D_8x16;
  int cost = 0;
  for (int half = 0; half < 2; ++half) {
    h264_part_t* const part = &halves[half];
    const int blocks[2] = {above ? 2 * half : half, above ? 2 * half + 1 : half + 2};
    // Index of the half's first 4x4 block in coding order: 0 and 8 for upper and lower, 0 and 4
    // for left and right.
    const int start = above ? 8 * half : 4 * half;
    for (int list = 0; list < 2; ++list) {
      const auto [low, high] = std::minmax(
          {b->block8x8[blocks[0]].me[list].i_ref, b->block8x8[blocks[1]].me[list].i_ref});
      // Visits just the references that the two blocks chose: 0 and 2 are tried without 1. If they
      // are the same, the step of 1 ends the loop after one round.
      for (int ref = low; ref <= high; ref += std::max(high - low, 1)) {
        const int16_t(*const found)[2] = b->mvc[list][ref];
        int16_t mvc[3][2];
        // Candidates are the vectors of the whole macroblock and of the two blocks covered. The
        // 8x8 search tried the same range of references on all four blocks, so these slots are
        // filled for low as well as high.
        h264_copy_mv(mvc[0], found[0]);
        h264_copy_mv(mvc[1], found[blocks[0] + 1]);
        h264_copy_mv(mvc[2], found[blocks[1] + 1]);
        const h264_me_t m = Search(h, a, above ? PIXEL_16x8 : PIXEL_8x16, start, list, ref, mvc, 3);
        if (ref == low || m.cost < part->me[list].cost) part->me[list] = m;
      }
    }
    part->i_satd_both = DistortionOfBoth(h, part->me);
    const int both = part->i_satd_both + BitsOf(part->me[0]) + BitsOf(part->me[1]);
    part->direction = part->me[1].cost < part->me[0].cost ? H264_FROM_L1 : H264_FROM_L0;
    const int alone = part->me[part->direction].cost;
    // Type bits aren't known yet, so using both lists has to win by more than one lambda. With a
    // lambda of 4 and 500 for one list, 497 is not enough, but 495 is.
    if (both + a->i_lambda < alone) part->direction = H264_FROM_BOTH;
    cost += part->direction == H264_FROM_BOTH ? both : alone;
    // Has to happen before the second half is searched, whose vector is predicted from its
    // neighbours, the first half among them.
    h264_mb_cache_part(h, start, *part);

    // Leaves a margin of one sixteenth for each of the two conditions. A best of 1600 allows sums
    // up to 1600, 1700 or 1800. The product below is taken in 64 bits, as best may be very large.
    const int sixteenths = 16 + (a->i_mbrd > 0) + (h->mb.i_psy_rd > 0);
    if (half == 0 && a->b_early_terminate &&
        cost + second_estimate > int64_t{best} * sixteenths / 16)
      return COST_MAX;
  }
  return cost + a->i_lambda * kBitsHalves[halves[0].direction][halves[1].direction];
}

}  // namespace

bool h264_mb_analyse_inter_b16x16(h264_t* h, h264_mb_analysis_t* a) {
  h264_mb_analysis_b_t* const b = a->b;
  h->mb.i_partition = D_16x16;
  int thresholds[2] = {COST_MAX, COST_MAX};
  // Reference 0 of both lists comes first, since that is enough to decide on skipping; the others
  // are searched only if the macroblock isn't skipped.
  for (const int list : {1, 0}) {
    Search16x16(h, a, list, 0, &thresholds[list]);
    b->b_try_skip = b->b_try_skip && AgreesWithDirect(h, list, b->whole.me[list]);
  }
  // No estimate has been written at this point, so the caller must not read any after true.
  if (b->b_try_skip) return true;
  for (int list = 0; list < 2; ++list) {
    for (int ref = 1; ref < h->i_ref[list]; ++ref) Search16x16(h, a, list, ref, &thresholds[list]);
    b->estimate[list] = b->whole.me[list].cost + a->i_lambda * kBits16x16[list];
  }
  b->estimate[H264_B_FROM_BOTH] = Together(h, b) + a->i_lambda * kBits16x16[H264_FROM_BOTH];
  return false;
}

void h264_mb_analyse_inter_b8x8(h264_t* h, h264_mb_analysis_t* a) {
  h264_mb_analysis_b_t* const b = a->b;
  const bool mixed = h->param.analyse.b_mixed_references;
  h->mb.i_partition = D_8x8;
  int first[2];
  int end[2];
  for (int list = 0; list < 2; ++list) {
    // Without mixed references all blocks keep the one that was best for the whole macroblock, and
    // the range has a single entry.
    first[list] = mixed ? 0 : b->whole.me[list].i_ref;
    end[list] = mixed ? CountReferences(h, *a, list) : first[list] + 1;
  }
  int total = kBitsB8x8 * a->i_lambda;
  for (int i = 0; i < 4; ++i) {
    h264_part_t* const part = &b->block8x8[i];
    for (int list = 0; list < 2; ++list) {
      for (int ref = first[list]; ref < end[list]; ++ref) {
        int16_t(*const mvc)[2] = b->mvc[list][ref];
        // Slot 0 is the vector of the whole macroblock, the next ones those of earlier blocks with
        // the same reference, stored just below. With mixed references block 2 thus gets three
        // candidates.
        const h264_me_t m = Search(h, a, PIXEL_8x8, 4 * i, list, ref, mvc, mixed ? i + 1 : 1);
        h264_copy_mv(mvc[i + 1], m.mv);
        if (ref == first[list] || m.cost < part->me[list].cost) part->me[list] = m;
      }
    }
    part->i_satd_both = DistortionOfBoth(h, part->me);
    // In the order of h264_direction, as the position becomes the direction. COST_MAX keeps an
    // unavailable direct prediction from winning.
    const int costs[4] = {
        part->me[0].cost + a->i_lambda * kBits8x8[0], part->me[1].cost + a->i_lambda * kBits8x8[1],
        part->i_satd_both + BitsOf(part->me[0]) + BitsOf(part->me[1]) + a->i_lambda * kBits8x8[2],
        b->b_direct_available ? b->i_cost_direct8x8[i] : COST_MAX};
    const int* const least = std::min_element(costs, costs + 4);
    part->direction = static_cast<h264_direction>(least - costs);
    total += *least;
    // Later blocks predict their vectors from this one, so the choice must be in the cache before
    // the next round.
    h264_mb_cache_part(h, 4 * i, *part);
  }
  b->estimate[H264_B_IN_8x8] = total;
}

void h264_mb_analyse_inter_b_halves(h264_t* h, h264_mb_analysis_t* a, int i_best_satd) {
  // Reads the results of the 8x8 blocks, so h264_mb_analyse_inter_b8x8 has to run before.
  const Estimate estimates[2] = {EstimateHalves(*a, true), EstimateHalves(*a, false)};
  // The likelier shape first: the other one may then be left out.
  const int first = estimates[1].total < estimates[0].total;
  for (const int shape : {first, 1 - first}) {
    // A shape left out here keeps the estimate it had, whereas one that SearchHalves gives up gets
    // COST_MAX.
    if (a->b_early_terminate && estimates[shape].total >= i_best_satd) continue;
    const int cost = SearchHalves(h, a, shape == 0, estimates[shape].second, i_best_satd);
    a->b->estimate[H264_B_IN_16x8 + shape] = cost;
    // The second shape has to beat the first one too, which makes it end sooner.
    i_best_satd = std::min(i_best_satd, cost);
  }
}

}  // namespace OrvanRTC
