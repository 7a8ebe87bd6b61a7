/*
 * Feeds prepared VP8 streams to the decoder wrapper and checks its status codes, the pictures it
 * shows and what it reports back. Frames are packed by VP8Viewer::Image and passed to the viewer's
 * Decode, after which the tests read what the viewer has collected. Where a stream brings no
 * expected samples, a plain TestDecoder gets the same frames in step and serves as the yardstick.
 * The codec mode is a process-wide flag, set before a viewer is built and cleared by the fixture.
 */
#include "modules/video_coding/codecs/vp8/decoder/vp8_decoder_impl.h"

#include <gtest/gtest.h>

#include <span>
#include <string>
#include <vector>

#include "tests/modules/video_coding/codecs/viewer.h"
#include "tests/vp8/vp8_streams.h"

namespace OrvanRTC {
namespace {

class VP8Viewer : public Viewer {
 public:
  explicit VP8Viewer(const VideoCodec& settings = {})
      : Viewer(std::make_unique<VP8DecoderImpl>(), settings) {}

  static EncodedImage Image(std::span<const uint8_t> data, bool key_frame, bool complete = true) {
    EncodedImage image;
    image.data = data;
    image.frame_type = key_frame ? kKeyFrame : kDeltaFrame;
    image.complete_frame = complete;
    image.timestamp = 9000;
    return image;
  }
};

class VP8DecoderImplTest : public testing::Test {
 protected:
  // Runs also when a failed assertion leaves a test early, so custom mode can't leak into the next
  // test.
  ~VP8DecoderImplTest() override { CustomCodecModeFlag = false; }
};

TEST_F(VP8DecoderImplTest, CustomModeShowsFramesWhoseReferencesAreThere) {
  CustomCodecModeFlag = true;
  VP8Viewer viewer;
  const std::vector<HandMadeFrame>& frames = HandMadeFrames();
  // A delta frame before the first key frame has nothing to refer to. Its failure leaves one
  // report, which is the extra one in the count at the end.
  const Vp8Frame second = FromHex(frames[1].hex);
  EXPECT_EQ(viewer.Decode(VP8Viewer::Image(second, false)), kVcmReferencesNotInitialized);
  EXPECT_NE(viewer.reports.back().second, kVcmOk);
  for (size_t i = 0; i < frames.size(); ++i) {
    const bool good = frames[i].result == VID_CODEC_OK, key_frame = i == 0;
    const Vp8Frame data = FromHex(frames[i].hex);
    // Whole frames of this mode come without a type.
    EXPECT_EQ(viewer.Decode(VP8Viewer::Image(data, false)), good ? kVcmOk : kVcmError) << i;
    EXPECT_EQ(viewer.reports.back(), good ? Viewer::Report(key_frame, 0) : Viewer::Report(0, -1));
    // A refused frame must leave no picture in the viewer, not even that of the frame before it.
    EXPECT_EQ(viewer.shown.width > 0, good) << i;
    if (!good) continue;
    EXPECT_EQ(viewer.frame_kind, key_frame ? 1 : 2);
    EXPECT_EQ(viewer.shown.plane[0][0], frames[i].y);
    EXPECT_EQ(viewer.shown.plane[1].back(), frames[i].u);
    EXPECT_EQ(viewer.shown.plane[2].back(), frames[i].v);
  }
  EXPECT_EQ(viewer.reports.size(), frames.size() + 1);
}

TEST_F(VP8DecoderImplTest, StandardModeShowsEveryPictureAndBeginsAnewAfterReset) {
  for (const NoiseStream& stream : NoiseStreams()) {
    VP8Viewer viewer, reference;
    TestDecoder plain;
    const std::vector<Vp8Frame> frames = stream.Bytes();
    for (size_t i = 0; i < frames.size(); ++i) {
      const bool key_frame = i == 0 || stream.frames[i].key_frame;
      ASSERT_EQ(plain.Decode(frames[i]), VID_CODEC_OK);
      const vid_image_t* const expected = plain.Output();
      EXPECT_EQ(viewer.Decode(VP8Viewer::Image(frames[i], key_frame)),
                expected ? kVcmOk : kVcmNoOutput);
      // Both decoders agree here that there is nothing to show, so there are no samples to
      // compare.
      if (!expected) continue;
      DigestOfSamples digest;
      for (int plane = 0; plane < 3; ++plane) {
        const int width = plane == 0 ? viewer.shown.width : viewer.shown.ChromaWidth();
        const int height = plane == 0 ? viewer.shown.height : viewer.shown.ChromaHeight();
        digest.Add(viewer.shown.plane[plane].data(), width, width, height);
      }
      EXPECT_EQ(digest.Value(), DigestOf(*expected)) << i;
      EXPECT_EQ(viewer.frame_kind, key_frame ? 1 : 2);
      EXPECT_EQ(viewer.timestamp, 9000u);
    }
    EXPECT_TRUE(viewer.reports.empty());

    EXPECT_EQ(viewer.decoder->Reset(), kVcmOk);
    // Reset drops the references, so a delta frame is refused until a key frame has come. After
    // Release even Reset fails.
    EXPECT_EQ(viewer.Decode(VP8Viewer::Image(frames[1], false)), kVcmError);
    EXPECT_EQ(viewer.Decode(VP8Viewer::Image(frames[0], true)), kVcmOk);
    EXPECT_EQ(viewer.Decode(VP8Viewer::Image({}, false)), kVcmNoOutput);
    viewer.decoder->Release();
    EXPECT_EQ(viewer.Decode(VP8Viewer::Image(frames[0], true)), kVcmUninitialized);
    EXPECT_EQ(viewer.decoder->Reset(), kVcmUninitialized);
  }
}

// After a loss the pictures may be wrong for 30 frames, then a key frame has to come.
TEST_F(VP8DecoderImplTest, WrongPicturesAreShownForTwoSecondsOnly) {
  // The first wrong picture counts too. K and 30 cut-off frames make 31; K, D, D and 30 from M on
  // make 33; a cut-off first key frame is itself one of the 30. In the third row the whole K in
  // the middle ends the count, so the string is played to its end.
  constexpr struct {
    const char* frames;  // K, D: whole; k, d: cut off; M: whole, but frames are missing before it
    int shown;           // before the first failure
  } kCases[] = {{"Kdddddddddddddddddddddddddddddddddddd", 31},
                {"KDDMDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDD", 33},
                {"KdDDDDDDDDDDDDDDDKDDDDDDDDDDDDDDDDDDD", 37},
                {"kDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDD", 30}};
  const NoiseStream& stream = NoiseStreams()[1];
  const std::vector<Vp8Frame> frames = stream.Bytes();
  for (const auto& c : kCases) {
    VP8Viewer viewer;
    int shown = 0;
    for (const char kind : std::string(c.frames)) {
      const bool key_frame = kind == 'K' || kind == 'k';
      // Capital letters come before small ones in ASCII, so this is true for whole frames only.
      const EncodedImage image = VP8Viewer::Image(frames[key_frame ? 0 : 1], key_frame, kind < 'a');
      if (viewer.Decode(image, nullptr, kind == 'M') != kVcmOk) break;
      ++shown;
    }
    EXPECT_EQ(shown, c.shown) << c.frames;
    // Without a failure no key frame was asked for, so there is nothing more to see in this row.
    if (shown == 37) continue;
    // The key frame was asked for; the next pictures are shown until it comes.
    EXPECT_EQ(viewer.Decode(VP8Viewer::Image(frames[1], false)), kVcmOk);
  }
}

TEST_F(VP8DecoderImplTest, FeedbackTellsWhichReferencesStand) {
  VideoCodec settings;
  settings.vp8.feedback_mode = true;
  VP8Viewer viewer(settings);
  TestDecoder plain;
  CodecSpecificInfo info;
  std::vector<uint64_t> references, all;
  const std::vector<Vp8Frame> frames = NoiseStreams()[0].Bytes();
  for (size_t i = 0; i < frames.size(); ++i) {
    // Ids start at 100 so that a frame's index can't pass for its id.
    info.vp8.picture_id = static_cast<int16_t>(100 + i);
    plain.Decode(frames[i]);
    const vp8_common& common = plain.Common();
    all.push_back(100 + i);
    // A picture counts as a reference when it renews GOLDEN or ALTREF; the plain decoder has just
    // decoded the same frame, so its flags tell.
    if (common.refresh_golden_frame || common.refresh_alt_ref_frame) references.push_back(100 + i);
    EXPECT_EQ(viewer.Decode(VP8Viewer::Image(frames[i], i == 0), &info), kVcmOk);
  }
  EXPECT_EQ(viewer.frames, all);
  EXPECT_EQ(viewer.references, references);
  // Keeps the comparison meaningful: some pictures must be missing from the list of references.
  EXPECT_LT(references.size(), all.size());
  // With feedback on, a cut-off key frame is an error, whereas the test above has it shown.
  EXPECT_EQ(viewer.Decode(VP8Viewer::Image(frames[0], true, false), &info), kVcmError);
}

}  // namespace
}  // namespace OrvanRTC
