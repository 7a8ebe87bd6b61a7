// Takes one picture through the compressor.
#ifndef VP8_ENCODER_CONTROL_FRAME_DRIVER_H_
#define VP8_ENCODER_CONTROL_FRAME_DRIVER_H_

#include <cstddef>
#include <cstdint>

#include "vp8/common/vp8_postproc.h"
#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

// Against the source: the whole frame, Y, U, V.
struct vp8_psnr {
  uint32_t samples[4];
  uint64_t squared_error[4];
  double psnr[4];
};

struct vp8_compressed_frame {
  size_t size;         // 0: dropped
  uint32_t flags;      // 1 key frame, 2 GOLDEN renewed, 4 ALTREF renewed
  int64_t start, end;  // 10 MHz
  vp8_psnr psnr;       // when it is asked for
};

// 0, or -1 when it can't be taken.
int vp8_receive_raw_frame(vp8_comp* cpi, uint32_t flags, const yv12_buffer_config* source,
                          int64_t start, int64_t end);
// 0, -1 when there is nothing to code, or an error code. After an error the next frame is a key
// frame, as nobody has what this one would have changed.
int vp8_get_compressed_data(vp8_comp* cpi, vp8_compressed_frame* frame, uint8_t* dest,
                            uint8_t* dest_end, bool with_psnr);
// -1 when there is no frame.
int vp8_get_preview_raw_frame(vp8_comp* cpi, yv12_buffer_config* dest, const vp8_ppflags& flags);

// Picks the level and filters the new frame. The loop-filter thread calls it, or the driver.
void vp8_loopfilter_frame(vp8_comp* cpi);

// Sums of squared differences: of a plane, and over whole luma macroblocks.
int64_t vp8_calc_plane_sse(const uint8_t* source, int source_stride, const uint8_t* reconstruction,
                           int stride, int width, int height);
int64_t vp8_calc_frame_error(const yv12_buffer_config* source,
                             const yv12_buffer_config* reconstruction);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_CONTROL_FRAME_DRIVER_H_
