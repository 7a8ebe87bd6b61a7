// Vectors by measured cost.
#include <algorithm>

#include "h264_encoder/analysis/me.h"
#include "h264_encoder/analysis/partition.h"
#include "h264_encoder/macroblock/prediction.h"
#include "h264_encoder/measure/rd_cost.h"

namespace OrvanRTC {
namespace {

// Two quarter samples around; the first two again at the end.
constexpr int8_t kHexagon[8][2] = {{-1, -2}, {-2, 0}, {-1, 2},  {1, 2},
                                   {2, 0},   {1, -2}, {-1, -2}, {-2, 0}};
// The straight neighbours stand before the diagonal ones. Try takes only what costs strictly less,
// so a straight step wins a tie.
constexpr int8_t kSquare[8][2] = {{0, -1},  {0, 1},  {-1, 0}, {1, 0},
                                  {-1, -1}, {-1, 1}, {1, -1}, {1, 1}};

class Refinement {
 public:
  Refinement(h264_t* h, h264_me_t* m, int lambda2, int block, int list)
      : h_(h), m_(m), lambda2_(lambda2), block_(block), list_(list) {}

  void Run();

 private:
  // Whether the vector may be worth a measurement, and whether it is the best now.
  bool ComesClose(int x, int y);
  bool Try(int x, int y);
  // With 3 steps of room a hexagon moves by at most 2 and the square after it by at most 1, so
  // their candidates need no range test of their own.
  bool NearEdge(int steps) const {
    const h264_mb_t& mb = h_->mb;
    return y_ < mb.mv_min_spel[1] + steps || y_ > mb.mv_max_spel[1] - steps ||
           x_ < mb.mv_min_spel[0] + steps || x_ > mb.mv_max_spel[0] - steps;
  }
  uint64_t Measure() const {
    if (m_->i_pixel == PIXEL_16x16) return static_cast<uint64_t>(h264_rd_cost_mb(h_, lambda2_));
    if (m_->i_pixel <= PIXEL_8x8) return h264_rd_cost_part(h_, lambda2_, block_ / 4, m_->i_pixel);
    return h264_rd_cost_subpart(h_, lambda2_, block_, m_->i_pixel);
  }
  uint8_t* Fdec(int plane) const {
    const int x = 4 * h264_block_x[block_] >> (plane ? h_->mb.chroma_h_shift : 0);
    const int y = 4 * h264_block_y[block_] >> (plane ? h_->mb.chroma_v_shift : 0);
    return h_->mb.pic.p_fdec[plane] + y * FDEC_STRIDE + x;
  }

