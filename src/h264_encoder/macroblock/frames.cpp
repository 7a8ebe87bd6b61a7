// Frames: one block of memory each, recycled through pools; copies of input pictures; borders.
#include "h264_encoder/macroblock/frames.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "h264_encoder/common/table_layout.h"
#include "system_wrappers/aligned_malloc.h"

namespace OrvanRTC {
namespace {

// Rows whose distance is a large power of two would share the same few lines of the cache.
int PaddedStride(int width, int power) {
  constexpr int kAlignment = 64;
  const int stride = (width + 2 * PADH + kAlignment - 1) / kAlignment * kAlignment;
  return stride % power == 0 ? stride + kAlignment : stride;
}

size_t PlaneSize(int stride, int lines) {
  const size_t size = static_cast<size_t>(stride) * lines;
  return size % 1024 == 0 ? size + 128 : size;
}

void LayOutTables(const h264_t* h, h264_frame_t* frame, TableLayout* layout) {
  const auto mbs = static_cast<size_t>(h->mb.i_mb_count);
  const auto rows = static_cast<size_t>(h->mb.i_mb_height);
  const int distances = h->frames.i_distance + 1;
  for (int i = 0; i < distances; ++i) {
    for (int j = 0; j < distances; ++j) layout->Take(&frame->i_row_satds[i][j], rows);
  }
  if (frame->b_fdec) {
    layout->Take(&frame->mb_type, mbs);
    layout->Take(&frame->mb_partition, mbs);
    layout->Take(&frame->mv[0], 16 * mbs);
    layout->Take(&frame->mv16x16, mbs + 1);
    layout->Take(&frame->ref[0], 4 * mbs);
    if (h->param.i_bframe) {
      layout->Take(&frame->mv[1], 16 * mbs);
      layout->Take(&frame->ref[1], 4 * mbs);
    }
    const bool exhaustive = h->param.analyse.i_me_method >= H264_ME_ESA;
    const bool small = exhaustive && (h->param.analyse.inter & H264_ANALYSE_PSUB8x8);
    const ptrdiff_t stride = frame->i_stride[0];
    const ptrdiff_t places = stride * (frame->i_lines[0] + 2 * PADV);
    uint16_t* sums = nullptr;
    if (exhaustive) layout->Take(&sums, static_cast<size_t>(small ? 2 * places : places));
    if (sums) frame->integral[0] = sums + PADV * stride + PADH;
    if (sums && small) frame->integral[1] = frame->integral[0] + places;
    layout->Take(&frame->i_row_bits, rows);
    layout->Take(&frame->f_row_qp, rows);
    layout->Take(&frame->f_row_qscale, rows);
    if (h->param.analyse.b_mb_info) layout->Take(&frame->effective_qp, mbs);
  } else {
    const int most = distances - 1;
    for (int list = 0; list <= (most > 1); ++list) {
      for (int i = 0; i < most; ++i) {
        layout->Take(&frame->lowres_mvs[list][i], mbs);
        layout->Take(&frame->lowres_mv_costs[list][i], mbs);
      }
    }
    for (int i = 0; i <= most; ++i) {
      for (int j = 0; i + j <= most; ++j) layout->Take(&frame->lowres_costs[i][j], mbs + 3);
    }
    frame->i_intra_cost = frame->lowres_costs[0][0];
    layout->Take(&frame->f_qp_offset, mbs);
    layout->Take(&frame->f_qp_offset_aq, mbs);
    layout->Take(&frame->i_inv_qscale_factor, mbs + 3);
    layout->Take(&frame->i_propagate_cost, mbs + 7);
  }
}

// Rows above and below a plane.
int PaddingRows(const h264_frame_t& frame, int plane) {
  return frame.i_lines[plane] == frame.i_lines[0] ? PADV : PADV / 2;
}

void LayOutPlanes(const h264_t* h, h264_frame_t* frame, TableLayout* layout) {
  for (int i = frame->i_plane - 1; i >= 0; --i) {
    const int padding = PaddingRows(*frame, i);
    const size_t size = PlaneSize(frame->i_stride[i], frame->i_lines[i] + 2 * padding);
    // Interleaved chroma has no half samples.
    const bool half_samples = frame->b_fdec && (i == 0 || frame->i_plane == 3) && !h->half_samples;
    uint8_t* block;
    layout->Take(&block, half_samples ? 4 * size : size);
    if (!block) continue;
    frame->plane[i] = block + ptrdiff_t{frame->i_stride[i]} * padding + PADH;
    uint8_t** const filtered = i == 0 ? frame->filtered : frame->filtered_chroma[i - 1];
    filtered[0] = frame->plane[i];
    for (int k = 1; half_samples && k < 4; ++k) filtered[k] = frame->plane[i] + k * size;
  }
  if (frame->b_fdec) return;

  const size_t lowres_size = PlaneSize(frame->i_stride_lowres, frame->i_lines_lowres + 2 * PADV);
  layout->Take(&frame->buffer_lowres, 4 * lowres_size);
  if (frame->buffer_lowres) {
    uint8_t* const origin = frame->buffer_lowres + frame->i_stride_lowres * PADV + PADH;
    for (int i = 0; i < 4; ++i) frame->lowres[i] = origin + i * lowres_size;
  }
}

// Repeats the first and last sample (or pair of chroma samples) of each row, then the first and
// last row.
template <typename Sample>
void ExpandPlane(uint8_t* pix, ptrdiff_t stride, int width, int height, int padh, int padv,
                 bool top, bool bottom) {
  const int samples = padh / static_cast<int>(sizeof(Sample));
  for (int y = 0; y < height; ++y) {
    uint8_t* const row = pix + y * stride;
    Sample first;
    Sample last;
    std::memcpy(&first, row, sizeof(Sample));
    std::memcpy(&last, row + width - sizeof(Sample), sizeof(Sample));
    for (int x = 0; x < samples; ++x) {
      std::memcpy(row - padh + x * sizeof(Sample), &first, sizeof(Sample));
      std::memcpy(row + width + x * sizeof(Sample), &last, sizeof(Sample));
    }
  }
  uint8_t* const first_row = pix - padh;
  uint8_t* const last_row = first_row + (height - 1) * stride;
  for (int y = 1; y <= padv; ++y) {
    if (top) std::memcpy(first_row - y * stride, first_row, width + 2 * padh);
    if (bottom) std::memcpy(last_row + y * stride, last_row, width + 2 * padh);
  }
}

// A plane of the caller's.
struct Source {
  // False when rows are too short.
  bool Take(const h264_image_t& img, int i, int row_bytes, int rows) {
    plane = img.plane[i];
    stride = img.i_stride[i];
    if (std::abs(stride) < row_bytes) return false;
    if (img.i_csp & H264_CSP_VFLIP) {
      plane += (rows - 1) * stride;
      stride = -stride;
    }
    return true;
  }

