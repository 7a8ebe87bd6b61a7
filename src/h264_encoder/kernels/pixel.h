// Block metrics: how much two blocks differ, how busy one is, what an intra prediction would cost.
#ifndef H264_ENCODER_KERNELS_PIXEL_H_
#define H264_ENCODER_KERNELS_PIXEL_H_

#include <cstddef>
#include <cstdint>

#include "h264_encoder/kernels/block.h"
#include "system_wrappers/cpu_info.h"

namespace OrvanRTC {

// Where one block is aligned (the source macroblock), it comes first.
using h264_pixel_cmp_t = int (*)(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2,
                                 ptrdiff_t stride2);

// The source block (rows FENC_STRIDE apart) against candidates of one stride. Scores have room for
// four and are aligned to 16 bytes, for three candidates as well.
using h264_pixel_cmp_x3_t = void (*)(const uint8_t* fenc, const uint8_t* candidate0,
                                     const uint8_t* candidate1, const uint8_t* candidate2,
                                     ptrdiff_t stride, int32_t scores[4]);
using h264_pixel_cmp_x4_t = void (*)(const uint8_t* fenc, const uint8_t* candidate0,
                                     const uint8_t* candidate1, const uint8_t* candidate2,
                                     const uint8_t* candidate3, ptrdiff_t stride,
                                     int32_t scores[4]);

// Costs of three predictions from the neighbours around the block in the reconstruction, which all
// exist: vertical, horizontal, DC for luma; DC, horizontal, vertical for chroma. The block itself
// may be overwritten.
using h264_intra_x3_t = void (*)(const uint8_t* fenc, uint8_t* fdec, int32_t costs[3]);
// The same from the filtered edge of an 8x8 luma block (predict.h): vertical, horizontal, DC.
using h264_intra_x3_8x8_t = void (*)(const uint8_t* fenc, const uint8_t* edge, int32_t costs[3]);

// All nine modes: (best mode << 16) + its cost.
using h264_intra_x9_4x4_t = int (*)(const uint8_t* fenc, uint8_t* fdec, const uint16_t* bit_costs);
using h264_intra_x9_8x8_t = int (*)(const uint8_t* fenc, uint8_t* fdec, const uint8_t* edge,
                                    const uint16_t* bit_costs, uint16_t* costs);

// Writes the positions below width whose sums and vector cost stay below the threshold, at most
// 65535, in increasing order; returns their number. Reads sums and vector costs up to the next
// multiple of 8.
using h264_ads_t = int (*)(const int32_t dc[4], const uint16_t* sums, int delta,
                           const uint16_t* mv_costs, int16_t* candidates, int width, int threshold);

// Sizes index the arrays. Slots without a kernel are null.
struct h264_pixel_function_t {
  h264_pixel_cmp_t sad[8];
  h264_pixel_cmp_t ssd[8];
  h264_pixel_cmp_t satd[8];
  h264_pixel_cmp_t sa8d[4];  // 16x16 and 8x8
  h264_pixel_cmp_t mbcmp[8];
  h264_pixel_cmp_t mbcmp_unaligned[8];
  h264_pixel_cmp_t fpelcmp[8];
  h264_pixel_cmp_x3_t fpelcmp_x3[7];
  h264_pixel_cmp_x4_t fpelcmp_x4[7];
  // Both blocks and strides are multiples of 16.
  h264_pixel_cmp_t sad_aligned[8];
  // Each row of a 16-wide block against the next; the height is even and at most 32.
  int (*vsad)(const uint8_t* block, ptrdiff_t stride, int height);
  // Magnitude of the summed differences, 8 wide; the height is 4, 8, 12 or 16.
  int (*asd8)(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2, ptrdiff_t stride2,
              int height);
  // Sum of the samples, and above it (<< 32) the sum of their squares; 16x16, 8x16 and 8x8.
  uint64_t (*var[4])(const uint8_t* block, ptrdiff_t stride);
  // Variance of the difference times its samples; 8x16 and 8x8.
  int (*var_diff[4])(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2,
                     ptrdiff_t stride2, int32_t* ssd);
  // Energy without DC in 4x4 transforms, halved, and above it that in 8x8 transforms, quartered.
  uint64_t (*hadamard_ac[4])(const uint8_t* block, ptrdiff_t stride);
  // Interleaved chroma; the width counts pairs and is a multiple of 8.
  void (*ssd_nv12_core)(const uint8_t* plane1, ptrdiff_t stride1, const uint8_t* plane2,
                        ptrdiff_t stride2, int width, int height, uint64_t* ssd_u, uint64_t* ssd_v);
  void (*ssim_4x4x2_core)(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2,
                          ptrdiff_t stride2, int32_t sums[2][4]);
  float (*ssim_end4)(const int32_t (*sums0)[4], const int32_t (*sums1)[4], int count);
  h264_pixel_cmp_x3_t sad_x3[7];
  h264_pixel_cmp_x4_t sad_x4[7];
  h264_pixel_cmp_x3_t satd_x3[7];
  h264_pixel_cmp_x4_t satd_x4[7];
  h264_ads_t ads[7];

