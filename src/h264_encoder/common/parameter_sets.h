// Sequence and picture parameter sets and the slice header, as the encoder keeps them.
#ifndef H264_ENCODER_COMMON_PARAMETER_SETS_H_
#define H264_ENCODER_COMMON_PARAMETER_SETS_H_

#include <cstdint>

#include "h264_encoder/common/param.h"
#include "h264_encoder/kernels/mc.h"

namespace OrvanRTC {

struct h264_crop_t {
  int32_t i_left;
  int32_t i_right;
  int32_t i_top;
  int32_t i_bottom;
};

// An ideal decoder's buffer. Rate control fills it in.
struct h264_hrd_t {
  int32_t i_bit_rate_scale;
  int32_t i_cpb_size_scale;
  int32_t i_bit_rate_value;
  int32_t i_cpb_size_value;
  int32_t i_bit_rate_unscaled;  // bit/s
  int32_t i_cpb_size_unscaled;  // bits
  int32_t b_cbr_hrd;
  // Bits of the delays that messages tell.
  int32_t i_initial_cpb_removal_delay_length;
  int32_t i_cpb_removal_delay_length;
  int32_t i_dpb_output_delay_length;
};

struct h264_vui_t {
  int32_t b_aspect_ratio_info_present;
  int32_t i_sar_width;
  int32_t i_sar_height;
  int32_t b_overscan_info_present;
  int32_t b_overscan_info;
  int32_t b_signal_type_present;
  int32_t i_vidformat;
  int32_t b_fullrange;
  int32_t b_color_description_present;
  int32_t i_colorprim;
  int32_t i_transfer;
  int32_t i_colmatrix;
  int32_t b_chroma_loc_info_present;
  int32_t i_chroma_loc_top;
  int32_t i_chroma_loc_bottom;
  int32_t b_timing_info_present;
  uint32_t i_num_units_in_tick;
  uint32_t i_time_scale;
  int32_t b_fixed_frame_rate;
  int32_t b_nal_hrd_parameters_present;
  h264_hrd_t hrd;
  int32_t b_pic_struct_present;
  int32_t b_bitstream_restriction;
  int32_t b_motion_vectors_over_pic_boundaries;
  int32_t i_max_bytes_per_pic_denom;
  int32_t i_max_bits_per_mb_denom;
  int32_t i_log2_max_mv_length_horizontal;
  int32_t i_log2_max_mv_length_vertical;
  int32_t i_num_reorder_frames;
  int32_t i_max_dec_frame_buffering;
};

struct h264_sps_t {
  int32_t i_id;
  int32_t i_profile_idc;
  int32_t i_level_idc;
  int32_t b_constraint_set0;
  int32_t b_constraint_set1;
  int32_t b_constraint_set2;
  int32_t b_constraint_set3;
  int32_t i_log2_max_frame_num;
  int32_t i_poc_type;
  int32_t i_log2_max_poc_lsb;
  int32_t i_num_ref_frames;
  int32_t b_gaps_in_frame_num_value_allowed;
  int32_t i_mb_width;
  int32_t i_mb_height;
  int32_t b_frame_mbs_only;
  int32_t b_direct8x8_inference;
  int32_t b_crop;
  h264_crop_t crop;  // luma samples
  int32_t b_vui;
  h264_vui_t vui;
  int32_t b_qpprime_y_zero_transform_bypass;
  int32_t i_chroma_format_idc;
};

// Quantisation lists, for 4x4 and 8x8 blocks alike.
enum h264_cqm_list : int32_t { CQM_4IY = 0, CQM_4PY = 1, CQM_4IC = 2, CQM_4PC = 3 };

struct h264_pps_t {
  int32_t i_id;
  int32_t i_sps_id;
  int32_t b_cabac;
  int32_t b_pic_order;
  int32_t i_num_slice_groups;
  int32_t i_num_ref_idx_l0_default_active;
  int32_t i_num_ref_idx_l1_default_active;
  int32_t b_weighted_pred;
  int32_t b_weighted_bipred;
  int32_t i_pic_init_qp;
  int32_t i_pic_init_qs;
  int32_t i_chroma_qp_index_offset;
  int32_t b_deblocking_filter_control;
  int32_t b_constrained_intra_pred;
  int32_t b_redundant_pic_cnt;
  int32_t b_transform_8x8_mode;
  int32_t i_cqm_preset;
  // Weights of coefficients by h264_cqm_list, in the order in which they lie in a block. Chroma has
  // 8x8 blocks with 4:4:4 only.
  uint8_t scaling4[4][16];
  uint8_t scaling8[4][64];
};

enum h264_slice_type : int32_t { SLICE_TYPE_P = 0, SLICE_TYPE_B = 1, SLICE_TYPE_I = 2 };

struct h264_ref_pic_order_t {
  int32_t idc;  // 0 subtract, 1 add, 2 long-term
  int32_t arg;  // abs_diff_pic_num_minus1
  int32_t i_long_term_pic_num;
};

// Memory-management operations. The encoder's own plans do with 1, 4 and 6.
enum h264_mmco_op : int32_t {
  MMCO_UNMARK_SHORT_TERM = 1,
  MMCO_UNMARK_LONG_TERM = 2,
  MMCO_SHORT_TO_LONG_TERM = 3,
  MMCO_MAX_LONG_TERM_IDX = 4,
  MMCO_UNMARK_ALL = 5,
  MMCO_MARK_CURRENT_LONG_TERM = 6,
};

struct h264_mmco_t {
  int32_t i_difference_of_pic_nums_minus1;
  int32_t i_long_term_idx;
  int32_t i_max_long_term_idx_plus1;
  int32_t i_frame_num;  // of the picture that operations 1 and 3 name; not written
  int32_t i_op;         // h264_mmco_op
};

// The longest plan: a new bound of long-term indices, 16 removals and a mark.
constexpr int H264_MMCO_MAX = 32;

struct h264_slice_header_t {
  const h264_sps_t* sps;
  const h264_pps_t* pps;
  int32_t i_type;
  int32_t i_first_mb;
  int32_t i_pps_id;
  int32_t i_frame_num;
  int32_t i_idr_pic_id;  // -1: no IDR
  int32_t b_long_term_reference;
  int32_t i_poc;
  int32_t b_direct_spatial_mv_pred;
  int32_t b_num_ref_idx_override;
  int32_t i_num_ref_idx_l0_active;
  int32_t i_num_ref_idx_l1_active;
  h264_ref_pic_order_t ref_pic_list_order[2][H264_REF_MAX];
  h264_weight_t weight[H264_REF_MAX][3];  // by reference and plane (Y, U, V)
  int32_t i_mmco_remove_from_end;  // oldest references that go, for pictures that wait to be shown
  int32_t i_mmco_command_count;
  h264_mmco_t mmco[H264_MMCO_MAX];
  int32_t i_cabac_init_idc;
  int32_t i_qp;
  int32_t i_qp_delta;
  int32_t i_disable_deblocking_filter_idc;
  int32_t i_alpha_c0_offset;  // twice the parameter, as the next
  int32_t i_beta_offset;
};

}  // namespace OrvanRTC

#endif  // H264_ENCODER_COMMON_PARAMETER_SETS_H_
