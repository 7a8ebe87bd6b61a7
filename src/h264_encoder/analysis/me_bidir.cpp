// Two vectors of a block that is predicted from both lists, refined together: what each of them
// found alone is rarely the best pair.
#include <algorithm>

#include "h264_encoder/analysis/me.h"
#include "h264_encoder/analysis/partition.h"
#include "h264_encoder/macroblock/prediction.h"
#include "h264_encoder/measure/rd_cost.h"

namespace OrvanRTC {
namespace {

// Steps of both vectors, in quarter samples: none, one component, two components.
constexpr int8_t kSteps[33][2][2] = {
    {{0, 0}, {0, 0}},   {{0, 0}, {0, 1}},  {{0, 0}, {0, -1}},  {{0, 0}, {1, 0}},
    {{0, 0}, {-1, 0}},  {{0, 1}, {0, 0}},  {{0, -1}, {0, 0}},  {{1, 0}, {0, 0}},
    {{-1, 0}, {0, 0}},  {{0, 0}, {1, 1}},  {{0, 0}, {-1, -1}}, {{0, 1}, {1, 0}},
    {{0, -1}, {-1, 0}}, {{1, 1}, {0, 0}},  {{-1, -1}, {0, 0}}, {{1, 0}, {0, 1}},
    {{-1, 0}, {0, -1}}, {{0, 1}, {0, 1}},  {{0, -1}, {0, -1}}, {{1, 0}, {1, 0}},
    {{-1, 0}, {-1, 0}}, {{0, 0}, {-1, 1}}, {{0, 0}, {1, -1}},  {{0, -1}, {1, 0}},
    {{0, 1}, {-1, 0}},  {{-1, 1}, {0, 0}}, {{1, -1}, {0, 0}},  {{1, 0}, {0, -1}},
    {{-1, 0}, {0, 1}},  {{0, -1}, {0, 1}}, {{0, 1}, {0, -1}},  {{-1, 0}, {1, 0}},
    {{1, 0}, {-1, 0}}};

// This is also the furthest a component can move, in quarter samples, as each pass changes it by
// at most one. NearEdge relies on that.
constexpr int kPasses = 8;
constexpr int kStride = 16;
constexpr int kChromaStride = 32;  // U on the left, V on the right

// Keeps nine predictions for each list, so that trying a pair takes just an average and a
// comparison. The averages go into the reconstruction, which is left with the last pair tried and
// not with the best one.
class PairRefinement {
 public:
  // Both entries of me must have the same block size, since only that of the first is read.
  PairRefinement(h264_t* h, h264_me_t (&me)[2], int block)
      : h_(h),
        me_(me),
        block_(block),
        size_(me[0].i_pixel),
        weight_(h->mb.bipred_weight[me[0].i_ref][me[1].i_ref]) {}

  // lambda2 0: by estimates.
  void Run(int lambda2);

 private:
  // What a list predicts at its vector and the eight around it, by row and column of these.
  struct Predictions {
    alignas(64) uint8_t buffer[9][16 * kStride];
    alignas(64) uint8_t chroma[9][16 * kChromaStride];
    // Where get_ref put the prediction, in buffer or elsewhere; valid only together with its
    // stride.
    const uint8_t* luma[9];
    ptrdiff_t stride[9];
  };

  bool NearEdge() const;
  void Predict(int list, bool chroma);
  // Into the reconstruction; returns the estimated cost.
  int Average(const int8_t (&step)[2][2]);
  uint64_t Measure(const int8_t (&step)[2][2], int lambda2);
  void Keep();
  uint8_t* Fdec(int plane) const {
    const h264_mb_t& mb = h_->mb;
    return mb.pic.p_fdec[plane] +
           (4 * h264_block_y[block_] >> (plane ? mb.chroma_v_shift : 0)) * FDEC_STRIDE +
           (4 * h264_block_x[block_] >> (plane ? mb.chroma_h_shift : 0));
  }
  // Must agree with the order in Predict. The step {1, -1} gives 3 * 0 + 1 + 1 = 2, and there 2 %
  // 3 - 1 is 1 and 2 / 3 - 1 is -1.
  static int Index(const int8_t (&step)[2]) { return 3 * (step[1] + 1) + step[0] + 1; }

