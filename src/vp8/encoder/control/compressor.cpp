/*
 * Creates, configures, resizes and frees an encoder. Creation goes through vp8_change_config like
 * later changes do, so ApplyConfig is the one place where settings become state. Buffers that
 * depend on the picture size are made in vp8_alloc_compressor_data; worker threads are removed
 * before that and created again after it. Failures are raised with vid_internal_error, which
 * doesn't return, and vp8_change_config catches them and turns them into an error code. The built
 * sizes are zero while buffers are being replaced, so after a failure the next change builds them
 * again.
 */
#include "vp8/encoder/control/compressor.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <new>

#include "vp8/common/vid_codec.h"
#include "vp8/common/vid_memory.h"
#include "vp8/encoder/control/frame_ids.h"
#include "vp8/encoder/control/lookahead.h"
#include "vp8/encoder/control/reference_frames.h"
#include "vp8/encoder/control/temporal_layers.h"
#include "vp8/encoder/macroblock/denoise3d.h"
#include "vp8/encoder/macroblock/encode_macroblock.h"
#include "vp8/encoder/macroblock/encoder_threads.h"
#include "vp8/encoder/macroblock/quantize.h"
#include "vp8/encoder/macroblock/temporal_denoiser.h"
#include "vp8/encoder/search/encoder_kernels.h"
#include "vp8/encoder/search/speed_features.h"
#include "vp8/encoder/stream/motion_vectors.h"
#include "vp8/encoder/stream/tokenize.h"

