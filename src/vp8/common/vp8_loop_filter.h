// The filter that smooths block edges of every frame before others refer to it.
#ifndef VP8_COMMON_VP8_LOOP_FILTER_H_
#define VP8_COMMON_VP8_LOOP_FILTER_H_

#include <cstdint>

#include "vp8/common/vp8_modes.h"

namespace OrvanRTC {

struct vp8_common;
struct vp8_macroblockd;

enum vp8_filter_type : uint8_t { VP8_NORMAL_LOOPFILTER = 0, VP8_SIMPLE_LOOPFILTER = 1 };

// Each limit stands there 16 times, so that a kernel loads it with one read.
struct vp8_loop_filter_info_n {
  alignas(16) uint8_t mblim[64][16];  // by level: edges between macroblocks
  alignas(16) uint8_t blim[64][16];   // edges inside
  alignas(16) uint8_t lim[64][16];    // between neighbouring samples
  alignas(16) uint8_t hev_thr[4][16];
  uint8_t lvl[4][4][4];            // of this frame, by segment, reference and mode class
  uint8_t hev_thr_lut[2][64];      // by frame type and level
  uint8_t mode_lf_lut[VP8_MODES];  // mode class
};

// The limits of one macroblock.
struct vp8_loop_filter_info {
  const uint8_t* mblim;
  const uint8_t* blim;
  const uint8_t* lim;
  const uint8_t* hev_thr;
};

void vp8_loop_filter_init(vp8_common* cm);
void vp8_loop_filter_update_sharpness(vp8_loop_filter_info_n* lfi, int sharpness);
void vp8_loop_filter_frame_init(vp8_common* cm, const vp8_macroblockd* xd, int default_level);

inline vp8_loop_filter_info vp8_loop_filter_limits(const vp8_loop_filter_info_n& lfi, int level,
                                                   vp8_frame_type frame_type) {
  return {lfi.mblim[level], lfi.blim[level], lfi.lim[level],
          lfi.hev_thr[lfi.hev_thr_lut[frame_type][level]]};
}

// One macroblock, whose first samples the pointers name; u and v may be null. The edges to the left
// and above are those of the picture for some.
void vp8_loop_filter_mb(const vp8_common* cm, vp8_frame_type frame_type, const vp8_mode_info& info,
                        bool left_edge, bool top_edge, int y_stride, int uv_stride, uint8_t* y,
                        uint8_t* u, uint8_t* v);

// The whole of frame_to_show, at the frame's level.
void vp8_loop_filter_frame(vp8_common* cm, const vp8_macroblockd* xd, vp8_frame_type frame_type);
// For the search of a level: luma alone, of the frame or of an eighth of its rows in the middle.
void vp8_loop_filter_frame_yonly(vp8_common* cm, const vp8_macroblockd* xd, int level);
void vp8_loop_filter_partial_frame(vp8_common* cm, const vp8_macroblockd* xd, int level);

}  // namespace OrvanRTC

#endif  // VP8_COMMON_VP8_LOOP_FILTER_H_
