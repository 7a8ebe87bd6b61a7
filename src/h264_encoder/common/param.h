// Every setting of one encoder, and the run-time state of the usage modes in its extension block.
#ifndef H264_ENCODER_COMMON_PARAM_H_
#define H264_ENCODER_COMMON_PARAM_H_

#include <cstddef>
#include <cstdint>

#include "h264_encoder/h264enc.h"

namespace OrvanRTC {

struct h264_t;

constexpr int QP_MAX = 69;       // inside the encoder; above 51 only lambdas and denoising change
constexpr int QP_MAX_SPEC = 51;  // in the stream
constexpr int H264_REF_MAX = 16;
constexpr int H264_REF1_MAX = 2;  // that follow a B picture
constexpr int H264_KEYINT_INFINITE = 1 << 30;

// Colour spaces of input pictures, with flags above the low byte.
enum h264_csp : int32_t {
  H264_CSP_I420 = 1,
  H264_CSP_YV12 = 2,
  H264_CSP_NV12 = 3,
  H264_CSP_NV21 = 4,
  H264_CSP_I422 = 5,
  H264_CSP_YV16 = 6,
  H264_CSP_NV16 = 7,
  H264_CSP_V210 = 8,
  H264_CSP_I444 = 9,
  H264_CSP_YV24 = 10,
  H264_CSP_BGR = 11,
  H264_CSP_BGRA = 12,
  H264_CSP_RGB = 13,
  H264_CSP_MASK = 0xff,
  H264_CSP_VFLIP = 0x1000,
  H264_CSP_HIGH_DEPTH = 0x2000,
};

// How chroma is sampled, as the stream numbers it; 0 for what is no colour space.
enum h264_chroma_format : int32_t { CHROMA_420 = 1, CHROMA_422 = 2, CHROMA_444 = 3 };
constexpr int h264_chroma_format_of(int csp) {
  if (csp < H264_CSP_I420 || csp > H264_CSP_RGB) return 0;
  return csp < H264_CSP_I422 ? CHROMA_420 : csp < H264_CSP_I444 ? CHROMA_422 : CHROMA_444;
}
constexpr bool h264_is_rgb(int csp) { return csp >= H264_CSP_BGR && csp <= H264_CSP_RGB; }

// Frame types; also what a caller forces.
enum h264_frame_type : int32_t {
  H264_TYPE_AUTO = 0,
  H264_TYPE_IDR = 1,
  H264_TYPE_I = 2,
  H264_TYPE_P = 3,
  H264_TYPE_BREF = 4,
  H264_TYPE_B = 5,
  H264_TYPE_KEYFRAME = 6,
};
constexpr bool h264_is_intra_type(int type) {
  return type == H264_TYPE_IDR || type == H264_TYPE_I || type == H264_TYPE_KEYFRAME;
}

constexpr bool h264_is_b_type(int type) { return type == H264_TYPE_B || type == H264_TYPE_BREF; }

enum h264_b_adapt : int32_t {
  H264_B_ADAPT_NONE = 0,
  H264_B_ADAPT_FAST = 1,
  H264_B_ADAPT_TRELLIS = 2,
};
enum h264_b_pyramid : int32_t {
  H264_B_PYRAMID_NONE = 0,
  H264_B_PYRAMID_STRICT = 1,
  H264_B_PYRAMID_NORMAL = 2,
};
enum h264_nal_hrd : int32_t { H264_NAL_HRD_NONE = 0, H264_NAL_HRD_VBR = 1, H264_NAL_HRD_CBR = 2 };
enum h264_rc_method : int32_t { H264_RC_CQP = 0, H264_RC_CRF = 1, H264_RC_ABR = 2 };
enum h264_me_method : int32_t {
  H264_ME_DIA = 0,
  H264_ME_HEX = 1,
  H264_ME_UMH = 2,
  H264_ME_ESA = 3,
  H264_ME_TESA = 4,
};
constexpr int32_t H264_WEIGHTED_SMART = 2;  // references may stand in the list with several weights
enum h264_direct_mode : int32_t {
  H264_DIRECT_NONE = 0,
  H264_DIRECT_SPATIAL = 1,
  H264_DIRECT_TEMPORAL = 2,
  H264_DIRECT_AUTO = 3,
};
enum h264_cqm_preset : int32_t { H264_CQM_FLAT = 0, H264_CQM_JVT = 1, H264_CQM_CUSTOM = 2 };
enum h264_aq_mode : int32_t {
  H264_AQ_NONE = 0,
  H264_AQ_VARIANCE = 1,
  H264_AQ_AUTOVARIANCE = 2,
  H264_AQ_AUTOVARIANCE_BIASED = 3,
};

// Of i_weighted_pred: nothing is weighted, but what weights would save is known.
constexpr int H264_WEIGHTP_FAKE = -1;

// Flags of analyse.intra and analyse.inter.
constexpr uint32_t H264_ANALYSE_I4x4 = 0x1;
constexpr uint32_t H264_ANALYSE_I8x8 = 0x2;
constexpr uint32_t H264_ANALYSE_PSUB16x16 = 0x10;  // 16x8, 8x16, 8x8
constexpr uint32_t H264_ANALYSE_PSUB8x8 = 0x20;    // 8x4, 4x8, 4x4
constexpr uint32_t H264_ANALYSE_BSUB16x16 = 0x100;

struct h264_acknowledgement_t {
  int32_t i_frame_id;
  int32_t i_status;  // 0: not decoded
};

struct h264_lt_history_t {
  int32_t i_frame_id;
  int32_t i_lt_count;
};

struct h264_gate_entry_t {
  uint32_t i_time_ms;    // 0: empty
  uint32_t i_credit_ms;  // the target interval of a picture let through, 0 of a dropped one
};

// Settings and state of what this encoder has beyond plain H.264.
struct h264_param_ext_t {
  h264enc_settings_t settings;
  int32_t b_force_keyframe;
  int32_t i_numsmallp;
  int32_t i_ref_frame_id;  // i_frame of the first list-0 reference, -1 for an I picture
  int32_t b_ext_skip;
  int32_t b_sync_frame;      // this picture predicts from the nearest acknowledged one
  int32_t i_syncinterval;    // pictures from one of those to the next
  int32_t i_sync_count;      // pictures since the last of them
  int32_t i_max_ref0;        // references of a call's picture: 1, as h264_max_references has it
  int32_t i_bcmltnum;        // long-term references at most
  int32_t i_st_window;       // as many pictures back a short-term reference may lie
  int32_t i_lt_count_max;    // long-term indices in use, as the far end is told
  int32_t i_bcmltinterval;   // pictures from one long-term reference to the next
  int32_t i_lt_frame_count;  // pictures since the last one
  int32_t i_lt_next_idx;     // of the next one; counts down
  int32_t b_lt_mark;         // this picture becomes one
  int32_t i_lt_spacing;      // least number of long-term indices: 2, 4 or 8
  int32_t i_delay_class;     // of acknowledgements: 1 (up to 8 pictures), 2 (up to 24), 4
  int32_t i_prev_type;
  int32_t i_key_period_start;  // i_frame of the last I picture; older acknowledgements don't count
  int32_t i_ack_count;
  h264_acknowledgement_t ack[32];
  float f_fps_cap;
  float f_fps_min;
  float f_fps_max;
  float f_fps_target;
  float f_fps_measured;
  int32_t i_qp_hist[8];  // newest first
  float f_qp_smooth;
  float f_bitrate_smooth_fast;  // kbit/s, as the next
  float f_bitrate_smooth_slow;
  int32_t i_suggestion_pending;
  int32_t i_frames_since_intra;
  int32_t i_skip_count;
  h264_gate_entry_t gate_hist[72];  // newest first
  int32_t i_ack_lt_frame;
  int32_t i_ack_lt_count;
  h264_lt_history_t lt_history[100];  // by picture number modulo 100
};

struct h264_nal_t;
struct h264_param_t;

// Pictures that are coded in another way than the rest. The last zone that has a picture counts.
struct h264_zone_t {
  int32_t i_start;  // i_frame of the first and the last one
  int32_t i_end;
  int32_t b_force_qp;
  int32_t i_qp;
  float f_bitrate_factor;     // without b_force_qp
  const h264_param_t* param;  // null: settings as everywhere
};

struct h264_param_vui_t {
  int32_t i_sar_height;
  int32_t i_sar_width;
  int32_t i_overscan;  // 0 undefined, 1 no overscan, 2 overscan
  int32_t i_vidformat;
  int32_t b_fullrange;  // -1: from the input
  int32_t i_colorprim;
  int32_t i_transfer;
  int32_t i_colmatrix;  // -1: from the input
  int32_t i_chroma_loc;
};

struct h264_param_analyse_t {
  uint32_t intra;  // H264_ANALYSE_ flags in I pictures
  uint32_t inter;  // and in all others
  int32_t b_transform_8x8;
  int32_t i_weighted_pred;  // 0 off, 1 simple, 2 smart
  int32_t b_weighted_bipred;
  int32_t i_direct_mv_pred;  // h264_direct_mode
  int32_t i_chroma_qp_offset;
  int32_t i_me_method;
  int32_t i_me_range;
  int32_t i_mv_range;  // -1: from the level
  int32_t i_mv_range_thread;
  int32_t i_subpel_refine;
  int32_t b_chroma_me;
  int32_t b_mixed_references;
  int32_t i_trellis;
  int32_t b_fast_pskip;
  int32_t b_dct_decimate;
  int32_t i_noise_reduction;
  float f_psy_rd;
  float f_psy_trellis;
  int32_t b_psy;
  int32_t b_mb_info;
  int32_t b_mb_info_update;
  int32_t i_luma_deadzone[2];  // inter, intra
  int32_t b_psnr;
  int32_t b_ssim;
};

struct h264_param_rc_t {
  int32_t i_rc_method;
  int32_t i_qp_constant;
  int32_t i_qp_min;
  int32_t i_qp_max;
  int32_t i_qp_step;
  int32_t i_bitrate;  // kbit/s
  float f_rf_constant;
  float f_rf_constant_max;
  float f_rate_tolerance;
  int32_t i_vbv_max_bitrate;  // kbit/s
  int32_t i_vbv_buffer_size;  // kbit
  float f_vbv_buffer_init;    // share of the buffer; above 1: kbit
  float f_ip_factor;
  float f_pb_factor;
  int32_t b_filler;
  int32_t i_aq_mode;
  float f_aq_strength;
  int32_t b_mb_tree;
  int32_t i_lookahead;
  int32_t b_stat_write;
  const char* psz_stat_out;
  int32_t b_stat_read;
  const char* psz_stat_in;
  float f_qcompress;
  float f_qblur;
  float f_complexity_blur;
  const h264_zone_t* zones;
  int32_t i_zones;
  const char* psz_zones;  // "START,END,q=QP/START,END,b=FACTOR,OPTION=VALUE,..."
};

struct h264_crop_rect_t {
  uint32_t i_left;
  uint32_t i_top;
  uint32_t i_right;
  uint32_t i_bottom;
};

struct h264_param_t {
  uint32_t cpu;  // flag word of h264_cpu_detect
  int32_t i_threads;
  int32_t i_lookahead_threads;
  int32_t b_sliced_threads;
  int32_t b_deterministic;
  int32_t b_cpu_independent;
  int32_t i_sync_lookahead;
  int32_t i_width;
  int32_t i_height;
  int32_t i_csp;
  int32_t i_level_idc;  // -1: the lowest that fits
  int32_t i_frame_total;
  int32_t i_nal_hrd;
  h264_param_ext_t ext;
  h264_param_vui_t vui;

