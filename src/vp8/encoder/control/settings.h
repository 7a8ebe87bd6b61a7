// What callers may set, and how it reaches the compressor.
#ifndef VP8_ENCODER_CONTROL_SETTINGS_H_
#define VP8_ENCODER_CONTROL_SETTINGS_H_

#include <cstdint>

#include "vp8/common/vid_codec.h"
#include "vp8/encoder/vp8_encoder_config.h"

namespace OrvanRTC {

// Those that have a control of their own.
struct vp8e_extra_cfg {
  int32_t cpu_used = 4;
  uint32_t enable_auto_alt_ref = 0;
  uint32_t noise_sensitivity = 0;
  uint32_t Sharpness = 0;
  uint32_t static_threshold = 0;
  uint32_t token_partitions = 0;
  uint32_t arnr_max_frames = 0;
  uint32_t arnr_strength = 3;
  uint32_t arnr_type = 3;
  uint32_t tuning_mode = 0;
  uint32_t cq_level = 10;
  uint32_t max_intra_bitrate_pct = 0;
};

extern const vid_codec_enc_cfg_t kVp8DefaultConfig;

// What is wrong, or null. `final`: a frame is about to be coded with them.
const char* vp8e_validate_config(const vid_codec_enc_cfg_t& cfg, const vp8e_extra_cfg& extra,
                                 bool final);

vp8_encoder_config vp8e_fill_config(const vid_codec_enc_cfg_t& cfg, const vp8e_extra_cfg& extra,
                                    bool frame_id_mode);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_CONTROL_SETTINGS_H_
