#include "h264_encoder/analysis/lookahead.h"

#include "h264_encoder/analysis/lowres.h"
#include "h264_encoder/analysis/weights.h"
#include "h264_encoder/macroblock/frames.h"
#include "system_wrappers/aligned_malloc.h"

namespace OrvanRTC {
namespace {

// Pictures are progressive, at a constant rate.
constexpr int kFieldsOfPicture = 2;

void SetTimes(const h264_t* h, h264_frame_t* frame) {
  frame->f_duration = static_cast<float>(static_cast<double>(kFieldsOfPicture) *
                                         h->sps.vui.i_num_units_in_tick / h->sps.vui.i_time_scale);
}

void DecideType(const h264_t* h, h264_frame_t* frame) {
  h264_lookahead_t* lookahead = h->lookahead;
  const bool due = !lookahead->last ||
                   int64_t{frame->i_frame} - lookahead->i_last_keyframe >= h->param.i_keyint_max;
  frame->i_type = due ? H264_TYPE_IDR : H264_TYPE_P;
  frame->b_keyframe = due;
  if (due) lookahead->i_last_keyframe = frame->i_frame;
}

}  // namespace

int h264_lookahead_init(h264_t* h) {
  h->lookahead = static_cast<h264_lookahead_t*>(h264_malloc(sizeof(h264_lookahead_t)));
  if (!h->lookahead) return -1;
  *h->lookahead = {};
  return 0;
}

void h264_lookahead_delete(h264_t* h) {
  if (!h->lookahead) return;
  if (h->lookahead->last) h264_frame_push_unused(h, h->lookahead->last);
  aligned_free(h->lookahead);
  h->lookahead = nullptr;
}

void h264_lookahead_decide(h264_t* h, h264_frame_t* frame) {
  SetTimes(h, frame);
  DecideType(h, frame);
  h264_frame_t* const last = h->lookahead->last;
  if (frame->i_type == H264_TYPE_P) {
    // The first weight serves the search, the second one, found with its vectors, the picture.
    h264_weights_analyse(h, frame, last, true);
    h264_slicetype_frame_cost(h, frame, last);
    h264_weights_analyse(h, frame, last, false);
  } else {
    h264_slicetype_frame_cost(h, frame, nullptr);
  }
  if (last) h264_frame_push_unused(h, last);
  h->lookahead->last = frame;
  ++frame->i_reference_count;
}

}  // namespace OrvanRTC
