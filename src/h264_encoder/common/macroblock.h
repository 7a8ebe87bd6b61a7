// The macroblock being coded, with its neighbourhood, and the tables of all macroblocks.
#ifndef H264_ENCODER_COMMON_MACROBLOCK_H_
#define H264_ENCODER_COMMON_MACROBLOCK_H_

#include <cstddef>
#include <cstdint>

#include "h264_encoder/common/param.h"
#include "h264_encoder/kernels/block.h"
#include "h264_encoder/kernels/predict.h"

namespace OrvanRTC {

enum h264_mb_type : int8_t {
  I_4x4 = 0,
  I_8x8 = 1,
  I_16x16 = 2,
  I_PCM = 3,
  P_L0 = 4,
  P_8x8 = 5,
  P_SKIP = 6,
  B_DIRECT = 7,
  B_L0_L0 = 8,
  B_L0_L1 = 9,
  B_L0_BI = 10,
  B_L1_L0 = 11,
  B_L1_L1 = 12,
  B_L1_BI = 13,
  B_BI_L0 = 14,
  B_BI_L1 = 15,
  B_BI_BI = 16,
  B_8x8 = 17,
  B_SKIP = 18,
  H264_MB_TYPES = 19,
};
constexpr bool is_intra(int type) { return type >= I_4x4 && type <= I_PCM; }
constexpr bool is_skip(int type) { return type == P_SKIP || type == B_SKIP; }

// Up to D_DIRECT_8x8 these divide an 8x8 block, from D_8x8 on a macroblock.
enum h264_mb_partition : uint8_t {
  D_L0_4x4 = 0,
  D_L0_8x4 = 1,
  D_L0_4x8 = 2,
  D_L0_8x8 = 3,
  D_L1_4x4 = 4,
  D_L1_8x4 = 5,
  D_L1_4x8 = 6,
  D_L1_8x8 = 7,
  D_BI_4x4 = 8,
  D_BI_8x4 = 9,
  D_BI_4x8 = 10,
  D_BI_8x8 = 11,
  D_DIRECT_8x8 = 12,
  D_8x8 = 13,
  D_16x8 = 14,
  D_8x16 = 15,
  D_16x16 = 16,
  H264_MB_PARTITIONS = 17,
};

enum h264_mb_neighbour : uint32_t {
  MB_LEFT = 1,
  MB_TOP = 2,
  MB_TOPRIGHT = 4,
  MB_TOPLEFT = 8,
  // Of a 4x4 and an 8x8 block: what stands above right may differ at the far end.
  MB_AVOID_TOPRIGHT4 = 16,
  MB_AVOID_TOPRIGHT8 = 32,
};

// Intra modes as the stream numbers them.
inline constexpr uint8_t h264_mb_pred_mode16x16_fix[7] = {0, 1, 2, 3, 2, 2, 2};
inline constexpr uint8_t h264_mb_chroma_pred_mode_fix[7] = {0, 1, 2, 3, 0, 0, 0};
constexpr int h264_mb_pred_mode4x4_fix(int mode) { return mode > 8 ? 2 : mode; }  // -1 stays

// Neighbours (MB_ bits) that each 4x4 and 8x8 mode reads.
inline constexpr uint8_t h264_pred_i4x4_neighbors[12] = {
    MB_TOP,
    MB_LEFT,
    MB_LEFT | MB_TOP,
    MB_TOP | MB_TOPRIGHT,
    MB_LEFT | MB_TOP | MB_TOPLEFT,
    MB_LEFT | MB_TOP | MB_TOPLEFT,
    MB_LEFT | MB_TOP | MB_TOPLEFT,
    MB_TOP | MB_TOPRIGHT,
    MB_LEFT,
    MB_LEFT,
    MB_TOP,
    0,
};

// Places in the cache arrays, rows of 8 entries. Blocks 0..15 are luma, 16..31 U, 32..47 V; then
// the DC blocks of the three. A block's neighbours stand at -1 (left), -8 (above), -8 + width
// (above right) and -9 (above left).
inline constexpr int H264_SCAN8_SIZE = 120;
inline constexpr int H264_SCAN8_LUMA_SIZE = 40;
inline constexpr int H264_SCAN8_0 = 12;
inline constexpr int LUMA_DC = 48;
inline constexpr int CHROMA_DC = 49;  // U; V is the next
inline constexpr uint8_t h264_scan8[51] = {
    12,  13,  20, 21, 14,  15,  22,  23,  28,  29,  36,  37,  30,  31,  38, 39, 52,
    53,  60,  61, 54, 55,  62,  63,  68,  69,  76,  77,  70,  71,  78,  79, 92, 93,
    100, 101, 94, 95, 102, 103, 108, 109, 116, 117, 110, 111, 118, 119, 0,  40, 80,
};

// Of chroma that has fewer samples: the place above of block i, of two in each row.
constexpr int h264_chroma_block(int plane, int i) { return 16 * plane + i + (i & 4); }

// Its DC: coefficient at each place of the scan, with 4:2:0 as the transform leaves them.
inline constexpr uint8_t h264_scan_dc420[4] = {0, 2, 1, 3};
inline constexpr uint8_t h264_scan_dc422[8] = {0, 2, 1, 4, 6, 3, 5, 7};

// Position of 4x4 block k in a macroblock, in blocks.
inline constexpr uint8_t h264_block_x[16] = {0, 1, 0, 1, 2, 3, 2, 3, 0, 1, 0, 1, 2, 3, 2, 3};
inline constexpr uint8_t h264_block_y[16] = {0, 0, 1, 1, 0, 0, 1, 1, 2, 2, 3, 3, 2, 2, 3, 3};

// Bits of a macroblock's cbp entry above luma (0..3) and chroma (4..5).
inline constexpr int H264_CBP_LUMA_DC = 0x100;
inline constexpr int H264_CBP_CHROMA_DC = 0x200;  // U; V is the next bit

// The macroblock's samples, source and reconstruction, with the borders that prediction reads.
struct h264_mb_pic_t {
  // Rows of FENC_STRIDE: 16 of luma, then 8 or 16 with U on the left and V on the right; with 4:4:4
  // 16 of each.
  alignas(64) uint8_t fenc_buf[48 * FENC_STRIDE];
  // Rows of FDEC_STRIDE: luma from row 2 on, U and V from row 19 on, V 16 columns to the right;
  // with 4:4:4 from row 36 on.
  alignas(64) uint8_t fdec_buf[52 * FDEC_STRIDE];

