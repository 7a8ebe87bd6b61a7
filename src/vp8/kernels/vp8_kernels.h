// All pixel work of the codec: one table of kernels for the whole process.
//
// The plain forms define the results; every other form gives the same bits. Strides are in bytes.
// Nothing needs to be aligned.
#ifndef VP8_KERNELS_VP8_KERNELS_H_
#define VP8_KERNELS_VP8_KERNELS_H_

#include <cstdint>

#include "system_wrappers/cpu_info.h"
#include "vp8/common/vp8_loop_filter.h"
#include "vp8/common/vp8_macroblock.h"
#include "vp8/common/vp8_macroblockd.h"

namespace OrvanRTC {

struct vp8_macroblock;       // of the encoder
struct vp8_variance_fn_set;  // of the encoder

using vp8_copy_fn = void (*)(const uint8_t* source, int source_stride, uint8_t* dst,
                             int dst_stride);
using vp8_loop_filter_fn = void (*)(uint8_t* y, uint8_t* u, uint8_t* v, int y_stride, int uv_stride,
                                    const vp8_loop_filter_info* limits);
using vp8_simple_loop_filter_fn = void (*)(uint8_t* y, int y_stride, const uint8_t* limit);

// Exact up to max_sad; above it, anything above it.
using vp8_sad_fn = uint32_t (*)(const uint8_t* source, int source_stride, const uint8_t* reference,
                                int reference_stride, uint32_t max_sad);
using vp8_sad_x3_fn = void (*)(const uint8_t* source, int source_stride, const uint8_t* reference,
                               int reference_stride, uint32_t sads[3]);
// Reads 16 samples from every eighth column on.
using vp8_sad_x8_fn = void (*)(const uint8_t* source, int source_stride, const uint8_t* reference,
                               int reference_stride, uint16_t sads[8]);
using vp8_sad_x4d_fn = void (*)(const uint8_t* source, int source_stride,
                                const uint8_t* const references[4], int reference_stride,
                                uint32_t sads[4]);
using vp8_variance_fn = uint32_t (*)(const uint8_t* source, int source_stride,
                                     const uint8_t* reference, int reference_stride, uint32_t* sse);
// The source is filtered at (xoffset, yoffset) eighths first, always by the bilinear filter.
using vp8_sub_pixel_variance_fn = uint32_t (*)(const uint8_t* source, int source_stride,
                                               int xoffset, int yoffset, const uint8_t* reference,
                                               int reference_stride, uint32_t* sse);
using vp8_transform_fn = void (*)(const int16_t* input, int16_t* output, int pitch);

struct vp8_kernel_table {
  // Prediction from other frames.
  vp8_subpixel_predict_fn sixtap_predict16x16, sixtap_predict8x8, sixtap_predict8x4,
      sixtap_predict4x4;
  vp8_subpixel_predict_fn bilinear_predict16x16, bilinear_predict8x8, bilinear_predict8x4,
      bilinear_predict4x4;
  vp8_copy_fn copy_mem16x16, copy_mem8x8, copy_mem8x4;

  // Prediction from the samples above (with the one before them) and to the left, by the mode that
  // the macroblock's record names.
  void (*build_intra_predictors_mby_s)(const vp8_macroblockd* xd, const uint8_t* above,
                                       const uint8_t* left, int left_stride, uint8_t* dst,
                                       int dst_stride);
  void (*build_intra_predictors_mbuv_s)(const vp8_macroblockd* xd, const uint8_t* u_above,
                                        const uint8_t* v_above, const uint8_t* u_left,
                                        const uint8_t* v_left, int left_stride, uint8_t* u_dst,
                                        uint8_t* v_dst, int dst_stride);

  // From coefficients back to samples.
  void (*short_idct4x4llm)(const int16_t* input, const uint8_t* predictor, int predictor_stride,
                           uint8_t* dst, int dst_stride);
  void (*dc_only_idct_add)(int16_t dc, const uint8_t* predictor, int predictor_stride, uint8_t* dst,
                           int dst_stride);
  // Results go to the first coefficient of each of the 16 luma blocks.
  void (*short_inv_walsh4x4)(const int16_t* input, int16_t* mb_dqcoeff);
  void (*dequantize_b)(vp8_blockd* block, const int16_t* factors);
  // These three add to what stands in dst, and clear the coefficients.
  void (*dequant_idct_add)(int16_t* coefficients, const int16_t* factors, uint8_t* dst, int stride);
  void (*dequant_idct_add_y_block)(int16_t* coefficients, const int16_t* factors, uint8_t* dst,
                                   int stride, const int8_t* eobs);
  void (*dequant_idct_add_uv_block)(int16_t* coefficients, const int16_t* factors, uint8_t* dst_u,
                                    uint8_t* dst_v, int stride, const int8_t* eobs);

  // The output: see vp8_postproc.h.
  void (*post_proc_down_and_across_mb_row)(const uint8_t* source, uint8_t* dst, int source_stride,
                                           int dst_stride, int width, const uint8_t* limits,
                                           int rows);
  void (*mbpost_proc_across_ip)(uint8_t* plane, int stride, int rows, int columns, int limit);
  void (*mbpost_proc_down)(uint8_t* plane, int stride, int rows, int columns, int limit);
  void (*plane_add_noise)(uint8_t* plane, const int8_t* noise, const int8_t* blackclamp,
                          const int8_t* whiteclamp, const int8_t* bothclamp, uint32_t width,
                          uint32_t height, int stride);
  void (*filter_by_weight16x16)(const uint8_t* source, int source_stride, uint8_t* dst,
                                int dst_stride, int source_weight);
  void (*filter_by_weight8x8)(const uint8_t* source, int source_stride, uint8_t* dst,
                              int dst_stride, int source_weight);
  // Moves `count` samples of `current` towards those of the frame before; both then hold the
  // result.
  void (*temporal_smooth)(const uint8_t* current, uint8_t* previous, uint8_t* output, int count);

