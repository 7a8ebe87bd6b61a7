// The fast mode decision: predictions are compared with the source, nothing is coded.
#include <algorithm>
#include <cstdlib>
#include <limits>

#include "vp8/common/vp8_near_vectors.h"
#include "vp8/common/vp8_quant.h"
#include "vp8/encoder/macroblock/encode_macroblock.h"
#include "vp8/encoder/macroblock/temporal_denoiser.h"
#include "vp8/encoder/search/candidates.h"
#include "vp8/encoder/search/mode_decision.h"
#include "vp8/encoder/search/motion_search.h"
#include "vp8/encoder/search/vector_prediction.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// Also serves as a bound that no macroblock reaches: its squared error is at most 256 * 255 * 255,
// about 16.6 million.
constexpr uint32_t kNoSse = std::numeric_limits<uint32_t>::max();
constexpr uint32_t kOldReference = 16;  // frames
constexpr uint32_t kChangedLight = 64;  // squared error of a mean that is off by half a level

// The variance of the source against the 16x16 prediction that the mode info names.
uint32_t IntraError(vp8_macroblock* x, uint32_t* sse) {
  vp8_macroblockd& xd = x->xd;
  const uint8_t* const y = xd.dst.y_buffer;
  // Predicts from the samples above and to the left in the frame being rebuilt, and overwrites
  // xd.predictor. The mode info has to name the mode before the call.
  vp8_kernels.build_intra_predictors_mby_s(&xd, y - xd.dst.y_stride, y - 1, xd.dst.y_stride,
                                           xd.predictor, 16);
  return vp8_kernels.variance16x16(x->source_luma_ptr, 16, xd.predictor, 16, sse);
}

// Chooses the block's mode and rebuilds it, as the next ones start from it.
int PickSubBlockMode(vp8_macroblock* x, int block, int* rate) {
  const vp8_block& b = x->block[block];
  vp8_blockd& d = x->xd.block[block];
  const int32_t* const costs = vp8_sub_block_mode_costs(x, block);
  int best_cost = kVp8WorstCost;
  int best_distortion = 0;
  vp8_sub_block_mode best_mode = B_DC_PRED;
  for (const vp8_sub_block_mode mode : {B_DC_PRED, B_TM_PRED, B_VE_PRED, B_HE_PRED}) {
    vp8_predict_intra4x4(&x->xd, block, mode, d.predictor, 16);
    const int distortion = static_cast<int>(
        vp8_kernels.get4x4sse_cs(*b.base_src + b.src, b.src_stride, d.predictor, 16));
    const int cost = vp8_rd_cost(x, costs[mode], distortion);
    if (cost >= best_cost) continue;
    best_cost = cost;
    best_distortion = distortion;
    best_mode = mode;
  }
  *rate += costs[best_mode];
  // The loop leaves the prediction of the last mode in the buffer, not that of the best. The mode
  // is therefore stored before the block is encoded, as that call is given only the index.
  d.bmi.mode = best_mode;
  x->xd.mode_info_context->bmi[block].mode = best_mode;
  vp8_encode_intra4x4_block(x, block);
  return best_distortion;
}

// Answers the cost, or the worst one as soon as the distortion is above `bound`.
int PickSubBlockModes(vp8_macroblock* x, int64_t bound, int* rate) {
  *rate = x->costs->luma_mode[x->xd.frame_type][B_PRED];
  int64_t distortion = 0;
  for (int i = 0; i < 16; ++i) {
    distortion += PickSubBlockMode(x, i, rate);
    // Giving up leaves the rate incomplete, so it is of no use to a caller that gets the worst
    // cost.
    if (distortion > bound) return kVp8WorstCost;
  }
  return vp8_rd_cost(x, *rate, distortion);
}

