/*
 * Tells which intra modes can be predicted from the neighbours a block has. The availability bits
 * are reduced to one of five cases, which picks a list from a table, for whole macroblocks, chroma
 * or small blocks. The order and length of the lists matter to the callers: the modes that can be
 * measured together come first, and a long list shows that left and upper neighbours are there.
 * The shortcut list is meant as a continuation, after DC, horizontal and vertical have been
 * compared. Lists are views of static arrays, so they stay valid and nobody has to free them.
 */
#include "h264_encoder/analysis/intra_modes.h"

#include "h264_encoder/common/macroblock.h"

namespace OrvanRTC {
namespace {

using Modes = std::span<const int8_t>;

// Without the corner between them, left and upper neighbour are good for fewer modes.
enum Neighbours { kNone, kLeft, kTop, kNoCorner, kAll };

// The corner counts only together with both sides. Otherwise the values add up: left is 1, top is
// 2, and both give 3, which is kNoCorner.
Neighbours Which(uint32_t bits) {
  constexpr uint32_t kCorner = MB_LEFT | MB_TOP | MB_TOPLEFT;
  if ((bits & kCorner) == kCorner) return kAll;
  return static_cast<Neighbours>((bits & MB_LEFT ? kLeft : 0) + (bits & MB_TOP ? kTop : 0));
}

// The filtered row above an 8x8 block has the corner to the right in it.
Modes Avoiding8x8(uint32_t neighbours) {
  static constexpr int8_t kLeftModes[] = {I_PRED_4x4_DC_LEFT, I_PRED_4x4_H, I_PRED_4x4_HU};
  static constexpr int8_t kAllModes[] = {I_PRED_4x4_H, I_PRED_4x4_HU, I_PRED_4x4_HD};
  // The last mode, horizontal down, needs the corner, so the list without a corner is the first
  // two entries.
  const Modes all = kAllModes;
  const Modes lists[] = {{}, kLeftModes, {}, all.first(2), all};
  return lists[Which(neighbours)];
}

Modes Avoiding4x4(uint32_t neighbours) {
  static constexpr int8_t kTopModes[] = {I_PRED_4x4_DC_TOP, I_PRED_4x4_V};
  static constexpr int8_t kNoCornerModes[] = {I_PRED_4x4_DC, I_PRED_4x4_H, I_PRED_4x4_V,
                                              I_PRED_4x4_HU};
  // All nine modes but DDL and VL, which read samples to the upper right. DC, horizontal and
  // vertical stay in front, as callers measure these three together.
  static constexpr int8_t kAllModes[] = {I_PRED_4x4_DC, I_PRED_4x4_H,  I_PRED_4x4_V, I_PRED_4x4_DDR,
                                         I_PRED_4x4_VR, I_PRED_4x4_HD, I_PRED_4x4_HU};
  const Modes lists[] = {{}, {}, kTopModes, kNoCornerModes, kAllModes};
  return lists[Which(neighbours)];
}

}  // namespace

Modes h264_modes_16x16(uint32_t neighbours) {
  // Has to be static: the span returned just points to the array, which would otherwise be gone
  // after the return.
  static constexpr int8_t kNoneModes[] = {I_PRED_16x16_DC_128};
  static constexpr int8_t kLeftModes[] = {I_PRED_16x16_DC_LEFT, I_PRED_16x16_H};
  static constexpr int8_t kTopModes[] = {I_PRED_16x16_DC_TOP, I_PRED_16x16_V};
  static constexpr int8_t kAllModes[] = {I_PRED_16x16_V, I_PRED_16x16_H, I_PRED_16x16_DC,
                                         I_PRED_16x16_P};
  // Plane needs the corner and therefore comes last, where first(3) drops it. Just the full list
  // has four entries, and callers recognise by this that all neighbours exist.
  const Modes all = kAllModes;
  const Modes lists[] = {kNoneModes, kLeftModes, kTopModes, all.first(3), all};
  return lists[Which(neighbours)];
}

Modes h264_modes_chroma(uint32_t neighbours) {
  static constexpr int8_t kNoneModes[] = {I_PRED_CHROMA_DC_128};
  static constexpr int8_t kLeftModes[] = {I_PRED_CHROMA_DC_LEFT, I_PRED_CHROMA_H};
  static constexpr int8_t kTopModes[] = {I_PRED_CHROMA_DC_TOP, I_PRED_CHROMA_V};
  // Begins with the modes that are measured together, in another order than for 16x16, since the
  // numbers of the modes differ too.
  static constexpr int8_t kAllModes[] = {I_PRED_CHROMA_DC, I_PRED_CHROMA_H, I_PRED_CHROMA_V,
                                         I_PRED_CHROMA_P};
  const Modes all = kAllModes;
  const Modes lists[] = {kNoneModes, kLeftModes, kTopModes, all.first(3), all};
  return lists[Which(neighbours)];
}

Modes h264_modes_block(uint32_t neighbours) {
  if (neighbours & MB_TOP) {
    // The stricter case is tested first, so it decides if both flags are set. Without a row above,
    // neither flag matters.
    if (neighbours & MB_AVOID_TOPRIGHT8) return Avoiding8x8(neighbours);
    if (neighbours & MB_AVOID_TOPRIGHT4) return Avoiding4x4(neighbours);
  }
  static constexpr int8_t kNoneModes[] = {I_PRED_4x4_DC_128};
  static constexpr int8_t kLeftModes[] = {I_PRED_4x4_DC_LEFT, I_PRED_4x4_H, I_PRED_4x4_HU};
  // Four entries, so that callers don't take it for a list that starts with DC, horizontal and
  // vertical.
  static constexpr int8_t kTopModes[] = {I_PRED_4x4_DC_TOP, I_PRED_4x4_V, I_PRED_4x4_DDL,
                                         I_PRED_4x4_VL};
  static constexpr int8_t kNoCornerModes[] = {I_PRED_4x4_DC,  I_PRED_4x4_H,  I_PRED_4x4_V,
                                              I_PRED_4x4_DDL, I_PRED_4x4_VL, I_PRED_4x4_HU};
  static constexpr int8_t kAllModes[] = {I_PRED_4x4_DC,  I_PRED_4x4_H,   I_PRED_4x4_V,
                                         I_PRED_4x4_DDL, I_PRED_4x4_DDR, I_PRED_4x4_VR,
                                         I_PRED_4x4_HD,  I_PRED_4x4_VL,  I_PRED_4x4_HU};
  const Modes lists[] = {kNoneModes, kLeftModes, kTopModes, kNoCornerModes, kAllModes};
  return lists[Which(neighbours)];
}

Modes h264_modes_block_shortcut(uint32_t neighbours, bool favour_vertical) {
  static constexpr int8_t kVertical[] = {I_PRED_4x4_DDL, I_PRED_4x4_DDR, I_PRED_4x4_VR,
                                         I_PRED_4x4_VL};
  static constexpr int8_t kHorizontal[] = {I_PRED_4x4_DDR, I_PRED_4x4_HD, I_PRED_4x4_HU};
  static constexpr int8_t kVerticalNoCorner[] = {I_PRED_4x4_DDL, I_PRED_4x4_VL};
  static constexpr int8_t kHorizontalNoCorner[] = {I_PRED_4x4_HU};
  // DDL and VL are missing, as they read the upper right. Both modes left need the corner, which
  // exists whenever a list of more than four modes was returned with this flag.
  static constexpr int8_t kVerticalAvoiding[] = {I_PRED_4x4_DDR, I_PRED_4x4_VR};
  if ((neighbours & MB_AVOID_TOPRIGHT4) && favour_vertical) return kVerticalAvoiding;
  // DDR lies between both directions and is in either list. The arrays differ in length, so they
  // have to become spans before the conditional can choose between them.
  if (Which(neighbours) == kAll) return favour_vertical ? Modes(kVertical) : Modes(kHorizontal);
  return favour_vertical ? Modes(kVerticalNoCorner) : Modes(kHorizontalNoCorner);
}

}  // namespace OrvanRTC
