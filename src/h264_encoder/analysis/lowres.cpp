#include "h264_encoder/analysis/lowres.h"

#include <algorithm>
#include <cstring>

#include "h264_encoder/analysis/costs.h"
#include "h264_encoder/analysis/me.h"
#include "h264_encoder/analysis/weights.h"
#include "h264_encoder/kernels/frame_planes.h"
#include "h264_encoder/macroblock/macroblock_cache.h"

namespace OrvanRTC {
namespace {

constexpr int kLargestCost = 16383;  // 14 bits; the lists used stand above them
constexpr int kOverhead = 4;         // of any macroblock
constexpr int kModeCost = 5;         // of an intra mode, or a vector other than zero

int Median(int a, int b, int c) { return std::max(std::min(a, b), std::min(std::max(a, b), c)); }

// The whole estimate of one frame.
class Estimate {
 public:
  Estimate(h264_t* h, h264_frame_t* frame, const h264_frame_t* ref)
      : h_(h),
        frame_(frame),
        ref_(ref),
        better_(h->param.analyse.i_subpel_refine > 1),
        intra_known_(frame->b_intra_calculated != 0) {}

  void Run();

 private:
  struct Sums {
    int cost = 0;
    int cost_aq = 0;
  };

  int IntraCost(const uint8_t* source, const uint8_t* plane) const;
  int InterCost(const uint8_t* source, int x, int y) const;
  // Busy macroblocks count less, as they are coded more coarsely.
  void Count(int x, int y, int cost, Sums* sums, int* row) const {
    const int mb = x + y * h_->mb.i_mb_stride;
    const int weighted = (cost * frame_->i_inv_qscale_factor[mb] + 128) >> 8;
    *row += weighted;
    if (!Scored(x, y)) return;
    sums->cost += cost;
    sums->cost_aq += weighted;
  }
  // The outer ring would count for more than it says, unless there is little else.
  bool Scored(int x, int y) const {
    const int width = h_->mb.i_mb_width;
    const int height = h_->mb.i_mb_height;
    return width <= 2 || height <= 2 || (x > 0 && x < width - 1 && y > 0 && y < height - 1);
  }
  void Macroblock(int x, int y);

