// Looks at each input picture before it is coded: its type, how long it lasts, what it is going to
// cost, and with which weights it is predicted. Pictures wait only where B pictures are wanted.
#ifndef H264_ENCODER_ANALYSIS_LOOKAHEAD_H_
#define H264_ENCODER_ANALYSIS_LOOKAHEAD_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

struct h264_lookahead_t {
  int32_t i_last_keyframe;  // i_frame of the last key picture by interval
  // The last picture that was no B picture, with which the next ones are compared; held here.
  h264_frame_t* last;
  int32_t i_waiting;
  h264_frame_t* waiting[H264_BFRAME_MAX + 5];  // undecided, as they will be shown
  h264_frame_t* next[H264_BFRAME_MAX + 2];     // in the order of coding, up to null
};

// 0, or -1 when memory is short.
int h264_lookahead_init(h264_t* h);
void h264_lookahead_delete(h264_t* h);

void h264_lookahead_put(h264_t* h, h264_frame_t* frame);
// The next picture to code. Null when others have to come first, or with `flush`, when none is
// left.
h264_frame_t* h264_lookahead_take(h264_t* h, bool flush);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_ANALYSIS_LOOKAHEAD_H_
