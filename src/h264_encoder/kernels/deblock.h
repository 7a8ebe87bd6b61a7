// The loop filter: edge kernels, boundary strengths, and the filtering of rows and macroblocks.
#ifndef H264_ENCODER_KERNELS_DEBLOCK_H_
#define H264_ENCODER_KERNELS_DEBLOCK_H_

#include <cstddef>
#include <cstdint>

#include "h264_encoder/kernels/mc.h"
#include "system_wrappers/cpu_info.h"

namespace OrvanRTC {

// Strength 0..3 by direction (0 vertical edges, 1 horizontal), edge and 4x4 block along it; only
// the first four edges are used.
using h264_deblock_strength_t = uint8_t[2][8][4];

// pix is the first sample behind the edge. tc has one entry for a quarter of the edge.
using h264_deblock_edge_t = void (*)(uint8_t* pix, ptrdiff_t stride, int alpha, int beta,
                                     const int8_t tc[4]);
using h264_deblock_intra_edge_t = void (*)(uint8_t* pix, ptrdiff_t stride, int alpha, int beta);

// [0] filters vertical edges, [1] horizontal ones, which start at multiples of 16 bytes. Chroma is
// interleaved. The encoder sets deblock_chroma[0] and its intra form by its chroma format.
struct h264_deblock_function_t {
  h264_deblock_edge_t deblock_luma[2];
  h264_deblock_edge_t deblock_chroma[2];
  h264_deblock_edge_t deblock_h_chroma_420;
  h264_deblock_edge_t deblock_h_chroma_422;
  h264_deblock_intra_edge_t deblock_luma_intra[2];
  h264_deblock_intra_edge_t deblock_chroma_intra[2];
  h264_deblock_intra_edge_t deblock_h_chroma_420_intra;
  h264_deblock_intra_edge_t deblock_h_chroma_422_intra;
  // Flags, references and vectors in rows of 8 entries, the macroblock's first at 12. Equal
  // reference entries mean the same picture.
  void (*deblock_strength)(const uint8_t* non_zero_count, const int8_t (*ref)[40],
                           const int16_t (*mv)[40][2], uint8_t (*strength)[8][4], int mvy_limit,
                           int two_lists);
};

void h264_deblock_init(h264_deblock_function_t* table, CpuFeatures features);

// Thresholds by QP + offset + 24. tc0 has -1 for strength 0.
extern const uint8_t h264_deblock_alpha_table[88];
extern const uint8_t h264_deblock_beta_table[88];
extern const int8_t h264_deblock_tc0_table[88][4];

struct h264_deblock_slice_t {
  const h264_deblock_function_t* loopf;
  int disable_deblocking_filter_idc;  // 2: not across slices
  int alpha_c0_offset;                // both even, -12..12
  int beta_offset;
  int chroma_qp_index_offset;
  int chroma_format;               // 1 4:2:0, 2 4:2:2, 3 4:4:4
  const uint8_t* chroma_qp_table;  // chroma QP of a luma QP, the index offset included
};

// A frame under reconstruction and its per-macroblock tables, mb_stride apart from row to row.
struct h264_deblock_frame_t {
  uint8_t* plane[3];  // luma; interleaved chroma, or U and V with 4:4:4
  ptrdiff_t stride[3];
  int mb_width;
  int mb_stride;
  const int8_t* type;  // 0..3 are intra
  const int8_t* qp;
  const int16_t* cbp;
  const uint8_t* partition;  // 16 is one partition of 16x16
  const uint8_t* transform_size;
  const int16_t* slice_table;
};

// Filters macroblock row mb_y; strengths has one record for each of its macroblocks.
void h264_frame_deblock_row(const h264_deblock_slice_t& slice, const h264_deblock_frame_t& frame,
                            const h264_mc_functions_t* mc, const h264_deblock_strength_t* strengths,
                            int mb_y);

// The macroblock under work, in its cache.
struct h264_deblock_macroblock_t {
  uint8_t* fdec[3];  // rows FDEC_STRIDE apart
  bool intra;
  int partition;
  int cbp_luma;
  int qp;
  int chroma_qp;
  bool transform_8x8;
  bool b_slice;
  const uint8_t* non_zero_count;
  const int8_t (*ref)[40];
  const int16_t (*mv)[40][2];
  uint8_t (*strength)[8][4];  // written
};

// Filters the inner luma edges, so that a mode can be judged by what will be shown.
void h264_macroblock_deblock(const h264_deblock_slice_t& slice,
                             const h264_deblock_macroblock_t& mb);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_DEBLOCK_H_
