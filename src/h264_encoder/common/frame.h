// Pictures: the caller's, and the encoder's frames with their planes, vectors and costs.
#ifndef H264_ENCODER_COMMON_FRAME_H_
#define H264_ENCODER_COMMON_FRAME_H_

#include <cstdint>

#include "h264_encoder/common/param.h"
#include "h264_encoder/kernels/mc.h"

namespace OrvanRTC {

// Border around each plane, in samples and rows; interleaved chroma has half the rows.
constexpr int PADH = 32;
constexpr int PADV = 32;

constexpr int H264_BFRAME_MAX = 16;
constexpr int H264_DISTANCES = H264_BFRAME_MAX + 2;
constexpr int H264_LOOKAHEAD_MAX = 250;  // pictures

struct h264_image_t {
  int32_t i_csp;
  int32_t i_plane;
  int32_t i_stride[4];  // bytes
  uint8_t* plane[4];    // An input picture is only read.
};

// What a caller knows about the macroblocks of a picture, and how well it came out.
struct h264_image_properties_t {
  // Added to the QP of each macroblock, row by row. Released as soon as the picture is taken in.
  const float* quant_offsets;
  void (*quant_offsets_free)(void* offsets);
  // With analyse.b_mb_info: a byte of H264_MBINFO_ flags for each macroblock. The encoder may clear
  // some; released when the picture is coded.
  uint8_t* mb_info;
  void (*mb_info_free)(void* info);
  // Output, when asked for: dB (100 for a perfect copy), and 1 for a perfect copy.
  double f_psnr_avg;
  double f_psnr[3];
  double f_ssim;
  double f_crf_avg;  // the constant quality that would have given this quantiser
};
constexpr uint8_t H264_MBINFO_CONSTANT = 1;  // as in the picture before

// When the picture enters and leaves the buffers of an ideal decoder, in seconds.
struct h264_hrd_times_t {
  double cpb_initial_arrival_time;
  double cpb_final_arrival_time;
  double cpb_removal_time;
  double dpb_output_time;
};

struct h264_sei_payload_t {
  int32_t payload_size;
  int32_t payload_type;
  uint8_t* payload;
};

// Messages of the caller's own. Each payload and then the array go to sei_free, if there is one.
struct h264_sei_t {
  int32_t num_payloads;
  h264_sei_payload_t* payloads;
  void (*sei_free)(void* block);
};

// What the caller hands in, and what comes out beside the stream.
struct h264_picture_t {
  int32_t i_type;
  int32_t i_qpplus1;  // 0: rate control decides
  int32_t i_pic_struct;
  int32_t b_keyframe;  // output only
  int64_t i_pts;
  int64_t i_dts;
  const h264_param_t* param;  // Settings from this picture on; released by its param_free.
  h264_image_t img;           // Output: the reconstruction, valid until the next picture.
  h264_image_properties_t prop;
  h264_hrd_times_t hrd_timing;  // Output, with i_nal_hrd.
  h264_sei_t extra_sei;
  void* opaque;
};

struct h264_frame_t {
  uint8_t* base;     // The one block that holds all tables of this frame, and its planes unless
  uint8_t* samples;  // they have one of their own, which may be missing.

  int32_t i_poc;
  int32_t i_type;
  int32_t i_forced_type;  // as the caller wants it
  int32_t i_qpplus1;
  int64_t i_pts;
  int64_t i_dts;
  int64_t i_reordered_pts;
  // When it is shown and decoded, in fields (ticks of the sequence parameter set).
  int64_t i_duration;
  int64_t i_field_cnt;         // fields shown before it
  int64_t i_cpb_duration;      // until the next picture is decoded
  int64_t i_cpb_delay;         // from the first picture to decoding this one
  int64_t i_dpb_output_delay;  // from decoding to showing
  float f_duration;            // seconds
  int32_t i_frame;             // number of the input picture; acknowledgements name it
  int32_t i_frame_num;
  int32_t b_kept_as_ref;
  int32_t i_pic_struct;
  int32_t b_scenecut;  // may begin a new scene; a flash doesn't
  int32_t b_keyframe;
  int32_t i_coded;                // place in the order of coding
  int32_t i_bframes;              // how many B pictures follow it there
  uint8_t b_last_minigop_bframe;  // the last of them
  uint8_t b_fdec;                 // 1: a reconstruction, 0: an input picture
  float f_qp_avg_rc;              // before adaptive quantisation
  float f_qp_avg_aq;