  int32_t i_frame_reference;
  int32_t i_dpb_size;
  int32_t i_keyint_max;
  int32_t i_keyint_min;
  int32_t i_scenecut_threshold;
  int32_t b_intra_refresh;
  int32_t i_bframe;
  int32_t i_bframe_adaptive;
  int32_t i_bframe_bias;
  int32_t i_bframe_pyramid;
  int32_t b_open_gop;
  int32_t b_bluray_compat;
  int32_t i_avcintra_class;
  int32_t b_deblocking_filter;
  int32_t i_deblocking_filter_alphac0;  // -6..6
  int32_t i_deblocking_filter_beta;
  int32_t b_cabac;
  int32_t i_cabac_init_idc;
  int32_t b_interlaced;
  int32_t b_constrained_intra;
  int32_t i_cqm_preset;
  const char* psz_cqm_file;
  uint8_t cqm_4iy[16];
  uint8_t cqm_4py[16];
  uint8_t cqm_4ic[16];
  uint8_t cqm_4pc[16];
  uint8_t cqm_8iy[64];
  uint8_t cqm_8py[64];
  uint8_t cqm_8ic[64];
  uint8_t cqm_8pc[64];
  int32_t i_log_level;   // Nothing is logged; below 2 nothing is measured either.
  int32_t b_full_recon;  // also pictures that are no references come out as a decoder shows them
  const char* psz_dump_yuv;

