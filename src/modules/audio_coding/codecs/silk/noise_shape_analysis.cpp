// Decides how the quantisation noise of a frame is shaped, and how loud it may be.
#include <algorithm>
#include <cmath>

#include "modules/audio_coding/codecs/silk/encoder_analysis.h"
#include "modules/audio_coding/codecs/silk/float_routines.h"
#include "modules/audio_coding/codecs/silk/shaping_filters.h"

namespace OrvanRTC {
namespace {

constexpr float kSubframeSmoothing = 0.4f;
constexpr float kCoefficientLimit = 3.999f;

// Interpolates linearly between two rate points given in half decibels. With 30 at 10000 bit/s and
// 34 at 14000, a target of 11000 gives 31 halves, or 15.5 dB.
float TargetSnr(const SilkEncoderState& state) {
  SilkSnrPoint below, above;
  SilkEnc_TargetSnr(state, &below, &above);
  const float position = static_cast<float>(state.target_rate - below.bit_rate) /
                         static_cast<float>(above.bit_rate - below.bit_rate);
  return 0.5f * (static_cast<float>(below.half_dB) +
                 position * static_cast<float>(above.half_dB - below.half_dB));
}

// Sets quality, sparseness and offset type; returns the signal-to-noise ratio to aim at, in dB.
float ChooseSnr(SilkEncoderState* state, SilkFrameControl* control, const float* residual) {
  const float activity = state->speech_activity;
  // Each millisecond waiting in the channel buffer costs 0.05 dB, so a backlog of 100 ms lowers
  // the target by 5 dB.
  control->current_snr_dB = TargetSnr(*state) - 0.05f * state->channel_buffer_ms;
  if (activity > 0.5f && state->lbrr_enabled) {  // leaves room for the redundant copy
    control->current_snr_dB -= 6.0f - 0.5f * static_cast<float>(state->lbrr_gain_increase);
  }
  control->input_quality = 0.5f * (control->band_quality[0] + control->band_quality[1]);
  control->coding_quality = SilkSigmoid(0.25f * (control->current_snr_dB - 18.0f));

  // Inactive frames aim lower, by up to 4 dB at full quality. The square makes the cut fade
  // quickly: at activity 0.5 only a quarter of it is left.
  float snr = control->current_snr_dB - 4.0f * control->coding_quality *
                                            (0.5f + 0.5f * control->input_quality) *
                                            (1.0f - activity) * (1.0f - activity);
  if (control->signal_type == kSilkVoiced) {
    control->offset_type = 0;
    control->sparseness = 0.0f;
    return snr + 2.0f * state->ltp_correlation;
  }
  // The correction changes sign at 15 dB and grows as input quality drops. At 25 dB and quality
  // 0.5 it is -4 * 0.5 = -2 dB.
  snr += (6.0f - 0.4f * control->current_snr_dB) * (1.0f - control->input_quality);

  // Sparse excitation is one whose energy changes much from block to block.
  constexpr int kBlocks = 10;
  const int length = state->frame_length / kBlocks;
  float variation = 0.0f;
  float previous = 0.0f;
  for (int i = 0; i < kBlocks; ++i) {
    // Adding the length keeps the logarithm finite in silence and stops tiny energies from looking
    // like large changes.
    const float energy =
        std::log2(static_cast<float>(length + SilkEnergy(residual + i * length, length)));
    if (i > 0) variation += std::abs(energy - previous);
    previous = energy;
  }
  control->sparseness = SilkSigmoid(0.4f * (variation - 5.0f));
  control->offset_type = control->sparseness > 0.75f ? 0 : 1;
  return snr + 2.0f * (control->sparseness - 0.5f);
}

// How much louder the warped synthesis filter is than its coefficients say.
float WarpedGain(const float* a, float warping, int order) {
  // Evaluates the filter polynomial at -warping by Horner's rule; with warping 0 the gain is 1.
  float sum = a[order - 1];
  for (int i = order - 2; i >= 0; --i) sum = a[i] - warping * sum;
  return 1.0f / (1.0f + warping * sum);
}

// The filter pair of one subframe. In monic form the direct path of a warped filter is 1.
class ShapingPair {
 public:
  // Keeps pointers to the caller's arrays and edits them in place, synthesis first, analysis
  // second.
  ShapingPair(float* synthesis, float* analysis, float warping, int order)
      : filters_{synthesis, analysis}, warping_(warping), order_(order) {}

