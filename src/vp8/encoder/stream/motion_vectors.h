// Motion vectors in the stream: the vectors that they are coded from, their costs, and the
// probabilities of their parts.
#ifndef VP8_ENCODER_STREAM_MOTION_VECTORS_H_
#define VP8_ENCODER_STREAM_MOTION_VECTORS_H_

#include <cstdint>

#include "vp8/common/vp8_modes.h"
#include "vp8/common/vp8_tables.h"
#include "vp8/encoder/stream/boolean_encoder.h"

namespace OrvanRTC {

struct vp8_comp;
struct vp8_cost_tables;
struct vp8_macroblockd;

// Fills [sign bias][NEARESTMV and NEARMV] and best[sign bias], clamped to 16 pixels beyond the
// frame. Answers the sign bias of `reference`, whose set is the one found; the other is negated.
bool vp8_find_near_mvs_bias(const vp8_macroblockd* xd, const vp8_mode_info* here,
                            vp8_mv vectors[2][VP8_MODES], vp8_mv best[2], int counts[4],
                            vp8_reference_frame reference,
                            const bool sign_bias[VP8_REFERENCE_FRAMES]);

void vp8_write_mv(vp8_boolean_encoder* bc, vp8_mv difference,
                  const uint8_t contexts[2][kVp8VectorProbs]);
// Renews those of the frame and their costs.
void vp8_write_mv_probs(vp8_comp* cpi, vp8_boolean_encoder* bc);

void vp8_build_mv_cost_table(vp8_cost_tables* costs, const uint8_t contexts[2][kVp8VectorProbs],
                             bool rows, bool columns);
// For whole-sample searches; once for a compressor.
void vp8_init_mv_sad_costs(vp8_cost_tables* costs);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_STREAM_MOTION_VECTORS_H_
