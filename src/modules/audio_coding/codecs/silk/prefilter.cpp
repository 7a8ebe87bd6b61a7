// The analysis side of the noise shaping: weighs the frame before it is quantised.
#include "modules/audio_coding/codecs/silk/encoder_analysis.h"
#include "modules/audio_coding/codecs/silk/shaping_filters.h"

namespace OrvanRTC {
namespace {

// Indices wrap with a bitwise and, which also handles the step below zero: -1 & 511 is 511.
constexpr int kMask = 511;  // of the circular shaping buffer

struct SubframeShaping {
  int lag;
  float taps[3];
  float tilt, lf_ar, lf_ma;
};

// Applies tilt, low-frequency and harmonic shaping in place. The buffer is filled downwards, so a
// higher index means an older sample.
void ShapeLongTermAndLowFrequencies(SilkPrefilterState* state, const SubframeShaping& shaping,
                                    float* signal, int length) {
  float* buffer = state->ltp_shaping;
  int index = state->ltp_shaping_index;
  float ar = state->lf_ar;
  float ma = state->lf_ma;
  for (int i = 0; i < length; ++i) {
    float harmonic = 0.0f;
    if (shaping.lag > 0) {
      // The newest sample sits at `index`, so for lag 100 the taps read the samples 99, 100 and
      // 101 back. A lag of 0 turns the harmonic part off.
      const int at = shaping.lag + index;
      harmonic = shaping.taps[0] * buffer[(at - 2) & kMask] +
                 shaping.taps[1] * buffer[(at - 1) & kMask] + shaping.taps[2] * buffer[at & kMask];
    }
    const float next_ar = signal[i] - shaping.tilt * ar;
    // Uses both old states, which is why they are replaced only afterwards.
    const float next_ma = next_ar - (shaping.lf_ar * ar + shaping.lf_ma * ma);
    ar = next_ar;
    ma = next_ma;
    index = (index - 1) & kMask;
    // Stores the sample before the harmonic part is taken off, so the long-term shaping does not
    // feed back into itself.
    buffer[index] = ma;
    signal[i] = ma - harmonic;
  }
  state->ltp_shaping_index = index;
  state->lf_ar = ar;
  state->lf_ma = ma;
}

}  // namespace

// Runs each subframe through the warped short-term filter, a two-tap high-pass and then the
// long-term shaping. Filter memories live in `state->prefilter` and carry on across subframes and
// frames, so frames must be passed in order.
void SilkEnc_Prefilter(SilkEncoderState* state, const SilkFrameControl& control, float* weighted,
                       const float* x) {
  SilkPrefilterState& prefilter = state->prefilter;
  const int length = state->subframe_length;
  const float warping = static_cast<float>(state->warping_Q16) / 65536.0f;
  int lag = prefilter.previous_lag;
  for (int k = 0; k < 4; ++k) {
    // A frame that is not voiced goes on with the lag the previous frame left.
    if (control.signal_type == kSilkVoiced) lag = control.pitch_lags[k];

    float filtered[kSilkMaxSubframe];
    SilkWarpedAnalysisFilter(prefilter.warped, filtered, control.shaping_ar1[k], x + k * length,
                             warping, length, state->shaping_order);

    const float harmonic = control.harmonic_gain[k] * (1.0f - control.harmonic_boost[k]);
    const float b0 = control.pre_gains[k];
    const float b1 =
        -b0 * (control.harmonic_boost[k] * harmonic + 0.05f + 0.1f * control.coding_quality);
    float* out = weighted + k * length;
    // The last filtered sample of the preceding subframe, so that the two-tap filter has no seam
    // at the boundary.
    float previous = prefilter.harmonic_high_pass;
    for (int i = 0; i < length; ++i) {
      out[i] = b0 * filtered[i] + b1 * previous;
      previous = filtered[i];
    }
    prefilter.harmonic_high_pass = previous;

    // The three taps add up to almost exactly `harmonic`.
    const SubframeShaping shaping = {lag,
                                     {0.25f * harmonic, 0.49998474f * harmonic, 0.25f * harmonic},
                                     control.tilt[k],
                                     control.lf_ar[k],
                                     control.lf_ma[k]};
    ShapeLongTermAndLowFrequencies(&prefilter, shaping, out, length);
  }
  // The pitch search gives unvoiced frames lags of 0, so the old lag lasts for one unvoiced frame
  // and the next starts without one.
  prefilter.previous_lag = control.pitch_lags[3];
}

}  // namespace OrvanRTC
