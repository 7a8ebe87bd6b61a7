#include "vp8/encoder/search/rd_costs.h"

#include <numeric>

#include "vp8/common/vp8_prediction.h"
#include "vp8/encoder/macroblock/encode_macroblock.h"
#include "vp8/encoder/macroblock/quantize.h"
#include "vp8/encoder/search/candidates.h"
#include "vp8/encoder/stream/tokenize.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

int LumaRate(const vp8_macroblock* x) {
  vp8_entropy_context above = *x->xd.above_context, left = *x->xd.left_context;
  int rate = vp8_cost_coeffs(x, 24, 1, &above.y2, &left.y2);
  for (int i = 0; i < 16; ++i) rate += vp8_cost_coeffs(x, i, 0, &above.y[i & 3], &left.y[i >> 2]);
  return rate;
}

int ChromaRate(const vp8_macroblock* x) {
  vp8_entropy_context above = *x->xd.above_context, left = *x->xd.left_context;
  int rate = 0;
  for (int i = 0; i < 4; ++i)
    rate += vp8_cost_coeffs(x, 16 + i, 2, &above.u[i & 1], &left.u[i >> 1]);
  for (int i = 0; i < 4; ++i)
    rate += vp8_cost_coeffs(x, 20 + i, 2, &above.v[i & 1], &left.v[i >> 1]);
  return rate;
}

// The best of all modes for one block, which is then rebuilt.
vp8_rd_luma_result PickBlock(vp8_macroblock* x, int block, uint8_t* above, uint8_t* left) {
  const vp8_block& b = x->block[block];
  vp8_blockd& d = x->xd.block[block];
  const int32_t* const costs = vp8_sub_block_mode_costs(x, block);
  vp8_rd_luma_result best;
  int best_cost = kVp8WorstCost;
  vp8_sub_block_mode best_mode = B_DC_PRED;
  uint8_t best_flag = 0;
  for (int i = B_DC_PRED; i < VP8_INTRA_SUB_BLOCK_MODES; ++i) {
    const auto mode = static_cast<vp8_sub_block_mode>(i);
    vp8_predict_intra4x4(&x->xd, block, mode, d.predictor, 16);
    vp8_kernels.subtract_b(&b, &d, 16);
    x->short_fdct4x4(b.src_diff, b.coeff, 32);
    x->quantize_b(&b, &d);
    uint8_t a = *above, l = *left;
    vp8_rd_luma_result result;
    result.token_rate = vp8_cost_coeffs(x, block, 3, &a, &l);
    result.total = {costs[mode] + result.token_rate,
                    vp8_kernels.block_error(b.coeff, d.dqcoeff) >> 2};
    const int cost = vp8_rd_cost(x, result.total.rate, result.total.distortion);
    if (cost >= best_cost) continue;
    best_cost = cost;
    best = result;
    best_mode = mode;
    best_flag = a;
  }
  d.bmi.mode = best_mode;
  x->xd.mode_info_context->bmi[block].mode = best_mode;
  vp8_encode_intra4x4_block(x, block);
  *above = *left = best_flag;
  return best;
}

}  // namespace

int vp8_cost_coeffs(const vp8_macroblock* x, int block, int type, uint8_t* above, uint8_t* left) {
  const vp8_blockd& d = x->xd.block[block];
  const auto& costs = x->costs->token[type];
  const int eob = *d.eob;
  const int first = type == 0;
  int context = *above + *left;
  int cost = 0;
  int i = first;
  for (; i < eob; ++i) {
    const vp8_coefficient_token& token = vp8_token_of(d.qcoeff[kVp8ZigZag[i]]);
    cost += costs[kVp8CoefficientBands[i]][context][token.token] + token.cost;
    context = vp8_token_class(token.token);
  }
  if (i < 16) cost += costs[kVp8CoefficientBands[i]][context][END_OF_BLOCK_TOKEN];
  *above = *left = eob > first;
  return cost;
}

vp8_rd_result vp8_macroblock_yrd(vp8_macroblock* x) {
  vp8_kernels.subtract_mby(x->src_diff, x->source_luma_ptr, 16, x->xd.predictor, 16);
  vp8_transform_mby(x);
  vp8_quantize_mby(x);
  const int second_order = vp8_kernels.block_error(x->block[24].coeff, x->xd.block[24].dqcoeff);
  return {LumaRate(x), (vp8_kernels.mbblock_error(x, 1) * 4 + second_order) >> 4};
}

vp8_rd_result vp8_macroblock_uvrd(vp8_macroblock* x) {
  vp8_kernels.subtract_mbuv(x->src_diff, x->src.u_buffer, x->src.v_buffer, x->src.uv_stride,
                            x->xd.predictor + 256, x->xd.predictor + 320, 8);
  vp8_transform_mbuv(x);
  vp8_quantize_mbuv(x);
  return {ChromaRate(x), vp8_kernels.mbuverror(x) / 4};
}

vp8_rd_result vp8_rd_inter_uv(vp8_macroblock* x) {
  if (x->xd.mode_info_context->mode == SPLITMV) {
    vp8_build_inter4x4_predictors_mbuv(&x->xd);
  } else {
    vp8_build_inter16x16_predictors_mbuv(&x->xd);
  }
  return vp8_macroblock_uvrd(x);
}

vp8_rd_chroma_result vp8_rd_pick_intra_mbuv(vp8_macroblock* x) {
  vp8_macroblockd& xd = x->xd;
  vp8_mode_info* const info = xd.mode_info_context;
  const yv12_buffer_config& dst = xd.dst;
  vp8_rd_chroma_result best;
  int best_cost = kVp8WorstCost;
  for (const vp8_prediction_mode mode : {DC_PRED, V_PRED, H_PRED, TM_PRED}) {
    info->uv_mode = mode;
    vp8_kernels.build_intra_predictors_mbuv_s(
        &xd, dst.u_buffer - dst.uv_stride, dst.v_buffer - dst.uv_stride, dst.u_buffer - 1,
        dst.v_buffer - 1, dst.uv_stride, xd.predictor + 256, xd.predictor + 320, 8);
    const vp8_rd_result coded = vp8_macroblock_uvrd(x);
    const int rate = coded.rate + x->costs->chroma_mode[xd.frame_type][mode];
    const int cost = vp8_rd_cost(x, rate, coded.distortion);
    if (cost >= best_cost) continue;
    best_cost = cost;
    best = {
        {rate, coded.distortion}, coded.rate, std::accumulate(xd.eobs + 16, xd.eobs + 24, 0), mode};
  }
  info->uv_mode = best.mode;
  return best;
}

bool vp8_rd_pick_intra4x4_mby(vp8_macroblock* x, int bound, vp8_rd_luma_result* result) {
  vp8_entropy_context above = *x->xd.above_context, left = *x->xd.left_context;
  vp8_rd_luma_result sum;
  sum.total.rate = x->costs->luma_mode[x->xd.frame_type][B_PRED];
  int64_t cost = 0;
  for (int i = 0; i < 16; ++i) {
    const vp8_rd_luma_result block = PickBlock(x, i, &above.y[i & 3], &left.y[i >> 2]);
    sum.total.rate += block.total.rate;
    sum.total.distortion += block.total.distortion;
    sum.token_rate += block.token_rate;
    cost += vp8_rd_cost(x, block.total.rate, block.total.distortion);
    if (cost >= bound) return false;
  }
  *result = sum;
  return true;
}

}  // namespace OrvanRTC
