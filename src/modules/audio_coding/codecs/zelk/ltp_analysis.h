// Long-term (pitch) prediction of a voiced frame in integers: the taps that fit it, and their
// quantiser.
#ifndef MODULES_AUDIO_CODING_CODECS_ZELK_LTP_ANALYSIS_H_
#define MODULES_AUDIO_CODING_CODECS_ZELK_LTP_ANALYSIS_H_

#include <cstdint>

#include "modules/audio_coding/codecs/silk/tables.h"

namespace OrvanRTC {

inline constexpr int kZelkLtpTaps = 5;

// Taps by subframe, and the error weights that go with them.
using ZelkLtpFilters = int16_t[4][kZelkLtpTaps];
using ZelkLtpWeights = int32_t[4][kZelkLtpTaps][kZelkLtpTaps];

// `residual` is the whitened frame; the samples before it reach back by the largest lag and more.
// Returns the prediction gain, Q7 dB.
int32_t ZelkEnc_FindLtp(ZelkLtpFilters& b_Q14, ZelkLtpWeights& w_Q18, const int16_t* residual,
                        const int32_t lags[4], const int32_t weights_Q15[4], int subframe_length);

// Replaces the taps by codebook rows. `mu` weighs a bit against the error.
void ZelkEnc_QuantizeLtpGains(const SilkTables& tables, ZelkLtpFilters& b_Q14, int32_t indices[4],
                              int32_t* periodicity, const ZelkLtpWeights& w_Q18, int32_t mu_Q8,
                              bool low_complexity);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_ZELK_LTP_ANALYSIS_H_
