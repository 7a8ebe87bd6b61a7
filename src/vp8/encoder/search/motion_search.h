// Finds where a block of the source came from.
//
// Whole-sample searches work on sums of absolute differences and the SAD costs of the macroblock;
// fractional steps refine their result by variance. `center` is the vector, in eighths of a sample,
// that costs are measured against.
#ifndef VP8_ENCODER_SEARCH_MOTION_SEARCH_H_
#define VP8_ENCODER_SEARCH_MOTION_SEARCH_H_

#include <cstdint>

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

// Eight sites a step, or four for the diamond.
void vp8_init_search_sites(vp8_macroblock* x, int stride, bool diamond);

int vp8_mvsad_err_cost(vp8_mv mv, vp8_mv reference, const int32_t* const costs[2], int weight);
int vp8_mv_err_cost(vp8_mv mv, vp8_mv reference, const int32_t* const costs[2], int weight);
int vp8_mv_bit_cost(vp8_mv mv, vp8_mv reference, const int32_t* const costs[2], int weight);

inline vp8_mv vp8_whole_samples(vp8_mv mv) {
  return {static_cast<int16_t>(mv.row >> 3), static_cast<int16_t>(mv.col >> 3)};
}
inline vp8_mv vp8_in_eighths(vp8_mv mv) {
  return {static_cast<int16_t>(mv.row * 8), static_cast<int16_t>(mv.col * 8)};
}

// Whole samples, to the limits of the macroblock.
void vp8_clamp_to_limits(const vp8_macroblock* x, vp8_mv* mv);

// Each answers the score of its result, which is in whole samples. `num00` counts the steps that
// left the search where it began.
int vp8_diamond_search_sad(vp8_macroblock* x, vp8_block* b, vp8_blockd* d, const vp8_mv* start,
                           vp8_mv* best, int step, int sadpb, int* num00,
                           const vp8_variance_fn_set* set, const int32_t* const costs[2],
                           const vp8_mv* center);
int vp8_refining_search_sad(vp8_macroblock* x, vp8_block* b, vp8_blockd* d, vp8_mv* mv, int sadpb,
                            int range, const vp8_variance_fn_set* set,
                            const int32_t* const costs[2], const vp8_mv* center);
// The result goes into the vector of `d`.
int vp8_full_search_sad(vp8_macroblock* x, vp8_block* b, vp8_blockd* d, const vp8_mv* start,
                        int sadpb, int distance, const vp8_variance_fn_set* set,
                        const int32_t* const costs[2], const vp8_mv* center);
// The score is a SAD here.
int vp8_hex_search(vp8_macroblock* x, vp8_block* b, vp8_blockd* d, vp8_mv start, vp8_mv* best,
                   int search_param, int sadpb, const vp8_variance_fn_set* set, vp8_mv center);

// The stepped search from `step` on, and again from finer steps.
struct vp8_stepped_result {
  int score;
  bool wants_refinement;
};
vp8_stepped_result vp8_stepped_search(vp8_macroblock* x, vp8_block* b, vp8_blockd* d, vp8_mv start,
                                      vp8_mv* best, int step, int further_steps, int sadpb,
                                      const vp8_variance_fn_set* set, vp8_mv center);

// All have the type vp8_fractional_mv_step_fn.
int vp8_iterative_sub_pixel_step(vp8_macroblock* x, const vp8_block* b, const vp8_blockd* d,
                                 vp8_mv* best, vp8_mv reference, int errorperbit,
                                 const vp8_variance_fn_set* set, const int32_t* const costs[2],
                                 int* distortion, uint32_t* sse);
int vp8_quarter_pixel_step(vp8_macroblock* x, const vp8_block* b, const vp8_blockd* d, vp8_mv* best,
                           vp8_mv reference, int errorperbit, const vp8_variance_fn_set* set,
                           const int32_t* const costs[2], int* distortion, uint32_t* sse);
int vp8_half_pixel_step(vp8_macroblock* x, const vp8_block* b, const vp8_blockd* d, vp8_mv* best,
                        vp8_mv reference, int errorperbit, const vp8_variance_fn_set* set,
                        const int32_t* const costs[2], int* distortion, uint32_t* sse);
int vp8_skip_fractional_step(vp8_macroblock* x, const vp8_block* b, const vp8_blockd* d,
                             vp8_mv* best, vp8_mv reference, int errorperbit,
                             const vp8_variance_fn_set* set, const int32_t* const costs[2],
                             int* distortion, uint32_t* sse);

// Narrows the limits of the macroblock to what vectors can say, while it lives.
class vp8_search_window {
 public:
  vp8_search_window(vp8_macroblock* x, vp8_mv center);
  ~vp8_search_window();

 private:
  vp8_macroblock& x_;
  const int col_min_, col_max_, row_min_, row_max_;
};

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_SEARCH_MOTION_SEARCH_H_
