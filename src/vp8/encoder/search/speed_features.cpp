/*
 * Turns the compressor speed and the working speed into settings for what to try, how to search
 * and which kernels to call. It starts from the full set of tools, looks up candidate thresholds
 * and check frequencies in step tables, and in real time switches tools off as the speed rises.
 * Above working speed 6, thresholds of vector candidates are then derived from the histogram of
 * errors that the fast mode decision gathers. Function pointers are chosen last, because they
 * depend on the finished settings.
 */
#include "vp8/encoder/search/speed_features.h"

#include <algorithm>
#include <cstdint>
#include <initializer_list>
#include <limits>

#include "vp8/encoder/macroblock/quantize.h"
#include "vp8/encoder/search/candidates.h"
#include "vp8/encoder/search/motion_search.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

constexpr int kNever = std::numeric_limits<int32_t>::max();
constexpr int kRealTime = 2;  // compressor speed

struct Step {
  int speed;  // from this one on
  int value;
};
using StepMap = std::initializer_list<Step>;

// The last entry that applies wins, so a map has to be in rising order of speed. With {0, 0}, {3,
// 1500}, {4, 2000}, speed 3 gives 1500 and speed 6 gives 2000. An empty map gives 0.
int ValueAt(const StepMap& map, int speed) {
  int value = 0;
  for (const Step& step : map) {
    if (speed >= step.speed) value = step.value;
  }
  return value;
}

struct CandidateMap {
  std::initializer_list<vp8_candidate> candidates;
  StepMap thresholds;
  StepMap check_frequencies;
};

// Map speeds are: 0 for the best quality, 1..6 for good quality, 7 + working speed in real time.
void SetCandidates(vp8_speed_features* sf, int speed) {
  // Entries at 7 start real time afresh: {7, 0} after {6, 2} ends a frequency meant for good
  // quality. Without one the earlier value carries on, as the 2000 of VP8_NEW1 does. Candidates in
  // no map, such as VP8_DC and VP8_NEAREST1, keep what the reset gave them.
  const CandidateMap maps[] = {
      {{VP8_ZERO2, VP8_ZERO3, VP8_NEAREST2, VP8_NEAREST3},
       {{0, 0}, {3, 1500}, {4, 2000}, {7, 1000}, {9, 2000}},
       {{17, 2}, {18, 4}, {19, 8}}},
      {{VP8_NEAR2, VP8_NEAR3},
       {{0, 0}, {3, 1500}, {4, 2000}, {7, 1000}, {9, 2000}},
       {{6, 2}, {7, 0}, {10, 2}, {17, 4}, {18, 8}, {19, 16}}},
      {{VP8_V, VP8_H},
       {{0, 1000}, {3, 1500}, {4, 2000}, {7, 1000}, {8, 2000}, {14, kNever}},
       {{6, 2}, {7, 0}, {10, 2}, {12, 4}}},
      {{VP8_B},
       {{0, 2000}, {1, 2500}, {3, 5000}, {4, 7500}, {7, 2500}, {8, 5000}, {13, kNever}},
       {{6, 2}, {7, 0}, {10, 2}, {12, 4}}},
      {{VP8_TM}, {{0, 1000}, {3, 1500}, {4, 2000}, {7, 0}, {8, 1000}, {9, 2000}, {14, kNever}}, {}},
      {{VP8_NEW1}, {{0, 1000}, {3, 2000}}, {{17, 2}, {18, 4}, {19, 8}}},
      {{VP8_NEW2, VP8_NEW3},
       {{0, 1000}, {3, 2000}, {4, 2500}, {6, 4000}, {7, 2000}, {9, 2500}, {12, 4000}},
       {{6, 4}, {7, 0}, {10, 4}, {17, 8}, {18, 16}, {19, 32}}},
      {{VP8_SPLIT1},
       {{0, 2500},
        {1, 1700},
        {3, 10000},
        {4, 25000},
        {5, kNever},
        {7, 5000},
        {8, 10000},
        {9, 25000},
        {10, kNever}},
       {{3, 2}, {4, 7}, {8, 2}, {9, 7}}},
      {{VP8_SPLIT2, VP8_SPLIT3},
       {{0, 5000},
        {1, 4500},
        {3, 20000},
        {4, 50000},
        {5, kNever},
        {7, 10000},
        {8, 20000},
        {9, 50000},
        {10, kNever}},
       {{2, 2}, {3, 4}, {4, 15}, {8, 4}, {9, 15}}},
  };
  for (const CandidateMap& map : maps) {
    for (const vp8_candidate candidate : map.candidates) {
      sf->threshold_multipliers[candidate] = ValueAt(map.thresholds, speed);
      sf->check_frequencies[candidate] = ValueAt(map.check_frequencies, speed);
    }
  }
}

// The steps build on each other, so their order counts: auto_filter is on up to speed 2, off at 3,
// on again at 4 and off from 5.
void SetRealTimeFeatures(vp8_speed_features* sf, int speed) {
  sf->optimize_coefficients = false;
  if (speed > 0) {
    sf->improved_quantizer = false;
    sf->fast_quantizer_for_pick = true;
    sf->no_skip_4x4_search = false;
    sf->first_step = 1;
  }
  if (speed > 2) sf->auto_filter = false;
  if (speed > 3) {
    sf->RD = false;
    sf->auto_filter = true;
  }
  if (speed > 4) {
    sf->auto_filter = false;
    sf->search_method = VP8_HEX;
    sf->iterative_sub_pixel = false;
  }
  // As iterative_sub_pixel is off from speed 5, FractionalStep goes down to quarter samples up to
  // speed 8, to half samples up to 14, and skips the step from 15.
  if (speed > 8) sf->quarter_pixel_search = false;
  if (speed >= 15) sf->half_pixel_search = false;
}