  // What intra analysis leaves for the final encoding (see i_skip_intra).
  alignas(64) uint8_t i4x4_fdec_buf[16 * 16];
  alignas(64) uint8_t i8x8_fdec_buf[16 * 16];
  alignas(64) int16_t i8x8_dct_buf[3][64];
  alignas(64) int16_t i4x4_dct_buf[15][16];
  uint32_t i4x4_nnz_buf[4];  // rows of four flags
  uint32_t i8x8_nnz_buf[4];
  // How busy the source is, by block; 0: not asked yet, else one more.
  uint64_t fenc_hadamard_cache[9];
  uint32_t fenc_satd_cache[32];
  // Coefficients of the source itself, where i_psy_trellis asks for them.
  alignas(64) int16_t fenc_dct8[4][64];
  alignas(64) int16_t fenc_dct4[16][16];
  int32_t i4x4_cbp;
  int32_t i8x8_cbp;

  uint8_t* p_fenc[3];
  uint8_t* p_fdec[3];
  uint8_t* p_fenc_plane[3];  // This macroblock in the source frame.
  int32_t i_stride[2];
  int32_t i_fref[2];
  // By list and reference, at this macroblock: four luma planes as in `filtered`, then chroma; with
  // 4:4:4 four planes of U and four of V.
  uint8_t* p_fref[2][H264_REF_MAX][12];
  uint8_t* p_fref_w[H264_REF_MAX];  // list 0, weighted if the reference is
};

// What coding this macroblock needs to know of it and around it.
struct h264_mb_cache_t {
  // Of a missing neighbour: -1; of one without such modes: DC.
  alignas(64) int8_t intra4x4_pred_mode[H264_SCAN8_LUMA_SIZE];
  // 1 where a block has coefficients; 0x80 where there is no neighbour.
  alignas(64) uint8_t non_zero_count[H264_SCAN8_SIZE];
  // -1: no reference, -2: no neighbour.
  alignas(64) int8_t ref[2][H264_SCAN8_LUMA_SIZE];
  alignas(64) int16_t mv[2][H264_SCAN8_LUMA_SIZE][2];
  alignas(64) uint8_t mvd[2][H264_SCAN8_LUMA_SIZE][2];
  uint8_t skip[H264_SCAN8_LUMA_SIZE];  // 1 where references are not sent but follow from others
  int16_t pskip_mv[2];
  // What a macroblock of a B picture gets without a word, by list and 8x8 block.
  int16_t direct_mv[2][4][2];
  int8_t direct_ref[2][4];
  int32_t i_direct_partition;
  int32_t i_neighbour_transform_size;  // neighbours with the 8x8 transform
  int32_t i_neighbour_skip;            // neighbours that are not skipped
  int32_t i_cbp_top;                   // -1: none, as the next
  int32_t i_cbp_left;
  uint8_t (*deblock_strength)[8][4];
};

struct h264_mb_t {
  int32_t i_mb_width;
  int32_t i_mb_height;
  int32_t i_mb_count;
  int32_t i_mb_stride;  // entries a row: by macroblock, 8x8 block and 4x4 block
  int32_t i_b8_stride;
  int32_t i_b4_stride;

