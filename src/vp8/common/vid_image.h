// Descriptors of raw pictures, as they enter and leave the video codecs.
#ifndef VP8_COMMON_VID_IMAGE_H_
#define VP8_COMMON_VID_IMAGE_H_

#include <cstdint>

namespace OrvanRTC {

enum vid_img_fmt_t : uint32_t {
  VID_IMG_FMT_PLANAR = 0x100,
  VID_IMG_FMT_UV_FLIP = 0x200,
  VID_IMG_FMT_HAS_ALPHA = 0x400,
  VID_IMG_FMT_HIGH = 0x800,  // 16-bit samples

  VID_IMG_FMT_NONE = 0,
  VID_IMG_FMT_RGB24 = 1,
  VID_IMG_FMT_RGB32 = 2,
  VID_IMG_FMT_RGB565 = 3,
  VID_IMG_FMT_RGB555 = 4,
  VID_IMG_FMT_UYVY = 5,
  VID_IMG_FMT_YUY2 = 6,
  VID_IMG_FMT_YVYU = 7,
  VID_IMG_FMT_BGR24 = 8,
  VID_IMG_FMT_RGB32_LE = 9,
  VID_IMG_FMT_ARGB = 10,
  VID_IMG_FMT_ARGB_LE = 11,
  VID_IMG_FMT_RGB565_LE = 12,
  VID_IMG_FMT_RGB555_LE = 13,
  VID_IMG_FMT_YV12 = 0x301,
  VID_IMG_FMT_I420 = 0x102,
  VID_IMG_FMT_CODEC_YV12 = 0x303,
  VID_IMG_FMT_CODEC_I420 = 0x104,
  VID_IMG_FMT_I422 = 0x105,
  VID_IMG_FMT_I444 = 0x106,
  VID_IMG_FMT_I440 = 0x107,
  VID_IMG_FMT_I42016 = 0x902,
  VID_IMG_FMT_I42216 = 0x905,
  VID_IMG_FMT_I44416 = 0x906,
  VID_IMG_FMT_I44016 = 0x907,
};

enum { VID_PLANE_Y = 0, VID_PLANE_U = 1, VID_PLANE_V = 2, VID_PLANE_ALPHA = 3 };

struct vid_image_t {
  vid_img_fmt_t fmt = VID_IMG_FMT_NONE;
  uint32_t w = 0, h = 0;  // of the memory
  uint32_t bit_depth = 0;
  uint32_t d_w = 0, d_h = 0;  // shown
  uint32_t x_chroma_shift = 0, y_chroma_shift = 0;
  uint8_t* planes[4] = {};  // Y (or packed samples), U, V, alpha
  int32_t stride[4] = {};
  int32_t bps = 0;  // bits per pixel
  void* user_priv = nullptr;
  uint8_t* img_data = nullptr;
  bool img_data_owner = false;
  bool self_allocd = false;
};

// Describes a new picture, in `img` or, when that is null, in a new descriptor. Null when it fails.
vid_image_t* vid_img_alloc(vid_image_t* img, vid_img_fmt_t fmt, uint32_t width, uint32_t height,
                           uint32_t align);
// The same over the caller's samples.
vid_image_t* vid_img_wrap(vid_image_t* img, vid_img_fmt_t fmt, uint32_t width, uint32_t height,
                          uint32_t stride_align, uint8_t* data);
// Shows only this part of the picture; -1 when it does not lie inside.
int vid_img_set_rect(vid_image_t* img, uint32_t x, uint32_t y, uint32_t w, uint32_t h);
void vid_img_free(vid_image_t* img);

}  // namespace OrvanRTC

#endif  // VP8_COMMON_VID_IMAGE_H_
