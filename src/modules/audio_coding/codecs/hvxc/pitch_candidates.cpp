/*
 * Finds the pitch lag of one window from its prediction residual. PitchResidual flattens the
 * spectrum with a tenth-order LPC filter; band_pitch_candidates then applies one of two band
 * filters, sorts the autocorrelation peaks by height and lets Choice pick one. A clear highest
 * peak wins, otherwise the previous pitch and the talker's typical pitch decide. The peaks have to
 * be in the candidate before the choice, which reads them and writes only the record. No state is
 * kept between calls.
 */
#include "modules/audio_coding/codecs/hvxc/pitch_candidates.h"

#include <algorithm>
#include <cmath>

#include "modules/audio_coding/codecs/hvxc/analysis_window.h"
#include "modules/audio_coding/codecs/hvxc/dsp_kernels.h"
#include "modules/audio_coding/codecs/hvxc/lpc_analysis.h"
#include "modules/audio_coding/codecs/hvxc/reports.h"

namespace OrvanRTC {
namespace {

// The first half of two symmetric filters, and their middle tap.
constexpr int kHalfTaps = 9;
constexpr float kLowBand[kHalfTaps + 1] = {0.001991f, 0,        -0.006003f, -0.016366f, -0.020612f,
                                           0,         0.05749f, 0.141337f,  0.217772f,  0.248785f};
constexpr float kHighBand[kHalfTaps + 1] = {-0.001699f, 0,        0.005123f,  -0.013965f,
                                            0.017588f,  0,        -0.049056f, 0.120602f,
                                            -0.185824f, 0.212287f};

// Single precision. The coefficients are those of A(z) = 1 + sum a_k z^-k, a[0] is a_1.
void lpc_for_pitch(const float* samples, float* a) {
  constexpr float kLagWindow[kHvxcOrder + 1] = {1.0f,        0.99944383f, 0.99777722f, 0.99500561f,
                                                0.99113822f, 0.98618799f, 0.98017138f, 0.97310811f,
                                                0.9650213f,  0.9559375f,  0.9458861f};
  double block[kHvxcWindowSamples];
  const float* window = HvxcUnitWindow();
  for (int i = 0; i < kHvxcWindowSamples; ++i) block[i] = samples[i] * window[i];
  double sums[kHvxcOrder + 1];
  lpc_autocorrelation(block, kHvxcWindowSamples, sums);
  float r[kHvxcOrder + 1];
  // The taper leaves r[0] alone and shrinks the higher lags slightly, which smooths the spectrum
  // that the predictor is fitted to.
  for (int i = 0; i <= kHvxcOrder; ++i) r[i] = static_cast<float>(sums[i]) * kLagWindow[i];

  // Levinson-Durbin recursion: before step i, a[0..i-1] holds the predictor of order i and error
  // its remaining energy. An early stop leaves the later coefficients at 0, so the caller still
  // gets a shorter predictor.
  std::fill_n(a, kHvxcOrder, 0.0f);
  float error = r[0];
  for (int i = 0; i < kHvxcOrder; ++i) {
    // The negated comparison also stops on a NaN.
    if (!(error >= 1e-6f * r[0])) {
      HvxcPrint(HvxcStream::kError, "stop lpc %d\n", i + 1);
      return;
    }
    float sum = r[i + 1];
    for (int j = 0; j < i; ++j) sum += a[j] * r[i - j];
    const float k = -sum / error;
    float shorter[kHvxcOrder];
    // The update reads the old coefficients from both ends, so they are copied before the loop
    // overwrites them.
    std::copy_n(a, i, shorter);
    for (int j = 0; j < i; ++j) a[j] = shorter[j] + k * shorter[i - 1 - j];
    a[i] = k;
    error *= 1 - k * k;
  }
}

// Symmetric 19-tap filter without delay: output i weighs residual[i - 9 + tap] and residual[i + 9
// - tap] alike. The nine zeros at each end stand for the samples outside the window.
void FilterBand(const float* residual, const float* taps, float* filtered) {
  float padded[kHvxcWindowSamples + 2 * kHalfTaps] = {};
  std::copy_n(residual, kHvxcWindowSamples, padded + kHalfTaps);
  for (int i = 0; i < kHvxcWindowSamples; ++i) filtered[i] = taps[kHalfTaps] * residual[i];
  for (int tap = 0; tap < kHalfTaps; ++tap) {
    const float* left = padded + tap;
    const float* right = padded + 2 * kHalfTaps - tap;
    for (int i = 0; i < kHvxcWindowSamples; ++i) filtered[i] += taps[tap] * (left[i] + right[i]);
  }
}

// The autocorrelation is the inverse transform of the power spectrum. Padding 256 samples to 512
// keeps the circular result free of wrap-around at the lags read here, 0 to 147. The last of them
// is needed only as the right neighbour of lag 146.
void FindPeaks(const float* signal, HvxcPitchPeaks* peaks) {
  constexpr int kLog2Size = 9;
  constexpr int kSize = 1 << kLog2Size;
  float real[kSize] = {};
  float imaginary[kSize] = {};
  std::copy_n(signal, kHvxcWindowSamples, real);
  hvxc_fft(real, imaginary, kLog2Size);
  for (int i = 0; i < kSize; ++i) {
    real[i] = real[i] * real[i] + imaginary[i] * imaginary[i];
    imaginary[i] = 0;
  }
  hvxc_ifft(real, imaginary, kLog2Size);
  float* r = peaks->autocorrelation;
  std::copy_n(real, kHvxcLongestLag + 2, r);

  peaks->count = 0;
  for (int lag = kHvxcShortestLag; lag <= kHvxcLongestLag; ++lag) {
    // Strict comparisons mean that two adjacent lags are never both peaks, so the 126 lags give at
    // most 63, which is exactly the size of the lags array.
    if (r[lag] > r[lag - 1] && r[lag] > r[lag + 1] && r[lag] > 0) {
      peaks->lags[peaks->count++] = lag;
    }
  }
  std::sort(peaks->lags, peaks->lags + peaks->count, [r](int a, int b) { return r[a] > r[b]; });
}

float Ratio(float a, float b) { return b > 0 ? a / b : 0; }

// The rules for choosing a peak, each in its own case.
class Choice {
 public:
  Choice(const HvxcPitchContext& context, HvxcPitchCandidate* candidate)
      : context_(context),
        peaks_(candidate->peaks),
        record_(candidate->record),
        energy_(candidate->peaks.autocorrelation[0]) {}

