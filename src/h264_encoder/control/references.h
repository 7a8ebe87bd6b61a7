// Which pictures stay as references, and which one the next picture predicts from. In usage 257 the
// far end's acknowledgements decide; the decoder is told by memory-management operations.
#ifndef H264_ENCODER_CONTROL_REFERENCES_H_
#define H264_ENCODER_CONTROL_REFERENCES_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// The steps of a picture, in this order.

// Files the picture before among the references and takes a frame for the next reconstruction. -1
// when there is none.
int h264_reference_update(h264_t* h);
// Applies what the far end confirmed and plans the marking. Only usage 257.
void h264_ack_process(h264_t* h);
// For an IDR picture.
void h264_reference_reset(h264_t* h);
// For any other picture that others refer to: lets go of B pictures that may be used no longer, and
// of what lies before an open group.
void h264_reference_hierarchy_reset(h264_t* h);
// Lists and memory-management operations.
void h264_reference_build_list(h264_t* h, int i_poc);

// Null-terminated lists; long-term frames stand first, by index.
void h264_frame_push(h264_frame_t** list, h264_frame_t* frame);
h264_frame_t* h264_frame_shift(h264_frame_t** list);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_CONTROL_REFERENCES_H_
