// Plain forms of the loop filter's edges.
#include <algorithm>
#include <cstdlib>

#include "vp8/kernels/variants.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// Smooths the samples on both sides of a block edge in place, one line across the edge at a time.
// FilterEdge and SimpleEdge walk along the edge and make a Line for each position, which shows the
// stored bytes as numbers from -128 to 127. The filter functions first compare the differences on
// that line with the limits and leave it alone if one is exceeded. Otherwise they derive a change
// from p1, p0, q0 and q1 and write it through Approach. The functions at the end choose the edges
// of a macroblock and are entered in the kernel table.
int Saturate(int value) { return std::clamp(value, -128, 127); }

// The samples across an edge, p0 before it and q0 behind it, as signed numbers.
class Line {
 public:
  Line(uint8_t* q0, ptrdiff_t step) : q0_(q0), step_(step) {}

  // Reads memory anew at each call, so after Approach it returns the changed sample. A stored 128
  // reads as 0, a stored 0 as -128.
  int p(int i) const { return q0_[-(i + 1) * step_] - 128; }
  int q(int i) const { return q0_[i * step_] - 128; }

  // Moves the samples i steps away from the edge towards each other.
  void Approach(int i, int p_change, int q_change) {
    // Saturating before 128 is added back keeps the result within a byte: 120 + 15 becomes 127 and
    // is stored as 255 instead of wrapping to 7.
    const int new_p = Saturate(p(i) + p_change);
    const int new_q = Saturate(q(i) - q_change);
    q0_[-(i + 1) * step_] = static_cast<uint8_t>(new_p + 128);
    q0_[i * step_] = static_cast<uint8_t>(new_q + 128);
  }

  bool WithinEdgeLimit(int limit) const {
    // The half is rounded down: with p0 = 10, q0 = 20, p1 = 8 and q1 = 23 the sum is 20 + 7 = 27,
    // which still passes a limit of 27.
    return std::abs(p(0) - q(0)) * 2 + std::abs(p(1) - q(1)) / 2 <= limit;
  }
  bool WithinInteriorLimit(int limit) const {
    // Reaches p(3) and q(3), so four samples on each side of the edge must be readable.
    for (int i = 0; i < 3; ++i) {
      if (std::abs(p(i + 1) - p(i)) > limit || std::abs(q(i + 1) - q(i)) > limit) return false;
    }
    return true;
  }
  bool HasHighVariance(int threshold) const {
    return std::abs(p(1) - p(0)) > threshold || std::abs(q(1) - q(0)) > threshold;
  }

 private:
  uint8_t* q0_;
  ptrdiff_t step_;
};

// Returns the change of q0.
int ApproachInner(Line* line, int filter) {
  // The different roundings keep both sides from moving when one step is enough: a filter of 4
  // changes q0 by 1 and p0 by 0, a filter of 5 changes both by 1. The results lie in -16 to 15.
  const int q_change = Saturate(filter + 4) >> 3;
  line->Approach(0, Saturate(filter + 3) >> 3, q_change);
  return q_change;
}

void FilterSimple(Line line, int edge_limit) {
  if (!line.WithinEdgeLimit(edge_limit)) return;
  // The outer difference is saturated on its own first. With 200 for it and -20 for q0 - p0 the
  // filter is 127 - 60 = 67, not 127.
  const int filter = Saturate(Saturate(line.p(1) - line.q(1)) + 3 * (line.q(0) - line.p(0)));
  ApproachInner(&line, filter);
}

void FilterInner(Line line, int edge_limit, int interior_limit, int threshold) {
  if (!line.WithinEdgeLimit(edge_limit) || !line.WithinInteriorLimit(interior_limit)) return;
  // Must be taken before ApproachInner, which changes the p0 and q0 it depends on.
  const bool high_variance = line.HasHighVariance(threshold);
  const int outer = high_variance ? Saturate(line.p(1) - line.q(1)) : 0;
  const int change = ApproachInner(&line, Saturate(outer + 3 * (line.q(0) - line.p(0))));
  // Half of the change of q0, rounded up, goes to the second samples: 3 gives 2, -3 gives -1.
  if (!high_variance) line.Approach(1, (change + 1) >> 1, (change + 1) >> 1);
}

void FilterMacroblock(Line line, int edge_limit, int interior_limit, int threshold) {
  if (!line.WithinEdgeLimit(edge_limit) || !line.WithinInteriorLimit(interior_limit)) return;
  const int filter = Saturate(Saturate(line.p(1) - line.q(1)) + 3 * (line.q(0) - line.p(0)));
  if (line.HasHighVariance(threshold)) {
    ApproachInner(&line, filter);
    return;
  }
  for (int i = 0; i < 3; ++i) {
    // Weights 27, 18 and 9 from the edge outwards: a filter of 64 gives changes of 13, 9 and 4.
    const int change = Saturate((9 * (3 - i) * filter + 63) >> 7);
    line.Approach(i, change, change);
  }
}

