// Transforms between residuals and coefficients.
//
// The coefficient of horizontal frequency u and vertical frequency v is at 4 * u + v (8 * u + v in
// an 8x8 block): the transpose of rows and columns in the picture. Blocks of a larger area follow
// each other quadrant by quadrant. All coefficient arrays are aligned to 32 bytes.
#ifndef H264_ENCODER_KERNELS_DCT_H_
#define H264_ENCODER_KERNELS_DCT_H_

#include <cstdint>

#include "h264_encoder/kernels/block.h"
#include "system_wrappers/cpu_info.h"

namespace OrvanRTC {

// sub: coefficients of fenc - fdec. add: the residual of the coefficients goes onto fdec, clipped.
struct h264_dct_function_t {
  void (*sub4x4_dct)(int16_t dct[16], const uint8_t* fenc, const uint8_t* fdec);
  void (*add4x4_idct)(uint8_t* fdec, const int16_t dct[16]);

  void (*sub8x8_dct)(int16_t dct[4][16], const uint8_t* fenc, const uint8_t* fdec);
  void (*sub8x8_dct_dc)(int16_t dct[4], const uint8_t* fenc, const uint8_t* fdec);
  void (*add8x8_idct)(uint8_t* fdec, const int16_t dct[4][16]);
  void (*add8x8_idct_dc)(uint8_t* fdec, const int16_t dct[4]);

  void (*sub8x16_dct_dc)(int16_t dct[8], const uint8_t* fenc, const uint8_t* fdec);

  void (*sub16x16_dct)(int16_t dct[16][16], const uint8_t* fenc, const uint8_t* fdec);
  void (*add16x16_idct)(uint8_t* fdec, const int16_t dct[16][16]);
  // Here the blocks come row by row.
  void (*add16x16_idct_dc)(uint8_t* fdec, const int16_t dct[16]);

  // The inverse 8x8 transforms overwrite their coefficients.
  void (*sub8x8_dct8)(int16_t dct[64], const uint8_t* fenc, const uint8_t* fdec);
  void (*add8x8_idct8)(uint8_t* fdec, int16_t dct[64]);
  void (*sub16x16_dct8)(int16_t dct[4][64], const uint8_t* fenc, const uint8_t* fdec);
  void (*add16x16_idct8)(uint8_t* fdec, int16_t dct[4][64]);

  // Luma DC of 16x16 intra macroblocks, in place; the blocks' values come row by row.
  void (*dct4x4dc)(int16_t dct[16]);
  void (*idct4x4dc)(int16_t dct[16]);
  // Takes the DC out of eight blocks of 4:2:2 chroma.
  void (*dct2x4dc)(int16_t dct[8], int16_t dct4x4[8][16]);
};

void h264_dct_init(h264_dct_function_t* table, CpuFeatures features);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_DCT_H_
