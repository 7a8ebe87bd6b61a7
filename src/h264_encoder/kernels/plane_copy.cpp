// Plain copies between planes and macroblock buffers, with chroma interleaved or apart.
#include <cstring>

#include "h264_encoder/kernels/mc_plain.h"

namespace OrvanRTC {
namespace {

// Moves samples row by row between pictures and macroblock buffers, with plain loops that need no
// CPU features. The chroma helpers are fixed-size calls of the general interleaving and
// deinterleaving functions, and the init function at the end publishes everything through the
// table. Strides count bytes and are added after each row, so padding between rows is left alone.
// Width counts bytes in the straight copy, but pairs or pixels where samples are interleaved.
// Source and destination must not overlap.
void plane_copy(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride,
                int width, int height) {
  for (int y = 0; y < height; ++y, dst += dst_stride, src += src_stride) {
    std::memcpy(dst, src, width);
  }
}

// A row has 2 * width bytes. Working in place would lose samples: the pair 10, 20 would become 20,
// 20, because the first store overwrites what the second one reads.
void plane_copy_swap(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride,
                     int width, int height) {
  for (int y = 0; y < height; ++y, dst += dst_stride, src += src_stride) {
    for (int x = 0; x < 2 * width; x += 2) {
      dst[x] = src[x + 1];
      dst[x + 1] = src[x];
    }
  }
}

// Sample x of the two sources lands at 2 * x and 2 * x + 1, so a destination row needs twice the
// width in bytes.
void plane_copy_interleave(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src_u,
                           ptrdiff_t stride_u, const uint8_t* src_v, ptrdiff_t stride_v, int width,
                           int height) {
  for (int y = 0; y < height; ++y, dst += dst_stride, src_u += stride_u, src_v += stride_v) {
    for (int x = 0; x < width; ++x) {
      dst[2 * x] = src_u[x];
      dst[2 * x + 1] = src_v[x];
    }
  }
}

void plane_copy_deinterleave(uint8_t* dst_u, ptrdiff_t stride_u, uint8_t* dst_v, ptrdiff_t stride_v,
                             const uint8_t* src, ptrdiff_t src_stride, int width, int height) {
  for (int y = 0; y < height; ++y, dst_u += stride_u, dst_v += stride_v, src += src_stride) {
    for (int x = 0; x < width; ++x) {
      dst_u[x] = src[2 * x];
      dst_v[x] = src[2 * x + 1];
    }
  }
}

// Takes the first three bytes of each pixel in memory order, whichever colours they are. With
// pixel_bytes of 4, pixel 2 is read from bytes 8, 9 and 10, and byte 11 is skipped.
void plane_copy_deinterleave_rgb(uint8_t* dst_a, ptrdiff_t stride_a, uint8_t* dst_b,
                                 ptrdiff_t stride_b, uint8_t* dst_c, ptrdiff_t stride_c,
                                 const uint8_t* src, ptrdiff_t src_stride, int pixel_bytes,
                                 int width, int height) {
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      dst_a[x] = src[pixel_bytes * x];
      dst_b[x] = src[pixel_bytes * x + 1];
      dst_c[x] = src[pixel_bytes * x + 2];
    }
    dst_a += stride_a;
    dst_b += stride_b;
    dst_c += stride_c;
    src += src_stride;
  }
}

// Both sources are 8 samples wide and lie in buffers with rows of FDEC_STRIDE bytes.
void store_interleave_chroma(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src_u,
                             const uint8_t* src_v, int height) {
  plane_copy_interleave(dst, dst_stride, src_u, FDEC_STRIDE, src_v, FDEC_STRIDE, 8, height);
}

// Both planes share the rows of one buffer: the first starts at dst, the second half a stride to
// the right. Each takes 8 samples per row, so half a stride must be at least 8.
void load_deinterleave_chroma_fenc(uint8_t* dst, const uint8_t* src, ptrdiff_t src_stride,
                                   int height) {
  plane_copy_deinterleave(dst, FENC_STRIDE, dst + FENC_STRIDE / 2, FENC_STRIDE, src, src_stride, 8,
                          height);
}

void load_deinterleave_chroma_fdec(uint8_t* dst, const uint8_t* src, ptrdiff_t src_stride,
                                   int height) {
  plane_copy_deinterleave(dst, FDEC_STRIDE, dst + FDEC_STRIDE / 2, FDEC_STRIDE, src, src_stride, 8,
                          height);
}

// Gives memset the two-argument form of the table entry. Nothing here depends on alignment.
void memzero_aligned(void* dst, size_t n) { std::memset(dst, 0, n); }

}  // namespace

// h264_copies_init_sse2 writes three of these entries too, so it takes effect only when it runs
// after this function.
void h264_mc_init_copies(h264_mc_functions_t* table) {
  table->store_interleave_chroma = store_interleave_chroma;
  table->load_deinterleave_chroma_fenc = load_deinterleave_chroma_fenc;
  table->load_deinterleave_chroma_fdec = load_deinterleave_chroma_fdec;
  table->plane_copy = plane_copy;
  table->plane_copy_swap = plane_copy_swap;
  table->plane_copy_interleave = plane_copy_interleave;
  table->plane_copy_deinterleave = plane_copy_deinterleave;
  table->plane_copy_deinterleave_rgb = plane_copy_deinterleave_rgb;
  table->memcpy_aligned = std::memcpy;
  table->memzero_aligned = memzero_aligned;
}

}  // namespace OrvanRTC
