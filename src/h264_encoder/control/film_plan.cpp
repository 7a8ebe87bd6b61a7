/*
 * Gives each picture of a film a quantiser so that the expected sizes add up to the bitrate times
 * the length. Complexity is first averaged over neighbouring pictures; then a search by halving
 * steps finds the rate factor whose quantisers come closest to the budget without passing it. Each
 * trial computes quantisers forwards, limits their differences backwards, smooths them and sums
 * the bits. If there is a buffer limit, stretches that would drain the buffer are coarsened
 * afterwards and stretches that would fill it refined. The results are written into the caller's
 * entries.
 */
#include "h264_encoder/control/film_plan.h"

#include <algorithm>
#include <cmath>

#include "h264_encoder/control/ratecontrol.h"
#include "h264_encoder/control/zones.h"

namespace OrvanRTC {
namespace {

double Qp2Qscale(double qp) { return qp2qscale(static_cast<float>(qp)); }

// Made for a single call of h264_plan_film and holding only references to the encoder and the
// entries. The fields from last_qscale_for_ on have no value until Make and SetQscales set them.
class FilmPlan {
 public:
  FilmPlan(const h264_t* h, std::vector<ratecontrol_entry_t>* entries)
      : h_(*h), rc_(*h->rc), entries_(*entries) {}

  bool Make();

 private:
  // A field lasts one tick: with 1 unit in a time scale of 50, a picture of 2 fields lasts 0.04 s.
  double Seconds(int64_t fields) const {
    return static_cast<double>(fields) * h_.sps.vui.i_num_units_in_tick / h_.sps.vui.i_time_scale;
  }
  double RelativeDuration(const ratecontrol_entry_t& entry) const {
    return h264_relative_duration(&h_, static_cast<float>(Seconds(entry.i_duration)));
  }
  // How strongly a picture hangs on the one before: 1 without intra macroblocks, 0.75 when half
  // are intra, 0 when all are, as after a cut.
  double InterShare(const ratecontrol_entry_t& entry) const {
    const double intra = std::min(entry.i_count / rc_.nmb, 1.0);
    return 1 - intra * intra;
  }
  int Count() const { return static_cast<int>(entries_.size()); }

  void BlurComplexity();
  double RateEquation(int i, double rate_factor);
  double LimitDifference(int i, double q);
  void SetQscales(double rate_factor);
  double Squeeze(double q) const;
  double ExpectedBits();

  bool FindInterval(std::vector<double>* fills, int* first, int* last, bool overflow) const;
  bool Adjust(int first, int last, double factor);
  void FitBuffer(double available);

  const h264_t& h_;
  const h264_ratecontrol_t& rc_;
  std::vector<ratecontrol_entry_t>& entries_;
  std::vector<double> complexity_;

