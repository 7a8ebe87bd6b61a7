// Finds macroblocks whose parts move in different ways.
#include <algorithm>
#include <bit>
#include <cstdlib>

#include "vp8/common/vp8_near_vectors.h"
#include "vp8/common/vp8_prediction.h"
#include "vp8/encoder/search/candidates.h"
#include "vp8/encoder/search/motion_search.h"
#include "vp8/encoder/search/rd_costs.h"
#include "vp8/encoder/stream/tree_coding.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

constexpr int kParts[4] = {2, 2, 4, 16};
constexpr int kNewVectorWeight = 102;
constexpr int kBestQuality = 0;       // compressor speed
constexpr int kPoorMatch = 4000;      // a variance; it makes the best quality search everywhere
constexpr int kExhaustiveReach = 16;  // whole samples
constexpr int kQuarters[4] = {0, 2, 8, 10};  // first blocks

struct PartitioningPaths {
  PartitioningPaths() { vp8_tree_paths(of, kVp8PartitioningTree); }
  vp8_tree_path of[4];
};
const PartitioningPaths kPaths;

// The finer, the nearer two vectors are.
int StepFor(vp8_mv a, vp8_mv b) {
  const int distance = std::max(std::abs(a.row - b.row) >> 3, std::abs(a.col - b.col) >> 3);
  // The shift by 3 leaves whole samples, and the larger component counts. Vectors 40 apart are 5
  // samples apart, which takes 3 bits, so the step is 5. The clamp keeps the answer between 0 and
  // 7, so that 7 - step in SearchVector cannot go below zero.
  return 8 - std::bit_width(static_cast<uint32_t>(std::clamp(distance, 1, 128)));
}

// Each trial overwrites the mode info, the block vectors and the eobs in place. Try copies a
// winner's state into the best_ members and Adopt puts it back at the end, so whatever else a
// trial changes and the winner needs has to be saved and restored there too.
class SplitSearch {
 public:
  SplitSearch(vp8_comp* cpi, vp8_macroblock* x, vp8_mv base, int bound, const int counts[4],
              int mv_threshold)
      : cpi_(*cpi),
        x_(*x),
        xd_(x->xd),
        info_(*x->xd.mode_info_context),
        base_(base),
        counts_(counts),
        mv_threshold_(mv_threshold),
        best_cost_(bound) {
    std::fill_n(starts_, 4, base);
  }

  // False means that no partitioning came in below the bound. The result is then left alone, but
  // the mode info keeps what the last trial wrote.
  bool Run(vp8_rd_luma_result* result) {
    if (cpi_.compressor_speed == kBestQuality) {
      for (const vp8_partitioning partitioning :
           {VP8_SPLIT_16X8, VP8_SPLIT_8X16, VP8_SPLIT_QUARTERS, VP8_SPLIT_4X4}) {
        Try(partitioning);
      }
      if (!found_) return false;
    } else {
      // The quarters go first because their vectors steer the other searches. If they miss the
      // bound, nothing else is tried.
      Try(VP8_SPLIT_QUARTERS);
      if (!found_) return false;
      const vp8_search_window window(&x_, base_);
      vp8_mv quarters[4];
      // Taken out now, because a later success overwrites best_mvs_.
      for (int i = 0; i < 4; ++i) quarters[i] = best_mvs_[kQuarters[i]];
      std::copy_n(quarters, 4, starts_);
      // The left half is made of quarters 0 and 2, the right half of 1 and 3. The closer a half's
      // two vectors are, the finer the step its search begins with.
      steps_[0] = StepFor(quarters[0], quarters[2]);
      steps_[1] = StepFor(quarters[1], quarters[3]);
      Try(VP8_SPLIT_8X16);
      steps_[0] = StepFor(quarters[0], quarters[1]);
      steps_[1] = StepFor(quarters[2], quarters[3]);
      Try(VP8_SPLIT_16X8);
      // Single blocks are tried only if neither pair of halves has beaten the quarters, unless the
      // speed features ask for them anyway.
      if (cpi_.sf.no_skip_4x4_search || best_partitioning_ == VP8_SPLIT_QUARTERS) {
        Try(VP8_SPLIT_4X4);
      }
    }
    Adopt();
    *result = best_;
    return true;
  }

 private:
  // One part coded with one candidate mode. The contexts are those after its last block, and a
  // cost still at the worst one means that no candidate was usable.
  struct Part {
    int cost = kVp8WorstCost;
    vp8_rd_luma_result result;
    vp8_sub_block_mode mode = ZERO4X4;
    vp8_mv mv = {};
    vp8_entropy_context above, left;
  };

