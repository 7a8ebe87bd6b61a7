// From speech to the ten frequencies of its formants, and to their 18 or 26 bits.
#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>

#include "modules/audio_coding/codecs/hvxc/lpc_analysis.h"
#include "modules/audio_coding/codecs/hvxc/lsp.h"
#include "modules/audio_coding/codecs/hvxc/lsp_quantizer.h"
#include "tests/modules/audio_coding/codecs/hvxc/reports_text.h"

namespace OrvanRTC {
namespace {

TEST(HvxcLpcTest, PredictorComesFromTheAutocorrelation) {
  const struct {
    const char* name;
    // Lags 0 to 10. Those a case leaves out are zero, so the white noise {5} has energy but
    // nothing to predict, and its predictor is zero.
    double r[11];
    LevinsonStatus status;
    // Only the first three of the ten are compared. In the last case the first step gives 0.5 / 1
    // = 0.5 and leaves an error of 0.75; the second would need (2 - 0.5 * 0.5) / 0.75 = 2.33,
    // beyond 1, so the 0.5 stays and the other two must read zero.
    double alpha[3];
  } cases[] = {
      {"silence", {}, LevinsonStatus::kSilent, {0, 0, 0}},
      {"white noise", {5}, LevinsonStatus::kComplete, {0, 0, 0}},
      {"falls by 0.8 a step",
       {1, 0.8, 0.64, 0.512, 0.4096, 0.32768, 0.262144, 0.2097152, 0.16777216, 0.134217728,
        0.1073741824},
       LevinsonStatus::kComplete,
       {0.8, 0, 0}},
      {"impossible after one step", {1, 0.5, 2}, LevinsonStatus::kUnstable, {0.5, 0, 0}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    double alpha[kHvxcOrder];
    double reflection[kHvxcOrder];
    EXPECT_EQ(c.status, levinson_durbin(c.r, alpha, reflection));
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(c.alpha[i], alpha[i], 1e-12);
    // Later steps can change the first coefficient. It equals the first reflection here because in
    // these cases no step after the first contributes.
    EXPECT_NEAR(alpha[0], reflection[0], 1e-12);
  }
}

TEST(HvxcLspQuantizerTest, FindsTheFrequenciesThatAFilterWasMadeOf) {
  const float sets[][kHvxcOrder] = {
      {0.0909f, 0.1818f, 0.2727f, 0.3636f, 0.4545f, 0.5455f, 0.6364f, 0.7273f, 0.8182f, 0.9091f},
      {0.05f, 0.07f, 0.16f, 0.24f, 0.36f, 0.43f, 0.58f, 0.65f, 0.79f, 0.86f},
      {0.02f, 0.036f, 0.3f, 0.316f, 0.5f, 0.52f, 0.7f, 0.72f, 0.95f, 0.97f},
  };
  for (const auto& set : sets) {
    float lsp[kHvxcOrder + 1];
    // The sets are fractions of half the sampling rate, while hvxc_lsp_to_lpc() takes fractions of
    // the whole rate and counts from 1: 0.3636 goes in as 0.1818. pc2lsf() counts from 0 and
    // answers on the first scale, hence alpha + 1 and no factor below.
    for (int i = 0; i < kHvxcOrder; ++i) lsp[i + 1] = set[i] / 2;
    float alpha[kHvxcOrder + 1];
    hvxc_lsp_to_lpc(lsp, alpha);
    float found[kHvxcOrder];
    ASSERT_TRUE(pc2lsf(alpha + 1, found));
    for (int i = 0; i < kHvxcOrder; ++i) EXPECT_NEAR(set[i], found[i], 1e-3);
  }

  ReportsText reports;
  const float unstable[kHvxcOrder] = {3, 2, 1};
  float found[kHvxcOrder];
  EXPECT_FALSE(pc2lsf(unstable, found));
  // Position 0 means that the warning is the first thing said, line break included.
  EXPECT_EQ(0u, reports.Take().find("\nWARNING: pc2lsf failed to find all lsf nf="));
}

TEST(HvxcLspQuantizerTest, FindsTheCodewordsThatAVectorWasMadeOf) {
  const HvxcLspSplitTable& direct = kHvxcTables.lsp_stage2_table;
  const HvxcLspSplitTable& predicted = kHvxcTables.lsp_stage2_pred_table;
  int vectors = 0;
  int exact = 0;
  for (int32_t i = 0; i < 640; ++i) {
    // The factors 11 and 7 are odd, so those two indices pass through all their values. For i =
    // 100 the four are 4, 76, 28 and 0: row 4, then lower codeword 12 and upper codeword 12 of the
    // direct table, both subtracted.
    const int32_t indices[4] = {i % 32, i * 11 % 128, i * 7 % 32, i % 2};
    const HvxcLspSplitTable& table = indices[3] ? predicted : direct;
    // With the row itself before it, a predicted vector starts from there too.
    const float* const previous = kHvxcTables.lsp_stage1_table[indices[0]];
    float vector[kHvxcOrder];
    for (int k = 0; k < kHvxcOrder; ++k) {
      vector[k] = previous[k];
      // The top bit of each index is a sign, so 64 lower and 16 upper codewords serve 128 and 32
      // indices.
      const bool subtracted = k < 5 ? indices[1] >= 64 : indices[2] >= 16;
      const float codeword =
          k < 5 ? table.lower[indices[1] % 64][k] : table.upper[indices[2] % 16][k - 5];
      vector[k] += subtracted ? -codeword : codeword;
    }
    float spaced[kHvxcOrder];
    std::copy_n(vector, kHvxcOrder, spaced);
    lsp_stabilize(spaced, kLspMinSpacing, kHvxcOrder);
    if (!std::equal(vector, vector + kHvxcOrder, spaced)) continue;  // no speech
    ++vectors;

    float weights[kHvxcOrder];
    lsp_weights(vector, weights);
    float quantized[kHvxcOrder];
    int32_t found[4];
    lsp_quantize(kHvxcTables, vector, previous, weights, quantized, found);
    if (!std::equal(std::begin(indices), std::end(indices), found)) continue;
    ++exact;
    for (int k = 0; k < kHvxcOrder; ++k) ASSERT_NEAR(vector[k], quantized[k], 1e-5);
  }
  EXPECT_GT(vectors, 300);
  EXPECT_GT(exact, 0.97 * vectors);  // the others have eight closer rows
}

}  // namespace
}  // namespace OrvanRTC
