// Refines whole-sample vectors to halves and quarters.
#include <algorithm>
#include <cstddef>
#include <limits>

#include "vp8/encoder/search/motion_search.h"

namespace OrvanRTC {
namespace {

// Doubles as the answer for a vector outside the window, which can then win no strict comparison.
constexpr uint32_t kWorst = std::numeric_limits<uint32_t>::max();

// Keeps the best of the vectors that were tried.
class Refinement {
 public:
  // Keeps references to the caller's best, distortion and sse, so each improvement lands there at
  // once. The vector arrives in whole samples and leaves in eighths.
  Refinement(const vp8_macroblock* x, const vp8_block* b, const vp8_blockd* d, vp8_mv* best,
             vp8_mv reference, int errorperbit, const vp8_variance_fn_set* set,
             const int32_t* const costs[2], int* distortion, uint32_t* sse)
      : set_(*set),
        source_(*b->base_src + b->src),
        source_stride_(b->src_stride),
        frame_(x->xd.pre.y_buffer + d->offset),
        stride_(x->xd.pre.y_stride),
        reference_(reference),
        errorperbit_(errorperbit),
        costs_(costs),
        best_(*best),
        distortion_(*distortion),
        sse_(*sse) {
    best_ = vp8_in_eighths(best_);
    error_ = kWorst;
    // The window still spans all of int16_t here, so the start is scored even if LimitTo would
    // later exclude it. That gives distortion_ and sse_ their first values.
    Try(best_);
  }

  // The error, or the worst one outside the window.
  uint32_t Try(vp8_mv mv) {
    if (mv.row < row_min_ || mv.row > row_max_ || mv.col < col_min_ || mv.col > col_max_) {
      return kWorst;
    }
    uint32_t sse;
    const uint32_t variance = Variance(mv, &sse);
    const uint32_t error =
        variance + static_cast<uint32_t>(vp8_mv_err_cost(mv, reference_, costs_, errorperbit_));
    if (error < error_) {
      error_ = error;
      best_ = mv;
      distortion_ = static_cast<int>(variance);
      sse_ = sse;
    }
    return error;
  }

  // Four neighbours at `distance`, then the diagonal between the better ones.
  void TryAround(vp8_mv center, int distance) {
    // center is a copy, so all five places are measured from one spot although Try may move best_
    // in between.
    const auto at = [&](int rows, int columns) {
      return vp8_mv{static_cast<int16_t>(center.row + rows * distance),
                    static_cast<int16_t>(center.col + columns * distance)};
    };
    const uint32_t left = Try(at(0, -1));
    const uint32_t right = Try(at(0, 1));
    const uint32_t up = Try(at(-1, 0));
    const uint32_t down = Try(at(1, 0));
    // With left 700, right 650, up 900 and down 950 this tries up and right. Ties pick down or
    // right; if that place is outside, Try turns it away.
    Try(at(up < down ? -1 : 1, left < right ? -1 : 1));
  }

  void LimitTo(const vp8_macroblock& x) {
    constexpr int kReach = 2 * kVp8LargestVector;
    // Limits in whole samples become eighths. The second bound keeps the difference from the
    // reference within 2 * kVp8LargestVector, so vp8_mv_err_cost, which halves it, indexes the
    // cost tables no further than kVp8LargestVector.
    col_min_ = std::max(x.mv_col_min * 8, reference_.col - kReach);
    col_max_ = std::min(x.mv_col_max * 8, reference_.col + kReach);
    row_min_ = std::max(x.mv_row_min * 8, reference_.row - kReach);
    row_max_ = std::min(x.mv_row_max * 8, reference_.row + kReach);
  }

  vp8_mv Best() const { return best_; }
  // The cap is the largest int, so the cast cannot turn negative.
  int Error() const { return static_cast<int>(std::min(error_, kWorst >> 1)); }

