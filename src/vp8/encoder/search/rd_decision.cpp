// The thorough mode decision: each candidate is coded to see what it costs.
#include <algorithm>
#include <limits>

#include "vp8/common/vp8_near_vectors.h"
#include "vp8/common/vp8_prediction.h"
#include "vp8/common/vp8_quant.h"
#include "vp8/encoder/macroblock/quantize.h"
#include "vp8/encoder/macroblock/temporal_denoiser.h"
#include "vp8/encoder/search/candidates.h"
#include "vp8/encoder/search/mode_decision.h"
#include "vp8/encoder/search/motion_search.h"
#include "vp8/encoder/search/rd_costs.h"
#include "vp8/encoder/search/vector_prediction.h"
#include "vp8/encoder/stream/tree_coding.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

constexpr int kNewVectorWeight = 96;
constexpr int kSkippedRate = 500;

vp8_rd_result IntraLuma(vp8_macroblock* x) {
  vp8_macroblockd& xd = x->xd;
  const uint8_t* const y = xd.dst.y_buffer;
  vp8_kernels.build_intra_predictors_mby_s(&xd, y - xd.dst.y_stride, y - 1, xd.dst.y_stride,
                                           xd.predictor, 16);
  return vp8_macroblock_yrd(x);
}

class RdInterDecision {
 public:
  RdInterDecision(vp8_comp* cpi, vp8_macroblock* x, int y_offset, int uv_offset, int mb_row,
                  int mb_col)
      : cpi_(*cpi),
        cm_(cpi->common),
        x_(*x),
        xd_(x->xd),
        info_(*x->xd.mode_info_context),
        candidates_(cpi, x, y_offset, uv_offset),
        predictor_(cpi, x, y_offset, mb_row, mb_col),
        mb_row_(mb_row),
        mb_col_(mb_col),
        intra_penalty_(10 * vp8_dc_quant(cm_.base_qindex, cm_.y1_dc_delta_q)) {}

  // Answers the rate.
  int Run() {
    int rate = 0;
    ++x_.macroblocks_tested;
    x_.skip = false;
    vp8_set_mode(&info_, DC_PRED, INTRA_FRAME, {});
    best_info_ = info_;
    for (int i = 0; i < kVp8CandidateModes && !x_.skip; ++i) {
      if (best_cost_ <= x_.mode_thresholds[i]) continue;
      const int reference = candidates_.references[kVp8CandidateTable[i].slot];
      if (reference < 0 || !vp8_candidate_is_due(&cpi_, &x_, i)) continue;
      Trial trial;
      if (!TryCandidate(kVp8CandidateTable[i], static_cast<vp8_reference_frame>(reference),
                        &trial)) {
        continue;
      }
      if (cpi_.temporal_denoiser && reference != INTRA_FRAME) RememberForDenoiser();
      if (trial.cost < best_cost_ || x_.skip) {
        Keep(trial);
        best_candidate_ = i;
        rate = trial.rate;
        vp8_reward_candidate(&cpi_, &x_, i);
      } else {
        vp8_punish_candidate(&cpi_, &x_, i);
      }
    }
    vp8_favour_best_candidate(&cpi_, &x_, best_candidate_, 2);
    if (cpi_.temporal_denoiser) Denoise(&rate);
    Finish();
    return rate;
  }

 private:
  struct Trial {
    int cost = kVp8WorstCost;
    int rate = 0, luma_rate = 0, chroma_rate = 0;  // the last two: tokens alone
    int distortion = 0, chroma_distortion = 0;
    int side_rate = 0;   // reference and skip flag
    bool final = false;  // the cost stands
  };

  // False: there is nothing to try.
  bool TryCandidate(const vp8_candidate_mode& candidate, vp8_reference_frame reference,
                    Trial* trial) {
    if (reference != INTRA_FRAME) candidates_.UseReference(reference);
    vp8_set_mode(&info_, candidate.mode, reference, {});
    if (x_.zbin_mode_boost_enabled) {
      x_.zbin_mode_boost = vp8_zbin_boost_of(&cpi_, info_);
      vp8_update_zbin_extra(&cpi_, &x_);
    }
    if (reference == INTRA_FRAME) {
      TryIntra(candidate.mode, trial);
    } else if (candidate.mode == SPLITMV) {
      TrySplit(candidate.slot, trial);
    } else if (!TryInter(candidate.mode, reference, trial)) {
      return false;
    }
    SetFinalCost(trial);
    return true;
  }

