/*
 * Prepares what mode decision needs for each candidate: the reference behind a slot, starting
 * vectors, whether the candidate is due, and the cost or error of a choice. Building a
 * vp8_macroblock_candidates finds the near vectors and readies the sign bias of the first
 * reference. UseReference then switches both the sign bias and the prediction planes that the
 * error functions read through x->xd. Multipliers and hit counts live in the vp8_macroblock, so
 * they outlast a single candidates object.
 */
#include "vp8/encoder/search/candidates.h"

#include <algorithm>

#include "vp8/common/vp8_near_vectors.h"
#include "vp8/encoder/stream/motion_vectors.h"
#include "vp8/encoder/stream/tree_coding.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// A multiplier of 128 leaves a threshold near its baseline, so these allow a quarter of it up to
// four times it.
constexpr int kLeastMultiplier = 32;
constexpr int kLargestMultiplier = 512;

struct InterModePaths {
  InterModePaths() { vp8_tree_paths(of, kVp8InterModeTree); }
  vp8_tree_path of[VP8_MODES];
};
const InterModePaths kPaths;

void SetMultiplier(const vp8_comp* cpi, vp8_macroblock* x, int candidate, int multiplier) {
  x->threshold_multipliers[candidate] =
      std::clamp(multiplier, kLeastMultiplier, kLargestMultiplier);
  // The baseline is divided by 128 first: 1280 with multiplier 132 gives 10 * 132 = 1320. The
  // product needs 64 bits, as a baseline near the worst cost times 512 would overflow an int32_t
  // before the cap applies.
  const int64_t threshold =
      int64_t{cpi->baseline_thresholds[candidate] >> 7} * x->threshold_multipliers[candidate];
  x->mode_thresholds[candidate] = static_cast<int32_t>(std::min<int64_t>(threshold, kVp8WorstCost));
}

// Halves a luma component for the chroma planes, then masks the quotient, since & binds last. 6
// becomes 3 and -6 becomes -3; odd values round away from zero, so 5 also becomes 3.
int ChromaComponent(int luma, int mask) { return (luma + (luma < 0 ? -1 : 1)) / 2 & mask; }

void SetDenoiserVector(vp8_macroblock* x, const vp8_mode_info& info) {
  x->best_inter_mode = info.mode;
  x->best_mv = info.mv;
  x->need_to_clamp_best_mv = info.need_to_clamp_mvs;
  x->best_reference_frame = info.ref_frame;
}

}  // namespace

// Indexed by vp8_candidate, so both orders must change together: entry 8 is VP8_NEAR2, the near
// vector in slot 2.
const vp8_candidate_mode kVp8CandidateTable[kVp8CandidateModes] = {
    {ZEROMV, 1},    {DC_PRED, 0}, {NEARESTMV, 1}, {NEARMV, 1},  {ZEROMV, 2},
    {NEARESTMV, 2}, {ZEROMV, 3},  {NEARESTMV, 3}, {NEARMV, 2},  {NEARMV, 3},
    {V_PRED, 0},    {H_PRED, 0},  {TM_PRED, 0},   {NEWMV, 1},   {NEWMV, 2},
    {NEWMV, 3},     {SPLITMV, 1}, {SPLITMV, 2},   {SPLITMV, 3}, {B_PRED, 0}};

vp8_macroblock_candidates::vp8_macroblock_candidates(vp8_comp* compressor, vp8_macroblock* mb,
                                                     int recon_y_offset, int recon_uv_offset)
    : cpi(*compressor), x(*mb), y_offset(recon_y_offset), uv_offset(recon_uv_offset) {
  int slots = 1;
  references[0] = INTRA_FRAME;
  for (const vp8_reference_frame reference : {LAST_FRAME, GOLDEN_FRAME, ALTREF_FRAME}) {
    // Enabled references take the lowest free slot. With golden off, slot 1 is last, slot 2 is
    // altref and what remains holds -1.
    if (cpi.reference_flags & (1 << (reference - LAST_FRAME))) references[slots++] = reference;
  }
  std::fill(references + slots, references + VP8_REFERENCE_FRAMES, int8_t{-1});
  // Without a reference, slot 1 is -1 and the vectors keep their zero initial values.
  if (references[1] > 0) {
    sign_bias = vp8_find_near_mvs_bias(&x.xd, x.xd.mode_info_context, vectors, best, counts,
                                       static_cast<vp8_reference_frame>(references[1]),
                                       cpi.common.ref_frame_sign_bias);
  }
}

void vp8_macroblock_candidates::UseReference(vp8_reference_frame reference) {
  const vp8_common& cm = cpi.common;
  const yv12_buffer_config& frame = cm.yv12_fb[reference == LAST_FRAME     ? cm.lst_fb_idx
                                               : reference == GOLDEN_FRAME ? cm.gld_fb_idx
                                                                           : cm.alt_fb_idx];
  // Strides stay as they are, so those in xd.pre must already fit each reference frame.
  x.xd.pre.y_buffer = frame.y_buffer + y_offset;
  x.xd.pre.u_buffer = frame.u_buffer + uv_offset;
  x.xd.pre.v_buffer = frame.v_buffer + uv_offset;
  sign_bias = cm.ref_frame_sign_bias[reference];
}

bool vp8_candidate_is_due(const vp8_comp* cpi, vp8_macroblock* x, int candidate) {
  const auto frequency = static_cast<uint32_t>(cpi->sf.check_frequencies[candidate]);
  uint32_t& hits = x->hit_counts[candidate];
  // A candidate's first trial always passes. With frequency 4 and 2 hits it waits until
  // macroblocks_tested exceeds 8, and each refusal also raises its threshold.
  if (hits > 0 && frequency > 1 && x->macroblocks_tested <= frequency * hits) {
    vp8_punish_candidate(cpi, x, candidate);
    return false;
  }
  ++hits;
  return true;
}

