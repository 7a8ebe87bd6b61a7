// Quantiser set-up of frames and macroblocks.
#ifndef VP8_ENCODER_MACROBLOCK_QUANTIZE_H_
#define VP8_ENCODER_MACROBLOCK_QUANTIZE_H_

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

// For all quantiser indices, with the frame's deltas.
void vp8_init_quantizer_tables(vp8_comp* cpi);
// The frame's quantiser index, at most ten steps from that of the frame before. Only a call's key
// frames on narrow ways become coarser at once, and those of the standard mode finer.
void vp8_set_quantizer(vp8_comp* cpi, int q);

void vp8_frame_init_quantizer(vp8_comp* cpi);
// Points the blocks at the tables of the macroblock's index, which its segment may change.
void vp8_mb_init_quantizer(const vp8_comp* cpi, vp8_macroblock* x, bool ok_to_skip);
// After a change of what widens the zero bins.
void vp8_update_zbin_extra(const vp8_comp* cpi, vp8_macroblock* x);

// How much wider they are for a mode whose residual is mostly noise.
int vp8_zbin_boost_of(const vp8_comp* cpi, const vp8_mode_info& info);

// A second-order block that changes hardly any sample is left out.
void vp8_quantize_mb(vp8_macroblock* x);
void vp8_quantize_mby(vp8_macroblock* x);
void vp8_quantize_mbuv(vp8_macroblock* x);
void vp8_drop_small_second_order(vp8_blockd* block);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_MACROBLOCK_QUANTIZE_H_
