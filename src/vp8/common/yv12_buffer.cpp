/*
 * Lays the three planes of a frame out in one block, each with a border around it, and fills the
 * borders by repeating edge samples. The public functions turn a descriptor into small Plane and
 * Sides values, so that the same helpers serve luma and the half-size chroma. Borders are made
 * either for a whole frame at once or in pieces while it is decoded: first the left and right of
 * the rows, then the top and bottom, which repeat rows whose sides must already be filled.
 */
#include "vp8/common/yv12_buffer.h"

#include <cstring>
#include <initializer_list>

#include "vp8/common/vid_image.h"
#include "vp8/common/vid_memory.h"

namespace OrvanRTC {
namespace {

struct Plane {
  uint8_t* samples;
  int stride;
  int width, height;
};

Plane Y(const yv12_buffer_config* buf) {
  return {buf->y_buffer, buf->y_stride, buf->y_width, buf->y_height};
}
Plane U(const yv12_buffer_config* buf) {
  return {buf->u_buffer, buf->uv_stride, buf->uv_width, buf->uv_height};
}
Plane V(const yv12_buffer_config* buf) {
  return {buf->v_buffer, buf->uv_stride, buf->uv_width, buf->uv_height};
}

struct Sides {
  int top, left, bottom, right;
};

// The size is that of `from` alone, so `to` must have room for as many rows and samples.
void Copy(const Plane& from, const Plane& to) {
  for (int row = 0; row < from.height; ++row) {
    std::memcpy(to.samples + static_cast<ptrdiff_t>(row) * to.stride,
                from.samples + static_cast<ptrdiff_t>(row) * from.stride, from.width);
  }
}

// Reads the first and last sample of the row, so `width` must be at least 1.
void ExtendRow(uint8_t* row, int width, int left, int right) {
  std::memset(row - left, row[0], left);
  std::memset(row + width, row[width - 1], right);
}

// Repeats the row `count` times, upwards or downwards; it starts `left` before its first sample.
void RepeatRow(uint8_t* row, ptrdiff_t step, int count, int left, size_t length) {
  for (int i = 1; i <= count; ++i) std::memcpy(row + i * step - left, row - left, length);
}

// The sides come first: the rows repeated above and below are taken at full length, and so fill
// the corners too.
void Extend(const Plane& plane, const Sides& sides) {
  for (int row = 0; row < plane.height; ++row) {
    ExtendRow(plane.samples + static_cast<ptrdiff_t>(row) * plane.stride, plane.width, sides.left,
              sides.right);
  }
  const size_t length = static_cast<size_t>(sides.left) + plane.width + sides.right;
  RepeatRow(plane.samples, -static_cast<ptrdiff_t>(plane.stride), sides.top, sides.left, length);
  RepeatRow(plane.samples + static_cast<ptrdiff_t>(plane.height - 1) * plane.stride, plane.stride,
            sides.bottom, sides.left, length);
}

// `multiple` must be a power of two for the mask to work. With 16, 1080 becomes 1095 & ~15 = 1088,
// and 1088 stays.
int RoundUp(int value, int multiple) { return (value + multiple - 1) & ~(multiple - 1); }

// The rectangle at (left, top) from one plane into the other, with the border of each side where it
// touches the edge of the source.
void CopyAndExtend(const Plane& from, const Plane& to, int border, int top, int left, int height,
                   int width) {
  // A side that stays 0 is not written, which keeps the samples around an inner rectangle as they
  // are.
  Sides sides = {};
  if (top == 0) sides.top = border;
  if (left == 0) sides.left = border;
  // Rows that only the target has are filled like the border: 180 rows into 192 with a border of
  // 32 give 12 + 32 = 44 rows below.
  if (top + height == from.height) sides.bottom = border + to.height - from.height;
  if (left + width == from.width) sides.right = border + to.width - from.width;
  const Plane source = {from.samples + static_cast<ptrdiff_t>(top) * from.stride + left,
                        from.stride, width, height};
  const Plane target = {to.samples + static_cast<ptrdiff_t>(top) * to.stride + left, to.stride,
                        width, height};
  // Extend reads the edge samples from the target, so they must have been copied by then.
  Copy(source, target);
  Extend(target, sides);
}

}  // namespace

yv12_buffer_config vp8_image_to_frame_buffer(const vid_image_t& img) {
  // buffer_alloc_sz stays 0, so the samples still belong to the image and
  // vp8_yv12_de_alloc_frame_buffer does not free them.
  yv12_buffer_config frame;
  frame.y_buffer = img.planes[VID_PLANE_Y];
  frame.u_buffer = img.planes[VID_PLANE_U];
  frame.v_buffer = img.planes[VID_PLANE_V];
  frame.y_width = frame.y_crop_width = static_cast<int32_t>(img.d_w);
  frame.y_height = frame.y_crop_height = static_cast<int32_t>(img.d_h);
  // Rounded up, so that an odd last column has its chroma: a width of 175 gives 88.
  frame.uv_width = frame.uv_crop_width = static_cast<int32_t>((img.d_w + 1) / 2);
  frame.uv_height = frame.uv_crop_height = static_cast<int32_t>((img.d_h + 1) / 2);
  frame.y_stride = img.stride[VID_PLANE_Y];
  // The descriptor has one stride for both chroma planes, so V must have that of U.
  frame.uv_stride = img.stride[VID_PLANE_U];
  return frame;
}

int vp8_yv12_alloc_frame_buffer(yv12_buffer_config* buf, int width, int height, int border) {
  if (!buf) return -2;
  // With the old block gone, the call below has to allocate a new one.
  vp8_yv12_de_alloc_frame_buffer(buf);
  return vp8_yv12_realloc_frame_buffer(buf, width, height, border);
}

int vp8_yv12_realloc_frame_buffer(yv12_buffer_config* buf, int width, int height, int border) {
  if (!buf) return -2;
  if (width < 0 || height < 0 || border < 0) return -1;
  const int y_width = RoundUp(width, 16);
  const int y_height = RoundUp(height, 16);
  // For 176x144 and a border of 32, the stride is 240 rounded up to 256 and luma takes 208 * 256 =
  // 53248 bytes. Each chroma plane takes (72 + 32) * 128 = 13312, which makes 79872 in all.
  const int y_stride = RoundUp(y_width + 2 * border, 32);
  const int uv_stride = y_stride / 2;
  const size_t y_size = static_cast<size_t>(y_height + 2 * border) * y_stride;
  const size_t uv_size = static_cast<size_t>(y_height / 2 + border) * uv_stride;
  const size_t frame_size = y_size + 2 * uv_size;

  // A block that is too small is not replaced: the call returns -1 and leaves the planes and sizes
  // as they were.
  if (!buf->buffer_alloc) {
    buf->buffer_alloc = static_cast<uint8_t*>(vid_memalign_zeroed(32, frame_size));
    buf->buffer_alloc_sz = buf->buffer_alloc ? frame_size : 0;
  }
  if (!buf->buffer_alloc || buf->buffer_alloc_sz < frame_size) return -1;
  // With a multiple of 32, the first visible luma sample keeps the 32-byte alignment asked of the
  // block, as the stride is such a multiple too.
  if (border % 32 != 0) return -3;

  buf->y_width = y_width;
  buf->y_height = y_height;
  buf->y_crop_width = width;
  buf->y_crop_height = height;
  buf->y_stride = y_stride;
  buf->uv_width = y_width / 2;
  buf->uv_height = y_height / 2;
  buf->uv_crop_width = (width + 1) / 2;
  buf->uv_crop_height = (height + 1) / 2;
  buf->uv_stride = uv_stride;
  buf->alpha_width = buf->alpha_height = buf->alpha_stride = 0;
  buf->alpha_buffer = nullptr;
  buf->border = border;
  buf->frame_size = frame_size;
  // Past the border rows above and the border samples to the left: 32 * 256 + 32 = 8224 in the
  // example.
  buf->y_buffer = buf->buffer_alloc + static_cast<size_t>(border) * y_stride + border;
  buf->u_buffer =
      buf->buffer_alloc + y_size + static_cast<size_t>(border / 2) * uv_stride + border / 2;
  buf->v_buffer = buf->u_buffer + uv_size;
  buf->corrupted = 0;
  return 0;
}

int vp8_yv12_de_alloc_frame_buffer(yv12_buffer_config* buf) {
  if (!buf) return -1;
  // A size of 0 marks samples that belong to someone else. The reset below makes a second call
  // harmless.
  if (buf->buffer_alloc_sz > 0) vid_free(buf->buffer_alloc);
  *buf = yv12_buffer_config();
  return 0;
}

void vp8_yv12_extend_frame_borders(yv12_buffer_config* buf) {
  const int border = buf->border;
  // Starts from the size asked for, so the padding up to a multiple of 16 is overwritten as well:
  // a width of 175 gets 32 + 176 - 175 = 33 samples on the right.
  Extend({buf->y_buffer, buf->y_stride, buf->y_crop_width, buf->y_crop_height},
         {border, border, border + buf->y_height - buf->y_crop_height,
          border + buf->y_width - buf->y_crop_width});
  const Sides uv = {border / 2, border / 2, border / 2 + buf->uv_height - buf->uv_crop_height,
                    border / 2 + buf->uv_width - buf->uv_crop_width};
  Extend({buf->u_buffer, buf->uv_stride, buf->uv_crop_width, buf->uv_crop_height}, uv);
  Extend({buf->v_buffer, buf->uv_stride, buf->uv_crop_width, buf->uv_crop_height}, uv);
}

void vp8_yv12_copy_planes(const yv12_buffer_config* src, yv12_buffer_config* dst) {
  Copy(Y(src), Y(dst));
  Copy(U(src), U(dst));
  Copy(V(src), V(dst));
}

void vp8_yv12_copy_frame(const yv12_buffer_config* src, yv12_buffer_config* dst) {
  vp8_yv12_copy_planes(src, dst);
  vp8_yv12_extend_frame_borders(dst);
}

void vp8_yv12_copy_y(const yv12_buffer_config* src, yv12_buffer_config* dst) {
  Copy(Y(src), Y(dst));
}

void vp8_copy_and_extend_frame(const yv12_buffer_config* src, yv12_buffer_config* dst) {
  vp8_copy_and_extend_frame_with_rect(src, dst, 0, 0, src->y_height, src->y_width);
}

void vp8_copy_and_extend_frame_with_rect(const yv12_buffer_config* src, yv12_buffer_config* dst,
                                         int top, int left, int height, int width) {
  CopyAndExtend(Y(src), Y(dst), dst->border, top, left, height, width);
  const int uv_top = (top + 1) / 2;
  const int uv_left = (left + 1) / 2;
  const int uv_height = (height + 1) / 2;
  const int uv_width = (width + 1) / 2;
  CopyAndExtend(U(src), U(dst), dst->border / 2, uv_top, uv_left, uv_height, uv_width);
  CopyAndExtend(V(src), V(dst), dst->border / 2, uv_top, uv_left, uv_height, uv_width);
}

void vp8_extend_frame_left_right(const yv12_buffer_config* buf, uint8_t* y, uint8_t* u,
                                 uint8_t* v) {
  for (int row = 0; row < 16; ++row) {
    // Starts from the rounded width, so the decoded samples beyond the visible edge are kept,
    // unlike in vp8_yv12_extend_frame_borders.
    ExtendRow(y + row * buf->y_stride, buf->y_width, buf->border, buf->border);
  }
  for (int row = 0; row < 8; ++row) {
    ExtendRow(u + row * buf->uv_stride, buf->uv_width, buf->border / 2, buf->border / 2);
    ExtendRow(v + row * buf->uv_stride, buf->uv_width, buf->border / 2, buf->border / 2);
  }
}

void vp8_extend_frame_top(const yv12_buffer_config* buf) {
  for (const Plane& plane : {Y(buf), U(buf), V(buf)}) {
    // Luma is told from chroma by the address of its first sample.
    const int border = plane.samples == buf->y_buffer ? buf->border : buf->border / 2;
    // The copies include the left and right borders, so vp8_extend_frame_left_right must have run
    // for this row.
    RepeatRow(plane.samples, -static_cast<ptrdiff_t>(plane.stride), border, border,
              static_cast<size_t>(plane.width) + 2 * border);
  }
}

void vp8_extend_frame_bottom(const yv12_buffer_config* buf) {
  for (const Plane& plane : {Y(buf), U(buf), V(buf)}) {
    const int border = plane.samples == buf->y_buffer ? buf->border : buf->border / 2;
    RepeatRow(plane.samples + static_cast<ptrdiff_t>(plane.height - 1) * plane.stride, plane.stride,
              border, border, static_cast<size_t>(plane.width) + 2 * border);
  }
}

void vp8_extend_mb_row(const yv12_buffer_config* buf, uint8_t* y, uint8_t* u, uint8_t* v) {
  for (int row = 14; row < 16; ++row) {
    std::memset(y + row * buf->y_stride, y[row * buf->y_stride - 1], 4);
  }
  for (int row = 6; row < 8; ++row) {
    std::memset(u + row * buf->uv_stride, u[row * buf->uv_stride - 1], 4);
    std::memset(v + row * buf->uv_stride, v[row * buf->uv_stride - 1], 4);
  }
}

}  // namespace OrvanRTC
