// What the formants leave of the speech: harmonics of voiced frames, noise of unvoiced ones.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <string>
#include <vector>

#include "modules/audio_coding/codecs/hvxc/encoder_core.h"
#include "modules/audio_coding/codecs/hvxc/envelope_quantizer.h"
#include "modules/audio_coding/codecs/hvxc/hvxc.h"
#include "tests/modules/audio_coding/sound_measures.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

constexpr float kNoPrediction[kHvxcOrder] = {};

TEST(HvxcEnvelopeCodingTest, FindsTheCodewordsThatAnEnvelopeWasMadeOf) {
  HvxcEnvelope envelope;
  for (int i = 0; i < kHvxcEnvelopePoints; ++i) {
    // The sum of two shapes times one gain, just as the code describes it, so the right indices
    // leave practically no error. The uneven weights must not draw the search elsewhere.
    envelope.points[i] =
        (kHvxcTables.envelope_shape_table[0][11][i] + kHvxcTables.envelope_shape_table[1][6][i]) *
        kHvxcTables.envelope_gain_table[17];
    envelope.weights[i] = 1 + 0.02f * static_cast<float>(i);
  }
  HvxcEnvelopeCode code;
  shape_gain_vq(kHvxcTables, envelope, &code);
  EXPECT_EQ(11, code.shape[0]);
  EXPECT_EQ(6, code.shape[1]);
  EXPECT_EQ(17, code.gain);
}

// Every lag that a voiced frame can have, also those whose last harmonics are not coded.
TEST(HvxcEnvelopeCodingTest, EnhancementServesAllLags) {
  // Steps of a half are exact in binary, so the loop does reach 145.
  for (float lag = 20; lag <= 145; lag += 0.5f) {
    // The harmonics up to half the sampling rate: lag 145 has 72. They are counted from 1, and
    // entry 0 stays 0.
    const int harmonics = static_cast<int>(lag / 2);
    float magnitudes[kHvxcHarmonics] = {};
    for (int i = 1; i <= harmonics; ++i)
      magnitudes[i] = 400 + 100 * std::sin(static_cast<float>(i));
    HvxcFrameIndices indices = {};
    harmonic_vq(kHvxcTables, magnitudes, lag, kNoPrediction, true, &indices);
    EXPECT_LT(300, kHvxcTables.envelope_gain_table[indices.envelope_gain]) << lag;
    // Harmonics are coded up to 0.475 of the sampling rate, 3800 Hz. Lag 20 has 9 of them.
    const int coded = static_cast<int>(0.475f * lag);
    // The books hold harmonics 1 to 2, 3 to 6, 7 to 10 and 11 to 14. At lag 20 the last one starts
    // beyond the 9 coded harmonics, so its index must be 0. From lag 23.5 on, all four are in use.
    const int last_of_book[] = {2, 6, 10, 14};
    for (int book = 0; book < 4; ++book) {
      const int first = last_of_book[book] - (book == 0 ? 1 : 3);
      // Books of harmonics that the frame does not have leave them alone.
      if (first > coded) {
        EXPECT_EQ(0, indices.envelope_enhancement[book]) << lag;
      }
    }
  }
  const float silence[kHvxcHarmonics] = {};
  HvxcFrameIndices indices = {};
  harmonic_vq(kHvxcTables, silence, 40, kNoPrediction, true, &indices);
  EXPECT_EQ(0, indices.envelope_gain);
}

using Signal = std::vector<double>;

// Through numerator / denominator, both polynomials of order 10.
Signal Filtered(const Signal& input, const double* numerator, const double* denominator) {
  Signal output(input.size());
  for (size_t n = 0; n < input.size(); ++n) {
    // Before the first sample there is nothing, so the sum is shorter for the first ten outputs.
    // The denominator's first coefficient is not used and counts as 1.
    for (size_t k = 0; k <= std::min<size_t>(n, kHvxcOrder); ++k) {
      output[n] += numerator[k] * input[n - k];
      if (k > 0) output[n] -= denominator[k] * output[n - k];
    }
  }
  return output;
}

