/*
 * Chooses a quantiser for each picture so that the stream keeps its rate and the buffer can take
 * it, and learns from the bits spent. h264_ratecontrol_start takes the constant, the references of
 * a B picture, the second pass's plan or RateEstimate, and h264_ratecontrol_end feeds the outcome
 * back into predictors, sums and buffer. Their shared state is h->rc, so they have to alternate in
 * coding order. Quantisers come in two scales: QP, and the linear qscale, to which predicted bits
 * are inversely proportional. Arrays by slice type are ordered P, B, I.
 */
#include "h264_encoder/control/ratecontrol.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "common/numbers.h"
#include "h264_encoder/analysis/lowres.h"
#include "h264_encoder/control/hrd.h"
#include "h264_encoder/control/passes.h"
#include "h264_encoder/control/rate_gate.h"
#include "h264_encoder/control/zones.h"
#include "h264_encoder/stream/parameter_sets.h"
#include "system_wrappers/aligned_malloc.h"

namespace OrvanRTC {
namespace {

float RelativeDuration(const h264_t* h) { return h264_relative_duration(h, h->fenc->f_duration); }

// Since the last picture; what was set in between doesn't count.
bool BitrateChanged(const h264_ratecontrol_t* rc) {
  return rc->i_bitrate_cur != rc->i_bitrate_prev;
}

// How quickly the estimator forgets, by the number of pictures in the buffer.
void SetBuffer(h264_ratecontrol_t* rc, double bits_per_second, double bits) {
  // Needs rc->fps and rc->bitrate to be set. For a buffer of one second at 25 pictures a second,
  // with the maximum equal to the bitrate, the decay is 1 - 0.04 * 0.5 * 0.5 = 0.99. From 1.5
  // times the bitrate on it is 1 and nothing is forgotten.
  rc->vbv_max_rate = bits_per_second;
  rc->buffer_size = bits;
  rc->buffer_rate = rc->vbv_max_rate / rc->fps;
  rc->cbr_decay = 1.0 - rc->buffer_rate / rc->buffer_size * 0.5 *
                            std::max(0.0, 1.5 - rc->buffer_rate * rc->fps / rc->bitrate);
}

// Start values of the average-rate estimator.
void ResetEstimator(h264_ratecontrol_t* rc, double complexity) {
  // The tiny weight of 0.01 gives the start value a QP to divide out, yet the first real picture
  // outweighs it.
  rc->accum_p_norm = 0.01;
  rc->accum_p_qp = rc->initial_qp * 0.01;
  rc->cplxr_sum = complexity * std::pow(7.0e5, rc->qcompress) * std::sqrt(rc->nmb);
  rc->wanted_bits_window = rc->bitrate / rc->fps;
}

// Until the far end answers, each picture stands for itself: its quantiser follows from its own
// complexity and the rate alone.
bool AltModel(const h264_t* h) {
  const h264enc_settings_t& settings = h->param.ext.settings;
  return settings.i_rc_alt_model == 1 && settings.i_rc_alt_model_off == 0;
}

// As the level's compression ratio allows; profiles above High have none.
double LargestFrame(const h264_t* h) {
  constexpr int kProfileHigh = 100;
  if (h->sps.i_profile_idc > kProfileHigh) return 1e9;
  // The search stops one short of the end, so an unknown level gets the last entry and the result
  // can always be read.
  const h264_level_t& level = *std::find_if(
      std::begin(h264_levels), std::end(h264_levels) - 1,
      [&](const auto& entry) { return static_cast<int>(entry.i_level_idc) == h->sps.i_level_idc; });
  const uint32_t min_cr = h->param.b_bluray_compat ? 4 : level.i_min_cr;
  if (AltModel(h) || h->i_frame == 0)
    return 1536.0 * std::max<double>(h->mb.i_mb_count, level.i_max_mbps / 172.0) / min_cr;
  // Grows with the time that the picture is shown: 0.04 s at 40500 macroblocks a second and a
  // ratio of 2 allow 2488320 bits.
  return 3072.0 * h->fenc->f_duration * level.i_max_mbps / min_cr;
}

double PredictBits(const predictor_t& predictor, double qscale, int satd) {
  return predict_size(predictor, static_cast<float>(qscale), static_cast<float>(satd));
}

// Looks at the pictures that follow: neither may the buffer run dry nor overflow before they are
// sent, and in between it stays about half full.
double QscaleForPlan(const h264_t* h, double q) {
  const h264_ratecontrol_t* const rc = h->rc;
  const h264_frame_t* const fenc = h->fenc;
  const h264_param_rc_t& param = h->param.rc;
  const int type = h->sh.i_type;
  constexpr int kMostSteps = 1000;
  bool raised = false;
  bool lowered = false;
  // Having stepped both up and down, the search is around its goal and would only swing, so it
  // ends there.
  for (int step = 0; step < kMostSteps && !(raised && lowered); ++step) {
    // The following pictures are assumed to keep the usual ratios to this one. An intra picture's
    // q is first brought to the level of a P picture.
    const double qscale_p = type == SLICE_TYPE_I ? q * param.f_ip_factor : q;
    const double qscales[3] = {qscale_p, qscale_p * param.f_pb_factor,
                               qscale_p / param.f_ip_factor};
    double fill = rc->buffer_fill - PredictBits(rc->pred[type], q, rc->last_satd);
    double time = 0;
    double duration = fenc->f_duration;
    // Plays the buffer forward: time refills it, the next planned picture drains it.
    // H264_TYPE_AUTO ends the plan, and leaving the buffer's range ends the loop early.
    for (int i = 0; fill >= 0 && fill <= rc->buffer_size; ++i) {
      time += duration;
      fill += rc->vbv_max_rate * duration;
      const int planned = fenc->i_planned_type[i];
      if (planned == H264_TYPE_AUTO) break;
      const int kind = h264_is_intra_type(planned) ? SLICE_TYPE_I
                       : h264_is_b_type(planned)   ? SLICE_TYPE_B
                                                   : SLICE_TYPE_P;
      fill -= PredictBits(rc->pred[kind], qscales[kind], fenc->i_planned_satd[i]);
      duration = fenc->f_planned_cpb_duration[i];
    }
    const double half_refill = time * rc->vbv_max_rate * 0.5;
    // The goal is the present fill plus half of what arrives, up to half the buffer. With a size
    // of 1000, a fill of 300 and 200 arriving, an end below 400 makes q coarser by 1 %.
    if (fill < std::min(rc->buffer_fill + half_refill, rc->buffer_size * 0.5)) {
      q *= 1.01;
      raised = true;
    } else if (rc->b_vbv_min_rate && fill > std::clamp(rc->buffer_fill - half_refill,
                                                       rc->buffer_size * 0.8, rc->buffer_size)) {
      q /= 1.01;
      lowered = true;
    } else {
      break;
    }
  }
  return q;
}

// Knows nothing but this picture.
double QscaleForBuffer(const h264_t* h, double q) {
  const h264_ratecontrol_t* const rc = h->rc;
  const int type = h->sh.i_type;
  const double q0 = q;
  const double fill = rc->buffer_fill / rc->buffer_size;
  // A buffer that is 30 % full divides q by 0.6; the most this does is to double it.
  if ((type == SLICE_TYPE_P || rc->last_non_b_pict_type == SLICE_TYPE_I) && fill < 0.5) {
    q /= std::clamp(2.0 * fill, 0.5, 1.0);
  }
  // Neither more than half the buffer nor less than half the refill; a buffer of less than five
  // pictures may go to one.
  double bits = PredictBits(rc->pred[type], q, rc->last_satd);
  const double max_fill = rc->buffer_size * rc->fps >= 5 * rc->vbv_max_rate ? 2 : 1;
  const double min_fill = rc->single_frame_vbv ? 1 : 2;
  if (bits > rc->buffer_fill / max_fill) {
    // With 400 in the buffer and 400 bits predicted, half of the fill is allowed: the share is 0.5
    // and q doubles. The floor of 0.2 limits the rise to five times.
    const double share = std::clamp(rc->buffer_fill / (max_fill * bits), 0.2, 1.0);
    q /= share;
    bits *= share;
  }
  // Takes back what the steps above overdid. As the result is never below q0, this can't make the
  // picture finer than was asked.
  if (bits < rc->buffer_rate / min_fill) {
    q *= std::clamp(bits * min_fill / rc->buffer_rate, 0.001, 1.0);
  }
  return std::max(q0, q);
}

// Bits that would overflow the buffer are better spent. B pictures count with the one that they
// lead up to.
double SpendOverflow(const h264_t* h, double q) {
  const h264_ratecontrol_t* const rc = h->rc;
  const h264_frame_t* const fenc = h->fenc;
  const double bits = PredictBits(rc->pred[SLICE_TYPE_P], q, rc->last_satd);
  double b_bits =
      rc->bframes * PredictBits(rc->pred_b_from_p, q * h->param.rc.f_pb_factor, rc->last_satd);
  double b_duration = 0;
  for (int i = 0; i < rc->bframes; ++i) b_duration += fenc->f_planned_cpb_duration[i];
  // B pictures that take more than arrives while they last don't help against an overflow, so they
  // are left out.
  if (b_bits > b_duration * rc->vbv_max_rate) b_bits = 0;
  // The bits that have to go for the buffer to end up just full. At a size of 1000, a fill of 900
  // and 300 arriving that is 200; 100 predicted bits then halve q. The second term keeps the
  // picture from growing beyond half the buffer.
  const double space =
      rc->buffer_fill + (b_duration + fenc->f_duration) * rc->vbv_max_rate - rc->buffer_size;
  if (bits + b_bits >= space) return q;
  return q * std::max((bits + b_bits) / space, bits / (0.5 * rc->buffer_size));
}

// Adjusts the estimate to what the buffer can take.
double ClipQscale(const h264_t* h, double q) {
  const h264_ratecontrol_t* const rc = h->rc;
  const int type = h->sh.i_type;
  const double q0 = q;
  double lmax = rc->lmax;
  // Counts from the estimate before the buffer had its say, so qp_novbv has to be set before this
  // call.
  if (rc->rate_factor_max_increment > 0)
    lmax = std::min<double>(lmax, qp2qscale(rc->qp_novbv + rc->rate_factor_max_increment));
  if (rc->b_vbv && rc->last_satd > 0) {
    q = h->param.rc.i_lookahead ? QscaleForPlan(h, q) : QscaleForBuffer(h, q);
    // Spending an overflow may at most halve the qscale, which is 6 QP.
    if (type == SLICE_TYPE_P && !rc->single_frame_vbv) q = std::max(q0 / 2, SpendOverflow(h, q));
    const double bits = PredictBits(rc->pred[type], q, rc->last_satd);
    // Nothing larger than what is in the buffer can be sent. The small floor keeps the division
    // defined when the fill is zero or below.
    const double limit = std::min(rc->frame_size_maximum, std::max(rc->buffer_fill, 0.001));
    if (bits > limit) q *= bits / limit;
    // Without a minimum rate the buffer may make pictures coarser, but not finer.
    if (!rc->b_vbv_min_rate) q = std::max(q0, q);
  }
  // The inner maximum keeps the range valid when the reduced lmax falls below lmin.
  return std::clamp(q, rc->lmin, std::max(rc->lmin, lmax));
}

// How far the stream is from what it should have taken by now.
double Overflow(const h264_t* h) {
  const h264_ratecontrol_t* const rc = h->rc;
  const int64_t* const sizes = h->stat.i_frame_size;
  const auto bits = static_cast<double>(8 * (sizes[0] + sizes[1] + sizes[2]));
  const double wanted = rc->seconds_coded * rc->bitrate;
  if (wanted <= 0) return 1;
  // The tolerance grows with the root of the time coded. At 1 Mbit/s, a tolerance of 1 and 4
  // seconds it is 4 Mbit; 5 Mbit spent instead of 4 give 1.25.
  const double buffer = 2 * std::max<double>(h->param.rc.f_rate_tolerance, 0.01) * rc->bitrate *
                        std::max(1.0, std::sqrt(rc->seconds_coded));
  return std::clamp(1 + (bits - wanted) / buffer, 0.5, 2.0);
}

// The rate equation: pictures that last are worth more, busy ones less.
double Complexity(h264_t* h) {
  h264_ratecontrol_t* const rc = h->rc;
  // A mean in which older pictures lose half their weight each time: 1000 and then 2000, at a
  // relative duration of 1, give 2500 / 1.5, about 1667. The sums are kept up to date even where
  // the tree makes the result independent of them.
  rc->short_term_cplxsum = 0.5 * rc->short_term_cplxsum + rc->last_satd / RelativeDuration(h);
  rc->short_term_cplxcount = 0.5 * rc->short_term_cplxcount + 1;
  // The tree of references has weighed the macroblocks already.
  if (h->param.rc.b_mb_tree) return std::pow(1 / RelativeDuration(h), 1 - h->param.rc.f_qcompress);
  return std::pow(rc->short_term_cplxsum / rc->short_term_cplxcount, 1 - rc->qcompress);
}

double RateEstimate(h264_t* h) {
  h264_ratecontrol_t* rc = h->rc;
  const int type = h->sh.i_type;
  const bool constant_quality = rc->rate_factor_constant > 0;
  // Complexity reads last_satd, so the analysis comes first.
  rc->last_satd = h264_rc_analyse_slice(h);
  // Kept so that a key picture in a broadcast can be taken out of the sums again.
  const double cplxsum = rc->short_term_cplxsum;
  const double cplxcount = rc->short_term_cplxcount;
  double q = Complexity(h);
  // A key picture is no busier than those around it, it only has nothing to predict from. Where one
  // comes every second, the next pictures would be starved each time.
  if (h->param.i_usage == kH264UsageBroadcast && type == SLICE_TYPE_I && cplxcount > 0) {
    rc->short_term_cplxsum = cplxsum;
    rc->short_term_cplxcount = cplxcount;
  }
  if (!std::isfinite(q) || rc->last_satd == 0) {
    q = rc->last_qscale_for[type];
  } else {
    // h264_ratecontrol_end divides by this to learn how many bits a unit of complexity costs.
    rc->last_rceq = q;
    q *= constant_quality ? 1 / rc->rate_factor_constant : rc->cplxr_sum / rc->wanted_bits_window;
  }
  q = h264_zone_qscale(h, h->fenc->i_frame, q);
  double overflow = 1;
  // With a minimum rate the buffer itself holds the stream to its rate.
  if (!constant_quality && !rc->b_vbv_min_rate && rc->last_satd != 0) overflow = Overflow(h);
  q *= overflow;

  const double ip_factor = std::abs(h->param.rc.f_ip_factor);
  if (type == SLICE_TYPE_I && h->param.i_keyint_max > 1 &&
      rc->last_non_b_pict_type != SLICE_TYPE_I) {
    // An intra picture amid others ignores its own estimate and takes the recent mean QP, made
    // finer by the factor, so that quality doesn't jump at it.
    q = qp2qscale(static_cast<float>(rc->accum_p_qp / rc->accum_p_norm)) / ip_factor;
  } else if (h->i_frame > 0 && !BitrateChanged(rc) && !constant_quality) {
    const double last = rc->last_qscale_for[type];
    // Faster where the rate is missed.
    const double up = overflow > 1.1 && h->i_frame > 3 ? rc->lstep * rc->lstep : rc->lstep;
    const double down = overflow < 0.9 ? rc->lstep * rc->lstep : rc->lstep;
    // Limits the change against the last picture of the same type. With i_qp_step 4 that is 4 QP
    // either way, and 8 where lstep counts twice.
    q = std::clamp(q, last / down, last * up);
  } else if (h->i_frame == 0 && constant_quality && rc->qcompress != 1) {
    q = qp2qscale(rc->initial_qp) / ip_factor;
  }

  rc->qp_novbv = qscale2qp(static_cast<float>(q));
  // Straight after a change of bitrate the buffer isn't asked; QpAfterBitrateChange still moves
  // the result.
  q = BitrateChanged(rc) ? qp2qscale(rc->qp_novbv) : ClipQscale(h, q);
  rc->last_qscale_for[type] = q;
  // Gives the first P picture something real to be limited by instead of the start value.
  if (h->fenc->i_frame == 0) rc->last_qscale_for[SLICE_TYPE_P] = q * ip_factor;
  return q;
}

// B pictures are coarser than their references: what they spoil is seen once.
float QpOfB(const h264_t* h) {
  const h264_ratecontrol_t* const rc = h->rc;
  // A factor of 1.3 is about 2.3 QP.
  const auto coarser = static_cast<float>(6.0 * std::log2(h->param.rc.f_pb_factor));
  const h264_frame_t* const refs[2] = {h->fref[0][0], h->fref[1][0]};
  float qp[2];
  float distance[2];
  bool intra[2];
  for (int i = 0; i < 2; ++i) {
    qp[i] = refs[i]->f_qp_avg_rc;
    // A B picture used as a reference was itself coded coarser by this half; taking it off
    // compares like with like.
    if (refs[i]->i_type == H264_TYPE_BREF) qp[i] -= coarser / 2;
    intra[i] = h264_is_intra_type(refs[i]->i_type);
    distance[i] = static_cast<float>(std::abs(refs[i]->i_poc - h->fenc->i_poc));
  }
  float mean;
  if (intra[0] && intra[1]) {
    // Between two intra pictures the mean is too fine, so the offset brings it to the level of P
    // pictures.
    mean = (qp[0] + qp[1]) / 2 + static_cast<float>(rc->ip_offset);
  } else if (intra[0] || intra[1]) {
    mean = qp[intra[0] ? 1 : 0];  // Intra pictures are finer than the rest.
  } else {
    // The nearer reference counts more: QP 30 at distance 1 and QP 36 at distance 2 give (30 * 2 +
    // 36 * 1) / 3 = 32.
    mean = (qp[0] * distance[1] + qp[1] * distance[0]) / (distance[0] + distance[1]);
  }
  return mean + (h->fenc->b_kept_as_ref ? coarser / 2 : coarser);
}

void PlanB(h264_t* h, float qp) {
  h264_ratecontrol_t* const rc = h->rc;
  rc->qp_novbv = qp;
  // The same reference whose i_satd later trains pred_b_from_p in h264_ratecontrol_end; the two
  // have to agree.
  const int satd = h->fref[1][h->i_ref[1] - 1]->i_satd;
  rc->frame_size_planned =
      std::min(PredictBits(rc->pred_b_from_p, qp2qscale(qp), satd), rc->frame_size_maximum);
  rc->last_satd = h264_rc_analyse_slice(h);
}

void PlanFrameSize(h264_t* h, double qscale) {
  h264_ratecontrol_t* rc = h->rc;
  double planned = PredictBits(rc->pred[h->sh.i_type], qscale, rc->last_satd);
  // A buffer of hardly more than one picture leaves no choice: the picture gets what arrives in
  // its time.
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
  // From 500000 to 700000 the steps are 561250 and 630003, the next being beyond the goal: QP
  // falls by 2. A change to 550000 moves nothing.
  for (double rate = std::floor(from * 1.1225); rate < to; rate = std::floor(rate * 1.1225)) {
    qp += step;
  }
  rc->short_term_cplxsum = rc->last_satd / RelativeDuration(h);
  rc->short_term_cplxcount = 1;
  // The window is rescaled as if the new rate had applied before, so the next estimates start from
  // the right ratio. That needs i_bitrate_prev still to hold the old rate.
  rc->wanted_bits_window *= static_cast<double>(rc->i_bitrate_cur) / rc->i_bitrate_prev;
  rc->qp_novbv = static_cast<float>(qp);
  rc->last_qscale_for[h->sh.i_type] = qp2qscale(rc->qp_novbv);
  return rc->qp_novbv;
}

// The first pass knows best what a picture takes.
void PlanByNotes(h264_t* h, double qscale) {
  h->rc->frame_size_planned = std::min(h264_pass2_bits(h, qscale), h->rc->frame_size_maximum);
}

void SizeBuffer(h264_t* h) {
  h264_ratecontrol_t* const rc = h->rc;
  h264_param_rc_t& param = h->param.rc;
  // It holds at least one picture.
  param.i_vbv_buffer_size =
      std::max(param.i_vbv_buffer_size, FloatToInt32(param.i_vbv_max_bitrate / rc->fps));
  // The parameters count in thousands of bits, the state in bits. h264_hrd_init gets pointers, so
  // its values are the ones used below.
  double rate = param.i_vbv_max_bitrate * 1000.0;
  double size = param.i_vbv_buffer_size * 1000.0;
  if (h->param.i_nal_hrd) h264_hrd_init(h, &rate, &size);
  SetBuffer(rc, rate, size);
  rc->single_frame_vbv = rc->buffer_rate * 1.1 > rc->buffer_size;
}

void InitBuffer(h264_t* h) {
  SizeBuffer(h);
  h264_ratecontrol_t* const rc = h->rc;
  const h264_param_rc_t& param = h->param.rc;
  // Marks a constant rate: an average-rate stream whose maximum is no higher than its bitrate and
  // that has no first pass to follow.
  rc->b_vbv_min_rate = param.i_rc_method == H264_RC_ABR && !param.b_stat_read &&
                       param.i_vbv_max_bitrate <= param.i_bitrate;
  double fill = param.f_vbv_buffer_init;
  // Up to 1 the start value is a share, above that an amount: 600 for a buffer of 1000 means 0.6.
  // At least one picture's refill is there from the start.
  if (fill > 1) fill /= param.i_vbv_buffer_size;
  fill = std::clamp(std::max(fill, rc->buffer_rate / rc->buffer_size), 0.0, 1.0);
  rc->buffer_fill_final = rc->buffer_fill = rc->buffer_size * fill;
}

float ConstantQp(const h264_t* h) {
  const float* const constant = h->rc->qp_constant;
  // A B picture used as a reference lies between the two, rounded down: B 25 and P 23 give 24.
  const float qp = h->fenc->i_type == H264_TYPE_BREF
                       ? std::floor((constant[SLICE_TYPE_B] + constant[SLICE_TYPE_P]) / 2)
                       : constant[h->sh.i_type];
  const h264_zone_t* const zone = h264_zone_of(h, h->fenc->i_frame);
  if (!zone) return qp;
  return zone->b_force_qp ? qp + static_cast<float>(zone->i_qp) - constant[SLICE_TYPE_P]
                          : qp - 6 * std::log2(zone->f_bitrate_factor);
}

// After a picture of so many bits. An empty buffer starts again from nothing, a full one takes no
// more, unless what can't be used is sent in vain. Returns how many bytes that takes.
int UpdateVbv(h264_t* h, int bits) {
  h264_ratecontrol_t* const rc = h->rc;
  // The picture leaves before the refill arrives, and the floor at zero lies between the two
  // steps, so a shortfall isn't carried on.
  rc->buffer_fill_final = std::max(rc->buffer_fill_final - bits, 0.0);
  rc->buffer_fill_final += h->fenc->f_duration * rc->vbv_max_rate;
  const double excess = rc->buffer_fill_final - rc->buffer_size;
  if (!rc->b_vbv || excess <= 0) return 0;
  if (h->param.rc.b_filler) {
    const int smallest = 6 - h->param.b_annexb;  // of a unit
    // Rounded up to whole bytes: 100 bits too many take 13 bytes. A unit has a smallest size, so a
    // tiny excess costs more than it is.
    const int filler = std::max(static_cast<int>(std::ceil(excess / 8)), smallest);
    rc->buffer_fill_final -= 8.0 * filler;
    return filler;
  }
  rc->buffer_fill_final = rc->buffer_size;
  return 0;
}

// In a broadcast all pictures are predicted from the last key picture alone. Where nothing moves,
// that one decides how well they are seen: it is fine, even if it takes long, and what it has left
// out isn't coded again with each of the others.
void SpendOnStillPictures(h264_t* h) {
  constexpr float kCoarsestStill = 33;
  constexpr double kLongestSeconds = 2;
  constexpr int64_t kStillPart = 20;  // Less than this part of what a picture shows is new.
  h264_ratecontrol_t* const rc = h->rc;
  if (h->sh.i_type == SLICE_TYPE_I) {
    // True when the previous picture that wasn't B was P and nothing has moved since the last key
    // picture. The caller updates last_non_b_pict_type after this for that reason.
    const bool stood = rc->last_non_b_pict_type == SLICE_TYPE_P && !rc->moves;
    rc->moves = false;
    if (!stood) return;
    // Bits predicted at a qscale of 1, divided by the bits allowed, are the qscale needed: 4 Mbit
    // against two seconds at 1 Mbit/s give 2.
    const double bits = PredictBits(rc->pred[SLICE_TYPE_I], 1, rc->last_satd);
    const auto qscale = static_cast<float>(bits / (kLongestSeconds * rc->bitrate));
    const float qp = qscale2qp(std::max(qscale, qp2qscale(kCoarsestStill)));
    // Lowers the upper limit for this picture to QP 33, or to a coarser value if the two seconds
    // need it. The limit is never raised.
    rc->qp_coarsest = std::clamp(qp, rc->qp_finest, rc->qp_coarsest);
  } else if (kStillPart * rc->last_satd > h->fenc->i_cost_est_aq[0][0]) {
    rc->moves = true;
  } else {
    // While nothing moves, pictures are no finer than the key picture was.
    rc->qp_finest = std::clamp(rc->key_qp, rc->qp_finest, rc->qp_coarsest);
  }
}

}  // namespace

float h264_relative_duration(const h264_t* h, float seconds) {
  // Measured against 0.04 s, or against half of that with two views.
  return h264_clip_duration(h, seconds) / (0.04f / static_cast<float>(h264_views(h)));
}

// QP 12 is 0.85 and each 6 QP double it, so QP 24 is 3.4. The inverse below needs a qscale above
// zero.
float qp2qscale(float qp) { return 0.85f * std::exp2((qp - 12.0f) / 6.0f); }
float qscale2qp(float qscale) { return 12.0f + 6.0f * std::log2(qscale / 0.85f); }

float predict_size(const predictor_t& p, float qscale, float var) {
  // The coefficient and the offset are decaying sums, and dividing by the count, which decays with
  // them, makes them means.
  return (p.coeff * var + p.offset) / (qscale * p.count);
}

void update_predictor(predictor_t* p, float qscale, float var, float bits) {
  // Nearly empty pictures say nothing about the slope.
  if (var < 10) return;
  const float old_coeff = p->coeff / p->count;
  const float old_offset = p->offset / p->count;
  float new_coeff = std::max((bits * qscale - old_offset) / var, p->coeff_min);
  // The slope moves by at most 1.5 times and the offset takes the rest. From slope 1 and offset 0,
  // a var of 1000 with bits * qscale of 2000 gives slope 1.5 and offset 500. Where the rest would
  // be negative, the unclipped slope is used with offset 0.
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

void h264_ratecontrol_set_constants(h264_t* h) {
  h264_ratecontrol_t* rc = h->rc;
  const h264_param_rc_t& param = h->param.rc;
  rc->ip_offset = h264_ip_offset(param);
  const double pb_offset = 6.0 * std::log2(param.f_pb_factor);
  const double offsets[3] = {0, pb_offset, -rc->ip_offset};
  for (int type = 0; type < 3; ++type) {
    const double qp = std::clamp(param.i_qp_constant + offsets[type], 0.0, double{QP_MAX_SPEC});
    rc->qp_constant[type] = static_cast<float>(std::floor(qp + 0.5));
  }
  if (param.i_rc_method == H264_RC_CRF) {
    const double complexity = rc->nmb * (h->param.i_bframe ? 120.0 : 80.0);
    // The tree of references makes most macroblocks finer.
    const float coarser = param.b_mb_tree ? (1 - param.f_qcompress) * 13.5f : 0.0f;
    // Solved so that a picture of this assumed complexity gets just the quantiser asked for;
    // RateEstimate then multiplies by the inverse.
    rc->rate_factor_constant =
        std::pow(complexity, 1 - rc->qcompress) / qp2qscale(param.f_rf_constant + coarser);
    if (param.f_rf_constant_max > 0)
      rc->rate_factor_max_increment = std::max(param.f_rf_constant_max - param.f_rf_constant, 0.0f);
  }
}

// Sets up the state in the order in which it is needed: frame rate, bitrate and macroblock count
// come before the buffer and the constants that are derived from them. Returns -1 when memory is
// short.
int h264_ratecontrol_new(h264_t* h) {
  auto* rc = static_cast<h264_ratecontrol_t*>(h264_malloc(sizeof(h264_ratecontrol_t)));
  if (!rc) return -1;
  *rc = {};
  h->rc = rc;
  h264_param_t& param = h->param;
  rc->fps = static_cast<double>(param.i_fps_num) / param.i_fps_den;
  if (param.rc.b_mb_tree)
    param.rc.f_pb_factor = 1;  // B pictures inherit nothing and so are coarser.
  rc->qcompress = param.rc.b_mb_tree ? 1 : param.rc.f_qcompress;
  rc->initial_qp = param.rc.i_rc_method == H264_RC_CRF ? param.rc.f_rf_constant : 24.0f;
  rc->bitrate = param.rc.i_bitrate * 1000.0;
  rc->nmb = h->mb.i_mb_count;
  rc->i_bitrate_prev = rc->i_bitrate_cur = static_cast<uint32_t>(rc->bitrate);

  rc->b_vbv = param.rc.i_vbv_buffer_size > 0;
  rc->cbr_decay = 1;
  if (rc->b_vbv) InitBuffer(h);
  h264_ratecontrol_set_constants(h);
  h->mb.b_variable_qp = 1;

  // Calls begin small: a burst would be late. Elsewhere the first second counts like any other.
  ResetEstimator(rc, param.i_usage != 0 ? 0.1 : 0.01);
  rc->last_non_b_pict_type = SLICE_TYPE_I;
  // As a qscale ratio: a step of 6 QP is a factor of 2.
  rc->lstep = std::exp2(param.rc.i_qp_step / 6.0);
  rc->lmin = qp2qscale(static_cast<float>(param.rc.i_qp_min));
  rc->lmax = qp2qscale(static_cast<float>(param.rc.i_qp_max));
  for (int type = 0; type < 3; ++type) {
    rc->last_qscale_for[type] = qp2qscale(rc->initial_qp);
    // Intra pictures start with a prediction half as high again; the predictors correct themselves
    // as pictures are coded.
    const float coeff = type == SLICE_TYPE_I ? 1.5f : 1.0f;
    rc->pred[type] = {coeff / 2, coeff, 1.0f, 0.5f, 0.0f};
    for (predictor_t& row : rc->row_preds[type]) row = {0.0625f, 0.25f, 1.0f, 0.5f, 0.0f};
  }
  rc->pred_b_from_p = {0.25f, 0.5f, 1.0f, 0.5f, 0.0f};
  return 0;
}

void h264_ratecontrol_delete(h264_t* h) {
  aligned_free(h->rc);
  h->rc = nullptr;
}

void h264_ratecontrol_reconfig(h264_t* h) {
  h264_ratecontrol_t* const rc = h->rc;
  // The second pass has planned the whole film with the old settings, so they stay.
  if (h264_pass2_plans(h)) return;
  h264_ratecontrol_set_constants(h);
  // With HRD the buffer is described in the stream itself and can't be resized along the way.
  if (!rc->b_vbv || h->param.i_nal_hrd) return;
  h264_param_rc_t& param = h->param.rc;
  if (rc->b_vbv_min_rate) {
    param.i_vbv_max_bitrate = param.i_bitrate;
    rc->bitrate = param.i_bitrate * 1000.0;
    // Setting only the current rate makes the next estimate see a change and go through
    // QpAfterBitrateChange.
    rc->i_bitrate_cur = static_cast<uint32_t>(rc->bitrate);
  }
  SizeBuffer(h);
  rc->buffer_fill_final = std::min(rc->buffer_fill_final, rc->buffer_size);
}

void h264_ratecontrol_set_bitrate(h264_t* h) {
  h264_ratecontrol_t* rc = h->rc;
  const double before = rc->bitrate;
  rc->bitrate = h->param.rc.i_bitrate * 1000.0;
  rc->i_bitrate_cur = static_cast<uint32_t>(rc->bitrate);
  if (rc->bitrate != before) {
    // The buffer becomes one second at the new rate, and its fill is scaled by the same ratio, so
    // it stands for as much time as before.
    SetBuffer(rc, rc->bitrate, rc->bitrate);
    rc->buffer_fill *= rc->bitrate / before;
    rc->buffer_fill_final *= rc->bitrate / before;
  }
  if (static_cast<uint32_t>(rc->fps) != h->param.i_fps_num) rc->fps = h->param.i_fps_num;
}

void h264_ratecontrol_start(h264_t* h, int i_force_qp, int overhead) {
  h264_ratecontrol_t* rc = h->rc;
  const int type = h->sh.i_type;
  if (AltModel(h)) {
    // Starts afresh for each picture, so that nothing learned from earlier sizes has a say.
    ResetEstimator(rc, 0.01);
    rc->buffer_fill_final = h->param.rc.f_vbv_buffer_init * rc->buffer_size;
    rc->short_term_cplxsum = rc->last_satd / RelativeDuration(h);
    rc->short_term_cplxcount = 1;
    rc->i_bitrate_prev = rc->i_bitrate_cur;  // All of this starts from the new rate.
  }

  std::fill_n(h->fdec->i_row_bits, h->mb.i_mb_height, 0);
  std::fill_n(h->fdec->f_row_qp, h->mb.i_mb_height, 0.0f);
  std::fill_n(h->fdec->f_row_qscale, h->mb.i_mb_height, 0.0f);
  rc->row_pred = rc->row_preds[type];
  rc->buffer_rate = h->fenc->f_duration * rc->vbv_max_rate;
  // A working copy for this picture; buffer_fill_final goes on in h264_ratecontrol_end. The
  // overhead has to be in bits like the fill.
  rc->buffer_fill = std::min(rc->buffer_fill_final, rc->buffer_size) - overhead;
  rc->frame_size_maximum = LargestFrame(h);
  // B pictures are coded after the one they lead up to and go on using its number.
  if (type != SLICE_TYPE_B) rc->bframes = h->fenc->i_bframes;

  // Reset for each picture, because SpendOnStillPictures narrows them.
  rc->qp_finest = static_cast<float>(h->param.rc.i_qp_min);
  rc->qp_coarsest = static_cast<float>(h->param.rc.i_qp_max);
  float qp = 0;
  if (h->param.rc.i_rc_method == H264_RC_CQP) {
    qp = ConstantQp(h);
  } else if (type == SLICE_TYPE_B) {
    qp = QpOfB(h);
    PlanB(h, qp);
    // Replaces the size that PlanB has predicted; the QP stays the one from the references.
    if (h264_pass2_plans(h)) PlanByNotes(h, qp2qscale(qp));
  } else if (h264_pass2_plans(h)) {
    const double qscale = h264_pass2_qscale(h);
    PlanByNotes(h, qscale);
    qp = qscale2qp(static_cast<float>(qscale));
  } else if (BitrateChanged(rc)) {
    qp = QpAfterBitrateChange(h);
    PlanFrameSize(h, qp2qscale(qp));
    // Only now, as PlanFrameSize still asks whether the rate has changed.
    rc->i_bitrate_prev = rc->i_bitrate_cur;
  } else {
    const double qscale = RateEstimate(h);
    PlanFrameSize(h, qscale);
    qp = qscale2qp(static_cast<float>(qscale));
  }
  if (i_force_qp != 0) {
    // The value is stored plus one so that 0 can mean none: 1 forces QP 0.
    qp = static_cast<float>(i_force_qp - 1);
  } else if (h->param.i_usage == kH264UsageBroadcast && h->param.rc.i_rc_method == H264_RC_ABR &&
             !h264_pass2_plans(h)) {
    SpendOnStillPictures(h);
  }
  qp = std::clamp(qp, rc->qp_finest, rc->qp_coarsest);

  rc->qpa_rc = rc->qpa_rc_prev = 0;
  rc->qpa_aq = rc->qpa_aq_prev = 0;
  rc->qp_start = rc->qpm = h->fdec->f_qp_avg_aq = qp;

  rc->accum_p_norm = 0.95 * rc->accum_p_norm + 1;
  // Intra pictures are raised by their offset, which makes this a mean at the level of P pictures.
  // RateEstimate reads it for the next intra picture.
  rc->accum_p_qp = 0.95 * rc->accum_p_qp + qp + (type == SLICE_TYPE_I ? rc->ip_offset : 0);
  if (type != SLICE_TYPE_B) rc->last_non_b_pict_type = type;
}

int h264_ratecontrol_qp(h264_t* h) {
  // Rounds to the nearest whole QP: 27.5 becomes 28.
  return std::clamp(static_cast<int>(h->rc->qpm + 0.5f), h->param.rc.i_qp_min,
                    h->param.rc.i_qp_max);
}

int h264_ratecontrol_end(h264_t* h, int bits) {
  h264_ratecontrol_t* rc = h->rc;
  // Until here a sum over the macroblocks, from here their mean, so this may run once per picture.
  rc->qpa_rc /= static_cast<float>(rc->nmb);
  h->fdec->f_qp_avg_rc = rc->qpa_rc;
  if (h->sh.i_type == SLICE_TYPE_I) rc->key_qp = rc->qpa_rc;
  h->fdec->f_qp_avg_aq = static_cast<float>(rc->qpa_aq) / static_cast<float>(rc->nmb);

  const float qscale = qp2qscale(rc->qpa_rc);
  const double factor = h->sh.i_type == SLICE_TYPE_B ? std::abs(h->param.rc.f_pb_factor) : 1.0;
  // Bits times qscale are about constant for a picture, whatever its quantiser. B pictures are
  // divided by their factor to count like the others.
  if (rc->last_rceq > 0) rc->cplxr_sum += bits * qscale / (rc->last_rceq * factor);
  rc->cplxr_sum *= rc->cbr_decay;
  rc->seconds_coded += h->fenc->f_duration;
  // Decays like cplxr_sum, since the estimate uses the ratio of the two.
  rc->wanted_bits_window =
      (rc->wanted_bits_window + h->fenc->f_duration * rc->bitrate) * rc->cbr_decay;

  if (h->sh.i_type == SLICE_TYPE_B) {
    rc->bframe_bits += bits;
    if (h->fenc->b_last_minigop_bframe) {
      // The bits of the whole group are shared out evenly: three B pictures with 9000 bits teach
      // the predictor 3000.
      update_predictor(&rc->pred_b_from_p, qscale,
                       static_cast<float>(h->fref[1][h->i_ref[1] - 1]->i_satd),
                       static_cast<float>(rc->bframe_bits / std::max(rc->bframes, 1)));
      rc->bframe_bits = 0;
    }
  }
  // Less than one unit of cost per macroblock is too little to learn from.
  if (rc->last_satd >= rc->nmb) {
    update_predictor(&rc->pred[h->sh.i_type], qscale, static_cast<float>(rc->last_satd),
                     static_cast<float>(bits));
  }
  if (h264_passes_picture(h) < 0) return -1;
  const int filler = UpdateVbv(h, bits);
  // Filler is returned in bytes, but it is sent too, so it counts as bits here.
  if (h->sps.vui.b_nal_hrd_parameters_present) h264_hrd_picture(h, bits + 8 * filler);
  return filler;
}

}  // namespace OrvanRTC
