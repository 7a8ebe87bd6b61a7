// Settings that callers change between frames. All answer 0, or -1 for what can't be.
#ifndef VP8_ENCODER_CONTROL_COMPRESSOR_CONTROLS_H_
#define VP8_ENCODER_CONTROL_COMPRESSOR_CONTROLS_H_

#include <cstdint>

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

// `type` is a bit of vp8_reference_flags; the picture has the coded size rounded up to 16.
int vp8_set_reference(vp8_comp* cpi, int type, const yv12_buffer_config* picture);
int vp8_get_reference(vp8_comp* cpi, int type, yv12_buffer_config* picture);

// Masks of vp8_reference_flags: what the next frame renews, and what it may build on.
int vp8_update_reference(vp8_comp* cpi, int mask);
int vp8_use_as_reference(vp8_comp* cpi, int mask);
// Whether the next frame's probabilities serve those after it.
int vp8_update_entropy(vp8_comp* cpi, bool keep);

// One byte for each macroblock; null turns the map off.
int vp8_set_active_map(vp8_comp* cpi, const uint8_t* map, int rows, int columns);
// Quantisers of segments are -63..63 here.
int vp8_set_roimap(vp8_comp* cpi, const uint8_t* map, int rows, int columns,
                   const int32_t quantiser_deltas[4], const int32_t filter_deltas[4],
                   const int32_t thresholds[4]);
int vp8_set_internal_size(vp8_comp* cpi, int horizontal_mode, int vertical_mode);

int vp8_get_quantizer(const vp8_comp* cpi);  // the index that the frame header has, 0..127
int vp8_quantizer_to_qindex(int q_index);    // the setting, 0..63, that gives such an index

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_CONTROL_COMPRESSOR_CONTROLS_H_