  // Plane 0 is luma, plane 1 holds U and V in turn; with 4:4:4 there are three alike. Sizes are
  // those of whole macroblocks.
  int32_t i_plane;
  int32_t i_stride[3];
  int32_t i_width[3];  // of U and V in turn: in pairs
  int32_t i_lines[3];
  int32_t i_stride_lowres;
  int32_t i_width_lowres;
  int32_t i_lines_lowres;
  uint8_t* plane[3];
  // Luma: full, horizontal, vertical and centre half samples, which may be missing (null).
  uint8_t* filtered[4];
  uint8_t* filtered_chroma[2][4];  // the same of U and V, with 4:4:4
  // With exhaustive search: sums of the 8x8 samples at each place, and of 4x4 where such blocks are
  // searched. Strides and borders are those of luma.
  uint16_t* integral[2];
  uint8_t* lowres[4];  // Half resolution, with the same four.
  uint8_t* buffer_lowres;

  h264_weight_t weight[H264_REF_MAX][3];  // by reference and plane (Y, U, V)
  uint8_t* weighted[H264_REF_MAX];        // luma of each reference as motion search sees it

  // By macroblock, of a reconstruction; list 1 is null without B pictures.
  int8_t* mb_type;
  uint8_t* mb_partition;
  int16_t (*mv[2])[2];              // 16 for each macroblock, rows of the whole picture
  int16_t (*mv16x16)[2];            // entry -1 is zero
  int8_t* ref[2];                   // 4 for each macroblock
  int32_t i_ref[2];                 // how many references it had
  int32_t i_ref_poc[H264_REF_MAX];  // of list 0
  int16_t inv_ref_poc;              // 256 / distance to its first reference

  // Half-resolution analysis of an input picture, by distance to the references: vectors by list
  // and distance - 1, costs by the distances to the reference before and the one behind, [0][0]
  // intra. Only what the number of B pictures needs is allocated.
  int16_t (*lowres_mvs[2][H264_BFRAME_MAX + 1])[2];  // first x 0x7FFF: not searched yet
  int32_t* lowres_mv_costs[2][H264_BFRAME_MAX + 1];
  // Of each macroblock in 14 bits, above them the lists used (1, 2 or both; 0 intra).
  uint16_t* lowres_costs[H264_DISTANCES][H264_DISTANCES];
  int32_t i_cost_est[H264_DISTANCES][H264_DISTANCES];  // -1: not computed, as the next two
  int32_t i_cost_est_aq[H264_DISTANCES][H264_DISTANCES];
  int32_t* i_row_satds[H264_DISTANCES][H264_DISTANCES];
  int32_t i_intra_mbs[H264_DISTANCES];          // cheaper without the reference at this distance
  float f_weighted_cost_delta[H264_DISTANCES];  // what a weight left of the cost; 0: no weight
  int32_t i_satd;
  int32_t* i_row_satd;
  int32_t* i_row_bits;
  float* f_row_qp;
  float* f_row_qscale;
  // By macroblock. What later pictures owe to it (in halves of a cost) lowers the first offset,
  // which references have; other pictures have the second one.
  float* f_qp_offset;
  float* f_qp_offset_aq;
  uint16_t* i_inv_qscale_factor;  // 8.8
  uint16_t* i_propagate_cost;
  int32_t b_intra_calculated;
  uint16_t* i_intra_cost;  // lowres_costs[0][0]
  uint32_t i_pixel_sum[3];
  uint64_t i_pixel_ssd[3];

  // What the buffer gets after this picture, as far as the lookahead knows: types up to
  // H264_TYPE_AUTO, costs, and seconds.
  uint8_t i_planned_type[H264_LOOKAHEAD_MAX + 1];
  int32_t i_planned_satd[H264_LOOKAHEAD_MAX + 1];
  float f_planned_cpb_duration[H264_LOOKAHEAD_MAX + 1];

  int32_t i_reference_count;  // holders; at 0 the frame goes back to its pool

  int32_t b_corrupt;  // never a reference
  void* opaque;
  // The caller's, held for him until the picture is coded.
  const h264_param_t* param;
  h264_sei_t extra_sei;
  uint8_t* mb_info;
  void (*mb_info_free)(void* info);
  int32_t i_pps_written;   // the encoder's, if the parameter sets came with this picture; else 0
  int32_t b_acknowledged;  // the status that the far end reported
  int32_t b_long_term;
  int32_t i_long_term_idx;
  int32_t i_lt_max_count;  // the bound of long-term indices that it signalled, -1 for none
  int32_t b_skip_frame;    // every macroblock is skipped

  uint8_t* effective_qp;  // by macroblock, of a reconstruction; null without analyse.b_mb_info
  // Columns of macroblocks that this picture renews; none when the end lies before the start.
  int32_t i_pir_start_col;
  int32_t i_pir_end_col;
  int32_t i_frames_since_pir;  // since the last renewal began
  h264_hrd_times_t hrd_timing;
};

}  // namespace OrvanRTC

#endif  // H264_ENCODER_COMMON_FRAME_H_
