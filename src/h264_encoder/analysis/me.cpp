/*
 * Finds the vector of a block in two stages that share best_ and cost_. FullSamples starts from
 * the prediction and the given vectors, lets one search pattern improve on them and stores the
 * result in m, in quarter samples. BetweenSamples picks it up from m, tries half steps and then
 * quarter steps around it, and stores it again; so it can also begin with a vector found earlier,
 * as the two refine functions do. Candidates are weighed by distortion plus the cost of the
 * vector.
 */
#include "h264_encoder/analysis/me_search.h"

namespace OrvanRTC {
namespace {

// The order matters: opposite steps are neighbours, so index ^ 1 is the way back, and HalfStep
// lists its blocks as up, down, left, right.
constexpr Vector kDiamond[4] = {{0, -1}, {0, 1}, {-1, 0}, {1, 0}};
constexpr Vector kCorners[4] = {{-1, -1}, {-1, 1}, {1, -1}, {1, 1}};
// Once around; the first two again at the end, so that any three neighbours follow each other.
constexpr Vector kHexagon[8] = {{-1, -2}, {-2, 0}, {-1, 2},  {1, 2},
                                {2, 0},   {1, -2}, {-1, -2}, {-2, 0}};

// The most half and quarter steps to take, by sub-sample level. A half step that finds nothing
// better ends its stage early, and so does a quarter step.
constexpr Steps kSearchSteps[12] = {{0, 0}, {0, 0}, {1, 0},  {1, 0},  {1, 1},  {1, 2},
                                    {2, 2}, {2, 2}, {4, 10}, {4, 10}, {4, 10}, {4, 10}};
// The entries from 6 on are zero, so h264_me_refine_qpel takes no step at those levels.
constexpr Steps kRefineSteps[12] = {{0, 0}, {1, 1}, {0, 1}, {0, 2}, {0, 2}, {0, 2}};

}  // namespace

// Returns the index of the last offset that Take accepted, or -1 for none. The centre is passed by
// value, so the offsets still count from the old place when best_ moves in between.
int MotionSearch::TryThree(Vector centre, const Vector* offsets) {
  alignas(16) int32_t scores[4];
  h_->pixf.fpelcmp_x3[m_->i_pixel](m_->p_fenc[0], At(centre + offsets[0]), At(centre + offsets[1]),
                                   At(centre + offsets[2]), m_->i_stride, scores);
  int found = -1;
  for (int i = 0; i < 3; ++i) {
    const Vector full = centre + offsets[i];
    if (Take(full, scores[i] + VectorCost(ToQuarter(full)))) found = i;
  }
  return found;
}

int MotionSearch::TryFour(Vector centre, const Vector* offsets) {
  alignas(16) int32_t scores[4];
  h_->pixf.fpelcmp_x4[m_->i_pixel](m_->p_fenc[0], At(centre + offsets[0]), At(centre + offsets[1]),
                                   At(centre + offsets[2]), At(centre + offsets[3]), m_->i_stride,
                                   scores);
  int found = -1;
  for (int i = 0; i < 4; ++i) {
    const Vector full = centre + offsets[i];
    if (Take(full, scores[i] + VectorCost(ToQuarter(full)))) found = i;
  }
  return found;
}

int MotionSearch::CostBetween(Vector quarter, const h264_pixel_cmp_t* metric) const {
  alignas(64) uint8_t buffer[16 * 16];
  ptrdiff_t stride = 16;
  // get_ref answers with a pointer and a stride; the comparison has to use these, as the
  // prediction need not lie in the buffer.
  const uint8_t* prediction = h_->mc.get_ref(buffer, &stride, m_->p_fref, m_->i_stride, quarter.x,
                                             quarter.y, width_, height_, m_->weight);
  return metric[m_->i_pixel](m_->p_fenc[0], FENC_STRIDE, prediction, stride) + VectorCost(quarter);
}

int MotionSearch::WithChroma(Vector quarter, int cost) const {
  constexpr int kStride = 32;
  // A candidate that has already lost on luma is spared the chroma. The sum also stops at the
  // plane that brings it up to cost_, so it is complete only for a winner; a caller that needs all
  // of it sets cost_ to COST_MAX first.
  if (!chroma_ || cost >= cost_) return cost;
  alignas(64) uint8_t buffer[kStride * 16];
  h264_me_predict_chroma(h_, *m_, quarter.x, quarter.y, buffer, buffer + 16, kStride);
  const int size = h_->mb.luma2chroma_pixel[m_->i_pixel];
  for (int plane = 1; plane < 3 && cost < cost_; ++plane) {
    cost +=
        h_->pixf.mbcmp[size](m_->p_fenc[plane], FENC_STRIDE, buffer + 16 * (plane - 1), kStride);
  }
  return cost;
}

// The rounded prediction is charged for its vector only when it has won.
void MotionSearch::StartOnFullSamples(const int16_t (*mvc)[2], int i_mvc) {
  // No vector cost is in this one yet. FullSamples works out the same vector again to recognise it
  // and add the cost.
  const Vector prediction = ClipFull(ToFull({m_->mvp[0], m_->mvp[1]}));
  best_ = prediction;
  cost_ = Distortion(prediction);
  for (int i = 0; i < i_mvc; ++i) {
    const Vector candidate = ToFull({mvc[i][0], mvc[i][1]});
    if (candidate == kZero || candidate == prediction) continue;
    const Vector clipped = ClipFull(candidate);
    if (clipped != best_) TryFull(clipped);  // Neighbours often agree.
  }
  if (prediction != kZero) TryFull(kZero);
}

// Predictions are compared where they point; the search goes on from the nearest full sample.
void MotionSearch::StartBetweenSamples(const int16_t (*mvc)[2], int i_mvc) {
  const Vector prediction = ClipToQuarter({m_->mvp[0], m_->mvp[1]});
  const int prediction_cost = CostBetween(prediction, h_->pixf.fpelcmp);
  exact_ = prediction;
  exact_cost_ = prediction_cost;
  for (int i = 0; i < i_mvc; ++i) {
    const Vector candidate = {mvc[i][0], mvc[i][1]};
    if (candidate == kZero || candidate == prediction) continue;
    const Vector clipped = ClipToQuarter(candidate);
    if (clipped == exact_) continue;
    const int cost = CostBetween(clipped, h_->pixf.fpelcmp);
    if (cost < exact_cost_) {
      exact_ = clipped;
      exact_cost_ = cost;
    }
  }
  // Where the best candidate lies on a full sample, its cost is known and is used again. Otherwise
  // the search starts beside it, and exact_ waits until FullSamples weighs it against the result.
  const Vector nearest = ToFull(exact_);
  if (ToQuarter(nearest) == exact_) {
    Take(nearest, exact_cost_);
  } else {
    TryFull(nearest);
  }
  if (prediction == kZero) {
    Take(kZero, prediction_cost);
  } else if (best_ != kZero) {
    TryFull(kZero);
  }
}

void MotionSearch::Diamond() {
  for (int i = 0; i < h_->param.analyse.i_me_range; ++i) {
    // Each round moves by one sample, so i_me_range rounds go no further than that range.
    if (TryFour(best_, kDiamond) < 0 || !InRange(best_)) return;
  }
}

void MotionSearch::Hexagon(int range) {
  const Vector centre = best_;
  // direction is the entry of kHexagon where the next half begins; the point just moved to is the
  // entry after it. The first call covers entries 1 to 3 and the second 4 to 6, so a find in the
  // second is at second + 4 and overrides the first.
  int direction = TryThree(centre, kHexagon + 1);
  const int second = TryThree(centre, kHexagon + 4);
  if (second >= 0) direction = second + 3;
  if (direction >= 0) {
    // Of each further hexagon only the half that the last one did not cover.
    for (int i = 1; i < range / 2 && InRange(best_); ++i) {
      // Each round goes about two samples, so a range of 16 allows up to 7 of them after the first
      // hexagon.
      const int turn = TryThree(best_, kHexagon + direction);
      if (turn < 0) break;
      // From direction 0, a turn of 0 gives 5: entries 5 to 7 have the step just made, {-1, -2},
      // in their middle. A turn of 1 goes straight on and keeps 0.
      direction = (direction + turn + 5) % 6;
    }
  }
  // Both calls need the same centre to cover its eight neighbours, even if the first one moves
  // best_.
  const Vector refined = best_;
  TryFour(refined, kDiamond);
  TryFour(refined, kCorners);
}

void MotionSearch::FullSamples(const int16_t (*mvc)[2], int i_mvc) {
  const bool exact = level_ >= 3;
  const Vector prediction = ClipFull(ToFull({m_->mvp[0], m_->mvp[1]}));
  if (exact) {
    StartBetweenSamples(mvc, i_mvc);
  } else {
    StartOnFullSamples(mvc, i_mvc);
  }
  switch (h_->mb.i_me_method) {
    case H264_ME_DIA:
      Diamond();
      break;
    case H264_ME_UMH:
      MultiHexagon(mvc, i_mvc);
      break;
    case H264_ME_ESA:
      Exhaustive();
      break;
    case H264_ME_TESA:
      ExhaustiveByTransform();
      break;
    default:
      Hexagon(h_->param.analyse.i_me_range);
  }

  if (!exact && best_ == prediction) cost_ += VectorCost(ToQuarter(best_));
  // From here on best_ is in quarter samples, which makes it comparable to exact_. A candidate
  // between the samples can still win over the whole search.
  best_ = ToQuarter(best_);
  if (exact) Take(exact_, exact_cost_);
  m_->mv[0] = static_cast<int16_t>(best_.x);
  m_->mv[1] = static_cast<int16_t>(best_.y);
  m_->cost = cost_;
  m_->cost_mv = VectorCost(best_);
}

// The four neighbours half a sample away lie in two slightly larger blocks.
bool MotionSearch::HalfStep() {
  constexpr int kStride = 64;
  alignas(64) uint8_t buffer[kStride * 18];
  ptrdiff_t stride = kStride;
  ptrdiff_t same_stride = kStride;
  const Vector centre = best_;
  // With one row more, this block holds two: from row 0 the one half a sample up, from row 1 the
  // one half a sample down. In the same way, left + 1 is the block to the right.
  const uint8_t* above = h_->mc.get_ref(buffer, &stride, m_->p_fref, m_->i_stride, centre.x,
                                        centre.y - 2, width_, height_ + 1, m_->weight);
  const uint8_t* left = h_->mc.get_ref(buffer + 32, &same_stride, m_->p_fref, m_->i_stride,
                                       centre.x - 2, centre.y, width_ + 4, height_, m_->weight);
  alignas(16) int32_t scores[4];
  // One stride is passed for all four, so both calls above must have answered with the same one.
  h_->pixf.fpelcmp_x4[m_->i_pixel](m_->p_fenc[0], above, above + stride, left, left + 1, stride,
                                   scores);
  bool moved = false;
  for (int i = 0; i < 4; ++i) {
    const Vector quarter = centre + Vector{2 * kDiamond[i].x, 2 * kDiamond[i].y};
    moved |= Take(quarter, scores[i] + VectorCost(quarter));
  }
  return moved;
}

void MotionSearch::QuarterSteps(int steps, bool refine) {
  const h264_mb_t& mb = h_->mb;
  int back = -1;  // where the last step came from
  for (int step = 0; step < steps; ++step) {
    const Vector centre = best_;
    // Neighbours are one quarter sample further out, so the centre must lie strictly inside the
    // limits.
    if (centre.x <= mb.mv_min_spel[0] || centre.x >= mb.mv_max_spel[0] ||
        centre.y <= mb.mv_min_spel[1] || centre.y >= mb.mv_max_spel[1]) {
      return;
    }
    int moved = -1;
    for (int i = 0; i < 4; ++i) {
      // This is the centre of the step before, which has just been beaten.
      if (!refine && i == back) continue;
      const Vector quarter = centre + kDiamond[i];
      const int cost = CostBetween(quarter, h_->pixf.mbcmp_unaligned);
      if (Take(quarter, WithChroma(quarter, cost))) moved = i;
    }
    if (moved < 0) return;
    back = moved ^ 1;
  }
}

void MotionSearch::QuarterStepAtOnce() {
  const h264_mb_t& mb = h_->mb;
  const Vector centre = best_;
  if (centre.x <= mb.mv_min_spel[0] || centre.x >= mb.mv_max_spel[0] ||
      centre.y <= mb.mv_min_spel[1] || centre.y >= mb.mv_max_spel[1]) {
    return;
  }
  constexpr int kStride = 64;
  alignas(64) uint8_t buffer[kStride * 16];
  for (int i = 0; i < 4; ++i) {
    const Vector quarter = centre + kDiamond[i];
    // The comparison takes four blocks with a single stride, so they are written side by side into
    // one buffer, 16 samples apart.
    h_->mc.mc_luma(buffer + 16 * i, kStride, m_->p_fref, m_->i_stride, quarter.x, quarter.y, width_,
                   height_, m_->weight);
  }
  alignas(16) int32_t scores[4];
  h_->pixf.fpelcmp_x4[m_->i_pixel](m_->p_fenc[0], buffer, buffer + 16, buffer + 32, buffer + 48,
                                   kStride, scores);
  for (int i = 0; i < 4; ++i) {
    const Vector quarter = centre + kDiamond[i];
    Take(quarter, scores[i] + VectorCost(quarter));
  }
}

void MotionSearch::BetweenSamples(Steps steps, Start start, int* threshold) {
  const h264_mb_t& mb = h_->mb;
  best_ = {m_->mv[0], m_->mv[1]};
  cost_ = m_->cost;
  if (steps.half > 0) {
    // Below level 3 the search has seen the prediction only rounded to full samples. Keeping 2
    // quarter samples away from the limits leaves room for a half step around it.
    if (level_ < 3) {
      const Vector prediction = {
          std::clamp<int>(m_->mvp[0], mb.mv_min_spel[0] + 2, mb.mv_max_spel[0] - 2),
          std::clamp<int>(m_->mvp[1], mb.mv_min_spel[1] + 2, mb.mv_max_spel[1] - 2)};
      if (prediction != best_) Take(prediction, CostBetween(prediction, h_->pixf.fpelcmp));
    }
    for (int i = 0; i < steps.half && HalfStep(); ++i) {
    }
  }
  // The two stages may measure differently.
  const bool differ = chroma_ || h_->pixf.mbcmp_unaligned[0] != h_->pixf.fpelcmp[0];
  // A vector taken over has a cost from another weight, and one from the search may lack chroma or
  // come from another metric. Compared with such a cost, the quarter steps would be judged
  // wrongly. A chosen result keeps its cost.
  if (start == kTakenOver || (start == kSearched && differ)) {
    const int cost = CostBetween(best_, h_->pixf.mbcmp_unaligned);
    // Keeps WithChroma from stopping early, so that both planes are counted.
    cost_ = COST_MAX;
    cost_ = WithChroma(best_, cost);
  }
  // More than about a seventh above the threshold is too far: with 800, a cost of 915 gives 6405
  // >> 3 = 800 and goes on, while 916 gives 801 and does not. The product is taken in 64 bits, as
  // a large cost times 7 may not fit an int.
  const bool hopeless = threshold && int64_t{cost_} * 7 >> 3 > *threshold;
  if (threshold) *threshold = std::min(*threshold, cost_);
  if (!hopeless && level_ != 1) {
    QuarterSteps(steps.quarter, start == kChosen);
  } else if (!hopeless) {
    QuarterStepAtOnce();
  }
  m_->mv[0] = static_cast<int16_t>(best_.x);
  m_->mv[1] = static_cast<int16_t>(best_.y);
  m_->cost = cost_;
  m_->cost_mv = VectorCost(best_);
}

void h264_me_search(const h264_t* h, h264_me_t* m, const int16_t (*mvc)[2], int i_mvc,
                    int* threshold) {
  MotionSearch search(h, m);
  search.FullSamples(mvc, i_mvc);
  // Levels 0 and 1 end with a vector on full samples.
  const int level = h->mb.i_subpel_refine;
  if (level >= 2) search.BetweenSamples(kSearchSteps[level], MotionSearch::kSearched, threshold);
}

void h264_me_refine_qpel_refdupe(const h264_t* h, h264_me_t* m, int* threshold) {
  // Without half steps the prediction is not tried either. Only m->mv has to be set before, since
  // kTakenOver has the cost measured anew.
  const Steps steps = {0, std::min(kSearchSteps[h->mb.i_subpel_refine].quarter, 2)};
  MotionSearch(h, m).BetweenSamples(steps, MotionSearch::kTakenOver, threshold);
}

void h264_me_predict_chroma(const h264_t* h, const h264_me_t& m, int mvx, int mvy, uint8_t* u,
                            uint8_t* v, ptrdiff_t stride) {
  const h264_mb_t& mb = h->mb;
  const int width = h264_pixel_width[m.i_pixel];
  const int height = h264_pixel_height[m.i_pixel];
  uint8_t* const planes[2] = {u, v};
  if (mb.i_chroma_format == CHROMA_444) {
    // The planes start at the macroblock but the vector belongs to the block, so the place of the
    // block is added in quarter samples: 4 to the right and 8 down become 16 and 32.
    const auto offset = static_cast<int>(m.p_fenc[0] - mb.pic.p_fenc[0]);
    for (int i = 0; i < 2; ++i) {
      h->mc.mc_luma(planes[i], stride, m.p_fref_uv + 4 * i, m.i_stride,
                    mvx + 4 * (offset % FENC_STRIDE), mvy + 4 * (offset / FENC_STRIDE), width,
                    height, &m.weight[1 + i]);
    }
    return;
  }
  const int rows = height >> mb.chroma_v_shift;
  // The vertical part is passed in eighths of a chroma row. With mvy 6, one and a half luma rows,
  // halved chroma height gives 6 eighths and full height gives 12.
  h->mc.mc_chroma(u, v, stride, m.p_fref_chroma, m.i_stride, mvx, 2 * mvy >> mb.chroma_v_shift,
                  width / 2, rows);
  for (int i = 0; i < 2; ++i) {
    const h264_weight_t& weight = m.weight[1 + i];
    // The function goes by width: 16, 8 and 4 luma samples select 2, 1 and 0. It works in place,
    // on what mc_chroma has just written.
    if (weight.weight_fn)
      weight.weight_fn[width / 8](planes[i], stride, planes[i], stride, &weight, rows);
  }
}

void h264_me_refine_qpel(const h264_t* h, h264_me_t* m) {
  // For blocks down to 8x8 the cost comes in with that of the reference included. The candidates
  // are measured without it, so it has to go, or they would win too easily.
  if (m->i_pixel <= PIXEL_8x8) m->cost -= m->i_ref_cost;
  MotionSearch(h, m).BetweenSamples(kRefineSteps[h->mb.i_subpel_refine], MotionSearch::kChosen,
                                    nullptr);
}

}  // namespace OrvanRTC
