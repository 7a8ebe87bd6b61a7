// The one way into the video codecs: a context that the caller owns, and calls that pass through
// the codec's interface record.
//
// A context belongs to one thread at a time. Every call leaves its result in `err` of the context.
#ifndef VP8_COMMON_VID_CODEC_H_
#define VP8_COMMON_VID_CODEC_H_

#include <cstddef>
#include <cstdint>

#include "vp8/common/vid_codec_extra.h"
#include "vp8/common/vid_error.h"
#include "vp8/common/vid_image.h"

namespace OrvanRTC {

constexpr int VID_CODEC_ABI_VERSION = 7;           // of the calls below
constexpr int VID_CODEC_INTERNAL_ABI_VERSION = 5;  // of interface records

enum vid_codec_caps_t : uint32_t {
  VID_CODEC_CAP_DECODER = 0x1,
  VID_CODEC_CAP_ENCODER = 0x2,
  VID_CODEC_CAP_PSNR = 0x10000,
  VID_CODEC_CAP_OUTPUT_PARTITION = 0x20000,
  VID_CODEC_CAP_POSTPROC = 0x40000,
  VID_CODEC_CAP_ERROR_CONCEALMENT = 0x80000,
  VID_CODEC_CAP_INPUT_FRAGMENTS = 0x100000,
};

enum vid_codec_flags_t : uint32_t {
  VID_CODEC_USE_POSTPROC = 0x10000,           // decoder
  VID_CODEC_USE_PSNR = 0x10000,               // encoder
  VID_CODEC_USE_ERROR_CONCEALMENT = 0x20000,  // decoder
  VID_CODEC_USE_OUTPUT_PARTITION = 0x20000,   // encoder
  VID_CODEC_USE_INPUT_FRAGMENTS = 0x40000,    // decoder
  VID_CODEC_STANDARD_MODE = 0x80000,
  VID_CODEC_FRAME_ID_MODE = 0x100000,
  VID_CODEC_RESIZE_INTER_FRAMES = 0x200000,  // encoder: inter frames may carry a new size
};

struct vid_codec_ctx_t;
struct vid_codec_enc_cfg_t;
struct vid_codec_enc_mr_cfg_t;  // of the encoder
using vid_codec_iter_t = const void*;

// Every codec's private state begins with it.
struct vid_codec_priv_t {
  const char* err_detail = nullptr;
  uint32_t init_flags = 0;
  uint32_t encoders = 1;  // that are stacked, one context each, in one array
};

// A number or a pointer, as the control says.
struct vid_codec_argument {
  vid_codec_argument(int value) : number(value) {}  // NOLINT: implicit
  vid_codec_argument(const void* value)             // NOLINT: implicit
      : pointer(const_cast<void*>(value)) {}

  int number = 0;
  void* pointer = nullptr;
};

// A table of them ends with an entry without a function.
struct vid_codec_ctrl_fn_map_t {
  int id;
  vid_codec_err_t (*function)(vid_codec_priv_t* priv, vid_codec_argument argument);
};

struct vid_codec_stream_info_t {
  uint32_t size = 16;  // of this record
  uint32_t w = 0, h = 0;
  uint32_t is_kf = 0;
};

struct vid_codec_dec_cfg_t {
  uint32_t threads = 0;
  uint32_t w = 0, h = 0;
};

// For the controls of both directions. Pictures have the size rounded up to 16.
struct vid_ref_frame_t {
  int32_t frame_type;  // 1 LAST, 2 GOLDEN, 4 ALTREF
  vid_image_t img;
  int32_t frame_id = -1;  // comes out with the picture, and goes in with it: frames may name it
};

// The decoder keeps its own copy, and so does the encoder.
struct vid_codec_enc_cfg_t {
  uint32_t g_usage_mode;
  uint32_t g_threads;
  uint32_t g_profile;  // stream version, 0..3
  uint32_t g_w, g_h;
  struct {
    uint32_t num, den;  // seconds a tick
  } g_timebase;
  int32_t g_error_resilient_mode;
  uint32_t g_pass;
  uint32_t g_lag_in_frames;
  uint32_t rc_dropframe_thresh;  // percent of the optimal buffer level; 0 = never drop
  uint32_t rc_resize_allowed;
  uint32_t rc_resize_up_thresh, rc_resize_down_thresh;  // percent
  uint32_t rc_end_usage;  // 0 variable, 1 constant rate, 2 constrained, 3 constant quality
  struct {
    void* buf;
    size_t sz;
  } rc_twopass_stats;
  uint32_t rc_target_kbps;
  uint32_t rc_min_quantizer, rc_max_quantizer;  // 0..63
  uint32_t rc_undershoot_pct, rc_overshoot_pct;
  uint32_t rc_buffer_ms, rc_buffer_initial_ms, rc_buffer_optimal_ms;
  uint32_t rc_2pass_vbr_bias_pct;
  uint32_t rc_2pass_vbr_min_section_pct, rc_2pass_vbr_max_section_pct;
  uint32_t kf_mode;  // 0 disabled, 1 automatic
  uint32_t kf_min_dist, kf_max_dist;
  uint32_t ts_number_layers;
  uint32_t ts_target_bitrate[5];  // kbit/s, each with the layers below
  uint32_t ts_rate_decimator[5];
  uint32_t ts_periodicity;
  uint32_t ts_layer_id[16];
};

struct vid_codec_enc_cfg_map_t {
  uint32_t usage;
  vid_codec_enc_cfg_t cfg;
};

enum vid_codec_out_packet_kind_t : int32_t { VID_CODEC_CX_FRAME_PKT = 0, VID_CODEC_PSNR_PKT = 3 };
enum vid_codec_frame_flags_t : uint32_t {  // the encoder's own flags follow from bit 16 on
  VID_FRAME_IS_KEY = 1,
  VID_FRAME_IS_DROPPABLE = 2,  // no later frame refers to it
  VID_FRAME_IS_INVISIBLE = 4,
  VID_FRAME_IS_FRAGMENT = 8,  // more partitions of the frame follow
};

struct vid_codec_out_packet_t {
  vid_codec_out_packet_kind_t kind;
  struct {
    void* buf;
    size_t sz;
    int64_t pts;
    uint32_t duration;
    uint32_t flags;
    int32_t partition_id;  // -1 for a whole frame
  } frame;
  // Of the frame before it, against its source: the whole frame, Y, U, V.
  struct {
    uint32_t samples[4];
    uint64_t squared_error[4];
    double psnr[4];
  } psnr;
};

struct vid_codec_pkt_list_t {
  uint32_t count;
  uint32_t capacity;
  vid_codec_out_packet_t* packets;
};

// What a codec is to the calls below.
struct vid_codec_iface_t {
  const char* name;
  int abi_version;
  uint32_t caps;
  // `mr_cfg` is of encoders only. Makes ctx->priv.
  vid_codec_err_t (*init)(vid_codec_ctx_t* ctx, const vid_codec_enc_mr_cfg_t* mr_cfg);
  vid_codec_err_t (*destroy)(vid_codec_priv_t* priv);
  const vid_codec_ctrl_fn_map_t* ctrl_maps;

