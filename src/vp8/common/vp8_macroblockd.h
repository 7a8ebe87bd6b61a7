// The macroblock that is being decoded, or rebuilt by the encoder.
#ifndef VP8_COMMON_VP8_MACROBLOCKD_H_
#define VP8_COMMON_VP8_MACROBLOCKD_H_

#include <cstdint>

#include "vp8/common/vp8_modes.h"
#include "vp8/common/yv12_buffer.h"

namespace OrvanRTC {

// Whether the blocks above (or left) had coefficients.
struct vp8_entropy_context {
  uint8_t y[4];
  uint8_t u[2];
  uint8_t v[2];
  uint8_t y2;
};
static_assert(sizeof(vp8_entropy_context) == 9);

// Offsets in eighths of a sample. Reads from 2 rows above to 3 below the block, and 16 samples from
// 2 before every eighth column on.
using vp8_subpixel_predict_fn = void (*)(const uint8_t* source, int source_stride, int xoffset,
                                         int yoffset, uint8_t* dst, int dst_stride);

// One of the 25 4x4 blocks: 16 of luma, 4 of U, 4 of V, the second-order one.
struct vp8_blockd {
  int16_t* qcoeff;   // quantised, 16 values in raster order, as all that follow
  int16_t* dqcoeff;  // dequantised
  uint8_t* predictor;
  const int16_t* dequant;  // factors
  int8_t* eob;             // one past the last coefficient in scan order, 0..16
  int32_t offset;          // in its plane of the destination frame
  vp8_sub_block_info bmi;
};

struct alignas(32) vp8_macroblockd {
  alignas(32) int16_t qcoeff[400];  // of all blocks in their order
  alignas(32) int16_t dqcoeff[400];
  alignas(32) uint8_t predictor[384];  // Y rows of 16, at 256 U rows of 8, at 320 V
  alignas(32) int8_t eobs[32];         // of the 25 blocks
  alignas(32) int16_t dequant_y1[16];
  alignas(32) int16_t dequant_y1_dc[16];  // 1 for the DC, which came through the second-order block
  alignas(32) int16_t dequant_y2[16];
  alignas(32) int16_t dequant_uv[16];

  vp8_blockd block[25];

  // Frames whose plane pointers stand at the macroblock.
  yv12_buffer_config pre;
  yv12_buffer_config dst;

  vp8_mode_info* mode_info_context;
  int32_t mode_info_stride;
  vp8_frame_type frame_type;

  vp8_entropy_context* above_context;
  vp8_entropy_context* left_context;

  // In eighths of a sample: those to the left and the top are zero or negative.
  int32_t mb_to_left_edge;
  int32_t mb_to_right_edge;
  int32_t mb_to_top_edge;
  int32_t mb_to_bottom_edge;
  bool up_available;
  bool left_available;

  bool segmentation_enabled;
  bool update_mb_segmentation_map;
  bool update_mb_segmentation_data;
  bool segment_data_absolute;  // else added to the frame's values
  int8_t segment_quantiser[4];
  int8_t segment_filter_level[4];
  uint8_t segment_tree_probs[3];

  bool mode_ref_lf_delta_enabled;
  bool mode_ref_lf_delta_update;
  int8_t ref_lf_deltas[4];       // by reference frame
  int8_t mode_lf_deltas[4];      // B_PRED, ZEROMV, other whole vectors, SPLITMV
  int8_t last_ref_lf_deltas[4];  // the encoder's: as last sent
  int8_t last_mode_lf_deltas[4];

  int32_t fullpixel_mask;                    // for chroma vectors: ~7 when they are whole, else ~0
  vp8_subpixel_predict_fn subpixel_predict;  // 4x4
  vp8_subpixel_predict_fn subpixel_predict8x4;
  vp8_subpixel_predict_fn subpixel_predict8x8;
  vp8_subpixel_predict_fn subpixel_predict16x16;

  bool corrupted;  // the decoder's: something of this frame is damaged
};

// Points the blocks at their slices of the arrays above.
void vp8_setup_block_dptrs(vp8_macroblockd* xd);
// Sets their offsets from the strides of `dst`.
void vp8_build_block_doffsets(vp8_macroblockd* xd);

}  // namespace OrvanRTC

#endif  // VP8_COMMON_VP8_MACROBLOCKD_H_