  void Try(vp8_partitioning partitioning) {
    info_.partitioning = partitioning;
    const uint8_t* const part_of_block = kVp8PartOfBlock[partitioning];
    vp8_entropy_context above = *xd_.above_context, left = *xd_.left_context;
    vp8_rd_luma_result sum;
    sum.total.rate =
        vp8_tree_cost(kVp8PartitioningTree, kVp8PartitioningProbs, kPaths.of[partitioning]) +
        vp8_cost_mv_ref(SPLITMV, counts_);
    int64_t cost = vp8_rd_cost(&x_, sum.total.rate, 0);
    vp8_partition_info record = {kParts[partitioning], {}};
    for (int part = 0; part < record.count; ++part) {
      const Part best = PickPart(partitioning, part_of_block, part, above, left);
      if (best.cost == kVp8WorstCost) return;
      // Has to come before the next part, whose left and above vectors, and whose start in a 4x4
      // search, may be read from what is stored here.
      SetVectors(part_of_block, part, best.mv);
      above = best.above;
      left = best.left;
      record.bmi[part].mode = best.mode;
      record.bmi[part].mv = best.mv;
      sum.total.rate += best.result.total.rate;
      sum.total.distortion += best.result.total.distortion;
      sum.token_rate += best.result.token_rate;
      cost += best.cost;
      // Costs only add up, so a partitioning that has reached the best cost is dropped at once. An
      // equal one loses too.
      if (cost >= best_cost_) return;
    }
    found_ = true;
    best_cost_ = cost;
    best_ = sum;
    best_partitioning_ = partitioning;
    best_record_ = record;
    for (int i = 0; i < 16; ++i) best_mvs_[i] = info_.bmi[i].mv;
    // What is coded now decides whether the macroblock can be skipped.
    std::copy_n(xd_.eobs, 16, best_eobs_);
  }

  Part PickPart(vp8_partitioning partitioning, const uint8_t* part_of_block, int part,
                const vp8_entropy_context& above, const vp8_entropy_context& left) {
    const int first =
        static_cast<int>(std::find(part_of_block, part_of_block + 16, part) - part_of_block);
    const vp8_mv left_mv = vp8_left_block_mv(&info_, first);
    const vp8_mv above_mv = vp8_above_block_mv(&info_, first, xd_.mode_info_stride);
    Part best;
    // NEW4X4 has to come last, as the best cost of the cheaper candidates decides whether a search
    // is run at all.
    for (const vp8_sub_block_mode candidate : {LEFT4X4, ABOVE4X4, ZERO4X4, NEW4X4}) {
      Part trial = {};
      trial.mode = candidate;
      int vector_rate = 0;
      if (candidate == NEW4X4) {
        // The threshold is for the whole macroblock and is shared out among the parts: 8000
        // becomes 4000 for a half, 2000 for a quarter and 500 for a single block.
        if (best.cost < mv_threshold_ / kParts[partitioning]) continue;
        trial.mv = SearchVector(partitioning, part, first);
        vector_rate = vp8_mv_bit_cost(trial.mv, base_, x_.mv_costs, kNewVectorWeight);
      } else if (candidate != ZERO4X4) {
        trial.mv = candidate == LEFT4X4 ? left_mv : above_mv;
        if (candidate == ABOVE4X4 && above_mv == left_mv) trial.mode = LEFT4X4;
      }
      if (!vp8_is_reachable(&x_, trial.mv)) continue;
      // Every candidate starts from the contexts before the part. CodePart advances the trial's
      // own copies.
      trial.above = above;
      trial.left = left;
      CodePart(part_of_block, part, &trial);
      trial.result.total.rate += x_.costs->sub_block_mode[trial.mode] + vector_rate;
      trial.cost = vp8_rd_cost(&x_, trial.result.total.rate, trial.result.total.distortion);
      if (trial.cost < best.cost) best = trial;
    }
    return best;
  }