  // The limit applies to the monic coefficients, but the bandwidth expansion has to act on the
  // plain ones. Each round therefore undoes the monic form, expands and converts again, at most
  // ten times.
  void MakeMonicAndLimit() {
    MakeMonic();
    for (int round = 0; round < 10; ++round) {
      float largest = -1.0f;
      int index = 0;
      for (int i = 0; i < order_; ++i) {
        // One index and one chirp serve both filters, so both are widened alike.
        const float size = std::max(std::abs(filters_[0][i]), std::abs(filters_[1][i]));
        if (size > largest) {
          largest = size;
          index = i;
        }
      }
      if (largest <= kCoefficientLimit) return;
      UndoMonic();
      // Widens more the further the peak exceeds the limit, and less for later coefficients, on
      // which expansion acts more strongly. In round 0 a peak of 8 gives about 0.59 at index 0 and
      // 0.89 at index 3.
      const float chirp = 0.99f - (0.8f + 0.1f * static_cast<float>(round)) *
                                      (largest - kCoefficientLimit) /
                                      (largest * static_cast<float>(index + 1));
      for (float* a : filters_) SilkBandwidthExpand(a, order_, chirp);
      MakeMonic();
    }
  }

 private:
  void MakeMonic() {
    for (int f = 0; f < 2; ++f) {
      float* a = filters_[f];
      // Goes from the top down, so each step uses the finished a[i]. The gain is computed
      // afterwards because it needs the final a[0].
      for (int i = order_ - 1; i > 0; --i) a[i - 1] -= warping_ * a[i];
      gains_[f] = (1.0f - warping_ * warping_) / (1.0f + warping_ * a[0]);
      for (int i = 0; i < order_; ++i) a[i] *= gains_[f];
    }
  }

  void UndoMonic() {
    for (int f = 0; f < 2; ++f) {
      float* a = filters_[f];
      // Exact reverse of MakeMonic: gains first, then upward, so that a[i] is read before it
      // changes. It needs the gains stored by the latest MakeMonic.
      for (int i = 0; i < order_; ++i) a[i] /= gains_[f];
      for (int i = 1; i < order_; ++i) a[i - 1] += warping_ * a[i];
    }
  }

