// Quantisation, and what the levels of a block look like. Coefficients lie as in dct.h, levels in
// scan order.
#ifndef H264_ENCODER_KERNELS_QUANT_H_
#define H264_ENCODER_KERNELS_QUANT_H_

#include <cstdint>

#include "system_wrappers/cpu_info.h"

namespace OrvanRTC {

struct h264_run_level_t {
  int32_t last;                   // index of the last non-zero level
  int32_t mask;                   // bit k: level k is non-zero
  alignas(16) int16_t level[16];  // the non-zero ones from the last on; what follows is undefined
};

// Coefficient arrays are aligned to 32 bytes, mf and bias to 16. For every position mf is at most
// 65535 and bias x mf at most 32768; factors of dequant_mf are below 32768.
struct h264_quant_function_t {
  // Non-zero when a level is; quant_4x4x4 sets bit b for block b.
  int (*quant_8x8)(int16_t dct[64], const uint16_t mf[64], const uint16_t bias[64]);
  int (*quant_4x4)(int16_t dct[16], const uint16_t mf[16], const uint16_t bias[16]);
  int (*quant_4x4x4)(int16_t dct[4][16], const uint16_t mf[16], const uint16_t bias[16]);
  int (*quant_4x4_dc)(int16_t dct[16], int mf, int bias);
  int (*quant_2x2_dc)(int16_t dct[4], int mf, int bias);

  void (*dequant_8x8)(int16_t dct[64], const int32_t dequant_mf[6][64], int qp);
  void (*dequant_4x4)(int16_t dct[16], const int32_t dequant_mf[6][16], int qp);
  void (*dequant_4x4_dc)(int16_t dct[16], const int32_t dequant_mf[6][16], int qp);
  // Chroma DC of 4:2:2, into the first coefficients of the eight blocks or in place.
  void (*idct_dequant_2x4_dc)(const int16_t dct[8], int16_t dct4x4[8][16],
                              const int32_t dequant_mf[6][16], int qp);
  void (*idct_dequant_2x4_dconly)(int16_t dct[8], const int32_t dequant_mf[6][16], int qp);

  // Lowers levels that do not show in the reconstruction; zero when none is left that does. dmf is
  // at most 2048.
  int (*optimize_chroma_2x2_dc)(int16_t dct[4], int dmf);
  int (*optimize_chroma_2x4_dc)(int16_t dct[8], int dmf);

  void (*denoise_dct)(int16_t* dct, uint32_t* sum, const uint16_t* offset, int size);

  // How much a block of few small levels is worth: 0 when empty, 9 when any exceeds 1. The 15 form
  // takes the whole block and skips its first level.
  int (*decimate_score15)(const int16_t dct[16]);
  int (*decimate_score16)(const int16_t dct[16]);
  int (*decimate_score64)(const int16_t dct[64]);

  // By block category (ctxBlockCat). Those of 15 levels get a pointer to the second of 16. The
  // encoder sets category 3 (chroma DC) from the forms of 4 or 8. coeff_last of an empty block is
  // -1; coeff_level_run needs a non-zero level and returns how many there are.
  int (*coeff_last[14])(const int16_t* dct);
  int (*coeff_last4)(const int16_t* dct);
  int (*coeff_last8)(const int16_t* dct);
  int (*coeff_level_run[13])(const int16_t* dct, h264_run_level_t* run_level);
  int (*coeff_level_run4)(const int16_t* dct, h264_run_level_t* run_level);
  int (*coeff_level_run8)(const int16_t* dct, h264_run_level_t* run_level);
};

// Flat matrices (every weight is 16) have faster forms of dequant_4x4 and dequant_8x8 at low QPs.
void h264_quant_init(h264_quant_function_t* table, CpuFeatures features, bool flat_matrices);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_QUANT_H_