 private:
  uint32_t Variance(vp8_mv mv, uint32_t* sse) const {
    const uint8_t* const samples =
        frame_ + static_cast<ptrdiff_t>(mv.row >> 3) * stride_ + (mv.col >> 3);
    // Shift and mask agree for negative vectors: -3 is one sample back plus 5 eighths.
    const int x = mv.col & 7, y = mv.row & 7;
    if ((x | y) == 0) return set_.variance(samples, stride_, source_, source_stride_, sse);
    // Each part is 0 or 4 here, and they are not both 0. Sets without half-sample kernels hold
    // null and fall through to the general sub-pixel kernel.
    if (set_.halfpix_h && ((x | y) & 3) == 0) {
      const vp8_variance_fn half = y == 0   ? set_.halfpix_h
                                   : x == 0 ? set_.halfpix_v
                                            : set_.halfpix_hv;
      return half(samples, stride_, source_, source_stride_, sse);
    }
    return set_.sub_pixel_variance(samples, stride_, x, y, source_, source_stride_, sse);
  }

  const vp8_variance_fn_set& set_;
  const uint8_t* const source_;
  const int source_stride_;
  const uint8_t* const frame_;
  const int stride_;
  const vp8_mv reference_;
  const int errorperbit_;
  const int32_t* const* const costs_;
  // The quarter and half steps leave these open; they move at most 6 and 4 eighths from the start
  // on each axis.
  int col_min_ = INT16_MIN, col_max_ = INT16_MAX, row_min_ = INT16_MIN, row_max_ = INT16_MAX;
  vp8_mv& best_;
  int& distortion_;
  uint32_t& sse_;
  uint32_t error_;
};

}  // namespace

int vp8_iterative_sub_pixel_step(vp8_macroblock* x, const vp8_block* b, const vp8_blockd* d,
                                 vp8_mv* best, vp8_mv reference, int errorperbit,
                                 const vp8_variance_fn_set* set, const int32_t* const costs[2],
                                 int* distortion, uint32_t* sse) {
  constexpr int kPasses = 3;
  Refinement refinement(x, b, d, best, reference, errorperbit, set, costs, distortion, sse);
  refinement.LimitTo(*x);
  // Half samples first, then quarters, up to three rounds each, so a vector travels at most 3 * 4
  // + 3 * 2 = 18 eighths on an axis.
  for (const int distance : {4, 2}) {
    for (int i = 0; i < kPasses; ++i) {
      const vp8_mv center = refinement.Best();
      refinement.TryAround(center, distance);
      // An unmoved center would try the same five places again, so the next distance takes over.
      if (refinement.Best() == center) break;
    }
  }
  return refinement.Error();
}

int vp8_quarter_pixel_step(vp8_macroblock* x, const vp8_block* b, const vp8_blockd* d, vp8_mv* best,
                           vp8_mv reference, int errorperbit, const vp8_variance_fn_set* set,
                           const int32_t* const costs[2], int* distortion, uint32_t* sse) {
  Refinement refinement(x, b, d, best, reference, errorperbit, set, costs, distortion, sse);
  refinement.TryAround(refinement.Best(), 4);
  refinement.TryAround(refinement.Best(), 2);
  return refinement.Error();
}

int vp8_half_pixel_step(vp8_macroblock* x, const vp8_block* b, const vp8_blockd* d, vp8_mv* best,
                        vp8_mv reference, int errorperbit, const vp8_variance_fn_set* set,
                        const int32_t* const costs[2], int* distortion, uint32_t* sse) {
  Refinement refinement(x, b, d, best, reference, errorperbit, set, costs, distortion, sse);
  refinement.TryAround(refinement.Best(), 4);
  return refinement.Error();
}

// Only converts the unit, so the vector comes back in eighths as it does from the other steps;
// distortion and sse stay untouched.
int vp8_skip_fractional_step(vp8_macroblock* /*x*/, const vp8_block* /*b*/, const vp8_blockd* /*d*/,
                             vp8_mv* best, vp8_mv /*reference*/, int /*errorperbit*/,
                             const vp8_variance_fn_set* /*set*/, const int32_t* const /*costs*/[2],
                             int* /*distortion*/, uint32_t* /*sse*/) {
  *best = vp8_in_eighths(*best);
  return 0;
}

}  // namespace OrvanRTC
