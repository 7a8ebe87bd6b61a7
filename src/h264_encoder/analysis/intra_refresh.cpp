/*
 * Spreads intra columns over P pictures and keeps what they renewed from depending on older
 * content. Progress is handed on through i_pir_end_col and i_frames_since_pir of the reference, so
 * h264_refresh_plan has to run before the cost, the intra decision and the vector limits read the
 * columns in fdec.
 */
#include "h264_encoder/analysis/intra_refresh.h"

#include <algorithm>

namespace OrvanRTC {
namespace {

// Pictures of a round. Neighbouring pictures share a column: the loop filter has mixed the last one
// with what stands to its right.
int Round(const h264_t* h) { return std::clamp(h->mb.i_mb_width - 1, 1, h->param.i_keyint_max); }

// Rounds up, so that picture round - 1 reaches the last column. With last = 10 and a round of 4,
// pictures 0 to 3 end at columns 3, 5, 8 and 10.
int LastColumn(const h264_t* h, int picture) {
  const int last = h->mb.i_mb_width - 1;
  const int round = Round(h);
  return std::min<int64_t>((int64_t{picture + 1} * last + round - 1) / round, last);
}

}  // namespace

void h264_refresh_plan(h264_t* h) {
  if (!h->param.b_intra_refresh) return;
  h264_frame_t* const fdec = h->fdec;
  const int last = h->mb.i_mb_width - 1;
  fdec->i_frames_since_pir = 0;
  fdec->i_pir_start_col = last + 1;  // Nothing to do.
  fdec->i_pir_end_col = last;
  if (h->sh.i_type != SLICE_TYPE_P) return;
  const h264_frame_t* const ref = h->fref[0][0];
  const int since = ref->i_frames_since_pir + h->fenc->i_frame - ref->i_frame;
  const bool done = ref->i_pir_end_col == last;
  if (done && since >= h->param.i_keyint_max) {
    h->fenc->b_keyframe = 1;
    fdec->i_pir_start_col = 0;
    fdec->i_pir_end_col = LastColumn(h, 0);
    return;
  }
  fdec->i_frames_since_pir = since;
  if (done) return;
  // Starts on the column where the reference ended. A reference further back raises since, which
  // widens the band and keeps the round on schedule.
  fdec->i_pir_start_col = ref->i_pir_end_col;
  fdec->i_pir_end_col = LastColumn(h, since);
}

int h264_refresh_pictures(const h264_t* h) {
  return h->param.b_intra_refresh && h->sh.i_type == SLICE_TYPE_P ? Round(h) - 1 : 0;
}

// Adds to i_row_satd, which must already point at the rows of this estimate. An intra cost of 1000
// with finer = 358 becomes 1398; less an inter cost of 600, it adds 798 at a quantiser factor of
// 256.
int h264_refresh_cost(const h264_t* h, int distance) {
  constexpr int kCostBits = 14;  // The lists used stand above them.
  const auto finer = static_cast<int>(256 * h->param.rc.f_ip_factor);
  const h264_frame_t* const fenc = h->fenc;
  const h264_frame_t* const fdec = h->fdec;
  int sum = 0;
  for (int y = 0; y < h->mb.i_mb_height; ++y) {
    for (int x = fdec->i_pir_start_col; x <= fdec->i_pir_end_col; ++x) {
      const int mb = x + y * h->mb.i_mb_stride;
      constexpr int kMost = (1 << kCostBits) - 1;
      const int inter = fenc->lowres_costs[distance][0][mb] & kMost;
      const int more = std::min((fenc->i_intra_cost[mb] * finer + 128) >> 8, kMost) - inter;
      const int weighted = (more * fenc->i_inv_qscale_factor[mb] + 128) >> 8;
      fdec->i_row_satd[y] += weighted;
      sum += weighted;
    }
  }
  return sum;
}

bool h264_refresh_is_due(h264_t* h) {
  if (!h->param.b_intra_refresh) return false;
  const int column = h->mb.i_mb_x;
  const h264_frame_t* const fdec = h->fdec;
  if (column < fdec->i_pir_start_col || column > fdec->i_pir_end_col) return false;
  // Blocks 5 (4x4) and 1 (8x8) fill the top right corner; what they would predict from above and
  // to the right lies in a column not renewed yet.
  if (column == fdec->i_pir_end_col && column < h->mb.i_mb_width - 1) {
    h->mb.i_neighbour4[5] |= MB_AVOID_TOPRIGHT4;
    h->mb.i_neighbour8[1] |= MB_AVOID_TOPRIGHT8;
  }
  return true;
}

void h264_refresh_limit_vectors(h264_t* h) {
  if (!h->param.b_intra_refresh || h->sh.i_type != SLICE_TYPE_P) return;
  const int renewed = h->fref[0][0]->i_pir_end_col;
  if (renewed == h->mb.i_mb_width - 1 || h->mb.i_mb_x >= h->fdec->i_pir_start_col) return;
  // Three samples for the interpolation, and three that the loop filter has changed.
  constexpr int kMargin = 6;
  // In quarter samples. At column 3 with 5 renewed it is 4 * (32 - 6) = 104: the block then ends
  // at sample 89, and with the margin at 95, the last one of column 5.
  const int most = 4 * (16 * (renewed - h->mb.i_mb_x) - kMargin);
  int& limit = h->mb.mv_max_spel[0];
  limit = std::min(limit, most);
  h->mb.mv_limit_fpel[1][0] = static_cast<int16_t>((limit >> 2) - 6);
}

}  // namespace OrvanRTC