  void Make() {
    record_ = {};
    // A window without energy, or with a NaN, takes over the typical pitch with correlation 0; the
    // pitch is then 0 if no typical one is known.
    if (!(energy_ > 0)) {
      record_.pitch = context_.typical_pitch;
      return;
    }
    record_.top_lag = peaks_.Lag(0);
    record_.top_correlation = Ratio(peaks_.Value(0), energy_);
    record_.pitch = record_.top_lag;
    record_.correlation = record_.top_correlation;
    // A single peak has nothing beside it.
    record_.dominance = peaks_.count == 1 ? 1000 : Ratio(peaks_.Value(0), peaks_.Value(1));

    if (!IsAccepted()) {
      if (context_.previous_pitch != 0) {
        ChooseByPrevious();
      } else {
        ChooseByTypical();
      }
    }
    // The pitch stays, but correlation 0 lets a neighbouring frame overrule it later.
    if (energy_ < 1e-5f) record_.correlation = 0;
  }

 private:
  // Whether the two highest peaks are an octave apart and nearly equal.
  bool IsOctaveUnsure() const {
    // Lags 40 and 82 count as an octave apart, since 2 * 40 misses 82 by 2. Quiet windows are
    // doubted sooner, up to a height ratio of 1.5.
    const float first = peaks_.Lag(0);
    const float second = peaks_.Lag(1);
    return peaks_.count > 1 && record_.dominance < (context_.level <= 1000 ? 1.5f : 1.2f) &&
           (std::abs(first - 2 * second) < 5 || std::abs(2 * first - second) < 5);
  }

  bool IsAccepted() const {
    if (record_.correlation > 0.65f) return true;
    // With typical pitch 0 the first test only asks for a peak at all.
    return record_.pitch > 0.4f * context_.typical_pitch && !IsOctaveUnsure() &&
           record_.correlation > 0.39f && context_.level > 2000 && record_.pitch < 101;
  }

  void Take(int peak, float dominance) {
    record_.pitch = peaks_.Lag(peak);
    record_.correlation = peaks_.Value(peak) / energy_;
    record_.dominance = dominance;
  }

  void ChooseByPrevious() {
    const float typical = context_.typical_pitch;
    const float correlation = record_.correlation;
    const bool loud = context_.level > 1000;
    if (correlation > 0.3f && loud) {
      // An unknown typical pitch of 0 is never a harmonic relative, so then only the octave doubt
      // leads to TakeCloser.
      if (IsHarmonicRelative(record_.pitch, typical) || IsOctaveUnsure()) TakeCloser();
    } else if (correlation < 0.39f && context_.level > 4000) {
      return;
    } else if (correlation > 0.1f) {
      if (IsOctaveUnsure()) ChooseOctave();
    } else if (context_.previous_correlation > 0.3f) {
      TakeNearPrevious();
    } else {
      ChooseByTypical();
    }
  }

  // The highest peak that lies closer to the expected pitch than the first one.
  void TakeCloser() {
    const float previous = context_.previous_pitch;
    float expected = previous;
    if (context_.typical_pitch != 0) {
      // If the previous pitch was itself an octave or so off, following it would carry the error
      // on, so the typical pitch is the target.
      if (IsHarmonicRelative(previous, context_.typical_pitch)) expected = context_.typical_pitch;
    } else if (context_.previous_typical_pitch != 0) {
      expected = context_.previous_typical_pitch;
    }
    // The peaks fall in height, so the search can end at the first one below a quarter of the
    // energy.
    for (int i = 1; i < peaks_.count && peaks_.Value(i) > 0.25f * energy_; ++i) {
      if (std::abs(peaks_.Lag(i) - expected) < std::abs(record_.pitch - expected)) {
        return Take(i, Ratio(peaks_.Value(i), peaks_.Value(0)));
      }
    }
  }

