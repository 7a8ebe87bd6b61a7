/*
 * Queues pictures in the order shown and hands them out in the order of coding, a group at a time.
 * When the decided group in ofbuf is used up, Decide times the pictures in next, settles their
 * types, estimates their costs and moves one group over. The last picture of a group stays behind
 * as last_nonb, with a reference of its own, because the next group is measured against it.
 * Nothing here checks whether enough pictures wait: asking for a frame decides with what the queue
 * holds.
 */
#include "h264_encoder/analysis/lookahead.h"

#include <algorithm>

#include "h264_encoder/analysis/lowres.h"
#include "h264_encoder/analysis/slice_types.h"
#include "h264_encoder/analysis/weights.h"
#include "h264_encoder/macroblock/frames.h"
#include "system_wrappers/aligned_malloc.h"

namespace OrvanRTC {
namespace {

// A field lasts one tick of the VUI clock, so a progressive picture of two fields takes two ticks.
float Seconds(const h264_t* h, int64_t fields) {
  return static_cast<float>(static_cast<double>(fields) * h->sps.vui.i_num_units_in_tick /
                            h->sps.vui.i_time_scale);
}

// How long each picture is shown. At a variable rate only the next one tells.
void SetDurations(h264_t* h) {
  // In fields.
  constexpr int kProgressive = 2;
  constexpr int64_t kLongest = INT32_MAX;
  h264_lookahead_t* const lookahead = h->lookahead;
  while (lookahead->i_timed < lookahead->i_next) {
    h264_frame_t* const frame = lookahead->next[lookahead->i_timed];
    const bool last = lookahead->i_timed + 1 == lookahead->i_next;
    if (!h->param.b_vfr_input) {
      frame->i_duration = kProgressive;
    } else if (last) {
      // Provisional: the picture isn't counted in i_timed, so the next call times it again once
      // its successor has come.
      frame->i_duration = lookahead->i_prev_duration;
    } else {
      const h264_frame_t* const after = lookahead->next[lookahead->i_timed + 1];
      // Twice the distance in time stamps, as durations count fields: stamps 10 and 13 give 6.
      // Stamps that stand still or go back give 1.
      frame->i_duration = std::clamp<int64_t>(2 * (after->i_pts - frame->i_pts), 1, kLongest);
    }
    frame->f_duration = Seconds(h, frame->i_duration);
    frame->i_field_cnt = lookahead->i_disp_fields;
    if (h->param.b_vfr_input && last) break;
    lookahead->i_prev_duration = frame->i_duration;
    lookahead->i_disp_fields += frame->i_duration;
    ++lookahead->i_timed;
  }
}

// When it is decoded. Pictures come in the order of coding.
void SetDecodingTimes(h264_t* h, h264_frame_t* frame) {
  h264_lookahead_t* const lookahead = h->lookahead;
  frame->i_cpb_delay = lookahead->i_coded_fields;
  frame->i_dpb_output_delay =
      frame->i_field_cnt - lookahead->i_coded_fields + 2 * int64_t{h->sps.vui.i_num_reorder_frames};
  // The picture would be shown before it is decoded. Decoding moves forward by the shortfall and
  // the sum of both delays stays: shown at 4, coded at 10 and one reordered picture give -4, hence
  // delays of 6 and 0.
  if (frame->i_dpb_output_delay < 0) {
    frame->i_cpb_delay += frame->i_dpb_output_delay;
    frame->i_dpb_output_delay = 0;
  }
  lookahead->i_coded_fields += frame->i_duration;
  frame->i_cpb_duration = frame->i_duration;
}

// Whether some setting needs the slice type analysis. Without it, types come from the caller and
// the rules in SettleTypes alone.
bool LooksAhead(const h264_param_t& param) {
  return (param.i_bframe && param.i_bframe_adaptive) || param.i_scenecut_threshold ||
         param.rc.b_mb_tree || (param.rc.i_vbv_buffer_size && param.rc.i_lookahead);
}

// Of B pictures that others refer to, `brefs` were met before this one.
bool MayBeReferred(const h264_param_t& param, int brefs) {
  // The first one is free; each further one needs another reference frame, so a second takes at
  // least 5.
  if (param.i_bframe_pyramid == H264_B_PYRAMID_NORMAL)
    return brefs == 0 || param.i_frame_reference > brefs + 3;
  return param.i_bframe_pyramid == H264_B_PYRAMID_STRICT && brefs == 0;
}

// The interval of key pictures has the last word. So many B pictures lead up to this one.
void ApplyInterval(h264_t* h, h264_frame_t* frame, int bframes) {
  const h264_param_t& param = h->param;
  h264_lookahead_t* const lookahead = h->lookahead;
  int32_t& type = frame->i_type;
  if (type == H264_TYPE_KEYFRAME) type = param.b_open_gop ? H264_TYPE_I : H264_TYPE_IDR;
  const int64_t since_key = int64_t{frame->i_frame} - lookahead->i_last_keyframe;
  const bool first = !lookahead->last_nonb;
  // The very first picture has nothing to refer to and becomes IDR even with open groups. Under
  // intra refresh the longest interval forces nothing, as columns do that work.
  if (first || (since_key >= param.i_keyint_max && !param.b_intra_refresh)) {
    const bool open = param.b_open_gop && !first;
    if (type != H264_TYPE_IDR) type = open ? H264_TYPE_I : H264_TYPE_IDR;
  }
  // An intra picture nearer than i_keyint_min to the last key picture stays a plain I: with a
  // minimum of 25, one at distance 10 does, and one at 30 becomes a key picture.
  if (type == H264_TYPE_I && since_key >= param.i_keyint_min) {
    if (param.b_open_gop) {
      lookahead->i_last_keyframe = frame->i_frame - (param.b_bluray_compat ? bframes : 0);
      frame->b_keyframe = 1;
    } else {
      type = H264_TYPE_IDR;
    }
  }
  if (type == H264_TYPE_IDR) {
    lookahead->i_last_keyframe = frame->i_frame;
    frame->b_keyframe = 1;
  }
}

// Settles the types of the next group, and returns how many B pictures lead it.
int SettleTypes(h264_t* h) {
  // Needs at least one waiting picture. The walk ends at the first picture that is neither B nor
  // BREF, and makes one P when the B pictures allowed or the queue run out, so next isn't read
  // past its end.
  const h264_param_t& param = h->param;
  const h264_lookahead_t* const lookahead = h->lookahead;
  int bframes = 0;
  // A B picture waits for one that others refer to behind it: a decoder holds back no more.
  bool any_waits = false;
  bool one_behind = false;
  for (int brefs = 0;; ++bframes) {
    h264_frame_t* const frame = lookahead->next[bframes];
    int32_t& type = frame->i_type;
    if (type == H264_TYPE_BREF && (one_behind || !MayBeReferred(param, brefs))) type = H264_TYPE_B;
    ApplyInterval(h, frame, bframes);
    if (type == H264_TYPE_IDR && bframes > 0) {
      // Nothing refers across it: the group ends before, and it waits for the next one.
      --bframes;
      // B, B, IDR becomes B, P, and the IDR opens the next group. It has already set
      // i_last_keyframe to itself, which does no harm when it is visited again.
      lookahead->next[bframes]->i_type = H264_TYPE_P;
      break;
    }
    if (h264_is_intra_type(type) || type == H264_TYPE_P) break;
    if (bframes == param.i_bframe || bframes + 1 == lookahead->i_next) {
      type = H264_TYPE_P;
      break;
    }
    if (type == H264_TYPE_AUTO) type = H264_TYPE_B;
    brefs += type == H264_TYPE_BREF;
    // Set before any_waits takes in this picture: it means that a BREF came after a B, and from
    // then on further ones are turned into B.
    one_behind |= any_waits && type == H264_TYPE_BREF;
    any_waits |= type == H264_TYPE_B;
  }
  h264_frame_t* const* const next = lookahead->next;
  const auto is_reference = [](const h264_frame_t* frame) {
    return frame->i_type == H264_TYPE_BREF;
  };
  if (param.i_bframe_pyramid && bframes > 1 && std::none_of(next, next + bframes, is_reference))
    next[h264_middle_bframe(bframes) - 1]->i_type = H264_TYPE_BREF;
  return bframes;
}

// What rate control is going to ask.
void EstimateGroup(h264_t* h, int bframes) {
  // Slot 0 is the reference before the group and may be null for the first picture, which is intra
  // and estimated with all three positions on itself.
  const h264_lookahead_t* const lookahead = h->lookahead;
  h264_frame_t* frames[H264_BFRAME_MAX + 2] = {lookahead->last_nonb};
  std::copy_n(lookahead->next, bframes + 1, frames + 1);
  const int last = bframes + 1;
  h264_frame_t* const leading = frames[last];
  if (h264_is_intra_type(leading->i_type)) {
    h264_slicetype_frame_cost(h, frames, last, last, last);
  } else {
    h264_slicetype_frame_cost(h, frames, 0, last, last);
    if (h->param.analyse.i_weighted_pred > 0 && !h->param.rc.b_stat_read)
      h264_weights_analyse(h, leading, lookahead->last_nonb, last, false);
  }
  if (!h->param.rc.i_vbv_buffer_size) return;
  int p0 = 0;
  // Each B picture is estimated between the references it will have. For B, BREF, B, P in slots 1
  // to 4, the pairs are 0 and 2, 0 and 4, 2 and 4.
  for (int b = 1; b < last; ++b) {
    int p1 = last;
    if (frames[b]->i_type == H264_TYPE_B) {
      p1 = b;
      while (frames[p1]->i_type == H264_TYPE_B) ++p1;
    }
    h264_slicetype_frame_cost(h, frames, p0, p1, b);
    if (frames[b]->i_type == H264_TYPE_BREF) p0 = b;
  }
}

// The last picture comes first, then those that others may refer to, then the rest as shown.
void OrderGroup(h264_t* h, int bframes) {
  h264_lookahead_t* const lookahead = h->lookahead;
  h264_frame_t** const next = lookahead->next;
  h264_frame_t** const group = lookahead->ofbuf;
  h264_frame_t* const leading = next[bframes];
  leading->i_bframes = bframes;
  int coded = 0;
  group[coded++] = leading;
  for (const int type : {H264_TYPE_BREF, H264_TYPE_B}) {
    for (int i = 0; i < bframes; ++i) {
      if (next[i]->i_type == type) group[coded++] = next[i];
    }
  }
  group[coded] = nullptr;
  if (bframes > 0) group[bframes]->b_last_minigop_bframe = 1;
  // Numbers of coding start at the first picture shown: 5 B, 6 BREF, 7 B, 8 P are coded as 8, 6,
  // 5, 7 and numbered 5 to 8.
  const int first = next[0]->i_frame;
  for (int i = 0; i < coded; ++i) {
    group[i]->i_coded = first + i;
    SetDecodingTimes(h, group[i]);
    if (i > 0) leading->f_planned_cpb_duration[i - 1] = Seconds(h, group[i]->i_cpb_duration);
  }
  lookahead->i_next -= coded;
  // At a variable rate the newest picture may leave before it was counted, which would give -1.
  lookahead->i_timed = std::max(lookahead->i_timed - coded, 0);
  std::copy_n(next + coded, lookahead->i_next, next);
  if (lookahead->last_nonb) h264_frame_push_unused(h, lookahead->last_nonb);
  lookahead->last_nonb = leading;
  // The picture is also in ofbuf and goes to the caller from there, so last_nonb needs a hold of
  // its own.
  ++leading->i_reference_count;
}

// The order matters: decoding times need durations, and estimates need settled types. The second
// analysis runs after the group has left next, when its intra picture is last_nonb and the
// pictures behind it head the queue.
void Decide(h264_t* h) {
  SetDurations(h);
  if (!h->param.rc.b_stat_read && LooksAhead(h->param)) h264_slicetype_analyse(h, 0);
  const int bframes = SettleTypes(h);
  EstimateGroup(h, bframes);
  OrderGroup(h, bframes);
  const h264_lookahead_t* const lookahead = h->lookahead;
  if (lookahead->b_analyse_keyframe && h264_is_intra_type(lookahead->last_nonb->i_type))
    h264_slicetype_analyse(h, bframes + 1);
}

}  // namespace

int h264_lookahead_length(const h264_param_t& param) {
  const bool trellis = param.i_bframe && param.i_bframe_adaptive == H264_B_ADAPT_TRELLIS;
  // Trellis placement looks over at least 12 pictures, even with a single B picture allowed.
  const int placement = trellis ? 4 * std::max(param.i_bframe, 3) : param.i_bframe;
  const bool rate = param.rc.b_mb_tree || param.rc.i_vbv_buffer_size;
  return std::max(placement, rate ? param.rc.i_lookahead : 0);
}

int h264_lookahead_init(h264_t* h) {
  auto* const lookahead = static_cast<h264_lookahead_t*>(h264_malloc(sizeof(h264_lookahead_t)));
  if (!lookahead) return -1;
  *lookahead = {};
  h->lookahead = lookahead;
  const h264_param_t& param = h->param;
  lookahead->i_slicetype_length = h264_lookahead_length(param);
  lookahead->b_analyse_keyframe =
      (param.rc.b_mb_tree || (param.rc.i_vbv_buffer_size && param.rc.i_lookahead)) &&
      !param.rc.b_stat_read;
  // In ticks, until two pictures tell it.
  const double fields = static_cast<double>(h->sps.vui.i_time_scale) * param.i_fps_den /
                        (static_cast<double>(h->sps.vui.i_num_units_in_tick) * param.i_fps_num);
  // Two fields for 25 pictures a second and a clock of 50 ticks. The clamp keeps a picture from
  // lasting no time and the value within range.
  lookahead->i_prev_duration = static_cast<int64_t>(std::clamp(fields, 1.0, 2e9));
  return 0;
}

// Does nothing when there is no lookahead. Pictures still queued or decided but not fetched are
// given back, then the separate hold on last_nonb.
void h264_lookahead_delete(h264_t* h) {
  h264_lookahead_t* const lookahead = h->lookahead;
  if (!lookahead) return;
  for (int i = 0; i < lookahead->i_next; ++i) h264_frame_push_unused(h, lookahead->next[i]);
  for (h264_frame_t** frame = lookahead->ofbuf; *frame; ++frame) h264_frame_push_unused(h, *frame);
  if (lookahead->last_nonb) h264_frame_push_unused(h, lookahead->last_nonb);
  aligned_free(lookahead);
  h->lookahead = nullptr;
}

// Takes over the caller's hold on the frame. The queue must have room, and frames must come in the
// order shown.
void h264_lookahead_put_frame(h264_t* h, h264_frame_t* frame) {
  h->lookahead->next[h->lookahead->i_next++] = frame;
}

h264_frame_t* h264_lookahead_get_frame(h264_t* h) {
  h264_frame_t** const group = h->lookahead->ofbuf;
  if (!group[0] && h->lookahead->i_next > 0) Decide(h);
  h264_frame_t* const frame = group[0];
  // Moves the closing null along too, so an emptied group starts with null and the next call
  // decides again.
  for (int i = 0; group[i]; ++i) group[i] = group[i + 1];
  return frame;
}

}  // namespace OrvanRTC
