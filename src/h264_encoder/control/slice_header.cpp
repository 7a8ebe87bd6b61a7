// The slice header.
#include "h264_encoder/control/slice_header.h"

#include <algorithm>
#include <cstdlib>

#include "h264_encoder/control/passes.h"
#include "h264_encoder/macroblock/frames.h"
#include "h264_encoder/macroblock/macroblock_cache.h"

namespace OrvanRTC {
namespace {

// Names every reference, so that pictures which never arrived cannot shift the list.
void OrderReferences(const h264_t* h, int list, h264_slice_header_t* sh) {
  // With 4 bits the mask is 15, which keeps a coded difference within one cycle of frame numbers.
  const int mask = (1 << sh->sps->i_log2_max_frame_num) - 1;
  // Each short-term entry is coded as a step from the one before it, starting at the current
  // picture. From frame 7 with references 6, 4 and 5 the steps are -1, -2 and +1, coded as idc 0
  // arg 0, idc 0 arg 1 and idc 1 arg 0.
  int predicted = sh->i_frame_num;
  for (int i = 0; i < h->i_ref[list]; ++i) {
    const h264_frame_t* const reference = h->fref[list][i];
    h264_ref_pic_order_t* const order = &sh->ref_pic_list_order[list][i];
    if (reference->b_long_term) {
      // Long-term entries go by their index and leave the prediction where it was.
      order->idc = 2;
      order->i_long_term_pic_num = reference->i_long_term_idx;
    } else {
      const int difference = reference->i_frame_num - predicted;
      order->idc = difference > 0;
      // The size of the step is kept less one. A step of 0 becomes the mask, which leads once
      // round the cycle and back to the same number.
      order->arg = (std::abs(difference) - 1) & mask;
      predicted = reference->i_frame_num;
    }
  }
}

// Reads the first picture of list 1, so that list must not be empty. Without shared motion the
// mode is spatial whatever was asked for; in auto mode the scores decide, and a tie gives
// temporal.
void ChooseDirectMode(h264_t* h) {
  const int wanted = h->param.analyse.i_direct_mv_pred;
  const int32_t(&score)[2] = h->stat.i_direct_score;
  // Temporal prediction shares out how the next picture moved, which has to be from the same one.
  const h264_frame_t* const next = h->fref[1][0];
  const bool shared = next->i_ref[0] == 0 || next->i_ref_poc[0] == h->fref[0][0]->i_poc;
  h->mb.b_direct_auto = shared && wanted == H264_DIRECT_AUTO;
  h->sh.b_direct_spatial_mv_pred =
      !shared || (wanted == H264_DIRECT_AUTO ? score[1] > score[0] : wanted == H264_DIRECT_SPATIAL);
  // A choice noted by an earlier pass beats the scores, but only where auto mode still has a
  // choice. Clearing b_direct_auto marks it as settled.
  const char noted = h264_pass2_direct_mode(h);
  if (h->mb.b_direct_auto && noted != '-') {
    h->mb.b_direct_auto = 0;
    h->sh.b_direct_spatial_mv_pred = noted == 's';
  }
}

// Gives 1 to turn the filter off, 0 to leave it on. The lower offset counts, since an edge is
// filtered only when both thresholds are above zero. QP 20 with an offset of -3 gives 14, so the
// filter is idle; a QP that varies by macroblock rules this shortcut out.
int DeblockingIdc(const h264_t* h, int qp) {
  const int lowest_offset =
      std::min(h->param.i_deblocking_filter_alphac0, h->param.i_deblocking_filter_beta);
  // Below this QP the filter changes nothing.
  const bool idle = !h->mb.b_variable_qp && qp + 2 * lowest_offset < 16;
  return !h->param.b_deblocking_filter || idle;
}

// The function marks a weight as present. Denominator and scale may be set without it, as
// h264_weighted_pred_init does for a chroma plane.
bool HasWeight(const h264_weight_t& weight) { return weight.weight_fn != nullptr; }

// With a denominator of 5, a scale of 32 and no offset leave samples as they are.
bool IsIdentity(const h264_weight_t& weight) {
  return weight.scale == 1 << weight.denominator && weight.offset == 0;
}

// The leading 1 says that the list is spelled out, as OrderReferences names each entry.
void WriteOrder(bs_t* s, const h264_ref_pic_order_t* order, int count) {
  bs_write1(s, 1);
  for (const h264_ref_pic_order_t* const end = order + count; order < end; ++order) {
    bs_write_ue(s, order->idc);
    bs_write_ue(s, order->idc == 2 ? order->i_long_term_pic_num : order->arg);
  }
  // An idc of 3 ends the list.
  bs_write_ue(s, 3);
}

void WriteWeights(bs_t* s, const h264_slice_header_t* sh) {
  bs_write_ue(s, sh->weight[0][0].denominator);
  // U's denominator speaks for both chroma planes. It holds even if only V has a weight, because
  // h264_weighted_pred_init copies it across.
  bs_write_ue(s, sh->weight[0][1].denominator);
  const auto write = [s](const h264_weight_t& weight) {
    bs_write_se(s, weight.scale);
    bs_write_se(s, weight.offset);
  };
  for (int i = 0; i < sh->i_num_ref_idx_l0_active; ++i) {
    const h264_weight_t(&weight)[3] = sh->weight[i];
    bs_write1(s, HasWeight(weight[0]));
    if (HasWeight(weight[0])) write(weight[0]);
    // One flag covers U and V, so a weight on either means writing both; the other one then goes
    // out as an identity.
    const bool chroma = HasWeight(weight[1]) || HasWeight(weight[2]);
    bs_write1(s, chroma);
    if (chroma) {
      write(weight[1]);
      write(weight[2]);
    }
  }
}

}  // namespace

// Expects the reference lists, the marking commands in sh and the order count of fdec to be set
// already. The direct mode and the deblocking choice are derived here from them and the
// parameters.
void h264_slice_init(h264_t* h, int i_nal_type, int i_global_qp) {
  h264_slice_header_t* const sh = &h->sh;
  const bool idr = i_nal_type == NAL_SLICE_IDR;
  sh->sps = &h->sps;
  sh->pps = &h->pps;
  sh->i_first_mb = 0;
  sh->i_pps_id = h->pps.i_id;
  sh->i_frame_num = h->i_frame_num;
  // -1 also tells the writers below that the picture is no IDR.
  sh->i_idr_pic_id = idr ? h->i_idr_pic_id : -1;
  sh->b_long_term_reference = idr && h->fenc->b_long_term;
  // Two IDR pictures in a row must carry different numbers, so it alternates between 0 and 1.
  if (idr) h->i_idr_pic_id ^= 1;

  // At least 1, because the header writes the count less one, which can't be negative.
  sh->i_num_ref_idx_l0_active = std::max(1, h->i_ref[0]);
  sh->i_num_ref_idx_l1_active = std::max(1, h->i_ref[1]);
  sh->b_num_ref_idx_override =
      !idr && (sh->i_num_ref_idx_l0_active != h->pps.i_num_ref_idx_l0_default_active ||
               sh->i_num_ref_idx_l1_active != h->pps.i_num_ref_idx_l1_default_active);
  for (int list = 0; list < 2; ++list) OrderReferences(h, list, sh);
  if (h->i_ref[1] > 0) ChooseDirectMode(h);

  sh->i_cabac_init_idc = h->param.i_cabac_init_idc;
  // The rate control may ask for more than the standard's highest QP; the header can't.
  sh->i_qp = std::min(i_global_qp, QP_MAX_SPEC);
  sh->i_qp_delta = sh->i_qp - h->pps.i_pic_init_qp;
  sh->i_disable_deblocking_filter_idc = DeblockingIdc(h, sh->i_qp);
  // Kept doubled, in QP; h264_slice_header_write halves them again.
  sh->i_alpha_c0_offset = 2 * h->param.i_deblocking_filter_alphac0;
  sh->i_beta_offset = 2 * h->param.i_deblocking_filter_beta;

  sh->i_poc = h->fdec->i_poc;
  // Players of discs may leave this picture out, and hear of it from the next one.
  if (h->param.b_bluray_compat && h->fenc->i_type == H264_TYPE_BREF &&
      sh->i_mmco_command_count > 0) {
    h->sh_backup = *sh;
    h->b_sh_backup = 1;
  }
  // OrderReferences reads this number from a frame once it serves as a reference.
  h->fdec->i_frame_num = sh->i_frame_num;
  h264_macroblock_slice_init(h);
}

void h264_weighted_pred_init(h264_t* h) {
  h264_slice_header_t* const sh = &h->sh;
  h264_frame_t* const fenc = h->fenc;
  // Cleared for intra slices too, as at least one reference counts as active. This also gives the
  // zero offsets that the chroma filling below relies on.
  for (int i = 0; i < sh->i_num_ref_idx_l0_active; ++i) {
    for (h264_weight_t& weight : sh->weight[i]) weight = {};
  }
  // The unweighted plane is the default for each slice type, so it has to be set before the early
  // return.
  for (int i = 0; i < h->i_ref[0]; ++i) fenc->weighted[i] = h->fref[0][i]->filtered[0];
  if (sh->i_type != SLICE_TYPE_P || !h->param.analyse.i_weighted_pred) return;

  // Only the nearest picture has weights, so there is one denominator for luma and one for chroma.
  uint8_t* buffer = h->mb.p_weight_buf;
  for (int i = 0; i < h->i_ref[0]; ++i) {
    const h264_frame_t* const reference = h->fref[0][i];
    h264_weight_t(&kept)[3] = sh->weight[i];
    for (int plane = 0; plane < 3; ++plane) {
      const h264_weight_t& weight = fenc->weight[i][plane];
      // An identity would cost bits and a scaled plane without changing the prediction.
      if (HasWeight(weight) && !IsIdentity(weight)) kept[plane] = weight;
    }
    if (HasWeight(kept[0])) {
      const ptrdiff_t stride = reference->i_stride[0];
      // The plane is scaled with its padding, as motion vectors may point outside the picture. The
      // scaling starts at the corner of the border, and the pointer kept is moved back to the
      // first sample inside.
      const ptrdiff_t border = PADV * stride + PADH;
      h264_weight_scale_plane(buffer, stride, reference->filtered[0] - border, stride,
                              reference->i_width[0] + 2 * PADH, reference->i_lines[0] + 2 * PADV,
                              &kept[0]);
      fenc->weighted[i] = buffer + border;
      // Each reference with a luma weight takes up a plane of its own in p_weight_buf.
      buffer += h264_frame_luma_size(h);
    }
    if (HasWeight(kept[1]) != HasWeight(kept[2])) {
      // Both are written.
      h264_weight_t* const other = &kept[HasWeight(kept[1]) ? 2 : 1];
      other->denominator = kept[HasWeight(kept[1]) ? 1 : 2].denominator;
      other->scale = 1 << other->denominator;
    }
  }
}

void h264_marking_write(bs_t* s, const h264_slice_header_t* sh) {
  if (sh->i_idr_pic_id >= 0) {
    bs_write1(s, 0);  // no_output_of_prior_pics_flag
    bs_write1(s, sh->b_long_term_reference);
    return;
  }
  // A 0 leaves the decoder to its sliding window, which drops the oldest short-term reference when
  // there is no room.
  bs_write1(s, sh->i_mmco_command_count > 0);
  if (sh->i_mmco_command_count == 0) return;
  for (int i = 0; i < sh->i_mmco_command_count; ++i) {
    const h264_mmco_t& mmco = sh->mmco[i];
    // Each operation is followed by just the operands its kind calls for; one without a case here
    // is written bare.
    bs_write_ue(s, mmco.i_op);
    switch (mmco.i_op) {
      case MMCO_UNMARK_SHORT_TERM:
        bs_write_ue(s, mmco.i_difference_of_pic_nums_minus1);
        break;
      case MMCO_SHORT_TO_LONG_TERM:
        bs_write_ue(s, mmco.i_difference_of_pic_nums_minus1);
        bs_write_ue(s, mmco.i_long_term_idx);
        break;
      case MMCO_MAX_LONG_TERM_IDX:
        bs_write_ue(s, mmco.i_max_long_term_idx_plus1);
        break;
      case MMCO_UNMARK_LONG_TERM:
      case MMCO_MARK_CURRENT_LONG_TERM:
        bs_write_ue(s, mmco.i_long_term_idx);
        break;
    }
  }
  // Operation 0 ends the list.
  bs_write_ue(s, 0);
}

// The order of the fields and the conditions on them are those of the H.264 syntax. A decoder
// works out from the SPS, PPS and slice type which fields are there, so one too many or too few
// shifts all that follows.
void h264_slice_header_write(bs_t* s, const h264_slice_header_t* sh, int i_nal_ref_idc) {
  const h264_sps_t* const sps = sh->sps;
  const bool intra = sh->i_type == SLICE_TYPE_I;
  bs_write_ue(s, sh->i_first_mb);
  bs_write_ue(s, sh->i_type + 5);  // All slices of the picture are of this type.
  bs_write_ue(s, sh->i_pps_id);
  // Only the low bits are sent: with 4 bits, frame 18 goes out as 2.
  bs_write(s, sps->i_log2_max_frame_num, sh->i_frame_num & ((1 << sps->i_log2_max_frame_num) - 1));
  if (sh->i_idr_pic_id >= 0) bs_write_ue(s, sh->i_idr_pic_id);
  // The order count wraps in the same way, and negative ones too: with 4 bits, -2 becomes 14.
  if (sps->i_poc_type == 0)
    bs_write(s, sps->i_log2_max_poc_lsb, sh->i_poc & ((1 << sps->i_log2_max_poc_lsb) - 1));

  const bool both = sh->i_type == SLICE_TYPE_B;
  if (both) bs_write1(s, sh->b_direct_spatial_mv_pred);
  if (!intra) {
    bs_write1(s, sh->b_num_ref_idx_override);
    if (sh->b_num_ref_idx_override) {
      bs_write_ue(s, sh->i_num_ref_idx_l0_active - 1);
      if (both) bs_write_ue(s, sh->i_num_ref_idx_l1_active - 1);
    }
    WriteOrder(s, sh->ref_pic_list_order[0], sh->i_num_ref_idx_l0_active);
    if (both) WriteOrder(s, sh->ref_pic_list_order[1], sh->i_num_ref_idx_l1_active);
    // Weights are written for P slices alone; B slices are left without a table.
    if (sh->pps->b_weighted_pred && !both) WriteWeights(s, sh);
  }
  // A disposable picture is never referred to, so it has no marking.
  if (i_nal_ref_idc != NAL_PRIORITY_DISPOSABLE) h264_marking_write(s, sh);
  if (!intra && sh->pps->b_cabac) bs_write_ue(s, sh->i_cabac_init_idc);
  bs_write_se(s, sh->i_qp_delta);
  bs_write_ue(s, sh->i_disable_deblocking_filter_idc);
  // With the filter off the syntax has no offsets.
  if (sh->i_disable_deblocking_filter_idc != 1) {
    bs_write_se(s, sh->i_alpha_c0_offset / 2);
    bs_write_se(s, sh->i_beta_offset / 2);
  }
}

}  // namespace OrvanRTC
