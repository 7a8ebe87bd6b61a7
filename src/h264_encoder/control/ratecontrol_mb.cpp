// Rate control within a picture: macroblock quantisers, and rows that follow the planned size.
#include <algorithm>
#include <cstdlib>
#include <numeric>

#include "h264_encoder/control/ratecontrol.h"

namespace OrvanRTC {
namespace {

int BitsSoFar(const h264_t* h, int y) {
  // The range ends one past row y, so y itself counts.
  return std::accumulate(h->fdec->i_row_bits, h->fdec->i_row_bits + y + 1, 0);
}

// The predictor's answer is averaged with what the same row of the reference took, provided that
// both pictures have the same type and the costs differ by less than half.
float PredictRowSize(const h264_t* h, int y, float qscale) {
  const predictor_t* pred = h->rc->row_pred;
  const int satd = h->fdec->i_row_satd[y];
  const float size = predict_size(pred[0], qscale, static_cast<float>(satd));
  if (h->sh.i_type == SLICE_TYPE_I) return size;

  const h264_frame_t* ref = h->fref[0][0];
  if (qscale < ref->f_row_qscale[y]) {
    // Finer than the reference: rather too much than too little.
    return size + predict_size(pred[1], qscale, static_cast<float>(h->fdec->i_row_satds[0][0][y]));
  }
  if (ref->i_type != h->fdec->i_type || ref->f_row_qscale[y] <= 0 || satd <= 0 ||
      std::abs(ref->i_row_satd[y] - satd) >= satd / 2) {
    return size;
  }
  // The cost test above keeps the divisor above zero. If the reference row took 500 bits at cost
  // 1000 and qscale 10, a row of cost 1200 at qscale 12 gets 600, then 600 * 10 / 12 = 500. A
  // predicted size of 460 makes the result 480.
  const int64_t as_reference = int64_t{ref->i_row_bits[y]} * satd / ref->i_row_satd[y];
  return (size + static_cast<float>(as_reference) * ref->f_row_qscale[y] / qscale) * 0.5f;
}

// Of the whole picture, with all rows behind y coded at the given QP.
float PredictFrameSize(const h264_t* h, int y, float qp) {
  const float qscale = qp2qscale(qp);
  float bits = static_cast<float>(BitsSoFar(h, y));
  for (int row = y + 1; row < h->mb.i_mb_height; ++row) bits += PredictRowSize(h, row, qscale);
  return bits;
}

// Has to run before SteerRows, which takes the recorded QP as the one the row was coded at and
// then moves qpm. A row coded twice is observed twice, and its second QP replaces the first.
void ObserveRow(h264_t* h, int y) {
  h264_ratecontrol_t* rc = h->rc;
  h264_frame_t* fdec = h->fdec;
  const float qscale = qp2qscale(rc->qpm);
  fdec->f_row_qp[y] = rc->qpm;
  fdec->f_row_qscale[y] = qscale;
  const auto bits = static_cast<float>(fdec->i_row_bits[y]);
  update_predictor(&rc->row_pred[0], qscale, static_cast<float>(fdec->i_row_satd[y]), bits);
  // Trains the second predictor in the case where PredictRowSize adds it: the reference row was
  // coarser.
  if (h->sh.i_type != SLICE_TYPE_I && h->fref[0][0]->f_row_qp[y] > rc->qpm) {
    update_predictor(&rc->row_pred[1], qscale, static_cast<float>(fdec->i_row_satds[0][0][y]),
                     bits);
  }
}

// Moves the QP of the rows behind y so that the picture lands on its planned size. False: row y
// itself was too expensive already.
bool SteerRows(h264_t* h, int y) {
  h264_ratecontrol_t* rc = h->rc;
  const h264_param_rc_t& param = h->param.rc;
  const float previous = h->fdec->f_row_qp[y];
  auto absolute_max = rc->qp_coarsest;
  if (rc->rate_factor_max_increment > 0)
    absolute_max = std::min(absolute_max, rc->qp_novbv + rc->rate_factor_max_increment);
  float qp_max = std::min(previous + static_cast<float>(param.i_qp_step), absolute_max);
  float qp_min = std::max(previous - static_cast<float>(param.i_qp_step), rc->qp_finest);
  // A margin of one row's share: 9 rows give 0.11, while 68 rows would give 0.015 and are raised
  // to 0.05.
  const double error = std::clamp(1.0 / h->mb.i_mb_height, 0.05, 0.25);
  const double max_size =
      std::min(rc->buffer_fill - rc->buffer_rate * error, rc->frame_size_maximum * (1 - error));
  // Where a slice began in the row, it can't be coded again.
  const bool final = h->sh.i_first_mb > y * h->mb.i_mb_width;
  // No rows are left to make up for an excess, so the one remedy is to code this row again at the
  // coarsest QP within a step.
  if (y == h->mb.i_mb_height - 1) {
    if (final || qp_max <= rc->qpm || BitsSoFar(h, y) <= max_size) return true;
    rc->qpm = qp_max;
    return false;
  }

  if (h->sh.i_type == SLICE_TYPE_B) {
    // No finer than what it is predicted from.
    qp_min = std::max({qp_min, h->fref[0][0]->f_row_qp[y + 1], h->fref[1][0]->f_row_qp[y + 1]});
    rc->qpm = std::max(rc->qpm, qp_min);
  }
  if (!rc->b_vbv_min_rate) qp_min = std::max(qp_min, rc->qp_novbv);
  const double planned = rc->frame_size_planned;
  const double left = std::max(rc->buffer_fill - planned, 0.0);
  double tolerance = left * param.f_rate_tolerance;
  if (h->sh.i_type != SLICE_TYPE_I) tolerance *= 0.5;
  // The first few bits say little about the rest.
  if (BitsSoFar(h, y) < 0.05 * planned) qp_max = absolute_max = previous;

  float bits = PredictFrameSize(h, y, rc->qpm);
  // Keeps the estimate in step with qpm, as the loops below test both.
  const auto move_to = [&](float qp) {
    rc->qpm = qp;
    bits = PredictFrameSize(h, y, qp);
  };
  while (rc->qpm < qp_max &&
         (bits > planned + tolerance || (bits > planned && rc->qpm < rc->qp_novbv) ||
          bits > rc->buffer_fill - 0.5 * left)) {
    move_to(rc->qpm + 0.5f);
  }
  // Bits are also spent to keep the buffer from overflowing: with a fill of 90, a size of 100 and
  // a refill of 20, the picture has to take at least 10.
  for (float lower = rc->qpm - 0.5f;
       lower > qp_min && lower < previous &&
       (lower > h->fdec->f_row_qp[0] || rc->single_frame_vbv) && bits < max_size &&
       (bits < 0.8 * planned ||
        bits < 0.95 * (rc->buffer_fill - rc->buffer_size + rc->buffer_rate));
       lower = rc->qpm - 0.5f) {
    move_to(lower);
  }
  while (rc->qpm < absolute_max && bits > max_size) move_to(rc->qpm + 0.5f);

  if (final || rc->qpm <= qp_max || qp_max <= previous) return true;
  // Goes halfway, but at least one QP coarser: from 30 with 34.5 wanted and a limit of 34, the row
  // is repeated at 32.25.
  rc->qpm = std::min(std::max((rc->qpm + previous) * 0.5f, previous + 1), qp_max);
  return false;
}

}  // namespace

int h264_ratecontrol_mb_qp(h264_t* h) {
  const h264_param_rc_t& param = h->param.rc;
  float qp = h->rc->qpm;
  if (param.i_aq_mode != H264_AQ_NONE) {
    const h264_frame_t* const fenc = h->fenc;
    float offset = (fenc->b_kept_as_ref ? fenc->f_qp_offset : fenc->f_qp_offset_aq)[h->mb.i_mb_xy];
    // Fades out where only lambda still grows.
    if (qp > QP_MAX_SPEC) offset *= (QP_MAX - qp) / (QP_MAX - QP_MAX_SPEC);
    qp += offset;
  }
  const int rounded = static_cast<int>(qp + 0.5f);
  if (h->param.ext.settings.i_rc_alt_model == 1 && h->sh.i_type == SLICE_TYPE_I) {
    // Here the floor of 20 stands in for i_qp_min, and qp_coarsest isn't applied.
    return rounded < 20 ? 20 : std::min(rounded, param.i_qp_max);
  }
  return std::clamp(rounded, param.i_qp_min, static_cast<int>(h->rc->qp_coarsest + 0.5f));
}

int h264_ratecontrol_mb(h264_t* h, int bits) {
  h264_ratecontrol_t* rc = h->rc;
  const int y = h->mb.i_mb_y;
  h->fdec->i_row_bits[y] += bits;
  rc->qpa_aq += h->mb.i_qp;
  if (h->mb.i_mb_x != h->mb.i_mb_width - 1) return 0;

  // Weighted by the width, so that it sums over macroblocks as qpa_aq does.
  rc->qpa_rc += rc->qpm * static_cast<float>(h->mb.i_mb_width);
  if (!rc->b_vbv) return 0;
  ObserveRow(h, y);
  if (SteerRows(h, y)) {
    rc->qpa_rc_prev = rc->qpa_rc;
    rc->qpa_aq_prev = rc->qpa_aq;
    return 0;
  }
  // The row's macroblocks will be added again, so its share of the sums and its bits are taken
  // back first.
  rc->qpa_rc = rc->qpa_rc_prev;
  rc->qpa_aq = rc->qpa_aq_prev;
  h->fdec->i_row_bits[y] = 0;
  return -1;
}

}  // namespace OrvanRTC
