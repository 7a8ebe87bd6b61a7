// Decides what each input picture becomes before it is coded: its type, when it is shown and
// decoded, what it is going to cost, and with which weights it is predicted. Pictures wait for as
// many others as the decision looks at.
#ifndef H264_ENCODER_ANALYSIS_LOOKAHEAD_H_
#define H264_ENCODER_ANALYSIS_LOOKAHEAD_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

struct h264_lookahead_t {
  int32_t b_flushed;           // No picture comes any more.
  int32_t b_analyse_keyframe;  // Intra pictures, too, have offsets or a plan that look ahead.
  int32_t i_last_keyframe;     // i_frame of the last key picture by interval
  int32_t i_slicetype_length;  // how many pictures behind the next one have a say
  // The last picture that was no B picture, with which the next ones are compared; held here.
  h264_frame_t* last_nonb;
  int32_t i_next;
  h264_frame_t* next[H264_LOOKAHEAD_MAX + 4];  // undecided, as they will be shown
  h264_frame_t* ofbuf[H264_BFRAME_MAX + 2];    // decided, in the order of coding, up to null

  // Times in fields, over all pictures so far.
  int32_t i_timed;  // of `next`, from the first one on
  int64_t i_prev_duration;
  int64_t i_disp_fields;
  int64_t i_coded_fields;
};

// How many pictures the decision needs beside the one that is coded next.
int h264_lookahead_length(const h264_param_t& param);

// 0, or -1 when memory is short.
int h264_lookahead_init(h264_t* h);
void h264_lookahead_delete(h264_t* h);

void h264_lookahead_put_frame(h264_t* h, h264_frame_t* frame);
// The next picture to code, or null when none is left.
h264_frame_t* h264_lookahead_get_frame(h264_t* h);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_ANALYSIS_LOOKAHEAD_H_
