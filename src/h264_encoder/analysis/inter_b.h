// Mode decision in B pictures: where each part of a macroblock is predicted from.
#ifndef H264_ENCODER_ANALYSIS_INTER_B_H_
#define H264_ENCODER_ANALYSIS_INTER_B_H_

#include "h264_encoder/analysis/analyse.h"

namespace OrvanRTC {

enum h264_direction : uint8_t { H264_FROM_L0, H264_FROM_L1, H264_FROM_BOTH, H264_DIRECT };

constexpr bool h264_uses_list(h264_direction direction, int list) {
  return direction == H264_FROM_BOTH || direction == (list ? H264_FROM_L1 : H264_FROM_L0);
}

// A part of a macroblock with the best vector of each list. Their costs contain the bits of
// reference and vector, but not those of the type.
struct h264_part_t {
  h264_me_t me[2];
  int32_t i_satd_both;  // of the mean of both predictions
  h264_direction direction;
};

// What a macroblock may become; of equal ones the first wins.
enum h264_b_kind {
  H264_B_FROM_L0,
  H264_B_FROM_L1,
  H264_B_FROM_BOTH,
  H264_B_DIRECT,
  H264_B_IN_16x8,
  H264_B_IN_8x16,
  H264_B_IN_8x8,
  H264_B_KINDS
};

struct h264_mb_analysis_b_t {
  bool b_direct_available;
  bool b_try_skip;  // The direct prediction is good enough, if the searches agree with it.
  int32_t i_cost_direct8x8[4];
  h264_part_t whole;     // of one list
  h264_part_t together;  // of both lists
  h264_part_t block8x8[4];
  h264_part_t half16x8[2];
  h264_part_t half8x16[2];
  // By list and reference: the vectors found for the whole macroblock and for its 8x8 blocks.
  int16_t mvc[2][H264_REF_MAX][5][2];
  // COST_MAX: not tried.
  int32_t estimate[H264_B_KINDS];
  int32_t measured[H264_B_KINDS];
};

void h264_macroblock_analyse_b(h264_t* h, h264_mb_analysis_t* a);

// The searches, each of which leaves its estimate. The first returns true when the macroblock turns
// out to be skipped; those of halves give up where the first half shows that they can't win.
bool h264_mb_analyse_inter_b16x16(h264_t* h, h264_mb_analysis_t* a);
void h264_mb_analyse_inter_b8x8(h264_t* h, h264_mb_analysis_t* a);
void h264_mb_analyse_inter_b_halves(h264_t* h, h264_mb_analysis_t* a, int i_best_satd);

// As h264_analyse_update_cache, for the inter types of B pictures.
void h264_analyse_update_cache_b(h264_t* h, h264_mb_analysis_b_t* b);
// References and vectors of one part, which starts at a 4x4 block.
void h264_mb_cache_part(h264_t* h, int block, const h264_part_t& part);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_ANALYSIS_INTER_B_H_
