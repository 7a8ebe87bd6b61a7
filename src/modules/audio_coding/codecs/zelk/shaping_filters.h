// Noise-shaping filters on a warped frequency scale: all-pass sections take the place of unit
// delays. `warping` is the coefficient of the sections, Q16 below 0.5.
#ifndef MODULES_AUDIO_CODING_CODECS_ZELK_SHAPING_FILTERS_H_
#define MODULES_AUDIO_CODING_CODECS_ZELK_SHAPING_FILTERS_H_

#include <cstdint>

#include "modules/audio_coding/codecs/silk/fixed_point.h"

namespace OrvanRTC {

// Like ZelkAutocorrelation, for lags 0 to `order` (even).
int ZelkWarpedAutocorrelation(int32_t* r, const int16_t* x, int32_t warping_Q16, int n, int order);

// What the warped filter is louder than a plain one with the same coefficients, Q16.
int32_t ZelkWarpedGain(const int32_t* a_Q24, int32_t warping_Q16, int order);

// Q30. For an unstable filter the product of the stages up to the one that shows it.
int32_t ZelkInversePredictionGain(const int32_t* a_Q24, int order);

// Makes both filters of a pair monic and draws their largest coefficients below 4.
void ZelkLimitWarpedPair(int32_t* synthesis_Q24, int32_t* analysis_Q24, int32_t warping_Q16,
                         int order);

// Moves the warped delay line on by one sample, of which state[0] is the newest, and returns the
// prediction from it (fractional bits: those of state - 3).
inline int32_t ZelkWarpedPrediction(int32_t* state, const int16_t* a_Q13, int32_t warping_Q16,
                                    int order) {
  int32_t carried = SMLAWB(state[0], state[1], warping_Q16);
  int32_t sum = 0;
  for (int i = 1; i < order; ++i) {
    const int32_t next = SMLAWB(state[i], state[i + 1] - carried, warping_Q16);
    state[i] = carried;
    sum = SMLAWB(sum, carried, a_Q13[i - 1]);
    carried = next;
  }
  state[order] = carried;
  return SMLAWB(sum, carried, a_Q13[order - 1]);
}

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_ZELK_SHAPING_FILTERS_H_
