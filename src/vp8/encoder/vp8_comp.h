// The compressor: all that an encoder remembers from frame to frame.
#ifndef VP8_ENCODER_VP8_COMP_H_
#define VP8_ENCODER_VP8_COMP_H_

#include <cstddef>
#include <cstdint>

#include "vp8/common/vp8_common.h"
#include "vp8/common/yv12_buffer.h"
#include "vp8/encoder/encoder_macroblock.h"
#include "vp8/encoder/stream/boolean_encoder.h"
#include "vp8/encoder/vp8_encoder_config.h"

namespace OrvanRTC {

struct vp8_denoise3d_state;  // macroblock/denoise3d.h
struct vp8_denoiser;         // macroblock/temporal_denoiser.h
struct vp8_encoder_threads;  // macroblock/encoder_threads.h
struct vp8_lookahead;        // control/lookahead.h

// Bits of reference masks, and of the flags of frame buffers in the standard mode.
enum vp8_reference_flags : int32_t {
  VP8_LAST_FLAG = 1,
  VP8_GOLDEN_FLAG = 2,
  VP8_ALTREF_FLAG = 4,
  VP8_IN_USE_FLAG = 1,  // of frame buffers in the frame-id mode
};

// Small, as a frame may have a million of them.
struct vp8_token_record {
  uint16_t context;  // block type, band and context: the row of the token probabilities
  int16_t extra;     // extra bits * 2 + sign
  vp8_token token;
  bool skip_end_of_block;  // follows a ZERO
};

struct vp8_token_list {
  vp8_token_record* start;
  vp8_token_record* stop;
};

// By quantiser index and raster position: DC step, then AC steps.
struct alignas(32) vp8_quantizer_tables {
  int16_t quant[128][16];
  int16_t quant_shift[128][16];
  int16_t quant_fast[128][16];
  int16_t zbin[128][16];
  int16_t round[128][16];
  int16_t zrun_zbin_boost[128][16];
};

enum vp8_search_method : uint8_t { VP8_DIAMOND, VP8_NSTEP, VP8_HEX };

// What is traded for time.
struct vp8_speed_features {
  bool RD;  // decisions by full cost
  vp8_search_method search_method;
  bool improved_quantizer;
  bool auto_filter;  // full search for the loop filter's level
  bool quarter_pixel_search, half_pixel_search, iterative_sub_pixel;
  bool optimize_coefficients;
  bool fast_quantizer_for_pick;
  bool no_skip_4x4_search;
  int32_t first_step;
  int32_t max_search_steps;
  bool improved_mv_prediction;
  int32_t threshold_multipliers[kVp8CandidateModes];  // INT32_MAX: never tried
  int32_t check_frequencies[kVp8CandidateModes];
  vp8_fractional_mv_step_fn fractional_mv_step;
};

// Bits where nothing else is said. Each temporal layer keeps one.
struct vp8_rate_control {
  int64_t target_bandwidth;  // bit/s
  double framerate, output_framerate;
  int32_t per_frame_bandwidth, average_frame_bandwidth;

  int32_t this_frame_target;
  int32_t inter_frame_target;
  int32_t projected_frame_size;  // of the frame just coded

  int64_t buffer_level, bits_off_target;
  int64_t starting_buffer_level, optimal_buffer_level, maximum_buffer_size;

  // Quantiser indices.
  int32_t worst_quality, best_quality;
  int32_t active_worst_quality, active_best_quality;
  int32_t average_frame_q;
  int32_t normal_average_q, normal_total_q, normal_frames;  // frames that are no references
  int32_t last_q[2];                                        // by frame type
  int32_t reference_q;  // of the newest frame that others may build on

  // From the table's bits to those that frames take. Below 0: not measured yet.
  double inter_factor, key_factor, golden_factor;

  int32_t key_overspend, key_bitrate_adjustment;
  int32_t golden_overspend, normal_bitrate_adjustment;

  int64_t total_bytes;
};

// Of frames in the frame-id mode, those that some receiver may hold at this moment.
struct vp8_sent_sizes {
  static constexpr int kMost = 8;
  struct {
    int32_t width, height;
  } sizes[kMost];
  int32_t count;
  int32_t first_id;  // of the last one
};

// After a step to smaller pictures they stay for a while, as each change costs a key frame; for
// longer when growing again soon proved wrong. Seconds of pictures.
struct vp8_size_rest {
  double now, end, length, grown;
  int64_t bandwidth;  // at its start; with much more of it pictures may grow at once
};

struct vp8_comp {
  vp8_macroblock mb;  // of the calling thread
  vp8_common common;
  vp8_encoder_config config;
  bool configured;  // false after a failed change, until another succeeds
  // Sizes that the buffers are made for: of sources, and coded.
  int32_t source_width, source_height;
  int32_t built_width, built_height;
  vp8_sent_sizes sent_sizes;
  vp8_size_rest size_rest;

  int32_t compressor_speed;  // 2 real time, 1 good, 0 best quality
  int32_t working_speed;     // 0..16
  vp8_speed_features sf;
  int32_t rdmult, rddiv;
  int32_t baseline_thresholds[kVp8CandidateModes];
  vp8_cost_tables costs;
  vp8_variance_fn_set variance_sets[5];  // 16x8, 8x16, 8x8, 4x4, 16x16
  vp8_quantizer_tables y1_quantizer, y2_quantizer, uv_quantizer;

