// Chooses how each macroblock is predicted.
#ifndef VP8_ENCODER_SEARCH_MODE_DECISION_H_
#define VP8_ENCODER_SEARCH_MODE_DECISION_H_

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

// Once a frame. `q` is the luma DC step of the base quantiser index.
void vp8_initialize_rd_consts(vp8_comp* cpi, vp8_macroblock* x, int q);
void vp8_initialize_me_consts(vp8_comp* cpi, int q_index);
// For settings of cpu_used from 0 on: follows the time that frames take.
void vp8_auto_select_speed(vp8_comp* cpi);

// These set the macroblock's mode info and answer the rate in 1/256 bit. The offsets are those of
// the macroblock in its frame buffers.
int vp8_pick_intra_mode(vp8_comp* cpi, vp8_macroblock* x);
int vp8_pick_inter_mode(vp8_comp* cpi, vp8_macroblock* x, int recon_y_offset, int recon_uv_offset,
                        int mb_row, int mb_col);
int vp8_rd_pick_intra_mode(vp8_comp* cpi, vp8_macroblock* x);
int vp8_rd_pick_inter_mode(vp8_comp* cpi, vp8_macroblock* x, int recon_y_offset,
                           int recon_uv_offset, int mb_row, int mb_col);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_SEARCH_MODE_DECISION_H_