// Above speed 6 vectors are only searched where the last frame's errors were among the larger ones.
void AdaptThresholds(vp8_comp* cpi) {
  const uint32_t* const bins = cpi->mb.error_bins;
  const int first = std::min(std::max(2000, cpi->config.encode_breakout) / 128, kVp8ErrorBins);
  int64_t below = 0;
  for (int i = 0; i < first; ++i) below += bins[i];
  // Counted in tenths of a macroblock, hence 10 * sum below. At speed 8, with 400 macroblocks of
  // which 100 are below, 600 is wanted, so the loop stops once it has counted 60, a fifth of the
  // rest.
  const int64_t wanted = (cpi->working_speed - 6) * (cpi->common.mb_count - below);
  int64_t sum = 0;
  int i = first;
  for (; i < kVp8ErrorBins; ++i) {
    sum += bins[i];
    if (10 * sum >= wanted) break;
  }
  // Stopping at bin 40 gives 39 * 128 = 4992. The floor covers a stop in the very first bins.
  const int threshold = std::max((i - 1) * 128, 2000);

  // Replaces what SetCandidates stored, but only for references in use. A threshold of 4992 for
  // new vectors into the last frame becomes 9984 for golden and altref.
  int32_t* const thresholds = cpi->sf.threshold_multipliers;
  const int references = cpi->reference_flags;
  if (references & VP8_LAST_FLAG) {
    thresholds[VP8_NEW1] = threshold;
    thresholds[VP8_NEAREST1] = thresholds[VP8_NEAR1] = threshold / 2;
  }
  if (references & VP8_GOLDEN_FLAG) {
    thresholds[VP8_NEW2] = 2 * threshold;
    thresholds[VP8_NEAREST2] = thresholds[VP8_NEAR2] = threshold;
  }
  if (references & VP8_ALTREF_FLAG) {
    thresholds[VP8_NEW3] = 2 * threshold;
    thresholds[VP8_NEAREST3] = thresholds[VP8_NEAR3] = threshold;
  }
  cpi->sf.improved_mv_prediction = false;
}

// The order is one of precedence: full_pixel rules out fractions whatever the features say, and
// the iterative search hides the two flags after it.
vp8_fractional_mv_step_fn FractionalStep(const vp8_comp* cpi) {
  const vp8_speed_features& sf = cpi->sf;
  if (cpi->common.full_pixel) return vp8_skip_fractional_step;
  if (sf.iterative_sub_pixel) return vp8_iterative_sub_pixel_step;
  if (sf.quarter_pixel_search) return vp8_quarter_pixel_step;
  return sf.half_pixel_search ? vp8_half_pixel_step : vp8_skip_fractional_step;
}

}  // namespace

void vp8_set_speed_features(vp8_comp* cpi) {
  vp8_speed_features& sf = cpi->sf;
  vp8_common& cm = cpi->common;
  vp8_macroblock& x = cpi->mb;
  // Read before the reset wipes it, so that the quantizer tables are rebuilt only when the flag
  // has changed.
  const bool had_improved_quantizer = sf.improved_quantizer;
  const int speed = cpi->working_speed;
  const bool real_time = cpi->compressor_speed == kRealTime;

  sf = {};
  sf.RD = sf.improved_quantizer = sf.auto_filter = true;
  sf.quarter_pixel_search = sf.half_pixel_search = sf.iterative_sub_pixel = true;
  sf.optimize_coefficients = sf.no_skip_4x4_search = sf.improved_mv_prediction = true;
  sf.search_method = VP8_NSTEP;
  sf.max_search_steps = 8;
  x.macroblocks_tested = 0;
  SetCandidates(&sf, real_time                    ? speed + 7
                     : cpi->compressor_speed == 0 ? 0
                                                  : std::min(speed, 5) + 1);
  if (real_time) {
    SetRealTimeFeatures(&sf, speed);
    // Has to follow SetCandidates, whose thresholds it replaces, and to come before the histogram
    // is cleared for the next count.
    if (speed > 6) AdaptThresholds(cpi);
    cm.filter_type = cm.version == 0 && speed < 14 ? VP8_NORMAL_LOOPFILTER : VP8_SIMPLE_LOOPFILTER;
    std::fill_n(x.error_bins, kVp8ErrorBins, 0u);
  }

  vp8_init_search_sites(&x, cm.yv12_fb[cm.lst_fb_idx].y_stride, sf.search_method == VP8_DIAMOND);
  x.short_fdct4x4 = vp8_kernels.short_fdct4x4;
  x.short_fdct8x4 = vp8_kernels.short_fdct8x4;
  x.short_walsh4x4 = vp8_kernels.short_walsh4x4;
  x.quantize_b =
      sf.improved_quantizer ? vp8_kernels.regular_quantize_b : vp8_kernels.fast_quantize_b;
  if (sf.improved_quantizer != had_improved_quantizer) vp8_init_quantizer_tables(cpi);
  sf.fractional_mv_step = FractionalStep(cpi);
  x.optimize = sf.optimize_coefficients;
}

}  // namespace OrvanRTC
