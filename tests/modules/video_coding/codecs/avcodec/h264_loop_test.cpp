// The H.264 encoder and decoder of a call on real pictures.
#include <gtest/gtest.h>

#include "modules/video_coding/codecs/avcodec/av_encoder.h"
#include "modules/video_coding/codecs/avcodec/decoder/av_decoder.h"
#include "tests/modules/video_coding/codecs/call_loop.h"

namespace OrvanRTC {
namespace {

// Runs AVEncoder and AVDecoder against each other on drawn clips and checks key frames, picture
// sizes, frame rate and bit rate. CallLoop films the pictures, passes the coded ones to its
// viewers and brings their reports back to the encoder. The tests then read the counters of the
// loop and of the viewers, which add up over several runs unless a test clears them.
// CustomCodecModeFlag is global, so the fixture lowers it again when it goes.
class H264Loop : public testing::Test {
 protected:
  static VideoCodec Codec() {
    VideoCodec codec;
    codec.type = kVideoCodecH264;
    codec.width = 320;
    codec.height = 180;
    codec.max_frame_rate = 15;
    codec.max_bitrate = 600;
    codec.max_quantiser = 37;
    return codec;
  }

  // Members are made in the order of their declaration, so this has to stay ahead of loop_, whose
  // constructor already calls InitEncode.
  struct CustomMode {
    CustomMode() { CustomCodecModeFlag = true; }
    ~CustomMode() { CustomCodecModeFlag = false; }
  } mode_;  // before the encoder is made
  CallLoop loop_{std::make_unique<AVEncoder>(), Codec(),
                 [] { return std::make_unique<AVDecoder>(); }};
};

TEST_F(H264Loop, LostPicturesCostNoKeyFrame) {
  const RemoteViewer& near = loop_.AddViewer(1, 0.05);
  const RemoteViewer& far = loop_.AddViewer(4, 0.1);
  loop_.Run(600, 400);
  for (const RemoteViewer* viewer : {&near, &far}) {
    EXPECT_GT(viewer->shown_pictures, 0.7 * viewer->arrived) << viewer->arrived;
    EXPECT_GT(viewer->worst_psnr, 30);
  }
  EXPECT_LE(loop_.key_frames, 5);
}

TEST_F(H264Loop, PicturesShrinkWhenTheRateIsTooLowAndGrowAgain) {
  const RemoteViewer& viewer = loop_.AddViewer(1, 0);
  loop_.encoder->setMaxBitrate(40);
  loop_.Run(900, 300, "noise");
  EXPECT_EQ(loop_.sizes, "212 168 ");
  EXPECT_EQ(viewer.shown.width, 168);
  loop_.encoder->setMaxBitrate(1000);
  loop_.Run(500, 1000, "still");
  // The string still holds the two widths of the first run, as nothing clears it in between.
  EXPECT_EQ(loop_.sizes, "212 168 212 320 ");
  EXPECT_EQ(viewer.shown.width, 320);
  EXPECT_EQ(viewer.shown_pictures, viewer.arrived);
  EXPECT_EQ(loop_.key_frames, 5) << "one for each size";
}

TEST_F(H264Loop, AHigherFrameRateIsReachedAtOnce) {
  loop_.AddViewer(1, 0);
  for (const int frame_rate : {15, 5, 15}) {
    EXPECT_EQ(loop_.encoder->SetTargetBitrate(frame_rate), kVcmOk);
    loop_.interval_ms = 1000 / frame_rate;
    loop_.key_frames = loop_.other_frames = 0;
    loop_.Run(2 * frame_rate, 600);
    // Each run lasts two seconds; at 15 a second that is 30 pictures, of which at least 21 must be
    // coded.
    EXPECT_GE(loop_.key_frames + loop_.other_frames, 1.4 * frame_rate) << frame_rate;
  }
}

// Small, slow, and not waiting for anybody.
TEST_F(H264Loop, TheSecondStreamDecodesOnItsOwn) {
  struct SecondViewer : EncodedImageCallback {
    int32_t Encoded(const EncodedImage& image, const CodecSpecificInfo*, const FragmentationHeader*,
                    int32_t number, int32_t stream) override {
      if (stream == 0) return 0;
      CodecSpecificInfo info;
      info.h264.frameNumber = static_cast<uint32_t>(number);
      EXPECT_EQ(viewer.Decode(image, &info), kVcmOk) << number;
      bytes += image.data.size();
      ++frames;
      return 0;
    }
    Viewer viewer{std::make_unique<AVDecoder>(), VideoCodec()};
    int frames = 0;
    size_t bytes = 0;
  } second;
  loop_.encoder->RegisterEncodeCompleteCallback(&second);
  BcManager::SetDualStreamMode(true);
  loop_.Run(300, 400);
  BcManager::SetDualStreamMode(false);
  EXPECT_EQ(second.viewer.shown.width, 144);
  EXPECT_EQ(second.viewer.shown.height, 82);
  // 300 pictures 66 ms apart take 19.8 seconds, so about 119 are expected.
  EXPECT_NEAR(second.frames, 300 * 0.066 * 6, 20) << "six a second";
  EXPECT_LT(static_cast<double>(second.bytes) * 8 / 1000 / (300 * 0.066), 60) << "kbit/s";
}

// Without reports from the far end.
TEST_F(H264Loop, TheRateIsKeptWhateverPaceTheCameraHas) {
  CustomCodecModeFlag = false;
  const VideoCodec codec = Codec();
  // The constructor of the loop initialised the encoder with the flag up, so it is done again with
  // the flag down.
  ASSERT_EQ(loop_.encoder->InitEncode(&codec, 1, 0), kVcmOk);
  constexpr int kKbps = 300;
  loop_.encoder->setMaxBitrate(kKbps);
  for (const int interval_ms : {66, 133, 66, 180, 66}) {
    loop_.interval_ms = interval_ms;
    // Eight seconds for the encoder to settle at the new pace; the counters are cleared only
    // afterwards, so these pictures do not count.
    loop_.Run(8000 / interval_ms, 0);
    loop_.bytes = loop_.key_frames = loop_.other_frames = 0;
    const int pictures = 24000 / interval_ms;
    loop_.Run(pictures, 0);
    // Bits per millisecond are kbit/s: the result has to lie between 264 and 336.
    EXPECT_NEAR(8.0 * static_cast<double>(loop_.bytes) / (pictures * interval_ms), kKbps,
                0.12 * kKbps)
        << interval_ms;
    EXPECT_EQ(loop_.key_frames + loop_.other_frames, pictures) << interval_ms;
  }
}

}  // namespace
}  // namespace OrvanRTC
