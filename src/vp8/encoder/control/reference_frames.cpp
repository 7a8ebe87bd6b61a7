/*
 * Tracks the three references as indices into one pool of frame buffers, so renewing or copying a
 * reference moves an index and a flag and no pixels. Before a frame, a free buffer is picked for
 * it and the most recently renewed reference is found. Afterwards the motion is counted, the
 * indices move, and references known to be equal are taken out of the usable set. The steps after
 * coding read the refresh and copy fields of the common state, so these must still hold the coded
 * frame's values. refreshed_at holds frame counts, and a copy inherits the count of what it
 * copied.
 */
#include "vp8/encoder/control/reference_frames.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "vp8/encoder/control/frame_ids.h"
#include "vp8/encoder/macroblock/temporal_denoiser.h"

namespace OrvanRTC {
namespace {

// Returns the index itself, so MoveReference can reassign it. Whatever is neither LAST nor GOLDEN
// lands on the ALTREF slot, so INTRA_FRAME must not be passed.
int32_t& SlotOf(vp8_common* cm, vp8_reference_frame reference) {
  return reference == LAST_FRAME     ? cm->lst_fb_idx
         : reference == GOLDEN_FRAME ? cm->gld_fb_idx
                                     : cm->alt_fb_idx;
}

// The same bits mark the holders of a buffer in yv12_fb and the usable references in
// reference_flags, so they must agree with VP8_LAST_FLAG and its siblings.
int FlagOf(vp8_reference_frame reference) { return 1 << (reference - LAST_FRAME); }

void MoveReference(vp8_common* cm, vp8_reference_frame reference, int slot) {
  int32_t& index = SlotOf(cm, reference);
  // Cleared before it is set: if the slot is the one already held, the bit still ends up set.
  cm->yv12_fb[index].flags &= ~FlagOf(reference);
  cm->yv12_fb[slot].flags |= FlagOf(reference);
  index = slot;
}

void Refresh(vp8_comp* cpi, vp8_reference_frame reference) {
  MoveReference(&cpi->common, reference, cpi->common.new_fb_idx);
  cpi->refreshed_at[reference] = cpi->common.frame_count;
}

void CopyReference(vp8_comp* cpi, vp8_reference_frame from, vp8_reference_frame to) {
  vp8_common* const cm = &cpi->common;
  // If both share a buffer already, nothing moves and `to` keeps its own refresh time.
  if (SlotOf(cm, from) == SlotOf(cm, to)) return;
  MoveReference(cm, to, SlotOf(cm, from));
  // The content is as old as its source, so vp8_find_closest_reference judges a copy by the age of
  // its pixels and not by the time of copying.
  cpi->refreshed_at[to] = cpi->refreshed_at[from];
}

// The denoised video follows the references.
void UpdateDenoiser(vp8_comp* cpi) {
  vp8_denoiser& denoiser = *cpi->temporal_denoiser;
  const vp8_common& cm = cpi->common;
  yv12_buffer_config* const averages = denoiser.running_average;
  if (cm.frame_type == VP8_KEY_FRAME) {
    // In the frame-id mode the loop ends after LAST, the one reference in use there.
    const int references = cm.frame_id_mode ? LAST_FRAME + 1 : int{VP8_REFERENCE_FRAMES};
    for (int i = LAST_FRAME; i < references; ++i) vp8_yv12_copy_frame(cpi->Source, &averages[i]);
  } else {
    vp8_denoiser_learn_grain(&denoiser, cm.mb_count);
    const bool alt_ref = cm.refresh_alt_ref_frame || cm.copy_buffer_to_arf;
    const bool golden = cm.refresh_golden_frame || cm.copy_buffer_to_gf;
    if (alt_ref || golden || cm.refresh_last_frame) {
      // The fresh average is still under INTRA_FRAME here. Extending and copying must come before
      // the swap below, which moves it to LAST_FRAME.
      vp8_yv12_extend_frame_borders(&averages[INTRA_FRAME]);
    }
    if (alt_ref) vp8_yv12_copy_frame(&averages[INTRA_FRAME], &averages[ALTREF_FRAME]);
    if (golden) vp8_yv12_copy_frame(&averages[INTRA_FRAME], &averages[GOLDEN_FRAME]);
    // The next frame writes all of its own average, so it can take the old one's place.
    if (cm.refresh_last_frame) std::swap(averages[INTRA_FRAME], averages[LAST_FRAME]);
  }
  if (cm.refresh_last_frame) denoiser.last_frame_id = cm.frame_id;
  if (cpi->config.noise_sensitivity == 4) {
    vp8_yv12_copy_frame(cpi->Source, &denoiser.last_source);
  }
}

// Two references that were renewed together are equal until one of them is renewed alone.
void FollowEquality(bool first, bool second, bool* equal) {
  // If neither was renewed, the earlier answer stands.
  if (first && second) {
    *equal = true;
  } else if (first != second) {
    *equal = false;
  }
}

}  // namespace

void vp8_choose_new_frame_buffer(vp8_common* cm) {
  // In the frame-id mode just VP8_IN_USE_FLAG keeps a buffer from being reused; otherwise a single
  // reference bit is enough. The last buffer of the pool is not handed out here.
  const int held = cm->frame_id_mode ? VP8_IN_USE_FLAG : ~0;
  for (int i = 0; i < kVp8FrameBuffers - 1; ++i) {
    if (cm->yv12_fb[i].flags & held) continue;
    cm->new_fb_idx = i;
    return;
  }
}

void vp8_find_closest_reference(vp8_comp* cpi) {
  bool found = false;
  for (const vp8_reference_frame reference : {LAST_FRAME, GOLDEN_FRAME, ALTREF_FRAME}) {
    if (!(cpi->reference_flags & FlagOf(reference))) continue;
    // Without `found` the first candidate would compete with the answer of an earlier call. The
    // comparison is strict, so a tie goes to the earlier in the list: with counts 40, 40 and 12
    // LAST wins.
    if (!found || cpi->refreshed_at[reference] > cpi->refreshed_at[cpi->closest_reference_frame]) {
      cpi->closest_reference_frame = reference;
    }
    found = true;
  }
}

void vp8_update_rd_ref_frame_probs(vp8_comp* cpi) {
  const vp8_common& cm = cpi->common;
  if (cm.frame_type == VP8_KEY_FRAME) {
    cpi->prob_intra = 255;
    cpi->prob_last = cpi->prob_golden = 128;
    return;
  }
  const uint32_t* const counts = cpi->mb.statistics.reference;
  // With no counts to go by, neutral values replace what was left. The sum is taken in 64 bits so
  // that the 32-bit counts cannot wrap to zero.
  if (std::accumulate(counts, counts + VP8_REFERENCE_FRAMES, uint64_t{0}) == 0) {
    cpi->prob_intra = 63;
    cpi->prob_last = cpi->prob_golden = 128;
  }
  // The changes below follow the golden and alt-ref rhythm of a stream with a single layer.
  if (cpi->config.number_of_layers > 1) return;
  if (cm.refresh_alt_ref_frame) {
    // Limited as an int before narrowing: 230 + 40 gives 255, where a uint8_t would wrap to 14.
    cpi->prob_intra = static_cast<uint8_t>(std::min(cpi->prob_intra + 40, 255));
    cpi->prob_last = 200;
    cpi->prob_golden = 1;
  } else if (cpi->frames_since_golden == 0) {
    cpi->prob_last = 214;
  } else if (cpi->frames_since_golden == 1) {
    cpi->prob_last = 192;
    cpi->prob_golden = 220;
  } else if (cpi->source_alt_ref_active) {
    cpi->prob_golden = static_cast<uint8_t>(std::max(cpi->prob_golden - 20, 10));
  }
  // Comes after the branches and overrides them: the 1 or 220 set above survives only while
  // source_alt_ref_active is set.
  if (!cpi->source_alt_ref_active) cpi->prob_golden = 255;
}

void vp8_remember_motion(vp8_comp* cpi) {
  const vp8_common& cm = cpi->common;
  // A key frame leaves the count alone, so vp8_is_still keeps speaking of the last inter frame.
  if (cm.frame_type == VP8_KEY_FRAME) return;
  cpi->zero_mv_count = 0;
  const vp8_mode_info* info = cm.mode_info;
  // The extra ++info for each row steps over the one entry that mode_info has beyond the last
  // column.
  for (int row = 0; row < cm.mb_rows; ++row, ++info) {
    // The remembered arrays have a border of one entry on each side. With 20 columns a row takes
    // 22 entries, and the first macroblock is at 23.
    int i = (row + 1) * (cm.mb_cols + 2) + 1;
    for (int column = 0; column < cm.mb_cols; ++column, ++info, ++i) {
      cpi->zero_mv_count += info->mode == ZEROMV && info->ref_frame == LAST_FRAME;
      // A hidden frame still counts towards zero_mv_count but doesn't overwrite the remembered
      // vectors.
      if (!cm.show_frame) continue;
      // An intra macroblock leaves an older vector in place; lf_ref_frame tells that it is not to
      // be used.
      if (info->ref_frame != INTRA_FRAME) cpi->lfmv[i] = info->mv;
      cpi->lf_ref_frame_sign_bias[i] = cm.ref_frame_sign_bias[info->ref_frame];
      cpi->lf_ref_frame[i] = info->ref_frame;
    }
  }
  // A turned page is new in each frame until somebody has confirmed one, but doesn't move.
  const bool moves = !vp8_is_still(*cpi) && !cpi->repeats_last;
  cpi->moving_frames = moves ? std::min(cpi->moving_frames + 1, 1000) : 0;
}

// Strictly more than nine tenths, in whole numbers: of 396 macroblocks at least 357 must stay in
// place.
bool vp8_is_still(const vp8_comp& cpi) { return cpi.zero_mv_count > cpi.common.mb_count * 9 / 10; }

void vp8_update_reference_frames(vp8_comp* cpi) {
  vp8_common& cm = cpi->common;
  if (cm.frame_type == VP8_KEY_FRAME) {
    Refresh(cpi, GOLDEN_FRAME);
    Refresh(cpi, ALTREF_FRAME);
  } else {
    // ALTREF first: GOLDEN may copy what it has become.
    if (cm.refresh_alt_ref_frame) {
      Refresh(cpi, ALTREF_FRAME);
    } else if (cm.copy_buffer_to_arf) {
      // 1 means LAST, and other nonzero values mean GOLDEN, which at this point is still the one
      // from before this frame.
      CopyReference(cpi, cm.copy_buffer_to_arf == 1 ? LAST_FRAME : GOLDEN_FRAME, ALTREF_FRAME);
    }
    if (cm.refresh_golden_frame) {
      Refresh(cpi, GOLDEN_FRAME);
    } else if (cm.copy_buffer_to_gf) {
      CopyReference(cpi, cm.copy_buffer_to_gf == 1 ? LAST_FRAME : ALTREF_FRAME, GOLDEN_FRAME);
    }
  }
  // LAST moves after the copies above, so that they take the previous LAST and not the frame just
  // coded.
  if (cm.refresh_last_frame) {
    if (cm.frame_id_mode) {
      vp8_keep_frame_as_reference(cpi);
      cpi->refreshed_at[LAST_FRAME] = cm.frame_count;
    } else {
      Refresh(cpi, LAST_FRAME);
    }
  }
  if (cpi->temporal_denoiser) UpdateDenoiser(cpi);
}

void vp8_find_equal_references(vp8_comp* cpi) {
  const vp8_common& cm = cpi->common;
  FollowEquality(cm.refresh_last_frame, cm.refresh_golden_frame, &cpi->golden_is_last);
  FollowEquality(cm.refresh_last_frame, cm.refresh_alt_ref_frame, &cpi->alt_ref_is_last);
  FollowEquality(cm.refresh_golden_frame, cm.refresh_alt_ref_frame, &cpi->golden_is_alt_ref);
  vp8_allow_all_references(cpi);
}

// Of equal references the first in the order LAST, GOLDEN, ALTREF stays, so no search is spent
// twice on the same picture. If all three are equal, only LAST is left.
void vp8_allow_all_references(vp8_comp* cpi) {
  cpi->reference_flags = VP8_LAST_FLAG | VP8_GOLDEN_FLAG | VP8_ALTREF_FLAG;
  if (cpi->golden_is_last) cpi->reference_flags &= ~VP8_GOLDEN_FLAG;
  if (cpi->alt_ref_is_last || cpi->golden_is_alt_ref) cpi->reference_flags &= ~VP8_ALTREF_FLAG;
}

bool vp8_frame_is_reference(const vp8_comp* cpi) {
  const vp8_common& cm = cpi->common;
  const vp8_macroblockd& xd = cpi->mb.xd;
  // Probabilities, filter deltas and segmentation persist in the decoder. A frame that changes
  // them can't be left out, even if it renews no buffer.
  return cm.frame_type == VP8_KEY_FRAME || cm.refresh_last_frame || cm.refresh_golden_frame ||
         cm.refresh_alt_ref_frame || cm.copy_buffer_to_gf || cm.copy_buffer_to_arf ||
         cm.refresh_entropy_probs || xd.mode_ref_lf_delta_update || xd.update_mb_segmentation_map ||
         xd.update_mb_segmentation_data;
}

}  // namespace OrvanRTC
