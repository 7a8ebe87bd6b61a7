#include "h264_encoder/analysis/lookahead.h"

#include <algorithm>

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

// What the interval of key pictures says.
bool IsKeyDue(const h264_t* h, const h264_frame_t* frame) {
  const h264_lookahead_t* const lookahead = h->lookahead;
  return !lookahead->last ||
         int64_t{frame->i_frame} - lookahead->i_last_keyframe >= h->param.i_keyint_max;
}

void Analyse(h264_t* h, h264_frame_t* frame) {
  SetTimes(h, frame);
  frame->b_keyframe = frame->i_type == H264_TYPE_IDR;
  h264_frame_t* const last = h->lookahead->last;
  if (frame->b_keyframe) h->lookahead->i_last_keyframe = frame->i_frame;
  if (h264_is_intra_type(frame->i_type)) {
    h264_slicetype_frame_cost(h, frame, nullptr);
  } else if (frame->i_type == H264_TYPE_P) {
    // The first weight serves the search, the second one, found with its vectors, the picture.
    h264_weights_analyse(h, frame, last, true);
    h264_slicetype_frame_cost(h, frame, last);
    h264_weights_analyse(h, frame, last, false);
  } else {
    h264_slicetype_frame_cost(h, frame, last);
  }
}

// How many pictures a flash may last. They are waited for, lest each be taken for a new scene.
int LongestFlash(const h264_param_t& param) {
  return param.i_scenecut_threshold ? std::min(param.i_bframe, 3) : 0;
}

// Whether little of `frame` can be predicted from `from`. The closer the last key picture, the less
// it may be.
bool Differs(h264_t* h, h264_frame_t* frame, const h264_frame_t* from) {
  int32_t& inter = frame->i_cost_est[H264_COST_INTER][0];
  inter = -1;
  h264_slicetype_frame_cost(h, frame, from);
  const double cost = inter;
  inter = -1;  // Rate control wants that of the picture's own reference.

  const h264_param_t& param = h->param;
  const float most = static_cast<float>(param.i_scenecut_threshold) / 100;
  const float least = param.i_keyint_min == param.i_keyint_max ? most : most / 4;
  const int since_key = frame->i_frame - h->lookahead->i_last_keyframe;
  float bias = least / 4;
  if (since_key > param.i_keyint_min) {
    bias = least + (most - least) * static_cast<float>(since_key - param.i_keyint_min) /
                       static_cast<float>(param.i_keyint_max - param.i_keyint_min);
  } else if (since_key > param.i_keyint_min / 4) {
    bias = least * static_cast<float>(since_key) / static_cast<float>(param.i_keyint_min);
  }
  return cost >= (1 - double{bias}) * frame->i_cost_est[H264_COST_INTRA][0];
}

bool IsNewScene(h264_t* h, int place) {
  h264_lookahead_t* const lookahead = h->lookahead;
  h264_frame_t** const waiting = lookahead->waiting;
  h264_frame_t* const frame = waiting[place];
  if (h->param.i_scenecut_threshold == 0) return false;
  if (frame->i_scene == H264_SCENE_UNKNOWN) {
    const h264_frame_t* const before = place ? waiting[place - 1] : lookahead->last;
    frame->i_scene = Differs(h, frame, before) ? H264_SCENE_NEW : H264_SCENE_SAME;
    // After a flash the old scene goes on.
    const int last = std::min(place + LongestFlash(h->param), lookahead->i_waiting - 1);
    for (int i = place + 1; i <= last && frame->i_scene == H264_SCENE_NEW; ++i) {
      if (!Differs(h, waiting[i], before))
        for (int k = place; k <= i; ++k) waiting[k]->i_scene = H264_SCENE_SAME;
    }
  }
  return frame->i_scene == H264_SCENE_NEW;
}

// How many of the waiting pictures are coded next: up to one that isn't a B picture. 0: more have
// to come.
int CountNext(h264_t* h, bool flush) {
  const h264_lookahead_t* const lookahead = h->lookahead;
  const int waiting = lookahead->i_waiting;
  if (waiting == 0) return 0;
  if (IsKeyDue(h, lookahead->waiting[0])) return 1;
  const int whole = h->param.i_bframe + 1;
  if (waiting < whole + LongestFlash(h->param) && !flush) return 0;
  const int count = std::min(waiting, whole);
  for (int i = 0; i < count; ++i) {
    // Nothing may refer across a key picture.
    if (IsKeyDue(h, lookahead->waiting[i]) || IsNewScene(h, i)) return std::max(i, 1);
  }
  return count;
}

// The last picture comes first, then the one that others may refer to, then the rest as shown.
void Decide(h264_t* h, int count) {
  h264_lookahead_t* const lookahead = h->lookahead;
  h264_frame_t** const waiting = lookahead->waiting;
  h264_frame_t** const next = lookahead->next;
  h264_frame_t* const anchor = waiting[count - 1];
  const int middle = h->param.i_bframe_pyramid && count > 2 ? (count - 1) / 2 : -1;
  anchor->i_type = H264_TYPE_P;
  if (IsKeyDue(h, anchor)) {
    anchor->i_type = H264_TYPE_IDR;
  } else if (anchor->i_scene == H264_SCENE_NEW) {
    const bool far = anchor->i_frame - lookahead->i_last_keyframe >= h->param.i_keyint_min;
    anchor->i_type = far ? H264_TYPE_IDR : H264_TYPE_I;
  }
  int coded = 0;
  next[coded++] = anchor;
  if (middle >= 0) next[coded++] = waiting[middle];
  for (int i = 0; i < count - 1; ++i) {
    waiting[i]->i_type = i == middle ? H264_TYPE_BREF : H264_TYPE_B;
    if (i != middle) next[coded++] = waiting[i];
  }
  next[coded] = nullptr;
  for (int i = 0; i < count; ++i) Analyse(h, waiting[i]);
  lookahead->i_waiting -= count;
  std::copy_n(waiting + count, lookahead->i_waiting, waiting);
  if (lookahead->last) h264_frame_push_unused(h, lookahead->last);
  lookahead->last = anchor;
  ++anchor->i_reference_count;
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
  for (int i = 0; i < h->lookahead->i_waiting; ++i)
    h264_frame_push_unused(h, h->lookahead->waiting[i]);
  for (h264_frame_t** next = h->lookahead->next; *next; ++next) h264_frame_push_unused(h, *next);
  if (h->lookahead->last) h264_frame_push_unused(h, h->lookahead->last);
  aligned_free(h->lookahead);
  h->lookahead = nullptr;
}

void h264_lookahead_put(h264_t* h, h264_frame_t* frame) {
  h->lookahead->waiting[h->lookahead->i_waiting++] = frame;
}

h264_frame_t* h264_lookahead_take(h264_t* h, bool flush) {
  h264_frame_t** const next = h->lookahead->next;
  if (!next[0]) {
    const int count = CountNext(h, flush);
    if (count == 0) return nullptr;
    Decide(h, count);
  }
  h264_frame_t* const frame = next[0];
  for (int i = 0; next[i]; ++i) next[i] = next[i + 1];
  return frame;
}

}  // namespace OrvanRTC
