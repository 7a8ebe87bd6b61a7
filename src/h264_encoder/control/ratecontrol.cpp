#include "h264_encoder/control/ratecontrol.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "common/numbers.h"
#include "h264_encoder/analysis/lowres.h"
#include "h264_encoder/control/rate_gate.h"
#include "h264_encoder/control/zones.h"
#include "h264_encoder/stream/parameter_sets.h"
#include "system_wrappers/aligned_malloc.h"

namespace OrvanRTC {
namespace {

constexpr float kInitialQp = 24.0f;
constexpr float kBaseDuration = 0.04f;  // seconds

float RelativeDuration(float seconds) { return std::clamp(seconds, 0.01f, 1.0f) / kBaseDuration; }

// Since the last picture; what was set in between doesn't count.
bool BitrateChanged(const h264_ratecontrol_t* rc) {
  return rc->i_bitrate_cur != rc->i_bitrate_prev;
}

// How quickly the estimator forgets, by the number of pictures in the buffer.
void SetBuffer(h264_ratecontrol_t* rc, double bits_per_second) {
  rc->vbv_max_rate = rc->buffer_size = bits_per_second;
  rc->buffer_rate = rc->vbv_max_rate / rc->fps;
  rc->cbr_decay = 1.0 - rc->buffer_rate / rc->buffer_size * 0.5 *
                            std::max(0.0, 1.5 - rc->buffer_rate * rc->fps / rc->bitrate);
}

// Start values of the average-rate estimator.
void ResetEstimator(h264_ratecontrol_t* rc, double complexity) {
  rc->accum_p_norm = 0.01;
  rc->accum_p_qp = kInitialQp * 0.01;
  rc->cplxr_sum = complexity * std::pow(7.0e5, rc->qcompress) * std::sqrt(rc->nmb);
  rc->wanted_bits_window = rc->bitrate / rc->fps;
}

// Until the far end answers, each picture stands for itself: its quantiser follows from its own
// complexity and the rate alone.
bool AltModel(const h264_t* h) {
  const h264enc_settings_t& settings = h->param.ext.settings;
  return settings.i_rc_alt_model == 1 && settings.i_rc_alt_model_off == 0;
}

// As the level's compression ratio allows.
double LargestFrame(const h264_t* h) {
  const h264_level_t& level = *std::find_if(
      std::begin(h264_levels), std::end(h264_levels) - 1,
      [&](const auto& entry) { return static_cast<int>(entry.i_level_idc) == h->sps.i_level_idc; });
  if (AltModel(h) || h->i_frame == 0) {
    return 1536.0 * std::max<double>(h->mb.i_mb_count, level.i_max_mbps / 172.0) / level.i_min_cr;
  }
  return 3072.0 * h->fenc->f_duration * level.i_max_mbps / level.i_min_cr;
}

// Adjusts the estimate to what the buffer can take.
double ClipQscale(h264_t* h, double q) {
  h264_ratecontrol_t* rc = h->rc;
  if (!rc->b_vbv) return std::clamp(q, rc->lmin, rc->lmax);
  const int type = h->sh.i_type;
  const double q0 = q;
  if (rc->last_satd > 0) {
    const auto bits_at = [&](double qscale) {
      return static_cast<double>(predict_size(rc->pred[type], static_cast<float>(qscale),
                                              static_cast<float>(rc->last_satd)));
    };
    const double fill = rc->buffer_fill / rc->buffer_size;
    if ((type == SLICE_TYPE_P || rc->last_non_b_pict_type == SLICE_TYPE_I) && fill < 0.5) {
      q /= std::clamp(2.0 * fill, 0.5, 1.0);
    }
    // Neither more than half the buffer nor less than half the refill; with less than five pictures
    // a second a picture may take all.
    double bits = bits_at(q);
    const double max_fill = rc->fps >= 5 ? 2 : 1;
    const double min_fill = rc->single_frame_vbv ? 1 : 2;
    if (bits > rc->buffer_fill / max_fill) {
      const double share = std::clamp(rc->buffer_fill / (max_fill * bits), 0.2, 1.0);
      q /= share;
      bits *= share;
    }
    if (bits < rc->buffer_rate / min_fill) {
      q *= std::clamp(bits * min_fill / rc->buffer_rate, 0.001, 1.0);
    }
    q = std::max(q0, q);

    // Bits that would overflow the buffer are better spent.
    if (type == SLICE_TYPE_P && !rc->single_frame_vbv) {
      bits = bits_at(q);
      const double space =
          rc->buffer_fill + h->fenc->f_duration * rc->vbv_max_rate - rc->buffer_size;
      if (bits < space) q *= std::max(bits / space, bits / (0.5 * rc->buffer_size));
      q = std::max(q0 / 2, q);
    }
    bits = bits_at(q);
    const double limit = std::min(rc->frame_size_maximum, std::max(rc->buffer_fill, 0.001));
    if (bits > limit) q *= bits / limit;
  }
  return std::clamp(q, rc->lmin, rc->lmax);
}

double RateEstimate(h264_t* h) {
  h264_ratecontrol_t* rc = h->rc;
  const int type = h->sh.i_type;
  rc->last_satd = h264_rc_analyse_slice(h);
  rc->short_term_cplxsum =
      0.5 * rc->short_term_cplxsum + rc->last_satd / RelativeDuration(h->fenc->f_duration);
  rc->short_term_cplxcount = 0.5 * rc->short_term_cplxcount + 1;

  double q = std::pow(rc->short_term_cplxsum / rc->short_term_cplxcount, 1 - rc->qcompress);
  if (!std::isfinite(q) || rc->last_satd == 0) {
    q = rc->last_qscale_for[type];
  } else {
    rc->last_rceq = q;
    q *= rc->rate_factor_constant > 0 ? 1 / rc->rate_factor_constant
                                      : rc->cplxr_sum / rc->wanted_bits_window;
  }
  q = h264_zone_qscale(h, h->fenc->i_frame, q);

  const double ip_factor = std::abs(h->param.rc.f_ip_factor);
  if (type == SLICE_TYPE_I && h->param.i_keyint_max > 1 &&
      rc->last_non_b_pict_type != SLICE_TYPE_I) {
    q = qp2qscale(static_cast<float>(rc->accum_p_qp / rc->accum_p_norm)) / ip_factor;
  } else if (h->i_frame > 0 && !BitrateChanged(rc) && rc->rate_factor_constant == 0) {
    const double last = rc->last_qscale_for[type];
    q = std::clamp(q, last / rc->lstep, last * rc->lstep);
  }

  rc->qp_novbv = qscale2qp(static_cast<float>(q));
  q = BitrateChanged(rc) ? qp2qscale(rc->qp_novbv) : ClipQscale(h, q);
  rc->last_qscale_for[type] = q;
  if (h->fenc->i_frame == 0) rc->last_qscale_for[SLICE_TYPE_P] = q * ip_factor;
  return q;
}

// B pictures are coarser than their references: what they spoil is seen once.
float QpOfB(h264_t* h) {
  h264_ratecontrol_t* rc = h->rc;
  rc->last_satd = h264_rc_analyse_slice(h);
  const h264_frame_t* const refs[2] = {h->fref[0][0], h->fref[1][0]};
  float qp[2];
  int distance[2];
  for (int i = 0; i < 2; ++i) {
    qp[i] = refs[i]->f_qp_avg_rc;
    // Intra pictures are finer than the rest.
    if (h264_is_intra_type(refs[i]->i_type)) qp[i] += static_cast<float>(rc->ip_offset);
    distance[i] = std::abs(refs[i]->i_poc - h->fenc->i_poc);
  }
  const auto whole = static_cast<float>(distance[0] + distance[1]);
  const float mean =
      (qp[0] * static_cast<float>(distance[1]) + qp[1] * static_cast<float>(distance[0])) / whole;
  const auto coarser = static_cast<float>(6.0 * std::log2(h->param.rc.f_pb_factor));
  return mean + (h->fenc->i_type == H264_TYPE_BREF ? coarser / 2 : coarser);
}

void PlanFrameSize(h264_t* h, double qscale) {
  h264_ratecontrol_t* rc = h->rc;
  double planned = predict_size(rc->pred[h->sh.i_type], static_cast<float>(qscale),
                                static_cast<float>(rc->last_satd));
  if (rc->single_frame_vbv && !BitrateChanged(rc)) planned = rc->buffer_rate;
  rc->frame_size_planned = std::min(planned, rc->frame_size_maximum);
}

// The first picture at a new rate takes the estimate of the old one, moved by a whole QP for each
// 12 % beyond the first.
float QpAfterBitrateChange(h264_t* h) {
  h264_ratecontrol_t* rc = h->rc;
  int qp = FloatToInt32(qscale2qp(static_cast<float>(RateEstimate(h))));
  const double from = std::min(rc->i_bitrate_prev, rc->i_bitrate_cur);
  const double to = std::max(rc->i_bitrate_prev, rc->i_bitrate_cur);
  const int step = rc->i_bitrate_cur > rc->i_bitrate_prev ? -1 : 1;
  for (double rate = std::floor(from * 1.1225); rate < to; rate = std::floor(rate * 1.1225)) {
    qp += step;
  }
  rc->short_term_cplxsum = rc->last_satd / RelativeDuration(h->fenc->f_duration);
  rc->short_term_cplxcount = 1;
  rc->wanted_bits_window *= static_cast<double>(rc->i_bitrate_cur) / rc->i_bitrate_prev;
  rc->qp_novbv = static_cast<float>(qp);
  rc->last_qscale_for[h->sh.i_type] = qp2qscale(rc->qp_novbv);
  return rc->qp_novbv;
}

// Where the caller wants a quantiser or a quality, not a rate.
void SetConstants(h264_t* h) {
  h264_ratecontrol_t* rc = h->rc;
  const h264_param_rc_t& param = h->param.rc;
  rc->ip_offset = 6.0 * std::log2(param.f_ip_factor);
  const double pb_offset = 6.0 * std::log2(param.f_pb_factor);
  const double offsets[3] = {0, pb_offset, -rc->ip_offset};
  for (int type = 0; type < 3; ++type) {
    const double qp = std::clamp(param.i_qp_constant + offsets[type], 0.0, double{QP_MAX_SPEC});
    rc->qp_constant[type] = static_cast<float>(std::floor(qp + 0.5));
  }
  if (param.i_rc_method == H264_RC_CRF) {
    const double complexity = rc->nmb * (h->param.i_bframe ? 120.0 : 80.0);
    rc->rate_factor_constant =
        std::pow(complexity, 1 - rc->qcompress) / qp2qscale(param.f_rf_constant);
  }
}

float ConstantQp(const h264_t* h) {
  const float* const constant = h->rc->qp_constant;
  const float qp = h->fenc->i_type == H264_TYPE_BREF
                       ? std::floor((constant[SLICE_TYPE_B] + constant[SLICE_TYPE_P]) / 2)
                       : constant[h->sh.i_type];
  const h264_zone_t* const zone = h264_zone_of(h, h->fenc->i_frame);
  if (!zone) return qp;
  return zone->b_force_qp ? qp + static_cast<float>(zone->i_qp) - constant[SLICE_TYPE_P]
                          : qp - 6 * std::log2(zone->f_bitrate_factor);
}

}  // namespace

float qp2qscale(float qp) { return 0.85f * std::exp2((qp - 12.0f) / 6.0f); }
float qscale2qp(float qscale) { return 12.0f + 6.0f * std::log2(qscale / 0.85f); }

float predict_size(const predictor_t& p, float qscale, float var) {
  return (p.coeff * var + p.offset) / (qscale * p.count);
}

void update_predictor(predictor_t* p, float qscale, float var, float bits) {
  if (var < 10) return;
  const float old_coeff = p->coeff / p->count;
  const float old_offset = p->offset / p->count;
  float new_coeff = std::max((bits * qscale - old_offset) / var, p->coeff_min);
  const float clipped = std::clamp(new_coeff, old_coeff / 1.5f, old_coeff * 1.5f);
  float new_offset = bits * qscale - clipped * var;
  if (new_offset >= 0) {
    new_coeff = clipped;
  } else {
    new_offset = 0;
  }
  p->count = p->count * p->decay + 1;
  p->coeff = p->coeff * p->decay + new_coeff;
  p->offset = p->offset * p->decay + new_offset;
}

int h264_ratecontrol_new(h264_t* h) {
  auto* rc = static_cast<h264_ratecontrol_t*>(h264_malloc(sizeof(h264_ratecontrol_t)));
  if (!rc) return -1;
  *rc = {};
  h->rc = rc;
  h264_param_t& param = h->param;
  rc->fps = static_cast<double>(param.i_fps_num) / param.i_fps_den;
  rc->qcompress = param.rc.f_qcompress;
  rc->bitrate = param.rc.i_bitrate * 1000.0;
  rc->nmb = h->mb.i_mb_count;
  rc->i_bitrate_prev = rc->i_bitrate_cur = static_cast<uint32_t>(rc->bitrate);

  rc->b_vbv = param.rc.i_vbv_buffer_size > 0;
  rc->cbr_decay = 1;
  if (rc->b_vbv) {
    SetBuffer(rc, rc->bitrate);
    rc->single_frame_vbv = rc->buffer_rate * 1.1 > rc->buffer_size;
    const double fill = std::max<double>(param.rc.f_vbv_buffer_init, 1 / rc->fps);
    rc->buffer_fill_final = rc->buffer_fill = rc->buffer_size * std::clamp(fill, 0.0, 1.0);
  }
  SetConstants(h);
  h->mb.b_variable_qp = 1;

  ResetEstimator(rc, 0.1);
  rc->last_non_b_pict_type = SLICE_TYPE_I;
  rc->lstep = std::exp2(param.rc.i_qp_step / 6.0);
  rc->lmin = qp2qscale(static_cast<float>(param.rc.i_qp_min));
  rc->lmax = qp2qscale(static_cast<float>(param.rc.i_qp_max));
  for (int type = 0; type < 3; ++type) {
    rc->last_qscale_for[type] = qp2qscale(kInitialQp);
    const float coeff = type == SLICE_TYPE_I ? 1.5f : 1.0f;
    rc->pred[type] = {coeff / 2, coeff, 1.0f, 0.5f, 0.0f};
    for (predictor_t& row : rc->row_preds[type]) row = {0.0625f, 0.25f, 1.0f, 0.5f, 0.0f};
  }
  return 0;
}

void h264_ratecontrol_delete(h264_t* h) {
  aligned_free(h->rc);
  h->rc = nullptr;
}

void h264_ratecontrol_set_bitrate(h264_t* h) {
  h264_ratecontrol_t* rc = h->rc;
  const double before = rc->bitrate;
  rc->bitrate = h->param.rc.i_bitrate * 1000.0;
  rc->i_bitrate_cur = static_cast<uint32_t>(rc->bitrate);
  if (rc->bitrate != before) {
    SetBuffer(rc, rc->bitrate);
    rc->buffer_fill *= rc->bitrate / before;
    rc->buffer_fill_final *= rc->bitrate / before;
  }
  if (static_cast<uint32_t>(rc->fps) != h->param.i_fps_num) rc->fps = h->param.i_fps_num;
}

void h264_ratecontrol_start(h264_t* h, int i_force_qp, int overhead) {
  h264_ratecontrol_t* rc = h->rc;
  const int type = h->sh.i_type;
  if (AltModel(h)) {
    ResetEstimator(rc, 0.01);
    rc->buffer_fill_final = h->param.rc.f_vbv_buffer_init * rc->buffer_size;
    rc->short_term_cplxsum = rc->last_satd / RelativeDuration(h->fenc->f_duration);
    rc->short_term_cplxcount = 1;
    rc->i_bitrate_prev = rc->i_bitrate_cur;  // All of this starts from the new rate.
  }

  std::fill_n(h->fdec->i_row_bits, h->mb.i_mb_height, 0);
  std::fill_n(h->fdec->f_row_qp, h->mb.i_mb_height, 0.0f);
  std::fill_n(h->fdec->f_row_qscale, h->mb.i_mb_height, 0.0f);
  rc->row_pred = rc->row_preds[type];
  rc->buffer_rate = h->fenc->f_duration * rc->vbv_max_rate;
  rc->buffer_fill = std::min(rc->buffer_fill_final, rc->buffer_size) - overhead;
  rc->frame_size_maximum = LargestFrame(h);

  float qp = 0;
  if (h->param.rc.i_rc_method == H264_RC_CQP) {
    qp = ConstantQp(h);
  } else if (type == SLICE_TYPE_B) {
    qp = QpOfB(h);
    rc->qp_novbv = qp;
    PlanFrameSize(h, qp2qscale(qp));
  } else if (BitrateChanged(rc)) {
    qp = QpAfterBitrateChange(h);
    PlanFrameSize(h, qp2qscale(qp));
    rc->i_bitrate_prev = rc->i_bitrate_cur;
  } else {
    const double qscale = RateEstimate(h);
    PlanFrameSize(h, qscale);
    qp = qscale2qp(static_cast<float>(qscale));
  }
  if (i_force_qp != 0) qp = static_cast<float>(i_force_qp - 1);
  qp = std::clamp(qp, static_cast<float>(h->param.rc.i_qp_min),
                  static_cast<float>(h->param.rc.i_qp_max));

  rc->qpa_rc = rc->qpa_rc_prev = 0;
  rc->qpa_aq = rc->qpa_aq_prev = 0;
  rc->qpm = h->fdec->f_qp_avg_aq = qp;

  if (type == SLICE_TYPE_B) return;
  rc->accum_p_norm = 0.95 * rc->accum_p_norm + 1;
  rc->accum_p_qp = 0.95 * rc->accum_p_qp + qp + (type == SLICE_TYPE_I ? rc->ip_offset : 0);
  rc->last_non_b_pict_type = type;
}

int h264_ratecontrol_qp(h264_t* h) {
  return std::clamp(static_cast<int>(h->rc->qpm + 0.5f), h->param.rc.i_qp_min,
                    h->param.rc.i_qp_max);
}

void h264_ratecontrol_end(h264_t* h, int bits) {
  h264_ratecontrol_t* rc = h->rc;
  rc->qpa_rc /= static_cast<float>(rc->nmb);
  h->fdec->f_qp_avg_rc = rc->qpa_rc;
  h->fdec->f_qp_avg_aq = static_cast<float>(rc->qpa_aq) / static_cast<float>(rc->nmb);

  const float qscale = qp2qscale(rc->qpa_rc);
  const double factor = h->sh.i_type == SLICE_TYPE_B ? std::abs(h->param.rc.f_pb_factor) : 1.0;
  if (rc->last_rceq > 0) rc->cplxr_sum += bits * qscale / (rc->last_rceq * factor);
  rc->cplxr_sum *= rc->cbr_decay;
  rc->wanted_bits_window =
      (rc->wanted_bits_window + h->fenc->f_duration * rc->bitrate) * rc->cbr_decay;

  if (rc->last_satd >= rc->nmb) {
    update_predictor(&rc->pred[h->sh.i_type], qscale, static_cast<float>(rc->last_satd),
                     static_cast<float>(bits));
  }
  // An empty buffer starts again from nothing, a full one takes no more.
  rc->buffer_fill_final = std::max(rc->buffer_fill_final - bits, 0.0);
  rc->buffer_fill_final =
      std::min(rc->buffer_fill_final + h->fenc->f_duration * rc->vbv_max_rate, rc->buffer_size);
}

}  // namespace OrvanRTC
