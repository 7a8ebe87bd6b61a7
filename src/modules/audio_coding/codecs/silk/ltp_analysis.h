// Long-term (pitch) prediction of a voiced frame: the taps that fit it, and their quantiser.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_LTP_ANALYSIS_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_LTP_ANALYSIS_H_

#include <cstdint>

#include "modules/audio_coding/codecs/silk/tables.h"

namespace OrvanRTC {

constexpr int kSilkLtpTaps = 5;

// Taps by subframe, and the error weights that go with them.
using SilkLtpFilters = float[4][kSilkLtpTaps];
using SilkLtpWeights = float[4][kSilkLtpTaps][kSilkLtpTaps];

// `residual` is the whitened frame; the samples before it reach back by the largest lag and more.
void SilkEnc_FindLtp(SilkLtpFilters& b, SilkLtpWeights& w, float* coding_gain_dB,
                     const float* residual, const int32_t lags[4], const float weights[4],
                     int subframe_length);

// Replaces the taps by codebook rows. `mu` weighs a bit against the error.
void SilkEnc_QuantizeLtpGains(const SilkTables& tables, SilkLtpFilters& b, int32_t indices[4],
                              int32_t* periodicity, const SilkLtpWeights& w, float mu,
                              bool low_complexity);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_LTP_ANALYSIS_H_
