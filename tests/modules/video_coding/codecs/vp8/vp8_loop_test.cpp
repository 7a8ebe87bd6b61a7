// The VP8 encoder and decoder of a call on real pictures.
#include <gtest/gtest.h>

#include "modules/video_coding/codecs/vp8/decoder/vp8_decoder_impl.h"
#include "modules/video_coding/codecs/vp8/vp8_encoder_impl.h"
#include "tests/modules/video_coding/codecs/call_loop.h"
#include "tests/vp8/vp8_streams.h"
#include "vp8/encoder/vp8_cx.h"

namespace OrvanRTC {
namespace {

// Sends drawn pictures through the real VP8 encoder and decoders inside one process, and judges
// what comes out by counters, picture quality and digests. Each test prepares a codec and calls
// Start, which builds a new loop around an encoder. Viewers or an on_frame callback have to be
// attached after that, since they belong to the loop that Start replaces. Run then pushes pictures
// through, and the expectations read what the loop and its viewers have gathered.
struct VP8Viewer : Viewer {
  VP8Viewer() : Viewer(std::make_unique<VP8DecoderImpl>(), VideoCodec()) {}
};

class VP8Loop : public testing::Test {
 protected:
  // The flag is global, so it is put back even when an ASSERT ends a test early, or the next test
  // would inherit it.
  ~VP8Loop() override { CustomCodecModeFlag = false; }

  static VideoCodec Codec(int width, int height) {
    VideoCodec codec;
    codec.width = static_cast<uint16_t>(width);
    codec.height = static_cast<uint16_t>(height);
    codec.start_bitrate = 300;
    codec.max_frame_rate = 15;
    codec.max_quantiser = 63;
    codec.vp8 = {.resilience = 1, .temporal_layers = 1, .key_frame_interval = 30};
    return codec;
  }
  void Start(const VideoCodec& codec, bool custom_mode) {
    CustomCodecModeFlag = custom_mode;
    // Assignment alone would build the new loop while the old one still lives, and destroy the old
    // one only afterwards.
    loop_.reset();  // takes its clock along
    loop_ = std::make_unique<CallLoop>(std::make_unique<VP8EncoderImpl>(vid_codec_vp8_cx()), codec,
                                       [] { return std::make_unique<VP8DecoderImpl>(); });
  }

