// Motion search: the vector with the least distortion plus cost of its bits, first on full samples,
// then between them.
#ifndef H264_ENCODER_ANALYSIS_ME_H_
#define H264_ENCODER_ANALYSIS_ME_H_

#include <cstdint>

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// One block against one reference. All pointers are at the block.
struct h264_me_t {
  int32_t i_pixel;              // block size
  const uint16_t* p_cost_mv;    // h264_mv_cost
  const h264_weight_t* weight;  // of Y, U and V
  const uint8_t* p_fref[4];     // luma: full, horizontal, vertical and centre half samples
  const uint8_t* p_fref_w;      // full samples, weighted if the reference is
  const uint8_t* p_fref_chroma;
  // With 4:4:4 instead, at the macroblock: four planes of U, then four of V.
  const uint8_t* const* p_fref_uv;
  const uint16_t* integral;  // sums of the samples of blocks, if the reference has them
  int32_t i_stride;          // of all planes
  const uint8_t* p_fenc[3];
  int32_t i_ref;       // index in its list
  int32_t i_ref_cost;  // of telling it; not part of any result
  int16_t mvp[2];      // prediction; all vectors are in quarter samples

  // The result; cost includes cost_mv.
  int32_t cost_mv;
  int32_t cost;
  int16_t mv[2];
};

inline constexpr uint8_t h264_pixel_width[7] = {16, 16, 8, 8, 8, 4, 4};
inline constexpr uint8_t h264_pixel_height[7] = {16, 8, 16, 8, 4, 8, 4};

// Within the limits of h->mb, by its search method and sub-sample level; `mvc` are vectors worth a
// look. Among several references, `threshold` is the least cost so far: one that stays far above it
// gets no closer look, a better one lowers it.
void h264_me_search(const h264_t* h, h264_me_t* m, const int16_t (*mvc)[2], int i_mvc,
                    int* threshold = nullptr);
// In place of a search, where m->mv is the vector that was found in the same picture with another
// weight.
void h264_me_refine_qpel_refdupe(const h264_t* h, h264_me_t* m, int* threshold);

// The chroma that a vector predicts.
void h264_me_predict_chroma(const h264_t* h, const h264_me_t& m, int mvx, int mvy, uint8_t* u,
                            uint8_t* v, ptrdiff_t stride);

// Spends more on a result that was chosen.
void h264_me_refine_qpel(const h264_t* h, h264_me_t* m);
// The same by measured costs, for the partition that starts at a 4x4 block. Its vector goes to the
// cache.
void h264_me_refine_qpel_rd(h264_t* h, h264_me_t* m, int lambda2, int block, int list = 0);

// Both vectors of a block that is predicted from both lists; only the vectors are new then. By
// measured costs, they also go to the cache.
void h264_me_refine_bidir_satd(h264_t* h, h264_me_t (&me)[2]);
void h264_me_refine_bidir_rd(h264_t* h, h264_me_t (&me)[2], int lambda2, int block);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_ANALYSIS_ME_H_
