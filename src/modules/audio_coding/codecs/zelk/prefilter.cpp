// Weights the frame so that the delayed-decision quantiser's plain error comes out shaped.
#include "modules/audio_coding/codecs/silk/integer_routines.h"
#include "modules/audio_coding/codecs/zelk/core_analysis.h"
#include "modules/audio_coding/codecs/zelk/shaping_filters.h"

namespace OrvanRTC {
namespace {

// The history is a ring of 512 samples, and the mask also wraps an index that drops below zero: -1
// & 511 is 511.
constexpr int kBufferMask = 511;

struct Subframe {
  int length;
  int lag;
  int32_t harmonic_Q12[2];  // outer taps, centre tap
  int32_t tilt_Q14;
  // Two signed 16-bit coefficients in one word: the upper half weights ar_Q12, the lower half
  // ma_Q12.
  int32_t lf_shaping_Q14;
};

// Takes the noise that the quantiser's long-term and low-frequency shaping will add out of the
// signal beforehand.
void ShapeSubframe(const Subframe& p, ZelkPrefilterState* state, const int32_t* in_Q12,
                   int16_t* out) {
  int16_t* const buffer = state->ltp_shaping;
  int index = state->ltp_shaping_index;
  int32_t ar_Q12 = state->lf_ar_Q12;
  int32_t ma_Q12 = state->lf_ma_Q12;
  for (int n = 0; n < p.length; ++n) {
    int32_t n_ltp_Q12 = 0;
    if (p.lag > 0) {
      // The ring is written downwards, so index holds the previous sample and index + lag - 1 the
      // one lag samples back. The three taps therefore sit at lag - 1, lag and lag + 1.
      const int i = p.lag + index;
      n_ltp_Q12 = (buffer[(i - 2) & kBufferMask] + buffer[i & kBufferMask]) * p.harmonic_Q12[0] +
                  buffer[(i - 1) & kBufferMask] * p.harmonic_Q12[1];
    }
    const int32_t n_tilt_Q10 = SMULWB(ar_Q12, p.tilt_Q14);
    // Both products use the values left by the previous sample, so they have to be formed before
    // ar_Q12 and ma_Q12 are replaced below.
    const int32_t n_lf_Q10 = SMULWT(ar_Q12, p.lf_shaping_Q14) + SMULWB(ma_Q12, p.lf_shaping_Q14);
    ar_Q12 = in_Q12[n] - (n_tilt_Q10 << 2);
    ma_Q12 = ar_Q12 - (n_lf_Q10 << 2);
    index = (index - 1) & kBufferMask;
    // The history keeps the signal from before the harmonic part is subtracted, so that part does
    // not feed back on itself.
    buffer[index] = SAT16(RSHIFT_ROUND(ma_Q12, 12));
    out[n] = SAT16(RSHIFT_ROUND(ma_Q12 - n_ltp_Q12, 12));
  }
  state->ltp_shaping_index = index;
  state->lf_ar_Q12 = ar_Q12;
  state->lf_ma_Q12 = ma_Q12;
}

}  // namespace

void ZelkEnc_Prefilter(ZelkCoreEncoderState* state, const ZelkFrameControl& control,
                       int16_t* weighted, const int16_t* x) {
  ZelkPrefilterState* const prefilter = &state->prefilter;
  const int length = state->subframe_length;
  for (int k = 0; k < 4; ++k) {
    const int32_t boost_Q14 = control.harmonic_boost_Q14[k];
    const int32_t harmonic_Q12 = SMULWB(control.nsq.harmonic_gain_Q14[k], 16384 - boost_Q14);
    const int32_t pre_gain_Q14 = control.pre_gains_Q14[k];
    const int32_t b0_Q12 = RSHIFT_ROUND(pre_gain_Q14, 2);
    // boost_Q14 * harmonic_Q12 is Q26; the product with the Q14 gain, less 16 bits, is Q24, and
    // rounding off 12 more leaves Q12.
    const int32_t b1_Q12 = SAT16(
        RSHIFT_ROUND(SMULWB(3355443 + boost_Q14 * harmonic_Q12 + 410 * control.coding_quality_Q14,
                            -pre_gain_Q14),
                     12));

    int32_t emphasised_Q12[kSilkMaxSubframe];
    int32_t previous = prefilter->harmonic_high_pass;
    for (int n = 0; n < length; ++n) {
      const int32_t sample = x[k * length + n];
      // The prediction has to be taken before the new sample enters the delay line. The call moves
      // the later sections on but leaves warped_Q14[0] for the caller to fill.
      const int32_t prediction_Q11 =
          ZelkWarpedPrediction(prefilter->warped_Q14, control.analysis_shaping_Q13[k],
                               state->warping_Q16, state->shaping_order);
      prefilter->warped_Q14[0] = sample << 14;
      const int32_t residual = SAT16(sample - RSHIFT_ROUND(prediction_Q11, 11));
      emphasised_Q12[n] = b0_Q12 * residual + b1_Q12 * previous;
      previous = residual;
    }
    prefilter->harmonic_high_pass = previous;

    const bool voiced = control.signal_type == kSilkVoiced;
    // In an unvoiced frame all four subframes use the lag left by the frame before, because
    // previous_lag changes only after the loop.
    const Subframe subframe = {.length = length,
                               .lag = voiced ? control.pitch_lags[k] : prefilter->previous_lag,
                               .harmonic_Q12 = {harmonic_Q12 >> 2, harmonic_Q12 >> 1},
                               .tilt_Q14 = control.nsq.tilt_Q14[k],
                               .lf_shaping_Q14 = control.nsq.lf_shaping_Q14[k]};
    ShapeSubframe(subframe, prefilter, emphasised_Q12, weighted + k * length);
  }
  prefilter->previous_lag = control.pitch_lags[3];
}

}  // namespace OrvanRTC
