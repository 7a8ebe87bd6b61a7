// The H.264 decoder on streams of the engine's own encoder, whole and with gaps.
#include "modules/video_coding/codecs/avcodec/decoder/av_decoder.h"

#include <gtest/gtest.h>

#include <random>
#include <span>
#include <vector>

#include "tests/modules/video_coding/codecs/avcodec/handmade_units.h"
#include "tests/modules/video_coding/codecs/viewer.h"
#include "tools/h264_judge/trial.h"

namespace OrvanRTC {
namespace {

using Bytes = std::vector<uint8_t>;

class H264Viewer : public Viewer {
 public:
  H264Viewer() : Viewer(std::make_unique<AVDecoder>(), VideoCodec()) {}

  int32_t Decode(std::span<const uint8_t> unit, int number, bool complete = true) {
    EncodedImage image;
    image.data = unit;
    image.complete_frame = complete;
    image.timestamp = 90 * static_cast<uint32_t>(number);
    CodecSpecificInfo info;
    info.h264.frameNumber = static_cast<uint32_t>(number);
    return Viewer::Decode(image, &info);
  }
};

h264enc_t* OpenEncoder(int usage, int width, int height) {
  H264Trial trial;
  trial.usage = usage;
  trial.width = width;
  trial.height = height;
  trial.bitrate = 300;
  return OpenForTrial(trial);
}

std::span<const uint8_t> Encode(h264enc_t* encoder, const DrawnPicture& picture) {
  PassTime(70);
  const uint8_t* data = nullptr;
  const int size = h264enc_encode(encoder, ImageOf(picture), &data);
  return {data, static_cast<size_t>(std::max(size, 0))};
}

// Every picture comes out at once and as the encoder holds it; one that was lost costs no other,
// unless it was the key picture, which all up to the next one need.
TEST(H264Decoder, ShowsABroadcastWithoutTheLostPictures) {
  constexpr int kWidth = 178, kHeight = 98;  // cropped in both directions
  const DrawnClip clip("pan", kWidth, kHeight);
  h264enc_t* const encoder = OpenEncoder(kH264UsageBroadcast, kWidth, kHeight);
  H264Viewer viewer;
  std::mt19937 random(5);
  bool any_key = false;
  for (int i = 0; i < 600; ++i) {
    const std::span<const uint8_t> unit = Encode(encoder, clip.Draw(i % 50));
    ASSERT_FALSE(unit.empty());
    const bool lost = i >= 40 && random() % 10 < 3;
    if (i % 12 == 0) any_key = !lost;
    if (lost) continue;
    ASSERT_EQ(viewer.Decode(unit, i), any_key ? kVcmOk : kVcmError) << i;
    if (!any_key) continue;
    EXPECT_TRUE(viewer.shown == Reconstruction(*encoder)) << i;
    EXPECT_EQ(viewer.timestamp, 90u * i);
  }
  h264enc_close(encoder);
}

// Half of the references are lost. What is shown is whole, and the sender, who hears of it, gets
// most pictures across without a key picture.
TEST(H264Decoder, ShowsNoPictureWhoseReferencesAreMissing) {
  const DrawnClip clip("pan", 176, 96);
  h264enc_t* const encoder = OpenEncoder(kH264UsageCall, 176, 96);
  h264enc_control(encoder, kH264SetSyncInterval, 6, nullptr);
  H264Viewer viewer;
  std::mt19937 random(3);
  std::vector<int> good;
  int arrived = 0, shown = 0;
  for (int i = 0; i < 1500; ++i) {
    if (i % 4 == 0 && !good.empty()) {
      int report[65] = {static_cast<int>(good.size())};
      for (size_t k = 0; k < good.size(); ++k) {
        report[1 + k] = good[k];
        report[33 + k] = 1;
      }
      h264enc_control(encoder, kH264Acknowledge, 0, report);
      good.clear();
    }
    const std::span<const uint8_t> unit = Encode(encoder, clip.Draw(i % 100));
    ASSERT_FALSE(unit.empty());
    if (random() % 4 == 0 && i > 0) continue;
    ++arrived;
    const int number = h264enc_query(encoder, kH264QueryFrame);
    if (viewer.Decode(unit, number) != kVcmOk) {
      EXPECT_EQ(viewer.shown.width, 0);
      continue;
    }
    ASSERT_TRUE(viewer.shown == Reconstruction(*encoder)) << i;
    ++shown;
    good.push_back(number);
  }
  h264enc_close(encoder);
  EXPECT_GT(shown, 0.5 * arrived) << arrived;
}

// A picture that arrived but did not decode is no better than a lost one, nor is one that a new
// decoder has never seen.
TEST(H264Decoder, WaitsForAnIntraPictureAfterDamageAndReset) {
  const DrawnClip clip("pan", 176, 96);
  h264enc_t* const encoder = OpenEncoder(kH264UsageExtraStream, 176, 96);
  H264Viewer viewer;
  for (int i = 0; i < 16; ++i) {
    const bool intra = i == 0 || i == 6 || i == 12;
    if (intra) h264enc_control(encoder, kH264RequestKeyFrame, 0, nullptr);
    std::span<const uint8_t> unit = Encode(encoder, clip.Draw(i));
    const bool waits = (i >= 3 && i < 6) || (i >= 9 && i < 12);
    if (i == 3) unit = unit.first(unit.size() / 2);
    if (i == 9) viewer.decoder->Reset();
    EXPECT_EQ(viewer.Decode(unit, i), waits ? kVcmError : kVcmOk) << i;
    EXPECT_EQ(viewer.reports.back(),
              waits ? Viewer::Report(false, kVcmError) : Viewer::Report(intra, kVcmOk))
        << i;
  }
  h264enc_close(encoder);

  const Bytes unit = {0, 0, 1, 9, 1};
  viewer.reports.clear();
  EXPECT_EQ(viewer.Decode({}, 1), kVcmParameterError);
  EXPECT_EQ(viewer.Decode(unit, 1, false), kVcmParameterError);
  EXPECT_EQ(viewer.Decode(unit, 1), kVcmError);  // without a picture
  viewer.decoder->Release();
  EXPECT_EQ(viewer.Decode(unit, 1), kVcmUninitialized);
  EXPECT_EQ(viewer.decoder->Reset(), kVcmUninitialized);
  EXPECT_EQ(viewer.reports, (std::vector<Viewer::Report>{{false, kVcmParameterError},
                                                         {false, kVcmParameterError},
                                                         {false, kVcmError},
                                                         {false, kVcmUninitialized}}));
}

// One macroblock of plain samples in each format; grey ones come out in the format of the others.
TEST(H264Decoder, ShowsOnlyTheFormatOfItsFrames) {
  const struct {
    int chroma_format;
    int bit_depth;
    int samples;
    int64_t macroblocks;  // in a row
    Bytes u;              // empty: not shown
  } kCases[] = {{1, 8, 384, 1, Bytes(64, 100)},
                {0, 8, 256, 1, Bytes(64, 128)},
                {2, 8, 512, 1, {}},
                {3, 8, 768, 1, {}},
                {1, 10, 384, 1, {}},
                {1, 8, 384, 65536, {}}};
  for (const auto& c : kCases) {
    handmade::Bits sps, slice;
    sps.Fixed(c.chroma_format == 3 ? 244 : 122, 8).Fixed(0, 8).Fixed(51, 8).Code(0);
    sps.Code(c.chroma_format);
    if (c.chroma_format == 3) sps.Fixed(0, 1);
    sps.Code(c.bit_depth - 8).Code(c.bit_depth - 8).Fixed(0, 2);
    sps.Code(0).Code(2).Code(1).Fixed(0, 1).Code(c.macroblocks - 1).Code(c.macroblocks - 1);
    sps.Fixed(0b1100, 4);
    slice.Code(0).Code(7).Code(0).Fixed(0, 4).Code(0).Fixed(0, 2).Code(0);
    slice.Code(25).AlignWithZeros();
    for (int i = 0; i < c.samples; ++i) slice.Fixed(100 << (c.bit_depth - 8), c.bit_depth);
    H264Viewer viewer;
    const handmade::Unit unit = handmade::operator+(
        handmade::operator+(sps.InUnit(0x67), handmade::Pps()), slice.InUnit(0x65));
    EXPECT_EQ(viewer.Decode(unit, 1), c.u.empty() ? kVcmError : kVcmOk) << c.chroma_format;
    EXPECT_EQ(viewer.shown.plane[1], c.u) << c.chroma_format;
  }
}

}  // namespace
}  // namespace OrvanRTC