  struct {
    vid_codec_err_t (*peek_si)(const uint8_t* data, size_t size, vid_codec_stream_info_t* si);
    vid_codec_err_t (*get_si)(vid_codec_priv_t* priv, vid_codec_stream_info_t* si);
    vid_codec_err_t (*decode)(vid_codec_priv_t* priv, const uint8_t* data, size_t size,
                              void* user_priv, int64_t deadline, vid_codec_extra_t* extra);
    vid_image_t* (*get_frame)(vid_codec_priv_t* priv, vid_codec_iter_t* iter);
  } dec;

  struct {
    int cfg_map_count;
    const vid_codec_enc_cfg_map_t* cfg_maps;
    vid_codec_err_t (*encode)(vid_codec_priv_t* priv, const vid_image_t* img, int64_t pts,
                              uint32_t duration, uint32_t flags, uint32_t deadline,
                              vid_codec_extra_t* extra);
    const vid_codec_out_packet_t* (*get_cx_data)(vid_codec_priv_t* priv, vid_codec_iter_t* iter);
    vid_codec_err_t (*cfg_set)(vid_codec_priv_t* priv, const vid_codec_enc_cfg_t* cfg,
                               vid_codec_extra_t* extra);
    vid_image_t* (*get_preview)(vid_codec_priv_t* priv);
    vid_codec_err_t (*mr_get_mem_loc)(const vid_codec_enc_cfg_t* cfg, void** memory);
  } enc;
};

struct vid_codec_ctx_t {
  const char* name = nullptr;
  const vid_codec_iface_t* iface = nullptr;  // null when not initialised
  vid_codec_err_t err = VID_CODEC_OK;
  const char* err_detail = nullptr;
  char init_error[80] = {};  // its text after a failed init, when the codec is gone
  uint32_t init_flags = 0;
  union {
    const void* raw = nullptr;
    const vid_codec_dec_cfg_t* dec;
    const vid_codec_enc_cfg_t* enc;
  } config;
  vid_codec_priv_t* priv = nullptr;
  vid_codec_extra_t extra = {};
};

vid_codec_err_t vid_codec_dec_init(vid_codec_ctx_t* ctx, const vid_codec_iface_t* iface,
                                   const vid_codec_dec_cfg_t* cfg, uint32_t flags,
                                   int version = VID_CODEC_ABI_VERSION);
// Leaves what stands in the context's extra record.
vid_codec_err_t vid_codec_enc_init(vid_codec_ctx_t* ctx, const vid_codec_iface_t* iface,
                                   const vid_codec_enc_cfg_t* cfg, uint32_t flags,
                                   int version = VID_CODEC_ABI_VERSION);
vid_codec_err_t vid_codec_destroy(vid_codec_ctx_t* ctx);
vid_codec_err_t vid_codec_control(vid_codec_ctx_t* ctx, int id, vid_codec_argument argument);

// No data and size 0 ends a series of fragments, or flushes.
vid_codec_err_t vid_codec_decode(vid_codec_ctx_t* ctx, const uint8_t* data, size_t size,
                                 void* user_priv, int64_t deadline);
// `iter` starts null. The picture lives until the next call of the context.
vid_image_t* vid_codec_get_frame(vid_codec_ctx_t* ctx, vid_codec_iter_t* iter);

// Small pictures are denoised in place: `img` may come back changed.
vid_codec_err_t vid_codec_encode(vid_codec_ctx_t* ctx, const vid_image_t* img, int64_t pts,
                                 uint32_t duration, uint32_t flags, uint32_t deadline);
const vid_codec_out_packet_t* vid_codec_get_cx_data(vid_codec_ctx_t* ctx, vid_codec_iter_t* iter);
vid_codec_err_t vid_codec_enc_config_default(const vid_codec_iface_t* iface,
                                             vid_codec_enc_cfg_t* cfg, uint32_t usage);
vid_codec_err_t vid_codec_enc_config_set(vid_codec_ctx_t* ctx, const vid_codec_enc_cfg_t* cfg);

// For encoders: 1 when the list is full, else 0.
int vid_codec_pkt_list_add(vid_codec_pkt_list_t* list, const vid_codec_out_packet_t* pkt);

}  // namespace OrvanRTC

#endif  // VP8_COMMON_VID_CODEC_H_
