// The macroblock that is being coded. The compressor has one, and so has each row thread.
#ifndef VP8_ENCODER_ENCODER_MACROBLOCK_H_
#define VP8_ENCODER_ENCODER_MACROBLOCK_H_

#include <cstdint>

#include "vp8/common/vp8_macroblock.h"
#include "vp8/common/vp8_tables.h"
#include "vp8/common/yv12_buffer.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {

constexpr int kVp8CandidateModes = 20;   // mode and reference slot, in the order of trial
constexpr int kVp8LargestVector = 1023;  // quarters of a sample, of a coded difference
constexpr int kVp8VectorValues = 2 * kVp8LargestVector + 1;
constexpr int kVp8ErrorBins = 1024;  // in steps of 128

// How a SPLITMV macroblock is written: the sub-vector of each part.
struct vp8_partition_info {
  int32_t count;
  struct {
    vp8_sub_block_mode mode;
    vp8_mv mv;
  } bmi[16];
};

struct vp8_search_site {
  vp8_mv mv;  // whole samples
  int32_t offset;
};

// In 1/256 bit, for one frame, shared by all threads.
struct vp8_cost_tables {
  int32_t token[kVp8BlockTypes][kVp8Bands][kVp8TokenContexts][VP8_TOKENS];
  int32_t key_sub_block_mode[10][10][10];  // by the modes above and to the left
  int32_t sub_block_mode[14];              // of inter frames, the sub-vector modes last
  int32_t luma_mode[2][5];                 // by frame type
  int32_t chroma_mode[2][4];
  int32_t mv[2][kVp8VectorValues];      // row, column, in quarters of a sample
  int32_t mv_sad[2][kVp8VectorValues];  // the same, in whole samples
};

// What the macroblocks of a frame come to. Row threads have their own; everything adds up.
struct vp8_frame_statistics {
  uint32_t token[kVp8BlockTypes][kVp8Bands][kVp8TokenContexts][VP8_TOKENS];
  uint32_t luma_mode[5];
  uint32_t chroma_mode[4];
  uint32_t mv[2][kVp8VectorValues];  // coded differences
  uint32_t reference[VP8_REFERENCE_FRAMES];
  uint32_t segment[4];
  uint32_t skip_true;  // macroblocks without coefficients
  int64_t total_rate;  // 1/256 bit
};

struct alignas(32) vp8_macroblock : vp8_macroblock_base {
  yv12_buffer_config src;  // the frame being coded; its pointers stand at the macroblock
  // Its luma, which luma blocks read and the denoiser may change.
  alignas(32) uint8_t source_luma[256];
  uint8_t* source_luma_ptr;

  vp8_partition_info* partition_info;
  int32_t* activity_ptr;
  const uint8_t* active_ptr;

  int32_t rdmult, rddiv;
  int32_t errorperbit, sadperbit16, sadperbit4;
  int32_t mv_col_min, mv_col_max, mv_row_min, mv_row_max;  // whole samples

  const vp8_cost_tables* costs;
  // The middle of the tables there: row, column.
  const int32_t* mv_costs[2];
  const int32_t* mv_sad_costs[2];
  int32_t reference_costs[VP8_REFERENCE_FRAMES];

  vp8_frame_statistics statistics;
  uint32_t error_bins[kVp8ErrorBins];  // until the speed features of the next frame have read them

  bool skip;  // stays as predicted
  int32_t encode_breakout;
  bool optimize;  // quantised values, by rate and distortion

  int32_t q_index;
  int32_t zbin_over_quant;  // 0..192, from the rate control
  int32_t zbin_mode_boost;
  bool zbin_mode_boost_enabled;
  int32_t activity_zbin;
  int32_t last_zbin_over_quant, last_zbin_mode_boost, last_activity_zbin;
  vp8_transform_fn short_fdct4x4, short_fdct8x4, short_walsh4x4;
  void (*quantize_b)(const vp8_block* block, vp8_blockd* descriptor);

  // Pattern of the stepped search.
  vp8_search_site ss[65];
  int32_t ss_count, sites_per_step;

  // Candidates that seldom win are tried less often.
  int32_t threshold_multipliers[kVp8CandidateModes];
  int32_t mode_thresholds[kVp8CandidateModes];
  uint32_t hit_counts[kVp8CandidateModes];
  uint32_t macroblocks_tested;

  // What the mode decision tells the denoiser.
  vp8_reference_frame best_reference_frame;
  vp8_reference_frame best_zero_mv_reference_frame;
  vp8_prediction_mode best_inter_mode;
  vp8_mv best_mv;
  bool need_to_clamp_best_mv;
  bool increase_denoising;
};

// The kernels of one block size.
struct vp8_variance_fn_set {
  vp8_sad_fn sad;
  vp8_variance_fn variance;
  vp8_sub_pixel_variance_fn sub_pixel_variance;
  vp8_variance_fn halfpix_h, halfpix_v, halfpix_hv;  // of 16x16 only
  vp8_sad_x4d_fn sad_x4d;
};

// `best` comes in whole samples and leaves in eighths, as `reference` is, the vector that costs are
// measured against.
using vp8_fractional_mv_step_fn = int (*)(vp8_macroblock* x, const vp8_block* b,
                                          const vp8_blockd* d, vp8_mv* best, vp8_mv reference,
                                          int errorperbit, const vp8_variance_fn_set* set,
                                          const int32_t* const costs[2], int* distortion,
                                          uint32_t* sse);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_ENCODER_MACROBLOCK_H_
