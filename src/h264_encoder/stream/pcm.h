// Macroblocks whose samples are sent as they are.
#ifndef H264_ENCODER_STREAM_PCM_H_
#define H264_ENCODER_STREAM_PCM_H_

#include <cstring>

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// Writes from `to` on; returns the end.
inline uint8_t* h264_write_pcm_samples(const h264_t* h, uint8_t* to) {
  const h264_mb_t& mb = h->mb;
  for (int plane = 0; plane < 3; ++plane) {
    const int width = 16 >> (plane ? mb.chroma_h_shift : 0);
    const int height = 16 >> (plane ? mb.chroma_v_shift : 0);
    for (int y = 0; y < height; ++y, to += width)
      std::memcpy(to, mb.pic.p_fenc[plane] + y * FENC_STRIDE, width);
  }
  return to;
}

}  // namespace OrvanRTC

#endif  // H264_ENCODER_STREAM_PCM_H_
