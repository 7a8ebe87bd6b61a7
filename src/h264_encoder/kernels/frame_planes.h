// Planes derived from a whole frame: half samples and block sums of a reference, half resolution of
// an input frame.
#ifndef H264_ENCODER_KERNELS_FRAME_PLANES_H_
#define H264_ENCODER_KERNELS_FRAME_PLANES_H_

#include <cstddef>
#include <cstdint>

#include "h264_encoder/kernels/mc.h"

namespace OrvanRTC {

// All planes have a border of 32 samples on every side and strides that are multiples of 64.
struct h264_filter_frame_t {
  struct {
    uint8_t* filtered[4];  // the samples, then half samples to the right, below, diagonal
    ptrdiff_t stride;
    int width;
  } plane[3];
  int planes;  // to filter: 1, or 3 with 4:4:4 chroma
  int lines;   // of the luma plane
  // Block sums with the luma stride and border: 8x8, and behind them 4x4 when wanted. Null without
  // exhaustive search.
  uint16_t* integral;
  bool integral_4x4;
  int16_t* scratch;  // luma width + 80 entries, aligned to 32 bytes
};

// Half samples (and block sums) of one macroblock row, 8 rows behind it; the samples and their
// borders are final there. Rows come in order, the last one with b_end.
void h264_frame_filter(const h264_mc_functions_t* mc, const h264_filter_frame_t& frame, int mb_y,
                       bool b_end);

using h264_lowres_mv_t = int16_t[2];

struct h264_lowres_frame_t {
  uint8_t* plane;  // luma; one column and one row behind its end are written
  ptrdiff_t stride;
  int width;
  int lines;
  uint8_t* lowres[4];  // border as above
  ptrdiff_t stride_lowres;
  int width_lowres;
  int lines_lowres;
  // Costs and searches of the lookahead, marked as not done.
  int32_t (*cost_est)[18];
  int32_t* (*row_satds)[18];
  h264_lowres_mv_t* (*lowres_mvs)[17];
  int bframes;  // of the parameters
};

// Builds the half-resolution planes with their borders and resets the frame's lookahead state.
void h264_frame_init_lowres(const h264_mc_functions_t* mc, const h264_lowres_frame_t& frame);
void h264_frame_expand_border_lowres(const h264_lowres_frame_t& frame);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_FRAME_PLANES_H_
