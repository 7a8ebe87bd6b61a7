/*
 * Estimates what pictures cost on their half-size planes, where a macroblock is an 8x8 block, and
 * keeps the results in the frame by the distances to both references. An entry below zero isn't
 * known yet; h264_slicetype_frame_cost then runs an Estimate, which also fills vectors, costs by
 * macroblock and sums by row. Intra costs and vectors found once are reused by later estimates of
 * the same frame. When a slice is coded, h264_rc_analyse_slice picks the entry that fits its
 * references and passes it to the reconstruction for rate control.
 */
#include "h264_encoder/analysis/lowres.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "common/numbers.h"
#include "h264_encoder/analysis/adaptive_quant.h"
#include "h264_encoder/analysis/costs.h"
#include "h264_encoder/analysis/intra_refresh.h"
#include "h264_encoder/analysis/me.h"
#include "h264_encoder/analysis/weights.h"
#include "h264_encoder/kernels/frame_planes.h"
#include "h264_encoder/macroblock/macroblock_cache.h"

namespace OrvanRTC {
namespace {

constexpr int kOverhead = 4;  // of any macroblock
constexpr int kModeCost = 5;  // of an intra mode, or a vector other than zero

// The two bits above the cost: 1 for the first list, 2 for the second, 3 for both, 0 for intra.
constexpr int kLists = 14;  // where the lists used stand above a cost

int Median(int a, int b, int c) { return std::max(std::min(a, b), std::min(std::max(a, b), c)); }

// Macroblocks at the border stay out of the totals, unless the picture is so small that it has no
// others.
bool IsScored(const h264_t* h, int x, int y) {
  const int width = h->mb.i_mb_width;
  const int height = h->mb.i_mb_height;
  return width <= 2 || height <= 2 || (x > 0 && x < width - 1 && y > 0 && y < height - 1);
}

// The whole estimate of one frame.
class Estimate {
 public:
  Estimate(h264_t* h, h264_frame_t* const* frames, int p0, int p1, int b);

  void Run();

 private:
  // Those of a large picture may pass 32 bits.
  struct Sums {
    int64_t cost = 0;
    int64_t cost_aq = 0;
  };
  // One of the pictures that it may be predicted from.
  struct Reference {
    const h264_frame_t* frame = nullptr;  // Null: none.
    int16_t (*mvs)[2] = nullptr;
    int32_t* costs = nullptr;
    bool search = false;  // The vectors aren't known yet.
  };

  Reference ReferenceOf(h264_frame_t* frame, int list, int distance) const;
  int IntraCost(const uint8_t* source, const uint8_t* plane) const;
  void LimitVectors(int x, int y) const;
  int Search(const Reference& reference, const uint8_t* source, int x, int y) const;
  int BothCost(const uint8_t* source, ptrdiff_t offset, const int16_t (*mvs)[2]) const;
  int DirectCost(const uint8_t* source, ptrdiff_t offset, int mb) const;
  void CountInter(const uint8_t* source, int x, int y);
  // Busy macroblocks count less, as they are coded more coarsely.
  void Count(int x, int y, int cost, Sums* sums, int* rows) const {
    const int mb = x + y * h_->mb.i_mb_stride;
    const int weighted = (cost * frame_->i_inv_qscale_factor[mb] + 128) >> 8;
    // Rows take in the border as well, the totals below don't. A cost of 200 with a factor of 128
    // counts as 100.
    rows[y] += weighted;
    if (!IsScored(h_, x, y)) return;
    sums->cost += cost;
    sums->cost_aq += weighted;
  }
  void Macroblock(int x, int y);

