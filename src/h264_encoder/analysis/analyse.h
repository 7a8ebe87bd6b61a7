// Decides how the macroblock is coded: its type, partition, vectors, intra modes and transform.
#ifndef H264_ENCODER_ANALYSIS_ANALYSE_H_
#define H264_ENCODER_ANALYSIS_ANALYSE_H_

#include "h264_encoder/analysis/me.h"
#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// What was found for one macroblock. Costs are distortion plus lambda times bits; COST_MAX: not
// tried, or given up.
struct h264_mb_analysis_b_t;

struct h264_mb_analysis_t {
  int32_t i_lambda;
  int32_t i_lambda2;  // of measured costs, 24.8
  int32_t i_qp;       // 0..51
  const uint16_t* p_cost_mv;
  // Measured costs: 1 choose among types, 2 among modes and vectors as well, 3 also the QP.
  int32_t i_mbrd;
  bool b_early_terminate;  // Leave out what is unlikely to win.
  bool b_fast_intra;       // Intra has to keep up with inter from the start.

  // First estimated, then measured if that is wanted; _dir: the estimate of each mode.
  int32_t i_satd_i16x16;
  int32_t i_satd_i16x16_dir[7];
  int32_t i_predict16x16;
  int32_t i_satd_i8x8;
  int32_t i_satd_i8x8_dir[4][12];
  int32_t i_predict8x8[4];
  int32_t i_cbp_i8x8_luma;
  int32_t i_satd_i4x4;
  int32_t i_predict4x4[16];
  int32_t i_satd_pcm;  // of the samples as they are
  int32_t i_satd_chroma;
  int32_t i_satd_chroma_dir[7];

  // Of P pictures.
  h264_me_t me16x16;
  int16_t mvc[H264_REF_MAX][5][2];  // by reference: the vectors of the whole and of its 8x8 blocks
  h264_me_t me8x8[4];
  int32_t i_satd8x8[4];  // of their distortion alone
  // By 8x8 block and way to divide it (D_L0_4x4 to D_L0_4x8): its parts and their cost.
  h264_me_t me_sub[4][3][4];
  int32_t i_cost_sub[4][3];
  uint8_t i_sub_partition[4];
  h264_me_t me16x8[2];
  h264_me_t me8x16[2];
  int32_t i_rd16x16;
  int32_t i_cost8x8;
  int32_t i_cost16x8;
  int32_t i_cost8x16;
  h264_mb_analysis_b_t* b;  // Of B pictures, null in others.
};

// The block at sample (x, y) of the macroblock, against a reference of a list.
void h264_me_load(const h264_t* h, const h264_mb_analysis_t* a, int list, int ref, int size, int x,
                  int y, h264_me_t* m);

// For the macroblock whose cache is loaded, with the QP that rate control wants; leaves the
// decision there.
void h264_macroblock_analyse(h264_t* h, int qp);

// The steps of it. Each search stops as soon as it can't beat the cost given to it.

// False when the macroblock may be skipped.
bool h264_mb_analyse_inter_p16x16(h264_t* h, h264_mb_analysis_t* a);
// Against the reference of the whole, or each block against a reference of its own.
void h264_mb_analyse_inter_p8x8(h264_t* h, h264_mb_analysis_t* a);
void h264_mb_analyse_inter_p8x8_mixed_ref(h264_t* h, h264_mb_analysis_t* a);
// Divides 8x8 blocks where that is cheaper.
void h264_mb_analyse_inter_sub8x8(h264_t* h, h264_mb_analysis_t* a);
// How 8x8 block i8 is divided: its parts, and the 4x4 block within it at which each starts.
struct h264_block_parts_t {
  h264_me_t* me;
  int count;
  const uint8_t* first;
};
h264_block_parts_t h264_mb_parts8x8(h264_mb_analysis_t* a, int i8);
// Its vectors.
void h264_mb_cache_mv_p8x8(h264_t* h, const h264_mb_analysis_t& a, int i8);
void h264_mb_analyse_inter_p16x8(h264_t* h, h264_mb_analysis_t* a, int i_best_satd);
void h264_mb_analyse_inter_p8x16(h264_t* h, h264_mb_analysis_t* a, int i_best_satd);
void h264_mb_analyse_intra(h264_t* h, h264_mb_analysis_t* a, int i_satd_inter);
// Once for a macroblock, however often it is asked for.
void h264_mb_analyse_intra_chroma(h264_t* h, h264_mb_analysis_t* a);
// All intra types, against an inter cost that contains chroma where the search does. Returns the
// least cost.
int h264_mb_analyse_intra_beside(h264_t* h, h264_mb_analysis_t* a, int i_satd_inter);

// Nothing was searched against references from `first` on, and others shall not start from what
// another picture left there.
void h264_mb_forget_vectors(h264_t* h, int list, int first);

// The type of least cost; what is offered first wins a tie.
void h264_mb_choose_intra(h264_t* h, const h264_mb_analysis_t& a, int cost);

// Writes the decision in h->mb where coding and the writers look for it.
void h264_analyse_update_cache(h264_t* h, h264_mb_analysis_t* a);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_ANALYSIS_ANALYSE_H_
