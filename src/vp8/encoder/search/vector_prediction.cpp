/*
 * Guesses where the vector search of a macroblock should start. Neighbours in the current and the
 * last frame are ranked once by how closely their samples match the source. Predict then takes the
 * vector of the best ranked neighbour with the wanted reference, or a median if there is none. The
 * ranking is reused for further references, and both methods have to number the neighbours in the
 * same order.
 */
#include "vp8/encoder/search/vector_prediction.h"

#include <algorithm>
#include <cstddef>
#include <limits>
#include <numeric>

#include "vp8/common/vp8_near_vectors.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {

void vp8_vector_predictor::RankNeighbours() {
  const vp8_common& cm = cpi_.common;
  // Above any real sum, which is at most 256 * 255 = 65280, so neighbours outside the frame rank
  // last.
  constexpr uint32_t kNone = std::numeric_limits<int32_t>::max();
  const bool top = mb_row_ == 0, left = mb_col_ == 0;
  const bool bottom = mb_row_ == cm.mb_rows - 1, right = mb_col_ == cm.mb_cols - 1;
  const auto sad = [&](const yv12_buffer_config& frame, int rows, int columns, bool outside) {
    if (outside) return kNone;
    const uint8_t* const samples = frame.y_buffer + y_offset_ +
                                   static_cast<ptrdiff_t>(16 * rows) * frame.y_stride +
                                   16 * columns;
    return vp8_kernels.sad16x16(x_.source_luma_ptr, 16, samples, frame.y_stride,
                                std::numeric_limits<uint32_t>::max());
  };
  const yv12_buffer_config& current = cm.yv12_fb[cm.new_fb_idx];
  uint32_t sads[kNeighbours] = {sad(current, -1, 0, top), sad(current, 0, -1, left),
                                sad(current, -1, -1, top || left)};
  count_ = 3;
  // A key frame leaves no vectors to take, so only the three neighbours in the current frame
  // count.
  if (cm.last_frame_type != VP8_KEY_FRAME) {
    const yv12_buffer_config& last = cm.yv12_fb[cm.lst_fb_idx];
    sads[3] = sad(last, 0, 0, false);
    sads[4] = sad(last, -1, 0, top);
    sads[5] = sad(last, 0, -1, left);
    sads[6] = sad(last, 0, 1, right);
    sads[7] = sad(last, 1, 0, bottom);
    count_ = kNeighbours;
  }
  std::iota(ranks_, ranks_ + count_, 0);
  std::sort(ranks_, ranks_ + count_,
            [&](int a, int b) { return sads[a] != sads[b] ? sads[a] < sads[b] : a < b; });
}

vp8_predicted_vector vp8_vector_predictor::Predict(vp8_reference_frame reference) {
  if (count_ == 0) RankNeighbours();
  const vp8_common& cm = cpi_.common;
  const vp8_mode_info* const here = x_.xd.mode_info_context;

  struct Neighbour {
    vp8_mv mv = {};
    vp8_reference_frame reference = INTRA_FRAME;
  };
  Neighbour neighbours[kNeighbours];
  const auto take = [&](int i, vp8_mv mv, vp8_reference_frame of, bool sign_bias) {
    if (of == INTRA_FRAME) return;
    // A vector into a reference with the other sign bias points the other way in time, so it is
    // mirrored.
    if (sign_bias != cm.ref_frame_sign_bias[reference]) {
      mv = {static_cast<int16_t>(-mv.row), static_cast<int16_t>(-mv.col)};
    }
    neighbours[i] = {mv, of};
  };
  const int stride = x_.xd.mode_info_stride;
  for (int i = 0; i < 3; ++i) {
    const vp8_mode_info& info = here[i == 0 ? -stride : i == 1 ? -1 : -stride - 1];
    take(i, info.mv, info.ref_frame, cm.ref_frame_sign_bias[info.ref_frame]);
  }
  if (count_ == kNeighbours) {
    // The stored vectors have a border one macroblock wide, which gives places off the frame an
    // entry too. With 20 columns the first macroblock is at 23, its left neighbour at 22 and the
    // one above at 1.
    const int row_stride = cm.mb_cols + 2;
    const int middle = (mb_row_ + 1) * row_stride + mb_col_ + 1;
    const int places[5] = {middle, middle - row_stride, middle - 1, middle + 1,
                           middle + row_stride};
    for (int i = 0; i < 5; ++i) {
      const int place = places[i];
      take(3 + i, cpi_.lfmv[place], cpi_.lf_ref_frame[place], cpi_.lf_ref_frame_sign_bias[place]);
    }
  }

  vp8_predicted_vector result = {{}, 0};
  int i = 0;
  while (i < count_ && neighbours[ranks_[i]].reference != reference) ++i;
  if (i < count_) {
    // Here i is the place in the ranking, not the neighbour's number: a match among the three most
    // alike gives step 3, a later one 2.
    result = {neighbours[ranks_[i]].mv, i < 3 ? 3 : 2};
  } else {
    // Rows and columns are taken separately, and intra or outside neighbours count as zero. Of 8
    // values the fifth smallest is used, of 3 the second. The step stays 0, so this weaker guess
    // does not narrow the search.
    int16_t rows[kNeighbours], columns[kNeighbours];
    for (int j = 0; j < count_; ++j) {
      rows[j] = neighbours[j].mv.row;
      columns[j] = neighbours[j].mv.col;
    }
    const int median = count_ / 2;
    std::nth_element(rows, rows + median, rows + count_);
    std::nth_element(columns, columns + median, columns + count_);
    result.mv = {rows[median], columns[median]};
  }
  vp8_clamp_mv_to_umv_border(&result.mv, &x_.xd);
  return result;
}

}  // namespace OrvanRTC