  h264_intra_x3_t intra_mbcmp_x3_16x16;
  h264_intra_x3_t intra_satd_x3_16x16;
  h264_intra_x3_t intra_sad_x3_16x16;
  h264_intra_x3_t intra_mbcmp_x3_4x4;
  h264_intra_x3_t intra_satd_x3_4x4;
  h264_intra_x3_t intra_sad_x3_4x4;
  h264_intra_x3_t intra_mbcmp_x3_chroma;  // set by the encoder from 8x8c or 8x16c
  h264_intra_x3_t intra_mbcmp_x3_8x16c;
  h264_intra_x3_t intra_satd_x3_8x16c;
  h264_intra_x3_t intra_sad_x3_8x16c;
  h264_intra_x3_t intra_mbcmp_x3_8x8c;
  h264_intra_x3_t intra_satd_x3_8x8c;
  h264_intra_x3_t intra_sad_x3_8x8c;
  h264_intra_x3_8x8_t intra_mbcmp_x3_8x8;
  h264_intra_x3_8x8_t intra_sa8d_x3_8x8;
  h264_intra_x3_8x8_t intra_sad_x3_8x8;

  // Always null: they would break ties in another order than the search does, and the stream would
  // depend on the processor. Callers try the modes one by one.
  h264_intra_x9_4x4_t intra_mbcmp_x9_4x4;
  h264_intra_x9_4x4_t intra_satd_x9_4x4;
  h264_intra_x9_4x4_t intra_sad_x9_4x4;
  h264_intra_x9_8x8_t intra_mbcmp_x9_8x8;
  h264_intra_x9_8x8_t intra_sad_x9_8x8;
  // Always null; callers use sa8d and satd.
  uint64_t (*sa8d_satd[4])(const uint8_t* block1, ptrdiff_t stride1, const uint8_t* block2,
                           ptrdiff_t stride2);
};

// Fills all slots but the selected ones (mbcmp, fpelcmp, intra_mbcmp).
void h264_pixel_init(h264_pixel_function_t* table, CpuFeatures features);

// Points the selected slots at SATD or SAD: satd for mode decisions and sub-sample search,
// satd_full_search for the search on full samples. Called again whenever the settings change.
void h264_pixel_select_metrics(h264_pixel_function_t* table, bool satd, bool satd_full_search);

// Whole planes, any size. The sums of the last one are two rows of (width / 4 + 3) records, aligned
// to 16 bytes; when width / 4 is odd, the planes are readable for 4 more columns.
uint64_t h264_pixel_ssd_wxh(const h264_pixel_function_t* table, const uint8_t* plane1,
                            ptrdiff_t stride1, const uint8_t* plane2, ptrdiff_t stride2, int width,
                            int height);
void h264_pixel_ssd_nv12(const h264_pixel_function_t* table, const uint8_t* plane1,
                         ptrdiff_t stride1, const uint8_t* plane2, ptrdiff_t stride2, int width,
                         int height, uint64_t* ssd_u, uint64_t* ssd_v);
float h264_pixel_ssim_wxh(const h264_pixel_function_t* table, const uint8_t* plane1,
                          ptrdiff_t stride1, const uint8_t* plane2, ptrdiff_t stride2, int width,
                          int height, void* buffer, int* count);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_PIXEL_H_
