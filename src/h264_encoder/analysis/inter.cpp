// Motion searches of a P macroblock, from the whole to its parts.
#include <algorithm>
#include <iterator>

#include "h264_encoder/analysis/analyse.h"
#include "h264_encoder/macroblock/macroblock_cache.h"
#include "h264_encoder/macroblock/prediction.h"

namespace OrvanRTC {
namespace {

// Whether, as far as the first half tells, the second half can still bring the whole below the
// best; its cost is estimated from the 8x8 blocks that it covers.
bool WorthTheSecondHalf(const h264_mb_analysis_t& a, const h264_me_t& first,
                        const h264_me_t& block1, const h264_me_t& block2, int i_best_satd) {
  if (!a.b_early_terminate) return true;
  const int estimate = block1.cost - block1.cost_mv + block2.cost - block2.cost_mv +
                       (block1.cost_mv + block2.cost_mv + 1) / 2;
  return first.cost + estimate <= int64_t{i_best_satd} * (a.i_mbrd ? 5 : 4) / 4;
}

}  // namespace

void h264_me_load(const h264_t* h, const h264_mb_analysis_t* a, int list, int size, int x, int y,
                  h264_me_t* m) {
  const h264_mb_pic_t& pic = h->mb.pic;
  m->i_pixel = size;
  m->p_cost_mv = a->p_cost_mv;
  m->weight = h->sh.weight[0];
  m->i_stride = pic.i_stride[0];
  const ptrdiff_t offset = x + y * ptrdiff_t{m->i_stride};
  for (int plane = 0; plane < 4; ++plane) m->p_fref[plane] = pic.p_fref[list][0][plane] + offset;
  m->p_fref_w = list ? m->p_fref[0] : pic.p_fref_w[0] + offset;
  m->p_fref_chroma = pic.p_fref[list][0][4] + x + y / 2 * ptrdiff_t{pic.i_stride[1]};
  m->p_fenc[0] = pic.p_fenc[0] + x + y * FENC_STRIDE;
  for (int plane = 1; plane < 3; ++plane)
    m->p_fenc[plane] = pic.p_fenc[plane] + x / 2 + y / 2 * FENC_STRIDE;
}

void h264_mb_analyse_inter_p16x16(h264_t* h, h264_mb_analysis_t* a) {
  h264_me_t* m = &a->me16x16;
  h264_me_load(h, a, 0, PIXEL_16x16, 0, 0, m);
  h264_mb_predict_mv_16x16(h, 0, 0, m->mvp);
  int16_t mvc[9][2];
  int i_mvc = 0;
  h264_mb_predict_mv_ref16x16(h, 0, 0, mvc, &i_mvc);
  h264_me_search(h, m, mvc, i_mvc);
  // Neighbours and the next picture start from here.
  h264_copy_mv(h->mb.mvr[0][0][h->mb.i_mb_xy], m->mv);
  h264_macroblock_cache_ref<4, 4>(h, 0, 0, 0, 0);
}

void h264_mb_analyse_inter_p8x8(h264_t* h, h264_mb_analysis_t* a) {
  h->mb.i_partition = D_8x8;
  int16_t mvc[5][2];
  h264_copy_mv(mvc[0], a->me16x16.mv);
  a->i_cost8x8 = 0;
  std::fill(std::begin(a->i_sub_partition), std::end(a->i_sub_partition), D_L0_8x8);
  for (int i = 0; i < 4; ++i) {
    h264_me_t* m = &a->me8x8[i];
    const int x = i & 1;
    const int y = i >> 1;
    h264_me_load(h, a, 0, PIXEL_8x8, 8 * x, 8 * y, m);
    h264_mb_predict_mv(h, 0, 4 * i, 2, m->mvp);
    h264_me_search(h, m, mvc, i + 1);
    h264_macroblock_cache_mv<2, 2>(h, 2 * x, 2 * y, 0, m->mv);
    h264_copy_mv(mvc[i + 1], m->mv);
    // Arithmetic coding hardly charges for the kind of each block.
    if (!h->pps.b_cabac || (h->param.analyse.inter & H264_ANALYSE_PSUB8x8)) m->cost += a->i_lambda;
    a->i_cost8x8 += m->cost;
  }
}

void h264_mb_analyse_inter_p16x8(h264_t* h, h264_mb_analysis_t* a, int i_best_satd) {
  h->mb.i_partition = D_16x8;
  a->i_cost16x8 = COST_MAX;
  for (int i = 0; i < 2; ++i) {
    h264_me_t* m = &a->me16x8[i];
    int16_t mvc[3][2];
    h264_copy_mv(mvc[0], a->me16x16.mv);
    h264_copy_mv(mvc[1], a->me8x8[2 * i].mv);
    h264_copy_mv(mvc[2], a->me8x8[2 * i + 1].mv);
    h264_me_load(h, a, 0, PIXEL_16x8, 0, 8 * i, m);
    h264_mb_predict_mv(h, 0, 8 * i, 4, m->mvp);
    h264_me_search(h, m, mvc, 3);
    if (i == 0 && !WorthTheSecondHalf(*a, *m, a->me8x8[2], a->me8x8[3], i_best_satd)) return;
    h264_macroblock_cache_mv<4, 2>(h, 0, 2 * i, 0, m->mv);
  }
  a->i_cost16x8 = a->me16x8[0].cost + a->me16x8[1].cost;
}

void h264_mb_analyse_inter_p8x16(h264_t* h, h264_mb_analysis_t* a, int i_best_satd) {
  h->mb.i_partition = D_8x16;
  a->i_cost8x16 = COST_MAX;
  for (int i = 0; i < 2; ++i) {
    h264_me_t* m = &a->me8x16[i];
    int16_t mvc[3][2];
    h264_copy_mv(mvc[0], a->me16x16.mv);
    h264_copy_mv(mvc[1], a->me8x8[i].mv);
    h264_copy_mv(mvc[2], a->me8x8[i + 2].mv);
    h264_me_load(h, a, 0, PIXEL_8x16, 8 * i, 0, m);
    h264_mb_predict_mv(h, 0, 4 * i, 2, m->mvp);
    h264_me_search(h, m, mvc, 3);
    if (i == 0 && !WorthTheSecondHalf(*a, *m, a->me8x8[1], a->me8x8[3], i_best_satd)) return;
    h264_macroblock_cache_mv<2, 4>(h, 2 * i, 0, 0, m->mv);
  }
  a->i_cost8x16 = a->me8x16[0].cost + a->me8x16[1].cost;
}

}  // namespace OrvanRTC
