// Decides how many bits a frame gets, whether it is dropped, and with which quantiser it is coded.
// Quantisers are indices, 0..127.
#ifndef VP8_ENCODER_CONTROL_RATE_CONTROL_H_
#define VP8_ENCODER_CONTROL_RATE_CONTROL_H_

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

// Sets the frame's target. False: drop the frame.
bool vp8_pick_frame_size(vp8_comp* cpi);
void vp8_calc_iframe_target_size(vp8_comp* cpi);
void vp8_calc_pframe_target_size(vp8_comp* cpi);
// Drops some of the frames while the receiver's buffer runs low. True: this one.
bool vp8_drop_by_decimation(vp8_comp* cpi);

void vp8_set_q_bounds(vp8_comp* cpi);
// Also sets the zero-bin over-quantisation.
int vp8_regulate_q(vp8_comp* cpi, int target_bits);
void vp8_compute_frame_size_bounds(const vp8_comp* cpi, int* under_limit, int* over_limit);
int vp8_estimate_bits_at_q(vp8_frame_type kind, int q, int macroblocks, double factor);

// In the standard mode: whether the frame just coded took so much that it must show another scene,
// and a key frame in its place would serve all that follow.
bool vp8_shows_new_scene(vp8_comp* cpi);
// What that frame took says how fine the key frame can be; earlier scenes don't.
void vp8_begin_new_scene(vp8_comp* cpi);
// After a frame far above its limit the next ones may be coarser at once. True: so it is.
bool vp8_relax_active_worst_quality(vp8_comp* cpi, int over_limit);
// Damping 0 (least) to 2.
void vp8_update_rate_correction_factors(vp8_comp* cpi, int damping);
// The buffer model and the averages, after a frame. `taken_back`: it will not be sent.
void vp8_account_for_frame(vp8_comp* cpi, bool taken_back);

void vp8_setup_key_frame(vp8_comp* cpi);
void vp8_adjust_key_frame_context(vp8_comp* cpi);
int vp8_estimate_keyframe_frequency(vp8_comp* cpi);

// GOLDEN frames are good frames that many others build on.
void vp8_decide_golden_frame(vp8_comp* cpi);
void vp8_calc_gf_params(vp8_comp* cpi);
void vp8_update_gf_useage_maps(vp8_comp* cpi);
void vp8_update_golden_frame_stats(vp8_comp* cpi);
void vp8_update_alt_ref_frame_stats(vp8_comp* cpi);

// The frame is a reference that gets bits of its own.
inline bool vp8_is_golden_or_alt_ref(const vp8_comp* cpi) {
  return cpi->config.number_of_layers == 1 &&
         (cpi->common.refresh_golden_frame || cpi->common.refresh_alt_ref_frame);
}

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_CONTROL_RATE_CONTROL_H_
