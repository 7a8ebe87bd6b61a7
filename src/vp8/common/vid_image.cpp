/*
 * Works out the memory layout of a raw picture and fills a descriptor with it. Allocating and
 * wrapping share one routine, which rounds the size to whole chroma samples, takes or allocates
 * the samples and then sets the shown rectangle. That step derives the plane pointers from the
 * start of the memory, so it can be repeated with another rectangle. Two flags in the descriptor
 * tell the release function what it owns.
 */
#include "vp8/common/vid_image.h"

#include <new>

#include "vp8/common/vid_memory.h"

namespace OrvanRTC {
namespace {

struct Format {
  int bits_per_pixel;
  uint32_t x_chroma_shift, y_chroma_shift;
};

// Bits per pixel are the sum over the planes: I420 has 8 for luma and 2 for each chroma plane, 12
// together. Packed formats have shifts of 0, as their chroma has no planes of its own.
Format FormatOf(vid_img_fmt_t fmt) {
  switch (fmt) {
    case VID_IMG_FMT_RGB24:
    case VID_IMG_FMT_BGR24:
      return {24, 0, 0};
    case VID_IMG_FMT_RGB32:
    case VID_IMG_FMT_RGB32_LE:
    case VID_IMG_FMT_ARGB:
    case VID_IMG_FMT_ARGB_LE:
      return {32, 0, 0};
    case VID_IMG_FMT_YV12:
    case VID_IMG_FMT_I420:
    case VID_IMG_FMT_CODEC_YV12:
    case VID_IMG_FMT_CODEC_I420:
      return {12, 1, 1};
    case VID_IMG_FMT_I422:
      return {16, 1, 0};
    case VID_IMG_FMT_I444:
      return {24, 0, 0};
    case VID_IMG_FMT_I440:
      return {16, 0, 1};
    case VID_IMG_FMT_I42016:
      return {24, 1, 1};
    case VID_IMG_FMT_I42216:
      return {32, 1, 0};
    case VID_IMG_FMT_I44416:
      return {48, 0, 0};
    case VID_IMG_FMT_I44016:
      return {32, 0, 1};
    default:
      return {16, 0, 0};
  }
}

// True for 0 as well, so Describe turns 0 into 1 before asking.
bool IsPowerOfTwo(uint32_t value) { return (value & (value - 1)) == 0; }

vid_image_t* Describe(vid_image_t* img, vid_img_fmt_t fmt, uint32_t width, uint32_t height,
                      uint32_t buffer_align, uint32_t stride_align, uint8_t* data) {
  if (buffer_align == 0) buffer_align = 1;
  if (stride_align == 0) stride_align = 1;
  if (!IsPowerOfTwo(buffer_align) || !IsPowerOfTwo(stride_align)) return nullptr;

  const Format format = FormatOf(fmt);
  const bool planar = (fmt & VID_IMG_FMT_PLANAR) != 0;
  // The shift doubles as the rounding mask: I420 with width 5 gives (5 + 1) & ~1 = 6, while a
  // shift of 0 changes nothing.
  const uint64_t w = (uint64_t{width} + format.x_chroma_shift) & ~uint64_t{format.x_chroma_shift};
  const uint64_t h = (uint64_t{height} + format.y_chroma_shift) & ~uint64_t{format.y_chroma_shift};
  uint64_t stride = planar ? w : w * format.bits_per_pixel / 8;
  stride = (stride + stride_align - 1) & ~(uint64_t{stride_align} - 1);
  // The table counts both bytes of 16-bit samples, the plane sizes below count samples.
  const uint64_t size = planar ? h * stride * format.bits_per_pixel / 8 : h * stride;
  // From here the stride is in bytes. I42016 at 64x48 has size 48 * 64 * 24 / 8 = 9216 and then
  // stride 128.
  if (fmt & VID_IMG_FMT_HIGH) stride *= 2;
  // Refused before `img` is touched: the caller's descriptor keeps its content.
  if (w > INT32_MAX || h > INT32_MAX || stride > INT32_MAX || size > UINT32_MAX) return nullptr;

  const bool self_allocated = img == nullptr;
  if (self_allocated) {
    img = new (std::nothrow) vid_image_t;
    if (!img) return nullptr;
  } else {
    *img = vid_image_t();
  }
  img->self_allocd = self_allocated;
  img->img_data = data;
  if (!data) {
    img->img_data = static_cast<uint8_t*>(vid_memalign(buffer_align, size));
    img->img_data_owner = true;
    if (!img->img_data) {
      vid_img_free(img);
      return nullptr;
    }
  }
  img->fmt = fmt;
  img->bit_depth = (fmt & VID_IMG_FMT_HIGH) ? 16 : 8;
  img->w = static_cast<uint32_t>(w);
  img->h = static_cast<uint32_t>(h);
  img->x_chroma_shift = format.x_chroma_shift;
  img->y_chroma_shift = format.y_chroma_shift;
  img->bps = format.bits_per_pixel;
  img->stride[VID_PLANE_Y] = img->stride[VID_PLANE_ALPHA] = static_cast<int32_t>(stride);
  // The alignment holds for luma only: a stride of 16 leaves 8 for I420 chroma.
  img->stride[VID_PLANE_U] = img->stride[VID_PLANE_V] =
      static_cast<int32_t>(stride >> format.x_chroma_shift);
  // The requested size is shown, so an odd width stays odd although the memory was rounded up.
  vid_img_set_rect(img, 0, 0, width, height);
  return img;
}

}  // namespace

vid_image_t* vid_img_alloc(vid_image_t* img, vid_img_fmt_t fmt, uint32_t width, uint32_t height,
                           uint32_t align) {
  return Describe(img, fmt, width, height, align, align, nullptr);
}

vid_image_t* vid_img_wrap(vid_image_t* img, vid_img_fmt_t fmt, uint32_t width, uint32_t height,
                          uint32_t stride_align, uint8_t* data) {
  return Describe(img, fmt, width, height, 1, stride_align, data);
}

int vid_img_set_rect(vid_image_t* img, uint32_t x, uint32_t y, uint32_t w, uint32_t h) {
  // Summed in 64 bits, since x + w could wrap in 32 and seem to fit.
  if (uint64_t{x} + w > img->w || uint64_t{y} + h > img->h) return -1;
  img->d_w = w;
  img->d_h = h;
  if (!(img->fmt & VID_IMG_FMT_PLANAR)) {
    img->planes[0] = img->img_data + size_t{y} * img->stride[0] +
                     size_t{x} * static_cast<uint32_t>(img->bps) / 8;
    return 0;
  }

  const uint32_t sample_size = (img->fmt & VID_IMG_FMT_HIGH) ? 2 : 1;
  uint8_t* data = img->img_data;
  // Each call moves `data` past one whole plane of the memory, not of the shown part, so the order
  // of calls is the order of the planes in memory.
  const auto place = [&](int plane, uint32_t x_shift, uint32_t y_shift) {
    const size_t stride = static_cast<size_t>(img->stride[plane]);
    img->planes[plane] = data + (y >> y_shift) * stride + size_t{x >> x_shift} * sample_size;
    data += (img->h >> y_shift) * stride;
  };
  if (img->fmt & VID_IMG_FMT_HAS_ALPHA) place(VID_PLANE_ALPHA, 0, 0);
  place(VID_PLANE_Y, 0, 0);
  const bool v_first = (img->fmt & VID_IMG_FMT_UV_FLIP) != 0;
  place(v_first ? VID_PLANE_V : VID_PLANE_U, img->x_chroma_shift, img->y_chroma_shift);
  place(v_first ? VID_PLANE_U : VID_PLANE_V, img->x_chroma_shift, img->y_chroma_shift);
  return 0;
}

void vid_img_free(vid_image_t* img) {
  if (!img) return;
  if (img->img_data_owner) vid_free(img->img_data);
  // Cleared for a descriptor that belongs to the caller: a second call then frees nothing.
  img->img_data = nullptr;
  img->img_data_owner = false;
  if (img->self_allocd) delete img;
}

}  // namespace OrvanRTC
