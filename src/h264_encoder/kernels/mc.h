// Inter prediction, weighting, and all moves of samples between planes and macroblock buffers.
#ifndef H264_ENCODER_KERNELS_MC_H_
#define H264_ENCODER_KERNELS_MC_H_

#include <cstddef>
#include <cstdint>

#include "h264_encoder/kernels/block.h"
#include "system_wrappers/cpu_info.h"

namespace OrvanRTC {

struct h264_weight_t;
struct h264_mc_functions_t;

// Source and destination may be the same block. Kernels of width 2 may write 4 samples a row,
// those of width 12 16, and with an odd height one more row.
using h264_weight_fn_t = void (*)(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src,
                                  ptrdiff_t src_stride, const h264_weight_t* weight, int height);

// Explicit weighting of one plane of one reference. weight_cache has to run after a change of
// denominator, scale or offset.
struct alignas(16) h264_weight_t {
  int16_t cache_a[8];  // constants of the kernels, set by weight_cache
  int16_t cache_b[8];
  int32_t denominator;  // log2, 0..7
  int32_t scale;        // -128..127
  int32_t offset;       // -128..127
  // By width / 4: widths 2, 4, 8, 12, 16, 20. Null: the plane is not weighted.
  const h264_weight_fn_t* weight_fn;
};

// For the three planes of a reference without weights.
inline constexpr h264_weight_t h264_weight_none[3] = {};

// In macroblocks.
struct h264_mb_size_t {
  int width;
  int height;
  int stride;
};

// Vectors are in quarter samples, for chroma in eighths. The four planes of a reference (full
// samples, half samples to the right, below, and diagonal) share one stride. Planes, rows of planes
// at macroblocks and macroblock buffers start at multiples of 16 bytes.
struct h264_mc_functions_t {
  // Width 4, 8 or 16.
  void (*mc_luma)(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* const planes[4],
                  ptrdiff_t src_stride, int mvx, int mvy, int width, int height,
                  const h264_weight_t* weight);
  // As mc_luma for somebody who only reads: returns dst, or where nothing is to be computed the
  // place in the reference, with its stride in dst_stride. Width 4, 8, 12, 16 or 20.
  const uint8_t* (*get_ref)(uint8_t* dst, ptrdiff_t* dst_stride, const uint8_t* const planes[4],
                            ptrdiff_t src_stride, int mvx, int mvy, int width, int height,
                            const h264_weight_t* weight);
  // From interleaved chroma; width 2, 4 or 8. Width 2 may write 4 samples a row, so
  // blocks are predicted from left to right.
  void (*mc_chroma)(uint8_t* dst_u, uint8_t* dst_v, ptrdiff_t dst_stride, const uint8_t* src,
                    ptrdiff_t src_stride, int mvx, int mvy, int width, int height);
  // By block size. The weight of the first source is in 1/64, -64..128; 32 is the rounded mean.
  void (*avg[12])(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src1, ptrdiff_t stride1,
                  const uint8_t* src2, ptrdiff_t stride2, int weight);
  // 16x16, 8x8 and 4x4 stand for the widths 16, 8 and 4; the others are null.
  void (*copy[7])(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride,
                  int height);
  void (*copy_16x16_unaligned)(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src,
                               ptrdiff_t src_stride, int height);

  // Between interleaved chroma (U first) and the macroblock buffers: in the source buffer V follows
  // 8 bytes behind U, in the reconstruction 16 bytes. Heights are even.
  void (*store_interleave_chroma)(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src_u,
                                  const uint8_t* src_v, int height);
  void (*load_deinterleave_chroma_fenc)(uint8_t* dst, const uint8_t* src, ptrdiff_t src_stride,
                                        int height);
  void (*load_deinterleave_chroma_fdec)(uint8_t* dst, const uint8_t* src, ptrdiff_t src_stride,
                                        int height);

