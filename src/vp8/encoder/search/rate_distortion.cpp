// What bits and errors weigh in a frame, and the speed that its time allows.
#include <algorithm>
#include <cmath>
#include <cstdint>

#include "vp8/encoder/search/candidates.h"
#include "vp8/encoder/search/mode_decision.h"
#include "vp8/encoder/search/speed_features.h"
#include "vp8/encoder/stream/frame_probabilities.h"
#include "vp8/encoder/stream/tree_coding.h"

namespace OrvanRTC {
namespace {

struct Run {
  int value, count;
};

// The weight of vector costs in searches, by quantiser index, in runs.
constexpr Run kSadPerBit16[] = {{2, 16}, {3, 14}, {4, 12}, {5, 12}, {6, 12}, {7, 12}, {8, 12},
                                {9, 12}, {10, 8}, {11, 6}, {12, 6}, {13, 4}, {14, 2}};
constexpr Run kSadPerBit4[] = {{2, 6},  {3, 14}, {4, 10}, {5, 6},  {6, 12}, {7, 13}, {8, 5},
                               {9, 6},  {10, 8}, {11, 8}, {12, 8}, {13, 7}, {14, 5}, {15, 4},
                               {16, 4}, {17, 3}, {18, 3}, {19, 3}, {20, 3}};

template <size_t count>
int ValueAt(const Run (&runs)[count], int index) {
  int value = 0;
  for (const Run& run : runs) {
    value = run.value;
    index -= run.count;
    if (index < 0) break;
  }
  return value;
}

void FillTokenCosts(vp8_cost_tables* costs, const vp8_token_probs& probs) {
  for (int type = 0; type < kVp8BlockTypes; ++type) {
    for (int band = 0; band < kVp8Bands; ++band) {
      for (int context = 0; context < kVp8TokenContexts; ++context) {
        // A block can't end after a zero.
        const bool follows_zero = context == 0 && band > (type == 0 ? 1 : 0);
        vp8_cost_tokens(costs->token[type][band][context], probs[type][band][context],
                        kVp8TokenTree, follows_zero ? 2 : 0);
      }
    }
  }
}

}  // namespace

void vp8_initialize_rd_consts(vp8_comp* cpi, vp8_macroblock* x, int q) {
  const double capped = std::min(q, 160);
  int rdmult = static_cast<int>(2.80 * capped * capped);
  if (x->zbin_over_quant > 0) {
    const int m = static_cast<int>(capped * (1.0 + 0.0015625 * x->zbin_over_quant));
    rdmult = static_cast<int>(2.80 * m * m);
  }
  x->errorperbit = std::max(rdmult / 110, 1);
  vp8_set_speed_features(cpi);
  std::fill_n(x->hit_counts, kVp8CandidateModes, 0u);

  const int64_t weight = std::max(static_cast<int>(std::pow(q, 1.25)), 8);
  const bool large = rdmult > 1000;
  cpi->rdmult = large ? rdmult / 100 : rdmult;
  cpi->rddiv = large ? 1 : 100;
  for (int i = 0; i < kVp8CandidateModes; ++i) {
    const int multiplier = cpi->sf.threshold_multipliers[i];
    const int64_t threshold =
        multiplier == kVp8WorstCost ? multiplier : multiplier * weight / (large ? 100 : 1);
    cpi->baseline_thresholds[i] = x->mode_thresholds[i] =
        static_cast<int32_t>(std::min<int64_t>(threshold, kVp8WorstCost));
  }
  x->rdmult = cpi->rdmult;
  x->rddiv = cpi->rddiv;

  const vp8_common& cm = cpi->common;
  const vp8_frame_context& context = cm.refresh_alt_ref_frame  ? cpi->alt_ref_context
                                     : cm.refresh_golden_frame ? cpi->golden_context
                                                               : cpi->last_context;
  FillTokenCosts(&cpi->costs, context.token_probs);
  vp8_init_mode_costs(cpi);
}

void vp8_initialize_me_consts(vp8_comp* cpi, int q_index) {
  cpi->mb.sadperbit16 = ValueAt(kSadPerBit16, q_index);
  cpi->mb.sadperbit4 = ValueAt(kSadPerBit4, q_index);
}

void vp8_auto_select_speed(vp8_comp* cpi) {
  // By speed: percent of a frame's time below which a lower speed will do.
  static constexpr int kThresholds[17] = {1000, 200, 150, 130, 150, 125, 120, 115, 115,
                                          115,  115, 115, 115, 115, 115, 115, 105};
  constexpr int kSlowest = 4, kFastest = 16;
  int& speed = cpi->working_speed;
  uint32_t& encode_time = cpi->average_encode_time;
  uint32_t& pick_time = cpi->average_pick_mode_time;
  const auto restart = [&] { encode_time = pick_time = 0; };

  const int64_t budget =
      static_cast<int64_t>(1000000 / cpi->rc.framerate) * (16 - cpi->config.cpu_used) / 16;
  if (pick_time >= budget || int64_t{encode_time} - pick_time >= budget) {
    speed = std::min(speed + 4, kFastest);
    restart();
    return;
  }
  if (pick_time == 0) {
    speed = kSlowest;
    return;
  }
  if (budget * 100 < int64_t{encode_time} * 95) {
    speed = std::min(speed + 2, kFastest);
    restart();
  }
  if (budget * 100 > int64_t{encode_time} * kThresholds[speed]) {
    speed = std::max(speed - 1, kSlowest);
    restart();
  }
}

}  // namespace OrvanRTC
