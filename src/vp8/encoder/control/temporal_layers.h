// Streams whose frames belong to layers, which receivers may leave out from the top. Each layer has
// a rate control of its own.
#ifndef VP8_ENCODER_CONTROL_TEMPORAL_LAYERS_H_
#define VP8_ENCODER_CONTROL_TEMPORAL_LAYERS_H_

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

void vp8_init_layer_context(vp8_comp* cpi, int layer, double previous_framerate);
// After a change of their number.
void vp8_reset_layer_contexts(vp8_comp* cpi, int previous_count);
// Follows the settings; once a frame.
void vp8_update_layer_contexts(vp8_comp* cpi);
void vp8_save_layer_context(vp8_comp* cpi);
void vp8_restore_layer_context(vp8_comp* cpi, int layer);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_CONTROL_TEMPORAL_LAYERS_H_
