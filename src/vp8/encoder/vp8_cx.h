// The VP8 encoder behind the codec interface.
#ifndef VP8_ENCODER_VP8_CX_H_
#define VP8_ENCODER_VP8_CX_H_

#include <cstdint>

#include "vp8/common/vid_codec.h"

namespace OrvanRTC {

struct vp8_comp;

const vid_codec_iface_t* vid_codec_vp8_cx();
// For tests and measurements.
vp8_comp* vp8_encoder_of(const vid_codec_ctx_t* ctx);

// The wall clock of encoders, for differences.
int64_t vp8e_time_ms();

// Flags of vid_codec_encode.
enum vp8_enc_frame_flags : uint32_t {
  VP8_EFLAG_FORCE_KEY = 0x1,
  VP8_EFLAG_NO_PREDICT_LAST = 0x10000,
  VP8_EFLAG_NO_PREDICT_GOLDEN = 0x20000,
  VP8_EFLAG_NO_UPDATE_LAST = 0x40000,
  VP8_EFLAG_FORCE_GOLDEN = 0x80000,
  VP8_EFLAG_NO_UPDATE_ENTROPY = 0x100000,
  VP8_EFLAG_NO_PREDICT_ALTREF = 0x200000,
  VP8_EFLAG_NO_UPDATE_GOLDEN = 0x400000,
  VP8_EFLAG_NO_UPDATE_ALTREF = 0x800000,
  VP8_EFLAG_FORCE_ALTREF = 0x1000000,
};

// For vid_codec_control. Numbers, where no record is named.
enum vp8_enc_control_id {
  VP8E_SET_REFERENCE = 1,     // vid_ref_frame_t*
  VP8E_COPY_REFERENCE = 2,    // vid_ref_frame_t*
  VP8E_SET_POSTPROC = 3,      // vp8_ppflags*, for the preview
  VP8E_UPDATE_ENTROPY = 5,    // of the next frame, as the next two
  VP8E_UPDATE_REFERENCE = 6,  // mask: 1 LAST, 2 GOLDEN, 4 ALTREF
  VP8E_USE_REFERENCE = 7,     // the same
  VP8E_SET_ROI_MAP = 8,       // vp8_roi_map*
  VP8E_SET_ACTIVE_MAP = 9,    // vp8_active_map_t*
  VP8E_SET_SCALE_MODE = 11,   // vp8_scaling_mode*
  VP8E_SET_CPU_USED = 13,
  VP8E_SET_AUTO_ALT_REF = 14,
  VP8E_SET_NOISE_SENSITIVITY = 15,
  VP8E_SET_SHARPNESS = 16,
  VP8E_SET_STATIC_THRESHOLD = 17,
  VP8E_SET_TOKEN_PARTITIONS = 18,   // log2 of their number
  VP8E_GET_LAST_QUANTIZER = 19,     // int*: 0..127
  VP8E_GET_LAST_QUANTIZER_64 = 20,  // int*: 0..63
  VP8E_SET_ARNR_MAX_FRAMES = 21,
  VP8E_SET_ARNR_STRENGTH = 22,
  VP8E_SET_ARNR_TYPE = 23,
  VP8E_SET_TUNING = 24,
  VP8E_SET_CQ_LEVEL = 25,
  VP8E_SET_MAX_INTRA_BITRATE_PCT = 26,  // accepted; 300 holds
};

// One byte for each macroblock: its segment, 0..3.
struct vp8_roi_map {
  const uint8_t* map;  // null turns segments off
  uint32_t rows, columns;
  int32_t quantiser_deltas[4];  // -63..63
  int32_t filter_deltas[4];     // -63..63
  int32_t static_thresholds[4];
};

// Not 0: the macroblock may have changed.
struct vp8_active_map_t {
  const uint8_t* map;  // null: all have
  uint32_t rows, columns;
};

// 0 as it is, 1 four fifths, 2 three fifths, 3 half.
struct vp8_scaling_mode {
  int32_t horizontal, vertical;
};

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_VP8_CX_H_
