/*
 * Finds the loop filter level whose result comes closest to the source, by filtering copies of the
 * coded luma and measuring the error. The fast search walks away from the last level in small
 * steps and looks at a band of rows; the other one filters the whole luma plane and narrows its
 * step. Both try levels through a Trials object, which redirects cm.frame_to_show while it lives,
 * and both leave the result in cm.filter_level.
 */
#include "vp8/encoder/macroblock/pick_filter_level.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "vp8/encoder/control/frame_driver.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

constexpr int kHighestLevel = 63;

// Coarser quantisers ask for more filtering: an index of 6 gives 0, 16 gives 1 and 100 gives 100 /
// 8 = 12.
int LowestLevel(const vp8_comp* cpi) {
  const vp8_common& cm = cpi->common;
  if (cpi->source_alt_ref_active && cm.refresh_golden_frame && !cm.refresh_alt_ref_frame) return 0;
  if (cm.base_qindex <= 6) return 0;
  return cm.base_qindex <= 16 ? 1 : cm.base_qindex / 8;
}

// Rows in the middle of the frame that stand for all of it.
struct Band {
  // For 720 lines the band starts at 22 * 16 = 352 and has 45 / 8 * 16 = 80 lines. Small frames
  // still get 16.
  explicit Band(const yv12_buffer_config& frame)
      : first((frame.y_height >> 5) * 16), lines(std::max((frame.y_height >> 4) / 8, 1) * 16) {}
  int first, lines;
};

// Trials are filtered in the test frame, which stands in for the frame to show meanwhile.
class Trials {
 public:
  Trials(const yv12_buffer_config* source, vp8_comp* cpi)
      : cpi_(*cpi), cm_(cpi->common), source_(*source), coded_(*cm_.frame_to_show) {
    // coded_ is bound to the real frame before this point; the filter calls, which work on
    // frame_to_show, then hit the test frame.
    frame_to_show_ = cm_.frame_to_show;
    cm_.frame_to_show = &cpi->filter_test_frame;
    cm_.sharpness_level = cm_.frame_type == VP8_KEY_FRAME ? 0 : cpi->config.sharpness;
  }
  ~Trials() { cm_.frame_to_show = frame_to_show_; }

  int64_t ErrorOfBand(int level) {
    const Band band(coded_);
    const yv12_buffer_config& test = cpi_.filter_test_frame;
    const int first = std::max(band.first - 4, 0);  // the top edge reaches that far
    // The filter works in place, so every trial needs unfiltered samples again.
    std::memcpy(test.y_buffer + static_cast<ptrdiff_t>(first) * test.y_stride,
                coded_.y_buffer + static_cast<ptrdiff_t>(first) * coded_.y_stride,
                static_cast<size_t>(band.first + band.lines - first) * test.y_stride);
    vp8_loop_filter_partial_frame(&cm_, &cpi_.mb.xd, level);
    return vp8_calc_plane_sse(
        source_.y_buffer + static_cast<ptrdiff_t>(band.first) * source_.y_stride, source_.y_stride,
        test.y_buffer + static_cast<ptrdiff_t>(band.first) * test.y_stride, test.y_stride,
        coded_.y_width, band.lines);
  }

  int64_t ErrorOfFrame(int level) {
    // The search can come back to a level, and filtering a whole frame is costly, so each error is
    // kept.
    if (errors_[level] == 0) {
      vp8_yv12_copy_y(&coded_, &cpi_.filter_test_frame);
      vp8_loop_filter_frame_yonly(&cm_, &cpi_.mb.xd, level);
      errors_[level] = vp8_calc_frame_error(&source_, &cpi_.filter_test_frame);
    }
    return errors_[level];
  }

 private:
  vp8_comp& cpi_;
  vp8_common& cm_;
  const yv12_buffer_config& source_;
  const yv12_buffer_config& coded_;
  yv12_buffer_config* frame_to_show_;
  int64_t errors_[kHighestLevel + 1] = {};  // 0: not measured
};

int StepAt(int level) { return level > 10 ? 2 : 1; }

}  // namespace

// Goes down until a level is no better, and tries upwards just when going down brought nothing.
void vp8_pick_filter_level_fast(const yv12_buffer_config* source, vp8_comp* cpi) {
  Trials trials(source, cpi);
  const int lowest = LowestLevel(cpi);
  const int start = std::clamp(cpi->common.filter_level, lowest, kHighestLevel);
  int best = start;
  int64_t best_error = trials.ErrorOfBand(start);

  int level = start - StepAt(start);
  while (level >= lowest) {
    const int64_t error = trials.ErrorOfBand(level);
    if (error >= best_error) break;
    best_error = error;
    best = level;
    level -= StepAt(level);
  }
  if (best == start) {
    // A higher level has to win by about a thousandth: from 102400 the bar drops by 100 to 102300.
    // This favours weaker filtering when results are close.
    best_error -= best_error >> 10;
    level = start + StepAt(level);
    while (level < kHighestLevel) {
      const int64_t error = trials.ErrorOfBand(level);
      if (error >= best_error) break;
      best_error = error - (error >> 10);
      best = level;
      level += StepAt(level);
    }
  }
  cpi->common.filter_level = std::clamp(best, lowest, kHighestLevel);
}

// From level 32 the step is 8, so 24 and 40 are tried. If 24 wins, the search goes on to 16 alone;
// once neither side is better, the step is halved and both sides count again, until it reaches 0.
void vp8_pick_filter_level(const yv12_buffer_config* source, vp8_comp* cpi) {
  Trials trials(source, cpi);
  const int lowest = LowestLevel(cpi);
  int mid = std::clamp(cpi->common.filter_level, lowest, kHighestLevel);
  int step = mid < 16 ? 4 : mid / 4;
  int direction = 0;
  int best = mid;
  int64_t best_error = trials.ErrorOfFrame(mid);
  while (step > 0) {
    const int high = std::min(mid + step, kHighestLevel);
    const int low = std::max(mid - step, lowest);
    if (direction <= 0 && low != mid) {
      const int64_t error = trials.ErrorOfFrame(low);
      if (error < best_error) {
        best = low;
        best_error = error;
      }
    }
    if (direction >= 0 && high != mid) {
      const int64_t error = trials.ErrorOfFrame(high);
      if (error < best_error) {
        best = high;
        best_error = error;
      }
    }
    if (best == mid) {
      step /= 2;
      direction = 0;
    } else {
      // Keeps to the side that won, since the level on the other side is the one just left.
      direction = best < mid ? -1 : 1;
      mid = best;
    }
  }
  cpi->common.filter_level = best;
}

}  // namespace OrvanRTC