  h264_t* const h_;
  h264_frame_t* const frame_;
  const int before_;  // distances to the references
  const int behind_;
  // Finer estimate: more intra modes, and vectors in quarter instead of half samples.
  const bool better_;
  // Before and behind, in this order. Search compares addresses with the first one to tell which
  // may be weighted.
  Reference references_[2];
  // The way to this picture against that between its references (of 256), the weight of the first
  // one (of 64), and the vectors from the second to the first, where they are known.
  int distance_scale_ = 128;
  int weight_ = 32;
  const int16_t (*between_)[2] = nullptr;
  // Fixed before the run, as b_intra_calculated is set at its end.
  bool intra_known_ = false;
  // Scored macroblocks for which intra was cheaper, counted for P estimates only.
  int intra_mbs_ = 0;
  Sums intra_;
  Sums inter_;
};

// Expects p0 <= b <= p1. Equal positions mean no reference on that side, and with b equal to both
// only the intra cost is found.
Estimate::Estimate(h264_t* h, h264_frame_t* const* frames, int p0, int p1, int b)
    : h_(h),
      frame_(frames[b]),
      before_(b - p0),
      behind_(p1 - b),
      better_(h->param.analyse.i_subpel_refine > 1) {
  if (before_ > 0) references_[0] = ReferenceOf(frames[p0], 0, before_);
  if (behind_ > 0) {
    references_[1] = ReferenceOf(frames[p1], 1, behind_);
    const int between = p1 - p0;
    // One picture from the first reference, with three between them: (256 + 1) / 3 = 85, and the
    // first one weighs 64 - 21 = 43 of 64, as it is nearer.
    distance_scale_ = (before_ * 256 + between / 2) / between;
    if (h->param.analyse.b_weighted_bipred) weight_ = 64 - (distance_scale_ >> 2);
    // How the reference behind moved against the one before. It is there only if that pair was
    // searched earlier; otherwise DirectCost tries standing still alone.
    between_ = frames[p1]->lowres_mvs[0][between - 1];
    if (between_[0][0] == 0x7fff) between_ = nullptr;
  }
  // Weights have to be ready before the first Search, which reads them. They are found only for
  // prediction from before alone, and only if vectors are still missing.
  if (references_[0].search && behind_ == 0 && h->param.analyse.i_weighted_pred != 0)
    h264_weights_analyse(h, frame_, frames[p0], before_, true);
  intra_known_ = frame_->b_intra_calculated != 0;
}

Estimate::Reference Estimate::ReferenceOf(h264_frame_t* frame, int list, int distance) const {
  int16_t(*const mvs)[2] = frame_->lowres_mvs[list][distance - 1];
  // Macroblock 0 holds the mark. As it is visited last, the mark goes only when the other vectors
  // of the list are in place.
  return {frame, mvs, frame_->lowres_mv_costs[list][distance - 1], mvs[0][0] == 0x7fff};
}

// Predicts from the picture's own samples instead of reconstructed ones, so macroblocks can be
// visited in any order. It reads one row above and one column to the left, so the plane needs a
// border there.
int Estimate::IntraCost(const uint8_t* source, const uint8_t* plane) const {
  constexpr int kAllNeighbours = MB_LEFT | MB_TOP | MB_TOPRIGHT | MB_TOPLEFT;
  alignas(64) uint8_t buffer[FDEC_STRIDE * 10];
  alignas(32) uint8_t edge[36];
  uint8_t* const block = buffer + FDEC_STRIDE + 8;
  const ptrdiff_t stride = frame_->i_stride_lowres;
  // The corner, eight samples above and eight above to the right.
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
    // Predictions overwrite only the block, so the neighbours around it still serve here after the
    // plane mode.
    h_->predict_8x8_filter(block, edge, kAllNeighbours, MB_LEFT | MB_TOP | MB_TOPRIGHT);
    for (int mode = I_PRED_4x4_DDL; mode <= I_PRED_4x4_HU; ++mode) {
      h_->predict_8x8[mode](block, edge);
      offer();
    }
  }
  return cost + kModeCost + kOverhead;
}

// Whole-sample vectors may take the block 4 samples out of the picture, finer ones 12. For column
// 2 of 10 that is -20 to 60 samples, and -112 to 272 in quarter samples. Search and DirectCost
// rely on these limits.
void Estimate::LimitVectors(int x, int y) const {
  h264_mb_t& mb = h_->mb;
  const int position[2] = {x, y};
  const int count[2] = {mb.i_mb_width, mb.i_mb_height};
  for (int i = 0; i < 2; ++i) {
    const int low = -8 * position[i] - 4;
    const int high = 8 * (count[i] - position[i] - 1) + 4;
    mb.mv_limit_fpel[0][i] = static_cast<int16_t>(low);
    mb.mv_limit_fpel[1][i] = static_cast<int16_t>(high);
    mb.mv_min_spel[i] = 4 * (low - 8);
    mb.mv_max_spel[i] = 4 * (high + 8);
  }
}

// Macroblocks come from the last to the first, so those to the right and below have vectors.
int Estimate::Search(const Reference& reference, const uint8_t* source, int x, int y) const {
  const h264_mb_t& mb = h_->mb;
  int16_t(*const mvs)[2] = reference.mvs + x + y * mb.i_mb_stride;
  int16_t mvc[4][2] = {};
  int i_mvc = 0;
  const bool right = x < mb.i_mb_width - 1;
  if (right) h264_copy_mv(mvc[i_mvc++], mvs[1]);
  if (y < mb.i_mb_height - 1) {
    const int16_t(*const below)[2] = mvs + mb.i_mb_stride;
    h264_copy_mv(mvc[i_mvc++], below[0]);
    if (x > 0) h264_copy_mv(mvc[i_mvc++], below[-1]);
    if (right) h264_copy_mv(mvc[i_mvc++], below[1]);
  }

  h264_me_t m = {};
  const ptrdiff_t offset = 8 * (x + y * ptrdiff_t{frame_->i_stride_lowres});
  // Only the first list is weighted.
  const h264_weight_t& weight =
      &reference == references_ ? frame_->weight[0][0] : *h264_weight_none;
  m.i_pixel = PIXEL_8x8;
  m.p_cost_mv = h264_mv_cost(H264_LOOKAHEAD_QP);
  m.weight = &weight;
  m.i_stride = frame_->i_stride_lowres;
  m.p_fenc[0] = source;
  for (int plane = 0; plane < 4; ++plane) m.p_fref[plane] = reference.frame->lowres[plane] + offset;
  m.p_fref_w = weight.weight_fn ? frame_->weighted[0] + offset : m.p_fref[0];
  // With one candidate or none, that vector or zero. With two, the missing third counts as zero in
  // the median.
  for (int i = 0; i < 2; ++i) {
    m.mvp[i] =
        i_mvc <= 1 ? mvc[0][i] : static_cast<int16_t>(Median(mvc[0][i], mvc[1][i], mvc[2][i]));
  }

  constexpr int kStill = 64;
  int cost = COST_MAX;
  // If no motion is expected and the block hardly changed, the search is left out and the vector
  // stays zero. An expected motion leaves the cost at COST_MAX, so the search runs.
  if (h264_pack_mv(m.mvp) == 0) {
    cost = h_->pixf.mbcmp_unaligned[PIXEL_8x8](source, FENC_STRIDE, m.p_fref[0], m.i_stride);
  }
  if (cost >= kStill) {
    h264_me_search(h_, &m, mvc, i_mvc);
    // Takes out the table's price of a zero difference and charges a flat one for a block that
    // moves.
    cost = m.cost - m.p_cost_mv[0] + (h264_pack_mv(m.mv) != 0 ? kModeCost : 0);
  }
  // Kept for the macroblocks to the left and above, which come later, and for other estimates that
  // use the same pair.
  h264_copy_mv(mvs[0], m.mv);
  return cost;
}

// Of the mean of both predictions.
int Estimate::BothCost(const uint8_t* source, ptrdiff_t offset, const int16_t (*mvs)[2]) const {
  alignas(64) uint8_t buffers[3][8 * FENC_STRIDE];
  const ptrdiff_t plane_stride = frame_->i_stride_lowres;
  const uint8_t* blocks[2];
  ptrdiff_t strides[2];
  for (int i = 0; i < 2; ++i) {
    const uint8_t* planes[4];
    for (int plane = 0; plane < 4; ++plane)
      planes[plane] = references_[i].frame->lowres[plane] + offset;
    const int16_t* const mv = mvs[i];
    if (better_) {
      strides[i] = FENC_STRIDE;
      blocks[i] = h_->mc.get_ref(buffers[i], &strides[i], planes, plane_stride, mv[0], mv[1], 8, 8,
                                 h264_weight_none);
    } else {
      strides[i] = plane_stride;
      // Bit 1 of each component selects one of the four half-sample planes, the rest is the whole
      // offset: (6, 2) reads plane 3, one sample to the right. The lowest bit is ignored.
      blocks[i] =
          planes[((mv[0] & 2) >> 1) + (mv[1] & 2)] + (mv[1] >> 2) * plane_stride + (mv[0] >> 2);
    }
  }
  h_->mc.avg[PIXEL_8x8](buffers[2], FENC_STRIDE, blocks[0], strides[0], blocks[1], strides[1],
                        weight_);
  return h_->pixf.mbcmp[PIXEL_8x8](source, FENC_STRIDE, buffers[2], FENC_STRIDE);
}

// As if the macroblock moved like that of the reference behind it, or not at all.
int Estimate::DirectCost(const uint8_t* source, ptrdiff_t offset, int mb) const {
  int16_t mvs[2][2] = {};
  for (int i = 0; between_ && i < 2; ++i) {
    const int whole = between_[mb][i];
    const int first = (whole * distance_scale_ + 128) >> 8;
    const int both[2] = {first, first - whole};
    for (int list = 0; list < 2; ++list) {
      const int clipped = std::clamp(both[list], h_->mb.mv_min_spel[i], h_->mb.mv_max_spel[i]);
      // The coarse estimate has no quarter samples, so odd values lose their lowest bit.
      mvs[list][i] = static_cast<int16_t>(better_ ? clipped : clipped & ~1);
    }
  }
  const int cost = BothCost(source, offset, mvs);
  constexpr int16_t kStill[2][2] = {};
  if (std::memcmp(mvs, kStill, sizeof(mvs)) == 0) return cost;
  return std::min(cost, BothCost(source, offset, kStill));
}

// Offers candidates one after the other, and a later one wins only if it is cheaper. The intra
// cost of the macroblock must be in place before.
void Estimate::CountInter(const uint8_t* source, int x, int y) {
  const int mb = x + y * h_->mb.i_mb_stride;
  const ptrdiff_t offset = 8 * (x + y * ptrdiff_t{frame_->i_stride_lowres});
  LimitVectors(x, y);
  int best = COST_MAX;
  int lists = 0;
  const auto offer = [&](int cost, int used) {
    if (cost >= best) return;
    best = cost;
    lists = used;
  };
  if (behind_ > 0) offer(DirectCost(source, offset, mb), 3);
  for (int list = 0; list < 2; ++list) {
    const Reference& reference = references_[list];
    if (!reference.frame) continue;
    // Costs from an earlier search of this pair are reused.
    if (reference.search) reference.costs[mb] = Search(reference, source, x, y);
    offer(reference.costs[mb], 1 << list);
  }
  if (behind_ > 0) {
    int16_t mvs[2][2];
    for (int list = 0; list < 2; ++list) h264_copy_mv(mvs[list], references_[list].mvs[mb]);
    // Two zero vectors were tried in DirectCost already.
    if (h264_pack_mv(mvs[0]) != 0 || h264_pack_mv(mvs[1]) != 0)
      offer(BothCost(source, offset, mvs) + kModeCost, 3);
  }
  best += kOverhead;
  // The intra cost contains the overhead already, so it is compared after that was added. With a
  // reference behind, intra isn't considered.
  if (behind_ == 0 && frame_->i_intra_cost[mb] < best) {
    best = frame_->i_intra_cost[mb];
    lists = 0;
    intra_mbs_ += IsScored(h_, x, y);
  }
  // Cut to the bits below the lists: a cost of 100 from both references is stored as 100 + 3 *
  // 16384 = 49252. The sums below take the cost uncut.
  frame_->lowres_costs[before_][behind_][mb] =
      static_cast<uint16_t>(std::min(best, H264_LOWRES_COST_MASK) | lists << kLists);
  Count(x, y, best, &inter_, frame_->i_row_satds[before_][behind_]);
}

void Estimate::Macroblock(int x, int y) {
  const uint8_t* const plane = frame_->lowres[0] + 8 * (x + y * ptrdiff_t{frame_->i_stride_lowres});
  alignas(64) uint8_t source[8 * FENC_STRIDE];
  h_->mc.copy[PIXEL_8x8](source, FENC_STRIDE, plane, frame_->i_stride_lowres, 8);
  // Comes before CountInter, which compares with this cost.
  if (!intra_known_) {
    uint16_t& intra = frame_->i_intra_cost[x + y * h_->mb.i_mb_stride];
    intra = static_cast<uint16_t>(std::min(IntraCost(source, plane), H264_LOWRES_COST_MASK));
    Count(x, y, intra, &intra_, frame_->i_row_satds[0][0]);
  }
  if (references_[0].frame) CountInter(source, x, y);
}

void Estimate::Run() {
  const int height = h_->mb.i_mb_height;
  const bool inter = references_[0].frame != nullptr;
  // Count adds to the rows, so they start from zero. Intra rows of an earlier estimate stay, as
  // they aren't counted again.
  if (!intra_known_) std::fill_n(frame_->i_row_satds[0][0], height, 0);
  if (inter) std::fill_n(frame_->i_row_satds[before_][behind_], height, 0);
  // The search reads its settings from h, and they stay changed after the run.
  h_->mb.i_me_method = better_ ? std::min<int>(h_->param.analyse.i_me_method, H264_ME_HEX)
                               : static_cast<int>(H264_ME_DIA);
  h_->mb.i_subpel_refine = better_ ? 4 : 2;
  h_->mb.b_chroma_me = 0;
  // Backwards, as Search takes its candidates from the right and below.
  for (int y = height - 1; y >= 0; --y) {
    for (int x = h_->mb.i_mb_width - 1; x >= 0; --x) Macroblock(x, y);
  }
  if (!intra_known_) {
    // Entry [0][0] is filled along with the first estimate of a frame, whichever references that
    // has.
    frame_->i_cost_est[0][0] = SaturateToInt32(intra_.cost);
    frame_->i_cost_est_aq[0][0] = SaturateToInt32(intra_.cost_aq);
    frame_->b_intra_calculated = 1;
  }
  if (!inter) return;
  if (behind_ == 0) frame_->i_intra_mbs[before_] = intra_mbs_;
  // B pictures are coded more coarsely, and the more so the more of them are wanted.
  const int64_t share = behind_ > 0 ? 120 + h_->param.i_bframe_bias : 100;
  // With a bias of 0, a B cost of 1200 becomes 1000; a higher bias makes B pictures look cheaper
  // still. The weighted sum below isn't scaled.
  frame_->i_cost_est[before_][behind_] = SaturateToInt32(inter_.cost * 100 / share);
  frame_->i_cost_est_aq[before_][behind_] = SaturateToInt32(inter_.cost_aq);
  // They served the search. Those of the picture itself are found with its vectors.
  for (h264_weight_t& weight : frame_->weight[0]) weight = {};
}

}  // namespace