namespace OrvanRTC {
namespace {

// The share of macroblocks with coefficients, in 1/256, before frames have shown their own.
constexpr uint8_t kBaseSkipProbs[128] = {
    255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255,
    255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255,
    255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 251,
    248, 244, 240, 236, 232, 229, 225, 221, 217, 213, 208, 204, 199, 194, 190, 187, 183, 179, 175,
    172, 168, 164, 160, 157, 153, 149, 145, 142, 138, 134, 130, 127, 124, 120, 117, 114, 110, 107,
    104, 101, 98,  95,  92,  89,  86,  83,  80,  77,  74,  71,  68,  65,  62,  59,  56,  53,  50,
    47,  44,  41,  38,  35,  32,  30,  28,  26,  24,  22,  20,  18,  16};

// Replaces an array by a zeroed one, aligned to 32 bytes; the old contents are lost. The old array
// goes first, so the two don't take memory together. After a failure the pointer is null, not
// dangling, so the compressor can still be removed.
template <typename T>
void Renew(vp8_comp* cpi, T** array, size_t count, const char* name) {
  vid_free(*array);
  *array = static_cast<T*>(vid_memalign_zeroed(32, count * sizeof(T)));
  if (!*array) {
    vid_internal_error(&cpi->common.error, VID_CODEC_MEM_ERROR, "Failed to allocate %s", name);
  }
}

template <typename T>
void Free(T** array) {
  vid_free(*array);
  *array = nullptr;
}

void RenewFrame(vp8_comp* cpi, yv12_buffer_config* frame, int width, int height, const char* name) {
  if (vp8_yv12_alloc_frame_buffer(frame, width, height, kVp8BorderInPixels) != 0) {
    vid_internal_error(&cpi->common.error, VID_CODEC_MEM_ERROR, "Failed to allocate %s", name);
  }
}

// The null pointer is also the sign for ApplyConfig to make a new denoiser if the configuration
// wants one.
void FreeTemporalDenoiser(vp8_comp* cpi) {
  if (!cpi->temporal_denoiser) return;
  vp8_denoiser_free(cpi->temporal_denoiser);
  delete cpi->temporal_denoiser;
  cpi->temporal_denoiser = nullptr;
}

// Overwrites the pointer, so no denoiser may exist at the call. ApplyConfig checks that;
// vp8_resize_key_frame relies on vp8_alloc_compressor_data having freed the old one.
void MakeTemporalDenoiser(vp8_comp* cpi) {
  const vp8_common& cm = cpi->common;
  cpi->temporal_denoiser = new (std::nothrow) vp8_denoiser();
  if (cpi->temporal_denoiser &&
      vp8_denoiser_allocate(cpi->temporal_denoiser, 16 * cm.mb_cols, 16 * cm.mb_rows, cm.mb_rows,
                            cm.mb_cols, cpi->config.noise_sensitivity) == 0) {
    return;
  }
  delete cpi->temporal_denoiser;
  cpi->temporal_denoiser = nullptr;
  vid_internal_error(&cpi->common.error, VID_CODEC_MEM_ERROR, "Failed to allocate denoiser");
}

// Also runs on a compressor whose set-up failed halfway, when some of these were not made yet. The
// threads must be gone by then.
void FreeCompressorData(vp8_comp* cpi) {
  FreeTemporalDenoiser(cpi);
  vp8_denoise3d_remove(cpi->denoise3d);
  cpi->denoise3d = nullptr;
  vp8_lookahead_destroy(cpi->lookahead);
  cpi->lookahead = nullptr;
  cpi->Source = cpi->unscaled_source = nullptr;
  vp8_yv12_de_alloc_frame_buffer(&cpi->filter_test_frame);
  vp8_yv12_de_alloc_frame_buffer(&cpi->scaled_source);
  Free(&cpi->partition_info);
  Free(&cpi->tok);
  Free(&cpi->tplist);
  Free(&cpi->gf_active_flags);
  Free(&cpi->mb_activity_map);
  Free(&cpi->lfmv);
  Free(&cpi->lf_ref_frame);
  Free(&cpi->lf_ref_frame_sign_bias);
  Free(&cpi->segmentation_map);
  Free(&cpi->active_map);
  Free(&cpi->known_luma);
  Free(&cpi->changed_at);
  Free(&cpi->token_counts);
  Free(&cpi->cyclic_refresh_map);
  Free(&cpi->consec_zero_last);
}

// Scales one dimension by the ratio of a scaling mode and rounds up, so that no source pixels are
// cut off. With mode 3, a half, 641 gives (641 + 1) / 2 = 321.
int CodedSize(int size, int mode) {
  int numerator, denominator;
  vp8_scale_to_ratio(mode, &numerator, &denominator);
  return (size * numerator + denominator - 1) / denominator;
}

// The references restart blank. Where receivers do the same no key frame is needed: that is when a
// size that they don't have yet goes out with an inter frame.
void RebuildForSize(vp8_comp* cpi, vid_codec_extra_t* extra) {
  vp8_common& cm = cpi->common;
  // What was measured at the old size says little about the new one, so the adaptation counts from
  // zero, with the present buffer level as its mark. At creation there is no `extra`.
  if (extra) {
    extra->ladder_step = 0;
    extra->adapt_frame_count = 0;
    extra->adapt_bits_mark = static_cast<int32_t>(cpi->rc.buffer_level);
  }
  // cm.width and cm.height are the new size already, so this asks whether receivers may have had
  // that size before. If they may, their references might not be blank like ours, and a key frame
  // is needed.
  const bool keeps_references = vp8_has_frame_buffers(&cm) && cm.frame_id_mode &&
                                cm.resize_inter_frames &&
                                !vp8_receivers_may_have_size(cpi, cm.width, cm.height);
  if (!keeps_references) cpi->force_next_key_frame = true;

  // Stays zero until all is built. If an allocation raises an error in between, the sizes don't
  // match at the next change, and that one rebuilds.
  cpi->built_width = cpi->built_height = 0;
  vp8_lookahead_destroy(cpi->lookahead);
  // Holds source pictures, so it has the configured size, not the scaled one that is coded.
  cpi->lookahead = vp8_lookahead_init(cpi->config.width, cpi->config.height);
  if (!cpi->lookahead) {
    vid_internal_error(&cm.error, VID_CODEC_MEM_ERROR, "Failed to allocate lag buffers");
  }
  vp8_alloc_compressor_data(cpi);
  cpi->source_width = cpi->config.width;
  cpi->source_height = cpi->config.height;
  cpi->built_width = cm.width;
  cpi->built_height = cm.height;
}

void SetSpeed(vp8_comp* cpi) {
  vp8_encoder_config& config = cpi->config;
  const int limit = config.mode == VP8_REAL_TIME ? 16 : 5;
  // The limited value is written back to cpi->config, so it can differ from what the caller
  // passed: -20 becomes -16 in real time.
  config.cpu_used = std::clamp(config.cpu_used, -limit, limit);
  // 2 for real time, 1 for good quality, 0 for the rest.
  cpi->compressor_speed = config.mode == VP8_REAL_TIME ? 2 : config.mode == VP8_GOOD_QUALITY;
  // Only the magnitude sets the speed to start from.
  cpi->working_speed = std::abs(config.cpu_used);
}

void SetRates(vp8_comp* cpi) {
  const vp8_encoder_config& config = cpi->config;
  vp8_rate_control& rc = cpi->rc;
  // Local playback ignores the configured buffer times and takes 60 seconds, with 240 as the
  // maximum.
  const bool local = config.end_usage == VP8_USAGE_LOCAL_PLAYBACK;
  const int64_t starting_ms = local ? 60000 : config.starting_buffer_ms;
  const int64_t optimal_ms = local ? 60000 : config.optimal_buffer_ms;
  const int64_t maximum_ms = local ? 240000 : config.maximum_buffer_ms;

  // From here on rates are in bits per second and buffer levels in bits. The product with
  // milliseconds needs 64 bits. At 500 kbit/s, 600 ms are 600 * 500000 / 1000 = 300000 bits.
  rc.target_bandwidth = int64_t{config.target_kbps} * 1000;
  rc.starting_buffer_level = starting_ms * rc.target_bandwidth / 1000;
  // A time of zero stands for an eighth of a second: 62500 bits at 500 kbit/s.
  rc.optimal_buffer_level =
      optimal_ms ? optimal_ms * rc.target_bandwidth / 1000 : rc.target_bandwidth / 8;
  rc.maximum_buffer_size =
      maximum_ms ? maximum_ms * rc.target_bandwidth / 1000 : rc.target_bandwidth / 8;
  // After a cut in the rate the old level may be more than the smaller buffer can hold.
  rc.bits_off_target = std::min(rc.bits_off_target, rc.maximum_buffer_size);
  rc.buffer_level = std::min(rc.buffer_level, rc.maximum_buffer_size);
  // Needs the new target_bandwidth, from which it derives the bits per frame.
  vp8_new_framerate(cpi, rc.output_framerate);

  rc.worst_quality = vp8_quantizer_table[config.worst_allowed_q];
  rc.best_quality = vp8_quantizer_table[config.best_allowed_q];
  // The quality in use carries over from earlier frames and must fit the new range. std::clamp
  // requires that best_allowed_q isn't above worst_allowed_q.
  rc.active_worst_quality = std::clamp(rc.active_worst_quality, rc.best_quality, rc.worst_quality);
  rc.active_best_quality = std::clamp(rc.active_best_quality, rc.best_quality, rc.worst_quality);
  cpi->cq_target_quality = vp8_quantizer_table[config.cq_level];
  // Without a buffer level to aim at, as with a target of zero, no frames are dropped.
  cpi->drop_frames_allowed = config.drop_mark > 0 && rc.optimal_buffer_level > 0;
}

void ApplyConfig(vp8_comp* cpi, const vp8_encoder_config& config, vid_codec_extra_t* extra) {
  vp8_common& cm = cpi->common;
  // A copy, because the comparisons below need the old values after cpi->config is overwritten.
  const vp8_encoder_config before = cpi->config;
  cpi->config = config;
  if (cm.version != config.version) {
    cm.version = config.version;
    vp8_setup_version(&cm);
  }
  SetSpeed(cpi);
  cpi->baseline_golden_interval = 7;
  vp8_allow_all_references(cpi);
  cm.refresh_golden_frame = false;
  cm.refresh_last_frame = true;
  cm.refresh_entropy_probs = true;
  cpi->updates_given = false;
  cm.log2_token_partitions = config.token_partitions;
  vp8_setup_features(cpi);
  std::fill_n(cpi->segment_encode_breakout, 4, config.encode_breakout);
  SetRates(cpi);
  // The pattern position and the layer contexts belong to the old number of layers. At creation
  // both numbers are the same, and SetFirstState makes the contexts.
  if (before.number_of_layers != config.number_of_layers && before.number_of_layers > 0) {
    cpi->temporal_pattern_counter = 0;
    vp8_reset_layer_contexts(cpi, before.number_of_layers);
  }

  // The bitstream has three bits for it.
  cm.sharpness_level = std::min(config.sharpness, 7);
  cm.width = CodedSize(config.width, cpi->horizontal_scaling);
  cm.height = CodedSize(config.height, cpi->vertical_scaling);
  // Both sizes are compared, as a new source size can give the same coded one: at half scale 641
  // and 642 both give 321, yet the lookahead has to change.
  const bool resized = cm.width != cpi->built_width || cm.height != cpi->built_height ||
                       config.width != cpi->source_width || config.height != cpi->source_height;
  // The threads work on the buffers that RebuildForSize frees, so they go first. They come back
  // only when the new buffers are there, and also when just their number changes.
  if (resized || before.threads != config.threads) vp8_remove_encoder_threads(cpi);
  if (resized) RebuildForSize(cpi, extra);
  if (resized || before.threads != config.threads) vp8_create_encoder_threads(cpi);

  // Must follow the rebuild, which frees the denoiser of the old size; the null pointer then leads
  // to a new one here.
  if (config.noise_sensitivity == 0) {
    FreeTemporalDenoiser(cpi);
  } else if (!cpi->temporal_denoiser) {
    MakeTemporalDenoiser(cpi);
  }
}

// Runs once, after the first configuration, because it starts from the rates and quality limits
// that SetRates has worked out.
void SetFirstState(vp8_comp* cpi) {
  const vp8_encoder_config& config = cpi->config;
  vp8_rate_control& rc = cpi->rc;
  rc.active_worst_quality = rc.average_frame_q = rc.normal_average_q = rc.worst_quality;
  rc.active_best_quality = rc.best_quality;
  // The buffer starts at its configured level, not empty.
  rc.buffer_level = rc.bits_off_target = rc.starting_buffer_level;
  rc.inter_factor = rc.key_factor = rc.golden_factor = -1;
  cpi->frames_since_key = 8;
  cpi->key_frame_count = 1;
  // Past key frames are taken to have been a second apart: 30 frames at 30 per second.
  std::fill_n(cpi->prior_key_frame_distance, 5, static_cast<int32_t>(rc.output_framerate));
  // A single layer needs no contexts. Layers above the first are given the frame rate of the one
  // below: at 30 frames per second and a decimator of 2 for layer 0, layer 1 gets 15. The lower
  // bound of 1 keeps a decimator of zero from dividing.
  for (int i = 0; config.number_of_layers > 1 && i < config.number_of_layers; ++i) {
    vp8_init_layer_context(
        cpi, i, i > 0 ? rc.output_framerate / std::max(config.layer_decimator[i - 1], 1) : 0);
  }

  std::copy_n(kBaseSkipProbs, 128, cpi->base_skip_probs);
  cpi->prob_intra = 63;
  cpi->prob_last = cpi->prob_golden = 128;
  std::fill_n(cpi->recent_reference_usage, VP8_REFERENCE_FRAMES, 1u);
  cpi->common.ref_frame_sign_bias[ALTREF_FRAME] = true;
  cpi->cyclic_refresh_enabled = config.error_resilient_mode != 0;
  cpi->cyclic_refresh_q = 32;
  cpi->activity_average = 90 * 4096;
}

void SetUpMacroblock(vp8_comp* cpi) {
  vp8_macroblock& x = cpi->mb;
  std::fill_n(x.threshold_multipliers, kVp8CandidateModes, 128);
  vp8_init_mv_sad_costs(&cpi->costs);
  x.costs = &cpi->costs;
  for (int i = 0; i < 2; ++i) {
    // Points to the middle of the table, so that negative vector components can be used as an
    // index directly: -kVp8LargestVector reaches its first entry.
    x.mv_costs[i] = cpi->costs.mv[i] + kVp8LargestVector;
    x.mv_sad_costs[i] = cpi->costs.mv_sad[i] + kVp8LargestVector;
  }
}

}  // namespace

// Turns the quantizers of the configuration into the quantizer indices of the bitstream. SetRates
// looks values up without a check, so they must be from 0 to 63. The entries rise throughout,
// which keeps best and worst in order.
const uint8_t vp8_quantizer_table[64] = {
    0,  1,  2,  3,  4,  5,  7,  8,  9,  10, 12,  13,  15,  17,  18,  19,  20,  21,  23,  24, 25, 26,
    27, 28, 29, 30, 31, 33, 35, 37, 39, 41, 43,  45,  47,  49,  51,  53,  55,  57,  59,  61, 64, 67,
    70, 73, 76, 79, 82, 85, 88, 91, 94, 97, 100, 103, 106, 109, 112, 115, 118, 121, 124, 127};

void vp8_scale_to_ratio(int mode, int* numerator, int* denominator) {
  static constexpr int kRatios[4][2] = {{1, 1}, {4, 5}, {3, 5}, {1, 2}};
  // A mode outside 0 to 3 means no scaling.
  const auto& ratio = kRatios[mode >= 0 && mode < 4 ? mode : 0];
  *numerator = ratio[0];
  *denominator = ratio[1];
}

void vp8_setup_features(vp8_comp* cpi) {
  static constexpr int8_t kReferenceDeltas[4] = {2, 0, -2, -2};
  static constexpr int8_t kModeDeltas[4] = {4, -2, 2, 4};
  vp8_macroblockd& xd = cpi->mb.xd;
  // With segmentation on, the map and its data are both marked to be sent again.
  xd.update_mb_segmentation_map = xd.update_mb_segmentation_data = xd.segmentation_enabled;
  xd.mode_ref_lf_delta_enabled = xd.mode_ref_lf_delta_update = true;
  std::copy_n(kReferenceDeltas, 4, xd.ref_lf_deltas);
  std::copy_n(kModeDeltas, 4, xd.mode_lf_deltas);
  // Index 1 is for macroblocks with a zero motion vector. In real time these are filtered much
  // less.
  if (cpi->config.mode == VP8_REAL_TIME) xd.mode_lf_deltas[1] = -12;
}

// Takes the timebase for a frame rate if it is plausible as one. 1/30 gives 30; 1/90000 is a
// clock, not a frame rate, and gives 0, for which vp8_create_compressor puts 15.
double vp8_timebase_framerate(const vp8_encoder_config& config) {
  if (config.timebase_num <= 0) return 0;
  const double ticks = static_cast<double>(config.timebase_den) / config.timebase_num;
  return ticks <= 180 ? ticks : 0;
}

void vp8_new_framerate(vp8_comp* cpi, double framerate) {
  vp8_rate_control& rc = cpi->rc;
  // Written as a negation so that NaN, too, becomes 30.
  if (!(framerate >= 0.1)) framerate = 30;
  rc.framerate = rc.output_framerate = std::min(framerate, 1000.0);
  // 500000 bits per second at 30 frames are 16666 bits a frame.
  rc.per_frame_bandwidth = rc.average_frame_bandwidth =
      static_cast<int32_t>(static_cast<double>(rc.target_bandwidth) / rc.framerate);

  // Half a second and two frames, but at least 12: 30 frames per second give 17, 15 give 12. A key
  // frame interval of 20 lowers 17 to 10, so that golden frames come at least twice between key
  // frames.
  cpi->max_golden_interval = std::max(static_cast<int>(rc.framerate / 2) + 2, 12);
  if (cpi->config.key_frequency > 0) {
    cpi->max_golden_interval =
        std::min(cpi->max_golden_interval, std::max(cpi->config.key_frequency / 2, 1));
  }
}

// Allocates for the size in cm.width and cm.height and raises an error on failure. The caller has
// to have removed the threads and must be prepared to catch the error.
void vp8_alloc_compressor_data(vp8_comp* cpi) {
  vp8_common& cm = cpi->common;
  const bool keep = vp8_has_frame_buffers(&cm) && cm.frame_id_mode && cm.resize_inter_frames;
  // Has to come first: the macroblock counts that size the arrays below are those of the new frame
  // buffers.
  if ((keep ? vp8_alloc_frame_buffers_keep(&cm, cm.width, cm.height)
            : vp8_alloc_frame_buffers(&cm, cm.width, cm.height)) != 0) {
    vid_internal_error(&cm.error, VID_CODEC_MEM_ERROR, "Failed to allocate frame buffers");
  }
  FreeTemporalDenoiser(cpi);  // made anew for its size when it is needed

  const int width = 16 * cm.mb_cols;
  const size_t macroblocks = cm.mb_count;
  Renew(cpi, &cpi->partition_info, static_cast<size_t>(cm.mode_info_stride) * (cm.mb_rows + 1),
        "partition data");
  RenewFrame(cpi, &cpi->filter_test_frame, width, 16 * cm.mb_rows, "last frame buffer");
  RenewFrame(cpi, &cpi->scaled_source, width, 16 * cm.mb_rows, "scaled source buffer");
  Renew(cpi, &cpi->tok, macroblocks * kVp8MacroblockTokens, "cpi->tok");
  Renew(cpi, &cpi->tplist, cm.mb_rows, "cpi->tplist");
  Renew(cpi, &cpi->gf_active_flags, macroblocks, "cpi->gf_active_flags");
  // Kept equal to the number of flags that are set, here all of them.
  cpi->golden_active_count = cm.mb_count;
  std::memset(cpi->gf_active_flags, 1, macroblocks);
  Renew(cpi, &cpi->mb_activity_map, macroblocks, "cpi->mb_activity_map");

  // One macroblock of border on each side: 1280x720 has 80 * 45 macroblocks and gets 82 * 47 =
  // 3854 entries.
  const size_t with_border = static_cast<size_t>(cm.mb_cols + 2) * (cm.mb_rows + 2);
  Renew(cpi, &cpi->lfmv, with_border, "cpi->lfmv");
  Renew(cpi, &cpi->lf_ref_frame_sign_bias, with_border, "cpi->lf_ref_frame_sign_bias");
  Renew(cpi, &cpi->lf_ref_frame, with_border, "cpi->lf_ref_frame");

  Renew(cpi, &cpi->segmentation_map, macroblocks, "cpi->segmentation_map");
  Renew(cpi, &cpi->active_map, macroblocks, "cpi->active_map");
  // Without a map from the caller all macroblocks are active; the zeros from Renew would mean
  // none.
  std::memset(cpi->active_map, 1, macroblocks);
  cpi->active_map_enabled = false;  // it was of another size
  // The 16 * 16 luma pixels of each macroblock.
  Renew(cpi, &cpi->known_luma, 256 * macroblocks, "cpi->known_luma");
  Renew(cpi, &cpi->changed_at, macroblocks, "cpi->changed_at");
  Renew(cpi, &cpi->token_counts, macroblocks, "cpi->token_counts");
  Renew(cpi, &cpi->cyclic_refresh_map, macroblocks, "cpi->cyclic_refresh_map");
  Renew(cpi, &cpi->consec_zero_last, macroblocks, "cpi->consec_zero_last");
  cpi->cyclic_refresh_index = 0;
  const int layers = cpi->config.number_of_layers;
  // How many macroblocks a frame refreshes: a twentieth, or more with layers. Of 3600 that is 180,
  // with two layers 360, with more 720.
  cpi->cyclic_refresh_count = cm.mb_count / (layers == 1 ? 20 : layers == 2 ? 10 : 5);

  // `width` is rounded up to macroblocks: 1366 counts as 1376 and gives 8, while 1280 still gives
  // 4.
  cpi->sync_range = width < 640 ? 1 : width <= 1280 ? 4 : width <= 2560 ? 8 : 16;

  vp8_denoise3d_remove(cpi->denoise3d);
  // Of the source's size, not the coded one, unlike the buffers above.
  cpi->denoise3d = vp8_denoise3d_create(cpi->config.width, cpi->config.height);
  if (!cpi->denoise3d) {
    vid_internal_error(&cm.error, VID_CODEC_MEM_ERROR, "Failed to allocate cpi->denoise3d");
  }
}

// Chooses the coded size anew by how full the buffer is, and returns true if it has changed. As
// the references are replaced, it is for key frames only. Allocation errors are raised, not
// returned, so the caller has to catch them.
bool vp8_resize_key_frame(vp8_comp* cpi) {
  const vp8_encoder_config& config = cpi->config;
  const vp8_rate_control& rc = cpi->rc;
  vp8_common& cm = cpi->common;
  if (!config.allow_resampling || config.end_usage != VP8_USAGE_STREAMING || cm.frame_id_mode) {
    return false;
  }
  int step = 0;
  // The marks are percentages of the optimal level: with 300000 bits and a mark of 30, fewer than
  // 90000 bits lead to a smaller picture.
  if (rc.buffer_level < config.resample_down_mark * rc.optimal_buffer_level / 100) {
    step = 1;
  } else if (rc.buffer_level > config.resample_up_mark * rc.optimal_buffer_level / 100) {
    step = -1;
  }
  // A higher mode is a smaller picture. The change is one mode at a time, and stops at full size
  // and at a half.
  cpi->horizontal_scaling = std::clamp(cpi->horizontal_scaling + step, 0, 3);
  cpi->vertical_scaling = std::clamp(cpi->vertical_scaling + step, 0, 3);
  const int width = CodedSize(config.width, cpi->horizontal_scaling);
  const int height = CodedSize(config.height, cpi->vertical_scaling);
  if (width == cm.width && height == cm.height) return false;

  // The same order as in ApplyConfig, for the same reason. The lookahead can stay, since the
  // source size is unchanged.
  vp8_remove_encoder_threads(cpi);
  cm.width = width;
  cm.height = height;
  cpi->built_width = cpi->built_height = 0;
  vp8_alloc_compressor_data(cpi);
  cpi->built_width = width;
  cpi->built_height = height;
  // vp8_alloc_compressor_data has freed the old one.
  if (config.noise_sensitivity > 0) MakeTemporalDenoiser(cpi);
  vp8_create_encoder_threads(cpi);
  return true;
}

vp8_comp* vp8_create_compressor(const vp8_encoder_config& config, uint32_t init_flags) {
  auto* cpi = new (std::nothrow) vp8_comp();
  if (!cpi) return nullptr;
  vp8_common& cm = cpi->common;
  cm.frame_id_mode = (init_flags & VID_CODEC_FRAME_ID_MODE) != 0;
  cm.resize_inter_frames = (init_flags & VID_CODEC_RESIZE_INTER_FRAMES) != 0;
  vp8_create_common(&cm);
  cm.version = config.version;
  vp8_setup_version(&cm);
  vp8_setup_block_ptrs(&cpi->mb);
  vp8_init_variance_sets(cpi);

  cpi->config = config;
  cpi->config.threads = 0;  // so that the change below makes them
  const double framerate = vp8_timebase_framerate(config);
  // Must be set before the configuration is applied, as SetRates passes it on to
  // vp8_new_framerate.
  cpi->rc.output_framerate = framerate > 0 ? framerate : 15;
  // The built sizes are still zero, so this allocates all the buffers. After a failure the
  // half-made compressor is taken apart and the caller gets null.
  if (vp8_change_config(cpi, config, nullptr) != VID_CODEC_OK) {
    vp8_remove_compressor(&cpi);
    return nullptr;
  }
  SetFirstState(cpi);
  SetUpMacroblock(cpi);
  vp8_set_speed_features(cpi);
  vp8_init_quantizer_tables(cpi);
  vp8_loop_filter_init(&cm);
  return cpi;
}

void vp8_remove_compressor(vp8_comp** cpi) {
  if (!*cpi) return;
  // The threads use what is freed next, so they must end first.
  vp8_remove_encoder_threads(*cpi);
  FreeCompressorData(*cpi);
  vp8_remove_common(&(*cpi)->common);
  delete *cpi;
  *cpi = nullptr;
}

vid_codec_err_t vp8_change_config(vp8_comp* cpi, const vp8_encoder_config& config,
                                  vid_codec_extra_t* extra) {
  // The loop filter may still be at work on the last frame, in buffers that a new size replaces.
  vp8_wait_for_loop_filter(cpi);
  // After an error cpi->config already holds the new settings, though not all of them have been
  // applied; `configured` remembers this until a later change succeeds.
  cpi->configured = vid_catch_errors(&cpi->common.error, [&] { ApplyConfig(cpi, config, extra); });
  return cpi->configured ? VID_CODEC_OK : cpi->common.error.error_code;
}

}  // namespace OrvanRTC
