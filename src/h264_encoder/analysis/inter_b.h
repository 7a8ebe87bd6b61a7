// Mode decision in B pictures: where each part of a macroblock is predicted from.
#ifndef H264_ENCODER_ANALYSIS_INTER_B_H_
#define H264_ENCODER_ANALYSIS_INTER_B_H_

#include "h264_encoder/analysis/analyse.h"

namespace OrvanRTC {

enum h264_direction : uint8_t { H264_FROM_L0, H264_FROM_L1, H264_FROM_BOTH, H264_DIRECT };

// A part of a macroblock with the vectors of both lists, and the direction that was chosen.
struct h264_part_t {
  h264_me_t me[2];
  h264_direction direction;
  int32_t cost;
};

struct h264_mb_analysis_b_t {
  bool b_direct_available;
  int32_t i_cost_direct;
  int32_t i_cost_direct8x8[4];
  h264_part_t whole;
  h264_part_t block8x8[4];
  h264_part_t half16x8[2];
  h264_part_t half8x16[2];
};

void h264_macroblock_analyse_b(h264_t* h, h264_mb_analysis_t* a);

// As h264_analyse_update_cache, for the inter types of B pictures.
void h264_analyse_update_cache_b(h264_t* h, const h264_mb_analysis_b_t& b);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_ANALYSIS_INTER_B_H_
