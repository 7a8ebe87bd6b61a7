// The neighbourhood of a macroblock: loaded before it is coded, saved after.
#ifndef H264_ENCODER_MACROBLOCK_MACROBLOCK_CACHE_H_
#define H264_ENCODER_MACROBLOCK_MACROBLOCK_CACHE_H_

#include <cstring>

#include "h264_encoder/common/encoder.h"
#include "h264_encoder/kernels/cache_rect.h"

namespace OrvanRTC {

// Tables and row buffers of the encoder, for the size in h->mb. 0, or -1 when memory is short.
int h264_macroblock_cache_allocate(h264_t* h);
void h264_macroblock_cache_free(h264_t* h);

// Once a slice, after the reference lists are built, and once a picture.
void h264_macroblock_slice_init(h264_t* h);
void h264_macroblock_thread_init(h264_t* h);

void h264_macroblock_cache_load(h264_t* h, int mb_x, int mb_y);
void h264_macroblock_cache_save(h264_t* h);
// After saving, where the loop filter runs.
void h264_macroblock_deblock_strength(h264_t* h);

inline uint32_t h264_pack_mv(const int16_t mv[2]) {
  uint32_t packed;
  std::memcpy(&packed, mv, 4);
  return packed;
}
inline void h264_copy_mv(int16_t dst[2], const int16_t src[2]) { std::memcpy(dst, src, 4); }

// Set the cache entries of `width` x `height` 4x4 blocks at block (x, y) of the macroblock.
template <int width, int height>
inline void h264_macroblock_cache_ref(h264_t* h, int x, int y, int list, int ref) {
  h264_macroblock_cache_ref<width, height>(&h->mb.cache.ref[list][H264_SCAN8_0 + x + 8 * y],
                                           static_cast<uint8_t>(ref));
}
template <int width, int height>
inline void h264_macroblock_cache_mv(h264_t* h, int x, int y, int list, const int16_t mv[2]) {
  h264_macroblock_cache_mv<width, height>(&h->mb.cache.mv[list][H264_SCAN8_0 + x + 8 * y],
                                          h264_pack_mv(mv));
}
template <int width, int height>
inline void h264_macroblock_cache_mvd(h264_t* h, int x, int y, int list, uint32_t mvd) {
  h264_macroblock_cache_mvd<width, height>(&h->mb.cache.mvd[list][H264_SCAN8_0 + x + 8 * y], mvd);
}
inline void h264_macroblock_cache_intra8x8_pred(h264_t* h, int x, int y, int mode) {
  int8_t* const entry = &h->mb.cache.intra4x4_pred_mode[H264_SCAN8_0 + x + 8 * y];
  entry[0] = entry[1] = entry[8] = entry[9] = static_cast<int8_t>(mode);
}

}  // namespace OrvanRTC

#endif  // H264_ENCODER_MACROBLOCK_MACROBLOCK_CACHE_H_