// A reward takes 2 off and a punishment adds 4, so one punishment undoes two rewards, within the
// clamp.
void vp8_reward_candidate(const vp8_comp* cpi, vp8_macroblock* x, int candidate) {
  SetMultiplier(cpi, x, candidate, x->threshold_multipliers[candidate] - 2);
}

void vp8_punish_candidate(const vp8_comp* cpi, vp8_macroblock* x, int candidate) {
  SetMultiplier(cpi, x, candidate, x->threshold_multipliers[candidate] + 4);
}

void vp8_favour_best_candidate(const vp8_comp* cpi, vp8_macroblock* x, int candidate, int shift) {
  const int baseline = cpi->baseline_thresholds[candidate];
  // A zero baseline has nothing to scale, and one from a quarter of the worst cost up is left as
  // it stands. Otherwise shift 3 takes multiplier 128 down to 112.
  if (baseline <= 0 || baseline >= kVp8WorstCost >> 2) return;
  const int multiplier = x->threshold_multipliers[candidate];
  SetMultiplier(cpi, x, candidate, multiplier - (multiplier >> shift));
}

int vp8_cost_mv_ref(vp8_prediction_mode mode, const int counts[4]) {
  uint8_t probs[4];
  vp8_mv_ref_probs(probs, counts);
  return vp8_tree_cost(kVp8InterModeTree, probs, kPaths.of[mode]);
}

bool vp8_is_reachable(const vp8_macroblock* x, vp8_mv mv) {
  // The shift rounds down, so -1 eighth counts as sample -1. The limits are whole samples and
  // themselves allowed.
  const int row = mv.row >> 3, column = mv.col >> 3;
  return row >= x->mv_row_min && row <= x->mv_row_max && column >= x->mv_col_min &&
         column <= x->mv_col_max;
}

uint32_t vp8_inter_mb_prediction_error(const vp8_macroblock* x, vp8_mv mv, uint32_t* sse) {
  const yv12_buffer_config& pre = x->xd.pre;
  const uint8_t* const reference =
      pre.y_buffer + static_cast<ptrdiff_t>(mv.row >> 3) * pre.y_stride + (mv.col >> 3);
  if (mv.HasFraction()) {
    return vp8_kernels.sub_pixel_variance16x16(reference, pre.y_stride, mv.col & 7, mv.row & 7,
                                               x->source_luma_ptr, 16, sse);
  }
  return vp8_kernels.variance16x16(x->source_luma_ptr, 16, reference, pre.y_stride, sse);
}

uint32_t vp8_chroma_sse(const vp8_macroblock* x) {
  const vp8_macroblockd& xd = x->xd;
  const vp8_mv luma = xd.mode_info_context->mv;
  const int row = ChromaComponent(luma.row, xd.fullpixel_mask);
  const int column = ChromaComponent(luma.col, xd.fullpixel_mask);
  const ptrdiff_t offset = static_cast<ptrdiff_t>(row >> 3) * xd.pre.uv_stride + (column >> 3);
  uint32_t total = 0;
  for (const auto plane : {&yv12_buffer_config::u_buffer, &yv12_buffer_config::v_buffer}) {
    const uint8_t* const reference = xd.pre.*plane + offset;
    uint32_t sse;
    // Only the squared error is kept; the returned variance would hide a uniform offset between
    // the planes.
    if ((row | column) & 7) {
      vp8_kernels.sub_pixel_variance8x8(reference, xd.pre.uv_stride, column & 7, row & 7,
                                        x->src.*plane, x->src.uv_stride, &sse);
    } else {
      vp8_kernels.variance8x8(reference, xd.pre.uv_stride, x->src.*plane, x->src.uv_stride, &sse);
    }
    total += sse;
  }
  return total;
}

const int32_t* vp8_sub_block_mode_costs(const vp8_macroblock* x, int block) {
  const vp8_macroblockd& xd = x->xd;
  // Key frames look the costs up by the modes above and to the left, so those blocks must be
  // settled before this one.
  if (xd.frame_type != VP8_KEY_FRAME) return x->costs->sub_block_mode;
  const vp8_mode_info* const here = xd.mode_info_context;
  return x->costs->key_sub_block_mode[vp8_above_block_mode(here, block, xd.mode_info_stride)]
                                     [vp8_left_block_mode(here, block)];
}

void vp8_set_mode(vp8_mode_info* info, vp8_prediction_mode mode, vp8_reference_frame reference,
                  vp8_mv mv) {
  info->mode = mode;
  info->uv_mode = DC_PRED;
  info->ref_frame = reference;
  info->is_4x4 = mode == B_PRED || mode == SPLITMV;
  info->need_to_clamp_mvs = false;  // no vector leaves the border that frames have
  info->mv = mv;
}

void vp8_denoiser_vectors::Note(vp8_macroblock* x, const vp8_mode_info& info, uint32_t sse) {
  if (info.mode == ZEROMV && sse < zero_mv_sse) {
    zero_mv_sse = sse;
    x->best_zero_mv_reference_frame = info.ref_frame;
  }
  if (info.mode == NEWMV && sse < best_sse) {
    best_sse = sse;
    SetDenoiserVector(x, info);
  }
}

void vp8_denoiser_vectors::Settle(vp8_macroblock* x, const vp8_mode_info& decision, uint32_t sse) {
  // DC_PRED marks that no NEWMV was noted, so best_inter_mode must hold it before the first Note.
  if (x->best_inter_mode != DC_PRED) return;
  SetDenoiserVector(x, decision);
  best_sse = sse;
}

}  // namespace OrvanRTC
