// The encoder context: everything that one open encoder owns.
#ifndef H264_ENCODER_COMMON_ENCODER_H_
#define H264_ENCODER_COMMON_ENCODER_H_

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "h264_encoder/common/bitstream.h"
#include "h264_encoder/common/frame.h"
#include "h264_encoder/common/macroblock.h"
#include "h264_encoder/common/param.h"
#include "h264_encoder/common/parameter_sets.h"
#include "h264_encoder/kernels/cabac.h"
#include "h264_encoder/kernels/dct.h"
#include "h264_encoder/kernels/deblock.h"
#include "h264_encoder/kernels/mc.h"
#include "h264_encoder/kernels/nal_escape.h"
#include "h264_encoder/kernels/pixel.h"
#include "h264_encoder/kernels/predict.h"
#include "h264_encoder/kernels/quant.h"
#include "h264_encoder/kernels/zigzag.h"

namespace OrvanRTC {

struct h264_ratecontrol_t;
struct h264_lookahead_t;
struct h264_passes_t;
struct h264_zones_t;

constexpr int COST_MAX = 1 << 28;

// Lists of frames end with null. All that wait may be unused at once.
constexpr int H264_UNUSED_FRAMES = H264_LOOKAHEAD_MAX + H264_BFRAME_MAX + 8;

// Kinds of residual blocks, as the standard numbers them (ctxBlockCat).
enum h264_block_category : int32_t {
  DCT_LUMA_DC = 0,
  DCT_LUMA_AC = 1,
  DCT_LUMA_4x4 = 2,
  DCT_CHROMA_DC = 3,
  DCT_CHROMA_AC = 4,
  DCT_LUMA_8x8 = 5,
  // Of U and V that are coded like luma, in the same order: DC, AC, 4x4, 8x8.
  DCT_U_DC = 6,
  DCT_V_DC = 10,
  H264_BLOCK_CATEGORIES = 14,
};
// A luma category, for plane 0, 1 or 2.
constexpr int h264_plane_category(int category, int plane) {
  if (plane == 0) return category;
  return (plane == 1 ? DCT_U_DC : DCT_V_DC) + (category == DCT_LUMA_8x8 ? 3 : category);
}

// Noise-reduction categories.
enum h264_nr_category : int32_t {
  NR_LUMA_4x4 = 0,
  NR_LUMA_8x8 = 1,
  NR_CHROMA_4x4 = 2,
  NR_CHROMA_8x8 = 3,
  H264_NR_CATEGORIES = 4,
};

struct h264_output_t {
  int32_t i_nal;
  int32_t i_nals_allocated;
  h264_nal_t* nal;
  size_t i_bitstream;  // bytes at p_bitstream, the raw payloads
  uint8_t* p_bitstream;
  bs_t bs;
  int32_t i_skip_run;  // Skipped macroblocks that variable-length codes have yet to tell.
};

constexpr int H264_PTS_KEPT = 512;  // more than may wait

struct h264_frames_t {
  h264_frame_t* unused[2][H264_UNUSED_FRAMES + 1];  // by b_fdec
  h264_frame_t* reference[H264_REF_MAX + 2];        // long-term by index, then the oldest first
  int32_t i_last_idr;                               // i_frame of it
  int32_t i_poc_last_open_gop;  // of the last picture, if its group is open; otherwise -1
  int32_t i_input;              // number of the next input picture
  int32_t i_delay;              // pictures that wait before the first one is coded
  int32_t i_distance;           // longest way between pictures that the lookahead compares
  int64_t i_taken_in;
  // With B pictures, for decoding times: when the last input pictures are shown, and how long
  // reordering takes.
  int64_t i_pts[H264_PTS_KEPT];
  int64_t i_delay_pts;
};

// Counters of the picture being coded.
struct h264_frame_stat_t {
  int32_t i_mv_bits;  // headers and vectors
  int32_t i_tex_bits;
  int32_t i_misc_bits;
  int32_t i_mb_count[H264_MB_TYPES];
  int32_t i_mb_partition[H264_MB_PARTITIONS];  // in 8x8 blocks
  int32_t i_mb_count_8x8dct;
  int32_t i_direct_score[2];  // macroblocks that temporal and spatial direct mode let skip
  int32_t i_rows_again;       // rows coded a second time
  int32_t i_mb_count_ref[2][H264_REF_MAX];  // in 8x8 blocks, where there is more than one
};

// Totals over all pictures, by slice type.
struct h264_stat_t {
  int64_t i_frame_count[3];
  int64_t i_frame_size[3];  // bytes
  int64_t i_mb_count[3][H264_MB_TYPES];
  int64_t i_mb_partition[3][H264_MB_PARTITIONS];
  int64_t i_mb_count_8x8dct[3];
  int64_t i_mb_count_ref[3][2][H264_REF_MAX];
  int64_t i_rows_again;
  int32_t i_direct_score[2];  // of late
  h264_frame_stat_t frame;
};

// Coefficients of the macroblock, in the order in which they are written.
struct h264_coefficients_t {
  alignas(64) int16_t luma16x16_dc[3][16];
  alignas(64) int16_t chroma_dc[2][8];
  alignas(64) int16_t luma8x8[12][64];
  alignas(64) int16_t luma4x4[48][16];  // 0..15 luma, 16..31 U, 32..47 V, as in h264_scan8
};

// Half samples that a reference holds for as long as it is among those used last.
constexpr int H264_HALF_SAMPLE_SETS = 2;
struct h264_half_sample_set_t {
  h264_frame_t* owner;
  uint8_t* planes;
};

struct h264_t {
  h264_param_t param;

