/*
 * Turns queued pictures into packets, at most one for each call. vp8_get_compressed_data pops a
 * picture and hands it to CodeEntry, which restores layer state, picks a frame buffer and runs
 * EncodeFrameToDataRate, then settles the probabilities and clears the caller's requests. When the
 * result shows a new scene, the same picture is coded a second time. The loop filter may still be
 * running when a call returns, so the next call waits for it first. Errors raised while coding end
 * in one place, which makes the next frame a key frame.
 */
#include "vp8/encoder/control/frame_driver.h"

#include <algorithm>
#include <cstring>

#include "system_wrappers/tick_time.h"
#include "vp8/encoder/control/compressor.h"
#include "vp8/encoder/control/cyclic_refresh.h"
#include "vp8/encoder/control/denoiser_mode.h"
#include "vp8/encoder/control/frame_ids.h"
#include "vp8/encoder/control/frame_scaler.h"
#include "vp8/encoder/control/lookahead.h"
#include "vp8/encoder/control/partial_frame.h"
#include "vp8/encoder/control/rate_control.h"
#include "vp8/encoder/control/reference_frames.h"
#include "vp8/encoder/control/temporal_layers.h"
#include "vp8/encoder/macroblock/encode_frame.h"
#include "vp8/encoder/macroblock/encoder_threads.h"
#include "vp8/encoder/macroblock/pick_filter_level.h"
#include "vp8/encoder/macroblock/quantize.h"
#include "vp8/encoder/macroblock/temporal_denoiser.h"
#include "vp8/encoder/stream/frame_probabilities.h"
#include "vp8/encoder/stream/pack_bitstream.h"

