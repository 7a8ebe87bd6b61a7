#include "modules/video_coding/codecs/vp8/encoder_config.h"

#include <algorithm>

#include "common_video/video_packet.h"
#include "vp8/common/vid_codec.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kOptimalBufferMs = 600;

// Threads wait for each other more than they help, unless pictures are large.
uint32_t Threads(const VideoCodec& codec, int32_t cores) {
  if (codec.width * codec.height <= 1280 * 960) return 1;
  return cores >= 6 ? 3 : cores >= 3 ? 2 : 1;
}

}  // namespace

void FillVP8Config(const VideoCodec& codec, int32_t cores, vid_codec_enc_cfg_t* config) {
  config->g_w = codec.width;
  config->g_h = codec.height;
  config->g_timebase = {1, 90000};
  config->g_threads = Threads(codec, cores);
  config->g_error_resilient_mode = codec.vp8.resilience == 1 || codec.vp8.temporal_layers > 1;
  config->g_lag_in_frames = 0;
  config->g_pass = 0;

  config->rc_target_kbps = codec.start_bitrate;
  config->rc_end_usage = 1;  // constant rate
  config->rc_dropframe_thresh = !CustomCodecModeFlag && codec.vp8.frame_dropping ? 30 : 0;
  config->rc_resize_allowed = codec.vp8.automatic_resize;
  config->rc_min_quantizer = 2;
  config->rc_max_quantizer = codec.max_quantiser;
  config->rc_undershoot_pct = 100;
  // Key pictures don't count as taken from the buffer, what later ones save for them fills it: with
  // regular ones it always looks full.
  config->rc_overshoot_pct = CustomCodecModeFlag ? 15 : 0;
  config->rc_buffer_initial_ms = 500;
  config->rc_buffer_optimal_ms = kOptimalBufferMs;
  config->rc_buffer_ms = 1000;

  const bool periodic_key_frames = !codec.vp8.feedback_mode && codec.vp8.key_frame_interval > 0;
  config->kf_mode = periodic_key_frames;
  if (periodic_key_frames) {
    config->kf_max_dist = static_cast<uint32_t>(codec.vp8.key_frame_interval);
  }
}

int VP8Speed(int32_t complexity) {
  switch (complexity) {
    case 1:
      return -5;
    case 2:
      return -4;
    case 3:
      return -3;
    default:
      return -6;
  }
}

int VP8MaxIntraPercent(int32_t max_frame_rate) {
  constexpr int kLeast = 300;
  const float percent = static_cast<float>(max_frame_rate) * kOptimalBufferMs * 0.5f / 10;
  return std::max(kLeast, static_cast<int>(percent));
}

}  // namespace OrvanRTC
