// Rate control as the driver runs it, watched from inside.
#include "h264_encoder/control/ratecontrol.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numeric>
#include <vector>

#include "h264_encoder/analysis/adaptive_quant.h"
#include "tools/h264_judge/trial.h"

namespace OrvanRTC {
namespace {

// A caller that sets the rate once and then only hands in pictures.
class Stream {
 public:
  explicit Stream(const H264Trial& trial)
      : clip_(trial.clip, trial.width, trial.height), enc_(OpenForTrial(trial)) {}
  ~Stream() { h264enc_close(enc_); }

  int Code(int pictures = 1) {
    int bytes = 0;
    for (int i = 0; i < pictures; ++i) {
      PassTime(70);
      const uint8_t* data = nullptr;
      bytes += h264enc_encode(enc_, ImageOf(clip_.Draw(drawn_++)), &data);
      qp.push_back(rc().qp_novbv);
    }
    return bytes;
  }
  void Set(int code, int value) { ASSERT_EQ(h264enc_control(enc_, code, value, nullptr), 0); }
  const h264_ratecontrol_t& rc() const { return *enc_->enc->rc; }

  std::vector<float> qp;  // as estimated, picture by picture

 private:
  const DrawnClip clip_;
  h264enc_t* const enc_;
  int drawn_ = 0;
};

H264Trial SmallStream() {
  H264Trial trial;
  trial.usage = kH264UsageExtraStream;
  trial.width = 160;
  trial.height = 96;
  trial.bitrate = 400;
  return trial;
}

// The estimate of the picture after a change, against that of a stream whose rate hardly changed.
TEST(RateControl, MovesAWholeQpForEachTwelvePercent) {
  const auto after_change_to = [](int kbps) {
    H264Trial trial = SmallStream();
    trial.clip = "cut";
    Stream stream(trial);
    stream.Code(15);
    stream.Set(kH264SetBitrate, 333);  // No picture is coded at this rate.
    stream.Set(kH264SetBitrate, kbps);
    stream.Set(kH264SetBitrate, kbps);
    stream.Code();
    return stream.qp.back();
  };
  const float unchanged = after_change_to(401);
  const struct {
    int kbps;
    int steps;
  } cases[] = {{440, 0}, {800, -5}, {200, 5}, {500, -1}, {360, 0}};
  for (const auto& c : cases) {
    EXPECT_EQ(after_change_to(c.kbps) - unchanged, c.steps) << c.kbps;
  }
}

TEST(RateControl, HoldsTheRateThatWasSetOnce) {
  for (const int kbps : {40, 80, 160}) {
    H264Trial trial = SmallStream();
    trial.clip = "cut";
    trial.bitrate = kbps;
    Stream stream(trial);
    stream.Code(60);
    const double coded = stream.Code(120) * 8 / 1000.0 / 120 * trial.fps;
    EXPECT_GT(coded, 0.7 * kbps);
    EXPECT_LT(coded, 1.15 * kbps);
  }
}

TEST(RateControl, AForcedKeyPictureIsAsGoodAsThePicturesBefore) {
  H264Trial trial = SmallStream();
  trial.bitrate = 80;
  Stream stream(trial);
  stream.Code(60);
  const double average = std::accumulate(stream.qp.end() - 20, stream.qp.end(), 0.0) / 20;
  stream.Set(kH264RequestKeyFrame, 1);
  stream.Code();
  // Intra pictures are 6 * log2(1.4) finer. By its own complexity it would be far coarser.
  EXPECT_NEAR(stream.qp.back(), average - 2.9, 2.5);
}

// A key picture has far more to tell than those behind it, which is no reason to make them coarser.
TEST(RateControl, RegularKeyPicturesTakeNothingFromTheNextOnes) {
  constexpr int kInterval = 12;
  H264Trial trial = SmallStream();
  trial.usage = kH264UsageBroadcast;
  trial.bitrate = 150;
  Stream stream(trial);
  stream.Code(10 * kInterval);
  double next = 0;
  double last = 0;
  for (int key = 4 * kInterval; key < 10 * kInterval; key += kInterval) {
    next += stream.qp[key + 1] / 6;
    last += stream.qp[key - 1] / 6;
  }
  EXPECT_LT(next, last + 1.5);
}

TEST(RateControl, ABusyMacroblockGetsTheHigherQp) {
  EXPECT_NEAR(h264_log2(1), 0, 1e-3);
  EXPECT_NEAR(h264_log2(1000000), std::log2(1e6), 0.02);
  for (const float offset : {-15.0f, -6.0f, 0.0f, 3.0f, 12.0f}) {
    EXPECT_NEAR(h264_exp2fix8(offset), 256 * std::exp2(-offset / 6), 2 + 20 * (offset < 0));
  }

  H264Trial trial = SmallStream();
  h264enc_t* enc = OpenForTrial(trial);
  DrawnPicture picture(trial.width, trial.height);
  for (int y = 0; y < trial.height; ++y) {
    for (int x = trial.width / 2; x < trial.width; ++x) {
      picture.plane[0][y * trial.width + x] = (x ^ y) & 1 ? 255 : 0;
    }
  }
  PassTime(70);
  const uint8_t* data = nullptr;
  ASSERT_GT(h264enc_encode(enc, ImageOf(picture), &data), 0);
  const float* offsets = enc->enc->fenc->f_qp_offset;
  EXPECT_NEAR(offsets[0], -15.0, 0.1);
  EXPECT_GT(offsets[9], 5);
  h264enc_close(enc);
}

}  // namespace
}  // namespace OrvanRTC
