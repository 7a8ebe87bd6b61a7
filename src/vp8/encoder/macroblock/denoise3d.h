// Smooths small pictures before they are coded.
#ifndef VP8_ENCODER_MACROBLOCK_DENOISE3D_H_
#define VP8_ENCODER_MACROBLOCK_DENOISE3D_H_

#include <cstdint>

namespace OrvanRTC {

struct vp8_denoise3d_state;

// Null when there is no memory.
vp8_denoise3d_state* vp8_denoise3d_create(int width, int height);
void vp8_denoise3d_remove(vp8_denoise3d_state* state);

void vp8_denoise3d_set_strength(vp8_denoise3d_state* state, double luma_spatial,
                                double luma_temporal, double chroma_spatial,
                                double chroma_temporal);
// Plane 0 is luma. Source and destination may be the same.
void vp8_denoise3d_process(vp8_denoise3d_state* state, int plane, const uint8_t* source,
                           uint8_t* destination, int source_stride, int destination_stride);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_MACROBLOCK_DENOISE3D_H_
