// Weights of pictures that get lighter or darker, as their slice header says them.
#include <gtest/gtest.h>

#include <algorithm>

#include "tools/h264_judge/trial.h"

namespace OrvanRTC {
namespace {

constexpr int kWidth = 160;
constexpr int kHeight = 96;

// Changes the luma alone. The clamp comes before the cast, because a double outside the range of
// uint8_t has no defined result.
DrawnPicture Lit(double scale, int offset) {
  DrawnPicture picture = DrawnClip("still", kWidth, kHeight).Draw(0);
  for (uint8_t& sample : picture.plane[0]) {
    sample = static_cast<uint8_t>(std::clamp(sample * scale + offset, 0.0, 255.0));
  }
  return picture;
}

TEST(H264Weights, SayHowTheLightChanged) {
  // The factor is scale / 2^denominator, so 1 and 1 mean half. Both pictures of "lighter by 20"
  // are dimmed to 0.7 first: 255 becomes 178, and adding 20 clips nothing.
  const struct {
    const char* name;
    DrawnPicture first, second;
    int scale, denominator, offset;  // Scale 0: not weighted.
  } cases[] = {
      {"unchanged", Lit(1, 0), Lit(1, 0), 0, 0, 0},
      {"half as light", Lit(1, 0), Lit(0.5, 0), 1, 1, 0},
      {"lighter by 20", Lit(0.7, 0), Lit(0.7, 20), 1, 0, 20},
      {"from black", DrawnPicture(kWidth, kHeight), Lit(0, 90), 0, 0, 0},
      {"to black", Lit(1, 0), DrawnPicture(kWidth, kHeight), 0, 0, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    H264Trial trial;
    trial.usage = kH264UsageExtraStream;
    trial.width = kWidth;
    trial.height = kHeight;
    trial.film = {c.first, c.second};
    trial.qp = 26;
    h264_weight_t weight = {};
    int size = 0;
    trial.on_picture = [&](const h264enc_t& enc, std::span<const uint8_t> unit) {
      // Overwritten with each picture, so the weight and size of the second one remain.
      weight = enc.enc->sh.weight[0][0];
      size = static_cast<int>(unit.size());
    };
    const H264Verdict verdict = Judge(trial);
    EXPECT_EQ(verdict.different + verdict.undecoded, 0);
    // Where the scale is 0 the weight itself is not checked, just that the decoder gets the same
    // picture.
    if (c.scale) {
      EXPECT_EQ(weight.scale, c.scale);
      EXPECT_EQ(weight.denominator, c.denominator);
      // Rounding in the pictures may move the offset by one.
      EXPECT_NEAR(weight.offset, c.offset, 1);
      EXPECT_LT(size, 200) << "nothing but the light has changed";
    }
  }
}

}  // namespace
}  // namespace OrvanRTC
