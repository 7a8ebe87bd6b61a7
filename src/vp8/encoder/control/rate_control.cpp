/*
 * Gives each frame a target in bits and a quantiser index to meet it, and learns from the size
 * that came out. The target comes from the frame's bandwidth, older debts and the buffer level;
 * setting it also sets active_worst_quality, which the quantiser bounds then adjust and the choice
 * of the index reads. That choice compares the target with a table of sizes times a learned
 * factor. After the coding projected_frame_size corrects this factor and is booked in
 * bits_off_target, from which the next targets follow. All of this state lives in vp8_comp and its
 * rc.
 */
#include "vp8/encoder/control/rate_control.h"

#include <algorithm>
#include <cstdint>
#include <limits>

#include "vp8/common/vp8_tables.h"

namespace OrvanRTC {
namespace {

constexpr int kMaxQ = 127;
constexpr int kMaxZeroBinOverQuant = 192;
constexpr int kFramesForAverages = 150;  // before them the averages say little

// The lowest quantisers that are worth their bits, by the highest that is allowed.
constexpr uint8_t kKeyFrameMinQ[128] = {
    0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,
    0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  1,  1,  1,  1,  1,  1,  1,  1,  2,  2,  2,  2,
    3,  3,  3,  3,  3,  3,  3,  3,  4,  4,  4,  4,  5,  5,  5,  5,  5,  5,  6,  6,  6,  6,
    7,  7,  8,  8,  8,  8,  9,  9,  10, 10, 10, 10, 11, 11, 11, 11, 12, 12, 13, 13, 13, 13,
    14, 14, 15, 15, 15, 15, 16, 16, 16, 16, 17, 17, 18, 18, 18, 18, 19, 19, 20, 20, 20, 20,
    21, 21, 21, 21, 22, 22, 23, 23, 24, 25, 25, 26, 26, 27, 28, 28, 29, 30};
// The tables differ in how far below the worst index a frame may go: from 127 a key frame may go
// down to 30, a golden one to 80 and another inter frame to 100.
constexpr uint8_t kGoldenFrameMinQ[128] = {
    0,  0,  0,  0,  1,  1,  1,  1,  1,  2,  2,  2,  3,  3,  3,  4,  4,  4,  5,  5,  5,  6,
    6,  6,  7,  7,  7,  8,  8,  8,  9,  9,  9,  10, 10, 10, 11, 11, 12, 12, 13, 13, 14, 14,
    15, 15, 16, 16, 17, 17, 18, 18, 19, 19, 20, 20, 21, 21, 22, 22, 23, 23, 24, 24, 25, 25,
    26, 26, 27, 27, 28, 28, 29, 29, 30, 30, 31, 31, 32, 32, 33, 33, 34, 34, 35, 35, 36, 36,
    37, 37, 38, 38, 39, 39, 40, 40, 41, 41, 42, 42, 43, 44, 45, 46, 47, 48, 49, 50, 51, 52,
    53, 54, 55, 56, 57, 58, 59, 60, 62, 64, 66, 68, 70, 72, 74, 76, 78, 80};
constexpr uint8_t kInterFrameMinQ[128] = {
    0,  0,  1,  1,  2,  3,  3,  4,  4,  5,  6,  6,  7,  8,  8,  9,  9,  10, 11, 11, 12, 13,
    13, 14, 15, 15, 16, 17, 17, 18, 19, 20, 20, 21, 22, 22, 23, 24, 24, 25, 26, 27, 27, 28,
    29, 30, 30, 31, 32, 33, 33, 34, 35, 36, 36, 37, 38, 39, 39, 40, 41, 42, 42, 43, 44, 45,
    46, 46, 47, 48, 49, 50, 50, 51, 52, 53, 54, 55, 55, 56, 57, 58, 59, 60, 60, 61, 62, 63,
    64, 65, 66, 67, 67, 68, 69, 70, 71, 72, 73, 74, 75, 75, 76, 77, 78, 79, 80, 81, 82, 83,
    84, 85, 86, 86, 87, 88, 89, 90, 91, 92, 93, 94, 95, 96, 97, 98, 99, 100};
// Percent.
constexpr uint8_t kKeyBoost[128] = {
    128, 129, 130, 131, 132, 133, 134, 135, 136, 137, 138, 139, 140, 141, 142, 143, 144, 145, 146,
    147, 148, 149, 150, 151, 152, 153, 154, 155, 156, 157, 158, 159, 160, 161, 162, 163, 164, 165,
    166, 167, 168, 169, 170, 171, 172, 173, 174, 175, 176, 177, 178, 179, 180, 181, 182, 183, 184,
    185, 186, 187, 188, 189, 190, 191, 192, 193, 194, 195, 196, 197, 198, 199, 200, 200, 201, 201,
    202, 203, 203, 203, 204, 204, 205, 205, 206, 206, 207, 207, 208, 208, 209, 209, 210, 210, 211,
    211, 212, 212, 213, 213, 214, 214, 215, 215, 216, 216, 217, 217, 218, 218, 219, 219, 220, 220,
    220, 220, 220, 220, 220, 220, 220, 220, 220, 220, 220, 220, 220, 220};

// Of a macroblock, in 1/512 bit.
int TableBits(vp8_frame_type kind, int q) {
  // The size is taken to fall as the quantiser step grows, by the DC step in key frames and the AC
  // step in others. A DC step of 100 gives 45000, nearly 88 bits for a macroblock.
  return kind == VP8_KEY_FRAME ? 4500000 / kVp8DcSteps[q] : 2850000 / kVp8AcSteps[q];
}

int ScaledTableBits(vp8_frame_type kind, int q, double factor) {
  return static_cast<int>(TableBits(kind, q) * factor + 0.5);
}

// Frames that build on older ones take more bits.
double DistanceFactor(const vp8_common& cm) {
  // Outside the frame-id mode the distance counts as 0 and the factor is 1. Inside it a distance
  // of 3 gives 1.357, and a longer one about 1.63.
  const int64_t distance = cm.frame_id_mode ? int64_t{cm.frame_id} - cm.last_ref_frame_id : 0;
  if (distance < 2) return 1.0;
  if (distance == 2) return 1.18;
  return distance == 3 ? 1.18 * 1.15 : 1.18 * 1.15 * 1.2;
}

// A reference, so that the correction after a frame changes the very factor its estimate was made
// with. Key, golden and other frames each learn their own.
double& FactorOf(vp8_comp* cpi) {
  if (cpi->common.frame_type == VP8_KEY_FRAME) return cpi->rc.key_factor;
  return vp8_is_golden_or_alt_ref(cpi) ? cpi->rc.golden_factor : cpi->rc.inter_factor;
}

// The factor with which the table's bits of this frame are estimated.
double EstimateFactor(vp8_comp* cpi) {
  const double factor = FactorOf(cpi);
  // Below zero the key factor is not learned yet, and the table is taken as it is.
  if (cpi->common.frame_type == VP8_KEY_FRAME) return factor < 0 ? 1.0 : factor;
  return factor * DistanceFactor(cpi->common);
}

// Each step of zero-bin over-quantisation saves a little less than the one before.
class OverQuantSavings {
 public:
  // Keeps its share between calls, so one object serves one run of steps: 1000 bits become 990,
  // then 980. Choosing the index and correcting the factor must both apply the same number of
  // steps, or the correction would blame the factor for what the zero bin saved.
  int Apply(int bits) {
    const int result = static_cast<int>(bits * share_);
    share_ = std::min(share_ + 0.0000390625, 0.999);
    return result;
  }