  void ChooseOctave() {
    float expected = context_.previous_pitch;
    if (context_.typical_pitch == 0) {
      // Without a typical pitch, a highest peak that leads by a tenth or more is not questioned.
      if (record_.dominance >= 1.1f) return;
    } else if (IsHarmonicRelative(expected, context_.typical_pitch) ||
               IsHarmonicRelative(expected, record_.pitch)) {
      expected = context_.typical_pitch;
    }
    // Reached only with an octave doubt, so peak 1 exists. On equal distance the second peak wins.
    if (std::abs(peaks_.Lag(1) - expected) <= std::abs(record_.pitch - expected)) {
      Take(1, record_.dominance);
    }
  }

  void TakeNearPrevious() {
    const float previous = context_.previous_pitch;
    // A previous pitch of 80 admits lags between 60 and 104.
    const int peak = peaks_.FindBetween(0.75f * previous, 1.3f * previous);
    if (peak < 0) {
      record_.pitch = 0;
      record_.correlation = 0;
    } else {
      Take(peak, record_.dominance);
    }
    const float typical = context_.typical_pitch;
    // A weak or missing match gets a second chance near the typical pitch; without one, the pitch
    // can end as 0.
    if (record_.correlation >= 0.3f || typical == 0) return;
    const int typical_peak = peaks_.FindBetween(0.8f * typical, 1.2f * typical);
    if (typical_peak >= 0) Take(typical_peak, record_.dominance);
  }

  void ChooseByTypical() {
    const float typical = context_.typical_pitch;
    if (record_.correlation > 0.25f || typical == 0) return;
    const int peak = peaks_.FindBetween(0.9f * typical, 1.1f * typical);
    if (peak < 0) return;
    // The correlation stays that of the highest peak.
    record_.pitch = peaks_.Lag(peak);
    // The highest peak over the chosen one, so at least 1, whereas TakeCloser stores the inverse
    // ratio.
    record_.dominance = Ratio(peaks_.Value(0), peaks_.Value(peak));
  }

  const HvxcPitchContext& context_;
  const HvxcPitchPeaks& peaks_;
  // Refers into the caller's candidate, so a Choice must not outlive it.
  HvxcPitchRecord& record_;
  const float energy_;
};

}  // namespace

float HvxcPitchPeaks::Lag(int peak) const {
  // Only the upper end is checked, so a -1 from FindBetween has to be caught before it gets here.
  return peak < count ? static_cast<float>(lags[peak]) : 0;
}

float HvxcPitchPeaks::Value(int peak) const {
  return peak < count ? autocorrelation[lags[peak]] : 0;
}

int HvxcPitchPeaks::FindBetween(float shortest, float longest) const {
  for (int i = 0; i < count; ++i) {
    // Both limits are exclusive, and limits built from a pitch of 0 match nothing.
    if (Lag(i) > shortest && Lag(i) < longest) return i;
  }
  return -1;
}

bool IsHarmonicRelative(float a, float b) {
  // The tolerance follows a, so the order of the arguments matters: a = 100, b = 45 passes (10 <
  // 11), but a = 45, b = 100 fails (5 > 4.95). If either is 0 the answer is false.
  const float tolerance = 0.11f * a;
  return std::abs(a - 2 * b) < tolerance || std::abs(a - b / 2) < tolerance ||
         std::abs(a - 3 * b) < tolerance || std::abs(a - b / 3) < tolerance;
}

void PitchResidual(const float* samples, float* residual) {
  std::fill_n(residual, kHvxcWindowSamples, 0.0f);
  float energy = 0;
  for (int i = 0; i < kHvxcWindowSamples; ++i) energy += samples[i] * samples[i];
  // A sum of 4096 over 256 samples is a mean square of 16. Below it the residual stays zero, no
  // peaks arise and the choice falls back on the typical pitch.
  if (energy < 4096) return;
  float a[kHvxcOrder];
  lpc_for_pitch(samples, a);
  // The first samples have no history and stay 0.
  constexpr int kCount = kHvxcWindowSamples - kHvxcOrder;
  std::copy_n(samples + kHvxcOrder, kCount, residual + kHvxcOrder);
  for (int k = 1; k <= kHvxcOrder; ++k) {
    const float* delayed = samples + kHvxcOrder - k;
    for (int i = 0; i < kCount; ++i) residual[kHvxcOrder + i] += a[k - 1] * delayed[i];
  }
}

void band_pitch_candidates(const float* residual, HvxcPitchBand band,
                           const HvxcPitchContext& context, HvxcPitchCandidate* candidate) {
  float filtered[kHvxcWindowSamples];
  FilterBand(residual, band == HvxcPitchBand::kLow ? kLowBand : kHighBand, filtered);
  FindPeaks(filtered, &candidate->peaks);
  pitch_candidate_select(context, candidate);
}

void pitch_candidate_select(const HvxcPitchContext& context, HvxcPitchCandidate* candidate) {
  Choice(context, candidate).Make();
}

}  // namespace OrvanRTC