  void TryIntra(vp8_prediction_mode mode, Trial* trial) {
    if (!has_chroma_) {
      chroma_ = vp8_rd_pick_intra_mbuv(&x_);
      has_chroma_ = true;
    }
    info_.uv_mode = chroma_.mode;
    if (mode == B_PRED) {
      vp8_rd_luma_result luma;
      if (!vp8_rd_pick_intra4x4_mby(&x_, best_luma_cost_, &luma)) {
        trial->final = true;
        return;
      }
      trial->rate = luma.total.rate;
      trial->luma_rate = luma.token_rate;
      trial->distortion = luma.total.distortion;
    } else {
      const vp8_rd_result luma = IntraLuma(&x_);
      trial->rate = luma.rate + x_.costs->luma_mode[xd_.frame_type][mode];
      trial->luma_rate = luma.rate;
      trial->distortion = luma.distortion;
    }
    trial->rate += chroma_.total.rate;
    trial->chroma_rate = chroma_.token_rate;
    trial->distortion += chroma_.total.distortion;
    trial->chroma_distortion = chroma_.total.distortion;
  }

  void AddChroma(Trial* trial) {
    const vp8_rd_result chroma = vp8_rd_inter_uv(&x_);
    trial->rate += chroma.rate;
    trial->chroma_rate = chroma.rate;
    trial->distortion += chroma.distortion;
    trial->chroma_distortion = chroma.distortion;
  }

  void TrySplit(int slot, Trial* trial) {
    vp8_rd_luma_result luma;
    if (!vp8_rd_pick_best_segmentation(&cpi_, &x_, candidates_.Best(), best_luma_cost_,
                                       candidates_.counts, x_.mode_thresholds[VP8_NEW1 + slot - 1],
                                       &luma)) {
      trial->final = true;
      return;
    }
    trial->rate = luma.total.rate;
    trial->luma_rate = luma.token_rate;
    trial->distortion = luma.total.distortion;
    AddChroma(trial);
  }

  bool TryInter(vp8_prediction_mode mode, vp8_reference_frame reference, Trial* trial) {
    vp8_mv& mv = candidates_.Vector(mode);
    if (mode == NEWMV) trial->rate += SearchVector(reference, &mv);
    if (mode != ZEROMV) {
      vp8_clamp_mv_to_umv_border(&mv, &xd_);
      if (mode != NEWMV && mv.IsZero()) return false;
    }
    if (!vp8_is_reachable(&x_, mv)) return false;
    info_.mv = mv;
    Evaluate(trial);
    return true;
  }

  // Answers the rate of the vector.
  int SearchVector(vp8_reference_frame reference, vp8_mv* mv) {
    const vp8_speed_features& sf = cpi_.sf;
    const vp8_variance_fn_set* const set = &cpi_.variance_sets[4];
    const vp8_mv center = candidates_.Best();
    const vp8_predicted_vector predicted = predictor_.Predict(reference);
    const int step = std::max(sf.first_step, predicted.step);
    vp8_block* const b = &x_.block[0];
    vp8_blockd* const d = &xd_.block[0];
    vp8_stepped_result result;
    {
      const vp8_search_window window(&x_, center);
      result = vp8_stepped_search(&x_, b, d, vp8_whole_samples(predicted.mv), mv, step,
                                  sf.max_search_steps - 1 - step, x_.sadperbit16, set, center);
      if (result.wants_refinement) {
        vp8_mv refined = *mv;
        const int score = vp8_kernels.refining_search_sad(&x_, b, d, &refined, x_.sadperbit16, 8,
                                                          set, x_.mv_costs, &center);
        if (score < result.score) {
          result.score = score;
          *mv = refined;
        }
      }
    }
    if (result.score < kVp8WorstCost) {
      int distortion;
      uint32_t sse;
      sf.fractional_mv_step(&x_, b, d, mv, center, x_.errorperbit, set, x_.mv_costs, &distortion,
                            &sse);
    }
    return vp8_mv_bit_cost(*mv, center, x_.mv_costs, kNewVectorWeight);
  }