  float* filters_[2];
  float gains_[2];
  float warping_;
  int order_;
};

void Correlate(SilkWindowCorrelations& correlations, const SilkEncoderState& state, const float* x,
               float warping) {
  const int slope = state.shaping_lookahead;
  // Each window extends beyond its subframe by one slope on both sides, so x must be readable for
  // shaping_lookahead samples before and after the frame.
  const int window = state.subframe_length + 2 * slope;
  SilkAnalysisWindows windows;
  for (int k = 0; k < 4; ++k) {
    SilkAnalysisWindow(windows[k], x - slope + k * state.subframe_length, window, slope);
  }
  const int order = state.shaping_order;
  if (state.warping_Q16 > 0) {
    SilkWarpedAutocorrelation(correlations, windows, warping, window, order);
  } else {
    for (int k = 0; k < 4; ++k) {
      SilkAutocorrelation(correlations[k], windows[k], window, order + 1);
    }
  }
}

void ShapeSpectrum(const SilkEncoderState& state, SilkFrameControl* control, const float* x) {
  const int order = state.shaping_order;
  const float strength = 0.001f * control->prediction_gain;
  // Strongly predictable frames get more expansion: a prediction gain of 1000 halves the base to
  // 0.475.
  const float base = 0.95f / (1.0f + strength * strength);
  const float delta = 0.01f * (1.0f - 0.75f * control->coding_quality);
  const float synthesis_chirp = base + delta;
  // The analysis filter is expanded on top of the synthesis filter, so the ratio brings its total
  // to base - delta. With base 0.95 and delta 0.01 the totals are 0.96 and 0.94.
  const float analysis_chirp = (base - delta) / synthesis_chirp;
  float warping = 0.0f;
  if (state.warping_Q16 > 0) {
    warping = static_cast<float>(state.warping_Q16) / 65536.0f + 0.01f * control->coding_quality;
  }

  SilkWindowCorrelations correlations;
  Correlate(correlations, state, x, warping);
  for (int k = 0; k < 4; ++k) {
    float* synthesis = control->shaping_ar2[k];
    float* analysis = control->shaping_ar1[k];
    // A trace of white noise keeps the recursion well conditioned for very tonal input.
    correlations[k][0] *= 1.0f + 1e-5f;
    const float energy = SilkLevinsonDurbin(synthesis, correlations[k], order);
    control->gains[k] = std::sqrt(energy);
    // Has to read the coefficients before they are expanded, since the energy belongs to the
    // unexpanded filter.
    if (state.warping_Q16 > 0) control->gains[k] *= WarpedGain(synthesis, warping, order);

    SilkBandwidthExpand(synthesis, order, synthesis_chirp);
    std::copy(synthesis, synthesis + order, analysis);
    SilkBandwidthExpand(analysis, order, analysis_chirp);

    const float synthesis_gain = SilkInversePredictionGain(synthesis, order);
    const float analysis_gain = SilkInversePredictionGain(analysis, order);
    // A gain ratio of 0.8 between the two filters gives 1 - 0.7 * 0.2 = 0.86.
    control->pre_gains[k] = 1.0f - 0.7f * (1.0f - synthesis_gain / analysis_gain);

    ShapingPair(synthesis, analysis, warping, order).MakeMonicAndLimit();
  }
}

void TweakGains(SilkEncoderState* state, SilkFrameControl* control, float snr) {
  // Each 6.25 dB of target halves the gain, and with it the quantisation step.
  const float factor = std::exp2(-0.16f * snr);
  const float floor = std::exp2(0.64f) + state->average_gain / 256.0f;
  for (float& gain : control->gains) {
    gain = factor * gain + floor;
    // The floor was computed before the loop, so this slow average affects it only from the next
    // frame on. With no speech activity the average stands still.
    state->average_gain += state->speech_activity * 0.001f * (gain - state->average_gain);
  }

  float pre_gain_factor = 1.05f + 0.1f * control->coding_quality;
  if (control->input_tilt <= 0.0f && control->signal_type == kSilkUnvoiced) {
    // Sharp fricatives get less weight.
    const float strength =
        -control->input_tilt * state->speech_activity * (1.0f - control->sparseness);
    // At strength 0.5 the factor is 2^-0.16, about 0.9, at 24 kHz, and about 0.95 at 16 kHz.
    if (state->fs_kHz == 24) pre_gain_factor *= std::exp2(-0.32f * strength);
    if (state->fs_kHz == 16) pre_gain_factor *= std::exp2(-0.16f * strength);
  }
  for (float& gain : control->pre_gains) gain *= pre_gain_factor;
}

void ShapeLowFrequencies(const SilkEncoderState& state, SilkFrameControl* control) {
  const bool voiced = control->signal_type == kSilkVoiced;
  const float strength = 3.0f * (1.0f + 0.5f * (control->band_quality[0] - 1.0f));
  for (int k = 0; k < 4; ++k) {
    const float fs_kHz = static_cast<float>(state.fs_kHz);
    // Short lags, meaning high voices, widen the low band. At 16 kHz and lag 100, b is 0.0125 +
    // 0.03 = 0.0425, so lf_ma is -0.9575 and, at strength 3, lf_ar is 0.83. Voiced frames need
    // nonzero lags.
    const float b =
        voiced ? 0.2f / fs_kHz + 3.0f / static_cast<float>(control->pitch_lags[k]) : 1.3f / fs_kHz;
    control->lf_ma[k] = b - 1.0f;
    control->lf_ar[k] = 1.0f - b - (voiced ? strength : 0.6f * strength) * b;
  }
}

void ShapeHarmonics(SilkEncoderState* state, SilkFrameControl* control) {
  const float coding_loss = 1.0f - control->coding_quality;
  const float boost =
      0.1f * coding_loss * state->ltp_correlation + 0.1f * (1.0f - control->input_quality);
  float gain = 0.0f;
  float tilt = -0.3f;
  if (control->signal_type == kSilkVoiced) {
    // Ranges from 0.3 to 0.5 times the root of the correlation when both qualities lie between 0
    // and 1. The correlation must not be negative.
    gain = (0.3f + 0.2f * (1.0f - coding_loss * control->input_quality)) *
           std::sqrt(state->ltp_correlation);
    tilt -= 0.245f * state->speech_activity;
  }
  // This state carries over between frames, so values glide across voicing changes. A gain target
  // going from 0 to 0.5 yields 0.2, 0.32, 0.392 and 0.435 over the four subframes.
  SilkNoiseShapingState& smoothed = state->noise_shaping;
  for (int k = 0; k < 4; ++k) {
    smoothed.harmonic_boost += kSubframeSmoothing * (boost - smoothed.harmonic_boost);
    smoothed.harmonic_gain += kSubframeSmoothing * (gain - smoothed.harmonic_gain);
    smoothed.tilt += kSubframeSmoothing * (tilt - smoothed.tilt);
    control->harmonic_boost[k] = smoothed.harmonic_boost;
    control->harmonic_gain[k] = smoothed.harmonic_gain;
    control->tilt[k] = smoothed.tilt;
  }
}

}  // namespace

// The order matters: ChooseSnr sets the qualities and the sparseness that later steps read, and
// ShapeSpectrum writes the raw gains that TweakGains then scales by the target. Signal type, band
// qualities, tilt, prediction gain, LTP correlation and, for voiced frames, pitch lags must be set
// before the call.
void SilkEnc_NoiseShapeAnalysis(SilkEncoderState* state, SilkFrameControl* control,
                                const float* residual, const float* x) {
  const float snr = ChooseSnr(state, control, residual);
  ShapeSpectrum(*state, control, x);
  TweakGains(state, control, snr);
  ShapeLowFrequencies(*state, control);
  ShapeHarmonics(state, control);
}

}  // namespace OrvanRTC