  // While quantisers are found, from the last picture to the first.
  double last_qscale_for_[3];
  double last_non_b_qscale_;
  int last_non_b_type_;
  double accum_p_qp_;
  double accum_p_norm_;
  double last_accum_p_norm_;
};

// A picture counts for its neighbours as well, up to the next cut.
void FilmPlan::BlurComplexity() {
  constexpr double kLeastWeight = 1e-4;
  const double reach = 2.0 * h_.param.rc.f_complexity_blur;
  complexity_.resize(entries_.size());
  for (int i = 0; i < Count(); ++i) {
    double sum = 0;
    double weights = 0;
    // False: it is too far away to count, as is all that lies behind it.
    const auto add = [&](int distance, double weight, const ratecontrol_entry_t& entry) {
      // `weight` is a copy, so the falloff with distance doesn't build up in the caller. Without
      // any intra blocks it drops below kLeastWeight at a distance of 43.
      weight *= std::exp(-distance * distance / 200.0);
      if (weight < kLeastWeight) return false;
      weights += weight;
      // Bits at quantiser scale 1 make pictures comparable whatever the first pass coded them
      // with.
      sum += weight * (qscale2bits(entry, 1) - entry.misc_bits) / RelativeDuration(entry);
      return true;
    };
    double weight = 1;
    // The share is applied before adding, so a picture that starts a new scene is left out.
    for (int j = 1; j < reach && i + j < Count(); ++j) {
      weight *= InterShare(entries_[i + j]);
      if (!add(j, weight, entries_[i + j])) break;
    }
    weight = 1;
    // Here the share is applied after adding: the picture that starts the scene still counts,
    // those before it don't. Distance 0 is the picture itself with weight 1, which keeps `weights`
    // above zero.
    for (int j = 0; j <= reach && j <= i; ++j) {
      if (!add(j, weight, entries_[i - j])) break;
      weight *= InterShare(entries_[i - j]);
    }
    complexity_[i] = sum / weights;
  }
}

double FilmPlan::RateEquation(int i, double rate_factor) {
  const ratecontrol_entry_t& entry = entries_[i];
  // With f_qcompress at 1 the power is 0 and all pictures get the same value; at 0.6, 32 times the
  // complexity gives 4 times the quantiser scale. With b_mb_tree only the duration counts.
  double q = h_.param.rc.b_mb_tree
                 ? std::pow(1 / RelativeDuration(entry), 1 - h_.param.rc.f_qcompress)
                 : std::pow(complexity_[i], 1 - rc_.qcompress);
  if (!std::isfinite(q) || entry.tex_bits + entry.mv_bits == 0) {
    // Already divided by the rate factor when SetQscales set it, so it is not divided again.
    q = last_qscale_for_[entry.SliceType()];
  } else {
    q /= rate_factor;
  }
  return h264_zone_qscale(&h_, i, q);
}

// Intra pictures follow those that refer to them, B pictures those that they refer to, and like
// pictures follow each other.
double FilmPlan::LimitDifference(int i, double q) {
  // Called from the last picture to the first, so what the fields call last is later in the film.
  const ratecontrol_entry_t& entry = entries_[i];
  const int type = entry.SliceType();
  if (type == SLICE_TYPE_I) {
    const double from_p =
        Qp2Qscale(accum_p_norm_ > 0 ? accum_p_qp_ / accum_p_norm_ : 0) / h_.param.rc.f_ip_factor;
    const double share = std::min(accum_p_norm_, 1.0);
    q = share * from_p + (1 - share) * q;
  } else if (type == SLICE_TYPE_B) {
    q = last_non_b_qscale_;
    if (!entry.IsReference()) q *= h_.param.rc.f_pb_factor;
  } else if (last_non_b_type_ == SLICE_TYPE_P && entry.tex_bits == 0) {
    q = last_qscale_for_[SLICE_TYPE_P];
  }
  // B pictures never get here, as last_non_b_type_ is never theirs. For the others, with lstep 2
  // and a neighbour at 10, q is held between 5 and 20.
  if (last_non_b_type_ == type && (type != SLICE_TYPE_I || last_accum_p_norm_ < 1)) {
    const double last = last_qscale_for_[type];
    q = std::clamp(q, last / rc_.lstep, last * rc_.lstep);
  }
  last_qscale_for_[type] = q;
  if (type != SLICE_TYPE_B) {
    last_non_b_type_ = type;
    last_non_b_qscale_ = q;
  }
  if (type == SLICE_TYPE_I) {
    last_accum_p_norm_ = accum_p_norm_;
    accum_p_norm_ = accum_p_qp_ = 0;
  } else if (type == SLICE_TYPE_P) {
    const double share = InterShare(entry);
    // A running average: three P pictures at 30 without intra blocks give 90 and a norm of 3. One
    // that is all intra sets both to 0.
    accum_p_qp_ = share * (qscale2qp(static_cast<float>(q)) + accum_p_qp_);
    accum_p_norm_ = share * (1 + accum_p_norm_);
  }
  return h264_zone_qscale(&h_, i, q);
}

// Bends towards the limits in place of stopping there.
double FilmPlan::Squeeze(double q) const {
  if (rc_.lmin >= rc_.lmax) return rc_.lmin;
  const double low = std::log(rc_.lmin);
  const double range = std::log(rc_.lmax) - low;
  // Runs from -0.5 at lmin to 0.5 at lmax. The middle stays where it is, while lmin itself lands
  // about 12 % into the range, so the limits are approached but not reached.
  const double place = (std::log(q) - low) / range - 0.5;
  return std::exp(low + range / (1 + std::exp(-4 * place)));
}

void FilmPlan::SetQscales(double rate_factor) {
  // Stands in for a complexity before any picture has been seen, with the same exponent as in
  // RateEquation.
  const double start = std::pow(rc_.nmb * (h_.param.i_bframe ? 120.0 : 80.0), 1 - rc_.qcompress);
  std::fill_n(last_qscale_for_, 3, start / rate_factor);
  last_non_b_qscale_ = start / rate_factor;
  last_non_b_type_ = -1;
  accum_p_qp_ = accum_p_norm_ = 0;
  last_accum_p_norm_ = 1;
  std::vector<double> qscales(entries_.size());
  // A pass of its own, because LimitDifference overwrites the last_qscale_for_ that RateEquation
  // reads.
  for (int i = 0; i < Count(); ++i) qscales[i] = RateEquation(i, rate_factor);
  for (int i = Count() - 1; i >= 0; --i) qscales[i] = LimitDifference(i, qscales[i]);

  // Then smooth, among pictures of a kind.
  constexpr double kWidest = 100;
  const double blur = std::min<double>(h_.param.rc.f_qblur, kWidest);
  // A blur of 0.5 reaches 1 picture to each side, a blur of 0 only the picture itself.
  const int reach = (static_cast<int>(4 * blur) | 1) / 2;
  for (int i = 0; i < Count(); ++i) {
    double sum = 0;
    double weights = 0;
    for (int j = std::max(i - reach, 0); j <= std::min(i + reach, Count() - 1); ++j) {
      if (entries_[j].SliceType() != entries_[i].SliceType()) continue;
      const double weight = blur > 0 ? std::exp(-(j - i) * (j - i) / (blur * blur)) : 1;
      sum += weight * qscales[j];
      weights += weight;
    }
    entries_[i].new_qscale = Squeeze(sum / weights);
  }
}

double FilmPlan::ExpectedBits() {
  double bits = 0;
  for (ratecontrol_entry_t& entry : entries_) {
    // The bits before this picture, without its own: 0 for the first.
    entry.expected_bits = bits;
    bits += qscale2bits(entry, entry.new_qscale);
  }
  return bits;
}

// From where the buffer is nearly empty to where it is nearly full; without `overflow` the other
// way round. `first` says where to look from. `fills` has one entry more, for what came before.
bool FilmPlan::FindInterval(std::vector<double>* fills, int* first, int* last,
                            bool overflow) const {
  const double size = rc_.buffer_size;
  double fill = (*fills)[*first];
  int start = -1;
  int end = -1;
  for (int i = *first; i < Count(); ++i) {
    const ratecontrol_entry_t& entry = entries_[i];
    const double change =
        Seconds(entry.i_cpb_duration) * rc_.vbv_max_rate - qscale2bits(entry, entry.new_qscale);
    fill = std::clamp(fill + (overflow ? change : -change), 0.0, size);
    (*fills)[i + 1] = fill;
    // The latest low point before a high one becomes the start; the first picture counts as one
    // whatever the fill. After a high point has been found, the next low one ends the search.
    if (fill <= 0.1 * size || i == 0) {
      if (end >= 0) break;
      start = i;
    } else if (fill >= 0.9 * size && start >= 0) {
      end = i;
    }
  }
  *first = start;
  *last = end;
  return start >= 0 && end >= 0;
}

// False when nothing can change any more.
bool FilmPlan::Adjust(int first, int last, double factor) {
  bool changed = false;
  // The buffer is already at its limit after `first`, so changing that picture wouldn't help,
  // unless it is the film's first.
  for (int i = first > 0 ? first + 1 : first; i <= last; ++i) {
    double& q = entries_[i].new_qscale;
    // Limited before it is compared, so that quantisers already at the limit count as unchanged
    // and the caller's loop can end.
    const double before = std::clamp(q, rc_.lmin, rc_.lmax);
    q = std::clamp(before * factor, rc_.lmin, rc_.lmax);
    changed |= q != before;
  }
  return changed;
}

void FilmPlan::FitBuffer(double available) {
  const double full = rc_.buffer_size;
  const double init = rc_.buffer_fill_final;
  std::vector<double> fills(entries_.size() + 1);
  double bits = 0;
  double before;
  // Bits are still 0 in the first round, so it only prevents underflow. Rounds go on until 99.5 %
  // of the budget is used or the total no longer grows by a whole bit.
  do {
    before = bits;
    int last;
    if (bits > 0) {
      // Where the buffer overflows there is room for what was saved elsewhere.
      const double factor = std::clamp(bits / available, 0.9, 0.999);
      fills[0] = init;
      // Goes on from the end of each interval, so that each is refined once a round.
      for (int first = 0; FindInterval(&fills, &first, &last, true); first = last) {
        if (!Adjust(first, last, factor)) break;
      }
    }
    // From here `fills` holds the empty part of the buffer, so its high points are where the
    // buffer runs dry.
    fills[0] = full - init;
    // Looks again from the same start, coarsening by 0.1 % a time, until the interval is gone or
    // all its quantisers are at lmax.
    for (int first = 0; FindInterval(&fills, &first, &last, false);) {
      if (!Adjust(first, last, 1.001)) break;
    }
    bits = ExpectedBits();
  } while (bits < 0.995 * available && std::floor(bits + 0.5) > std::floor(before + 0.5));
  for (int i = 0; i < Count(); ++i) entries_[i].expected_vbv = full - fills[i + 1];
}

bool FilmPlan::Make() {
  int64_t fields = 0;
  double constant = 0;
  for (const ratecontrol_entry_t& entry : entries_) {
    fields += entry.i_duration;
    constant += entry.misc_bits;
  }
  const double available = rc_.bitrate * Seconds(fields);
  // misc_bits are spent at any quantiser, so no plan can save them.
  if (available < constant) return false;

  BlurComplexity();
  // RateEquation may read these for pictures without texture and motion, before SetQscales has
  // run.
  std::fill_n(last_qscale_for_, 3, 1.0);
  // Starts at 1 to keep the division below from being one by zero.
  double expected = 1;
  for (int i = 0; i < Count(); ++i) expected += qscale2bits(entries_[i], RateEquation(i, 1));
  const double unit = available / expected;
  double rate_factor = 0;
  for (double step = 1e4 * unit; step > 1e-7 * unit; step /= 2) {
    rate_factor += step;
    SetQscales(rate_factor);
    // A larger factor means finer quantisers and more bits, so a step that passes the budget is
    // taken back.
    if (ExpectedBits() > available) rate_factor -= step;
  }
  // The last trial may have been taken back, so the quantisers are set once more. The floor avoids
  // a division by zero if no step was kept.
  SetQscales(std::max(rate_factor, 1e-7 * unit));
  if (rc_.b_vbv) FitBuffer(available);
  ExpectedBits();
  return true;
}

}  // namespace

// Texture shrinks a little faster than the quantiser scale grows, motion with its square root, the
// rest not at all. From scale 2 to 4, 1000 bits of texture, 100 of motion and 50 others become
// about 587.
double qscale2bits(const ratecontrol_entry_t& entry, double qscale) {
  const double before = Qp2Qscale(entry.qp);
  return (entry.tex_bits + 0.1) * std::pow(before / std::max(qscale, 0.1), 1.1) +
         entry.mv_bits * std::sqrt(std::max(before, 1.0) / std::max(qscale, 1.0)) + entry.misc_bits;
}

int h264_plan_film(const h264_t* h, std::vector<ratecontrol_entry_t>* entries) {
  return FilmPlan(h, entries).Make() ? 0 : -1;
}

}  // namespace OrvanRTC
