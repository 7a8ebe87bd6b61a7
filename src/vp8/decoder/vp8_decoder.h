// The VP8 decoder below the codec interface: one instance decodes one stream.
#ifndef VP8_DECODER_VP8_DECODER_H_
#define VP8_DECODER_VP8_DECODER_H_

#include <cstddef>
#include <cstdint>

#include "vp8/common/vp8_common.h"
#include "vp8/common/vp8_macroblockd.h"
#include "vp8/decoder/bool_decoder.h"

namespace OrvanRTC {

class Vp8RowThreads;

constexpr int kVp8MaxTokenPartitions = 8;

// The pieces in which a frame came.
struct vp8_fragments {
  bool enabled = false;
  int count = 0;
  const uint8_t* ptrs[kVp8MaxTokenPartitions + 1] = {};
  size_t sizes[kVp8MaxTokenPartitions + 1] = {};
};

struct vp8d_comp {
  vp8_macroblockd mb;
  vp8_common common;

  // Buffers of this frame by reference; the first is the new one.
  yv12_buffer_config* frames[VP8_REFERENCE_FRAMES];

  vp8_bool_decoder header_bool_decoder;  // of the first partition
  vp8_bool_decoder token_bool_decoders[kVp8MaxTokenPartitions];
  vp8_fragments fragments;
  vp8_decrypt_cb decrypt_cb;
  void* decrypt_state;

  // Of this frame.
  int prob_skip_false, prob_intra, prob_last, prob_gf;

  bool decoded_key_frame;   // a complete one, since the last loss of all frames
  bool ready_for_new_data;  // the last frame was handed out, or there is none
  int64_t last_time_stamp;

  Vp8RowThreads* row_threads;  // null when the calling thread decodes alone
};

// Behind a context of the codec interface, for tests and measurements; null before the first key
// frame.
vp8d_comp* vp8_decoder_of(const vid_codec_ctx_t* ctx);

// Null when memory is short.
vp8d_comp* vp8_create_decoder(uint32_t threads);
void vp8_remove_decoder(vp8d_comp* pbi);

// New buffers for the size, which the common state then has. `keep_ids` is for inter frames that
// carry a new size. False, with error 2 recorded, when they cannot be had; what was there stays
// when the size alone is too much.
bool vp8_resize_decoder(vp8d_comp* pbi, int width, int height, bool keep_ids);

// Decodes the frame that `fragments` holds. On failure the code is in the error record.
vid_codec_err_t vp8dx_receive_compressed_data(vp8d_comp* pbi, int64_t time_stamp);
// The picture after post-processing, once a frame; -1 when there is none.
int vp8dx_get_raw_frame(vp8d_comp* pbi, yv12_buffer_config* sd, int64_t* time_stamp,
                        const vp8_ppflags& flags);
bool vp8dx_references_buffer(const vp8_common* cm, vp8_reference_frame reference);

// `which`: 1 LAST, 2 GOLDEN, 4 ALTREF. Pictures of another size are refused.
vid_codec_err_t vp8dx_get_reference(vp8d_comp* pbi, int which, yv12_buffer_config* sd);
vid_codec_err_t vp8dx_set_reference(vp8d_comp* pbi, int which, const yv12_buffer_config* sd);

// What the start of a frame says without its first partition.
struct vp8_frame_tag {
  bool key_frame;
  int version;
  bool show_frame;
  size_t first_partition_size;
  bool has_size;  // start code and size follow
  int width, height;
  int horizontal_scale, vertical_scale;
  size_t length;  // of all this
};
// Records errors in `error`.
bool vp8_read_frame_tag(const vp8d_comp* pbi, vid_internal_error_info* error, vp8_frame_tag* tag);

// Steps of the decoder. This one returns 0, -1 for an inter frame before the first key frame, or
// -11 when the named LAST frame is no longer held; it raises all other errors.
int vp8_decode_frame(vp8d_comp* pbi, const vp8_frame_tag& tag);
void vp8_decode_mode_mvs(vp8d_comp* pbi);
// Reads the coefficients of a macroblock; false when it has none.
bool vp8_decode_mb_tokens(vp8_bool_decoder* decoder, const vp8_token_probs& probs,
                          vp8_macroblockd* xd);

// Rows of macroblocks, here and on the row threads. `xd` is the thread's own.
void vp8_start_rows(vp8d_comp* pbi);
void vp8_start_row(const vp8d_comp* pbi, vp8_macroblockd* xd, int mb_row,
                   vp8_entropy_context* left_context);
void vp8_decode_macroblock(const vp8d_comp* pbi, vp8_macroblockd* xd, int mb_row, int mb_col,
                           vp8_bool_decoder* decoder);
void vp8_filter_macroblock(const vp8d_comp* pbi, int mb_row, int mb_col);
// All rows on the calling thread. True when something was damaged.
bool vp8_decode_mb_rows(vp8d_comp* pbi);

}  // namespace OrvanRTC

#endif  // VP8_DECODER_VP8_DECODER_H_