  vp8_mv SearchVector(vp8_partitioning partitioning, int part, int first) {
    vp8_mv start = base_;
    int step = 0;
    const bool exhaustive = cpi_.compressor_speed == kBestQuality;
    if (exhaustive) {
      // Nothing narrows the search.
    } else if (partitioning == VP8_SPLIT_8X16 || partitioning == VP8_SPLIT_16X8) {
      start = starts_[part == 0 ? 0 : partitioning == VP8_SPLIT_8X16 ? 1 : 2];
      step = steps_[part];
    } else if (partitioning == VP8_SPLIT_4X4) {
      start = starts_[0];
      if (part > 0) {
        // Here a part is a block: 5 starts from its left neighbour 4, while 8, in the first
        // column, starts from 4 above it.
        start = info_.bmi[part % 4 ? part - 1 : part - 4].mv;
        step = 2;
      }
    }
    const vp8_variance_fn_set* const set = &cpi_.variance_sets[partitioning];
    vp8_block* const b = &x_.block[first];
    vp8_blockd* const d = &xd_.block[first];
    vp8_mv mv;
    const int score = vp8_stepped_search(&x_, b, d, vp8_whole_samples(start), &mv, step, 7 - step,
                                         x_.sadperbit4, set, base_)
                          .score;
    static constexpr int kShifts[4] = {3, 3, 2, 0};  // for the size of the parts
    // The shift brings the score down to the size of one 4x4 block. For a half, 40000 >> 3 is
    // 5000, a poor match; for a quarter, 15000 >> 2 is 3750 and the result stands.
    if (exhaustive && score >> kShifts[partitioning] > kPoorMatch) {
      vp8_mv from = vp8_whole_samples(start);
      vp8_clamp_to_limits(&x_, &from);
      if (vp8_kernels.full_search_sad(&x_, b, d, &from, x_.sadperbit4, kExhaustiveReach, set,
                                      x_.mv_costs, &base_) < score) {
        mv = d->bmi.mv;
      }
    }
    int distortion;
    uint32_t sse;
    cpi_.sf.fractional_mv_step(&x_, b, d, &mv, base_, x_.errorperbit, set, x_.mv_costs, &distortion,
                               &sse);
    return mv;
  }

  void SetVectors(const uint8_t* part_of_block, int part, vp8_mv mv) {
    for (int i = 0; i < 16; ++i) {
      if (part_of_block[i] == part) info_.bmi[i].mv = xd_.block[i].bmi.mv = mv;
    }
  }

  // Works in the macroblock's shared buffers, so only the sums and contexts in the trial outlast
  // the next call.
  void CodePart(const uint8_t* part_of_block, int part, Part* trial) {
    int error = 0;
    for (int i = 0; i < 16; ++i) {
      if (part_of_block[i] != part) continue;
      const vp8_block& b = x_.block[i];
      vp8_blockd& d = xd_.block[i];
      d.bmi.mv = trial->mv;
      vp8_build_inter_predictors_b(&d, 16, xd_.pre.y_buffer, xd_.pre.y_stride,
                                   xd_.subpixel_predict);
      vp8_kernels.subtract_b(&b, &d, 16);
      x_.short_fdct4x4(b.src_diff, b.coeff, 32);
      x_.quantize_b(&b, &d);
      error += vp8_kernels.block_error(b.coeff, d.dqcoeff);
      // Block 6 lies in column 2 and row 1, so it uses above.y[2] and left.y[1]. The contexts pass
      // from block to block, which is why the blocks go in raster order.
      trial->result.token_rate +=
          vp8_cost_coeffs(&x_, i, 3, &trial->above.y[i & 3], &trial->left.y[i >> 2]);
    }
    trial->result.total = {trial->result.token_rate, error / 4};
  }

  void Adopt() {
    info_.partitioning = best_partitioning_;
    for (int i = 0; i < 16; ++i) info_.bmi[i].mv = xd_.block[i].bmi.mv = best_mvs_[i];
    // A split macroblock is represented by the vector of its last block.
    info_.mv = best_mvs_[15];
    std::copy_n(best_eobs_, 16, xd_.eobs);
    *x_.partition_info = best_record_;
  }

  vp8_comp& cpi_;
  vp8_macroblock& x_;
  vp8_macroblockd& xd_;
  vp8_mode_info& info_;
  const vp8_mv base_;
  const int* const counts_;
  const int mv_threshold_;

  vp8_mv starts_[4];  // from the quarters
  int steps_[2] = {};
  int64_t best_cost_;
  bool found_ = false;
  vp8_rd_luma_result best_;
  vp8_partitioning best_partitioning_ = VP8_SPLIT_QUARTERS;
  vp8_partition_info best_record_ = {};
  vp8_mv best_mvs_[16] = {};
  int8_t best_eobs_[16] = {};
};

}  // namespace

// On success the winner's partitioning, vectors, eobs and partition info are in place, while the
// mode itself is left for the caller to set. A cost equal to the bound counts as a failure.
bool vp8_rd_pick_best_segmentation(vp8_comp* cpi, vp8_macroblock* x, vp8_mv best_reference_mv,
                                   int bound, const int counts[4], int mv_threshold,
                                   vp8_rd_luma_result* result) {
  return SplitSearch(cpi, x, best_reference_mv, bound, counts, mv_threshold).Run(result);
}

}  // namespace OrvanRTC