  std::unique_ptr<CallLoop> loop_;
};

TEST_F(VP8Loop, LostPicturesCostNoKeyFrame) {
  Start(Codec(320, 180), true);
  RemoteViewer& near = loop_->AddViewer(1, 0.05);
  RemoteViewer& far = loop_->AddViewer(4, 0.1);
  loop_->Run(600, 400);
  for (const RemoteViewer* viewer : {&near, &far}) {
    // Measured against what arrived, not what was sent, so a picture that came but could not be
    // shown counts against the viewer.
    EXPECT_GT(viewer->shown_pictures, 0.7 * viewer->arrived) << viewer->arrived;
    EXPECT_GT(viewer->worst_psnr, 24);
  }
  EXPECT_LE(loop_->key_frames, 5);
}

TEST_F(VP8Loop, PicturesShrinkWhenTheRateIsTooLowAndGrowAgain) {
  Start(Codec(320, 180), true);
  constexpr int kSeconds = 40, kKbps = 60;
  const RemoteViewer& viewer = loop_->AddViewer(1, 0);
  loop_->encoder->setMaxBitrate(kKbps);
  loop_->Run(kSeconds * 15, 1000, "cut");
  EXPECT_NE(loop_->sizes, "");
  // The division drops fractions: 60 kbit/s for 40 s are 300000 bytes, which give exactly 60 and
  // fail, while 299999 give 59 and pass.
  EXPECT_LT(loop_->bytes * 8 / 1000 / kSeconds, kKbps);
  EXPECT_GT(loop_->other_frames, 6 * kSeconds);
  loop_->encoder->setMaxBitrate(1000);
  loop_->Run(20 * 15, 1000, "still");
  EXPECT_EQ(loop_->width, 320);
  EXPECT_EQ(viewer.shown.width, 320);
  EXPECT_EQ(viewer.shown_pictures, viewer.arrived);
}

TEST_F(VP8Loop, TheSecondStreamShowsSmallPictures) {
  BcManager::SetDualStreamMode(true);
  Start(Codec(320, 180), true);
  loop_->AddViewer(1, 0);
  loop_->second_viewer = std::make_unique<VP8Viewer>();
  loop_->Run(150, 500);
  // This switch is global too, but the fixture doesn't reset it, so it goes off before the ASSERT
  // below can leave the test.
  BcManager::SetDualStreamMode(false);
  EXPECT_GT(loop_->second_frames, 60) << "every second picture";
  const Viewer& viewer = *loop_->second_viewer;
  // Drawn for the timestamp of the picture last shown, so that the same moment is compared even if
  // the stream skips pictures.
  const DrawnPicture sent = DrawnClip("pan", 320, 180).Draw(static_cast<int>(viewer.timestamp));
  DrawnPicture half(160, 90);
  for (int y = 0; y < 90; ++y) {
    for (int x = 0; x < 160; ++x) {
      // The top left of a 2x2 block in rows of 320, so four[320] is the pixel below. For x = 3, y
      // = 2 it starts at 1286 and its average goes to 323.
      const uint8_t* const four = &sent.plane[0][static_cast<size_t>(2 * y * 320 + 2 * x)];
      half.plane[0][static_cast<size_t>(y * 160 + x)] =
          static_cast<uint8_t>((four[0] + four[1] + four[320] + four[321]) / 4);
    }
  }
  ASSERT_EQ(viewer.shown.width, 160);
  EXPECT_GT(LumaPsnr(viewer.shown, half), 28);
}

// Nobody reports how much it is there, so the encoder has to know how many pictures come.
TEST_F(VP8Loop, PlainPacketsKeepToTheRateHoweverManyPicturesComeASecond) {
  constexpr int kKbps = 150, kSeconds = 5;
  VideoCodec codec = Codec(320, 180);
  codec.start_bitrate = kKbps;
  codec.vp8.key_frame_interval = 10;
  for (const int camera_ms : {66, 33, 17}) {
    // Gives 15, 30 and 58 pictures a second.
    codec.max_frame_rate = static_cast<uint8_t>(1000 / camera_ms);
    Start(codec, false);
    // It begins as promised, gives half of that in the dark, and comes back.
    for (const int picture_ms : {camera_ms, 2 * camera_ms, camera_ms}) {
      loop_->interval_ms = picture_ms;
      loop_->Run(1000 / picture_ms, 1000);
      // The second before this lets the encoder adapt to the new interval and must not count. What
      // follows may be 135 to 165 kbit/s.
      loop_->bytes = 0;
      loop_->Run(kSeconds * 1000 / picture_ms, 1000);
      EXPECT_NEAR(static_cast<double>(loop_->bytes * 8) / 1000 / kSeconds, kKbps, kKbps / 10)
          << picture_ms << " of " << camera_ms;
    }
  }
}

TEST_F(VP8Loop, ACopiedDecoderGoesOnWithTheSamePictures) {
  Start(Codec(176, 100), false);  // not a multiple of 16
  VP8Viewer viewer;
  loop_->on_frame = [&](const EncodedImage& image, const CodecSpecificInfo*) {
    EXPECT_EQ(viewer.Decode(image), kVcmOk);
  };
  EXPECT_EQ(viewer.decoder->CloneDecoder(), nullptr) << "before the first key frame";
  loop_->Run(20, 400);
  // Copied between two runs, so both decoders get the very same frames from here on.
  Viewer copy(viewer.decoder->CloneDecoder());
  int frames = 0;
  loop_->on_frame = [&](const EncodedImage& image, const CodecSpecificInfo*) {
    EXPECT_EQ(copy.Decode(image), kVcmOk);
    EXPECT_EQ(viewer.Decode(image), kVcmOk);
    // Pictures are smoothed over time, which the copy begins anew.
    EXPECT_GT(LumaPsnr(copy.shown, viewer.shown), ++frames == 5 ? 55 : 45);
  };
  loop_->Run(5, 400);
  // The stricter 55 dB apply only to the fifth picture, so fewer pictures would skip that check
  // unnoticed.
  EXPECT_EQ(frames, 5);
}

TEST_F(VP8Loop, TheTopLayerMayBeThrownAway) {
  VideoCodec codec = Codec(176, 100);
  codec.vp8.temporal_layers = 3;
  Start(codec, false);
  TestDecoder all, lower;  // as they are before they are smoothed over time
  int thrown_away = 0, kept = 0;
  loop_->on_frame = [&](const EncodedImage& image, const CodecSpecificInfo* info) {
    const Vp8Frame frame(image.data.begin(), image.data.end());
    ASSERT_EQ(all.Decode(frame), VID_CODEC_OK);
    // The second decoder never gets these frames. If a kept one built on them, its digest would
    // differ from that of the decoder that gets all.
    if (info->vp8.temporal_index == 2) {
      ++thrown_away;
      return;
    }
    ++kept;
    ASSERT_EQ(lower.Decode(frame), VID_CODEC_OK);
    EXPECT_EQ(DigestOf(*lower.Shown()), DigestOf(*all.Shown())) << kept;
  };
  loop_->Run(80, 400);
  // About half of the 80 pictures belong to each side, and both counts are needed, as without
  // frames of either kind the comparison would prove nothing.
  EXPECT_GE(thrown_away, 35);
  EXPECT_GE(kept, 35);
}

}  // namespace
}  // namespace OrvanRTC