// From the samples around the macroblock, without building the predictions.
void PickChromaMode(vp8_macroblock* x) {
  const vp8_macroblockd& xd = x->xd;
  // Summed over both planes, since they share one mode. The order of the predictions below has to
  // match the enumerators, because the index of the smallest error is cast to the mode.
  int64_t errors[4] = {};  // by mode
  for (const auto plane : {&yv12_buffer_config::u_buffer, &yv12_buffer_config::v_buffer}) {
    const int stride = xd.dst.uv_stride;
    const uint8_t* const coded = xd.dst.*plane;
    const uint8_t* const above = coded - stride;
    const int corner = above[-1];
    int dc = 128;
    if (xd.up_available || xd.left_available) {
      // Both edges give 16 samples and a shift of 4, one edge gives 8 samples and a shift of 3.
      // The sum starts at half the divisor, to round to the nearest level. Without edges the 128
      // stays.
      const int shift = 2 + xd.up_available + xd.left_available;
      int sum = 1 << (shift - 1);
      for (int i = 0; i < 8; ++i) {
        if (xd.up_available) sum += above[i];
        if (xd.left_available) sum += coded[i * stride - 1];
      }
      dc = sum >> shift;
    }
    for (int row = 0; row < 8; ++row) {
      const uint8_t* const source = x->src.*plane + row * x->src.uv_stride;
      const int left = coded[row * stride - 1];
      for (int column = 0; column < 8; ++column) {
        // In the last one, left 200, above 180 and corner 100 give 280, which is clamped to 255.
        const int predictions[4] = {dc, above[column], left,
                                    std::clamp(left + above[column] - corner, 0, 255)};
        for (int mode = 0; mode < 4; ++mode) {
          const int difference = source[column] - predictions[mode];
          errors[mode] += difference * difference;
        }
      }
    }
  }
  // The first of equal errors is taken, so DC wins ties. The rate plays no part.
  xd.mode_info_context->uv_mode =
      static_cast<vp8_prediction_mode>(std::min_element(errors, errors + 4) - errors);
}

// Runs through the candidate table for one macroblock. Each candidate is written into the live
// mode info, the best is copied to best_info_, and Finish puts that copy back. Between trials
// info_ may therefore describe a loser.
class InterDecision {
 public:
  InterDecision(vp8_comp* cpi, vp8_macroblock* x, int y_offset, int uv_offset, int mb_row,
                int mb_col)
      : cpi_(*cpi),
        cm_(cpi->common),
        x_(*x),
        info_(*x->xd.mode_info_context),
        candidates_(cpi, x, y_offset, uv_offset),
        predictor_(cpi, x, y_offset, mb_row, mb_col),
        mb_row_(mb_row),
        mb_col_(mb_col),
        intra_penalty_(10 * vp8_dc_quant(cm_.base_qindex, cm_.y1_dc_delta_q)) {}

  // Answers the rate.
  int Run() {
    int rate = 0, distortion = 0;
    ++x_.macroblocks_tested;
    x_.skip = false;
    vp8_set_mode(&info_, DC_PRED, INTRA_FRAME, {});
    best_info_ = info_;
    SetZeroMotionBias();
    for (int i = 0; i < kVp8CandidateModes && !x_.skip; ++i) {
      // A candidate is tried only while the best cost is above its threshold: at a best cost of
      // 1800, one with a threshold of 2000 is passed over.
      if (best_cost_ <= x_.mode_thresholds[i]) continue;
      const int reference = candidates_.references[kVp8CandidateTable[i].slot];
      if (reference < 0 || !vp8_candidate_is_due(&cpi_, &x_, i)) continue;
      Result result;
      if (!TryCandidate(kVp8CandidateTable[i].mode, static_cast<vp8_reference_frame>(reference),
                        &result)) {
        continue;
      }
      // Comes before the comparison, so that the denoiser hears of candidates that lose as well.
      if (cpi_.temporal_denoiser) RememberForDenoiser(result);
      // A candidate that sets skip ends the loop and is taken whatever it costs. An inactive
      // macroblock relies on this, as its cost is the worst one.
      if (result.cost < best_cost_ || x_.skip) {
        best_cost_ = result.cost;
        best_candidate_ = i;
        best_sse_ = result.sse;
        best_info_ = info_;
        rate = result.rate;
        distortion = result.distortion;
        if (reference != INTRA_FRAME) {
          // The squared error minus the variance is what a shift of the mean adds. If that is
          // large, intra candidates tried later are spared their penalty.
          light_changes_ = result.sse - static_cast<uint32_t>(result.distortion) >= kChangedLight;
        }
        vp8_reward_candidate(&cpi_, &x_, i);
      } else {
        vp8_punish_candidate(&cpi_, &x_, i);
      }
    }
    vp8_favour_best_candidate(&cpi_, &x_, best_candidate_, 3);
    // Bins are 128 wide, so a distortion of 3000 falls into bin 23. AdaptThresholds reads them
    // with the same width.
    ++x_.error_bins[std::min(distortion >> 7, kVp8ErrorBins - 1)];
    // Has to come before Finish, because it may still replace best_info_.
    if (cpi_.temporal_denoiser) Denoise();
    Finish();
    return rate;
  }

