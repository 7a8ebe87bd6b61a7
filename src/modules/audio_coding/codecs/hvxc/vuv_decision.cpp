/*
 * Decides how strongly a frame is voiced, from 0 for unvoiced to 3. vuv_decision takes a first
 * class from the frame classifier, corrects it by the pitch correlation and the level, and for
 * frames still in question measures how well the harmonics explain the spectrum. vuv_decide then
 * rules on the gathered evidence. HvxcVuvStage keeps the history of all these steps, so it needs
 * InitVuvStage first and then one call per frame, in order.
 */
#include "modules/audio_coding/codecs/hvxc/vuv_decision.h"

#include <algorithm>

#include "modules/audio_coding/codecs/hvxc/frame_format.h"
#include "modules/audio_coding/codecs/hvxc/harmonic_analysis.h"
#include "modules/audio_coding/codecs/hvxc/hvxc.h"

namespace OrvanRTC {
namespace {

constexpr float kMaxError = 0.2f;  // of a voiced harmonic, relative to its energy

// A frame that is quiet for this talker has no voicing. The threshold rises with loud frames and
// falls when nothing voiced has come for a while.
int32_t class_level_check(int32_t frame_class, float level, HvxcVuvStage* stage) {
  int32_t* classes = stage->classes;
  // Looks at this frame and the five before it, so it must come before the shift drops the oldest.
  const bool all_silent =
      frame_class == 0 && std::all_of(classes, classes + 5, [](int32_t c) { return c == 0; });
  std::copy(classes + 1, classes + 5, classes);
  classes[4] = frame_class;
  if (all_silent) stage->level_threshold = 10;
  // The threshold of 200 holds until six frames in a row have class 0. After a level of 2500 a
  // frame at 150 loses its class; after one of 600 the threshold is 90 and it keeps it.
  if (level > 500 && stage->level_threshold != 200) stage->level_threshold = 90;
  if (level > 2000) stage->level_threshold = 200;
  return level < stage->level_threshold ? 0 : frame_class;
}

int32_t ZeroCrossings(const float* samples) {
  int32_t count = 0;
  for (int i = kHvxcCodedStart; i < kHvxcCodedStart + kHvxcFrameSamples; ++i) {
    // A sample of exactly zero breaks a crossing: 3, -2 counts as one, but 3, 0, -2 as none.
    count += (samples[i] < 0 && samples[i - 1] > 0) || (samples[i] > 0 && samples[i - 1] < 0);
  }
  return count;
}

// Share of the harmonic's energy that its magnitude does not explain.
float HarmonicError(const HvxcHarmonicBand& band, const float* spectrum, float magnitude) {
  float error = 0;
  float energy = 0;
  for (int bin = band.first; bin <= band.last; ++bin) {
    const float difference = spectrum[bin] - magnitude * band.Shape(bin);
    error += difference * difference;
    energy += spectrum[bin] * spectrum[bin];
  }
  // 0 is a perfect fit, and a magnitude of 0 gives 1. The floor avoids 0 / 0 in a silent band.
  return error / (energy > 0 ? energy : 1e-7f);
}

struct HarmonicVoicing {
  int32_t band_code;
  float voiced_fraction;
};

// The pitch has harmonics that can be voiced.
HarmonicVoicing harmonic_voicing(float pitch, const float* spectrum, const float* magnitudes) {
  HvxcHarmonicBand harmonics[kHvxcHarmonics];
  const int count = HarmonicBands(pitch, harmonics);
  harmonics[count - 1].last = kHvxcBins - 1;

  constexpr float kBandWidth = 10.666667f;
  bool voiced_bands[kHvxcVoicingBands] = {};
  int band = 0;
  float amplitude = 0;  // of the band's harmonics so far
  float error = 0;      // weighted with it
  // The mean error weighted by magnitude, compared without a division. Magnitudes 3 and 1 with
  // errors 0.1 and 0.4 sum to 0.7, within 0.2 * 4, so the band is voiced.
  const auto is_voiced = [&] { return amplitude > 0 && error <= kMaxError * amplitude; };
  int voiced_harmonics = 0;
  for (int i = 0; i < count; ++i) {
    const float harmonic_error = HarmonicError(harmonics[i], spectrum, magnitudes[i]);
    // The first and last harmonics are left out, hence count - 2 in the divisor below.
    if (i > 0 && i < count - 1) voiced_harmonics += harmonic_error <= kMaxError;
    const float position = static_cast<float>(i) * kHvxcWindowSamples / pitch;
    if (band < kHvxcVoicingBands - 1 && position > static_cast<float>(band + 1) * kBandWidth) {
      // Closes the band before this harmonic is added; the sums must be read before they are
      // cleared.
      voiced_bands[band++] = is_voiced();
      amplitude = 0;
      error = 0;
    }
    amplitude += magnitudes[i];
    error += harmonic_error * magnitudes[i];
  }
  voiced_bands[band] = is_voiced();  // a very high voice may leave bands above it
  const int inner_harmonics = std::max(count - 2, 1);
  return {band_voicing_code(voiced_bands),
          static_cast<float>(voiced_harmonics) / static_cast<float>(inner_harmonics)};
}

}  // namespace

// Reduces the pattern to one number, roughly how many bands from the bottom up are voiced.
// Unbroken patterns are settled first; gaps make it weigh how densely the bands below the highest
// voiced one are filled.
int32_t band_voicing_code(const bool* voiced) {
  constexpr int kBands = kHvxcVoicingBands;
  int changes = 0;
  int highest = voiced[0] ? 0 : -1;
  for (int i = 1; i < kBands; ++i) {
    changes += voiced[i] != voiced[i - 1];
    if (voiced[i]) highest = i;
  }
  const int count = static_cast<int>(std::count(voiced, voiced + kBands, true));
  if (changes == 0) return voiced[0] ? kBands : 0;
  if (changes == 1) {
    if (voiced[0]) return count;
    // Only the lowest bands are unvoiced: fewer than four are taken for a gap in a voiced frame,
    // more make it unvoiced.
    return kBands - count < 4 ? kBands : 0;
  }
  // Two changes or more put highest at 1 or above, so this does not divide by zero. Bands 0, 1 and
  // 3 give 3 / 3 and the code 4; bands 0 and 4 give 2 / 4, which cuts highest to 1 and the code to
  // 2.
  const float share = static_cast<float>(count) / static_cast<float>(highest);
  if (!(share > 0.8f || (highest <= 3 && share > 0.5f))) highest /= 4;
  if (!voiced[0] && !voiced[1] && highest >= 1) return 0;
  return highest + 1;
}

void InitVuvStage(HvxcVuvStage* stage) {
  *stage = {};
  // The floor that class_level_check returns to after silence; zero would let the faintest frame
  // keep its class.
  stage->level_threshold = 10;
}

int32_t vuv_decision(const HvxcAnalysisWindow& window, const HvxcPitchEstimate& estimate,
                     const float* spectrum, const float* magnitudes, HvxcVuvStage* stage,
                     float* pitch) {
  const HvxcFrameClass frame =
      frame_classifier(window.magnitudes, window.samples, &stage->classifier);
  HvxcVoicingEvidence evidence = {};
  evidence.frame_class = frame.voicing;
  // Class 2 leaves the choice to the correlation. At 0.45 it becomes 1 while class 0 stays 0;
  // above 0.5 every class becomes 1, though the level check can still withdraw it.
  if (frame.voicing == 2) evidence.frame_class = estimate.correlation < 0.4f ? 0 : 1;
  if (estimate.correlation > 0.5f) evidence.frame_class = 1;
  evidence.frame_class = class_level_check(evidence.frame_class, frame.level, stage);
  evidence.level = frame.level;
  evidence.zero_crossings = ZeroCrossings(window.filtered);
  evidence.correlation = estimate.correlation;
  // Otherwise band_code and voiced_fraction stay zero, which counts as no harmonic voicing.
  if (evidence.frame_class != 0 && *pitch != kHvxcUnvoicedPitch) {
    const HarmonicVoicing harmonics = harmonic_voicing(*pitch, spectrum, magnitudes);
    evidence.band_code = harmonics.band_code;
    evidence.voiced_fraction = harmonics.voiced_fraction;
  }
  const bool voiced = vuv_decide(evidence, &stage->rule);
  if (!voiced || *pitch > 145) {
    *pitch = kHvxcUnvoicedPitch;
    return 0;
  }
  // Weak strength gives 1 whatever the correlation; only then does the correlation part 2 from 3.
  if (estimate.strength < 0.2f) return 1;
  return estimate.correlation < 0.7f ? 2 : 3;
}

}  // namespace OrvanRTC
