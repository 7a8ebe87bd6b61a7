// Searches that look at every place of a window. Sums of samples rule out most of them.
#include <algorithm>
#include <vector>

#include "h264_encoder/analysis/me_search.h"

namespace OrvanRTC {
namespace {

constexpr int kWidestWindow = 2 * 1024 + 1;  // both ways from the start

// The columns of a row at which the block may fit. Samples differ at least as much as their sums
// do.
class Columns {
 public:
  Columns(const h264_t* h, const h264_me_t& m, const uint16_t* cost_x, int first, int last)
      : m_(m), first_(first), count_(last + 1 - first) {
    for (int i = 0; i < count_; ++i) costs_[i] = cost_x[4 * (first + i)];
    if (!m.integral) return;
    alignas(16) constexpr uint8_t kBlack[16] = {};
    const bool small = m.i_pixel > PIXEL_8x8;
    const int side = small ? 4 : 8;
    int n = 0;
    for (int y = 0; y < h264_pixel_height[m.i_pixel]; y += side) {
      for (int x = 0; x < h264_pixel_width[m.i_pixel]; x += side)
        sums_[n++] = h->pixf.sad[small ? PIXEL_4x4 : PIXEL_8x8](m.p_fenc[0] + x + y * FENC_STRIDE,
                                                                FENC_STRIDE, kBlack, 0);
    }
    // Two sums lie side by side or above each other.
    const bool wide = m.i_pixel == PIXEL_16x8 || m.i_pixel == PIXEL_8x4;
    step_ = wide ? side : side * m.i_stride;
    find_ = h->pixf.ads[m.i_pixel];
  }

  // Those that may cost less than the threshold, without the row's share in the cost of the vector.
  const int16_t* Find(int y, int threshold, int* found) {
    if (find_ && threshold <= UINT16_MAX) {
      *found = find_(sums_, m_.integral + first_ + y * ptrdiff_t{m_.i_stride}, step_, costs_,
                     columns_, count_, threshold);
    } else {
      *found = 0;
      for (int i = 0; i < count_; ++i) {
        if (costs_[i] < threshold) columns_[(*found)++] = static_cast<int16_t>(i);
      }
    }
    for (int i = 0; i < *found; ++i) columns_[i] = static_cast<int16_t>(columns_[i] + first_);
    return columns_;
  }

 private:
  const h264_me_t& m_;
  const int first_;
  const int count_;
  int32_t sums_[4] = {};
  int step_ = 0;
  h264_ads_t find_ = nullptr;
  uint16_t costs_[kWidestWindow + 7];  // read in groups of 8
  int16_t columns_[kWidestWindow];
};

}  // namespace

void MotionSearch::Exhaustive() {
  const int range = h_->param.analyse.i_me_range;
  const Vector from = ClipFull({best_.x - range, best_.y - range});
  const Vector to = ClipFull({best_.x + range, best_.y + range});
  Columns columns(h_, *m_, cost_x_, from.x, to.x);
  for (int y = from.y; y <= to.y; ++y) {
    int found;
    const int16_t* const x = columns.Find(y, cost_ - cost_y_[4 * y], &found);
    int i = 0;
    for (; i + 3 <= found; i += 3) {
      const Vector places[3] = {{x[i], y}, {x[i + 1], y}, {x[i + 2], y}};
      TryThree(kZero, places);
    }
    for (; i < found; ++i) TryFull({x[i], y});
  }
}

// Sums of differences find the candidates, and transformed differences the best of them.
void MotionSearch::ExhaustiveByTransform() {
  struct Candidate {
    Vector full;
    int cost;
  };
  const int range = h_->param.analyse.i_me_range;
  const int eighths = range <= 16 ? 10 : range <= 24 ? 11 : 12;
  const auto rough = [this](Vector full) {
    return h_->pixf.sad[m_->i_pixel](m_->p_fenc[0], FENC_STRIDE, At(full), m_->i_stride) +
           VectorCost(ToQuarter(full));
  };
  const Vector from = ClipFull({best_.x - range, best_.y - range});
  const Vector to = ClipFull({best_.x + range, best_.y + range});
  Columns columns(h_, *m_, cost_x_, from.x, to.x);
  int best = rough(best_);
  std::vector<Candidate> candidates;
  for (int y = from.y; y <= to.y; ++y) {
    const int row_cost = cost_y_[4 * y];
    int found;
    const int16_t* const x = columns.Find(y, (best - row_cost) * 17 >> 4, &found);
    for (int i = 0; i < found; ++i) {
      const int cost = rough({x[i], y});
      if (cost - row_cost >= (best - row_cost) * eighths >> 3) continue;
      candidates.push_back({{x[i], y}, cost});
      best = std::min(best, cost);
    }
  }
  // The closer to the best, the sooner one of them is better in the end.
  const size_t most = range / 2;
  int threshold = best * eighths >> 3;
  while (candidates.size() > 2 * most && threshold > best) {
    threshold = (threshold + best) >> 1;
    std::erase_if(candidates, [threshold](const Candidate& c) { return c.cost > threshold; });
  }
  if (candidates.size() > most) {
    std::stable_sort(candidates.begin(), candidates.end(),
                     [](const Candidate& a, const Candidate& b) { return a.cost < b.cost; });
    candidates.resize(most);
  }
  for (const Candidate& candidate : candidates) TryFull(candidate.full);
}

}  // namespace OrvanRTC