 private:
  double share_ = 0.99;
};

bool HasBufferModel(const vp8_comp* cpi) { return cpi->config.end_usage == VP8_USAGE_STREAMING; }

// What pictures overspend that nothing could make small, such as those of a turning camera, is paid
// back for half a second's rate only: later pictures would be left out for it.
void LimitToBuffer(vp8_rate_control* rc) {
  rc->bits_off_target = std::min(rc->bits_off_target, rc->maximum_buffer_size);
  rc->bits_off_target = std::max(rc->bits_off_target, -rc->target_bandwidth / 2);
  // Both counts agree after each booking, as the steering reads one or the other.
  rc->buffer_level = rc->bits_off_target;
}

// The layers above share the buffer that this frame has changed.
void AdvanceHigherLayers(vp8_comp* cpi, int frame_size) {
  // Starts above the current layer, so with a single layer nothing happens. Each layer earns one
  // frame's share at its own rate and pays for this frame's size.
  for (int i = cpi->current_layer + 1; i < cpi->config.number_of_layers; ++i) {
    vp8_rate_control& layer = cpi->layers[i];
    layer.bits_off_target +=
        static_cast<int>(static_cast<double>(layer.target_bandwidth) / layer.framerate) -
        frame_size;
    LimitToBuffer(&layer);
  }
}

// A dropped frame leaves its share to those that follow.
void RefundDroppedFrame(vp8_comp* cpi) {
  // The average share is booked and not per_frame_bandwidth, which decimation may have raised just
  // before.
  cpi->rc.bits_off_target += cpi->rc.average_frame_bandwidth;
  LimitToBuffer(&cpi->rc);
  AdvanceHigherLayers(cpi, 0);
}

// Percent by which the level lies off, at most `limit`.
int64_t PercentOff(int64_t difference, int64_t one_percent, int limit) {
  // A difference on the other side gives 0, not a negative percentage. The divisor has to be above
  // zero, which the callers ensure by adding 1 or taking at least 1.
  return std::clamp<int64_t>(difference / one_percent, 0, limit);
}

// Moves target and worst quantiser towards the optimal buffer level.
void SteerByBuffer(vp8_comp* cpi) {
  vp8_rate_control& rc = cpi->rc;
  const int64_t optimal = rc.optimal_buffer_level;
  const int64_t one_percent = 1 + optimal / 100;
  const int64_t total_bits = std::max<int64_t>(rc.total_bytes * 8, 1);
  const bool has_average = rc.normal_frames > kFramesForAverages;
  rc.active_worst_quality = rc.worst_quality;

  if (rc.buffer_level < optimal || rc.bits_off_target < optimal) {
    int64_t low = 0;
    if (HasBufferModel(cpi) && rc.buffer_level < optimal) {
      // With an optimal level of 600000 and 300000 in the buffer, one percent is 6001 and the
      // level lies 49 percent low, if undershoot_pct allows as much. Half of that is taken off:
      // the target loses 24.5 percent.
      low = PercentOff(optimal - rc.buffer_level, one_percent, cpi->config.undershoot_pct);
    } else if (rc.bits_off_target < 0) {
      // Here the debt is measured against all bits coded so far, so the same debt weighs less the
      // longer the stream runs.
      low = PercentOff(-100 * rc.bits_off_target, total_bits, cpi->config.undershoot_pct);
    }
    rc.this_frame_target -= static_cast<int32_t>(rc.this_frame_target * low / 200);

    if (has_average) {
      const int64_t critical =
          HasBufferModel(cpi) ? std::min(rc.buffer_level, rc.bits_off_target) : rc.bits_off_target;
      if (critical >= optimal) {
        rc.active_worst_quality = rc.normal_average_q;
      } else if (critical > optimal / 4) {
        const int64_t range = rc.worst_quality - rc.normal_average_q;
        // Goes evenly from worst_quality at a quarter of the optimal level to the average index at
        // the full level. With an optimal level of 600000, 375000 lies half-way between 150000 and
        // 600000 and gives the middle of the two. Below a quarter worst_quality stays, as set at
        // the top.
        rc.active_worst_quality =
            rc.worst_quality -
            static_cast<int32_t>(range * (critical - optimal / 4) / (3 * optimal / 4));
      }
    }
  } else {
    int64_t high = 0;
    if (HasBufferModel(cpi) && rc.buffer_level > optimal) {
      high = PercentOff(rc.buffer_level - optimal, one_percent, cpi->config.overshoot_pct);
    } else if (rc.bits_off_target > optimal) {
      high = PercentOff(100 * rc.bits_off_target, total_bits, cpi->config.overshoot_pct);
    }
    rc.this_frame_target += static_cast<int32_t>(rc.this_frame_target * high / 200);
    // With bits to spare, the limit is what inter frames have needed on average.
    if (has_average) rc.active_worst_quality = rc.normal_average_q;
  }

  rc.active_best_quality = rc.best_quality;
  // Leaves at least one index of room above the best, except where the best is already 127.
  rc.active_worst_quality =
      std::min(std::max(rc.active_worst_quality, rc.active_best_quality + 1), kMaxQ);
}

// In the frame-id mode the receiver's buffer is kept between a fifth and four fifths full.
int SteerByFullness(const vp8_comp* cpi, int target) {
  const vp8_rate_control& rc = cpi->rc;
  const auto maximum = static_cast<double>(rc.maximum_buffer_size);
  if (!cpi->common.frame_id_mode || maximum <= 0) return target;
  const double fullness = static_cast<double>(rc.buffer_level) / maximum;
  // What lies outside the band is spread over one second's frames. With a maximum of 1000000 at 25
  // frames a second, a buffer nine tenths full adds 100000 / 25 = 4000 bits to the target, and one
  // a tenth full takes 4000 away.
  const double excess = fullness > 0.8 ? fullness - 0.8 : fullness < 0.2 ? fullness - 0.2 : 0;
  return static_cast<int>(excess * maximum / rc.framerate + target);
}

int RecoverKeyOverspend(vp8_rate_control* rc, int bandwidth, int min_target) {
  // The debt is paid in parts, none of which pushes the target under its minimum. With a bandwidth
  // of 10000, a minimum of 2500, a debt of 5000 and an adjustment of 3000, this frame gets 7000
  // and 2000 stay owed.
  const int adjustment =
      std::min({rc->key_bitrate_adjustment, rc->key_overspend, bandwidth - min_target});
  rc->key_overspend -= adjustment;
  return std::max(bandwidth - adjustment, min_target);
}

int RecoverGoldenOverspend(vp8_rate_control* rc, int target, int min_target) {
  // At or below the minimum there is nothing to give, and the difference used below would be zero
  // or negative.
  if (rc->golden_overspend <= 0 || target <= min_target) return target;
  const int adjustment =
      std::min({rc->normal_bitrate_adjustment, rc->golden_overspend, target - min_target});
  rc->golden_overspend -= adjustment;
  return target - adjustment;
}

// Between two much better GOLDEN frames, the one half-way gets what the others give.
int ShapeGoldenInterval(const vp8_comp* cpi, int target, int min_target) {
  const int interval = cpi->current_golden_interval;
  if (cpi->last_boost <= 150 || cpi->frames_till_golden_update <= 0 || interval < 8) return target;
  // The sum over the interval stays the same while the target does. With a boost of 420, an
  // interval of 16 and a target of 10000, the share is 10 percent: fifteen frames get 9000, and
  // the eighth gets 10000 + 15 * 1000 = 25000.
  const int percent = std::clamp((cpi->last_boost - 100) >> 5, 1, 10);
  const int share =
      std::min(static_cast<int>(int64_t{target} * percent / 100), target - min_target);
  return cpi->frames_since_golden == interval >> 1 ? target + (interval - 1) * share
                                                   : target - share;
}

// In the standard mode all frames are predicted from the last key frame alone. Where nothing moves,
// that one decides how well they are seen: it is fine, even if it takes long.
int CoarsestQ(const vp8_comp* cpi) {
  constexpr int kCoarsestStill = 75;
  constexpr int kStillPercent = 90;
  constexpr int kLongestSeconds = 2;
  const vp8_common& cm = cpi->common;
  // Elsewhere the highest index is returned, which limits nothing.
  if (cm.frame_id_mode || cm.frame_type != VP8_KEY_FRAME || cpi->zero_mv_percent < kStillPercent) {
    return kMaxQ;
  }
  int q = std::max(kCoarsestStill, cpi->rc.best_quality);
  // Goes coarser than 75 only while the key frame would take more than two seconds of the target
  // rate: at 500000 bits a second, more than 1000000 bits.
  while (q < kMaxQ && vp8_estimate_bits_at_q(VP8_KEY_FRAME, q, cm.mb_count, cpi->rc.key_factor) >
                          kLongestSeconds * cpi->rc.target_bandwidth) {
    ++q;
  }
  return q;
}

}  // namespace

int vp8_estimate_bits_at_q(vp8_frame_type kind, int q, int macroblocks, double factor) {
  const int bits = ScaledTableBits(kind, q, factor);
  // Up to 2048 macroblocks the product is formed first and keeps the fractions: 100 macroblocks at
  // 700/512 bits make 136. Above that the shift comes first, so 700 would count as 1 bit for each
  // macroblock.
  const int64_t sum =
      macroblocks <= 2048 ? (int64_t{macroblocks} * bits) >> 9 : int64_t{bits >> 9} * macroblocks;
  return static_cast<int>(std::min<int64_t>(sum, std::numeric_limits<int32_t>::max()));
}

void vp8_calc_iframe_target_size(vp8_comp* cpi) {
  vp8_rate_control& rc = cpi->rc;
  const int bandwidth = rc.per_frame_bandwidth;
  int64_t target;
  if (cpi->common.frame_count == 0) {
    // The first frame has no averages to go by: two and a half frames' bandwidth, or one and a
    // half seconds' rate if that is less.
    target = std::min(int64_t{5} * bandwidth / 2, 3 * rc.target_bandwidth / 2);
  } else {
    const bool asked_for = (cpi->frame_flags & 1) != 0;
    const int q = asked_for ? rc.average_frame_q : rc.normal_average_q;
    int boost = 32;
    if (cpi->config.number_of_layers == 1) {
      boost = std::max(boost, static_cast<int>(2 * rc.output_framerate - 16));
    }
    // At 30 frames a second and an average index of 40 the boost is 44 * 168 / 100 = 73. Six
    // frames after the last key frame 73 * 6 / 15 leaves 29, and the target is 45/16 of the
    // bandwidth. The clamp to 16 and 32 keeps it between two and three times the bandwidth.
    boost = boost * kKeyBoost[q] / 100;
    if (cpi->frames_since_key < rc.output_framerate / 2) {
      boost = static_cast<int>(cpi->frames_since_key * boost / (rc.output_framerate / 2));
    }
    target = ((16 + std::clamp(boost, 16, 32)) * int64_t{bandwidth}) >> 4;
  }
  rc.this_frame_target = static_cast<int32_t>(std::min(target, int64_t{3} * bandwidth));
  // Key frames are not steered by the buffer, so a limit left by an earlier frame has to be undone
  // here.
  rc.active_worst_quality = rc.worst_quality;
}

void vp8_calc_pframe_target_size(vp8_comp* cpi) {
  vp8_rate_control& rc = cpi->rc;
  const int bandwidth =
      cpi->current_layer > 0 ? cpi->layer_frame_size[cpi->current_layer] : rc.per_frame_bandwidth;
  const int min_target = std::max(bandwidth / 4, 0);
  // With a single layer, a frame that refreshes the alternate reference keeps the target already
  // in this_frame_target and is just held to the minimum.
  const bool keeps_target = cpi->common.refresh_alt_ref_frame && cpi->config.number_of_layers == 1;
  if (!keeps_target) {
    // While a key frame's debt is open, paying it takes the place of steering by fullness. Golden
    // debt comes next and takes from what is left above the minimum.
    int target = rc.key_overspend > 0 ? RecoverKeyOverspend(&rc, bandwidth, min_target)
                                      : SteerByFullness(cpi, bandwidth);
    target = RecoverGoldenOverspend(&rc, target, min_target);
    rc.this_frame_target = ShapeGoldenInterval(cpi, target, min_target);
  }
  rc.this_frame_target = std::max(rc.this_frame_target, min_target);
  if (!cpi->common.refresh_alt_ref_frame) rc.inter_frame_target = rc.this_frame_target;

  if (rc.optimal_buffer_level > 0) {
    SteerByBuffer(cpi);
  } else {
    rc.active_worst_quality = rc.worst_quality;
  }
  if (cpi->config.end_usage == VP8_USAGE_CONSTRAINED_QUALITY) {
    // The worst index may not lie below the quality asked for, or that quality could not be
    // reached.
    rc.active_worst_quality = std::max(rc.active_worst_quality, cpi->cq_target_quality);
  }
}

bool vp8_pick_frame_size(vp8_comp* cpi) {
  if (cpi->common.frame_type == VP8_KEY_FRAME) {
    vp8_calc_iframe_target_size(cpi);
    return true;
  }
  vp8_calc_pframe_target_size(cpi);
  // A level below zero leaves the frame out, and false tells the caller so. Key frames have
  // returned before this and are never left out here.
  if (cpi->drop_frames_allowed && HasBufferModel(cpi) && cpi->rc.buffer_level < 0) {
    RefundDroppedFrame(cpi);
    return false;
  }
  vp8_decide_golden_frame(cpi);
  return true;
}

bool vp8_drop_by_decimation(vp8_comp* cpi) {
  if (!cpi->drop_frames_allowed) return false;
  vp8_rate_control& rc = cpi->rc;
  int32_t& factor = cpi->decimation_factor;
  // With a drop mark of 60 percent and an optimal level of 600000, the four marks are 360000,
  // 240000, 90000 and 45000.
  const int64_t mark = cpi->config.drop_mark * rc.optimal_buffer_level / 100;
  const int64_t mark75 = 2 * mark / 3;
  const int64_t mark50 = mark / 4;
  const int64_t mark25 = mark / 8;

  // The factor is the number of frames left out after each coded one. It rises by at most one a
  // frame as the buffer empties, but falls from 3 straight to 1 once the level is above mark75.
  // Leaving 1 for 0 needs the higher mark, so a level between the two does not switch it to and
  // fro.
  if (rc.buffer_level > mark && factor > 0) --factor;
  if (rc.buffer_level > mark75 && factor > 0) {
    factor = 1;
  } else if (rc.buffer_level < mark25 && factor >= 2) {
    factor = 3;
  } else if (rc.buffer_level < mark50 && factor >= 1 && factor <= 2) {
    factor = 2;
  } else if (rc.buffer_level < mark75 && factor <= 1) {
    factor = 1;
  }

  // The frames that remain get a part of what the others leave.
  if (factor == 1) {
    rc.per_frame_bandwidth = rc.per_frame_bandwidth * 3 / 2;
  } else if (factor > 1) {
    rc.per_frame_bandwidth = rc.per_frame_bandwidth * 5 / 4;
  }
  // A key frame is coded even in the middle of a count, and the count then starts anew with the
  // current factor.
  if (cpi->common.frame_type != VP8_KEY_FRAME && cpi->decimation_count > 0) {
    --cpi->decimation_count;
    RefundDroppedFrame(cpi);
    return true;
  }
  cpi->decimation_count = factor;
  return false;
}

void vp8_set_q_bounds(vp8_comp* cpi) {
  vp8_rate_control& rc = cpi->rc;
  const vp8_common& cm = cpi->common;
  const int64_t optimal = rc.optimal_buffer_level;
  const int64_t maximum = rc.maximum_buffer_size;
  const bool key_frame = cm.frame_type == VP8_KEY_FRAME;
  const bool constrained = cpi->config.end_usage == VP8_USAGE_CONSTRAINED_QUALITY;

  // Above the optimal level the worst index falls by up to a quarter. From 100 that is 25: with an
  // optimal level of 600000 and a maximum of 1000000 a step is 16000 bits, so 760000 takes off 10
  // and leaves 90. If the room is too small for one bit a step, nothing is taken off.
  if (HasBufferModel(cpi) && optimal > 0 && rc.buffer_level >= optimal) {
    int64_t lower = rc.active_worst_quality / 4;
    if (lower > 0 && rc.buffer_level < maximum) {
      const int64_t step = (maximum - optimal) / lower;
      lower = step ? (rc.buffer_level - optimal) / step : 0;
    }
    rc.active_worst_quality =
        std::max(rc.active_worst_quality - static_cast<int32_t>(lower), rc.active_best_quality);
  }

  if (rc.normal_frames > kFramesForAverages) {
    int q = rc.active_worst_quality;
    if (key_frame) {
      rc.active_best_quality = kKeyFrameMinQ[q];
    } else if (vp8_is_golden_or_alt_ref(cpi)) {
      // A golden frame need not be coarser than recent frames were, so their average limits the
      // index looked up. Right after a key frame that average is not used.
      if (cpi->frames_since_key > 1) q = std::min(q, rc.average_frame_q);
      if (constrained) q = std::max(q, cpi->cq_target_quality);
      rc.active_best_quality = kGoldenFrameMinQ[q];
    } else {
      rc.active_best_quality = kInterFrameMinQ[q];
      if (constrained) {
        rc.active_best_quality = std::max(rc.active_best_quality, cpi->cq_target_quality);
      }
    }
    if (HasBufferModel(cpi)) {
      if (rc.buffer_level >= maximum) {
        rc.active_best_quality = rc.best_quality;
      } else if (rc.buffer_level > optimal) {
        // In 1/128 of the way from the optimal level to the maximum. Half-way, an active best of
        // 40 with a best_quality of 4 becomes 40 - 36 * 64 / 128 = 22. The divisor is above zero,
        // as the level lies between the two.
        const int64_t fraction = (rc.buffer_level - optimal) * 128 / (maximum - optimal);
        rc.active_best_quality -=
            static_cast<int32_t>((rc.active_best_quality - rc.best_quality) * fraction / 128);
      }
    }
  } else if (constrained) {
    rc.active_best_quality = key_frame || vp8_is_golden_or_alt_ref(cpi)
                                 ? rc.best_quality
                                 : std::max(rc.active_best_quality, cpi->cq_target_quality);
  }
  rc.active_worst_quality = std::min(rc.active_worst_quality, rc.worst_quality);
  rc.active_best_quality = std::max(rc.active_best_quality, rc.best_quality);
  // Comes last, so that the range is never turned round even where the limits before it conflict.
  rc.active_worst_quality = std::max(rc.active_worst_quality, rc.active_best_quality);
}

int vp8_regulate_q(vp8_comp* cpi, int target_bits) {
  vp8_rate_control& rc = cpi->rc;
  const vp8_common& cm = cpi->common;
  cpi->mb.zbin_over_quant = 0;
  if (cm.frame_type != VP8_KEY_FRAME) {
    // Factors not learned yet start from the key factor. This must come before the estimate, which
    // reads them as they are.
    if (rc.inter_factor < 0) rc.inter_factor = rc.key_factor;
    if (rc.golden_factor < 0) rc.golden_factor = rc.key_factor;
  }
  const double factor = EstimateFactor(cpi);
  // Brought to 1/512 bit for each macroblock, the unit of the table. Multiplying first keeps the
  // fraction: 100000 bits over 300 macroblocks give 170666, where dividing first would give
  // 170496.
  const int64_t target = target_bits < 4194303 ? int64_t{target_bits} * 512 / cm.mb_count
                                               : int64_t{target_bits / cm.mb_count} * 512;

  // Stays if no index brings the estimate down to the target.
  int q = rc.active_worst_quality;
  int64_t excess = std::numeric_limits<int64_t>::max();
  int bits = 0;
  for (int i = rc.best_quality; i <= rc.worst_quality; ++i) {
    bits = ScaledTableBits(cm.frame_type, i, factor);
    if (bits <= target) {
      // Takes the nearer of the two indexes around the target: for 1000, if one gives 1040 and the
      // next 900, the finer one wins by 40 to 100. At the first index excess is still the largest
      // number, so q never falls below best_quality.
      q = target - bits <= excess ? i : i - 1;
      break;
    }
    excess = bits - target;
  }

  if (const int coarsest = CoarsestQ(cpi); q > coarsest) return coarsest;

  // No coarser index is left, so a wider zero bin has to save the rest, step by step until the
  // estimate fits. Golden and alternate reference frames stop at 16 steps, as others are predicted
  // from them.
  if (q >= kMaxQ && cm.frame_type != VP8_KEY_FRAME) {
    const bool is_good_frame =
        cpi->config.number_of_layers == 1 &&
        (cm.refresh_alt_ref_frame || (cm.refresh_golden_frame && !cpi->source_alt_ref_active));
    const int limit = is_good_frame ? 16 : kMaxZeroBinOverQuant;
    OverQuantSavings savings;
    while (cpi->mb.zbin_over_quant < limit) {
      ++cpi->mb.zbin_over_quant;
      bits = savings.Apply(bits);
      if (bits <= target) break;
    }
  }
  return q;
}

void vp8_compute_frame_size_bounds(const vp8_comp* cpi, int* under_limit, int* over_limit) {
  const vp8_rate_control& rc = cpi->rc;
  int under = 5;
  int over = 11;  // eighths of the target
  if (cpi->common.frame_type == VP8_KEY_FRAME || cpi->config.number_of_layers > 1 ||
      vp8_is_golden_or_alt_ref(cpi)) {
    under = 7;
    over = 9;
  } else if (HasBufferModel(cpi)) {
    // A well-filled buffer can bear a frame half as large again as its target, while a low one
    // allows a quarter more and accepts frames down to half.
    if (rc.buffer_level >= (rc.optimal_buffer_level + rc.maximum_buffer_size) / 2) {
      under = 6;
      over = 12;
    } else if (rc.buffer_level <= rc.optimal_buffer_level / 2) {
      under = 4;
      over = 10;
    }
  } else if (cpi->config.end_usage == VP8_USAGE_CONSTRAINED_QUALITY) {
    under = 2;
  }
  // For a plain inter frame with a target of 80000 the limits are 49800 and 110200, for a key
  // frame 69800 and 90200. The 200 bits matter for small targets, where eighths would leave hardly
  // any room.
  const int64_t target = rc.this_frame_target;
  *under_limit = static_cast<int>(std::max<int64_t>(target * under / 8 - 200, 0));
  *over_limit = static_cast<int>(
      std::min<int64_t>(target * over / 8 + 200, std::numeric_limits<int32_t>::max()));
}

bool vp8_relax_active_worst_quality(vp8_comp* cpi, int over_limit) {
  vp8_rate_control& rc = cpi->rc;
  // Raising the limit helps only if the frame was coded right at it and still came out too large.
  if (cpi->q != rc.active_worst_quality || rc.active_worst_quality >= rc.worst_quality ||
      rc.projected_frame_size <= over_limit) {
    return false;
  }
  int64_t percent = (int64_t{rc.projected_frame_size} - over_limit) * 100 / std::max(over_limit, 1);
  const int before = rc.active_worst_quality;
  while (rc.active_worst_quality < rc.worst_quality && percent > 0) {
    ++rc.active_worst_quality;
    // Each index is taken to save about 4 percent of the excess. Cutting off the fraction makes
    // small values fall by one each time, so the loop ends: 20 percent too much raises the limit
    // by 20, if worst_quality allows.
    percent = static_cast<int64_t>(static_cast<double>(percent) * 0.96);
  }
  return rc.active_worst_quality != before;
}

bool vp8_shows_new_scene(vp8_comp* cpi) {
  constexpr int kMuchMore = 3;  // times what was expected
  const vp8_common& cm = cpi->common;
  const vp8_rate_control& rc = cpi->rc;
  if (cm.frame_id_mode || rc.key_factor < 0 || cpi->config.number_of_layers > 1) return false;
  const int q = cm.base_qindex;
  const int estimate = vp8_estimate_bits_at_q(cm.frame_type, q, cm.mb_count, EstimateFactor(cpi));
  const int key_estimate = vp8_estimate_bits_at_q(VP8_KEY_FRAME, q, cm.mb_count, rc.key_factor);
  // Both must hold: far more than a frame like this should take, and more than half a key frame at
  // the same index. With estimates of 20000 and 150000 and a bandwidth of 25000, a frame of 90000
  // passes, as 30000 > 25000 and 90000 > 75000.
  return rc.projected_frame_size / kMuchMore > std::max(estimate, rc.per_frame_bandwidth) &&
         rc.projected_frame_size > key_estimate / 2;
}

void vp8_begin_new_scene(vp8_comp* cpi) {
  vp8_common& cm = cpi->common;
  const int usual = vp8_estimate_bits_at_q(VP8_KEY_FRAME, cm.base_qindex, cm.mb_count, 1);
  // The frame just coded shows what the new scene costs, so its size sets the key factor at once:
  // 90000 bits where the table says 120000 give 0.75. The index it was coded with is needed for
  // this, so it is reset only afterwards.
  cpi->rc.key_factor = static_cast<double>(cpi->rc.projected_frame_size) / usual;
  cm.base_qindex = 0;  // the next one may be any
  cpi->force_next_key_frame = true;
}

void vp8_update_rate_correction_factors(vp8_comp* cpi, int damping) {
  const vp8_common& cm = cpi->common;
  const double table_bits = TableBits(cm.frame_type, cm.base_qindex) * EstimateFactor(cpi) + 0.5;
  int estimate = static_cast<int>(table_bits * cm.mb_count / 512);
  OverQuantSavings savings;
  // Repeats the zero-bin steps the frame was coded with, so that the ratio shows the error of the
  // factor alone.
  for (int i = 0; i < cpi->mb.zbin_over_quant; ++i) estimate = savings.Apply(estimate);
  const int64_t ratio = estimate > 0 ? int64_t{100} * cpi->rc.projected_frame_size / estimate : 100;

  if (cpi->rc.key_factor < 0) {
    // The first estimate was made with a factor of 1, so the ratio itself is the factor, with no
    // damping.
    cpi->rc.key_factor = static_cast<double>(ratio) / 100;
    return;
  }
  static constexpr double kLimits[] = {0.75, 0.375, 0.25};
  // The damping has to be 0, 1 or 2, and a higher one follows the ratio less.
  const double limit = kLimits[damping];
  double& factor = FactorOf(cpi);
  // Ratios from 99 to 102 change nothing. With a damping of 1, a ratio of 140 gives 100.5 + 40 *
  // 0.375, cut to 115, and the factor grows by 15 percent; a ratio of 60 gives 85. The factor
  // stays within 0.01 and 50.
  if (ratio > 102) {
    const auto percent = static_cast<int64_t>(100.5 + static_cast<double>(ratio - 100) * limit);
    factor = std::min(factor * static_cast<double>(percent) / 100, 50.0);
  } else if (ratio < 99) {
    const auto percent = static_cast<int64_t>(100.5 - static_cast<double>(100 - ratio) * limit);
    factor = std::max(factor * static_cast<double>(percent) / 100, 0.01);
  }
}

void vp8_account_for_frame(vp8_comp* cpi, bool taken_back) {
  vp8_rate_control& rc = cpi->rc;
  const vp8_common& cm = cpi->common;
  const int size = rc.projected_frame_size;
  if (cm.frame_type != VP8_KEY_FRAME) {
    // A running average in which the new index weighs a quarter, rounded: 40 followed by 60 gives
    // 182 >> 2 = 45.
    rc.average_frame_q = (2 + 3 * rc.average_frame_q + cm.base_qindex) >> 2;
    if (!vp8_is_golden_or_alt_ref(cpi)) {
      ++rc.normal_frames;
      rc.normal_total_q += cpi->q;
      const auto average = static_cast<int32_t>(rc.normal_total_q / rc.normal_frames);
      // Until there are enough frames the average is drawn half-way to the worst index: 40 with a
      // worst of 100 counts as 70.
      rc.normal_average_q =
          rc.normal_frames > kFramesForAverages ? average : (average + rc.worst_quality + 1) / 2;
      // A rise is followed at once, while a fall shows only as the average comes down.
      if (cpi->q > rc.normal_average_q) rc.normal_average_q = cpi->q - 1;
    }
    // A frame that is not shown earns no share of the rate and only costs its size. For one taken
    // back the size is returned, so a shown one leaves its whole share.
    rc.bits_off_target += cm.show_frame ? rc.average_frame_bandwidth - size : -size;
    if (taken_back) rc.bits_off_target += size;
  }
  LimitToBuffer(&rc);

  AdvanceHigherLayers(cpi, size);
}

}  // namespace OrvanRTC
