/*
 * Checks the codec from the bottom up: constant tables, saturating integer operators, the sharing
 * out of bits to regions, then decoding of a stored frame and a round trip through encoder and
 * decoder. The decoding test takes its expected values from the same tables as the codec, so a
 * wrong entry could go unnoticed there; the sums in the table test are what guards them. Spectra
 * are integers scaled by a power of two, their shift, which the tests divide out before they
 * compare.
 */
#include "g7221c/core_codec.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <random>

#include "example_frame.h"
#include "g7221c/basic_operators.h"
#include "g7221c/categorize.h"
#include "g7221c/code_tables.h"

namespace OrvanRTC {
namespace {

TEST(G7221CTables, CodesAreCompleteAndAddUp) {
  struct Sums {
    int64_t bits = 0;
    int64_t words = 0;
    // Adds 2^-bits for each code word. Lengths 1, 2 and 2 give 0.5 + 0.25 + 0.25 = 1: a prefix
    // code that leaves no bit pattern unused. Powers of two add up exactly in a double, so the
    // comparison needs no tolerance.
    void Add(const PrefixCode& code) {
      double kraft = 0;
      for (int i = 0; i < code.entries; ++i) {
        bits += code.bits[i];
        words += code.words[i];
        // Entries of zero bits have no code word; counting them would add 1 each.
        if (code.bits[i] > 0) kraft += std::ldexp(1, -code.bits[i]);
      }
      EXPECT_EQ(1, kraft);
    }
  };
  Sums differences;
  for (const PrefixCode& code : kDifferenceCodes) differences.Add(code);
  EXPECT_EQ(5007, differences.bits);
  EXPECT_EQ(926982, differences.words);

  // Bits and words for each category that has a code. Any single changed entry alters a sum.
  const int64_t expected[kSilentCategory][2] = {{1901, 145311}, {879, 117909},   {418, 72908},
                                                {6861, 946161}, {2541, 2537215}, {2336, 2650184},
                                                {226, 4102}};
  for (int c = 0; c < kSilentCategory; ++c) {
    Sums sums;
    sums.Add(kVectorCodes[c]);
    EXPECT_EQ(expected[c][0], sums.bits) << c;
    EXPECT_EQ(expected[c][1], sums.words) << c;
  }
  const auto sum = [](const auto& table) {
    int total = 0;
    for (int value : table) total += value;
    return total;
  };
  EXPECT_EQ(246, sum(kExpectedBits));
  EXPECT_EQ(275, sum(kRoundingOffset));
  EXPECT_EQ(37155, sum(kNoiseLevel));
  int centroids = 0;
  for (const auto& row : kCentroid) centroids += sum(row);
  EXPECT_EQ(96401, centroids);
}

TEST(BasicOperators, SaturateAndTakeAnyShiftCount) {
  EXPECT_EQ(32767, add(32767, 1));
  EXPECT_EQ(-32768, sub(-32768, 1));
  // The product of the two lowest values would be 32768, one more than 16 bits can hold.
  EXPECT_EQ(32767, mult(-32768, -32768));
  EXPECT_EQ(32767, abs_s(-32768));
  EXPECT_EQ(INT32_MAX, L_mult(-32768, -32768));
  EXPECT_EQ(INT32_MIN, L_mac(INT32_MIN, -1, 1));
  EXPECT_EQ(32767, round(INT32_MAX));
  // The norm is the number of left shifts that fill the 16 bits without overflow. 1 takes 14 to
  // become 16384, and -1 takes 15 to become -32768. For 0 the answer is 0 by definition.
  const struct {
    int value, norm;
  } norms[] = {{0, 0}, {-1, 15}, {1, 14}, {16384, 0}, {-32768, 0}, {-16385, 0}, {-16384, 1}};
  for (const auto& n : norms) EXPECT_EQ(n.norm, norm_s(static_cast<int16_t>(n.value))) << n.value;
  // A negative count shifts the other way, so left and right swap their results. Left shifts
  // saturate, as with 1 by 15, which gives 32767 rather than 32768. Right shifts round down: -3 by
  // 1 is -2, and large counts end at 0 or -1.
  const struct {
    int value, count, left, right;
  } shifts[] = {{3, 2, 12, 0},        {-3, 1, -6, -2},        {-3, -1, -2, -6},
                {1, 15, 32767, 0},    {-1, 15, -32768, -1},   {0, 40, 0, 0},
                {5, 1000, 32767, 0},  {-5, 1000, -32768, -1}, {5, -1000, 0, 32767},
                {-5, -40, -1, -32768}};
  for (const auto& s : shifts) {
    EXPECT_EQ(s.left, shl(static_cast<int16_t>(s.value), s.count)) << s.value << " " << s.count;
    EXPECT_EQ(s.right, shr(static_cast<int16_t>(s.value), s.count)) << s.value << " " << s.count;
  }
  EXPECT_EQ(12, L_shl(3, 2));
  EXPECT_EQ(INT32_MAX, L_shl(5, 1000));
  EXPECT_EQ(INT32_MIN, L_shl(-1, 32));
  EXPECT_EQ(-1, L_shl(-5, -1000));
}

TEST(G7221CCategorize, MatchesTheExamples) {
  Categories result;
  G7221CCategorize(kExampleBudget, kExamplePowers, &result);
  EXPECT_TRUE(std::equal(kExampleCategories, std::end(kExampleCategories), result.category));
  EXPECT_TRUE(std::equal(kExampleBalances, std::end(kExampleBalances), result.balances));
  // The same result object is used again, so values left from the first example would show up
  // here.
  G7221CCategorize(kRichBudget, kRichPowers, &result);
  EXPECT_TRUE(std::equal(kRichCategories, std::end(kRichCategories), result.category));
  EXPECT_TRUE(std::equal(kRichBalances, std::end(kRichBalances), result.balances));
}

double Deviation(int region, const G7221CSpectrum& spectrum) {
  // Powers go in steps of 3 dB, a factor of the square root of 2 in amplitude, hence the half. A
  // power of 6 with a shift of 1 gives 2^(3 + 1) = 16.
  return std::pow(2, kExamplePowers[region] / 2.0 + spectrum.shift);
}

TEST(G7221CCoreDecode, ReadsTheExampleFrame) {
  G7221CBitReader reader(kExampleWords, 480);
  G7221CNoise noise;
  G7221CSpectrum last_good, spectrum;
  G7221CCoreDecode(&reader, &noise, 0, &last_good, &spectrum);
  for (int r = 0; r < kRegions; ++r) {
    const int category = kExampleFinalCategories[r];
    for (int i = 0; i < kRegionSize; ++i) {
      const int level = kExampleLevels[r][i];
      const double value = spectrum.coefficients[r * kRegionSize + i] / Deviation(r, spectrum);
      // One integer step of a coefficient in units of the deviation, which allows for the
      // decoder's rounding.
      const double unit = 1 / Deviation(r, spectrum);
      if (level != 0) {
        // The table holds thousandths of the deviation, without a sign; the sign comes from the
        // level.
        const double centroid = kCentroid[category][std::abs(level)] / 1000.0;
        EXPECT_NEAR(level > 0 ? centroid : -centroid, value, unit) << r << " " << i;
      } else if (category >= kFirstNoisyCategory) {
        const double level_of_noise = kNoiseLevel[category - kFirstNoisyCategory] / 32768.0;
        // Noise has a known size but a random sign, so only the magnitude is compared.
        EXPECT_NEAR(level_of_noise, std::abs(value), unit) << r << " " << i;
      } else {
        EXPECT_EQ(0, value) << r << " " << i;
      }
    }
  }
}

// What got no bits sounds on: as noise, 3 dB below the power that was sent for its region.
TEST(G7221CCoreDecode, FillsSilentRegionsWithNoise) {
  std::mt19937 random(1);
  std::normal_distribution<double> loud(0, 300);
  // Lives through all frames, so the noise goes on from one to the next instead of starting again.
  G7221CNoise noise;
  G7221CSpectrum last_good;
  double positive = 0;
  int silent_regions = 0;
  for (int frame = 0; frame < 20; ++frame) {
    int16_t sent[kFrameSize];
    for (int16_t& coefficient : sent) coefficient = static_cast<int16_t>(loud(random));
    uint16_t words[kMaxWords];
    G7221CCoreEncode(480, sent, 0, words);
    G7221CBitReader reader(words, 480);
    G7221CSpectrum spectrum;
    G7221CCoreDecode(&reader, &noise, 0, &last_good, &spectrum);
    for (int at = 0; at < kCodedSize; at += kRegionSize) {
      const int16_t* region = spectrum.coefficients + at;
      const int level = std::abs(region[0]);
      // Zero would turn the logarithm below into minus infinity.
      ASSERT_NE(0, level);
      // A region without bits is known by its coefficients, which all have the same magnitude.
      // Others are passed over.
      if (!std::all_of(region, region + kRegionSize, [&](int c) { return std::abs(c) == level; })) {
        continue;
      }
      ++silent_regions;
      positive += std::count(region, region + kRegionSize, level);
      double energy = 0;
      // The mean square of what was sent in this region, over its 20 coefficients.
      for (int i = 0; i < kRegionSize; ++i) energy += sent[at + i] * sent[at + i] / 20.0;
      const double received = std::ldexp(level, -spectrum.shift);
      // A power is sent in steps of 3 dB.
      EXPECT_NEAR(-3, 10 * std::log10(received * received / energy), 1.6);
    }
  }
  // Without enough silent regions the checks inside the loop would pass unseen, and the share
  // below would mean little.
  EXPECT_GT(silent_regions, 50);
  // Half of the signs should be positive. Over 1,000 coefficients the standard deviation is about
  // 0.016, so 0.05 leaves room for three of them.
  EXPECT_NEAR(0.5, positive / (kRegionSize * silent_regions), 0.05);
}

}  // namespace
}  // namespace OrvanRTC