 private:
  struct Result {
    int cost = kVp8WorstCost;
    int rate = 0;
    int distortion = 0;
    uint32_t sse = kNoSse;
  };

  // In scenes that stand still, macroblocks between others that do may stay a little more often.
  void SetZeroMotionBias() {
    if (cpi_.zero_mv_percent > 40) {
      const vp8_mode_info* const here = &info_;
      const int stride = x_.xd.mode_info_stride;
      int still = 0;
      for (const vp8_mode_info* const neighbour : {here - 1, here - 1 - stride, here - stride}) {
        // Still means below 8 in both directions, which is less than one whole sample. At the top
        // or left edge one such neighbour is enough, since others lie outside the frame.
        still += neighbour->ref_frame != INTRA_FRAME && std::abs(neighbour->mv.row) < 8 &&
                 std::abs(neighbour->mv.col) < 8;
      }
      const bool at_edge = mb_row_ == 0 || mb_col_ == 0;
      if (still == 3 || (at_edge && still > 0)) {
        zero_motion_percent_ = 80;
      } else if (still > 0) {
        zero_motion_percent_ = 90;
      }
    }
    if (cpi_.temporal_denoiser) {
      zero_motion_percent_ =
          cpi_.temporal_denoiser->parameters.pick_mode_mv_bias * zero_motion_percent_ / 100;
    }
  }

  // False: there is nothing to try.
  bool TryCandidate(vp8_prediction_mode mode, vp8_reference_frame reference, Result* result) {
    result->rate = x_.reference_costs[reference];
    // Nothing is measured here. The default cost makes it lose, and Run then punishes it like any
    // other loser.
    if (mode == SPLITMV) return true;
    if (reference == INTRA_FRAME) {
      vp8_set_mode(&info_, mode, INTRA_FRAME, {});
      TryIntra(mode, result);
      return true;
    }
    candidates_.UseReference(reference);
    vp8_set_mode(&info_, mode, reference, {});
    // Leaves its vector in the slot that Vector(NEWMV) answers just below.
    if (mode == NEWMV) SearchVector(reference, result);
    const vp8_mv mv = candidates_.Vector(mode);
    // A zero vector under another name would only repeat the prediction of ZEROMV.
    if (mode != ZEROMV && mv.IsZero()) return false;
    if (!vp8_is_reachable(&x_, mv)) return false;
    info_.mv = mv;
    result->rate += vp8_cost_mv_ref(mode, candidates_.counts);
    EvaluateInterMode(result);
    return true;
  }

  void TryIntra(vp8_prediction_mode mode, Result* result) {
    if (mode == B_PRED) {
      int rate;
      // The bound is a squared error, as the sub-block distortions are. Past it the result keeps
      // the worst cost and loses.
      if (PickSubBlockModes(&x_, best_sse_, &rate) == kVp8WorstCost) return;
      result->rate += rate;
      // Measured again as a variance, the measure by which the whole-block modes are compared.
      result->distortion = static_cast<int>(
          vp8_kernels.variance16x16(x_.source_luma_ptr, 16, x_.xd.predictor, 16, &result->sse));
    } else {
      result->rate += x_.costs->luma_mode[x_.xd.frame_type][mode];
      result->distortion = static_cast<int>(IntraError(&x_, &result->sse));
    }
    result->cost = vp8_rd_cost(&x_, result->rate, result->distortion);
    // Written as a subtraction so that adding the penalty can neither overflow nor reach the worst
    // cost.
    if (!light_changes_ && result->cost < kVp8WorstCost - intra_penalty_) {
      result->cost += intra_penalty_;
    }
  }

