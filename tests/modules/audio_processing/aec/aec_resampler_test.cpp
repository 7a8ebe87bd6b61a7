#include "modules/audio_processing/aec/aec_resampler.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace OrvanRTC {
namespace {

TEST(AecResamplerTest, StretchesWithoutSteps) {
  for (double skew : {0.013, -0.02, 0.0}) {
    AecResampler resampler;
    const auto tone = [](double position) {
      return 10000 * std::sin(2 * std::numbers::pi * position / 100);
    };
    int16_t in[160], out[AecResampler::kMaxOutput];
    int total = 0;
    for (int block = 0; block < 100; ++block) {
      for (int i = 0; i < 160; ++i) in[i] = static_cast<int16_t>(tone(block * 160 + i));
      const int count = resampler.ResampleLinear(in, 160, static_cast<float>(skew), out);
      // The output lies one sample back.
      for (int i = total ? 0 : 1; i < count; ++i) {
        ASSERT_NEAR(out[i], tone((total + i) * (1 + skew) - 1), 25) << skew << " at " << total + i;
      }
      total += count;
    }
    EXPECT_NEAR(total, 16000 / (1 + skew), 1);
  }
}

TEST(AecResamplerTest, EstimatesTheDriftDespiteStutter) {
  AecResampler resampler(48000);
  float skew = 0;
  for (int block = 0; block < 400; ++block) {
    const int drift = block % 50 == 7 ? 480 : block % 50 == 8 ? -480 : 3 + block % 2;
    EXPECT_TRUE(resampler.GetSkew(drift, &skew));
    EXPECT_EQ(skew, 0);
  }
  EXPECT_TRUE(resampler.GetSkew(0, &skew));
  EXPECT_NEAR(skew, 3.5, 0.1);

  AecResampler broken(48000);
  for (int block = 0; block < 400; ++block) broken.GetSkew(5000, &skew);
  EXPECT_FALSE(broken.GetSkew(5000, &skew));
  EXPECT_EQ(skew, 0);
}

}  // namespace
}  // namespace OrvanRTC