  void Evaluate(Trial* trial) {
    vp8_build_inter16x16_predictors_mby(&xd_, xd_.predictor, 16);
    if (cpi_.active_map_enabled && !*x_.active_ptr) {
      x_.skip = true;
    } else if (x_.encode_breakout && StaysAsPredicted(trial)) {
      return;
    }
    const vp8_rd_result luma = vp8_macroblock_yrd(&x_);
    trial->rate += vp8_cost_mv_ref(info_.mode, candidates_.counts) + luma.rate;
    trial->luma_rate = luma.rate;
    trial->distortion = luma.distortion;
    AddChroma(trial);
  }

  // The prediction is so good that the rest is not worth a look.
  bool StaysAsPredicted(Trial* trial) {
    const auto squared = [](int step) { return static_cast<uint32_t>(step * step) >> 4; };
    const uint32_t threshold =
        std::max(squared(xd_.dequant_y1[1]), static_cast<uint32_t>(x_.encode_breakout));
    uint32_t sse;
    const uint32_t variance =
        vp8_kernels.variance16x16(x_.source_luma_ptr, 16, xd_.predictor, 16, &sse);
    if (sse >= threshold) return false;
    const uint32_t mean = sse - variance;
    if (mean >= squared(xd_.dequant_y2[0]) && !(variance < sse / 2 && mean < 64)) return false;
    const uint32_t chroma = vp8_chroma_sse(&x_);
    if (2 * chroma >= threshold) return false;
    x_.skip = true;
    trial->rate = kSkippedRate;
    trial->distortion = static_cast<int>(sse + chroma);
    trial->chroma_distortion = static_cast<int>(chroma);
    trial->cost = vp8_rd_cost(&x_, trial->rate, trial->distortion);
    trial->final = true;
    return true;
  }

  bool HasCoefficients() const {
    const int luma_limit = info_.is_4x4 ? 0 : 1;
    if (!info_.is_4x4 && xd_.eobs[24] > 0) return true;
    if (std::any_of(xd_.eobs, xd_.eobs + 16, [=](int eob) { return eob > luma_limit; })) {
      return true;
    }
    return info_.ref_frame == INTRA_FRAME
               ? chroma_.eobs > 0
               : std::any_of(xd_.eobs + 16, xd_.eobs + 24, [](int eob) { return eob > 0; });
  }

  void SetFinalCost(Trial* trial) {
    if (cm_.mb_no_coeff_skip) {
      trial->side_rate = vp8_cost_zero(cpi_.prob_skip_false);
      trial->rate += trial->side_rate;
    }
    trial->rate += x_.reference_costs[info_.ref_frame];
    if (trial->final) return;
    if (cm_.mb_no_coeff_skip && !HasCoefficients()) {
      trial->rate -= trial->luma_rate + trial->chroma_rate;
      trial->chroma_rate = 0;
      if (cpi_.prob_skip_false) {
        const int change = vp8_cost_one(cpi_.prob_skip_false) - vp8_cost_zero(cpi_.prob_skip_false);
        trial->rate += change;
        trial->side_rate += change;
      }
    }
    trial->cost = vp8_rd_cost(&x_, trial->rate, trial->distortion);
    if (info_.ref_frame == INTRA_FRAME && trial->cost < kVp8WorstCost - intra_penalty_) {
      trial->cost += intra_penalty_;
    }
  }

  void Keep(const Trial& trial) {
    best_cost_ = trial.cost;
    best_luma_cost_ = vp8_rd_cost(
        &x_, trial.rate - trial.chroma_rate - trial.side_rate - x_.reference_costs[info_.ref_frame],
        trial.distortion - trial.chroma_distortion);
    best_info_ = info_;
    if (info_.mode == SPLITMV) best_partition_ = *x_.partition_info;
  }

  void RememberForDenoiser() {
    uint32_t sse;
    vp8_inter_mb_prediction_error(&x_, info_.mv, &sse);
    lowest_sse_ = std::min(lowest_sse_, sse);
    denoiser_vectors_.Note(&x_, info_, sse);
  }

