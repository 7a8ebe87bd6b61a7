// Which frames the next ones may build on, and what is remembered of them.
#ifndef VP8_ENCODER_CONTROL_REFERENCE_FRAMES_H_
#define VP8_ENCODER_CONTROL_REFERENCE_FRAMES_H_

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

// Before a frame is coded.
void vp8_choose_new_frame_buffer(vp8_common* cm);
void vp8_find_closest_reference(vp8_comp* cpi);
void vp8_update_rd_ref_frame_probs(vp8_comp* cpi);

// After it.
void vp8_remember_motion(vp8_comp* cpi);
// As a page of text: the last inter frame hardly moved.
bool vp8_is_still(const vp8_comp& cpi);
void vp8_update_reference_frames(vp8_comp* cpi);
void vp8_find_equal_references(vp8_comp* cpi);
// All that differ, that is.
void vp8_allow_all_references(vp8_comp* cpi);
// Some later frame builds on it, or on what it says.
bool vp8_frame_is_reference(const vp8_comp* cpi);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_CONTROL_REFERENCE_FRAMES_H_