  h264_param_analyse_t analyse;
  h264_param_rc_t rc;

  h264_crop_rect_t crop_rect;
  int32_t i_frame_packing;
  int32_t b_aud;
  int32_t b_repeat_headers;
  int32_t b_annexb;
  int32_t i_sps_id;
  int32_t b_vfr_input;
  int32_t b_pulldown;
  uint32_t i_fps_num;
  uint32_t i_fps_den;
  uint32_t i_timebase_num;
  uint32_t i_timebase_den;
  int32_t b_tff;
  int32_t b_pic_struct;
  int32_t b_fake_interlaced;
  int32_t b_stitchable;
  int32_t i_slice_max_size;
  int32_t i_slice_max_mbs;
  int32_t i_slice_min_mbs;
  int32_t i_slice_count;
  int32_t i_slice_count_max;
  // Releases the caller's record once it has been copied.
  void (*param_free)(void* param);
  // Gets each unit as soon as it is written, raw, with the picture's `opaque`; h264_nal_encode
  // makes of it what is sent. Nothing else does then.
  void (*nalu_process)(h264_t* h, h264_nal_t* nal, void* opaque);
  int32_t i_usage;  // H264EncUsage, or 0 for none of its rules
};

void h264_param_default(h264_param_t* param);

// How many references a picture may have in a list, at most.
int h264_max_references(const h264_param_t& param, int list);

// Blocks that kernels may read and write: 64-byte aligned. Null when memory is short or size is 0;
// released by aligned_free.
void* h264_malloc(size_t size);

void h264_reduce_fraction(uint32_t* n, uint32_t* d);
void h264_reduce_fraction64(uint64_t* n, uint64_t* d);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_COMMON_PARAM_H_
