// The frame-id mode: every frame names the one frame that it builds on, and the receivers'
// acknowledgements say which ones these may be. Long-term references stand on a grid of 64 ids that
// starts with the key frame.
#ifndef VP8_ENCODER_CONTROL_FRAME_IDS_H_
#define VP8_ENCODER_CONTROL_FRAME_IDS_H_

#include <cstdint>

#include "vp8/common/vid_codec_extra.h"
#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

// What the caller says before each picture. `area`: its samples, or 0 without a picture.
void vp8_read_extra(vp8_comp* cpi, const vid_codec_extra_t& extra, int64_t area);
void vp8_write_extra(const vp8_comp* cpi, vid_codec_extra_t* extra);

// Gives the frame its id and reference, or makes it a key frame when there is none.
void vp8_start_frame_id(vp8_comp* cpi);
// Later frames may build on the new one.
void vp8_keep_frame_as_reference(vp8_comp* cpi);
// Takes a frame back that is far too large, but not more than two in a row. True: not to be sent.
bool vp8_take_back_oversized_frame(vp8_comp* cpi, int size_in_bits);

// Of a frame that was dropped before it was coded.
void vp8_take_back_frame_id(vp8_comp* cpi);

// References restart blank where an inter frame brings a new size, on both sides. So a size must
// not come back to a receiver that has never left it.
void vp8_remember_sent_size(vp8_comp* cpi);
bool vp8_receivers_may_have_size(const vp8_comp* cpi, int width, int height);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_CONTROL_FRAME_IDS_H_