  // Loop filter: left edge, inner vertical edges, top edge, inner horizontal edges. u and v may be
  // null.
  vp8_loop_filter_fn loop_filter_mbv, loop_filter_bv, loop_filter_mbh, loop_filter_bh;
  vp8_simple_loop_filter_fn loop_filter_simple_mbv, loop_filter_simple_bv, loop_filter_simple_mbh,
      loop_filter_simple_bh;

  // From here on the encoder's.
  vp8_sad_fn sad16x16, sad16x8, sad8x16, sad8x8, sad4x4;
  // x3 and x8 for the exhaustive search of the slowest mode, which no setting chooses.
  vp8_sad_x3_fn sad16x16x3, sad16x8x3, sad8x16x3, sad8x8x3, sad4x4x3;
  vp8_sad_x8_fn sad16x16x8, sad16x8x8, sad8x16x8, sad8x8x8, sad4x4x8;
  vp8_sad_x4d_fn sad16x16x4d, sad16x8x4d, sad8x16x4d, sad8x8x4d, sad4x4x4d;

  vp8_variance_fn variance16x16, variance16x8, variance8x16, variance8x8, variance4x4;
  vp8_sub_pixel_variance_fn sub_pixel_variance16x16, sub_pixel_variance16x8, sub_pixel_variance8x16,
      sub_pixel_variance8x8, sub_pixel_variance4x4;
  vp8_variance_fn variance_halfpixvar16x16_h, variance_halfpixvar16x16_v,
      variance_halfpixvar16x16_hv;
  vp8_variance_fn mse16x16;
  vp8_sub_pixel_variance_fn sub_pixel_mse16x16;
  uint32_t (*get_mb_ss)(const int16_t* residual);  // of 256 values
  uint32_t (*get4x4sse_cs)(const uint8_t* source, int source_stride, const uint8_t* reference,
                           int reference_stride);

  // Residuals are those of samples, -255 to 255; DC values those of their transform.
  vp8_transform_fn short_fdct4x4, short_fdct8x4, short_walsh4x4;
  void (*regular_quantize_b)(const vp8_block* block, vp8_blockd* descriptor);
  void (*fast_quantize_b)(const vp8_block* block, vp8_blockd* descriptor);
  int (*block_error)(const int16_t* coefficients, const int16_t* dequantised);
  int (*mbblock_error)(const vp8_macroblock_base* mb, int dc);  // dc 1 leaves the DC values out
  int (*mbuverror)(const vp8_macroblock_base* mb);
  void (*subtract_b)(const vp8_block* block, const vp8_blockd* descriptor, int pitch);
  void (*subtract_mby)(int16_t* diff, const uint8_t* source, int source_stride,
                       const uint8_t* predictor, int predictor_stride);
  void (*subtract_mbuv)(int16_t* diff, const uint8_t* u_source, const uint8_t* v_source,
                        int source_stride, const uint8_t* u_predictor, const uint8_t* v_predictor,
                        int predictor_stride);

  // Filled by the encoder itself; `costs` point at the middle of the row and column tables.
  int (*full_search_sad)(vp8_macroblock* x, vp8_block* b, vp8_blockd* d, const vp8_mv* start,
                         int sadpb, int distance, const vp8_variance_fn_set* set,
                         const int32_t* const costs[2], const vp8_mv* center);
  int (*refining_search_sad)(vp8_macroblock* x, vp8_block* b, vp8_blockd* d, vp8_mv* mv, int sadpb,
                             int range, const vp8_variance_fn_set* set,
                             const int32_t* const costs[2], const vp8_mv* center);
  int (*diamond_search_sad)(vp8_macroblock* x, vp8_block* b, vp8_blockd* d, const vp8_mv* start,
                            vp8_mv* best, int step, int sadpb, int* num00,
                            const vp8_variance_fn_set* set, const int32_t* const costs[2],
                            const vp8_mv* center);
  int (*denoiser_filter)(const uint8_t* mc_average, int mc_stride, uint8_t* running_average,
                         int avg_stride, uint8_t* signal, int signal_stride,
                         uint32_t motion_magnitude, int increase_denoising);
  int (*denoiser_filter_uv)(const uint8_t* mc_average, int mc_stride, uint8_t* running_average,
                            int avg_stride, uint8_t* signal, int signal_stride,
                            uint32_t motion_magnitude, int increase_denoising);
};

extern vp8_kernel_table vp8_kernels;

// Plain forms first, then better ones over them. Leaves what the encoder fills alone.
void vp8_init_kernels(vp8_kernel_table* table, CpuFeatures features);

// Feature words: 0x04 SSE2, 0x10 SSSE3, 0x20 SSE4.1; no other bit selects anything.
CpuFeatures vp8_cpu_features(uint32_t caps);
// What this processor has, narrowed by the environment: VP8_SIMD_CAPS replaces the word,
// VP8_SIMD_CAPS_MASK takes bits away.
uint32_t vp8_detect_simd_caps();
// Fills vp8_kernels. Only for tests and measurements to call, while no codec is open.
void vp8_rtcd_setup(uint32_t caps);
// The same once a process, for this processor. Every codec calls it first.
void vp8_rtcd();

// Not in the table: a second-order block with nothing but its first coefficient.
void vp8_short_inv_walsh4x4_dc_only(const int16_t* input, int16_t* mb_dqcoeff);

}  // namespace OrvanRTC

#endif  // VP8_KERNELS_VP8_KERNELS_H_
