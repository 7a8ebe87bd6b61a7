// Motion vectors of the neighbourhood, from which a macroblock's own are coded.
#ifndef VP8_COMMON_VP8_NEAR_VECTORS_H_
#define VP8_COMMON_VP8_NEAR_VECTORS_H_

#include <cstdint>

#include "vp8/common/vp8_macroblockd.h"
#include "vp8/common/vp8_modes.h"

namespace OrvanRTC {

// Searches the macroblocks above, to the left and above-left. The counts choose the probabilities
// of the modes; nothing is clamped.
void vp8_find_near_mvs(const vp8_macroblockd* xd, const vp8_mode_info* here, vp8_mv* nearest,
                       vp8_mv* near, vp8_mv* best, int counts[4], vp8_reference_frame reference,
                       const bool sign_bias[VP8_REFERENCE_FRAMES]);
void vp8_mv_ref_probs(uint8_t probs[4], const int counts[4]);

// To 16 pixels beyond the frame.
void vp8_clamp_mv_to_umv_border(vp8_mv* mv, const vp8_macroblockd* xd);

// The context of a sub-vector's mode.
int vp8_mv_cont(vp8_mv left, vp8_mv above);
// The vectors left of and above a 4x4 block, from this macroblock or a neighbour.
vp8_mv vp8_left_block_mv(const vp8_mode_info* here, int block);
vp8_mv vp8_above_block_mv(const vp8_mode_info* here, int block, int mode_info_stride);
// The same for sub-block intra modes.
vp8_sub_block_mode vp8_left_block_mode(const vp8_mode_info* here, int block);
vp8_sub_block_mode vp8_above_block_mode(const vp8_mode_info* here, int block, int mode_info_stride);

}  // namespace OrvanRTC

#endif  // VP8_COMMON_VP8_NEAR_VECTORS_H_
