/*
 * Checks what a caller has set and translates it into the compressor's own configuration.
 * vp8e_validate_config returns the text of the first rule broken, or null, and looks at the layers
 * after the rest has passed. vp8e_fill_config reports no errors and merely limits values to what
 * its signed fields can hold, so validation has to come first. Neither keeps any state, so both
 * can be run again on each change.
 */
#include "vp8/encoder/control/settings.h"

#include <algorithm>
#include <limits>

namespace OrvanRTC {
namespace {

// The VP8 frame header has 14 bits for each dimension.
constexpr uint32_t kMaxSize = 16383;

const char* CheckLayers(const vid_codec_enc_cfg_t& cfg) {
  const uint32_t layers = cfg.ts_number_layers;
  if (layers < 1 || layers > kVp8MaxLayers) return "ts_number_layers out of range [1..5]";
  // With a single layer the other ts_ fields are not looked at and may hold anything.
  if (layers == 1) return nullptr;
  if (cfg.ts_periodicity < 1 || cfg.ts_periodicity > 16)
    return "ts_periodicity out of range [..16]";
  for (uint32_t i = 1; i < layers; ++i) {
    // The rates are cumulative: a layer's own share is its rate less that of the layer below, and
    // it must come out positive.
    if (cfg.ts_target_bitrate[i] <= cfg.ts_target_bitrate[i - 1]) {
      return "ts_target_bitrate entries are not strictly increasing";
    }
  }
  if (cfg.ts_rate_decimator[layers - 1] != 1) {
    return "ts_rate_decimator[cfg->ts_number_layers-1] out of range [1..1]";
  }
  // Each layer doubles the frame rate of the one below, so three layers need the decimators 4, 2,
  // 1.
  for (uint32_t i = layers - 1; i > 0; --i) {
    if (cfg.ts_rate_decimator[i - 1] != 2 * cfg.ts_rate_decimator[i]) {
      return "ts_rate_decimator factors are not powers of 2";
    }
  }
  const uint32_t* const ids = cfg.ts_layer_id;
  // The earlier limit of 16 on ts_periodicity keeps this range inside the array. Entries beyond
  // the period are not checked.
  if (std::any_of(ids, ids + cfg.ts_periodicity, [layers](uint32_t id) { return id >= layers; })) {
    return "ts_layer_id[i] out of range [..cfg->ts_number_layers-1]";
  }
  return nullptr;
}

// Limits before the cast, so 3000000000 becomes 2147483647 and not a negative number. The limit
// itself must not be negative.
int32_t Limited(uint32_t value, int32_t limit = std::numeric_limits<int32_t>::max()) {
  return static_cast<int32_t>(std::min(value, static_cast<uint32_t>(limit)));
}

}  // namespace

const vid_codec_enc_cfg_t kVp8DefaultConfig = [] {
  // Fields not named below stay zero. With kf_mode 1 and kf_min_dist 0, vp8e_fill_config turns
  // auto_key on outside the frame-id mode.
  vid_codec_enc_cfg_t cfg = {};
  cfg.g_w = 320;
  cfg.g_h = 240;
  cfg.g_timebase = {1, 30};
  cfg.rc_resize_up_thresh = 60;
  cfg.rc_resize_down_thresh = 30;
  cfg.rc_target_kbps = 256;
  cfg.rc_min_quantizer = 4;
  cfg.rc_max_quantizer = 63;
  cfg.rc_undershoot_pct = cfg.rc_overshoot_pct = 100;
  cfg.rc_buffer_ms = 6000;
  cfg.rc_buffer_initial_ms = 4000;
  cfg.rc_buffer_optimal_ms = 5000;
  cfg.rc_2pass_vbr_bias_pct = 50;
  cfg.rc_2pass_vbr_max_section_pct = 400;
  cfg.kf_mode = 1;
  cfg.kf_max_dist = 128;
  cfg.ts_number_layers = 1;
  return cfg;
}();

const char* vp8e_validate_config(const vid_codec_enc_cfg_t& cfg, const vp8e_extra_cfg& extra,
                                 bool final) {
  // In these modes cq_level must lie between the two quantisers, but that is asked only when
  // `final` is set. A caller can thus change cq_level and the quantisers in separate calls, in
  // either order.
  const bool limits_quality = cfg.rc_end_usage == 2 || cfg.rc_end_usage == 3;
  const struct {
    bool valid;
    const char* text;
  } checks[] = {
      {cfg.g_w >= 1 && cfg.g_w <= kMaxSize, "g_w out of range [1..16383]"},
      {cfg.g_h >= 1 && cfg.g_h <= kMaxSize, "g_h out of range [1..16383]"},
      {cfg.g_timebase.den >= 1 && cfg.g_timebase.den <= 1000000000,
       "g_timebase.den out of range [1..1000000000]"},
      {cfg.g_timebase.num >= 1 && cfg.g_timebase.num <= cfg.g_timebase.den,
       "g_timebase.num out of range [1..cfg->g_timebase.den]"},
      {cfg.g_profile <= 3, "g_profile out of range [..3]"},
      {cfg.rc_max_quantizer <= 63, "rc_max_quantizer out of range [..63]"},
      {cfg.rc_min_quantizer <= cfg.rc_max_quantizer,
       "rc_min_quantizer out of range [..cfg->rc_max_quantizer]"},
      {cfg.g_threads <= 64, "g_threads out of range [..64]"},
      {cfg.g_lag_in_frames == 0, "g_lag_in_frames out of range [..0]"},
      {cfg.rc_end_usage <= 3, "rc_end_usage out of range [VID_VBR..VID_Q]"},
      {cfg.rc_undershoot_pct <= 1000, "rc_undershoot_pct out of range [..1000]"},
      {cfg.rc_overshoot_pct <= 1000, "rc_overshoot_pct out of range [..1000]"},
      {cfg.rc_2pass_vbr_bias_pct <= 100, "rc_2pass_vbr_bias_pct out of range [..100]"},
      {cfg.kf_mode <= 1, "kf_mode out of range [VID_KF_DISABLED..VID_KF_AUTO]"},
      {cfg.rc_dropframe_thresh <= 100, "rc_dropframe_thresh out of range [..100]"},
      {cfg.rc_resize_up_thresh <= 100, "rc_resize_up_thresh out of range [..100]"},
      {cfg.rc_resize_down_thresh <= 100, "rc_resize_down_thresh out of range [..100]"},
      {cfg.g_pass == 0, "g_pass out of range [VID_RC_ONE_PASS..VID_RC_ONE_PASS]"},
      {cfg.kf_mode != 1 || cfg.kf_min_dist == 0 || cfg.kf_min_dist == cfg.kf_max_dist,
       "kf_min_dist not supported in auto mode, use 0 or kf_max_dist instead."},
      {extra.enable_auto_alt_ref <= 1, "enable_auto_alt_ref expected boolean"},
      {extra.cpu_used >= -16 && extra.cpu_used <= 16, "cpu_used out of range [-16..16]"},
      {extra.noise_sensitivity <= 6, "noise_sensitivity out of range [..6]"},
      {extra.token_partitions <= 3,
       "token_partitions out of range [VP8_ONE_TOKENPARTITION..VP8_EIGHT_TOKENPARTITION]"},
      {extra.Sharpness <= 7, "Sharpness out of range [..7]"},
      {extra.arnr_max_frames <= 15, "arnr_max_frames out of range [0..15]"},
      {extra.arnr_strength <= 6, "arnr_strength out of range [..6]"},
      {extra.arnr_type >= 1 && extra.arnr_type <= 3, "arnr_type out of range [1..3]"},
      {extra.cq_level <= 63, "cq_level out of range [0..63]"},
      {!final || !limits_quality ||
           (extra.cq_level >= cfg.rc_min_quantizer && extra.cq_level <= cfg.rc_max_quantizer),
       "cq_level out of range [cfg->rc_min_quantizer..cfg->rc_max_quantizer]"},
  };
  // The order of the table decides which text a caller sees when several settings are wrong. The
  // texts are literals, so the pointer outlives the table.
  for (const auto& check : checks) {
    if (!check.valid) return check.text;
  }
  return CheckLayers(cfg);
}

vp8_encoder_config vp8e_fill_config(const vid_codec_enc_cfg_t& cfg, const vp8e_extra_cfg& extra,
                                    bool frame_id_mode) {
  // Rates are later multiplied by 1000; at this limit that gives 2000000000 bits, which still fits
  // a signed 32-bit number.
  constexpr int32_t kMaxKbps = 2000000;
  vp8_encoder_config config = {};
  config.version = Limited(cfg.g_profile);
  config.width = Limited(cfg.g_w);
  config.height = Limited(cfg.g_h);
  config.timebase_num = Limited(cfg.g_timebase.num);
  config.timebase_den = Limited(cfg.g_timebase.den);
  config.target_kbps = Limited(cfg.rc_target_kbps, kMaxKbps);
  config.noise_sensitivity = Limited(extra.noise_sensitivity);
  config.sharpness = Limited(extra.Sharpness);
  // Signed already, and negative values are valid, so it doesn't go through Limited.
  config.cpu_used = extra.cpu_used;
  config.mode = VP8_REAL_TIME;

  // The two modes read the setting in opposite ways.
  config.auto_key =
      frame_id_mode ? cfg.kf_mode == 0 : cfg.kf_mode == 1 && cfg.kf_min_dist != cfg.kf_max_dist;
  // If auto_key is off because both key frame distances are equal, the encoder interface counts
  // the frames itself and forces the key frames.
  config.key_frequency = Limited(cfg.kf_max_dist);

  config.end_usage = static_cast<vp8_end_usage>(cfg.rc_end_usage);
  config.undershoot_pct = Limited(cfg.rc_undershoot_pct);
  config.overshoot_pct = Limited(cfg.rc_overshoot_pct);
  config.starting_buffer_ms = Limited(cfg.rc_buffer_initial_ms);
  config.optimal_buffer_ms = Limited(cfg.rc_buffer_optimal_ms);
  config.maximum_buffer_ms = Limited(cfg.rc_buffer_ms);
  // These two are still on the caller's scale of 0..63. vp8_quantizer_table turns them into
  // indices where the rate control takes them over.
  config.worst_allowed_q = Limited(cfg.rc_max_quantizer);
  config.best_allowed_q = Limited(cfg.rc_min_quantizer);
  config.cq_level = Limited(extra.cq_level);

  config.allow_resampling = cfg.rc_resize_allowed != 0;
  config.resample_down_mark = Limited(cfg.rc_resize_down_thresh);
  config.resample_up_mark = Limited(cfg.rc_resize_up_thresh);
  config.drop_mark = Limited(cfg.rc_dropframe_thresh);
  config.play_alternate = extra.enable_auto_alt_ref != 0;
  config.threads = Limited(cfg.g_threads);
  config.token_partitions = Limited(extra.token_partitions);
  config.encode_breakout = Limited(extra.static_threshold);
  // The frame-id mode ignores the caller's choice here.
  config.error_resilient_mode = frame_id_mode ? 0 : cfg.g_error_resilient_mode;
  config.tuning = Limited(extra.tuning_mode);

  config.number_of_layers = Limited(cfg.ts_number_layers);
  // With one layer these fields stay zero, so whoever divides by a decimator has to allow for
  // that.
  if (config.number_of_layers > 1) {
    for (int i = 0; i < kVp8MaxLayers; ++i) {
      config.layer_kbps[i] = Limited(cfg.ts_target_bitrate[i], kMaxKbps);
      config.layer_decimator[i] = Limited(cfg.ts_rate_decimator[i]);
    }
    config.layer_periodicity = Limited(cfg.ts_periodicity);
    // Copies the whole table, though only the first layer_periodicity entries have passed the
    // check.
    for (int i = 0; i < 16; ++i) config.layer_id[i] = Limited(cfg.ts_layer_id[i]);
  }
  return config;
}

}  // namespace OrvanRTC
