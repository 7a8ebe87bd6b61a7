/*
 * Decides by arrival time whether a picture is coded, and moves the target frame rate by the
 * quantisers of the coded ones. h264enc_rate_gate works on gate_hist, newest entry first, where a
 * time of 0 marks an unused slot and a credit of 0 a dropped picture. h264enc_adapt runs after
 * coding and keeps the quantiser history. Both change f_fps_target and i_fps_num in the shared
 * parameters, within f_fps_min and f_fps_cap, and the gate's measurement waits for the picture
 * count that h264enc_adapt advances.
 */
#include "h264_encoder/control/rate_gate.h"

#include <algorithm>
#include <iterator>
#include <numeric>

#include "common/numbers.h"
#include "h264_encoder/common/param.h"

namespace OrvanRTC {
namespace {

// Truncated milliseconds, at least one; a target below one picture a second acts as one.
uint32_t IntervalMs(float fps) {
  return std::max(static_cast<uint32_t>(1000.0f / (fps > 1.0f ? fps : 1.0f)), 1u);
}

// The interval for a picture that is let through, 0 for one that is dropped.
uint32_t Credit(const h264_param_t& param, uint32_t now_ms) {
  // At a target of 15 the interval is 66 ms: a picture less than 33 ms after the last one let
  // through is dropped, one more than 66 ms after it passes. In between the windows decide.
  const uint32_t interval = IntervalMs(param.ext.f_fps_target);
  if (param.ext.b_force_keyframe == 1) return interval;
  const auto& history = param.ext.gate_hist;
  const auto last = std::find_if(std::begin(history), std::end(history), [](const auto& entry) {
    return entry.i_time_ms != 0 && entry.i_credit_ms != 0;
  });
  if (last != std::end(history)) {
    const uint32_t gap = now_ms - last->i_time_ms;
    if (gap < interval / 2) return 0;
    if (gap > interval) return interval;
  }
  // The shortest window that has an opinion wins; if none has, the picture passes.
  for (uint32_t window_ms = 200; window_ms <= 1000; window_ms += 200) {
    const int ahead = h264enc_check_rate_window(param, now_ms, interval, window_ms);
    if (ahead != 0) return ahead > 0 ? 0 : interval;
  }
  return interval;
}

// Moves the cap towards the rate at which pictures come in. The longest gap does not count: after a
// pause they come as before.
void MeasureInput(h264_param_t* param, uint32_t now_ms) {
  h264_param_ext_t& ext = param->ext;
  if (static_cast<float>(ext.i_frames_since_intra) < ext.f_fps_max) return;
  // Finds the newest entry more than a second old. Without one the history is still too short to
  // measure.
  const auto oldest = std::find_if(
      std::begin(ext.gate_hist), std::end(ext.gate_hist),
      [&](const auto& entry) { return entry.i_time_ms == 0 || now_ms - entry.i_time_ms > 1000; });
  if (oldest == std::end(ext.gate_hist) || oldest->i_time_ms == 0) return;
  uint32_t longest_ms = 0;
  for (auto entry = std::begin(ext.gate_hist); entry != oldest; ++entry) {
    longest_ms = std::max(longest_ms, entry->i_time_ms - (entry + 1)->i_time_ms);
  }
  const uint32_t span_ms = now_ms - oldest->i_time_ms - longest_ms;
  if (span_ms < 500) return;
  // One gap is taken off, as its time was taken off the span. With pictures every 100 ms the entry
  // found is 11 slots back at 1100 ms; 10 gaps in 1000 ms give 10 pictures a second.
  const auto intervals = static_cast<double>(oldest - std::begin(ext.gate_hist) - 1);
  ext.f_fps_measured = static_cast<float>(intervals * 1000.0 / span_ms);
  // The cap moves by at most one a call, and small differences leave it alone: a cap of 15 falls
  // to 14 at 13.5 measured, but stays at 14.5.
  if (ext.f_fps_cap - 1 > ext.f_fps_measured) {
    ext.f_fps_cap -= 1;
  } else if (ext.f_fps_measured > ext.f_fps_cap + 0.5f) {
    ext.f_fps_cap = std::min(ext.f_fps_cap + 1, ext.f_fps_max);
  }
  ext.f_fps_target = std::max(std::min(ext.f_fps_target, ext.f_fps_cap), ext.f_fps_min);
  param->i_fps_num = h264enc_whole_fps(ext.f_fps_target);
}

void StepFrameRate(h264_param_t* param) {
  h264_param_ext_t& ext = param->ext;
  // Skipped pictures count against the target first, then the mean of the last four quantisers. A
  // target of 15 with one skip and a mean of 35 becomes 13.5; means above 29 and up to 33 change
  // nothing.
  float target = ext.f_fps_target - static_cast<float>(ext.i_skip_count);
  const float qp = static_cast<float>(std::accumulate(ext.i_qp_hist, ext.i_qp_hist + 4, 0)) / 4;
  if (qp > 37) {
    target -= 1;
  } else if (qp > 33) {
    target -= 0.5f;
  } else if (qp <= 25) {
    target += 1;
  } else if (qp <= 29) {
    target += 0.5f;
  }
  ext.f_fps_target = std::max(std::min(target, ext.f_fps_cap), ext.f_fps_min);
  ext.i_skip_count = 0;
  param->i_fps_num = h264enc_whole_fps(ext.f_fps_target);
}

void SmoothBitrate(h264_param_t* param) {
  h264_param_ext_t& ext = param->ext;
  const auto bitrate = static_cast<float>(param->rc.i_bitrate);
  // A slow average below 1 has not started yet and takes the bitrate as it is.
  if (ext.f_bitrate_smooth_slow < 1.0f) {
    ext.f_bitrate_smooth_fast = ext.f_bitrate_smooth_slow = bitrate;
    return;
  }
  ext.f_bitrate_smooth_fast = 0.98f * ext.f_bitrate_smooth_fast + 0.02f * bitrate;
  ext.f_bitrate_smooth_slow = 0.995f * ext.f_bitrate_smooth_slow + 0.005f * bitrate;
}

constexpr int kSuggestLower = 1;
constexpr int kSuggestRaise = 2;

}  // namespace

int h264enc_whole_fps(float fps) { return std::max(FloatToInt32(fps), 1); }

int h264enc_check_rate_window(const h264_param_t& param, uint32_t now_ms, uint32_t interval_ms,
                              uint32_t window_ms) {
  // A window shorter than one interval can't tell anything.
  if (window_ms < interval_ms) return 0;
  if (param.ext.f_fps_measured > 1.0f) interval_ms = IntervalMs(param.ext.f_fps_measured);
  uint32_t credit_ms = 0;
  uint32_t elapsed_ms = 0;
  int scanned = 0;
  // Adds up credits from the newest entry back to the first one beyond the window. Dropped
  // pictures add time but no credit.
  for (const auto& entry : param.ext.gate_hist) {
    if (entry.i_time_ms == 0) return 0;
    elapsed_ms = now_ms - entry.i_time_ms;
    credit_ms += entry.i_credit_ms;
    ++scanned;
    if (elapsed_ms > window_ms) break;
  }
  if (scanned == 1) return 0;
  // With an interval of 66 and 210 ms elapsed, credits of 330 are ahead (above 276) and credits of
  // 132 are behind (below 144).
  if (credit_ms > elapsed_ms + interval_ms) return 1;
  // Wraps when a single interval is longer than the time looked at: nothing to hold back then.
  return credit_ms < elapsed_ms - interval_ms ? -1 : 0;
}

bool h264enc_rate_gate(h264_param_t* param, uint32_t now_ms) {
  // The decision comes before the picture enters the history, or it would be measured against
  // itself. MeasureInput needs it there, dropped or not.
  const uint32_t credit = Credit(*param, now_ms);
  auto& history = param->ext.gate_hist;
  std::copy_backward(std::begin(history), std::end(history) - 1, std::end(history));
  history[0].i_time_ms = now_ms;
  history[0].i_credit_ms = credit;
  MeasureInput(param, now_ms);
  return credit == 0;
}

void h264enc_adapt(h264_param_t* param, int frame_type, float qp) {
  h264_param_ext_t& ext = param->ext;
  if (frame_type == H264_TYPE_IDR || frame_type == H264_TYPE_I) {
    ext.i_frames_since_intra = 0;
    ext.f_fps_measured = ext.f_fps_max;
  }
  const int frames = ++ext.i_frames_since_intra;
  std::copy_backward(ext.i_qp_hist, ext.i_qp_hist + 7, ext.i_qp_hist + 8);
  ext.i_qp_hist[0] = FloatToInt32(qp);
  // The history holds eight values, so up to eight pictures after an intra picture get a plain
  // mean; from then on the average moves by 2 % each time.
  ext.f_qp_smooth =
      frames <= 8 ? static_cast<float>(std::accumulate(ext.i_qp_hist, ext.i_qp_hist + frames, 0)) /
                        static_cast<float>(frames)
                  : 0.98f * ext.f_qp_smooth + 0.02f * qp;
  SmoothBitrate(param);

  h264enc_settings_t& settings = ext.settings;
  settings.i_resolution_suggestion = 0;
  // About ten seconds at the cap since the last intra picture.
  const bool settled = static_cast<float>(frames) > 10 * ext.f_fps_cap;
  if (settings.i_preference == kH264PreferFrameRate) {
    if (frames % 4 == 0) {
      settings.b_resolution_adapt = 0;
      settings.b_fps_adapt = 1;
      StepFrameRate(param);
    }
    if (settled) {
      // A pending suggestion is handed on for one picture, then cleared.
      if (ext.i_suggestion_pending == kSuggestLower || ext.i_suggestion_pending == kSuggestRaise) {
        settings.i_resolution_suggestion = ext.i_suggestion_pending;
      }
      ext.i_suggestion_pending = 0;
    }
  } else if (settings.i_preference == kH264PreferResolution) {
    settings.b_fps_adapt = 0;
    settings.b_resolution_adapt = 1;
    if (settled && ext.f_qp_smooth < 25) {
      settings.i_resolution_suggestion = kSuggestRaise;
    } else if (settled && ext.f_qp_smooth > 37) {
      settings.i_resolution_suggestion = kSuggestLower;
    }
  } else if (settings.i_preference == kH264PreferBoth && frames % 4 == 0) {
    settings.b_fps_adapt = settings.b_resolution_adapt = 1;
    StepFrameRate(param);
    // Resolution is touched only when the frame rate has no room left: the target has to be within
    // 0.4 of the cap or of the minimum.
    if (settled && ext.f_qp_smooth < 25 && ext.f_fps_target > ext.f_fps_cap - 0.4f) {
      settings.i_resolution_suggestion = kSuggestRaise;
    } else if (settled && ext.f_qp_smooth > 37 && ext.f_fps_target < ext.f_fps_min + 0.4f) {
      settings.i_resolution_suggestion = kSuggestLower;
    }
  }
}

}  // namespace OrvanRTC