  void Denoise(int* rate) {
    denoiser_vectors_.Settle(&x_, best_info_, lowest_sse_);
    vp8_denoiser_denoise_mb(&cpi_, &x_, denoiser_vectors_.best_sse, denoiser_vectors_.zero_mv_sse,
                            candidates_.y_offset, candidates_.uv_offset, mb_row_, mb_col_);

    // Without its noise, an intra macroblock may be what stood there before.
    if (best_info_.ref_frame != INTRA_FRAME || x_.best_zero_mv_reference_frame == INTRA_FRAME) {
      return;
    }
    Trial trial;
    if (!TryCandidate({ZEROMV, 1}, x_.best_zero_mv_reference_frame, &trial)) return;
    if (trial.cost < best_cost_ || x_.skip) {
      Keep(trial);
      *rate = trial.rate;
    }
  }

  void Finish() {
    info_ = best_info_;
    if (info_.mode == SPLITMV) *x_.partition_info = best_partition_;
    const vp8_mv base = candidates_.best[cm_.ref_frame_sign_bias[info_.ref_frame]];
    const auto count = [&](vp8_mv mv) {
      ++x_.statistics.mv[0][kVp8LargestVector + ((mv.row - base.row) >> 1)];
      ++x_.statistics.mv[1][kVp8LargestVector + ((mv.col - base.col) >> 1)];
    };
    if (info_.mode == NEWMV) {
      count(info_.mv);
    } else if (info_.mode == SPLITMV) {
      for (int i = 0; i < best_partition_.count; ++i) {
        if (best_partition_.bmi[i].mode == NEW4X4) count(best_partition_.bmi[i].mv);
      }
    }
  }

  vp8_comp& cpi_;
  const vp8_common& cm_;
  vp8_macroblock& x_;
  vp8_macroblockd& xd_;
  vp8_mode_info& info_;
  vp8_macroblock_candidates candidates_;
  vp8_vector_predictor predictor_;
  const int mb_row_, mb_col_;
  const int intra_penalty_;

  int best_cost_ = kVp8WorstCost, best_luma_cost_ = kVp8WorstCost;
  int best_candidate_ = VP8_DC;
  vp8_mode_info best_info_ = {};
  vp8_partition_info best_partition_ = {};
  bool has_chroma_ = false;
  vp8_rd_chroma_result chroma_;
  uint32_t lowest_sse_ = std::numeric_limits<uint32_t>::max();
  vp8_denoiser_vectors denoiser_vectors_;
};

}  // namespace

int vp8_rd_pick_inter_mode(vp8_comp* cpi, vp8_macroblock* x, int recon_y_offset,
                           int recon_uv_offset, int mb_row, int mb_col) {
  return RdInterDecision(cpi, x, recon_y_offset, recon_uv_offset, mb_row, mb_col).Run();
}

int vp8_rd_pick_intra_mode(vp8_comp* /*cpi*/, vp8_macroblock* x) {
  vp8_mode_info* const info = x->xd.mode_info_context;
  vp8_set_mode(info, DC_PRED, INTRA_FRAME, {});
  const vp8_rd_chroma_result chroma = vp8_rd_pick_intra_mbuv(x);
  vp8_prediction_mode best_mode = DC_PRED;
  int best_cost = kVp8WorstCost;
  int best_rate = 0;
  for (const vp8_prediction_mode mode : {DC_PRED, V_PRED, H_PRED, TM_PRED}) {
    info->mode = mode;
    const vp8_rd_result luma = IntraLuma(x);
    const int rate = luma.rate + x->costs->luma_mode[x->xd.frame_type][mode];
    const int cost = vp8_rd_cost(x, rate, luma.distortion);
    if (cost >= best_cost) continue;
    best_cost = cost;
    best_mode = mode;
    best_rate = rate;
  }
  vp8_set_mode(info, B_PRED, INTRA_FRAME, {});
  vp8_rd_luma_result sub_blocks;
  if (vp8_rd_pick_intra4x4_mby(x, best_cost, &sub_blocks)) {
    best_rate = sub_blocks.total.rate;
  } else {
    vp8_set_mode(info, best_mode, INTRA_FRAME, {});
  }
  info->uv_mode = chroma.mode;
  return best_rate + chroma.total.rate;
}

}  // namespace OrvanRTC
