// What callers set, ask and get beyond the coded pictures themselves.
#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "h264_encoder/control/ratecontrol.h"
#include "tools/h264_judge/trial.h"

namespace OrvanRTC {
namespace {

constexpr int kWidth = 96;
constexpr int kHeight = 64;

// Only the first size of the ladder is filled in; what is not named here stays zero.
h264enc_settings_t Settings(int usage) {
  h264enc_settings_t settings = {};
  settings.i_usage = usage;
  settings.i_ladder_width[0] = kWidth;
  settings.i_ladder_height[0] = kHeight;
  settings.f_max_fps = 15;
  settings.f_min_fps = 5;
  settings.i_qp_max = 51;
  settings.b_fps_adapt = 1;
  settings.i_max_skip_frames = 1;
  return settings;
}

class Instance {
 public:
  explicit Instance(h264enc_settings_t settings) {
    h264enc_close(OpenForTrial({}));  // For its clock.
    EXPECT_EQ(h264enc_open(&enc, &settings), 0);
  }
  ~Instance() { h264enc_close(enc); }

  int Set(int code, int value) { return h264enc_control(enc, code, value, nullptr); }
  int Ask(int code) { return h264enc_query(enc, code); }
  // Gives the size of the coded picture, which the tests read as skipped when it is 0. Pictures
  // come 100 ms apart, ten a second, and so stay under the f_max_fps of 15.
  int Code() {
    PassTime(100);
    const uint8_t* data = nullptr;
    return h264enc_encode(enc, ImageOf(clip_.Draw(drawn_++)), &data);
  }

  h264enc_t* enc = nullptr;

 private:
  const DrawnClip clip_{"pan", kWidth, kHeight};
  int drawn_ = 0;
};

TEST(H264Instance, SkipsEveryOtherPictureWhileTheBufferIsEmpty) {
  Instance instance(Settings(kH264UsageExtraStream));
  instance.Code();
  std::vector<bool> skipped;
  for (int i = 0; i < 6; ++i) {
    // Set anew before each picture, as coding may move the fill. A tenth of the buffer calls for a
    // skip each time, but i_max_skip_frames is 1, so the picture after a skipped one has to be
    // coded.
    instance.enc->enc->rc->buffer_fill = 0.1 * instance.enc->enc->rc->buffer_size;
    skipped.push_back(instance.Code() == 0);
  }
  EXPECT_EQ(skipped, (std::vector<bool>{true, false, true, false, true, false}));
}

TEST(H264Instance, SkipsOnRequestOnlyWhereThereIsRoom) {
  Instance instance(Settings(kH264UsageExtraStream));
  instance.Code();
  instance.Set(kH264SetExternalSkip, 1);
  // Allowing skips from outside leaves nothing out by itself; it takes the request below.
  EXPECT_GT(instance.Code(), 0);
  instance.Set(kH264RequestSkip, 1);
  EXPECT_EQ(instance.Code(), 0);
  // One request reaches beyond one picture, and here two in a row are left out although
  // i_max_skip_frames is 1.
  EXPECT_EQ(instance.Code(), 0);
  instance.Set(kH264SetMinFps, 1500);  // At the lowest rate none is left out.
  EXPECT_GT(instance.Code(), 0);
}

TEST(H264Instance, AnswersWithWhatItHolds) {
  Instance instance(Settings(kH264UsageCall));
  // Nothing is coded yet. An unknown code gives -1 as well, so the answer alone does not tell the
  // two apart.
  EXPECT_EQ(instance.Ask(kH264QueryFrame), -1);
  EXPECT_EQ(instance.Ask(kH264QueryFrameType), 0);
  EXPECT_EQ(instance.Ask(kH264QueryWidth), kWidth);
  EXPECT_EQ(instance.Ask(12345), -1);

  // As after opening anew for another size.
  EXPECT_EQ(instance.Set(kH264RestoreFrame, 500), 0);
  EXPECT_EQ(instance.Set(kH264RestoreInput, 501), 0);
  EXPECT_EQ(instance.Set(kH264RestoreFrameNum, 40), 0);
  EXPECT_EQ(instance.Set(kH264RestoreBitrateFast, 300), 0);
  EXPECT_EQ(instance.Set(kH264RestoreBitrateSlow, 250), 0);
  // A negative number is refused and must leave the 500 from above in place, which the 501 below
  // confirms.
  EXPECT_EQ(instance.Set(kH264RestoreFrame, -1), -1);
  EXPECT_GT(instance.Code(), 0);
  // One coded picture moves each restored counter on by one: 500 to 501, 501 to 502 and 40 to 41.
  EXPECT_EQ(instance.Ask(kH264QueryFrame), 501);
  EXPECT_EQ(instance.Ask(kH264QueryInput), 502);
  EXPECT_EQ(instance.Ask(kH264QueryFrameNum), 41);
  EXPECT_EQ(instance.Ask(kH264QueryFrameType), 2);
  EXPECT_NEAR(instance.Ask(kH264QueryBitrateSlow), 250, 2);
}

TEST(H264Instance, RefusedControlsChangeNothing) {
  Instance instance(Settings(kH264UsageBroadcast));
  // A copy of all parameters, compared byte by byte at the end, so a control that changes a field
  // before refusing is caught.
  const h264_param_t before = instance.enc->enc->param;
  for (const int code :
       {kH264SetSyncInterval, kH264Acknowledge, kH264SetAltRateModel, kH264SetAltRateModelOff}) {
    EXPECT_EQ(instance.Set(code, 3), -1) << code;
  }
  EXPECT_EQ(std::memcmp(&before, &instance.enc->enc->param, sizeof(before)), 0);
}

TEST(H264Instance, GivesEachWidthParameterSetsOfItsOwn) {
  h264enc_settings_t settings = Settings(kH264UsageExtraStream);
  std::vector<int> ids;
  // A width gets the next number when it first appears and the same one when it returns: 96 is 1,
  // 64 is 2, 48 is 3. Each encoder is closed before the next opens, so the numbering has to
  // outlive it.
  for (const int width : {96, 64, 96, 48, 64}) {
    h264enc_t* enc = nullptr;
    ASSERT_EQ(h264enc_open_sized(&enc, &settings, width, kHeight), 0);
    ids.push_back(enc->enc->sps.i_id);
    h264enc_close(enc);
  }
  EXPECT_EQ(ids, (std::vector<int>{1, 2, 1, 3, 2}));
}

TEST(H264Instance, LeavesTheCallersPictureAsItWas) {
  h264enc_settings_t settings = Settings(kH264UsageExtraStream);
  // The denoising filter works in place, so without a copy it would write into the caller's
  // planes.
  settings.b_pre_denoise = 1;
  Instance instance(settings);
  const DrawnPicture picture = DrawnClip("noise", kWidth, kHeight).Draw(20);
  const DrawnPicture before = picture;
  const uint8_t* data = nullptr;
  // A picture that was skipped would prove nothing, so it has to come out coded.
  EXPECT_GT(h264enc_encode(instance.enc, ImageOf(picture), &data), 0);
  EXPECT_EQ(picture, before);
}

}  // namespace
}  // namespace OrvanRTC
