/*
 * Walks the waiting pictures from the last one back, adds up for each macroblock what later
 * pictures take over from it, and turns the sum into a lower quantiser offset. Tree::Run cuts the
 * sequence at the pictures that are no B pictures. PropagateGroup treats one such stretch: it asks
 * for the cost estimates and then calls Propagate, which adds to i_propagate_cost of the
 * references. A picture may be propagated only after those that refer to it, since its own sum is
 * passed on too. Finish reads the sum and writes f_qp_offset.
 */
#include "h264_encoder/analysis/mb_tree.h"

#include <algorithm>
#include <cmath>

#include "h264_encoder/analysis/adaptive_quant.h"
#include "h264_encoder/analysis/lowres.h"
#include "h264_encoder/analysis/slice_types.h"

namespace OrvanRTC {
namespace {

// Propagate stores amounts halved and Finish doubles them, so the 16-bit sums reach twice as far.
// With equal durations the factor in Finish is 256 / 0.5 = 512, and a stored 100 becomes (100 *
// 512 + 128) >> 8 = 200.
constexpr float kPrecision = 0.5f;  // cost of one unit in i_propagate_cost
// Propagate keeps one row of amounts on the stack by this size, so no picture may be wider.
constexpr int kWidestRow = 1024;    // macroblocks

class Tree {
 public:
  Tree(h264_t* h, h264_frame_t* const* frames, int last) : h_(h), frames_(frames) {
    float sum = 0;
    for (int i = 0; i <= last; ++i) sum += frames[i]->f_duration;
    // B pictures at the end count here, although Run leaves them out afterwards.
    average_duration_ = sum / static_cast<float>(last + 1);
  }

  void Run(int last, bool b_intra);

 private:
  int Cost(int p0, int p1, int b) const {
    return h264_slicetype_frame_cost(h_, frames_, p0, p1, b);
  }
  void Clear(int i) const { std::fill_n(frames_[i]->i_propagate_cost, h_->mb.i_mb_count, 0); }
  void ExchangeWithFirst(int i) const {
    uint16_t* const costs = frames_[i]->i_propagate_cost;
    std::swap_ranges(costs, costs + h_->mb.i_mb_count, frames_[0]->i_propagate_cost);
  }
  bool Pyramid(int bframes) const { return h_->param.i_bframe_pyramid && bframes > 1; }
  // What frames[b] and all that inherits from it take over from its references.
  void Propagate(int p0, int p1, int b, bool referenced) const;
  // All pictures between two that are no B pictures, then the second one.
  void PropagateGroup(int first, int last) const;
  // Distance to the reference, or 0 for none.
  void Finish(h264_frame_t* frame, int distance) const;