  int32_t i_chroma_format;  // h264_chroma_format
  // Chroma planes have this many halvings of luma, by columns and rows; luma blocks of each size
  // have chroma blocks of this size.
  int32_t chroma_h_shift;
  int32_t chroma_v_shift;
  const uint8_t* luma2chroma_pixel;

  int32_t i_slice;  // within the picture
  int32_t i_mb_x;
  int32_t i_mb_y;
  int32_t i_mb_xy;
  int32_t i_b8_xy;
  int32_t i_b4_xy;

  // Search switches of this frame.
  int32_t i_me_method;
  int32_t i_subpel_refine;
  int32_t b_chroma_me;
  int32_t b_noise_reduction;
  int32_t b_lossless;               // differences are sent as they are
  int32_t b_trellis;                // search for the best levels
  int32_t i_trellis_lambda2[2][2];  // luma, chroma; inter, intra
  int32_t b_dct_decimate;

  // Quarter samples: as motion compensation clips, and as the search may go.
  int32_t mv_min[2];
  int32_t mv_max[2];
  int32_t mv_min_spel[2];
  int32_t mv_max_spel[2];
  int16_t mv_limit_fpel[2][2];  // Whole samples: minimum (x, y), maximum.

  // MB_ bits: within the slice, by block when it is coded, for intra prediction, in the picture.
  uint32_t i_neighbour;
  uint32_t i_neighbour8[4];
  uint32_t i_neighbour4[16];
  uint32_t i_neighbour_intra;
  uint32_t i_neighbour_frame;
  int32_t i_mb_type_top;  // -1: none, as all that follow
  int32_t i_mb_type_left;
  int32_t i_mb_type_topleft;
  int32_t i_mb_type_topright;
  int32_t i_mb_prev_xy;
  int32_t i_mb_left_xy;
  int32_t i_mb_top_xy;
  int32_t i_mb_topleft_xy;
  int32_t i_mb_topright_xy;

  // Tables by macroblock; the first six live in the reconstructed frame.
  int8_t* type;
  uint8_t* partition;
  int16_t (*mv[2])[2];
  int8_t* ref[2];
  int16_t (*mvr[2][H264_REF_MAX])[2];  // best 16x16 vector of each reference; entry -1 is zero
  int32_t i_max_ref[2];                // how many there are of these
  uint8_t* base;                       // the block that holds all others
  int8_t* qp;
  int16_t* cbp;
  int8_t (*intra4x4_pred_mode)[8];  // bottom row, then right column
  uint8_t (*non_zero_count)[48];    // raster order, 16 for each plane
  int8_t* chroma_pred_mode;
  uint8_t (*mvd[2])[8][2];
  uint8_t* mb_transform_size;
  uint8_t* skipbp;        // of B pictures: 8x8 blocks whose references are not sent, a bit each
  int16_t* slice_table;   // -1: not coded yet
  uint8_t* p_weight_buf;  // a weighted reference: luma with its borders

  int32_t i_type;
  int32_t i_partition;
  alignas(4) uint8_t i_sub_partition[4];
  int32_t b_transform_8x8;
  int32_t i_cbp_luma;
  int32_t i_cbp_chroma;  // 0 none, 1 DC, 2 DC and AC
  int32_t i_intra16x16_pred_mode;
  int32_t i_chroma_pred_mode;
  // 1: intra analysis left reconstruction and flags of all blocks but the last; 2: coefficients
  // too.
  int32_t i_skip_intra;
  int32_t b_skip_mc;      // the prediction is in place
  int32_t b_direct_auto;  // Both kinds of direct prediction are tried, for the pictures to come.

  // For measured costs, where they are wanted. Lambdas stay while the QP is searched.
  int32_t b_deblock_rdo;
  int32_t i_psy_rd;       // 24.8; 0: only differences count, as in the next
  int32_t i_psy_trellis;  // 26.6
  int32_t i_psy_rd_lambda;
  int32_t i_chroma_lambda2_offset;  // 24.8

  h264_mb_pic_t pic;
  h264_mb_cache_t cache;

  // Of this B picture, by the references of both lists: weight of the first of two predictions (of
  // 64), and the way to this picture against that between its references (of 256).
  int16_t bipred_weight[H264_REF_MAX][H264_REF1_MAX];
  int16_t dist_scale_factor[H264_REF_MAX][H264_REF1_MAX];
  // Where list 0 has the references of the next picture; -1: nowhere.
  int8_t map_col_to_list0[H264_REF_MAX];
  // The same picture as reference 0, one step darker; -1: none. Its vectors are worth no search.
  int32_t ref_blind_dupe;
  int8_t deblock_ref_table[H264_REF_MAX];  // first index of the same picture

  int32_t i_qp;
  int32_t i_chroma_qp;
  int32_t i_last_qp;
  int32_t i_last_dqp;
  int32_t b_variable_qp;
};

}  // namespace OrvanRTC

#endif  // H264_ENCODER_COMMON_MACROBLOCK_H_
