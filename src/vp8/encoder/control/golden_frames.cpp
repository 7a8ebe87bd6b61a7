// When frames become key frames or GOLDEN ones, and what these may cost.
#include <algorithm>
#include <cstring>

#include "vp8/common/vp8_tables.h"
#include "vp8/encoder/control/rate_control.h"
#include "vp8/encoder/stream/motion_vectors.h"

namespace OrvanRTC {
namespace {

// By quantiser index, in percent.
constexpr uint8_t kGoldenBoost[128] = {
    80,  82,  84,  86,  88,  90,  92,  94,  96,  97,  98,  99,  100, 101, 102, 103, 104, 105, 106,
    107, 108, 109, 110, 111, 112, 113, 114, 115, 116, 117, 118, 119, 120, 121, 122, 123, 124, 125,
    126, 127, 128, 129, 130, 131, 132, 133, 134, 135, 136, 137, 138, 139, 140, 141, 142, 143, 144,
    145, 146, 147, 148, 149, 150, 151, 152, 153, 154, 155, 156, 157, 158, 159, 160, 161, 162, 163,
    164, 165, 166, 167, 168, 169, 170, 171, 172, 173, 174, 175, 176, 177, 178, 179, 180, 181, 182,
    183, 184, 184, 185, 185, 186, 186, 187, 187, 188, 188, 189, 189, 190, 190, 191, 191, 192, 192,
    193, 193, 194, 194, 194, 194, 195, 195, 196, 196, 197, 197, 198, 198};
// By the percentage of intra macroblocks, in percent.
constexpr int kIntraAdjustment[] = {125, 120, 115, 110, 105, 100, 95, 85,
                                    80,  75,  70,  65,  60,  55,  50};

// The pieces meet: 310 at 32 and 600 at 61, where the limit stops growing.
int BoostLimit(int q) {
  if (q <= 32) return 150 + 5 * q;
  return q <= 61 ? 310 + 10 * (q - 32) : 600;
}

// The caller divides by 200, so a usage of 7 percent leaves the boost as it is, 0 halves it and 26
// or more doubles it.
int UsageAdjustment(int usage) {
  if (usage <= 6) return 100 + 15 * usage;
  if (usage <= 11) return 200 + 10 * (usage - 7);
  return usage <= 26 ? 260 + 10 * (usage - 12) : 400;
}

int IntervalByUsage(int usage) {
  return usage <= 30 ? 7 : usage <= 50 ? 8 : usage <= 70 ? 9 : usage <= 90 ? 10 : 11;
}

// Percent of the picture that has been taken from GOLDEN or ALTREF.
int DistantUsage(const vp8_comp* cpi) {
  // Two measures, of which the larger counts: the share of references over the frames since the
  // last GOLDEN one, and the share of macroblocks whose content still stems from it. No counts at
  // all give 0 for the first.
  const uint32_t* const usage = cpi->recent_reference_usage;
  const int64_t distant = int64_t{usage[GOLDEN_FRAME]} + usage[ALTREF_FRAME];
  const int64_t total = distant + usage[INTRA_FRAME] + usage[LAST_FRAME];
  const int64_t recent = total ? distant * 100 / total : 0;
  const int64_t active = int64_t{cpi->golden_active_count} * 100 / cpi->common.mb_count;
  return static_cast<int>(std::max(recent, active));
}

void ActivateAll(vp8_comp* cpi) {
  std::memset(cpi->gf_active_flags, 1, cpi->common.mb_count);
  cpi->golden_active_count = cpi->common.mb_count;
}

// What a GOLDEN frame took beyond a usual one is saved during the interval.
void StartGoldenInterval(vp8_comp* cpi, int overspend) {
  // Without a countdown there is no interval to save in, and the division below needs one. Key
  // frames only start the interval, as vp8_adjust_key_frame_context books their cost. For others,
  // 30000 bits over 10 frames take 3000 from each.
  if (cpi->frames_till_golden_update <= 0) return;
  cpi->current_golden_interval = cpi->frames_till_golden_update;
  if (cpi->common.frame_type == VP8_KEY_FRAME) return;
  cpi->rc.golden_overspend += overspend;
  cpi->rc.normal_bitrate_adjustment = cpi->rc.golden_overspend / cpi->frames_till_golden_update;
}

}  // namespace

void vp8_calc_gf_params(vp8_comp* cpi) {
  const int q = cpi->rc.last_q[VP8_INTER_FRAME];
  const int usage = DistantUsage(cpi);
  // Held to the 15 entries of the table, so from 14 percent of intra macroblocks on the adjustment
  // stays at 50.
  const int intra = kIntraAdjustment[std::clamp(cpi->percent_intra, 0, 14)];
  // At q 32 without intra macroblocks: 125 * 120 / 100 = 150, which a usage of 26 percent doubles
  // to 300, just below the limit of 310.
  const int boost = intra * kGoldenBoost[q] / 100 * UsageAdjustment(usage) / 200;
  cpi->last_boost = boost > BoostLimit(q) ? BoostLimit(q) : std::max(boost, 110);

  int interval = cpi->baseline_golden_interval;
  for (const int step : {751, 1001, 1251, 1500}) interval += cpi->last_boost >= step;
  interval = std::max(interval, IntervalByUsage(usage));
  // The configured maximum is applied last and wins over the interval that the usage asks for.
  cpi->frames_till_golden_update = std::min(interval, cpi->max_golden_interval);
}

void vp8_decide_golden_frame(vp8_comp* cpi) {
  vp8_common& cm = cpi->common;
  // Acts only when the countdown has run out; a positive one leaves the frame's target alone.
  if (cpi->config.error_resilient_mode || cpi->frames_till_golden_update != 0) return;
  // A caller who says which references are renewed may need those that stay.
  if (!cm.frame_id_mode && !cpi->updates_given &&
      (cpi->percent_intra < 15 || DistantUsage(cpi) >= 5)) {
    cm.refresh_golden_frame = true;
  }
  if (!cm.refresh_golden_frame) return;

  vp8_calc_gf_params(cpi);
  if (cpi->source_alt_ref_active) {
    // No bits are aimed at while the ALTREF frame is active, and vp8_update_golden_frame_stats
    // books no overspend for this frame either.
    cpi->rc.this_frame_target = 0;
  } else {
    int boost = cpi->last_boost;
    const int frames = cpi->frames_till_golden_update + 1;
    // The interval's bits are split into chunks, 100 for a usual frame and `boost` for this one.
    // With a target of 10000, 7 frames to go and a boost of 300, 80000 bits make 1000 chunks:
    // 24000 for this frame and 8000 for each of the other 7.
    int chunks = 100 * frames + boost - 100;
    const int64_t bits = int64_t{cpi->rc.inter_frame_target} * frames;
    while (boost > 1000) {
      boost /= 2;
      chunks /= 2;
    }
    // Above 128 bits per chunk the division may come first, as its rounding then costs less than
    // one percent.
    cpi->rc.this_frame_target = static_cast<int32_t>((bits >> 7) > chunks ? boost * (bits / chunks)
                                                                          : boost * bits / chunks);
  }
  cpi->current_golden_interval = cpi->frames_till_golden_update;
}

void vp8_update_gf_useage_maps(vp8_comp* cpi) {
  const vp8_common& cm = cpi->common;
  if (cm.frame_type == VP8_KEY_FRAME || cm.refresh_golden_frame) {
    ActivateAll(cpi);
    return;
  }
  uint8_t* flag = cpi->gf_active_flags;
  const vp8_mode_info* info = cm.mode_info;
  // The mode info has one extra entry at the end of each row, which the flags don't have, hence
  // the additional step.
  for (int row = 0; row < cm.mb_rows; ++row, ++info) {
    for (int column = 0; column < cm.mb_cols; ++column, ++info, ++flag) {
      const bool distant = info->ref_frame == GOLDEN_FRAME || info->ref_frame == ALTREF_FRAME;
      // An unmoved block from the last frame keeps its flag, because it still shows what was there
      // before.
      if (!distant && info->mode == ZEROMV) continue;
      // Changes the count by -1, 0 or 1, so it always equals the number of set flags. The old flag
      // must be read before it is overwritten.
      cpi->golden_active_count += distant - *flag;
      *flag = distant;
    }
  }
}

void vp8_update_golden_frame_stats(vp8_comp* cpi) {
  const vp8_common& cm = cpi->common;
  if (cm.refresh_golden_frame) {
    if (cm.frame_id_mode) cpi->frames_till_golden_update = cpi->baseline_golden_interval;
    StartGoldenInterval(cpi, cpi->source_alt_ref_active
                                 ? 0
                                 : cpi->rc.projected_frame_size - cpi->rc.inter_frame_target);
    ActivateAll(cpi);
    cpi->frames_since_golden = 0;
    // Starting from ones keeps the total in DistantUsage above zero, and gives both sides some
    // weight before real counts arrive.
    std::fill_n(cpi->recent_reference_usage, VP8_REFERENCE_FRAMES, 1);
    cpi->source_alt_ref_active = false;
    // The GOLDEN frame is itself the first of its interval. A frame that renews only ALTREF takes
    // neither branch and doesn't shorten the countdown.
    if (cpi->frames_till_golden_update > 0) --cpi->frames_till_golden_update;
  } else if (!cm.refresh_alt_ref_frame) {
    if (cpi->frames_till_golden_update > 0) --cpi->frames_till_golden_update;
    // The first frame after a GOLDEN one isn't counted, so its references don't sway the usage.
    if (++cpi->frames_since_golden > 1) {
      for (int i = 0; i < VP8_REFERENCE_FRAMES; ++i) {
        cpi->recent_reference_usage[i] += cpi->mb.statistics.reference[i];
      }
    }
  }
}

void vp8_update_alt_ref_frame_stats(vp8_comp* cpi) {
  // All of its bits count as overspend, where a GOLDEN frame books only what exceeds the inter
  // frame target.
  StartGoldenInterval(cpi, cpi->rc.projected_frame_size);
  ActivateAll(cpi);
  cpi->frames_since_golden = 0;
  cpi->source_alt_ref_active = true;
}

void vp8_setup_key_frame(vp8_comp* cpi) {
  vp8_common& cm = cpi->common;
  vp8_default_coef_probs(&cm);
  std::memcpy(cm.fc.vector_probs, kVp8DefaultVectorProbs, sizeof(cm.fc.vector_probs));
  // The costs are derived from the vector probabilities, so these have to be reset first.
  vp8_build_mv_cost_table(&cpi->costs, cm.fc.vector_probs, true, true);
  // Taken after the resets, so that all three saved contexts start from the same defaults.
  cpi->last_context = cpi->golden_context = cpi->alt_ref_context = cm.fc;
  cm.refresh_golden_frame = cm.refresh_alt_ref_frame = true;
  cm.filter_level = cm.base_qindex * 3 / 8;
  cpi->frames_till_golden_update = cpi->baseline_golden_interval;
}

int vp8_estimate_keyframe_frequency(vp8_comp* cpi) {
  int32_t(&distances)[5] = cpi->prior_key_frame_distance;
  if (cpi->key_frame_count == 1) {
    // At 30 frames per second this is 61. A shorter configured distance replaces it only when
    // automatic key frames are on.
    const int two_seconds = static_cast<int>(cpi->rc.output_framerate) * 2 + 1;
    const int configured = std::max(cpi->config.key_frequency, 1);
    distances[4] = configured < two_seconds && cpi->config.auto_key ? configured : two_seconds;
    return distances[4];
  }
  std::copy(distances + 1, distances + 5, distances);
  distances[4] = std::max(cpi->frames_since_key, 1);
  int64_t sum = 0;
  int weights = 0;
  for (int i = 0; i < 5; ++i) {
    sum += int64_t{i + 1} * distances[i];
    weights += i + 1;
  }
  // The newest distance weighs 5 and the oldest 1, in all 15. Four distances of 60 followed by one
  // of 30 give 750 / 15 = 50. At least 1 is returned, since the caller divides by it.
  return static_cast<int>(std::max<int64_t>(sum / weights, 1));
}

void vp8_adjust_key_frame_context(vp8_comp* cpi) {
  vp8_rate_control& rc = cpi->rc;
  // Has to come before the counters at the end change: the estimate reads frames_since_key, and
  // tells the first key frame by key_frame_count.
  const int interval = vp8_estimate_keyframe_frequency(cpi);
  if (rc.projected_frame_size > rc.per_frame_bandwidth && !cpi->common.frame_id_mode) {
    const int overspend = rc.projected_frame_size - rc.per_frame_bandwidth;
    // Without layers, 80000 bits too many become 70000 for the key frame debt and 10000 for the
    // GOLDEN one. With several layers the key frame debt takes it all.
    const int share =
        cpi->config.number_of_layers > 1 ? overspend : static_cast<int>(int64_t{overspend} * 7 / 8);
    // As for other frames, half a second's rate is paid back at most.
    const auto most = static_cast<int32_t>(std::min<int64_t>(rc.target_bandwidth / 2, INT32_MAX));
    rc.key_overspend = std::min(rc.key_overspend + share, most);
    rc.golden_overspend = std::min(rc.golden_overspend + overspend - share, most);
  }
  // The debt is spread over the expected distance to the next key frame: 70000 bits over 50 frames
  // are 1400 from each.
  rc.key_bitrate_adjustment = rc.key_overspend / interval;
  ++cpi->key_frame_count;
  cpi->frames_since_key = 0;
}

}  // namespace OrvanRTC