// `along` leads from line to line, `across` from sample to sample of one.
template <void (*filter)(Line, int, int, int)>
void FilterEdge(uint8_t* q0, ptrdiff_t across, ptrdiff_t along, int lines,
                const uint8_t* edge_limit, const vp8_loop_filter_info* limits) {
  for (int i = 0; i < lines; ++i) {
    // Only the first byte of each limit array counts here.
    filter(Line(q0 + i * along, across), edge_limit[0], limits->lim[0], limits->hev_thr[0]);
  }
}

void LeftEdge(uint8_t* y, uint8_t* u, uint8_t* v, int y_stride, int uv_stride,
              const vp8_loop_filter_info* limits) {
  FilterEdge<FilterMacroblock>(y, 1, y_stride, 16, limits->mblim, limits);
  // U and V are tested separately, so either may be null; luma is required.
  if (u) FilterEdge<FilterMacroblock>(u, 1, uv_stride, 8, limits->mblim, limits);
  if (v) FilterEdge<FilterMacroblock>(v, 1, uv_stride, 8, limits->mblim, limits);
}

void TopEdge(uint8_t* y, uint8_t* u, uint8_t* v, int y_stride, int uv_stride,
             const vp8_loop_filter_info* limits) {
  FilterEdge<FilterMacroblock>(y, y_stride, 1, 16, limits->mblim, limits);
  if (u) FilterEdge<FilterMacroblock>(u, uv_stride, 1, 8, limits->mblim, limits);
  if (v) FilterEdge<FilterMacroblock>(v, uv_stride, 1, 8, limits->mblim, limits);
}

void InnerVerticalEdges(uint8_t* y, uint8_t* u, uint8_t* v, int y_stride, int uv_stride,
                        const vp8_loop_filter_info* limits) {
  // Left to right matters: the edge at 4 may change samples 2 to 5, and the edge at 8 reads from
  // sample 4 on.
  for (int x = 4; x < 16; x += 4) {
    FilterEdge<FilterInner>(y + x, 1, y_stride, 16, limits->blim, limits);
  }
  if (u) FilterEdge<FilterInner>(u + 4, 1, uv_stride, 8, limits->blim, limits);
  if (v) FilterEdge<FilterInner>(v + 4, 1, uv_stride, 8, limits->blim, limits);
}

void InnerHorizontalEdges(uint8_t* y, uint8_t* u, uint8_t* v, int y_stride, int uv_stride,
                          const vp8_loop_filter_info* limits) {
  for (int row = 4; row < 16; row += 4) {
    FilterEdge<FilterInner>(y + row * y_stride, y_stride, 1, 16, limits->blim, limits);
  }
  if (u) FilterEdge<FilterInner>(u + 4 * uv_stride, uv_stride, 1, 8, limits->blim, limits);
  if (v) FilterEdge<FilterInner>(v + 4 * uv_stride, uv_stride, 1, 8, limits->blim, limits);
}

void SimpleEdge(uint8_t* q0, ptrdiff_t across, ptrdiff_t along, const uint8_t* limit) {
  for (int i = 0; i < 16; ++i) FilterSimple(Line(q0 + i * along, across), limit[0]);
}

void SimpleLeftEdge(uint8_t* y, int stride, const uint8_t* limit) {
  SimpleEdge(y, 1, stride, limit);
}
void SimpleTopEdge(uint8_t* y, int stride, const uint8_t* limit) {
  SimpleEdge(y, stride, 1, limit);
}
void SimpleInnerVerticalEdges(uint8_t* y, int stride, const uint8_t* limit) {
  for (int x = 4; x < 16; x += 4) SimpleEdge(y + x, 1, stride, limit);
}
void SimpleInnerHorizontalEdges(uint8_t* y, int stride, const uint8_t* limit) {
  for (int row = 4; row < 16; row += 4) SimpleEdge(y + row * stride, stride, 1, limit);
}

}  // namespace

// Sets the same eight entries as vp8_init_loop_filters_sse2, so on one table the later call wins.
void vp8_init_loop_filters(vp8_kernel_table* table) {
  table->loop_filter_mbv = LeftEdge;
  table->loop_filter_bv = InnerVerticalEdges;
  table->loop_filter_mbh = TopEdge;
  table->loop_filter_bh = InnerHorizontalEdges;
  table->loop_filter_simple_mbv = SimpleLeftEdge;
  table->loop_filter_simple_bv = SimpleInnerVerticalEdges;
  table->loop_filter_simple_mbh = SimpleTopEdge;
  table->loop_filter_simple_bh = SimpleInnerHorizontalEdges;
}

}  // namespace OrvanRTC
