// The VP8 decoder behind the codec interface.
#ifndef VP8_DECODER_VP8_DX_H_
#define VP8_DECODER_VP8_DX_H_

#include <cstdint>

#include "vp8/common/vid_codec.h"

namespace OrvanRTC {

const vid_codec_iface_t* vid_codec_vp8_dx();

// For vid_codec_control.
enum vp8_dec_control_id {
  VP8_SET_REFERENCE = 1,            // vid_ref_frame_t*
  VP8_COPY_REFERENCE = 2,           // vid_ref_frame_t*
  VP8_SET_POSTPROC = 3,             // vp8_ppflags*; without VID_CODEC_USE_POSTPROC it has no effect
  VP8D_GET_LAST_REF_UPDATES = 256,  // int*: 1 LAST, 2 GOLDEN, 4 ALTREF
  VP8D_GET_FRAME_CORRUPTED = 257,   // int*
  VP8D_GET_LAST_REF_USED = 258,     // int*: as 256
  VP8D_SET_DECRYPTOR = 259,         // vp8_decrypt_init*, or null
};

using vp8_decrypt_cb = void (*)(void* state, const uint8_t* source, uint8_t* dst, int count);
struct vp8_decrypt_init {
  vp8_decrypt_cb decrypt_cb;
  void* decrypt_state;
};

}  // namespace OrvanRTC

#endif  // VP8_DECODER_VP8_DX_H_