  const uint8_t* plane;
  ptrdiff_t stride;
};

bool TakeSamples(h264_t* h, h264_frame_t* frame) {
  if (!h->unused_samples[0] && h264_frame_add_samples(h, frame) < 0) return false;
  uint8_t** last = h->unused_samples;
  while (last[1]) ++last;
  frame->samples = std::exchange(*last, nullptr);
  TableLayout layout(frame->samples);
  LayOutPlanes(h, frame, &layout);
  return true;
}

}  // namespace

int h264_frame_add_samples(h264_t* h, h264_frame_t* like) {
  TableLayout measured(nullptr);
  LayOutPlanes(h, like, &measured);
  auto* const samples = static_cast<uint8_t*>(h264_malloc(measured.Size()));
  if (!samples) return -1;
  std::memset(samples, 0, measured.Size());
  uint8_t** end = h->unused_samples;
  while (*end) ++end;
  *end = samples;
  return 0;
}

void h264_frame_drop_samples(h264_t* h, h264_frame_t* reference) {
  reference->b_corrupt = 1;
  if (!reference->samples) return;
  uint8_t** end = h->unused_samples;
  while (*end) ++end;
  *end = std::exchange(reference->samples, nullptr);
  reference->plane[0] = reference->plane[1] = reference->filtered[0] = nullptr;
}

size_t h264_frame_luma_size(const h264_t* h) {
  return PlaneSize(PaddedStride(h->mb.i_mb_width * 16, 1024), h->mb.i_mb_height * 16 + 2 * PADV);
}

h264_frame_t* h264_frame_new(const h264_t* h, int b_fdec) {
  auto* const frame = static_cast<h264_frame_t*>(h264_malloc(sizeof(h264_frame_t)));
  if (!frame) return nullptr;
  std::memset(static_cast<void*>(frame), 0, sizeof(*frame));
  frame->b_fdec = static_cast<uint8_t>(b_fdec);
  frame->i_plane = h->mb.i_chroma_format == CHROMA_444 ? 3 : 2;
  for (int i = 0; i < frame->i_plane; ++i) {
    frame->i_width[i] = h->mb.i_mb_width * 16 >> (i ? h->mb.chroma_h_shift : 0);
    frame->i_lines[i] = h->mb.i_mb_height * 16 >> (i ? h->mb.chroma_v_shift : 0);
    frame->i_stride[i] = PaddedStride(frame->i_width[0], 1024);
  }
  frame->i_width_lowres = frame->i_width[0] / 2;
  frame->i_lines_lowres = frame->i_lines[0] / 2;
  frame->i_stride_lowres = PaddedStride(frame->i_width_lowres, 2048);

  const bool planes_apart = b_fdec && h->half_samples;
  TableLayout measured(nullptr);
  LayOutTables(h, frame, &measured);
  if (!planes_apart) LayOutPlanes(h, frame, &measured);
  frame->base = static_cast<uint8_t*>(h264_malloc(measured.Size()));
  if (!frame->base) {
    aligned_free(frame);
    return nullptr;
  }
  // Only the tables need it, but memory that was never touched would hold up the first pictures.
  std::memset(frame->base, 0, measured.Size());
  TableLayout layout(frame->base);
  LayOutTables(h, frame, &layout);
  if (!planes_apart) LayOutPlanes(h, frame, &layout);

  frame->i_poc = -1;
  frame->i_pts = -1;
  frame->i_frame = -1;
  frame->i_frame_num = -1;
  if (b_fdec) ++frame->mv16x16;
  return frame;
}

void h264_frame_delete(h264_frame_t* frame) {
  if (!frame) return;
  aligned_free(frame->samples);
  aligned_free(frame->base);
  aligned_free(frame);
}

h264_frame_t* h264_frame_pop_unused(h264_t* h, int b_fdec) {
  h264_frame_t** const pool = h->frames.unused[b_fdec];
  int count = 0;
  while (pool[count]) ++count;
  h264_frame_t* frame;
  if (count) {
    frame = pool[count - 1];
    pool[count - 1] = nullptr;
  } else {
    frame = h264_frame_new(h, b_fdec);
    if (!frame) return nullptr;
  }
  if (!frame->plane[0] && !TakeSamples(h, frame)) {
    pool[count ? count - 1 : 0] = frame;
    return nullptr;
  }
  frame->i_reference_count = 1;
  frame->b_intra_calculated = 0;
  frame->b_keyframe = 0;
  frame->b_scenecut = 1;
  frame->b_last_minigop_bframe = 0;
  frame->b_corrupt = 0;
  std::memset(static_cast<void*>(frame->weight), 0, sizeof(frame->weight));
  std::fill_n(frame->f_weighted_cost_delta, H264_DISTANCES, 0.0f);
  return frame;
}

void h264_frame_release_extras(h264_frame_t* frame) {
  const h264_sei_t& sei = frame->extra_sei;
  if (sei.sei_free) {
    for (int i = 0; i < sei.num_payloads; ++i) sei.sei_free(sei.payloads[i].payload);
    sei.sei_free(sei.payloads);
  }
  frame->extra_sei = {};
  if (frame->mb_info_free) frame->mb_info_free(frame->mb_info);
  frame->mb_info = nullptr;
  frame->mb_info_free = nullptr;
  if (frame->param && frame->param->param_free)
    frame->param->param_free(const_cast<h264_param_t*>(frame->param));
  frame->param = nullptr;
}

void h264_frame_push_unused(h264_t* h, h264_frame_t* frame) {
  if (--frame->i_reference_count > 0) return;
  h264_frame_release_extras(frame);
  h264_frame_t** entry = h->frames.unused[frame->b_fdec];
  while (*entry) ++entry;
  *entry = frame;
}

int h264_frame_copy_picture(const h264_t* h, h264_frame_t* frame, const h264_picture_t* picture) {
  const h264_image_t& img = picture->img;
  const int csp = img.i_csp & H264_CSP_MASK;
  if ((img.i_csp & H264_CSP_HIGH_DEPTH) || csp == H264_CSP_V210 ||
      h264_chroma_format_of(csp) != h->mb.i_chroma_format)
    return -1;

  const bool known_type =
      picture->i_type >= H264_TYPE_AUTO && picture->i_type <= H264_TYPE_KEYFRAME;
  frame->i_type = frame->i_forced_type = known_type ? picture->i_type : H264_TYPE_AUTO;
  frame->i_qpplus1 = picture->i_qpplus1;
  frame->i_pts = frame->i_reordered_pts = picture->i_pts;
  frame->i_pic_struct = picture->i_pic_struct;
  frame->opaque = picture->opaque;
  frame->param = picture->param;
  frame->extra_sei = picture->extra_sei;
  if (h->param.analyse.b_mb_info) {
    frame->mb_info = picture->prop.mb_info;
    frame->mb_info_free = picture->prop.mb_info_free;
  }

  const int width = h->param.i_width;
  const int height = h->param.i_height;
  const int chroma_height = height >> h->mb.chroma_v_shift;
  Source source[3];
  const auto take = [&](int i, int row_bytes, int rows) {
    return source[i].Take(img, i, row_bytes, rows);
  };
  const auto copy = [&](int to, int from, int row_bytes, int rows) {
    h->mc.plane_copy(frame->plane[to], frame->i_stride[to], source[from].plane, source[from].stride,
                     row_bytes, rows);
  };
  switch (csp) {
    case H264_CSP_BGR:
    case H264_CSP_BGRA:
    case H264_CSP_RGB: {
      const int pixel_bytes = csp == H264_CSP_BGRA ? 4 : 3;
      if (!take(0, pixel_bytes * width, height)) return -1;
      // Green stands for luma, then come blue and red.
      const int first = csp == H264_CSP_RGB ? 2 : 1;
      h->mc.plane_copy_deinterleave_rgb(
          frame->plane[first], frame->i_stride[first], frame->plane[0], frame->i_stride[0],
          frame->plane[3 - first], frame->i_stride[3 - first], source[0].plane, source[0].stride,
          pixel_bytes, width, height);
      return 0;
    }
    case H264_CSP_I444:
    case H264_CSP_YV24:
      for (int i = 0; i < 3; ++i) {
        if (!take(i, width, height)) return -1;
      }
      copy(0, 0, width, height);
      copy(1, csp == H264_CSP_YV24 ? 2 : 1, width, height);
      copy(2, csp == H264_CSP_YV24 ? 1 : 2, width, height);
      return 0;
    case H264_CSP_NV12:
    case H264_CSP_NV21:
    case H264_CSP_NV16:
      if (!take(0, width, height) || !take(1, width, chroma_height)) return -1;
      copy(0, 0, width, height);
      if (csp != H264_CSP_NV21) {
        copy(1, 1, width, chroma_height);
      } else {
        h->mc.plane_copy_swap(frame->plane[1], frame->i_stride[1], source[1].plane,
                              source[1].stride, width / 2, chroma_height);
      }
      return 0;
    default: {
      if (!take(0, width, height)) return -1;
      for (int i = 1; i < 3; ++i) {
        if (!take(i, width / 2, chroma_height)) return -1;
      }
      copy(0, 0, width, height);
      const int u = csp == H264_CSP_YV12 || csp == H264_CSP_YV16 ? 2 : 1;
      const int v = 3 - u;
      h->mc.plane_copy_interleave(frame->plane[1], frame->i_stride[1], source[u].plane,
                                  source[u].stride, source[v].plane, source[v].stride, width / 2,
                                  chroma_height);
      return 0;
    }
  }
}

void h264_frame_expand_border_mod16(const h264_t* h, h264_frame_t* frame) {
  for (int i = 0; i < frame->i_plane; ++i) {
    // Of interleaved chroma, rows are as long as those of luma.
    const int width = h->param.i_width;
    const int height = h->param.i_height >> (i ? h->mb.chroma_v_shift : 0);
    const int padded_width = frame->i_width[0];
    const ptrdiff_t stride = frame->i_stride[i];
    const int sample = i && h->mb.chroma_h_shift ? 2 : 1;
    for (int y = 0; y < height; ++y) {
      uint8_t* const row = frame->plane[i] + y * stride;
      for (int x = width; x < padded_width; ++x) row[x] = row[x - sample];
    }
    const uint8_t* const last_row = frame->plane[i] + (height - 1) * stride;
    for (int y = height; y < frame->i_lines[i]; ++y) {
      std::memcpy(frame->plane[i] + y * stride, last_row, padded_width);
    }
  }
}

void h264_frame_expand_border(const h264_t* h, h264_frame_t* frame, int mb_y) {
  const bool first = mb_y == 0;
  const bool last = mb_y == h->mb.i_mb_height - 1;
  // The loop filter of the next row still changes the lowest samples of this one.
  const int luma_rise = first ? 0 : 4;
  const int luma_rows = 16 + (last ? luma_rise : 0);
  for (int i = 0; i < frame->i_plane; ++i) {
    const int shift = i ? h->mb.chroma_v_shift : 0;
    const ptrdiff_t stride = frame->i_stride[i];
    uint8_t* const start = frame->plane[i] + ((16 * mb_y - luma_rise) >> shift) * stride;
    if (i && h->mb.chroma_h_shift) {
      ExpandPlane<uint16_t>(start, stride, frame->i_width[0], luma_rows >> shift, PADH,
                            PADV >> shift, first, last);
    } else {
      ExpandPlane<uint8_t>(start, stride, frame->i_width[0], luma_rows, PADH, PADV, first, last);
    }
  }
}

void h264_frame_expand_border_filtered(const h264_t* h, h264_frame_t* frame, int mb_y, int b_end) {
  // Half samples reach 8 rows and 4 columns (of use) beyond the picture.
  const int height = b_end ? 16 * (h->mb.i_mb_height - mb_y) + 16 : 16;
  const int planes = frame->i_plane == 3 ? 3 : 1;
  for (int plane = 0; plane < planes; ++plane) {
    const ptrdiff_t stride = frame->i_stride[plane];
    uint8_t* const* const filtered =
        plane == 0 ? frame->filtered : frame->filtered_chroma[plane - 1];
    for (int i = 1; i < 4; ++i) {
      ExpandPlane<uint8_t>(filtered[i] + (16 * mb_y - 8) * stride - 4, stride,
                           frame->i_width[0] + 8, height, PADH - 4, PADV - 8, mb_y == 0, b_end);
    }
  }
}

void h264_frame_expand_border_chroma(h264_frame_t* frame) {
  if (frame->i_plane == 3) {
    for (int i = 1; i < 3; ++i) {
      ExpandPlane<uint8_t>(frame->plane[i], frame->i_stride[i], frame->i_width[i],
                           frame->i_lines[i], PADH, PADV, true, true);
    }
    return;
  }
  ExpandPlane<uint16_t>(frame->plane[1], frame->i_stride[1], frame->i_width[0], frame->i_lines[1],
                        PADH, PaddingRows(*frame, 1), true, true);
}

void h264_weight_scale_plane(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src,
                             ptrdiff_t src_stride, int width, int height,
                             const h264_weight_t* weight) {
  for (; height > 0; height -= 16, dst += 16 * dst_stride, src += 16 * src_stride) {
    const int rows = std::min(height, 16);
    int x = 0;
    for (; x < width - 8; x += 16) {
      weight->weight_fn[16 >> 2](dst + x, dst_stride, src + x, src_stride, weight, rows);
    }
    if (x < width)
      weight->weight_fn[8 >> 2](dst + x, dst_stride, src + x, src_stride, weight, rows);
  }
}

}  // namespace OrvanRTC
