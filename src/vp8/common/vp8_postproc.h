// From the decoded frame to the one that is shown: temporal smoothing, and on request filters that
// hide block edges, a blend with the frame before, and noise.
#ifndef VP8_COMMON_VP8_POSTPROC_H_
#define VP8_COMMON_VP8_POSTPROC_H_

#include <cstdint>

#include "vp8/common/yv12_buffer.h"

namespace OrvanRTC {

struct vp8_common;

enum vp8_postproc_flags : uint32_t {
  VP8_DEBLOCK = 0x1,
  VP8_DEMACROBLOCK = 0x2,
  VP8_ADDNOISE = 0x4,
  VP8_MFQE = 0x400,  // multi-frame quality enhancement
};

// A request; all zero asks for the temporal smoothing.
struct vp8_ppflags {
  uint32_t post_proc_flag = 0;
  int32_t deblocking_level = 0;
  int32_t noise_level = 0;
};

struct vp8_postproc_state {
  int32_t last_q;
  int32_t last_noise;
  int8_t noise[3072];
  int32_t last_base_qindex;
  bool last_frame_valid;
  // 16 equal values each: how far samples must stay away from black, from white, and both.
  alignas(16) int8_t blackclamp[16];
  alignas(16) int8_t whiteclamp[16];
  alignas(16) int8_t bothclamp[16];
};

// Describes the output in `dest`, of the visible size; it lives until the next call. -1 when there
// is no frame to show.
int vp8_post_proc_frame(vp8_common* cm, yv12_buffer_config* dest, const vp8_ppflags& flags);

// q: 0..63.
void vp8_deblock(vp8_common* cm, const yv12_buffer_config* source, yv12_buffer_config* post, int q);
void vp8_de_mblock(yv12_buffer_config* post, int q);
// The encoder's, in place on a source frame.
void vp8_de_noise(vp8_common* cm, yv12_buffer_config* source, int q, bool with_chroma);
void vp8_fill_noise_table(vp8_postproc_state* state, int noise_q, int noise_level);

}  // namespace OrvanRTC

#endif  // VP8_COMMON_VP8_POSTPROC_H_