  h264_output_t out;
  uint8_t* nal_buffer;  // the units as they are sent
  size_t nal_buffer_size;

  int32_t i_frame;  // number of the picture being coded, -1 after open
  int32_t i_caller_counter;
  int32_t i_frame_num;
  int32_t i_nal_type;
  int32_t i_nal_ref_idc;
  int32_t i_idr_pic_id;
  int64_t i_cpb_delay_key;  // i_cpb_delay of the last key picture, from which others count
  // Of the buffering period that begins with the current picture, in 1/90000 s.
  uint32_t initial_cpb_removal_delay;
  uint32_t initial_cpb_removal_delay_offset;

  // By h264_cqm_list and QP. Lists may share a table.
  const uint16_t (*quant4_mf[4])[16];
  const uint16_t (*quant4_bias[4])[16];
  const int32_t (*dequant4_mf[4])[16];
  const uint16_t (*quant8_mf[4])[64];
  const uint16_t (*quant8_bias[4])[64];
  const int32_t (*dequant8_mf[4])[64];
  // For the search of the best levels: rounding to the nearest, and what a level stands for (24.8).
  const uint16_t (*quant4_bias0[4])[16];
  const int32_t (*unquant4_mf[4])[16];
  const uint16_t (*quant8_bias0[4])[64];
  const int32_t (*unquant8_mf[4])[64];
  uint16_t (*nr_offset_emergency)[H264_NR_CATEGORIES][64];  // by QP - 52
  void* quant_tables;                                       // the block that holds all of them
  uint8_t chroma_qp_table[QP_MAX_SPEC + 1];

  h264_slice_header_t sh;
  h264_slice_header_t sh_backup;  // of a B picture, to repeat how it marked references
  int32_t b_sh_backup;
  h264_sps_t sps;
  h264_pps_t pps;
  h264_pps_t pps_written;  // the last one in the stream
  int32_t i_pps_written;   // its number in the order of changes
  int32_t b_pps_arrived;   // The far end has it, as far as anybody can know.
  h264_cabac_t cabac;

  h264_frames_t frames;
  int32_t i_max_lt_idx;  // -1: no long-term index allowed

  uint8_t* half_samples;  // the block of all sets; null when each frame has its own
  h264_half_sample_set_t half_sample_sets[H264_HALF_SAMPLE_SETS];  // used last comes first
  uint8_t* unused_samples[H264_REF_MAX + 3];  // of references that let go of them, up to null

  h264_frame_t* fenc;
  h264_frame_t* fdec;
  int32_t i_ref[2];
  h264_frame_t* fref[2][H264_REF_MAX + 3];

  h264_coefficients_t dct;
  h264_mb_t mb;
  // Rows of unfiltered samples, by row parity: luma, and 8 U then 8 V for each macroblock; with
  // 4:4:4 one for each plane. They may be read 16 in front.
  uint8_t* intra_border_backup[2][3];
  h264_deblock_strength_t* deblock_strength[2];  // by row parity, one for each macroblock
  uint8_t* scratch_buffer;

  h264_ratecontrol_t* rc;
  h264_zones_t* zones;    // null without any
  h264_passes_t* passes;  // null for a single one
  h264_lookahead_t* lookahead;
  h264_stat_t stat;

  // Noise reduction: sets in use, then the adaptive one and that of QPs above 51.
  const uint16_t (*nr_offset)[64];
  uint32_t (*nr_residual_sum)[64];
  uint32_t* nr_count;
  alignas(64) uint16_t nr_offset_denoise[H264_NR_CATEGORIES][64];
  alignas(64) uint32_t nr_residual_sum_buf[2][H264_NR_CATEGORIES][64];
  uint32_t nr_count_buf[2][H264_NR_CATEGORIES];

  h264_predict_t predict_16x16[7];
  h264_predict_t predict_8x8c[7];
  h264_predict_t predict_chroma[7];  // of the sequence's chroma format
  h264_predict_8x8_t predict_8x8[12];
  h264_predict_t predict_4x4[12];
  h264_predict_8x8_filter_t predict_8x8_filter;
  h264_pixel_function_t pixf;
  h264_mc_functions_t mc;
  h264_dct_function_t dctf;
  h264_zigzag_function_t zigzagf;
  h264_quant_function_t quantf;
  h264_deblock_function_t loopf;
  h264_nal_escape_t nal_escape;

  int32_t i_dump_file;  // of psz_dump_yuv, or -1
  int32_t b_skip_enabled;
  int32_t i_skip_max;
  int32_t i_skip_run;
  int32_t b_skip_request;
};
// h264_encoder_open fills a fresh block with zeros.
static_assert(std::is_trivially_default_constructible_v<h264_t>);

// Planes that are coded like luma.
inline int h264_luma_planes(const h264_t* h) { return h->mb.i_chroma_format == CHROMA_444 ? 3 : 1; }

// Two when pictures show a scene to the left and to the right eye in turn.
inline int h264_views(const h264_t* h) { return h->param.i_frame_packing == 5 ? 2 : 1; }
// Seconds, within what is believed of a picture. Each of two views stands for half the time.
inline float h264_clip_duration(const h264_t* h, float seconds) {
  const auto views = static_cast<float>(h264_views(h));
  return std::clamp(seconds, 0.01f / views, 1.0f / views);
}
// By how much intra pictures have lower QPs.
inline double h264_ip_offset(const h264_param_rc_t& param) {
  return 6.0 * std::log2(param.f_ip_factor);
}

// Filtered edges of several planes (see predict.h) stand this far apart.
constexpr int H264_EDGE_SIZE = 64;

}  // namespace OrvanRTC

#endif  // H264_ENCODER_COMMON_ENCODER_H_
