// Planar 4:2:0 frames with a border of repeated edge samples, so that motion vectors may point
// beyond the picture without checks.
#ifndef VP8_COMMON_YV12_BUFFER_H_
#define VP8_COMMON_YV12_BUFFER_H_

#include <cstddef>
#include <cstdint>

namespace OrvanRTC {

struct vid_image_t;

constexpr int kVp8BorderInPixels = 32;  // of luma; half of it around chroma

struct yv12_buffer_config {
  int32_t y_width = 0, y_height = 0;            // rounded up to 16
  int32_t y_crop_width = 0, y_crop_height = 0;  // as asked for
  int32_t y_stride = 0;
  int32_t uv_width = 0, uv_height = 0;
  int32_t uv_crop_width = 0, uv_crop_height = 0;
  int32_t uv_stride = 0;
  int32_t alpha_width = 0, alpha_height = 0, alpha_stride = 0;
  uint8_t* y_buffer = nullptr;  // first visible sample of each plane
  uint8_t* u_buffer = nullptr;
  uint8_t* v_buffer = nullptr;
  uint8_t* alpha_buffer = nullptr;
  uint8_t* buffer_alloc = nullptr;  // the block behind them
  size_t buffer_alloc_sz = 0;       // above 0 when the descriptor owns the block
  int32_t border = 0;
  size_t frame_size = 0;  // bytes of the three planes
  int32_t corrupted = 0;  // decoded from damaged data, or predicted from such a frame

  // Of the frame-id mode.
  int32_t flags = 0;  // the encoder's: bit 0 in use, bits 1 and 2 hold GOLDEN and ALTREF
  int32_t frame_id = 0;
  int32_t acked = 0;  // the encoder's
};

// The image's own samples as a frame, without a border.
yv12_buffer_config vp8_image_to_frame_buffer(const vid_image_t& img);

// Negative when it fails. New memory is zeroed.
int vp8_yv12_alloc_frame_buffer(yv12_buffer_config* buf, int width, int height, int border);
// Uses the block that is there, whose samples stay, when it is large enough.
int vp8_yv12_realloc_frame_buffer(yv12_buffer_config* buf, int width, int height, int border);
int vp8_yv12_de_alloc_frame_buffer(yv12_buffer_config* buf);

void vp8_yv12_extend_frame_borders(yv12_buffer_config* buf);
// Both of one size; the borders of `dst` are extended.
void vp8_yv12_copy_frame(const yv12_buffer_config* src, yv12_buffer_config* dst);
void vp8_yv12_copy_y(const yv12_buffer_config* src, yv12_buffer_config* dst);
// The samples without any border.
void vp8_yv12_copy_planes(const yv12_buffer_config* src, yv12_buffer_config* dst);
// `dst` may be larger than `src`, whose edges then fill the rest.
void vp8_copy_and_extend_frame(const yv12_buffer_config* src, yv12_buffer_config* dst);
void vp8_copy_and_extend_frame_with_rect(const yv12_buffer_config* src, yv12_buffer_config* dst,
                                         int top, int left, int height, int width);

// While a frame is decoded: the pointers are those of a macroblock row's first samples.
void vp8_extend_frame_left_right(const yv12_buffer_config* buf, uint8_t* y, uint8_t* u, uint8_t* v);
void vp8_extend_frame_top(const yv12_buffer_config* buf);
void vp8_extend_frame_bottom(const yv12_buffer_config* buf);
// Four copies of the sample left of each pointer, in the last two rows of the macroblock row: what
// stands above-right of the next row's last macroblock.
void vp8_extend_mb_row(const yv12_buffer_config* buf, uint8_t* y, uint8_t* u, uint8_t* v);

}  // namespace OrvanRTC

#endif  // VP8_COMMON_YV12_BUFFER_H_