  h264_t* const h_;
  h264_frame_t* const* const frames_;
  float average_duration_;
};

void Tree::Propagate(int p0, int p1, int b, bool referenced) const {
  const h264_mb_size_t size = {h_->mb.i_mb_width, h_->mb.i_mb_height, h_->mb.i_mb_stride};
  h264_frame_t* const frame = frames_[b];
  // Place of b between its references, in 1/256. With p0 0, p1 4 and b 1 it is (256 + 2) / 4 = 64,
  // which gives the nearer p0 a weight of 64 - 16 = 48 and leaves 16 for p1.
  const int scale = ((b - p0) * 256 + (p1 - p0) / 2) / (p1 - p0);
  const int weight = h_->param.analyse.b_weighted_bipred ? 64 - (scale >> 2) : 32;
  const float fps_factor = h264_clip_duration(h_, frame->f_duration) /
                           (h264_clip_duration(h_, average_duration_) * 256) * kPrecision;
  const uint16_t* const costs = frame->lowres_costs[b - p0][p1 - b];
  // A picture that nobody refers to passes on only what it is itself.
  if (!referenced) std::fill_n(frame->i_propagate_cost, size.width, 0);
  alignas(64) int16_t amounts[kWidestRow + 16];
  for (int y = 0; y < size.height; ++y) {
    const int row = y * size.stride;
    // Where nobody refers to the picture, the cleared row 0 serves for every row.
    h_->mc.mbtree_propagate_cost(amounts, frame->i_propagate_cost + (referenced ? row : 0),
                                 frame->i_intra_cost + row, costs + row,
                                 frame->i_inv_qscale_factor + row, &fps_factor, size.width);
    h_->mc.mbtree_propagate_list(&size, frames_[p0]->i_propagate_cost,
                                 frame->lowres_mvs[0][b - p0 - 1] + row, amounts, costs + row,
                                 weight, y, size.width, 0);
    // A P picture has no second reference, and p1 - b - 1 would be -1 as an index.
    if (b == p1) continue;
    h_->mc.mbtree_propagate_list(&size, frames_[p1]->i_propagate_cost,
                                 frame->lowres_mvs[1][p1 - b - 1] + row, amounts, costs + row,
                                 64 - weight, y, size.width, 1);
  }
  // The plan of the buffer asks what all of them are going to take.
  if (h_->param.rc.i_vbv_buffer_size && h_->param.rc.i_lookahead && referenced)
    Finish(frame, b == p1 ? b - p0 : 0);
}

void Tree::PropagateGroup(int first, int last) const {
  Cost(first, last, last);
  // Must come before anything in this group adds to first. The sum of last is complete by now and
  // must be left alone.
  Clear(first);
  const int bframes = last - first - 1;
  if (Pyramid(bframes)) {
    const int middle = first + h264_middle_bframe(bframes);
    Cost(first, last, middle);
    Clear(middle);
    for (int i = last - 1; i > first; --i) {
      if (i == middle) continue;
      // With first 0, last 4 and middle 2, picture 1 goes by 0 and 2, and picture 3 by 2 and 4.
      const int p0 = i > middle ? middle : first;
      const int p1 = i < middle ? middle : last;
      Cost(p0, p1, i);
      Propagate(p0, p1, i, false);
    }
    // Only now has the middle received its share from the others. The last picture follows after
    // it, since the middle adds to that one as well.
    Propagate(first, last, middle, true);
  } else {
    for (int i = last - 1; i > first; --i) {
      Cost(first, last, i);
      Propagate(first, last, i, false);
    }
  }
  Propagate(first, last, last, true);
}

void Tree::Finish(h264_frame_t* frame, int distance) const {
  const int fps_factor =
      static_cast<int>(std::round(h264_clip_duration(h_, average_duration_) /
                                  h264_clip_duration(h_, frame->f_duration) * 256 / kPrecision));
  // A qcompress of 0.6 gives 2: a macroblock that passes on as much as it costs itself has log2(2)
  // = 1 and gets a quantiser lower by 2. With 1, only the adaptive offset remains.
  const float strength = 5 * (1 - h_->param.rc.f_qcompress);
  float weight_delta = 0;
  if (distance > 0 && frame->f_weighted_cost_delta[distance - 1] > 0)
    weight_delta = 1 - frame->f_weighted_cost_delta[distance - 1];
  for (int mb = 0; mb < h_->mb.i_mb_count; ++mb) {
    const int intra = (frame->i_intra_cost[mb] * frame->i_inv_qscale_factor[mb] + 128) >> 8;
    // There is no logarithm of 0; such a macroblock keeps the offset it had.
    if (intra == 0) continue;
    const int inherited = (frame->i_propagate_cost[mb] * fps_factor + 128) >> 8;
    const float ratio = h264_log2(static_cast<uint32_t>(intra + inherited)) -
                        h264_log2(static_cast<uint32_t>(intra)) + weight_delta;
    frame->f_qp_offset[mb] = frame->f_qp_offset_aq[mb] - strength * ratio;
  }
}

void Tree::Run(int last, bool b_intra) {
  const int stop = b_intra ? 0 : 1;
  if (b_intra) Cost(0, 0, 0);
  while (last > 0 && h264_is_b_type(frames_[last]->i_type)) --last;
  if (last < stop) return;
  // Without pictures that wait, each one hands what it inherited over to the next, as if time ran
  // backwards.
  const bool backwards = h_->param.rc.i_lookahead == 0;
  if (backwards) {
    if (b_intra) {
      Clear(0);
      std::copy_n(frames_[0]->f_qp_offset_aq, h_->mb.i_mb_count, frames_[0]->f_qp_offset);
      return;
    }
    // The sum that frames[0] had gathered moves to frames[last], to be propagated from there. The
    // second exchange brings the new sum into frames[last], where Finish reads it.
    ExchangeWithFirst(last);
    Clear(0);
  } else {
    Clear(last);
  }

  int bframes = 0;
  while (last > stop) {
    int first = last - 1;
    while (first > 0 && h264_is_b_type(frames_[first]->i_type)) --first;
    // bframes keeps the count of the group behind last, which the end of Run needs.
    if (first < stop) break;
    bframes = last - first - 1;
    PropagateGroup(first, last);
    last = first;
  }
  if (backwards) {
    Cost(0, last, last);
    Propagate(0, last, last, true);
    ExchangeWithFirst(last);
  }
  Finish(frames_[last], last);
  // With a buffer and a lookahead, Propagate has already finished this picture.
  if (Pyramid(bframes) && !h_->param.rc.i_vbv_buffer_size)
    Finish(frames_[last + h264_middle_bframe(bframes)], 0);
}

}  // namespace

void h264_macroblock_tree(h264_t* h, h264_frame_t* const* frames, int last, bool b_intra) {
  Tree(h, frames, last).Run(last, b_intra);
}

}  // namespace OrvanRTC
