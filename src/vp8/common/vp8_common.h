// The state that a decoder and an encoder have in common, and the pool of their frames.
#ifndef VP8_COMMON_VP8_COMMON_H_
#define VP8_COMMON_VP8_COMMON_H_

#include <cstdint>

#include "vp8/common/vid_error.h"
#include "vp8/common/vp8_loop_filter.h"
#include "vp8/common/vp8_macroblockd.h"
#include "vp8/common/vp8_modes.h"
#include "vp8/common/vp8_postproc.h"
#include "vp8/common/vp8_tables.h"
#include "vp8/common/yv12_buffer.h"

namespace OrvanRTC {

constexpr int kVp8FrameBuffers = 17;

// All probabilities that frames may change, and may give back after themselves.
struct vp8_frame_context {
  uint8_t sub_block_mode_probs[9];
  uint8_t luma_mode_probs[4];
  uint8_t chroma_mode_probs[3];
  uint8_t sub_vector_probs[3];  // for the encoder's costs; streams use kVp8SubVectorProbs
  vp8_token_probs token_probs;
  uint8_t vector_probs[2][kVp8VectorProbs];  // row component, column component
};

struct vp8_common {
  vid_internal_error_info error;

  int32_t width, height;  // visible
  int32_t horizontal_scale, vertical_scale;
  int32_t mb_rows, mb_cols, mb_count;

  // The frame being coded.
  vp8_frame_type frame_type;
  vp8_frame_type last_frame_type;
  bool show_frame;
  int32_t version;     // 0..3
  int32_t clamp_type;  // 0 = samples need clamping; never read
  bool use_bilinear_filter;
  bool full_pixel;      // chroma vectors are whole
  bool no_loop_filter;  // as the version says; frames carry their own level
  bool mb_no_coeff_skip;
  int32_t log2_token_partitions;
  uint32_t frame_count;  // shown so far

  int32_t base_qindex;  // 0..127
  int32_t y1_dc_delta_q, y2_dc_delta_q, y2_ac_delta_q, uv_dc_delta_q, uv_ac_delta_q;
  // Steps by quantiser index: DC, AC.
  int16_t y1_dequant[128][2];
  int16_t y2_dequant[128][2];
  int16_t uv_dequant[128][2];

  vp8_filter_type filter_type;
  int32_t filter_level;          // 0..63
  int32_t sharpness_level;       // 0..7
  int32_t last_sharpness_level;  // that the limits were made for
  vp8_loop_filter_info_n lf_info;

  bool refresh_last_frame, refresh_golden_frame, refresh_alt_ref_frame, refresh_entropy_probs;
  int32_t copy_buffer_to_gf;   // 1 LAST, 2 ALTREF
  int32_t copy_buffer_to_arf;  // 1 LAST, 2 GOLDEN
  bool ref_frame_sign_bias[VP8_REFERENCE_FRAMES];

  vp8_frame_context fc;        // in use
  vp8_frame_context saved_fc;  // comes back after a frame with refresh_entropy_probs 0

  // The pool. A buffer whose count is 0 may be overwritten.
  yv12_buffer_config yv12_fb[kVp8FrameBuffers];
  int32_t fb_idx_ref_cnt[kVp8FrameBuffers];
  int32_t new_fb_idx, lst_fb_idx, gld_fb_idx, alt_fb_idx;
  yv12_buffer_config* frame_to_show;
  yv12_buffer_config temp_scale_frame;  // the encoder's, 16 rows

  // (mb_rows + 1) rows of mode_info_stride; the first macroblock stands one row and one column in.
  vp8_mode_info* mode_info_alloc;
  vp8_mode_info* mode_info;
  int32_t mode_info_stride;
  vp8_entropy_context* above_context;  // by macroblock column
  vp8_entropy_context left_context;

  // Of the frame-id mode, in which frames name the earlier frames that they build on.
  bool frame_id_mode;
  int32_t frame_id;  // 28 bits in the stream
  int32_t key_frame_id;
  int32_t ref2_frame_id;  // the oldest frame that the sender may still refer to
  int32_t last_ref_frame_id;
  // The encoder's share of it.
  bool resize_inter_frames;  // inter frames carry the start code and the size
  int32_t reference_mode;    // 1 = the caller chooses the ids
  bool non_reference;
  int32_t unacknowledged_limit, unacknowledged_count;
  int32_t ack_count;
  int32_t acked_frame_ids[16];
  int32_t drop_count;
  int32_t reference_kind;

  yv12_buffer_config post_proc_buffer;  // the output
  yv12_buffer_config mfqe_buffer;       // the output before it
  bool mfqe_buffer_allocated;
  uint8_t* pp_limits_buffer;
  vp8_postproc_state postproc_state;

  int32_t processor_core_count;  // at least 1
};

// For a record of zeros.
void vp8_create_common(vp8_common* cm);
void vp8_remove_common(vp8_common* cm);
// Sets the filters and the precision of vectors from the version.
void vp8_setup_version(vp8_common* cm);
void vp8_default_coef_probs(vp8_common* cm);
void vp8_init_mbmode_probs(vp8_common* cm);
void vp8_default_bmode_probs(uint8_t probs[9]);

// False for larger pictures than anybody sends: a few bytes of a peer can ask for gigabytes.
bool vp8_frame_buffers_fit(int width, int height);
// 0, or 1 with an empty pool.
int vp8_alloc_frame_buffers(vp8_common* cm, int width, int height);
// New, blank frames that keep the ids, flags, counts and roles of the old ones.
int vp8_alloc_frame_buffers_keep(vp8_common* cm, int width, int height);
void vp8_dealloc_frame_buffers(vp8_common* cm);
inline bool vp8_has_frame_buffers(const vp8_common* cm) { return cm->mode_info_alloc != nullptr; }

// The lowest free buffer, now held once; -1 when all are held.
int get_free_fb(vp8_common* cm);
void ref_cnt_fb(int32_t* counts, int32_t* idx, int new_idx);
// Gives the new frame its roles, as a decoder does after each frame. -1 for a copy flag that does
// not exist.
int swap_frame_buffers(vp8_common* cm);

}  // namespace OrvanRTC

#endif  // VP8_COMMON_VP8_COMMON_H_
