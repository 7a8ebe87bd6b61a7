/*
 * Models the buffer of a decoder: what the stream states about it, and when the bits of each
 * picture enter and leave it. Rate and size are first rounded to values the stream can express,
 * and the caller gets the rounded ones back. At a buffering period the current fill is turned into
 * delays. The times of a key picture are built on these delays, so the fill has to be converted
 * before them; later pictures use the copies kept in rate control.
 */
#include "h264_encoder/control/hrd.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "h264_encoder/control/ratecontrol.h"

namespace OrvanRTC {
namespace {

constexpr double kClock = 90000;  // a second, of delays in the buffer

// Value and exponent; what doesn't fit is cut off.
int Quantise(double number, int smallest, int32_t* scale, int32_t* value) {
  // A size of 1000 with `smallest` 4 has three trailing zero bits, so the scale is 0, the value 62
  // and the result 992.
  const auto whole = static_cast<uint32_t>(number);
  *scale = std::clamp(std::countr_zero(whole) - smallest, 0, 15);
  *value = static_cast<int32_t>(whole >> (*scale + smallest));
  return *value << (*scale + smallest);
}

// Bits needed for the largest value, so 300 takes 9. Limited first, as a larger double may not fit
// the cast.
int Length(double largest, int most) {
  const double limited = std::min(largest, 2147483647.0);
  return std::clamp(static_cast<int>(std::bit_width(static_cast<uint32_t>(limited))), 4, most);
}

double SecondsOfTicks(const h264_t* h, int64_t ticks) {
  return static_cast<double>(ticks) * h->sps.vui.i_num_units_in_tick / h->sps.vui.i_time_scale;
}

}  // namespace

void h264_hrd_init(h264_t* h, double* rate, double* size) {
  constexpr int kRateUnit = 6;  // 64 bit/s
  constexpr int kSizeUnit = 4;  // 16 bits
  h264_vui_t& vui = h->sps.vui;
  h264_hrd_t& hrd = vui.hrd;
  hrd.b_cbr_hrd = h->param.i_nal_hrd == H264_NAL_HRD_CBR;
  hrd.i_bit_rate_unscaled =
      Quantise(*rate, kRateUnit, &hrd.i_bit_rate_scale, &hrd.i_bit_rate_value);
  hrd.i_cpb_size_unscaled =
      Quantise(*size, kSizeUnit, &hrd.i_cpb_size_scale, &hrd.i_cpb_size_value);
  *rate = hrd.i_bit_rate_unscaled;
  *size = hrd.i_cpb_size_unscaled;

  const double fields = 0.5 * vui.i_time_scale / vui.i_num_units_in_tick;  // a second has
  // A buffer of one second gives 90000, which takes 17 bits, so the length is 19.
  hrd.i_initial_cpb_removal_delay_length = 2 + Length(kClock * *size / *rate + 0.5, 22);
  hrd.i_cpb_removal_delay_length = Length(h->param.i_keyint_max * fields, 31);
  hrd.i_dpb_output_delay_length = Length(vui.i_max_dec_frame_buffering * fields, 31);
}

void h264_hrd_fullness(h264_t* h) {
  h264_ratecontrol_t* const rc = h->rc;
  const double to_clock = kClock / rc->vbv_max_rate;
  const double whole = std::floor(rc->buffer_size * to_clock);
  // A buffering period can't begin with nothing in the buffer.
  const double delay = std::max(std::floor(rc->buffer_fill_final * to_clock), 1.0);
  h->initial_cpb_removal_delay = static_cast<uint32_t>(delay);
  // Delay and offset together make up the whole buffer.
  h->initial_cpb_removal_delay_offset = static_cast<uint32_t>(std::max(whole - delay, 0.0));
  // Rounding down the delay gave away a fraction of a tick; the fill follows, so that it doesn't
  // exceed what the stream says.
  rc->buffer_fill_final = std::min(rc->buffer_fill_final, delay / to_clock);
}

void h264_hrd_picture(h264_t* h, int bits) {
  h264_ratecontrol_t* const rc = h->rc;
  h264_frame_t* const fenc = h->fenc;
  h264_hrd_times_t& times = fenc->hrd_timing;
  const double initial_delay = h->initial_cpb_removal_delay / kClock;
  if (h->i_frame == 0) {
    times.cpb_initial_arrival_time = 0;
    times.cpb_removal_time = rc->first_removal_time = initial_delay;
  } else {
    // Counted from the removal of the last key picture, which is replaced only after this use.
    times.cpb_removal_time =
        rc->first_removal_time + SecondsOfTicks(h, fenc->i_cpb_delay - h->i_cpb_delay_key);
    double earliest = times.cpb_removal_time - rc->initial_delay;
    if (fenc->b_keyframe) {
      rc->first_removal_time = times.cpb_removal_time;
      earliest = times.cpb_removal_time - initial_delay;
    } else if (!h->sps.vui.hrd.b_cbr_hrd) {
      earliest -= rc->initial_delay_offset;
    }
    // At a constant rate bits never stop coming.
    times.cpb_initial_arrival_time = h->sps.vui.hrd.b_cbr_hrd
                                         ? rc->last_arrival_time
                                         : std::max(rc->last_arrival_time, earliest);
  }
  // Kept for the pictures up to the next key picture; the times above still needed the former
  // values.
  if (fenc->b_keyframe) {
    h->i_cpb_delay_key = fenc->i_cpb_delay;
    rc->initial_delay = initial_delay;
    rc->initial_delay_offset = h->initial_cpb_removal_delay_offset / kClock;
  }
  // At 1000000 bit/s a picture of 40000 bits takes 0.04 s to arrive, and the next can't start
  // before that.
  times.cpb_final_arrival_time = rc->last_arrival_time =
      times.cpb_initial_arrival_time + bits / rc->vbv_max_rate;
  times.dpb_output_time = times.cpb_removal_time + SecondsOfTicks(h, fenc->i_dpb_output_delay);
}

}  // namespace OrvanRTC
