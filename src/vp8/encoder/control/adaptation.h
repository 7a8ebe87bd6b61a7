// Steers the sender's frame rate, and proposes other picture sizes, by what frames take and how
// full the receiver's buffer is.
#ifndef VP8_ENCODER_CONTROL_ADAPTATION_H_
#define VP8_ENCODER_CONTROL_ADAPTATION_H_

#include "vp8/common/vid_codec_extra.h"
#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

// After every call in the frame-id mode. `width`: the picture's, or 0 without a picture.
void vp8_adapt_to_network(vp8_comp* cpi, vid_codec_extra_t* extra, int width);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_CONTROL_ADAPTATION_H_