// A(z / factor) of an LSF set.
void MakePolynomial(const float* lsf, double factor, double* a) {
  // The conversion works on arrays that count from 1, so the set is copied one place up and entry
  // 0 is left unused.
  float lsp[kHvxcOrder + 1];
  float alpha[kHvxcOrder + 1];
  std::copy_n(lsf, kHvxcOrder, lsp + 1);
  hvxc_lsp_to_lpc(lsp, alpha);
  a[0] = 1;
  // The conversion gives predictor coefficients, hence the minus sign. The power of the factor
  // pulls the roots towards zero and flattens the formants, while a factor of 1 keeps them.
  for (int k = 1; k <= kHvxcOrder; ++k) a[k] = -alpha[k] * std::pow(factor, k);
}

// How an excitation's error is heard in a frame, from silent filters.
class Ear {
 public:
  // The weighting comes from the unquantized formants and the synthesis from the quantized ones,
  // which a decoder would have. The target is computed last because Weighted reads the first two
  // polynomials.
  Ear(const HvxcFormants& formants, const float* samples) {
    MakePolynomial(formants.lsf, 0.9, wide_);
    MakePolynomial(formants.lsf, 0.4, narrow_);
    MakePolynomial(formants.quantized_lsf, 1, synthesis_);
    target_ = Weighted(Signal(samples, samples + kHvxcFrameSamples));
  }

  // Relative to the frame itself.
  double Error(const Signal& excitation) const {
    // A numerator of 1 leaves the pure synthesis filter 1 / A(z).
    constexpr double kOne[kHvxcOrder + 1] = {1};
    const Signal heard = Weighted(Filtered(excitation, kOne, synthesis_));
    double error = 0;
    double energy = 0;
    for (size_t i = 0; i < heard.size(); ++i) {
      error += std::pow(target_[i] - heard[i], 2);
      energy += target_[i] * target_[i];
    }
    // 0 is a perfect match and 1 is what a silent excitation gets. The frame must not be silent
    // itself, or this divides by 0; the test picks loud ones.
    return error / energy;
  }

 private:
  Signal Weighted(const Signal& signal) const { return Filtered(signal, wide_, narrow_); }

  double wide_[kHvxcOrder + 1];
  double narrow_[kHvxcOrder + 1];
  double synthesis_[kHvxcOrder + 1];
  Signal target_;
};

double LowestError(const Ear& ear, const float* shape) {
  // The error of silence is the starting point, so the result never exceeds 1, however badly a
  // shape fits.
  double lowest = 1;
  for (const float gain : kHvxcTables.vxc_gain_table) {
    Signal excitation(kHvxcFrameSamples);
    // Only the first half of the frame is excited, since a shape covers 80 samples. This is enough
    // to compare shapes, though not to judge a whole frame.
    for (int i = 0; i < kHvxcFrameSamples / 2; ++i) excitation[i] = shape[i] * gain;
    lowest = std::min(lowest, ear.Error(excitation));
  }
  return lowest;
}

