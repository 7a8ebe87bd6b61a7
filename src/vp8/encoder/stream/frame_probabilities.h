// Probabilities that frames carry: which ones fit the frame, what they save, and what modes and
// references cost with them.
#ifndef VP8_ENCODER_STREAM_FRAME_PROBABILITIES_H_
#define VP8_ENCODER_STREAM_FRAME_PROBABILITIES_H_

#include <cstdint>

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

// Bits that new probabilities will save. Finds the token probabilities of the frame.
int vp8_estimate_entropy_savings(vp8_comp* cpi);
// Writes those that are worth it.
void vp8_write_coef_prob_updates(vp8_comp* cpi, vp8_boolean_encoder* bc);
void vp8_write_intra_mode_prob_updates(vp8_comp* cpi, vp8_boolean_encoder* bc);

// From the statistics of the frame.
void vp8_ref_frame_counts_to_probs(vp8_comp* cpi);
// 1/256 bit
void vp8_calc_ref_frame_costs(int32_t costs[VP8_REFERENCE_FRAMES], int prob_intra, int prob_last,
                              int prob_golden);
// Of all modes, for the frame's context. Part of the frame's rate-distortion constants.
void vp8_init_mode_costs(vp8_comp* cpi);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_STREAM_FRAME_PROBABILITIES_H_