  h264_t* const h_;
  h264_me_t (&me_)[2];
  const int block_;
  const int size_;
  const int weight_;
  Predictions predictions_[2];
};

bool PairRefinement::NearEdge() const {
  const h264_mb_t& mb = h_->mb;
  return std::any_of(me_, me_ + 2, [&mb](const h264_me_t& m) {
    // The last pass starts at most 7 away and looks one further, so a margin of 8 keeps each
    // prediction within the limits.
    return m.mv[0] < mb.mv_min_spel[0] + kPasses || m.mv[0] > mb.mv_max_spel[0] - kPasses ||
           m.mv[1] < mb.mv_min_spel[1] + kPasses || m.mv[1] > mb.mv_max_spel[1] - kPasses;
  });
}

void PairRefinement::Predict(int list, bool chroma) {
  const h264_me_t& m = me_[list];
  const int width = h264_pixel_width[size_];
  const int height = h264_pixel_height[size_];
  Predictions& p = predictions_[list];
  for (int i = 0; i < 9; ++i) {
    const int x = m.mv[0] + i % 3 - 1;
    const int y = m.mv[1] + i / 3 - 1;
    // get_ref may replace the stride, so it is set again before each call.
    p.stride[i] = kStride;
    p.luma[i] = h_->mc.get_ref(p.buffer[i], &p.stride[i], m.p_fref, m.i_stride, x, y, width, height,
                               m.weight);
    if (chroma) {
      h264_me_predict_chroma(h_, m, x, y, p.chroma[i], p.chroma[i] + kChromaStride / 2,
                             kChromaStride);
    }
  }
}

int PairRefinement::Average(const int8_t (&step)[2][2]) {
  const int first = Index(step[0]);
  const int second = Index(step[1]);
  h_->mc.avg[size_](Fdec(0), FDEC_STRIDE, predictions_[0].luma[first],
                    predictions_[0].stride[first], predictions_[1].luma[second],
                    predictions_[1].stride[second], weight_);
  int cost = h_->pixf.mbcmp[size_](me_[0].p_fenc[0], FENC_STRIDE, Fdec(0), FDEC_STRIDE);
  for (int list = 0; list < 2; ++list) {
    // The difference to the prediction can be negative, so p_cost_mv has to point into the middle
    // of its table.
    for (int i = 0; i < 2; ++i)
      cost += me_[list].p_cost_mv[me_[list].mv[i] + step[list][i] - me_[list].mvp[i]];
  }
  return cost;
}

// Average must have run for the same step just before: its luma is still in the reconstruction,
// and only chroma is added here.
uint64_t PairRefinement::Measure(const int8_t (&step)[2][2], int lambda2) {
  for (int list = 0; list < 2; ++list) {
    const int16_t mv[2] = {static_cast<int16_t>(me_[list].mv[0] + step[list][0]),
                           static_cast<int16_t>(me_[list].mv[1] + step[list][1])};
    // Each trial overwrites the cache, which therefore ends with the last pair measured until Keep
    // puts the chosen one back.
    h264_mb_cache_mv(h_, size_, block_, list, mv);
  }
  for (int plane = 1; plane < 3; ++plane) {
    const int side = kChromaStride / 2 * (plane - 1);
    h_->mc.avg[h_->mb.luma2chroma_pixel[size_]](
        Fdec(plane), FDEC_STRIDE, predictions_[0].chroma[Index(step[0])] + side, kChromaStride,
        predictions_[1].chroma[Index(step[1])] + side, kChromaStride, weight_);
  }
  // Four 4x4 blocks make one part, so block 12 is in part 3.
  return h264_rd_cost_part(h_, lambda2, block_ / 4, size_);
}

// What the next part is predicted from.
void PairRefinement::Keep() {
  for (int list = 0; list < 2; ++list) {
    const h264_me_t& m = me_[list];
    h264_mb_cache_mv(h_, size_, block_, list, m.mv);
    h264_mb_cache_mvd(h_, size_, block_, list, m.mv, m.mvp);
  }
}

void PairRefinement::Run(int lambda2) {
  // Both vectors stay as they are then, and the cache is not touched either.
  if (NearEdge()) return;
  const bool measured = lambda2 > 0;
  if (measured && block_ != 0) {
    // The parts before may have moved.
    for (int list = 0; list < 2; ++list)
      h264_mb_predict_mv(h_, list, block_, h264_pixel_width[size_] / 4, me_[list].mvp);
  }
  // The measured prediction already stands in the reconstruction and must not be made again from
  // the vectors. The flag is cleared after the passes, so that it does not reach later work on the
  // macroblock.
  h_->mb.b_skip_mc = measured;
  // A bit for each pair that was tried, by the lowest bits of its vectors.
  uint8_t tried[8][8][8] = {};
  int estimate = COST_MAX;
  uint64_t cost = COST_MAX64;
  bool moved[2] = {true, true};
  for (int pass = 0; pass < kPasses; ++pass) {
    for (int list = 0; list < 2; ++list) {
      // The predictions of a list depend on its own vector alone, so a list that stood still keeps
      // them.
      if (moved[list]) Predict(list, measured);
    }
    int best = 0;
    // Step 0 is the pair as it stands, which is new only in the first pass. If best is still 0
    // after a pass, nothing was better and the search ends.
    for (int i = pass > 0; i < 33; ++i) {
      const auto& step = kSteps[i];
      // The mask works for negative vectors too: -1 & 7 is 7. Vectors that are 8 apart share an
      // entry.
      uint8_t* const entry =
          &tried[(me_[0].mv[0] + step[0][0]) & 7][(me_[0].mv[1] + step[0][1]) & 7]
                [(me_[1].mv[0] + step[1][0]) & 7];
      const auto bit = static_cast<uint8_t>(1 << ((me_[1].mv[1] + step[1][1]) & 7));
      if (*entry & bit) continue;
      *entry |= bit;
      const int found = Average(step);
      // Estimates either decide alone or just choose what is worth measuring: anything less than a
      // sixteenth above the lowest so far. Where that is 1600, a pair with 1699 is measured and
      // one with 1700 is not.
      if (!measured) {
        if (found >= estimate) continue;
        estimate = found;
        best = i;
      } else if (found < estimate + (estimate >> 4)) {
        // Follows the lowest estimate even if that pair then measures worse, so it need not belong
        // to the best pair.
        estimate = std::min(estimate, found);
        const uint64_t measure = Measure(step, lambda2);
        if (measure >= cost) continue;
        cost = measure;
        best = i;
      }
    }
    if (best == 0) break;
    for (int list = 0; list < 2; ++list) {
      // The step {{0, 0}, {0, 1}} moves list 1 alone, and the next pass predicts only that list
      // anew.
      moved[list] = kSteps[best][list][0] || kSteps[best][list][1];
      for (int i = 0; i < 2; ++i)
        me_[list].mv[i] = static_cast<int16_t>(me_[list].mv[i] + kSteps[best][list][i]);
    }
  }
  h_->mb.b_skip_mc = 0;
  if (measured) Keep();
}

}  // namespace

// Without measuring, the block number only says where in the reconstruction the averages are
// written. They are just scratch here, so 0 does for a block at any place.
void h264_me_refine_bidir_satd(h264_t* h, h264_me_t (&me)[2]) { PairRefinement(h, me, 0).Run(0); }

// lambda2 must be above 0; with 0 the pair would be refined by estimates and not written to the
// cache.
void h264_me_refine_bidir_rd(h264_t* h, h264_me_t (&me)[2], int lambda2, int block) {
  PairRefinement(h, me, block).Run(lambda2);
}

}  // namespace OrvanRTC
