/*
 * Compares the fixed-point helpers of the SILK codec with floating-point results: divisions,
 * logarithms, roots, block energy, line spectra, voice activity and the filter for bandwidth
 * changes. A suffix such as Q12 gives the number of fraction bits, and the checks scale their
 * expected values to match. Random input comes from generators with a fixed seed, so a failure can
 * be repeated. Two local helpers supply reference values, one for the prediction gain and one for
 * the level of a filtered tone.
 */
#include "modules/audio_coding/codecs/silk/integer_routines.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "modules/audio_coding/codecs/silk/nlsf.h"
#include "modules/audio_coding/codecs/silk/transition_filter.h"
#include "modules/audio_coding/codecs/silk/voice_activity.h"

namespace OrvanRTC {
namespace {

TEST(SilkIntegerRoutinesTest, Divisions) {
  // 2^12 / 80 is 51.2. The results are approximations: the next one is 1 below the exact 65536.
  EXPECT_EQ(51, Inverse32VarQ(80, 12));
  EXPECT_EQ(65535, Inverse32VarQ(65536, 32));
  EXPECT_EQ(28086, Div32VarQ(3, 7, 16));
  // 2^40 doesn't fit, so the result is held at the largest value.
  EXPECT_EQ(INT32_MAX, Inverse32VarQ(1, 40));
  EXPECT_EQ(0, Inverse32VarQ(INT32_MAX, 0));
  // A divisor of 0 can come from a silent frame.
  EXPECT_EQ(INT32_MAX, Inverse32VarQ(0, 16));
  EXPECT_EQ(INT32_MAX, Div32VarQ(5, 0, 16));
  EXPECT_EQ(INT32_MIN, Div32VarQ(-5, 0, 16));

  std::mt19937 random(1);
  for (int i = 0; i < 20000; ++i) {
    // The random shift spreads the operands over all magnitudes and keeps the sign.
    const int32_t a = static_cast<int32_t>(random()) >> (random() % 31);
    const int32_t b = static_cast<int32_t>(random()) >> (random() % 31);
    if (a == 0 || b == 0) continue;
    // Bring the quotient near 2^28, where no rounding hides the error.
    const int q = 28 + std::ilogb(b) - std::ilogb(a);
    const double quotient = std::ldexp(static_cast<double>(a) / b, q);
    ASSERT_NEAR(quotient, Div32VarQ(a, b, q), std::abs(quotient) * 1e-6) << a << " / " << b;
    const int inverse_q = 28 + std::ilogb(b);
    const double inverse = std::ldexp(1.0 / b, inverse_q);
    ASSERT_NEAR(inverse, Inverse32VarQ(b, inverse_q), std::abs(inverse) * 1e-5) << b;
  }
}

TEST(SilkIntegerRoutinesTest, LogarithmsAndRoots) {
  // Steps of 1 at first, then of about a seventh, cover the range in few rounds.
  for (int32_t x = 1; x > 0 && x < 1 << 30; x += x / 7 + 1) {
    // The logarithm has 7 fraction bits, so 128 is one octave and the tolerance of 4 is a
    // thirty-second of it.
    EXPECT_NEAR(128 * std::log2(x), ApproxLog2(x), 4) << x;
    EXPECT_NEAR(std::sqrt(x), SqrtApprox(x), 2 + 0.02 * std::sqrt(x)) << x;
    if (x > 1000) {
      EXPECT_NEAR(x, Log2Lin(ApproxLog2(x)), 0.03 * x) << x;
    }
  }
  for (int x = -220; x <= 220; ++x) {
    // The argument has 5 fraction bits: 220 is about 6.9, where the curve is almost flat.
    EXPECT_NEAR(32768 / (1 + std::exp(-x / 32.0)), SigmoidQ15(x), 400) << x;
  }
}

TEST(SilkIntegerRoutinesTest, EnergyOfTheLoudestBlock) {
  for (int length : {1, 79, 80, 480}) {
    const std::vector<int16_t> loudest(length, -32768);
    int32_t energy;
    int shift;
    SumSqrShift(&energy, &shift, loudest.data(), length);
    EXPECT_GE(energy, 0);
    EXPECT_LT(energy, 1 << 30);
    // The square of -32768 is 2^30, so even a single sample has to be shifted to stay below the
    // bound.
    const double expected = length * 1073741824.0;
    EXPECT_NEAR(expected, std::ldexp(energy, shift), expected * 1e-6);
  }
}

// Product of 1 - k^2 over the reflection coefficients k.
double InverseGain(const int16_t* a_Q12, int order) {
  std::vector<double> a(a_Q12, a_Q12 + order);
  for (double& value : a) value /= 4096;
  double gain = 1;
  // The last coefficient is the reflection coefficient of this order. Taking it out leaves the
  // predictor of the next lower order, down to none. The filter must be stable, or the division
  // could meet 0; the caller checks that first.
  for (int k = order - 1; k >= 0; --k) {
    const double energy = 1 - a[k] * a[k];
    gain *= energy;
    // Each new coefficient needs two old ones, from both ends, so they can't be overwritten in
    // place.
    const std::vector<double> old = a;
    for (int n = 0; n < k; ++n) a[n] = (old[n] + old[k - n - 1] * old[k]) / energy;
  }
  return gain;
}

// Any line spectrum, however crowded, must come out ordered, spaced, and as a stable filter that
// leads back to it.
TEST(SilkNlsfTest, StabilisedSpectraSurviveTheRoundTrip) {
  std::mt19937 random(1);
  for (int order : {10, 16}) {
    const std::vector<int16_t> spacing(order + 1, 200);
    for (int run = 0; run < 3000; ++run) {
      std::vector<int32_t> nlsf(order);
      // A small spread piles all lines up below 0, a large one scatters them beyond 32768, so both
      // edges and the gaps between are put to work.
      const int spread = 1 + random() % 40000;
      for (int32_t& value : nlsf) value = static_cast<int32_t>(random() % spread) - 3000;
      NlsfStabilize(nlsf.data(), spacing.data(), order);
      int32_t previous = 0;
      for (int32_t value : nlsf) {
        ASSERT_GE(value - previous, 200);
        previous = value;
      }
      // There is one spacing more than there are lines, as the gaps to both ends of the band count
      // as well.
      ASSERT_LE(previous, 32768 - 200);

      int16_t a_Q12[16];
      int32_t inverse_gain;
      Nlsf2AStable(a_Q12, nlsf.data(), order);
      ASSERT_EQ(0, LpcInversePredGain(&inverse_gain, a_Q12, order));
    }

    std::vector<int32_t> speech(order);
    for (int i = 0; i < order; ++i) {
      // Moving neighbours towards each other in pairs makes peaks like those of speech. For order
      // 10 the gaps alternate between about 1380 and 4580.
      speech[i] = (i + 1) * 32768 / (order + 1) + (i % 2 == 0 ? 800 : -800);
    }
    int16_t a_Q12[16];
    Nlsf2AStable(a_Q12, speech.data(), order);
    int32_t inverse_gain;
    ASSERT_EQ(0, LpcInversePredGain(&inverse_gain, a_Q12, order));
    const double expected_gain = InverseGain(a_Q12, order);
    // A flat spectrum would give 1; this makes sure that the comparison has something to measure.
    EXPECT_LT(expected_gain, 0.8);
    EXPECT_NEAR(expected_gain, std::ldexp(inverse_gain, -30), 0.001);
    int32_t a_Q16[16];
    // From 12 to 16 fraction bits.
    for (int i = 0; i < order; ++i) a_Q16[i] = a_Q12[i] * 16;
    std::vector<int32_t> back(order);
    A2Nlsf(back.data(), a_Q16, order);
    for (int i = 0; i < order; ++i) EXPECT_NEAR(speech[i], back[i], 30) << order << ", " << i;
  }
}

TEST(SilkNlsfTest, HopelessPredictorsGiveAnEvenSpectrum) {
  int32_t a_Q16[16] = {-64 * 65536};  // a pole far outside the unit circle
  int32_t nlsf[16];
  A2Nlsf(nlsf, a_Q16, 16);
  // 1927 is 32768 / 17, rounded down: sixteen lines at even distances.
  for (int i = 0; i < 16; ++i) EXPECT_EQ(1927 * (i + 1), nlsf[i]);
}

TEST(SilkVadTest, SilenceAndSpeechLikeBursts) {
  SilkVadState state;
  SilkVadInit(&state);
  SilkVadResult result;
  std::vector<int16_t> frame(320);
  SilkVad(&state, frame.data(), 320, &result);
  EXPECT_EQ(2, result.activity_Q8);
  for (int32_t quality : result.quality_Q15) EXPECT_EQ(23731, quality);

  // Two seconds of faint noise, then a loud low tone.
  std::mt19937 random(1);
  for (int f = 0; f < 100; ++f) {
    for (int16_t& x : frame) x = static_cast<int16_t>(random() % 41) - 20;
    SilkVad(&state, frame.data(), 320, &result);
  }
  // After two seconds the detector has taken the steady noise for background, so the same noise no
  // longer counts as activity.
  EXPECT_LT(result.activity_Q8, 60);
  for (int f = 0; f < 3; ++f) {
    for (int i = 0; i < 320; ++i) {
      // The tone turns by 0.2 radians a sample, about 6 % of the band, and its swelling level
      // peaks at 16000, well within 16 bits.
      frame[i] =
          static_cast<int16_t>(8000 * std::sin(0.2 * (320 * f + i)) * (1 + std::sin(0.05 * i)));
    }
    SilkVad(&state, frame.data(), 320, &result);
  }
  EXPECT_GT(result.activity_Q8, 200);
  // The energy lies at the low end, which gives a clearly positive tilt.
  EXPECT_GT(result.tilt_Q15, 10000);
}

// Level of a tone after the filter, in dB.
double TransitionLevel(int mode, int frame_number, double share_of_band) {
  SilkTransitionState state = {{0, 0}, frame_number, mode};
  double in = 0;
  double out = 0;
  for (int f = 0; f < 4; ++f) {
    // The filter moves its frame number on, so it is set back to measure all four frames at the
    // same point of the transition.
    state.frame_number = frame_number;
    int16_t frame[320];
    for (int i = 0; i < 320; ++i) {
      frame[i] = static_cast<int16_t>(8000 * std::sin(M_PI * share_of_band * (320 * f + i)));
      // The first frame is left out on both sides, as the filter still settles in it.
      if (f > 0) in += frame[i] * frame[i];
    }
    SilkEnc_LowPassTransition(&state, frame, frame, 320);
    for (int i = 0; f > 0 && i < 320; ++i) out += frame[i] * frame[i];
  }
  return 10 * std::log10(out / in);
}

TEST(SilkTransitionTest, BandNarrowsAndWidensWithoutSteps) {
  EXPECT_NEAR(0, TransitionLevel(0, 1, 0.9), 0.3);
  EXPECT_LT(TransitionLevel(0, 128, 0.9), -20);
  EXPECT_NEAR(0, TransitionLevel(0, 128, 0.3), 0.3);
  for (int t = 1; t < 128; ++t) {
    const double here = TransitionLevel(0, t, 0.7);
    const double next = TransitionLevel(0, t + 1, 0.7);
    EXPECT_LE(next, here + 0.15) << t;
    EXPECT_GE(next, here - 1.0) << t;
    // Mode 1 runs the other way at half the pace: its frame 128 matches frame 64 of mode 0, and
    // its frame 254 matches frame 1.
    EXPECT_NEAR(here, TransitionLevel(1, 256 - 2 * t, 0.7), 0.01) << t;
  }
}

}  // namespace
}  // namespace OrvanRTC
