// Guards the committed tables: whoever trains them anew must keep to the bitstream.
#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "modules/audio_coding/codecs/silk/constant_tables.h"
#include "modules/audio_coding/codecs/silk/tables.h"

namespace OrvanRTC {
namespace {

// A table for n symbols has n + 1 entries that rise strictly from 0 to 65535. Two equal neighbours
// would leave a symbol no interval in the range coder.
void ExpectCdf(const std::string& name, const uint16_t* cdf, int symbols) {
  EXPECT_EQ(0, cdf[0]) << name;
  EXPECT_EQ(65535, cdf[symbols]) << name;
  for (int s = 0; s < symbols; ++s) {
    EXPECT_LT(cdf[s], cdf[s + 1]) << name << ", symbol " << s << " cannot be sent";
  }
}

// Takes the number of symbols from the size of the array, one less than its entries. Tables
// reached through a pointer need the version above with an explicit count.
template <size_t kEntries>
void ExpectCdf(const std::string& name, const uint16_t (&cdf)[kEntries]) {
  ExpectCdf(name, cdf, kEntries - 1);
}

TEST(TrainedTablesTest, EverySymbolCanBeSent) {
  const SilkTables& tables = kSilkTables;
  for (const auto& cdf : tables.gain_cdf) ExpectCdf("gain", cdf);
  ExpectCdf("delta gain", tables.delta_gain_cdf);
  ExpectCdf("lag at 8 kHz", tables.lag_cdf_8kHz);
  ExpectCdf("lag at 12 kHz", tables.lag_cdf_12kHz);
  ExpectCdf("lag at 16 kHz", tables.lag_cdf_16kHz);
  ExpectCdf("lag at 24 kHz", tables.lag_cdf_24kHz);
  ExpectCdf("contour at 8 kHz", tables.contour_cdf_8kHz);
  ExpectCdf("contour", tables.contour_cdf);
  for (const auto& cdf : tables.pulse_count_cdf) ExpectCdf("pulse count", cdf);
  for (const auto& splits : tables.split_cdf) {
    // n pulses can be split in n + 1 ways, from 0 to n on one side. The tables for all n lie one
    // behind the other, and kSilkSplitOffsets tells where each begins.
    for (int pulses = 1; pulses <= kSilkMaxPulsesPerBlock; ++pulses) {
      ExpectCdf("split of " + std::to_string(pulses), splits + kSilkSplitOffsets[pulses],
                pulses + 1);
    }
  }
  // Only the inner boundary of a table with two symbols is stored; at 0 or 65535 one of the two
  // signs would have no width.
  for (const uint16_t width : tables.sign_cdf) {
    EXPECT_GT(width, 0);
    EXPECT_LT(width, 65535);
  }
  for (int order : {10, 16}) {
    for (int type : {kSilkVoiced, kSilkUnvoiced}) {
      const SilkNlsfCodebook codebook = GetSilkNlsfCodebook(tables, order, type);
      for (int s = 0; s < codebook.stages; ++s) {
        ExpectCdf("NLSF", codebook.cdfs[s], codebook.stage[s].size);
      }
      // There are order + 1 spacings, since the distances to both ends of the range count as well
      // as those between neighbours.
      EXPECT_GT(*std::min_element(codebook.min_spacing_Q15, codebook.min_spacing_Q15 + order + 1),
                0);
    }
  }
  for (int p = 0; p < 3; ++p) {
    const SilkLtpCodebook codebook = GetSilkLtpCodebook(tables, p);
    ExpectCdf("LTP", codebook.cdf, codebook.size);
    for (int v = 0; v < codebook.size; ++v) {
      for (const int16_t tap : codebook.taps_Q14[v]) {
        // In Q14 these limits are about -0.29 and 1.02.
        EXPECT_TRUE(tap >= -4767 && tap <= 16768) << "book " << p << ", row " << v << ": " << tap;
      }
    }
  }
}

// Pins the first rows of the weakest book. Costs and probabilities belong together: symbol 0 has
// 49452 of 65535, which is 0.41 bits or 26 in Q6, so neither table can change alone.
TEST(TrainedTablesTest, FixedValuesAreInPlace) {
  const SilkLtpCodebook weak = GetSilkLtpCodebook(kSilkTables, 0);
  EXPECT_EQ((std::vector<int16_t>{594, 984, 2840, 1021, 669}),
            std::vector<int16_t>(weak.taps_Q14[0], weak.taps_Q14[0] + 5));
  EXPECT_EQ((std::vector<int16_t>{26, 236, 321}),
            std::vector<int16_t>(weak.bits_Q6, weak.bits_Q6 + 3));
  EXPECT_EQ((std::vector<uint16_t>{0, 49452, 54539, 56565}),
            std::vector<uint16_t>(weak.cdf, weak.cdf + 4));
}

}  // namespace
}  // namespace OrvanRTC