namespace OrvanRTC {
namespace {

constexpr int kDenoiserPicksMode = 4;  // noise sensitivity

bool IsKeyFrame(const vp8_comp* cpi) { return cpi->common.frame_type == VP8_KEY_FRAME; }

bool KeyFrameIsDue(const vp8_comp* cpi) {
  const vp8_encoder_config& config = cpi->config;
  // A key frame is due for the first frame, for a request in bit 0 of the flags, or by the
  // interval: with a key_frequency of 30, at counts of 30, 60 and so on. The check for 0 keeps the
  // remainder from dividing by it.
  return cpi->common.frame_count == 0 || (cpi->frame_flags & 1) != 0 ||
         (config.auto_key && config.key_frequency > 0 &&
          cpi->frames_since_key % config.key_frequency == 0);
}

void CountFrame(vp8_comp* cpi) {
  // Runs for dropped frames too, so the key interval and the layer pattern keep step with the
  // input.
  if (!cpi->common.show_frame) return;
  ++cpi->common.frame_count;
  ++cpi->frames_since_key;
  ++cpi->temporal_pattern_counter;
}

void SetFrameType(vp8_comp* cpi) {
  vp8_common& cm = cpi->common;
  if (cpi->force_next_key_frame || KeyFrameIsDue(cpi)) cm.frame_type = VP8_KEY_FRAME;
  if (cm.frame_id_mode) vp8_start_frame_id(cpi);
  if (!IsKeyFrame(cpi)) {
    vp8_find_closest_reference(cpi);
    return;
  }
  cpi->force_next_key_frame = false;
  vp8_setup_features(cpi);
  // Decoders start without deltas, so all are sent.
  vp8_macroblockd& xd = cpi->mb.xd;
  std::fill_n(xd.last_ref_lf_deltas, 4, int8_t{0});
  std::fill_n(xd.last_mode_lf_deltas, 4, int8_t{0});
  cpi->source_alt_ref_active = false;
  std::fill_n(cpi->mb.threshold_multipliers, kVp8CandidateModes, 128);
  std::memset(cpi->consec_zero_last, 0, cm.mb_count);
  if (cpi->temporal_denoiser && cpi->config.noise_sensitivity == kDenoiserPicksMode) {
    vp8_denoiser_set_parameters(cpi->temporal_denoiser, VP8_DENOISE_ALL);
  }
}

void ScaleSource(vp8_comp* cpi) {
  cpi->Source = cpi->unscaled_source;
  if (cpi->horizontal_scaling == 0 && cpi->vertical_scaling == 0) return;
  vp8_scale_frame(cpi->unscaled_source, &cpi->scaled_source, &cpi->common.temp_scale_frame,
                  cpi->horizontal_scaling, cpi->vertical_scaling);
  vp8_yv12_extend_frame_borders(&cpi->scaled_source);
  cpi->Source = &cpi->scaled_source;
}

// Frames that renew ALTREF, GOLDEN, and the others.
int SkipKind(const vp8_common& cm) {
  // ALTREF wins when both are renewed.
  return cm.refresh_alt_ref_frame ? 2 : cm.refresh_golden_frame ? 1 : 0;
}

void SetSkipProbability(vp8_comp* cpi) {
  if (!cpi->common.mb_no_coeff_skip) return;
  // Starts from the table entry for this index; a nonzero value from the last frame of the same
  // kind takes its place. A remembered 252 is cut to 250, while key frames use the table's value
  // as it is.
  int prob = cpi->base_skip_probs[cpi->common.base_qindex];
  if (!IsKeyFrame(cpi)) {
    const int last = cpi->last_skip_probs[SkipKind(cpi->common)];
    if (last) prob = last;
    prob = std::clamp(prob, 5, 250);
  }
  cpi->prob_skip_false = static_cast<uint8_t>(prob);
}

void RememberSkipProbability(vp8_comp* cpi) {
  if (IsKeyFrame(cpi)) return;
  const int kind = SkipKind(cpi->common);
  cpi->last_skip_probs[kind] = cpi->prob_skip_false;
  // Only frames that renew neither GOLDEN nor ALTREF update the table by index.
  if (kind == 0) cpi->base_skip_probs[cpi->common.base_qindex] = cpi->prob_skip_false;
}

void ChooseQuantiser(vp8_comp* cpi) {
  cpi->q = vp8_regulate_q(cpi, cpi->rc.this_frame_target);
  // What it shows finer than its reference would be coded again each time, as nothing builds on it.
  if (cpi->common.non_reference && !IsKeyFrame(cpi)) cpi->q = std::max(cpi->q, cpi->rc.reference_q);
  // Segments store differences from the frame's index, so this must follow the last change to it.
  if (cpi->cyclic_refresh_enabled) vp8_cyclic_background_refresh(cpi, cpi->q);
}

void ReadStatistics(vp8_comp* cpi) {
  const vp8_frame_statistics& statistics = cpi->mb.statistics;
  const uint32_t* const counts = statistics.reference;
  const uint64_t total =
      uint64_t{counts[0]} + counts[LAST_FRAME] + counts[GOLDEN_FRAME] + counts[ALTREF_FRAME];
  if (IsKeyFrame(cpi)) {
    cpi->percent_intra = 100;
  } else if (total > 0) {
    cpi->percent_intra = static_cast<int32_t>(uint64_t{counts[INTRA_FRAME]} * 100 / total);
  }
  // Rates are in 1/256 bit: a total_rate of 256000 is 1000 bits, and savings of 200 leave 800. The
  // clamp keeps the size from going below 0 when the savings exceed the rate.
  const int64_t size = (statistics.total_rate >> 8) - vp8_estimate_entropy_savings(cpi);
  cpi->rc.projected_frame_size = static_cast<int32_t>(std::clamp<int64_t>(size, 0, INT32_MAX));
}

// What later frames may build on. In the standard mode inter frames leave LAST as it is, and with
// it everything that later frames need, so that one of them can be lost without harm.
void SetRenewals(vp8_comp* cpi) {
  vp8_common& cm = cpi->common;
  if (IsKeyFrame(cpi)) {
    cm.refresh_last_frame = true;
  } else if (!cm.frame_id_mode) {
    // This overrides the LAST bit that vp8_update_reference may have set.
    cm.refresh_last_frame = false;
    if (!cm.refresh_golden_frame && !cm.refresh_alt_ref_frame) cm.refresh_entropy_probs = false;
  }
  // A golden renewal hands the old golden picture on to ALTREF, unless the caller named the
  // renewals or error resilience is on.
  const bool keeps_old_golden =
      cm.refresh_golden_frame && !cpi->updates_given && !cpi->config.error_resilient_mode;
  cm.copy_buffer_to_arf = keeps_old_golden ? 2 : 0;
  if (cpi->config.error_resilient_mode) cm.refresh_entropy_probs = false;
}

void UpdateStatistics(vp8_comp* cpi) {
  vp8_common& cm = cpi->common;
  vp8_find_equal_references(cpi);
  if (!cpi->config.error_resilient_mode) {
    if (cpi->config.play_alternate && cm.refresh_alt_ref_frame && !IsKeyFrame(cpi)) {
      vp8_update_alt_ref_frame_stats(cpi);
    } else {
      vp8_update_golden_frame_stats(cpi);
    }
  }
  vp8_macroblockd& xd = cpi->mb.xd;
  xd.update_mb_segmentation_map = xd.update_mb_segmentation_data = false;
  xd.mode_ref_lf_delta_update = false;
}

// Leaves the size 0 when the frame is dropped.
void EncodeFrameToDataRate(vp8_comp* cpi, vp8_compressed_frame* out, uint8_t* dest,
                           uint8_t* dest_end) {
  vp8_common& cm = cpi->common;
  vp8_rate_control& rc = cpi->rc;
  // A target of 500000 at 25 frames a second gives 20000 for each.
  rc.per_frame_bandwidth =
      static_cast<int32_t>(static_cast<double>(rc.target_bandwidth) / rc.framerate);
  cm.copy_buffer_to_gf = cm.copy_buffer_to_arf = 0;
  cpi->mb.zbin_mode_boost = 0;
  cpi->mb.zbin_mode_boost_enabled = true;
  // Frames may be lost, so each brings its segments.
  vp8_macroblockd& xd = cpi->mb.xd;
  xd.update_mb_segmentation_map = xd.update_mb_segmentation_data = xd.segmentation_enabled;
  SetFrameType(cpi);
  cm.ref_frame_sign_bias[ALTREF_FRAME] = cpi->source_alt_ref_active;
  vp8_update_rd_ref_frame_probs(cpi);

  // A dropped frame leaves before any coding: its id is given back, but it is still counted.
  if (vp8_drop_by_decimation(cpi) || !vp8_pick_frame_size(cpi)) {
    if (cm.frame_id_mode) vp8_take_back_frame_id(cpi);
    CountFrame(cpi);
    return;
  }

  vp8_set_q_bounds(cpi);
  ChooseQuantiser(cpi);
  int under_limit, over_limit;
  vp8_compute_frame_size_bounds(cpi, &under_limit, &over_limit);
  // A new size changes the macroblock count, so the quantiser and the segment map that goes with
  // it are chosen again before anything is scaled or coded.
  if (IsKeyFrame(cpi) && vp8_resize_key_frame(cpi)) ChooseQuantiser(cpi);
  ScaleSource(cpi);
  if (cm.frame_id_mode && !cpi->codes_again) vp8_note_changes(cpi);
  vp8_set_quantizer(cpi, cpi->q);
  SetSkipProbability(cpi);
  if (IsKeyFrame(cpi)) vp8_setup_key_frame(cpi);

  vp8_encode_frame(cpi);
  ReadStatistics(cpi);
  const bool relaxed = vp8_relax_active_worst_quality(cpi, over_limit);
  vp8_remember_motion(cpi);
  if (cpi->config.number_of_layers == 1) vp8_update_gf_useage_maps(cpi);

  SetRenewals(cpi);
  cm.frame_to_show = &cm.yv12_fb[cm.new_fb_idx];
  if (cpi->temporal_denoiser && cpi->config.noise_sensitivity == kDenoiserPicksMode &&
      !IsKeyFrame(cpi) && cpi->frames_since_key % 8 == 0) {
    vp8_adaptive_denoiser_mode(cpi);
  }
  // Either another thread takes the filtering or it is done here. The driver may go on to renew
  // references meanwhile, but the header carries the filter level, so packing waits until that is
  // known.
  if (!vp8_start_loop_filter(cpi)) vp8_loopfilter_frame(cpi);
  vp8_update_reference_frames(cpi);
  vp8_wait_for_filter_level(cpi);
  out->size = vp8_pack_bitstream(cpi, dest, dest_end);

  cm.last_frame_type = cm.frame_type;
  rc.total_bytes += static_cast<int64_t>(out->size);
  rc.projected_frame_size = static_cast<int32_t>(out->size * 8);
  cpi->shows_new_scene = vp8_shows_new_scene(cpi);
  if (!relaxed && !cpi->codes_part) vp8_update_rate_correction_factors(cpi, 2);
  rc.last_q[cm.frame_type] = cm.base_qindex;
  if (IsKeyFrame(cpi)) vp8_adjust_key_frame_context(cpi);
  const bool taken_back =
      cpi->shows_new_scene ||
      (cm.frame_id_mode && vp8_take_back_oversized_frame(cpi, rc.projected_frame_size));
  if (cm.refresh_last_frame && !taken_back) {
    // With a target of 20000, a frame of 9000 bits leaves its index as a floor for later
    // non-reference frames in ChooseQuantiser; one of 12000 sets 0, which is no floor.
    const bool is_fine = rc.projected_frame_size < rc.this_frame_target / 2;
    rc.reference_q = is_fine ? cm.base_qindex : 0;
  }
  vp8_account_for_frame(cpi, taken_back);
  RememberSkipProbability(cpi);
  if (cm.frame_id_mode && !taken_back) vp8_remember_sent_size(cpi);

  // Bit 0 is a key frame, bit 1 GOLDEN, bit 2 ALTREF: a key frame that renews both gives 7.
  out->flags = IsKeyFrame(cpi) | cm.refresh_golden_frame << 1 | cm.refresh_alt_ref_frame << 2;
  UpdateStatistics(cpi);
  CountFrame(cpi);
}

// Probabilities serve the next frame, or those that stood before this one come back.
void KeepContexts(vp8_comp* cpi) {
  vp8_common& cm = cpi->common;
  // The restore comes first, so that the copies kept for each renewed reference hold the
  // probabilities that last, not those of this one frame.
  if (cpi->saved_context_valid) cm.fc = cm.saved_fc;
  cpi->saved_context_valid = false;
  if (cm.refresh_alt_ref_frame) cpi->alt_ref_context = cm.fc;
  if (cm.refresh_golden_frame) cpi->golden_context = cm.fc;
  if (cm.refresh_last_frame) cpi->last_context = cm.fc;
}

void ResetRequests(vp8_comp* cpi) {
  vp8_common& cm = cpi->common;
  // Back to the defaults that a frame has without requests. A dropped frame doesn't come here, so
  // the renewals the caller asked for stay for the next picture.
  cm.refresh_entropy_probs = true;
  cm.refresh_alt_ref_frame = cm.refresh_golden_frame = false;
  cm.refresh_last_frame = true;
  cm.frame_type = VP8_INTER_FRAME;
  cpi->updates_given = false;
}

// An average of 0 means none yet and takes the value whole; later values weigh one eighth: 800 and
// then 1600 give 900.
void Smooth(uint32_t* average, uint32_t value) {
  *average = *average == 0 ? value : (value + 7 * *average) / 8;
}

// For the automatic choice of speed.
void RememberDuration(vp8_comp* cpi, vp8_frame_type frame_type, uint32_t microseconds) {
  if (frame_type == VP8_INTER_FRAME) Smooth(&cpi->average_encode_time, microseconds);
  if (microseconds / 2 > 0) Smooth(&cpi->average_pick_mode_time, microseconds / 2);
}

void MeasurePsnr(const vp8_comp* cpi, vp8_psnr* psnr) {
  const yv12_buffer_config& source = *cpi->Source;
  const yv12_buffer_config& coded = *cpi->common.frame_to_show;
  const int width = cpi->common.width, height = cpi->common.height;
  *psnr = {};
  // Planes 1 to 3 are Y, U and V; entry 0 gathers their sums as they are measured, so its ratio is
  // taken only after all three.
  const auto measure = [&](int plane, const uint8_t* a, int a_stride, const uint8_t* b,
                           int b_stride, int w, int h) {
    psnr->samples[plane] = static_cast<uint32_t>(w) * h;
    psnr->squared_error[plane] =
        static_cast<uint64_t>(vp8_calc_plane_sse(a, a_stride, b, b_stride, w, h));
    psnr->samples[0] += psnr->samples[plane];
    psnr->squared_error[0] += psnr->squared_error[plane];
  };
  const int uv_width = (width + 1) / 2, uv_height = (height + 1) / 2;
  measure(1, source.y_buffer, source.y_stride, coded.y_buffer, coded.y_stride, width, height);
  measure(2, source.u_buffer, source.uv_stride, coded.u_buffer, coded.uv_stride, uv_width,
          uv_height);
  measure(3, source.v_buffer, source.uv_stride, coded.v_buffer, coded.uv_stride, uv_width,
          uv_height);
  for (int i = 0; i < 4; ++i) {
    psnr->psnr[i] =
        vp8_mse_to_psnr(psnr->samples[i], 255, static_cast<double>(psnr->squared_error[i]));
  }
}

// Where ticks are much shorter than frames, the frames' duration says how many there are a second.
void FollowDuration(vp8_comp* cpi, const vp8_lookahead_entry& entry) {
  const vp8_encoder_config& config = cpi->config;
  const int64_t duration = entry.ts_end - entry.ts_start;
  // A time base that gives a rate of its own wins, and a duration of 0 or less would give no
  // usable rate. One of 333333 ticks gives about 30 frames a second.
  if (cpi->common.frame_id_mode || vp8_timebase_framerate(config) > 0 || duration <= 0) return;
  constexpr double kTicksPerSecond = 10000000;
  vp8_new_framerate(cpi, kTicksPerSecond / static_cast<double>(duration));
}

void CodeEntry(vp8_comp* cpi, const vp8_lookahead_entry& entry, vp8_compressed_frame* frame,
               uint8_t* dest, uint8_t* dest_end) {
  const int64_t start_us = TickTime::NowUs();
  vp8_common& cm = cpi->common;
  cm.show_frame = true;
  cm.frame_type = VP8_INTER_FRAME;
  cpi->shows_new_scene = false;
  cpi->frame_flags = entry.flags;
  cpi->zero_mv_percent = static_cast<int32_t>(int64_t{cpi->zero_mv_count} * 100 / cm.mb_count);
  FollowDuration(cpi, entry);
  const bool layered = cpi->config.number_of_layers > 1;
  if (layered) {
    vp8_update_layer_contexts(cpi);
    const int periodicity = cpi->config.layer_periodicity;
    // The counter walks the pattern: at 5, with a periodicity of 4, the frame belongs to
    // layer_id[1]. The layer's state must be in place before coding and is saved again at the end,
    // even for a dropped frame.
    vp8_restore_layer_context(cpi,
                              cpi->config.layer_id[cpi->temporal_pattern_counter % periodicity]);
  }
  vp8_choose_new_frame_buffer(&cm);
  EncodeFrameToDataRate(cpi, frame, dest, dest_end);

  RememberDuration(cpi, cm.frame_type, static_cast<uint32_t>(TickTime::NowUs() - start_us));
  // KeepContexts reads the refresh flags that ResetRequests overwrites, so it goes first.
  KeepContexts(cpi);
  if (frame->size > 0) {
    cpi->droppable = !vp8_frame_is_reference(cpi);
    ResetRequests(cpi);
  }
  if (layered) vp8_save_layer_context(cpi);
}

}  // namespace

int vp8_receive_raw_frame(vp8_comp* cpi, uint32_t flags, const yv12_buffer_config* source,
                          int64_t start, int64_t end) {
  if (!cpi->configured) return -1;
  return vp8_lookahead_push(cpi->lookahead, source, start, end, flags) == 0 ? 0 : -1;
}

int vp8_get_compressed_data(vp8_comp* cpi, vp8_compressed_frame* frame, uint8_t* dest,
                            uint8_t* dest_end, bool with_psnr) {
  *frame = {};
  if (!cpi || !cpi->configured) return -1;
  // The filter of the previous frame may still be writing to a reference.
  vp8_wait_for_loop_filter(cpi);
  vp8_lookahead_entry* const entry = vp8_lookahead_pop(cpi->lookahead);
  if (!entry) return -1;
  cpi->unscaled_source = &entry->img;
  frame->start = entry->ts_start;
  frame->end = entry->ts_end;

  // Coding may raise an error at any depth, and control then comes back here with false. On a new
  // scene the second packet is written over the first, from the same dest; shows_new_scene isn't
  // looked at again, so there is no third try.
  const bool whole = vid_catch_errors(&cpi->common.error, [&] {
    CodeEntry(cpi, *entry, frame, dest, dest_end);
    if (!cpi->shows_new_scene) return;
    vp8_wait_for_loop_filter(cpi);
    vp8_begin_new_scene(cpi);
    CodeEntry(cpi, *entry, frame, dest, dest_end);
  });
  vp8_end_partial_frame(cpi);
  if (!whole) {
    // The references may be half done, so the next picture must be a key frame, which needs none
    // of them. Saved probabilities come back and the caller's requests are dropped.
    vp8_wait_for_loop_filter(cpi);
    KeepContexts(cpi);
    ResetRequests(cpi);
    cpi->force_next_key_frame = true;
    frame->size = 0;
    return VID_CODEC_CORRUPT_FRAME;
  }
  if (with_psnr && frame->size > 0) {
    vp8_wait_for_loop_filter(cpi);
    MeasurePsnr(cpi, &frame->psnr);
  }
  return 0;
}

int vp8_get_preview_raw_frame(vp8_comp* cpi, yv12_buffer_config* dest, const vp8_ppflags& flags) {
  // There is nothing to show before a frame has been coded, or while a renewal of ALTREF is
  // pending.
  if (!cpi->configured || cpi->common.refresh_alt_ref_frame || !cpi->common.frame_to_show) {
    return -1;
  }
  vp8_wait_for_loop_filter(cpi);
  return vp8_post_proc_frame(&cpi->common, dest, flags);
}

void vp8_loopfilter_frame(vp8_comp* cpi) {
  vp8_common& cm = cpi->common;
  // Once the level is known the driver goes on, and may change all but what the filter reads.
  const vp8_frame_type frame_type = cm.frame_type;
  yv12_buffer_config* const frame = cm.frame_to_show;
  if (cm.no_loop_filter) {
    cm.filter_level = 0;
  } else if (cpi->sf.auto_filter) {
    vp8_pick_filter_level(cpi->Source, cpi);
  } else {
    vp8_pick_filter_level_fast(cpi->Source, cpi);
  }
  const bool filters = cm.filter_level > 0;
  // From here on the driver may write to cm again, so the level was compared with 0 beforehand.
  vp8_release_filter_level(cpi);
  if (filters) vp8_loop_filter_frame(&cm, &cpi->mb.xd, frame_type);
  // Borders repeat the edge pixels, so they are made after filtering, and also when the level is
  // 0.
  vp8_yv12_extend_frame_borders(frame);
}

int64_t vp8_calc_plane_sse(const uint8_t* source, int source_stride, const uint8_t* reconstruction,
                           int stride, int width, int height) {
  int64_t total = 0;
  const auto add_samples = [&](int row, int from, int to) {
    const uint8_t* const a = source + static_cast<ptrdiff_t>(row) * source_stride;
    const uint8_t* const b = reconstruction + static_cast<ptrdiff_t>(row) * stride;
    for (int x = from; x < to; ++x) total += (a[x] - b[x]) * (a[x] - b[x]);
  };
  // Whole 16x16 blocks go through the kernel and the rest sample by sample. Of 40x20, two blocks
  // cover 32x16, the inner loop adds the 8 columns beside them, and the last 4 rows are added in
  // full.
  const int whole_width = width & ~15;
  int row = 0;
  for (; row + 16 <= height; row += 16) {
    for (int x = 0; x < whole_width; x += 16) {
      uint32_t sse;
      vp8_kernels.mse16x16(source + static_cast<ptrdiff_t>(row) * source_stride + x, source_stride,
                           reconstruction + static_cast<ptrdiff_t>(row) * stride + x, stride, &sse);
      total += sse;
    }
    for (int i = 0; i < 16; ++i) add_samples(row + i, whole_width, width);
  }
  for (; row < height; ++row) add_samples(row, 0, width);
  return total;
}

int64_t vp8_calc_frame_error(const yv12_buffer_config* source,
                             const yv12_buffer_config* reconstruction) {
  // Only whole macroblocks count: a height of 1080 is cut to 1072, so the kernel does all the
  // work.
  return vp8_calc_plane_sse(source->y_buffer, source->y_stride, reconstruction->y_buffer,
                            reconstruction->y_stride, source->y_width & ~15,
                            source->y_height & ~15);
}

}  // namespace OrvanRTC