// Passes the full and half-size planes together with the tables of costs, rows and vectors. The
// structure only points to them; the frame keeps its storage.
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
  // A distance of n leaves n - 1 B pictures between.
  lowres.bframes = h->frames.i_distance - 1;
  h264_frame_init_lowres(&h->mc, lowres);
}

// How many macroblocks IsScored accepts, so both must change together: 48 for 10 by 8.
int h264_lowres_scored(const h264_t* h) {
  const int width = h->mb.i_mb_width;
  const int height = h->mb.i_mb_height;
  return width <= 2 || height <= 2 ? width * height : (width - 2) * (height - 2);
}

int h264_slicetype_frame_cost(h264_t* h, h264_frame_t* const* frames, int p0, int p1, int b) {
  // A reference, so that after the run it reads the value just stored.
  const int32_t& cost = frames[b]->i_cost_est[b - p0][p1 - b];
  if (cost < 0) Estimate(h, frames, p0, p1, b).Run();
  return cost;
}

// Applies offsets that changed after the estimate, without a new search: it takes the stored costs
// without their list bits, weights them again and rewrites the rows. The entry must have been
// estimated before. The total is returned only; i_cost_est_aq keeps the old one.
int h264_slicetype_frame_cost_recalculate(const h264_t* h, h264_frame_t* frame, int before,
                                          int behind) {
  const float* const offsets =
      h264_is_b_type(frame->i_type) ? frame->f_qp_offset_aq : frame->f_qp_offset;
  const uint16_t* const costs = frame->lowres_costs[before][behind];
  int32_t* const rows = frame->i_row_satds[before][behind];
  int64_t sum = 0;
  for (int y = 0; y < h->mb.i_mb_height; ++y) {
    rows[y] = 0;
    for (int x = 0; x < h->mb.i_mb_width; ++x) {
      const int mb = x + y * h->mb.i_mb_stride;
      const int cost =
          ((costs[mb] & H264_LOWRES_COST_MASK) * h264_exp2fix8(offsets[mb]) + 128) >> 8;
      rows[y] += cost;
      if (IsScored(h, x, y)) sum += cost;
    }
  }
  return SaturateToInt32(sum);
}

