// Looks at each input picture before it is coded: its type, how long it lasts, what it is going to
// cost, and with which weights it is predicted. No picture waits for later ones.
#ifndef H264_ENCODER_ANALYSIS_LOOKAHEAD_H_
#define H264_ENCODER_ANALYSIS_LOOKAHEAD_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

struct h264_lookahead_t {
  int32_t i_last_keyframe;  // i_frame of the last key picture by interval
  h264_frame_t* last;       // The picture before, with which the next one is compared; held here.
};

// 0, or -1 when memory is short.
int h264_lookahead_init(h264_t* h);
void h264_lookahead_delete(h264_t* h);

void h264_lookahead_decide(h264_t* h, h264_frame_t* frame);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_ANALYSIS_LOOKAHEAD_H_