TEST(HvxcNoiseCodingTest, ChoosesWhatSoundsLikeTheSpeech) {
  const std::vector<int16_t> speech = Resampled(RecordedSpeech("fr", 40), 16000, 8000);
  const auto core = std::make_unique<HvxcEncoderCore>();
  HvxcInit(kHvxcTables, core.get());
  int frames = 0;
  double first_shape = 0;
  double chosen_shape = 0;
  double coded = 0;
  double enhanced = 0;
  for (size_t at = 0; at + kHvxcFrameSamples <= speech.size(); at += kHvxcFrameSamples) {
    HvxcFrameAnalysis analysis;
    HvxcFrameIndices indices;
    AnalyseFrame(&speech[at], true, core.get(), &analysis, &indices);
    // The indices belong to samples that the core keeps in its own buffer, not simply to those
    // just passed in, so the comparison has to read them from there.
    const float* const samples = core->older.filtered + kHvxcCodedStart;
    const float peak = *std::max_element(samples, samples + kHvxcFrameSamples);
    // Takes loud unvoiced frames only. AnalyseFrame has already run, so the core still sees all of
    // the speech without gaps.
    if (analysis.vuv != 0 || peak < 500) continue;

    // A new coder for every frame starts with silent filters, as Ear does. With a memory of
    // earlier frames the two would judge by different targets.
    HvxcUnvoicedCoder coder = {};
    HvxcDecodedFrame frame = {};
    vxc_encode(kHvxcTables, samples, 0, analysis.formants.lsf, analysis.formants.quantized_lsf,
               true, &coder, &frame.noise);
    const Ear ear(analysis.formants, samples);
    first_shape += LowestError(ear, kHvxcTables.vxc_shape_table[0]);
    chosen_shape += LowestError(ear, kHvxcTables.vxc_shape_table[frame.noise.shape[0]]);
    float excitation[kHvxcFrameSamples];
    // The same indices are decoded twice. At the higher rate the enhancement is added, which must
    // lower the total error by at least 5 percent.
    DecodeNoiseExcitation(frame, kHvxcRate2000, excitation);
    coded += ear.Error(Signal(excitation, excitation + kHvxcFrameSamples));
    DecodeNoiseExcitation(frame, kHvxcRate4000, excitation);
    enhanced += ear.Error(Signal(excitation, excitation + kHvxcFrameSamples));
    ++frames;
  }
  ASSERT_GT(frames, 100);
  EXPECT_LT(chosen_shape / frames, first_shape / frames - 0.05);
  EXPECT_LT(enhanced, 0.95 * coded);
}

// A quiet frame after a loud one hears it ring, but not across voiced frames.
TEST(HvxcNoiseCodingTest, OnlyARunOfUnvoicedFramesRemembers) {
  float lsf[kHvxcOrder];
  lsp_set_flat(lsf);
  for (float& frequency : lsf) frequency /= 2;
  lsf[1] = lsf[0] + 0.01f;  // a resonance
  float loud[kHvxcFrameSamples];
  float quiet[kHvxcFrameSamples];
  uint32_t random = 1;
  for (int i = 0; i < kHvxcFrameSamples; ++i) {
    // A linear congruential generator that wraps at 32 bits, which is defined for unsigned
    // numbers. Read as signed and divided by 4e5, the values stay within about 5369, and the quiet
    // copy within 54.
    random = random * 1103515245 + 12345;
    loud[i] = static_cast<float>(static_cast<int32_t>(random)) / 4e5f;
    quiet[i] = loud[i] / 100;
  }
  HvxcUnvoicedCoder coder = {};
  // Returns the bytes of the indices, so one comparison covers them all. They start as zeros,
  // which is how a call that writes nothing can be recognised.
  const auto encode = [&](const float* samples, int32_t vuv) {
    HvxcNoiseIndices indices = {};
    vxc_encode(kHvxcTables, samples, vuv, lsf, lsf, true, &coder, &indices);
    return std::string(reinterpret_cast<const char*>(&indices), sizeof(indices));
  };
  const std::string fresh = encode(quiet, 0);
  encode(loud, 0);
  EXPECT_NE(fresh, encode(quiet, 0));
  // The loud frame is followed by a voiced one, which gets no indices but clears the coder's
  // memory. The next quiet frame is therefore coded as if it were the first.
  encode(loud, 0);
  EXPECT_EQ(std::string(sizeof(HvxcNoiseIndices), 0), encode(quiet, 3));  // untouched
  EXPECT_EQ(fresh, encode(quiet, 0));

  const float silence[kHvxcFrameSamples] = {};
  HvxcUnvoicedCoder silent = {};
  HvxcNoiseIndices indices;
  vxc_encode(kHvxcTables, silence, 0, lsf, lsf, true, &silent, &indices);
  // Silence must get the lowest gain index in the base layer and in the enhancement alike.
  EXPECT_EQ(0, indices.gain[0]);
  EXPECT_EQ(0, indices.enhancement_gain[3]);
}

}  // namespace
}  // namespace OrvanRTC
