// What the compressor is set to. The interface fills it; the compressor keeps its own copy, in
// which some numbers have other units.
#ifndef VP8_ENCODER_VP8_ENCODER_CONFIG_H_
#define VP8_ENCODER_VP8_ENCODER_CONFIG_H_

#include <cstdint>

namespace OrvanRTC {

constexpr int kVp8MaxLayers = 5;

enum vp8_end_usage : int32_t {
  VP8_USAGE_LOCAL_PLAYBACK,
  VP8_USAGE_STREAMING,  // with a model of the receiver's buffer
  VP8_USAGE_CONSTRAINED_QUALITY,
  VP8_USAGE_CONSTANT_QUALITY,
};

// The interface only asks for real time.
enum vp8_encoder_mode : int32_t { VP8_REAL_TIME, VP8_GOOD_QUALITY, VP8_BEST_QUALITY };

// Bits of error_resilient_mode.
enum vp8_error_resilience : int32_t {
  VP8_ERROR_RESILIENT = 1,
  VP8_INDEPENDENT_PARTITIONS = 2,
};

// Quantisers go from 0 to 63 here.
struct vp8_encoder_config {
  int32_t version;  // 0..3
  int32_t width, height;
  int32_t timebase_num, timebase_den;
  int32_t target_kbps;
  int32_t noise_sensitivity;
  int32_t sharpness;
  int32_t cpu_used;  // -16..16; a negative one fixes the speed
  vp8_encoder_mode mode;

  bool auto_key;
  int32_t key_frequency;  // 0: no periodic key frames

  vp8_end_usage end_usage;
  int32_t undershoot_pct, overshoot_pct;
  int32_t starting_buffer_ms, optimal_buffer_ms, maximum_buffer_ms;
  int32_t worst_allowed_q, best_allowed_q;
  int32_t cq_level;

  bool allow_resampling;
  int32_t resample_down_mark, resample_up_mark;  // percent of the optimal level
  int32_t drop_mark;    // percent of the optimal level below which frames are dropped; 0: never
  bool play_alternate;  // ALTREF frames get bits of their own
  int32_t threads;
  int32_t token_partitions;      // log2 of their number
  int32_t encode_breakout;       // squared error below which a macroblock stays as predicted
  int32_t error_resilient_mode;  // vp8_error_resilience
  int32_t tuning;                // 1: structural similarity

  int32_t number_of_layers;
  int32_t layer_kbps[kVp8MaxLayers];  // each with the layers below
  int32_t layer_decimator[kVp8MaxLayers];
  int32_t layer_periodicity;
  int32_t layer_id[16];
};

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_VP8_ENCODER_CONFIG_H_