// Returns the cost expected for the slice and leaves it, with its rows, in fdec. Needs the slice
// type and the reference lists to be set.
int h264_rc_analyse_slice(h264_t* h) {
  h264_frame_t* const fenc = h->fenc;
  h264_frame_t* const fdec = h->fdec;
  int before = 0;
  int behind = 0;
  if (h->sh.i_type == SLICE_TYPE_P) {
    before = fenc->i_bframes + 1;
  } else if (h->sh.i_type == SLICE_TYPE_B) {
    // The order count grows by two a picture: 4 between 0 and 8 is two pictures from both.
    before = (fenc->i_poc - h->fref[0][0]->i_poc) / 2;
    behind = (h->fref[1][0]->i_poc - fenc->i_poc) / 2;
  }
  // A picture may have become another than the lookahead thought; what it costs by itself is always
  // known.
  if (before + behind > h->frames.i_distance || fenc->i_cost_est[before][behind] < 0)
    before = behind = 0;
  fdec->i_satd = fenc->i_cost_est_aq[before][behind];
  if (h->param.rc.b_mb_tree && !h->param.rc.b_stat_read) {
    // Before the rows are copied, as this rewrites them. The intra rows are renewed too, since
    // they are copied along.
    fdec->i_satd = h264_slicetype_frame_cost_recalculate(h, fenc, before, behind);
    if (before > 0) h264_slicetype_frame_cost_recalculate(h, fenc, 0, 0);
  }
  for (const auto& [i, j] : {std::pair(0, 0), std::pair(before, behind)})
    std::copy_n(fenc->i_row_satds[i][j], h->mb.i_mb_height, fdec->i_row_satds[i][j]);
  // Has to be set before h264_refresh_cost, which adds to these rows.
  fdec->i_row_satd = fdec->i_row_satds[before][behind];
  // Only with an estimate from a reference: the extra cost is the difference to its inter costs,
  // and after falling back to intra there is none to compare.
  if (h->param.b_intra_refresh && h->sh.i_type == SLICE_TYPE_P && before > 0)
    fdec->i_satd += h264_refresh_cost(h, before);
  return fdec->i_satd;
}

}  // namespace OrvanRTC
