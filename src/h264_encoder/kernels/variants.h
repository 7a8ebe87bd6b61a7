// Faster forms of the tables, one function for each instruction set that pays. Each puts its
// kernels over those that stand there, and runs only on a processor that has the instructions.
//
// The files behind it keep everything else in anonymous namespaces, also what they share through
// headers: of an inline function in several of them the linker would keep one, perhaps the one that
// an older processor cannot run.
#ifndef H264_ENCODER_KERNELS_VARIANTS_H_
#define H264_ENCODER_KERNELS_VARIANTS_H_

#include <cstdint>

#include "h264_encoder/kernels/predict.h"

namespace OrvanRTC {

struct h264_dct_function_t;
struct h264_deblock_function_t;
struct h264_mc_functions_t;
struct h264_pixel_function_t;
struct h264_quant_function_t;
struct h264_zigzag_function_t;

void h264_pixel_init_sse2(h264_pixel_function_t* table);
void h264_pixel_init_ssse3(h264_pixel_function_t* table);
void h264_pixel_init_avx2(h264_pixel_function_t* table);

void h264_mc_init_sse2(h264_mc_functions_t* table);
void h264_mc_init_ssse3(h264_mc_functions_t* table);
void h264_copies_init_sse2(h264_mc_functions_t* table);
void h264_planes_init_sse2(h264_mc_functions_t* table);
void h264_planes_init_ssse3(h264_mc_functions_t* table);
void h264_planes_init_avx2(h264_mc_functions_t* table);

void h264_dct_init_sse2(h264_dct_function_t* table);
void h264_quant_init_sse2(h264_quant_function_t* table, bool flat_matrices);
void h264_quant_init_avx2(h264_quant_function_t* table, bool flat_matrices);
void h264_zigzag_init_sse2(h264_zigzag_function_t* table);
void h264_zigzag_init_ssse3(h264_zigzag_function_t* table);

void h264_predict_16x16_p_sse2(uint8_t* fdec);
void h264_predict_8x8c_p_sse2(uint8_t* fdec);
void h264_predict_4x4_init_sse2(h264_predict_t table[12]);
void h264_predict_8x8_init_sse2(h264_predict_8x8_t table[12]);

void h264_deblock_init_sse2(h264_deblock_function_t* table);
uint8_t* h264_nal_escape_sse2(uint8_t* dst, const uint8_t* src, const uint8_t* end);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_VARIANTS_H_