  void SearchVector(vp8_reference_frame reference, Result* result) {
    const vp8_speed_features& sf = cpi_.sf;
    const int speed = cpi_.working_speed;
    // A larger step starts the search finer and leaves fewer rounds. With a first_step of 1 at
    // speed 4 the step is 2, and a prediction that answers step 3 raises it to 4.
    const int adjustment = speed <= 5 ? 1 : speed < 8 ? 2 : 3;
    const vp8_variance_fn_set* const set = &cpi_.variance_sets[4];
    const vp8_mv center = candidates_.Best();
    vp8_mv start = center;
    int step = sf.first_step + adjustment;
    if (sf.improved_mv_prediction) {
      const vp8_predicted_vector predicted = predictor_.Predict(reference);
      start = predicted.mv;
      step = std::max(step, predicted.step + adjustment);
    }

    vp8_mv& mv = candidates_.Vector(NEWMV);
    vp8_block* const b = &x_.block[0];
    vp8_blockd* const d = &x_.xd.block[0];
    int score;
    {
      // The window is meant for the whole-sample search only; the braces end its life before the
      // fractional step.
      const vp8_search_window window(&x_, center);
      if (sf.search_method == VP8_HEX) {
        score = vp8_hex_search(&x_, b, d, vp8_whole_samples(start), &mv, 0, x_.sadperbit16, set,
                               center);
      } else {
        const int further_steps = speed >= 8 ? 0 : sf.max_search_steps - 1 - step;
        score = vp8_stepped_search(&x_, b, d, vp8_whole_samples(start), &mv, step, further_steps,
                                   x_.sadperbit16, set, center)
                    .score;
      }
    }
    // Without a match there is nothing to refine. Otherwise the step also fills in the distortion
    // and the squared error, which EvaluateInterMode takes as they are.
    if (score < kVp8WorstCost) {
      sf.fractional_mv_step(&x_, b, d, &mv, center, x_.errorperbit, set, x_.mv_costs,
                            &result->distortion, &result->sse);
    }
    result->rate += vp8_mv_bit_cost(mv, center, x_.mv_costs, 128);
  }

  void EvaluateInterMode(Result* result) {
    // Outside the active map the first inter candidate that gets here is taken unmeasured, and
    // skip ends the loop.
    if (cpi_.active_map_enabled && !*x_.active_ptr) {
      result->sse = 0;
      result->distortion = 0;
      result->cost = kVp8WorstCost;
      x_.skip = true;
      return;
    }
    // The search has measured its vector already.
    const bool measured = info_.mode == NEWMV && cpi_.sf.half_pixel_search && !cm_.full_pixel;
    // The condition goes with FractionalStep: where that picks vp8_skip_fractional_step, NEWMV has
    // to be measured here like the other modes. Change the two together.
    if (!measured) {
      result->distortion =
          static_cast<int>(vp8_inter_mb_prediction_error(&x_, info_.mv, &result->sse));
    }
    result->cost = vp8_rd_cost(&x_, result->rate, result->distortion);

    const bool prefers_still =
        cpi_.closest_reference_frame == LAST_FRAME ||
        (cpi_.temporal_denoiser && cpi_.temporal_denoiser->mode == VP8_DENOISE_AGGRESSIVE);
    if (info_.mode == ZEROMV && info_.ref_frame == LAST_FRAME && prefers_still) {
      // A lower percentage favours standing still: at 80, a cost of 5000 counts as 4000. The
      // product needs 64 bits.
      result->cost = static_cast<int>(int64_t{result->cost} * zero_motion_percent_ / 100);
    }

    const int step = x_.xd.dequant_y1[1];
    const auto breakout = static_cast<uint32_t>(x_.encode_breakout);
    // An AC step of 40 gives a limit of 1600 >> 4 = 100, unless encode_breakout is larger. Chroma
    // has to pass as well, and with an encode_breakout of 0 it cannot, so skip then stays off.
    if (result->sse < std::max(static_cast<uint32_t>(step * step) >> 4, breakout)) {
      x_.skip = 2 * vp8_chroma_sse(&x_) < breakout;
    }
  }

  void RememberForDenoiser(const Result& result) {
    const vp8_reference_frame reference = info_.ref_frame;
    // A golden or altref frame refreshed 17 frames ago is old, one refreshed 16 frames ago is not.
    const bool old =
        reference != LAST_FRAME && cm_.frame_count - cpi_.refreshed_at[reference] > kOldReference;
    if (old || reference == INTRA_FRAME) return;
    denoiser_vectors_.Note(&x_, info_, result.sse);
  }

