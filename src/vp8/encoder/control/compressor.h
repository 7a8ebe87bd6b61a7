// Makes compressors and applies their settings.
#ifndef VP8_ENCODER_CONTROL_COMPRESSOR_H_
#define VP8_ENCODER_CONTROL_COMPRESSOR_H_

#include <cstdint>

#include "vp8/common/vid_codec_extra.h"
#include "vp8/common/vid_error.h"
#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

// From settings of 0..63 to quantiser indices.
extern const uint8_t vp8_quantizer_table[64];

// `init_flags` are those of the codec's context. Null when there is no memory.
vp8_comp* vp8_create_compressor(const vp8_encoder_config& config, uint32_t init_flags);
// Also clears the caller's pointer.
void vp8_remove_compressor(vp8_comp** cpi);

// After an error no picture is taken until a change succeeds. `extra` may be null.
vid_codec_err_t vp8_change_config(vp8_comp* cpi, const vp8_encoder_config& config,
                                  vid_codec_extra_t* extra);
void vp8_new_framerate(vp8_comp* cpi, double framerate);
// 0 when the time base says nothing about frames.
double vp8_timebase_framerate(const vp8_encoder_config& config);
// All that depends on the size.
void vp8_alloc_compressor_data(vp8_comp* cpi);
// Before a key frame: another coded size when the buffer says so. True: there is one.
bool vp8_resize_key_frame(vp8_comp* cpi);
// Segmentation and loop filter deltas as they are at first.
void vp8_setup_features(vp8_comp* cpi);

void vp8_scale_to_ratio(int mode, int* numerator, int* denominator);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_CONTROL_COMPRESSOR_H_
