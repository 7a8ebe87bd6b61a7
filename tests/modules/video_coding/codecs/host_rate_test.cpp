// What the encoders send as plain RTP, where nobody reports how much arrives: the host's rate,
// whatever is seen and however many pictures a camera gives.
#include <gtest/gtest.h>

#include "modules/video_coding/codecs/video_codecs.h"
#include "modules/video_coding/video_coding_module.h"
#include "tests/modules/video_coding/codecs/call_loop.h"
#include "tests/modules/video_coding/codecs/filmed_pictures.h"

namespace OrvanRTC {
namespace {

class HostRateTest : public testing::TestWithParam<VideoCodecType> {
 protected:
  static VideoCodec Codec(uint16_t width = 320, uint16_t height = 180) {
    CustomCodecModeFlag = false;
    VideoCodec codec;
    VideoCodingModule::GetCodecByType(GetParam(), &codec);
    codec.width = width;
    codec.height = height;
    return codec;
  }

  CallLoop loop_{CreateVideoEncoder(GetParam()), Codec(), nullptr};
};

TEST_P(HostRateTest, IsKept) {
  constexpr int kSeconds = 20;
  const struct {
    const char* clip;
    int kbps;
    int interval_ms;
    bool leaves_pictures_out;
  } cases[] = {{"pan", 150, 66, false}, {"pan", 150, 83, false},
               {"pan", 45, 66, false},  {"noise", 150, 66, true},
               {"cut", 150, 66, false}, {"pan", 200, 66, false}};  // where there is none
  for (const auto& one : cases) {
    const std::string name = std::string(one.clip) + " " + std::to_string(one.kbps) + " " +
                             std::to_string(one.interval_ms);
    loop_.encoder->setMaxBitrate(one.kbps == 200 ? 0 : one.kbps);
    loop_.interval_ms = one.interval_ms;
    loop_.Run(3000 / one.interval_ms, 0, one.clip);
    loop_.bytes = loop_.key_frames = loop_.other_frames = 0;
    const int pictures = 1000 * kSeconds / one.interval_ms;
    loop_.Run(pictures, 0, one.clip);
    EXPECT_NEAR(8.0 * static_cast<double>(loop_.bytes) / 1000 / kSeconds, one.kbps, 0.1 * one.kbps)
        << name;
    EXPECT_EQ(loop_.key_frames + loop_.other_frames < pictures, one.leaves_pictures_out) << name;
  }
}

// Nothing that is learnt from a slow camera or from pictures too large for the rate outlives them.
TEST_P(HostRateTest, PicturesAreFluentAgain) {
  loop_.encoder->setMaxBitrate(150);
  for (const char* const before : {"slow", "noise"}) {
    const bool slow = before == std::string("slow");
    loop_.interval_ms = slow ? 1000 : 66;
    loop_.Run(slow ? 10 : 150, 0, slow ? "pan" : "noise");
    loop_.interval_ms = 66;
    loop_.Run(30, 0);  // the last of the large ones took the rate of a second or two
    loop_.key_frames = loop_.other_frames = 0;
    loop_.Run(45, 0);
    EXPECT_GT(loop_.key_frames + loop_.other_frames, 40) << before;
  }
}

// Many cameras begin black, which costs nothing however fine it is.
TEST_P(HostRateTest, PicturesAreFluentAfterBlack) {
  for (const int kbps : {100, 200}) {
    for (const int black : {3, 44, 50}) {  // after 50 VP8 has a key picture of its own accord
      CallLoop loop(CreateVideoEncoder(GetParam()), Codec(640, 360), nullptr);
      loop.encoder->setMaxBitrate(kbps);
      loop.Run(black, 0, "black");
      loop.key_frames = loop.other_frames = 0;
      loop.Run(30, 0);
      EXPECT_GT(loop.key_frames + loop.other_frames, 20) << kbps << " after " << black;
    }
  }
}

// Somebody turns over pages and stays at the last one.
TEST_P(HostRateTest, TextIsReadable) {
  constexpr int kWidth = 640, kHeight = 360;
  constexpr int kPicturesASecond = 15;
  const struct {
    int kbps;
    int pages;  // one a picture
    double least_psnr;
    int least_pictures;  // in ten seconds
  } cases[] = {{200, 1, 30, 60}, {100, 1, 26, 33}, {200, 30, 30, 60}, {100, 30, 26, 33}};
  for (const auto& one : cases) {
    const std::string name = std::to_string(one.kbps) + " " + std::to_string(one.pages);
    const VideoCodec codec = Codec(kWidth, kHeight);
    CallLoop loop(CreateVideoEncoder(GetParam()), codec, nullptr);
    Viewer viewer(CreateVideoDecoder(GetParam()), codec);
    loop.on_frame = [&viewer](const EncodedImage& image, const CodecSpecificInfo* info) {
      EXPECT_EQ(viewer.Decode(image, info), kVcmOk);
    };
    loop.encoder->setMaxBitrate(one.kbps);
    for (int page = 1; page < one.pages; ++page) loop.Film(PageOfText(kWidth, kHeight, page));
    const DrawnPicture& last = PageOfText(kWidth, kHeight, one.pages);
    for (int i = 0; i < 5 * kPicturesASecond; ++i) loop.Film(last);
    const int before = loop.key_frames + loop.other_frames;
    for (int i = 0; i < 10 * kPicturesASecond; ++i) loop.Film(last);
    EXPECT_GT(LumaPsnr(viewer.shown, last), one.least_psnr) << name;
    EXPECT_GE(loop.key_frames + loop.other_frames - before, one.least_pictures) << name;
  }
}

INSTANTIATE_TEST_SUITE_P(Codecs, HostRateTest, testing::Values(kVideoCodecVP8, kVideoCodecH264),
                         [](const auto& test) {
                           return test.param == kVideoCodecVP8 ? "VP8" : "H264";
                         });

}  // namespace
}  // namespace OrvanRTC
