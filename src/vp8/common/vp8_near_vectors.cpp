/*
 * Reads neighbouring macroblock records to find what a macroblock's own vector and modes are coded
 * against. vp8_find_near_mvs weighs the surrounding vectors into candidates and counts, and
 * vp8_mv_ref_probs then turns those counts into mode probabilities. The remaining lookups give 4x4
 * blocks their left and above context. Nothing here tests for picture edges: the zeroed records
 * around the picture are read instead, and these count as intra with DC_PRED.
 */
#include "vp8/common/vp8_near_vectors.h"

#include <algorithm>
#include <utility>

#include "vp8/common/vp8_tables.h"

namespace OrvanRTC {
namespace {

// bmi is a union that holds modes on B_PRED macroblocks, so its vectors may be read on SPLITMV
// ones only.
vp8_mv BlockVector(const vp8_mode_info& info, int block) {
  return info.mode == SPLITMV ? info.bmi[block].mv : info.mv;
}

// What a neighbour with a mode for the whole macroblock counts as.
vp8_sub_block_mode BlockMode(const vp8_mode_info& info, int block) {
  switch (info.mode) {
    case B_PRED:
      return info.bmi[block].mode;
    case V_PRED:
      return B_VE_PRED;
    case H_PRED:
      return B_HE_PRED;
    case TM_PRED:
      return B_TM_PRED;
    // DC_PRED and all inter modes end here.
    default:
      return B_DC_PRED;
  }
}

}  // namespace

void vp8_find_near_mvs(const vp8_macroblockd* xd, const vp8_mode_info* here, vp8_mv* nearest,
                       vp8_mv* near, vp8_mv* best, int counts[4], vp8_reference_frame reference,
                       const bool sign_bias[VP8_REFERENCE_FRAMES]) {
  const vp8_mode_info* const above = here - xd->mode_info_stride;
  const vp8_mode_info* const left = here - 1;
  const vp8_mode_info* const above_left = above - 1;
  const std::pair<const vp8_mode_info*, int> neighbours[] = {
      {above, 2}, {left, 2}, {above_left, 1}};

  vp8_mv found[4] = {};  // from 1 on; counts[0] is that of zero vectors
  int last = 0;
  std::fill_n(counts, 4, 0);
  for (const auto& [info, weight] : neighbours) {
    if (info->ref_frame == INTRA_FRAME) continue;
    vp8_mv mv = info->mv;
    if (mv.IsZero()) {
      counts[0] += weight;
      continue;
    }
    // A vector to a reference of the other sign bias is mirrored first, so that candidates are
    // compared in one direction.
    if (sign_bias[info->ref_frame] != sign_bias[reference]) {
      mv.row = static_cast<int16_t>(-mv.row);
      mv.col = static_cast<int16_t>(-mv.col);
    }
    // Only the latest find is compared. With A above, B left and A above-left, the last A takes
    // slot 3.
    if (last == 0 || !(mv == found[last])) found[++last] = mv;
    counts[last] += weight;
  }
  // Credits that repeated vector to slot 1: in the example counts[1] goes from 2 to 3.
  if (last == 3 && found[3] == found[1]) ++counts[1];

  // Slot 3 has served its purpose and now carries the split context, 0 to 5.
  counts[3] =
      2 * ((above->mode == SPLITMV) + (left->mode == SPLITMV)) + (above_left->mode == SPLITMV);
  // A tie keeps the earlier find as nearest.
  if (counts[2] > counts[1]) {
    std::swap(counts[1], counts[2]);
    std::swap(found[1], found[2]);
  }
  *nearest = found[1];
  *near = found[2];
  *best = counts[1] >= counts[0] ? found[1] : vp8_mv{};
}

void vp8_mv_ref_probs(uint8_t probs[4], const int counts[4]) {
  for (int i = 0; i < 4; ++i) probs[i] = kVp8ModeContexts[counts[i]][i];
}

// Vectors are in eighths of a sample, so 128 is 16 samples.
void vp8_clamp_mv_to_umv_border(vp8_mv* mv, const vp8_macroblockd* xd) {
  // The edges of pictures beyond 4096 pixels leave 16 bits; a clamped vector lies between the given
  // one and zero, and does not.
  mv->col = static_cast<int16_t>(
      std::clamp<int>(mv->col, xd->mb_to_left_edge - 128, xd->mb_to_right_edge + 128));
  mv->row = static_cast<int16_t>(
      std::clamp<int>(mv->row, xd->mb_to_top_edge - 128, xd->mb_to_bottom_edge + 128));
}

// Equality is tested first, so below it at most one of the two is zero.
int vp8_mv_cont(vp8_mv left, vp8_mv above) {
  if (left == above) return above.IsZero() ? 4 : 3;
  if (above.IsZero()) return 2;
  return left.IsZero() ? 1 : 0;
}

// Blocks are numbered in rows of four: left of block 4 is block 7 of the macroblock before.
vp8_mv vp8_left_block_mv(const vp8_mode_info* here, int block) {
  return (block & 3) ? BlockVector(*here, block - 1) : BlockVector(here[-1], block + 3);
}

vp8_mv vp8_above_block_mv(const vp8_mode_info* here, int block, int mode_info_stride) {
  return block >= 4 ? BlockVector(*here, block - 4)
                    : BlockVector(here[-mode_info_stride], block + 12);
}

vp8_sub_block_mode vp8_left_block_mode(const vp8_mode_info* here, int block) {
  return (block & 3) ? BlockMode(*here, block - 1) : BlockMode(here[-1], block + 3);
}

vp8_sub_block_mode vp8_above_block_mode(const vp8_mode_info* here, int block,
                                        int mode_info_stride) {
  return block >= 4 ? BlockMode(*here, block - 4) : BlockMode(here[-mode_info_stride], block + 12);
}

}  // namespace OrvanRTC