  void Denoise() {
    denoiser_vectors_.Settle(&x_, best_info_, best_sse_);
    x_.increase_denoising = false;
    vp8_denoiser_denoise_mb(&cpi_, &x_, denoiser_vectors_.best_sse, denoiser_vectors_.zero_mv_sse,
                            candidates_.y_offset, candidates_.uv_offset, mb_row_, mb_col_);

    // Without its noise, an intra macroblock may be what stood there before.
    if (best_info_.ref_frame != INTRA_FRAME || x_.best_zero_mv_reference_frame == INTRA_FRAME) {
      return;
    }
    // Only an intra winner gets here. The zero vector is tried once more, now that the denoiser
    // has run, and has to beat the intra cost.
    Result result;
    if (TryCandidate(ZEROMV, x_.best_zero_mv_reference_frame, &result) &&
        result.cost < best_cost_) {
      best_cost_ = result.cost;
      best_info_ = info_;
    }
  }

  void Finish() {
    info_ = best_info_;
    if (info_.ref_frame == INTRA_FRAME) {
      PickChromaMode(&x_);
    } else if (info_.mode == NEWMV) {
      const vp8_mv base = candidates_.best[cm_.ref_frame_sign_bias[info_.ref_frame]];
      // The differences are centred on kVp8LargestVector, so that negative ones have a place too:
      // -8 is counted 4 places below the middle.
      ++x_.statistics.mv[0][kVp8LargestVector + ((info_.mv.row - base.row) >> 1)];
      ++x_.statistics.mv[1][kVp8LargestVector + ((info_.mv.col - base.col) >> 1)];
    }
  }

  vp8_comp& cpi_;
  const vp8_common& cm_;
  vp8_macroblock& x_;
  vp8_mode_info& info_;
  vp8_macroblock_candidates candidates_;
  vp8_vector_predictor predictor_;
  const int mb_row_, mb_col_;
  // The distortion leaves out the mean, which intra macroblocks code anew each time. That pays only
  // where the light changes.
  const int intra_penalty_;
  bool light_changes_ = false;

  int zero_motion_percent_ = 100;
  int best_cost_ = kVp8WorstCost;
  int best_candidate_ = VP8_DC;
  uint32_t best_sse_ = kNoSse;
  vp8_mode_info best_info_ = {};
  vp8_denoiser_vectors denoiser_vectors_;
};

}  // namespace

// Answers the rate. The choice itself is left in the mode info, and x->skip tells whether the
// search ended early on a match that was good enough or on an inactive macroblock.
int vp8_pick_inter_mode(vp8_comp* cpi, vp8_macroblock* x, int recon_y_offset, int recon_uv_offset,
                        int mb_row, int mb_col) {
  return InterDecision(cpi, x, recon_y_offset, recon_uv_offset, mb_row, mb_col).Run();
}

// Compares the four whole-block modes first, then lets B_PRED try to beat them. The choice goes
// into the mode info, and the rate that is answered leaves out chroma.
int vp8_pick_intra_mode(vp8_comp* /*cpi*/, vp8_macroblock* x) {
  vp8_mode_info* const info = x->xd.mode_info_context;
  const int32_t* const mode_costs = x->costs->luma_mode[x->xd.frame_type];
  vp8_prediction_mode best_mode = DC_PRED;
  int best_cost = kVp8WorstCost;
  uint32_t best_sse = kNoSse;
  for (const vp8_prediction_mode mode : {DC_PRED, V_PRED, H_PRED, TM_PRED}) {
    vp8_set_mode(info, mode, INTRA_FRAME, {});
    uint32_t sse;
    const uint32_t distortion = IntraError(x, &sse);
    const int cost = vp8_rd_cost(x, mode_costs[mode], distortion);
    if (cost >= best_cost) continue;
    best_cost = cost;
    best_mode = mode;
    best_sse = sse;
  }
  int rate;
  vp8_set_mode(info, B_PRED, INTRA_FRAME, {});
  // B_PRED has to be strictly cheaper. Otherwise the mode info, which it had taken over, and the
  // rate are set back to the best whole-block mode.
  if (PickSubBlockModes(x, best_sse, &rate) >= best_cost) {
    vp8_set_mode(info, best_mode, INTRA_FRAME, {});
    rate = mode_costs[best_mode];
  }
  PickChromaMode(x);
  return rate;
}

}  // namespace OrvanRTC