  h264_t* const h_;
  h264_me_t* const m_;
  const int lambda2_;
  const int block_;
  const int list_;
  int x_ = 0, y_ = 0;
  uint64_t cost_ = COST_MAX64;
  int estimate_ = COST_MAX;  // the best so far
  int avoid_x_ = 0, avoid_y_ = 0;
};

// Leaves the luma prediction of this vector in fdec for Measure, so each call replaces that of the
// candidate before. The lowest estimate is updated first, so a new lowest passes; others may
// exceed it by a sixteenth: with 1600 the limit is 1700.
bool Refinement::ComesClose(int x, int y) {
  const int width = h264_pixel_width[m_->i_pixel];
  const int height = h264_pixel_height[m_->i_pixel];
  uint8_t* const fdec = Fdec(0);
  h_->mc.mc_luma(fdec, FDEC_STRIDE, m_->p_fref, m_->i_stride, x, y, width, height, m_->weight);
  const int estimate = h_->pixf.mbcmp[m_->i_pixel](m_->p_fenc[0], FENC_STRIDE, fdec, FDEC_STRIDE) +
                       m_->p_cost_mv[x - m_->mvp[0]] + m_->p_cost_mv[y - m_->mvp[1]];
  estimate_ = std::min(estimate_, estimate);
  return estimate <= estimate_ + (estimate_ >> 4);
}

bool Refinement::Try(int x, int y) {
  if (!ComesClose(x, y)) return false;
  const int16_t mv[2] = {static_cast<int16_t>(x), static_cast<int16_t>(y)};
  // Only the entry of the first 4x4 block follows the trials; Run writes the whole block at the
  // end.
  h264_mb_cache_mv(h_, PIXEL_4x4, block_, list_, mv);
  if (m_->i_pixel <= PIXEL_8x8 || h_->mb.i_chroma_format == CHROMA_444)
    h264_me_predict_chroma(h_, *m_, x, y, Fdec(1), Fdec(2), FDEC_STRIDE);
  const uint64_t cost = Measure();
  if (cost >= cost_) return false;
  cost_ = cost;
  x_ = x;
  y_ = y;
  return true;
}

void Refinement::Run() {
  h264_mb_t& mb = h_->mb;
  // The first half may have moved since.
  if (m_->i_pixel != PIXEL_16x16 && block_ != 0)
    h264_mb_predict_mv(h_, list_, block_, h264_pixel_width[m_->i_pixel] / 4, m_->mvp);
  mb.b_skip_mc = 1;
  x_ = m_->mv[0];
  y_ = m_->mv[1];
  if (m_->i_pixel == PIXEL_16x16) {
    // It has been measured.
    cost_ = static_cast<uint64_t>(m_->cost);
    // Called only to set the estimate that later candidates are held to; the answer does not
    // matter, as the cost is known.
    ComesClose(x_, y_);
  } else {
    Try(x_, y_);
  }

  const int mvp_x = m_->mvp[0];
  const int mvp_y = m_->mvp[1];
  avoid_x_ = mvp_x;
  avoid_y_ = mvp_y;
  if ((mvp_x != x_ || mvp_y != y_) && mvp_x >= mb.mv_min_spel[0] && mvp_x <= mb.mv_max_spel[0] &&
      mvp_y >= mb.mv_min_spel[1] && mvp_y <= mb.mv_max_spel[1] && Try(mvp_x, mvp_y)) {
    // The prediction is the centre now, so the start, which m_->mv still holds, is the place that
    // could be met again.
    avoid_x_ = m_->mv[0];
    avoid_y_ = m_->mv[1];
  }
  if (!NearEdge(3)) {
    // From a hexagon on to the half of the next that the last one did not cover.
    int direction = -1;
    // The centre is copied first, since Try moves x_ and y_ when it succeeds. The last success is
    // the best, as each had to beat those before it.
    const auto try_around = [&](const int8_t(*offsets)[2], int count) {
      const int x = x_;
      const int y = y_;
      int found = -1;
      for (int i = 0; i < count; ++i) {
        const int to_x = x + offsets[i][0];
        const int to_y = y + offsets[i][1];
        if (to_x == avoid_x_ && to_y == avoid_y_) continue;
        if (Try(to_x, to_y)) found = i;
      }
      return found;
    };
    direction = try_around(kHexagon + 1, 6);
    for (int i = 1; direction >= 0 && i < 10 && !NearEdge(3); ++i) {
      // Entry direction + 1 was the last move, so these three are that move and its two
      // neighbours. After {2, 0}, found as 3, they are {1, 2}, {2, 0} and {1, -2}. If {1, 2} wins,
      // (3 + 0 + 5) % 6 = 2 puts it in the middle of the next three.
      const int turn = try_around(kHexagon + direction, 3);
      if (turn < 0) break;
      direction = (direction + turn + 5) % 6;
    }
    try_around(kSquare, 8);
  }
  m_->mv[0] = static_cast<int16_t>(x_);
  m_->mv[1] = static_cast<int16_t>(y_);
  m_->cost = static_cast<int32_t>(std::min<uint64_t>(cost_, COST_MAX));
  h264_mb_cache_mv(h_, m_->i_pixel, block_, list_, m_->mv);
  h264_mb_cache_mvd(h_, m_->i_pixel, block_, list_, m_->mv, m_->mvp);
  mb.b_skip_mc = 0;
}

}  // namespace

// For a 16x16 block m->cost must already be the measured cost of m->mv; for other sizes the start
// is measured here. The block is the index of its first 4x4 block.
void h264_me_refine_qpel_rd(h264_t* h, h264_me_t* m, int lambda2, int block, int list) {
  Refinement(h, m, lambda2, block, list).Run();
}

}  // namespace OrvanRTC
