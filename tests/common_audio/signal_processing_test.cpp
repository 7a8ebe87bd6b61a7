/*
 * Tests the fixed-point routines by what they should compute rather than by exact digests: tones
 * through the band split, hand-worked vectors, and filters and transforms undone by their
 * counterparts. Values are scaled integers, so the expectations pin down rounding and saturation,
 * or allow a stated error where a routine approximates. Several routines report a shift that the
 * caller must apply to get the true size back.
 */
#include "common_audio/signal_processing/signal_processing.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "tests/common_audio/tones.h"

namespace OrvanRTC {
namespace {

using Samples = std::vector<int16_t>;

TEST(SignalProcessing, BandSplitKeepsTonesInTheirBand) {
  // Above 8 kHz the high band has the spectrum the other way round.
  const struct {
    double hz;
    bool low;
    double band_hz;
  } cases[] = {{300, true, 300},   {1000, true, 1000},  {5000, true, 5000},
               {7000, true, 7000}, {9000, false, 7000}, {12000, false, 4000}};
  for (const auto& c : cases) {
    const Samples in = Tone(c.hz, 32000, 8000, 32000);
    Samples bands[2] = {Samples(16000), Samples(16000)}, joined(32000);
    int32_t states[4][kSplQmfStateSize] = {};
    for (int block = 0; block < 100; ++block) {
      int16_t* low = &bands[0][160 * block];
      int16_t* high = &bands[1][160 * block];
      SplQmfAnalysis(&in[320 * block], low, high, states[0], states[1]);
      SplQmfSynthesis(low, high, &joined[320 * block], states[2], states[3]);
    }
    EXPECT_NEAR(0, Measure(bands[c.low ? 0 : 1], c.band_hz, 16000, 8000).tone_db, 0.05) << c.hz;
    // The other band is measured at the same frequency, where the tone would show up if it leaked.
    const ToneLevels leak = Measure(bands[c.low ? 1 : 0], c.band_hz, 16000, 8000);
    EXPECT_LT(leak.tone_db, -60) << c.hz;
    EXPECT_LT(leak.rest_db, -60) << c.hz;
    EXPECT_NEAR(0, Measure(joined, c.hz, 32000, 8000).tone_db, 0.05) << c.hz;
  }
}

TEST(SignalProcessing, ExtremesOfVectors) {
  const int16_t lowest[] = {-32768};
  const int32_t lowest32[] = {INT32_MIN};
  const int16_t values[] = {3, 7, -9, 7};
  // The magnitude 32768 does not fit in 16 bits, so it saturates; the 32-bit version does the
  // same.
  EXPECT_EQ(32767, SplMaxAbsW16(lowest, 1));
  EXPECT_EQ(INT32_MAX, SplMaxAbsW32(lowest32, 1));
  // Empty input gives -1, which no magnitude can be. The plain maximum gives the lowest value
  // instead.
  EXPECT_EQ(-1, SplMaxAbsW16(values, 0));
  EXPECT_EQ(9, SplMaxAbsW16(values, 4));
  // Of equal maxima the first counts: 7 stands at 1 and 3.
  EXPECT_EQ(1, SplMaxIndexW16(values, 4));
  EXPECT_EQ(-1, SplMaxIndexW16(nullptr, 4));
  EXPECT_EQ(7, SplMaxW16(values, 4));
  EXPECT_EQ(-9, SplMinW16(values, 4));
  EXPECT_EQ(INT16_MIN, SplMaxW16(values, 0));
}

TEST(SignalProcessing, VectorArithmetic) {
  const int16_t a[] = {-3, 100, 32767, -32768};
  const int16_t b[] = {5, -100, 32767, -32768};
  int16_t out[4];
  SplShiftVectorW16(out, 4, a, 1);
  EXPECT_EQ((Samples{-2, 50, 16383, -16384}), Samples(out, out + 4));
  // A negative shift goes left: -3 becomes -12. To the right it rounds down, -3 to -2.
  SplShiftVectorW16(out, 2, a, -2);
  EXPECT_EQ((Samples{-12, 400}), Samples(out, out + 2));
  const int32_t wide[] = {-70000, 70000, 9, -9};
  SplShiftVectorW32ToW16(out, 4, wide, 1);
  EXPECT_EQ((Samples{-32768, 32767, 4, -5}), Samples(out, out + 4));
  // Each element is (3a + b + 2) >> 2; the first is (-9 + 5 + 2) >> 2 = -1.
  EXPECT_EQ(0, SplScaleAndAddVectorsWithRound(a, 3, b, 1, 2, out, 2));
  EXPECT_EQ((Samples{-1, 50}), Samples(out, out + 2));
  EXPECT_EQ(-1, SplScaleAndAddVectorsWithRound(a, 3, b, 1, -1, out, 2));
  std::copy_n(a, 4, out);
  AddInt16Saturated(out, b, 4);
  EXPECT_EQ((Samples{2, 0, 32767, -32768}), Samples(out, out + 4));
}

TEST(SignalProcessing, DivisionsAndRoots) {
  EXPECT_EQ(INT32_MAX, SplDivW32ByW16(7, 0));
  EXPECT_EQ(-3, SplDivW32ByW16(-7, 2));
  EXPECT_EQ(INT32_MIN, SplDivW32ByW16(INT32_MIN, -1));  // must not trap
  EXPECT_EQ(UINT32_MAX, SplDivU32ByU16(7, 0));
  EXPECT_EQ(0x40000000, SplDivToQ31(1, 2));
  // The quotient is scaled by 2^31, so -1/4 is -0x20000000.
  EXPECT_EQ(-0x20000000, SplDivToQ31(1, -4));
  // The divisor 0x47868C00 is given as its upper 16 bits and its lower 16 bits shifted right by
  // one. The quotient 0.25 is 0x20000000 in Q31.
  EXPECT_NEAR(0x20000000, SplDivW32HiLow(300000000, 0x4786, 0x8C00 >> 1), 32);  // / 1200000000

  EXPECT_EQ(46340, SplSqrtFloor(INT32_MAX));
  EXPECT_EQ(0, SplSqrt(0));
  EXPECT_EQ(2, SplSqrt(4));
  // This root is approximate, unlike SplSqrtFloor. The lowest integer, whose magnitude does not
  // fit, gives the same as the highest.
  EXPECT_EQ(46339, SplSqrt(INT32_MAX));
  EXPECT_EQ(46339, SplSqrt(INT32_MIN));
  // The limit leaves room for the last step: 1800000000 plus a seventh is still below 2^31.
  for (int32_t value = 100; value < 1800000000; value += value / 7) {
    const double root = std::sqrt(value);
    ASSERT_EQ(static_cast<int32_t>(root), SplSqrtFloor(value));
    ASSERT_NEAR(root, SplSqrt(value), 1 + root / 1000) << value;
  }
}

TEST(SignalProcessing, ClippedBlockHasItsEnergy) {
  const Samples clipped(640, -32768);
  int shift = 0;
  const int32_t energy = SplEnergy(clipped.data(), 640, &shift);
  // The sum, 640 * 2^30, is far beyond 32 bits. The routine scales it down and reports the shift
  // that brings it back.
  EXPECT_NEAR(640.0 * 32768 * 32768, std::ldexp(energy, shift), 1e8);
}

TEST(SignalProcessing, HanningWindow) {
  Samples window(2048);
  SplHanningWindow(window.data(), 256);
  EXPECT_EQ((Samples{1, 2, 6}), Samples(window.begin(), window.begin() + 3));
  // Only the rising half of the window is made, and it ends at 1.0 in Q14.
  EXPECT_EQ(16384, window[255]);
  SplHanningWindow(window.data(), 2048);
  EXPECT_EQ(1, window[0]);
  for (int i = 1; i < 2048; ++i) ASSERT_GE(window[i], window[i - 1]);
}

// A signal made by a known filter leads back to that filter, and the filter takes it apart again.
TEST(SignalProcessing, LinearPredictionFindsTheFilter) {
  const int16_t filter[] = {4096, -6500, 4300, -900};
  // Three zeros stand before the signal, because the recursive filter reads the three previous
  // outputs through the pointer it is given.
  Samples excitation(2000), signal(2003);
  uint32_t seed = 1;
  for (int16_t& value : excitation) value = static_cast<int16_t>(SplRandNormal(&seed) >> 4);
  SplFilterARFastQ12(excitation.data(), &signal[3], filter, 4, 2000);

  int32_t correlation[4];
  int scale = 0;
  ASSERT_EQ(4, SplAutoCorrelation(&signal[3], 2000, 3, correlation, &scale));
  int16_t found[4], reflection[3];
  // A result of 1 means the filter found is stable. Its coefficients are in Q12, so 4096 is 1.0.
  ASSERT_EQ(1, SplLevinsonDurbin(correlation, found, reflection, 3));
  EXPECT_EQ(4096, found[0]);
  for (int i = 1; i < 4; ++i) EXPECT_NEAR(filter[i], found[i], 250) << i;

  Samples whitened(2000);
  SplFilterMAQ12(&signal[3], whitened.data(), filter, 4, 2000);
  for (int i = 0; i < 2000; ++i) ASSERT_NEAR(excitation[i], whitened[i], 2) << i;

  // The full-precision filter gives the same signal, also when its blocks are shorter than its
  // state.
  Samples out(2000), out_low(2000);
  // The low parts hold the precision that 16 bits lose. Both states must live on between blocks,
  // which are 2 samples long while the state holds 3.
  int16_t state[3] = {}, state_low[3] = {};
  for (int i = 0; i < 2000; i += 2) {
    SplFilterAR(filter, 4, &excitation[i], 2, state, 3, state_low, 3, &out[i], &out_low[i], 2);
  }
  for (int i = 0; i < 2000; ++i) ASSERT_NEAR(signal[3 + i], out[i], 12) << i;

  EXPECT_EQ(-1, SplAutoCorrelation(signal.data(), 2, 3, correlation, &scale));
  // Equal correlations give a first reflection coefficient of magnitude 1, which is the edge of
  // stability and is refused.
  const int32_t unstable[] = {1000, 1000, 1000};
  EXPECT_EQ(0, SplLevinsonDurbin(unstable, found, reflection, 2));
}

TEST(SignalProcessing, CorrelationAndDecimation) {
  const int16_t a[] = {1, 2, 3, 4, 5, 6};
  const int16_t b[] = {2, -1, 4};
  int32_t lags[3];
  // The second vector moves on one sample per lag: 2*1 - 1*2 + 4*3 = 12, then 17 and 22.
  SplCrossCorrelation(lags, b, a, 3, 3, 0, 1);
  EXPECT_EQ((std::vector<int32_t>{12, 17, 22}), std::vector<int32_t>(lags, lags + 3));
  // Now the lags step backwards from a[2], and each product is shifted right by 1 before the sum:
  // 6, -4 and 20 become 3, -2 and 10.
  SplCrossCorrelation(lags, b, a + 2, 3, 3, 1, -1);
  EXPECT_EQ((std::vector<int32_t>{3 - 2 + 10, 2 - 2 + 8, 1 - 1 + 6}),
            std::vector<int32_t>(lags, lags + 3));

  const int16_t taps[] = {4096, 8192};  // 1 and 2 in Q12
  int16_t out[2];
  // Starts at a[1] and moves by 3. The first tap meets the newest sample, so the second output is
  // a[4] + 2 * a[3] = 13, which is why four input samples are too few below.
  EXPECT_EQ(0, SplDownsampleFast(a, 6, out, 2, taps, 2, 3, 1));
  EXPECT_EQ((Samples{2 + 2 * 1, 5 + 2 * 4}), Samples(out, out + 2));
  EXPECT_EQ(-1, SplDownsampleFast(a, 4, out, 2, taps, 2, 3, 1));
}

TEST(SignalProcessing, ComplexTransforms) {
  int16_t order[16];
  // Both parts of complex number k hold k, so the result shows where each pair went: 1, binary
  // 001, trades places with 4, binary 100.
  for (int i = 0; i < 16; ++i) order[i] = static_cast<int16_t>(i / 2);
  SplComplexBitReverse(order, 3);
  EXPECT_EQ((Samples{0, 0, 4, 4, 2, 2, 6, 6, 1, 1, 5, 5, 3, 3, 7, 7}), Samples(order, order + 16));

  for (int mode : {0, 1}) {
    Samples data(256);
    for (int i = 0; i < 128; ++i) data[2 * i] = static_cast<int16_t>(16000 * std::cos(i * 0.7));
    const Samples before = data;
    // The transforms take their input in bit-reversed order, so the reversal comes before each of
    // them.
    SplComplexBitReverse(data.data(), 7);
    ASSERT_EQ(0, SplComplexFft(data.data(), 7, mode));
    SplComplexBitReverse(data.data(), 7);
    const int scale = SplComplexIfft(data.data(), 7, mode);
    // The inverse returns how far it scaled the data down. Low bits are lost on the way, hence the
    // wide tolerance.
    for (int i = 0; i < 256; ++i) ASSERT_NEAR(before[i], data[i] << scale, 256) << i;
    EXPECT_EQ(-1, SplComplexFft(data.data(), 11, mode));
    EXPECT_EQ(-1, SplComplexIfft(data.data(), 11, mode));
  }
}

}  // namespace
}  // namespace OrvanRTC
