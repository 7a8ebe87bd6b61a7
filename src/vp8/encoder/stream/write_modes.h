// Writes how each macroblock is predicted.
#ifndef VP8_ENCODER_STREAM_WRITE_MODES_H_
#define VP8_ENCODER_STREAM_WRITE_MODES_H_

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

// With the probabilities that stand before the macroblocks.
void vp8_write_inter_frame_modes(vp8_comp* cpi, vp8_boolean_encoder* bc);
void vp8_write_key_frame_modes(vp8_comp* cpi, vp8_boolean_encoder* bc);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_STREAM_WRITE_MODES_H_