  // Whole planes, any size; source strides may be negative. Widths count bytes, in interleaved
  // planes pairs.
  void (*plane_copy)(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride,
                     int width, int height);
  void (*plane_copy_swap)(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src,
                          ptrdiff_t src_stride, int width, int height);
  void (*plane_copy_interleave)(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src_u,
                                ptrdiff_t stride_u, const uint8_t* src_v, ptrdiff_t stride_v,
                                int width, int height);
  void (*plane_copy_deinterleave)(uint8_t* dst_u, ptrdiff_t stride_u, uint8_t* dst_v,
                                  ptrdiff_t stride_v, const uint8_t* src, ptrdiff_t src_stride,
                                  int width, int height);
  // 3 or 4 bytes a pixel.
  void (*plane_copy_deinterleave_rgb)(uint8_t* dst_a, ptrdiff_t stride_a, uint8_t* dst_b,
                                      ptrdiff_t stride_b, uint8_t* dst_c, ptrdiff_t stride_c,
                                      const uint8_t* src, ptrdiff_t src_stride, int pixel_bytes,
                                      int width, int height);

  // Half-sample planes of `height` rows from src on, 32 samples wide or more; src is valid 2
  // samples before and 3 behind in both directions. The scratch buffer has width + 64 entries,
  // aligned to 32 bytes.
  void (*hpel_filter)(uint8_t* dst_h, uint8_t* dst_v, uint8_t* dst_c, const uint8_t* src,
                      ptrdiff_t stride, int width, int height, int16_t* scratch);

  // Hints to the cache. The encoder sets prefetch_fenc by its chroma format.
  void (*prefetch_fenc)(const uint8_t* luma, ptrdiff_t luma_stride, const uint8_t* chroma,
                        ptrdiff_t chroma_stride, int mb_x);
  void (*prefetch_fenc_420)(const uint8_t* luma, ptrdiff_t luma_stride, const uint8_t* chroma,
                            ptrdiff_t chroma_stride, int mb_x);
  void (*prefetch_fenc_422)(const uint8_t* luma, ptrdiff_t luma_stride, const uint8_t* chroma,
                            ptrdiff_t chroma_stride, int mb_x);
  void (*prefetch_ref)(const uint8_t* plane, ptrdiff_t stride, int parity);

  // Both pointers are multiples of 16, n of 16 (copy) and 128 (zero).
  void* (*memcpy_aligned)(void* dst, const void* src, size_t n);
  void (*memzero_aligned)(void* dst, size_t n);

  // One row of the integral image: running sums added to the row above, and block sums from them.
  void (*integral_init4h)(uint16_t* sum, const uint8_t* pix, ptrdiff_t stride);
  void (*integral_init8h)(uint16_t* sum, const uint8_t* pix, ptrdiff_t stride);
  void (*integral_init4v)(uint16_t* sum8, uint16_t* sum4, ptrdiff_t stride);
  void (*integral_init8v)(uint16_t* sum8, ptrdiff_t stride);

  // Four planes of half resolution, one for each phase; sizes are theirs, the width a multiple
  // of 8. Reads one column and one row behind twice these sizes.
  void (*frame_init_lowres_core)(const uint8_t* src, uint8_t* dst0, uint8_t* dst_h, uint8_t* dst_v,
                                 uint8_t* dst_c, ptrdiff_t src_stride, ptrdiff_t dst_stride,
                                 int width, int height);

  // By width / 4.
  const h264_weight_fn_t* weight;
  const h264_weight_fn_t* offsetadd;
  const h264_weight_fn_t* offsetsub;
  void (*weight_cache)(const h264_mc_functions_t* mc, h264_weight_t* weight);

  // One macroblock row of the tree of references. Inter costs have the lists used in bits 14, 15.
  void (*mbtree_propagate_cost)(int16_t* dst, const uint16_t* propagate_in,
                                const uint16_t* intra_costs, const uint16_t* inter_costs,
                                const uint16_t* inv_qscales, const float* fps_factor, int len);
  void (*mbtree_propagate_list)(const h264_mb_size_t* size, uint16_t* ref_costs,
                                const int16_t (*mvs)[2], const int16_t* propagate_amount,
                                const uint16_t* lowres_costs, int bipred_weight, int mb_y, int len,
                                int list);
};

void h264_mc_init(h264_mc_functions_t* table, CpuFeatures features);

// The two planes whose mean is the sample at quarter position 4 * (mvy & 3) + (mvx & 3).
extern const uint8_t h264_qpel_first_plane[16];
extern const uint8_t h264_qpel_second_plane[16];

}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_MC_H_
