// Where a scene stands still each frame makes it finer, which can take more than the way has room
// for, while a coarser frame would add nothing. So it is coded again in part: with what is new in
// the scene and what else gained most. The frames after it bring the rest.
#ifndef VP8_ENCODER_CONTROL_PARTIAL_FRAME_H_
#define VP8_ENCODER_CONTROL_PARTIAL_FRAME_H_

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

// Before each frame: what is new in its source.
void vp8_note_changes(vp8_comp* cpi);
// After an inter frame: how much of its size would remain if it had only what is new.
int vp8_new_percent(const vp8_comp& cpi);

// Before the last frame is coded again, from the same reference. percent: of its size. Where what
// is new takes more, the quantiser index rises.
void vp8_begin_partial_frame(vp8_comp* cpi, const yv12_buffer_config& reference, int percent);
void vp8_end_partial_frame(vp8_comp* cpi);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_CONTROL_PARTIAL_FRAME_H_