  // The frame being coded.
  vp8_lookahead* lookahead;
  yv12_buffer_config* Source;  // what is coded: the entry's picture or its scaled copy
  yv12_buffer_config* unscaled_source;
  yv12_buffer_config scaled_source;
  uint32_t frame_flags;
  int32_t q;               // as the rate control asked for it
  bool codes_again;        // the last picture, of which nothing was sent
  bool codes_part;         // of it, as the active map says
  bool shows_new_scene;    // so it is coded again, as a key frame
  int32_t sent_qindex;     // of the last frame that was not taken back
  int32_t careful_frames;  // so many may be finer than it by little only

  // References.
  int32_t reference_flags;  // those that may be predicted from
  bool golden_is_last, alt_ref_is_last, golden_is_alt_ref;
  vp8_reference_frame closest_reference_frame;
  uint32_t refreshed_at[VP8_REFERENCE_FRAMES];  // frame count
  bool source_alt_ref_active;
  bool droppable;  // the last frame: nothing builds on it
  bool force_next_key_frame;
  bool updates_given;  // the caller says which references the frame renews

  // Probabilities of this frame's headers, and the contexts after the last frame of each kind.
  uint8_t prob_intra, prob_last, prob_golden, prob_skip_false;
  vp8_frame_context last_context, golden_context, alt_ref_context;
  bool saved_context_valid;      // common.saved_fc is of this frame
  uint8_t base_skip_probs[128];  // by quantiser index
  uint8_t last_skip_probs[3];    // frames that refresh LAST or nothing, GOLDEN, ALTREF

  vp8_rate_control rc;
  bool drop_frames_allowed;
  int32_t decimation_factor, decimation_count;
  int32_t cq_target_quality;
  int32_t key_frame_count, frames_since_key;
  int32_t prior_key_frame_distance[5];  // oldest first
  int32_t frames_till_golden_update, current_golden_interval, frames_since_golden;
  int32_t baseline_golden_interval, max_golden_interval;
  int32_t last_boost;
  uint32_t recent_reference_usage[VP8_REFERENCE_FRAMES];
  int32_t golden_active_count;  // of gf_active_flags
  int32_t percent_intra;

  // One entry for each macroblock.
  uint8_t* gf_active_flags;
  int32_t* mb_activity_map;
  int32_t activity_average;
  uint8_t* segmentation_map;
  uint8_t* active_map;
  bool active_map_enabled;
  uint8_t* known_luma;     // of the source, 256 samples each, as it was at the last change
  int32_t* changed_at;     // frame id
  uint16_t* token_counts;  // of the last frame that was no key frame
  int8_t* cyclic_refresh_map;
  uint8_t* consec_zero_last;           // frames in a row coded as ZEROMV from LAST
  vp8_partition_info* partition_info;  // with the border of the mode info

  // Of the last shown frame, (columns + 2) * (rows + 2), the first macroblock one row and one
  // column in.
  vp8_mv* lfmv;
  vp8_reference_frame* lf_ref_frame;
  bool* lf_ref_frame_sign_bias;
  int32_t zero_mv_count;  // ZEROMV from LAST in the last inter frame
  bool repeats_last;      // the source hardly differs from the one before; in the frame-id mode
  int32_t moving_frames;  // inter frames since the last still one
  int32_t zero_mv_percent;

  bool cyclic_refresh_enabled;
  int32_t cyclic_refresh_count;  // macroblocks a frame
  int32_t cyclic_refresh_index;
  int32_t cyclic_refresh_q;
  int8_t segment_quantiser[4], segment_filter_level[4];
  int32_t segment_encode_breakout[4];

  // The output.
  vp8_token_record* tok;
  vp8_token_list* tplist;  // by macroblock row
  uint8_t frame_token_probs[kVp8BlockTypes][kVp8Bands][kVp8TokenContexts][kVp8TokenNodes];
  uint32_t frame_branch_counts[kVp8BlockTypes][kVp8Bands][kVp8TokenContexts][kVp8TokenNodes][2];
  vp8_boolean_encoder boolean_encoders[9];  // the first partition, the token partitions
  size_t partition_sizes[9];
  int32_t probability_updates;      // in the last frame: token probabilities, ...
  int32_t probability_update_bits;  // ... and what they save, the cost of sending them considered

  yv12_buffer_config filter_test_frame;  // for trials of loop filter levels
  vp8_denoiser* temporal_denoiser;       // null unless noise_sensitivity is above 0
  vp8_denoise3d_state* denoise3d;

  // Threads; null when there are none.
  vp8_encoder_threads* threads;
  int32_t sync_range;  // columns between two looks at the row above

  // Temporal layers.
  int32_t current_layer;
  uint32_t temporal_pattern_counter;
  vp8_rate_control layers[kVp8MaxLayers];
  int32_t layer_frame_size[kVp8MaxLayers];  // of its own frames, without the layers below

  int32_t horizontal_scaling, vertical_scaling;  // 0 none, 1 4/5, 2 3/5, 3 1/2

  // Microseconds.
  uint32_t average_encode_time, average_pick_mode_time;
};

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_VP8_COMP_H_
