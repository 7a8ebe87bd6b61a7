// Motion search: the vector with the least distortion plus cost of its bits, first on full samples,
// then between them.
#ifndef H264_ENCODER_ANALYSIS_ME_H_
#define H264_ENCODER_ANALYSIS_ME_H_

#include <cstdint>

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// One block against one reference. All pointers are at the block.
struct h264_me_t {
  int32_t i_pixel;            // block size
  const uint16_t* p_cost_mv;  // h264_mv_cost
  const h264_weight_t* weight;
  const uint8_t* p_fref[4];  // luma: full, horizontal, vertical and centre half samples
  const uint8_t* p_fref_w;   // full samples, weighted if the reference is
  int32_t i_stride;
  const uint8_t* p_fenc;
  int16_t mvp[2];  // prediction; all vectors are in quarter samples

  // The result; cost includes cost_mv.
  int32_t cost_mv;
  int32_t cost;
  int16_t mv[2];
};

inline constexpr uint8_t h264_pixel_width[7] = {16, 16, 8, 8, 8, 4, 4};
inline constexpr uint8_t h264_pixel_height[7] = {16, 8, 16, 8, 4, 8, 4};

// Within the limits of h->mb, by its search method and sub-sample level; `mvc` are vectors worth a
// look.
void h264_me_search(const h264_t* h, h264_me_t* m, const int16_t (*mvc)[2], int i_mvc);

// Spends more on a result that was chosen.
void h264_me_refine_qpel(const h264_t* h, h264_me_t* m);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_ANALYSIS_ME_H_