  h264_t* const h_;
  h264_frame_t* const frame_;
  const h264_frame_t* const ref_;
  const bool better_;
  const bool intra_known_;
  Sums intra_;
  Sums inter_;
};

int Estimate::IntraCost(const uint8_t* source, const uint8_t* plane) const {
  constexpr int kAllNeighbours = MB_LEFT | MB_TOP | MB_TOPRIGHT | MB_TOPLEFT;
  alignas(64) uint8_t buffer[FDEC_STRIDE * 10];
  alignas(32) uint8_t edge[36];
  uint8_t* const block = buffer + FDEC_STRIDE + 8;
  const ptrdiff_t stride = frame_->i_stride_lowres;
  std::memcpy(block - FDEC_STRIDE - 1, plane - stride - 1, 17);
  for (int row = 0; row < 8; ++row) block[row * FDEC_STRIDE - 1] = plane[row * stride - 1];

  int32_t costs[4];
  h_->pixf.intra_mbcmp_x3_8x8c(source, block, costs);
  int cost = std::min({costs[0], costs[1], costs[2]});
  if (better_) {
    const auto offer = [&] {
      cost = std::min(cost, h_->pixf.mbcmp[PIXEL_8x8](source, FENC_STRIDE, block, FDEC_STRIDE));
    };
    h_->predict_8x8c[I_PRED_CHROMA_P](block);
    offer();
    h_->predict_8x8_filter(block, edge, kAllNeighbours, MB_LEFT | MB_TOP | MB_TOPRIGHT);
    for (int mode = I_PRED_4x4_DDL; mode <= I_PRED_4x4_HU; ++mode) {
      h_->predict_8x8[mode](block, edge);
      offer();
    }
  }
  return cost + kModeCost + kOverhead;
}

// Macroblocks come from the last to the first, so those to the right and below have vectors.
int Estimate::InterCost(const uint8_t* source, int x, int y) const {
  h264_mb_t& mb = h_->mb;
  const int width = mb.i_mb_width;
  const int height = mb.i_mb_height;
  const int position[2] = {x, y};
  const int count[2] = {width, height};
  for (int i = 0; i < 2; ++i) {
    const int low = -8 * position[i] - 4;
    const int high = 8 * (count[i] - position[i] - 1) + 4;
    mb.mv_limit_fpel[0][i] = static_cast<int16_t>(low);
    mb.mv_limit_fpel[1][i] = static_cast<int16_t>(high);
    mb.mv_min_spel[i] = 4 * (low - 8);
    mb.mv_max_spel[i] = 4 * (high + 8);
  }

  int16_t(*const mvs)[2] = frame_->lowres_mvs[0][0] + x + y * mb.i_mb_stride;
  int16_t mvc[4][2] = {};
  int i_mvc = 0;
  if (x < width - 1) h264_copy_mv(mvc[i_mvc++], mvs[1]);
  if (y < height - 1) {
    const int16_t(*const below)[2] = mvs + mb.i_mb_stride;
    h264_copy_mv(mvc[i_mvc++], below[0]);
    if (x > 0) h264_copy_mv(mvc[i_mvc++], below[-1]);
    if (x < width - 1) h264_copy_mv(mvc[i_mvc++], below[1]);
  }

  h264_me_t m = {};
  const ptrdiff_t offset = 8 * (x + y * ptrdiff_t{frame_->i_stride_lowres});
  const h264_weight_t& weight = frame_->weight[0][0];
  m.i_pixel = PIXEL_8x8;
  m.p_cost_mv = h264_mv_cost(H264_LOOKAHEAD_QP);
  m.weight = &weight;
  m.i_stride = frame_->i_stride_lowres;
  m.p_fenc[0] = source;
  for (int plane = 0; plane < 4; ++plane) m.p_fref[plane] = ref_->lowres[plane] + offset;
  m.p_fref_w = weight.weight_fn ? frame_->weighted[0] + offset : m.p_fref[0];
  for (int i = 0; i < 2; ++i) {
    m.mvp[i] =
        i_mvc <= 1 ? mvc[0][i] : static_cast<int16_t>(Median(mvc[0][i], mvc[1][i], mvc[2][i]));
  }

  constexpr int kStill = 64;
  int cost = COST_MAX;
  if (h264_pack_mv(m.mvp) == 0) {
    cost = h_->pixf.mbcmp_unaligned[PIXEL_8x8](source, FENC_STRIDE, m.p_fref[0], m.i_stride);
  }
  if (cost >= kStill) {
    h264_me_search(h_, &m, mvc, i_mvc);
    cost = m.cost - m.p_cost_mv[0] + (h264_pack_mv(m.mv) != 0 ? kModeCost : 0);
  }
  h264_copy_mv(mvs[0], m.mv);
  return cost + kOverhead;
}

void Estimate::Macroblock(int x, int y) {
  const uint8_t* const plane = frame_->lowres[0] + 8 * (x + y * ptrdiff_t{frame_->i_stride_lowres});
  alignas(64) uint8_t source[8 * FENC_STRIDE];
  h_->mc.copy[PIXEL_8x8](source, FENC_STRIDE, plane, frame_->i_stride_lowres, 8);
  uint16_t& intra = frame_->i_intra_cost[x + y * h_->mb.i_mb_stride];
  if (!intra_known_) {
    intra = static_cast<uint16_t>(std::min(IntraCost(source, plane), kLargestCost));
    Count(x, y, intra, &intra_, &frame_->i_row_satds[H264_COST_INTRA][0][y]);
  }
  if (ref_) {
    const int cost = std::min<int>(InterCost(source, x, y), intra);
    Count(x, y, cost, &inter_, &frame_->i_row_satds[H264_COST_INTER][0][y]);
  }
}

void Estimate::Run() {
  const int height = h_->mb.i_mb_height;
  if (!intra_known_) std::fill_n(frame_->i_row_satds[H264_COST_INTRA][0], height, 0);
  if (ref_) std::fill_n(frame_->i_row_satds[H264_COST_INTER][0], height, 0);
  h_->mb.i_me_method = better_ ? h_->param.analyse.i_me_method : H264_ME_DIA;
  h_->mb.i_subpel_refine = better_ ? 4 : 2;
  h_->mb.b_chroma_me = 0;
  for (int y = height - 1; y >= 0; --y) {
    for (int x = h_->mb.i_mb_width - 1; x >= 0; --x) Macroblock(x, y);
  }
  if (!intra_known_) {
    frame_->i_cost_est[H264_COST_INTRA][0] = intra_.cost;
    frame_->i_cost_est_aq[H264_COST_INTRA][0] = intra_.cost_aq;
    frame_->b_intra_calculated = 1;
  }
  if (ref_) {
    frame_->i_cost_est[H264_COST_INTER][0] = inter_.cost;
    frame_->i_cost_est_aq[H264_COST_INTER][0] = inter_.cost_aq;
  }
}

}  // namespace

void h264_frame_init_lowres(const h264_t* h, h264_frame_t* frame) {
  h264_lowres_frame_t lowres = {};
  lowres.plane = frame->plane[0];
  lowres.stride = frame->i_stride[0];
  lowres.width = frame->i_width[0];
  lowres.lines = frame->i_lines[0];
  std::copy_n(frame->lowres, 4, lowres.lowres);
  lowres.stride_lowres = frame->i_stride_lowres;
  lowres.width_lowres = frame->i_width_lowres;
  lowres.lines_lowres = frame->i_lines_lowres;
  lowres.cost_est = frame->i_cost_est;
  lowres.row_satds = frame->i_row_satds;
  lowres.lowres_mvs = frame->lowres_mvs;
  h264_frame_init_lowres(&h->mc, lowres);
}

void h264_slicetype_frame_cost(h264_t* h, h264_frame_t* frame, const h264_frame_t* ref) {
  const bool known =
      ref ? frame->i_cost_est[H264_COST_INTER][0] >= 0 : frame->b_intra_calculated != 0;
  if (!known) Estimate(h, frame, ref).Run();
  frame->i_lowres_ref = ref ? ref->i_frame : -1;
}

int h264_rc_analyse_slice(h264_t* h) {
  const h264_frame_t* fenc = h->fenc;
  h264_frame_t* fdec = h->fdec;
  const int kind = h264_is_intra_type(fenc->i_type) ? H264_COST_INTRA : H264_COST_INTER;
  for (int i = H264_COST_INTRA; i <= kind; ++i) {
    std::copy_n(fenc->i_row_satds[i][0], h->mb.i_mb_height, fdec->i_row_satds[i][0]);
  }
  fdec->i_row_satd = fdec->i_row_satds[kind][0];
  fdec->i_satd = fenc->i_cost_est_aq[kind][0];
  return fdec->i_satd;
}

}  // namespace OrvanRTC
