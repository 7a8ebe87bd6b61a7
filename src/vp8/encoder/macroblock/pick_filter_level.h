// Finds the loop filter's level that brings a frame nearest to its source.
#ifndef VP8_ENCODER_MACROBLOCK_PICK_FILTER_LEVEL_H_
#define VP8_ENCODER_MACROBLOCK_PICK_FILTER_LEVEL_H_

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

// From a band of rows, or from the whole frame. Both set common.filter_level.
void vp8_pick_filter_level_fast(const yv12_buffer_config* source, vp8_comp* cpi);
void vp8_pick_filter_level(const yv12_buffer_config* source, vp8_comp* cpi);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_MACROBLOCK_PICK_FILTER_LEVEL_H_
