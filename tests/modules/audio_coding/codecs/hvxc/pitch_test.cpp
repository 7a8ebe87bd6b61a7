// The talker's pitch and the magnitudes of its harmonics.
#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <numbers>

#include "modules/audio_coding/codecs/hvxc/encoder_core.h"
#include "modules/audio_coding/codecs/hvxc/harmonic_analysis.h"
#include "modules/audio_coding/codecs/hvxc/hvxc.h"
#include "tests/modules/audio_coding/sound_measures.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

// Calls on_frame(core, analysis) for each frame.
template <typename OnFrame>
void Analyse(const std::vector<int16_t>& speech, const OnFrame& on_frame) {
  const auto core = std::make_unique<HvxcEncoderCore>();
  HvxcInit(kHvxcTables, core.get());
  for (size_t at = 0; at + kHvxcFrameSamples <= speech.size(); at += kHvxcFrameSamples) {
    HvxcFrameAnalysis analysis;
    HvxcFrameIndices indices;
    AnalyseFrame(&speech[at], false, core.get(), &analysis, &indices);
    on_frame(*core, analysis);
  }
}

TEST(HvxcPitchTest, SeldomJumpsByAnOctave) {
  for (const char* language : {"en", "it"}) {
    SCOPED_TRACE(language);
    int pairs = 0;
    int jumps = 0;
    int peak_jumps = 0;  // what the highest autocorrelation peak alone would do
    float last_pitch = 0;
    float last_peak = 0;
    // Works both ways: a lag of 40 after 80 counts, and so does 80 after 40, but 60 after 80 does
    // not.
    const auto is_jump = [](float a, float b) { return a > 1.6f * b || b > 1.6f * a; };
    const std::vector<int16_t> speech = Resampled(RecordedSpeech(language, 150), 16000, 8000);
    Analyse(speech, [&](const HvxcEncoderCore& core, const HvxcFrameAnalysis& analysis) {
      const float peak = core.pitch.coded.record.top_lag;
      // A last_pitch of zero stands for an unvoiced frame, so a pair is two voiced frames in a
      // row, and a new pitch after a pause is no jump.
      if (analysis.vuv != 0 && last_pitch != 0) {
        ++pairs;
        jumps += is_jump(analysis.pitch, last_pitch);
        peak_jumps += is_jump(peak, last_peak);
      }
      last_pitch = analysis.vuv != 0 ? analysis.pitch : 0;
      last_peak = peak;
    });
    EXPECT_GT(pairs, 3000);
    EXPECT_LT(jumps, pairs / 200);
    // Also demands that the speech is hard enough: with fewer than four peak jumps the bound is 0,
    // and even a run without jumps fails.
    EXPECT_LT(jumps, peak_jumps / 4);
  }
}

TEST(HvxcPitchTest, HarmonicsAreFittedToAQuarterOfASample) {
  for (const float lag : {20.25f, 33.5f, 57.25f, 80.75f}) {
    SCOPED_TRACE(lag);
    // Harmonics that fall towards high frequencies, with phases that keep the peaks low.
    const int harmonics = static_cast<int>(lag / 2);
    const auto magnitude = [](int harmonic) { return 3000 / std::sqrt(harmonic); };
    float samples[kHvxcWindowSamples] = {};
    // Stays below half the sampling rate: for lag 20.25 the last harmonic added is the ninth, at 9
    // / 20.25 = 0.44 of the rate.
    for (int h = 1; h < harmonics; ++h) {
      for (int n = 0; n < kHvxcWindowSamples; ++n) {
        samples[n] +=
            static_cast<float>(magnitude(h) * std::cos(2 * std::numbers::pi * h * n / lag + h * h));
      }
    }
    float spectrum[kHvxcBins];
    WindowedMagnitudes(samples, spectrum);
    float fitted[kHvxcHarmonics];
    // The search starts from a whole lag. For 33.5 that is 34, half a sample off, so the start
    // itself would not pass.
    EXPECT_NEAR(lag, fine_pitch_search(spectrum, std::round(lag), fitted), 0.25);
    // A cosine of magnitude m has m / 2 at its positive frequency, hence the factor 2. The first
    // harmonic and the highest one are left out.
    for (int h = 2; h < harmonics - 1; ++h) EXPECT_NEAR(1, 2 * fitted[h] / magnitude(h), 0.15) << h;
    // This one would lie above half the sampling rate, at 12 / 20.25 = 0.59 for the shortest lag.
    // The array is not initialised here, so the search has to write the zero itself.
    EXPECT_EQ(0, fitted[harmonics + 2]);
  }
}

}  // namespace
}  // namespace OrvanRTC
