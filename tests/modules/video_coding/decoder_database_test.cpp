// Which decoder serves which payload type, and its pictures' way out.
#include <gtest/gtest.h>

#include "modules/video_coding/main/receiving/decoder_database.h"
#include "modules/video_coding/main/timing/timing.h"
#include "tests/modules/video_coding/receiving/scripted_decoder.h"

namespace OrvanRTC {
namespace {

// Picks decoders by payload type and follows the decoded pictures out to their receiver. The
// fixture is itself that receiver: its constructor hangs it on callback_, the tests pass callback_
// to GetDecoder, and what comes back is noted in pictures_ and codecs_ for comparison. A codec has
// to be registered before a decoder can be had for it. The last test stands apart and checks the
// map that keeps frame data by timestamp.
class DecoderDatabase : public ::testing::Test, public VCMReceiveCallback {
 public:
  DecoderDatabase() { callback_.SetReceiveCallback(this); }
  int32_t FrameToRender(uint32_t uid, I420VideoFrame& frame) override {
    pictures_.push_back({uid, frame.RenderTimeMs()});
    return 0;
  }
  int32_t OnReferenceFrameDecoded(uint64_t) override { return 0; }
  void IncomingCodecChanged(const VideoCodec& codec) override { codecs_.push_back(codec.type); }

 protected:
  void Register(int32_t index) {
    VideoCodec codec;
    VideoCodingModule::GetCodec(index, &codec);
    EXPECT_TRUE(database_.RegisterReceiveCodec(codec, 1, false));
  }

  // Members are destroyed in reverse order: database_ goes first, while the external decoder and
  // the callback still exist, and clock_ goes last because timing_ and callback_ hold its address.
  SettableClock clock_{1000};
  VCMTiming timing_{&clock_, 0, 1};
  VCMDecodedFrameCallback callback_{&timing_, &clock_};
  std::vector<std::pair<uint32_t, int64_t>> pictures_;
  std::vector<VideoCodecType> codecs_;  // as they were told
  ScriptedDecoder external_;  // outlives the database
  VCMDecoderDatabase database_{0};
};

TEST_F(DecoderDatabase, ChangesWithThePayloadType) {
  EXPECT_EQ(database_.GetDecoder(0, &callback_), nullptr);
  EXPECT_EQ(database_.GetDecoder(100, &callback_), nullptr);
  EXPECT_FALSE(database_.HasReceiveCodecs());
  Register(0);
  Register(1);
  EXPECT_EQ(database_.ReceiveCodecType(), kVideoCodecUnknown);
  VCMGenericDecoder* const vp8 = database_.GetDecoder(100, &callback_);
  ASSERT_NE(vp8, nullptr);
  EXPECT_EQ(database_.GetDecoder(100, &callback_), vp8);
  // Payload type 0 keeps the decoder in use; at the top of the test, with none in use, it gave
  // null.
  EXPECT_EQ(database_.GetDecoder(0, &callback_), vp8);
  EXPECT_EQ(database_.ReceiveCodecType(), kVideoCodecVP8);
  ASSERT_NE(database_.GetDecoder(127, &callback_), nullptr);
  VideoCodec codec;
  ASSERT_TRUE(database_.ReceiveCodec(&codec));
  EXPECT_EQ(codec.type, kVideoCodecH264);
  // Three calls returned the VP8 decoder, yet it is told once: a report comes with a change of
  // codec, not with a call.
  EXPECT_EQ(codecs_, (std::vector{kVideoCodecVP8, kVideoCodecH264}));
  EXPECT_EQ(database_.GetDecoder(99, &callback_), nullptr);
  EXPECT_FALSE(database_.ReceiveCodec(&codec)) << "an unknown payload type ends the decoder";

  VideoCodec unterminated;
  // No terminating zero is left in the name, so code that reads it has to stop at the end of the
  // array.
  std::fill(std::begin(unterminated.payload_name), std::end(unterminated.payload_name), 'x');
  EXPECT_TRUE(database_.RegisterReceiveCodec(unterminated, 1, false));
  EXPECT_FALSE(database_.RegisterReceiveCodec(unterminated, -1, false));
  unterminated.type = kVideoCodecUnknown;
  unterminated.payload_type = 100;
  // A refused registration is not without effect: it still takes away the VP8 codec registered
  // under 100.
  EXPECT_FALSE(database_.RegisterReceiveCodec(unterminated, 1, false));
  EXPECT_EQ(database_.GetDecoder(100, &callback_), nullptr) << "its former codec is gone";
}

TEST_F(DecoderDatabase, LeavesExternalDecodersToTheirOwner) {
  Register(0);
  database_.RegisterExternalDecoder(&external_, 100, false);
  EXPECT_TRUE(database_.SupportsRenderScheduling()) << "no decoder yet";
  // A failed initialisation yields null but is not remembered; the next call tries again and
  // succeeds.
  external_.init_result = -1;
  EXPECT_EQ(database_.GetDecoder(100, &callback_), nullptr);
  external_.init_result = 0;
  ASSERT_NE(database_.GetDecoder(100, &callback_), nullptr);
  EXPECT_FALSE(database_.SupportsRenderScheduling());

  const std::unique_ptr<VCMGenericDecoder> copy = database_.CreateDecoderCopy();
  ASSERT_NE(copy, nullptr);
  // Counting starts anew here, so the 1 below comes from the deregistration alone, made while the
  // copy still exists.
  external_.releases = 0;
  EXPECT_FALSE(database_.DeregisterExternalDecoder(127));
  EXPECT_TRUE(database_.DeregisterExternalDecoder(100));
  EXPECT_EQ(external_.releases, 1);
  EXPECT_FALSE(database_.HasReceiveCodecs());
  database_.CopyDecoder(*copy);
  EXPECT_EQ(database_.CurrentDecoder(), nullptr) << "there is none to take the state over";
}

TEST_F(DecoderDatabase, PicturesComeOutAtTheirTime) {
  Register(0);
  database_.RegisterExternalDecoder(&external_, 100, true);
  VCMGenericDecoder* const decoder = database_.GetDecoder(100, &callback_);
  ASSERT_NE(decoder, nullptr);
  decoder->SetStreamId(5);
  EncodedImage image;
  // Timestamps run 3000, 6000, up to 15000, and the render time is 2000 more. Answer 0 comes for
  // the first and the fifth image, which gives the pictures at 5000 and 17000; the other answers
  // are passed back and show nothing.
  for (const int32_t answer : {0, -1, 1, 2, 0}) {
    image.timestamp += 3000;
    external_.answer = answer;
    EXPECT_EQ(decoder->Decode(image, false, nullptr, 2000 + image.timestamp, 1000), answer);
  }
  using Picture = std::pair<uint32_t, int64_t>;
  EXPECT_EQ(pictures_, (std::vector<Picture>{{5, 5000}, {5, 17000}}));
  // 6000 was the timestamp of the second image, whose decoding answered -1, so nothing may still
  // be kept under it.
  I420VideoFrame unknown;
  unknown.SetTimestamp(6000);
  EXPECT_EQ(callback_.Decoded(5, unknown), -1) << "no picture was expected of it";
}

TEST(TimestampMap, ForgetsTheOldestOf32) {
  VCMTimestampMap map;
  // The start lies 45000 below the wrap, so entry 15 has timestamp 0 and entries 16 to 31 have
  // small ones.
  constexpr uint32_t kStart = 0u - 15 * 3000;  // wraps in the middle
  for (uint32_t i = 0; i < 32; ++i) map.Add(kStart + 3000 * i, {.render_time_ms = i});
  EXPECT_FALSE(map.Pop(kStart));
  EXPECT_EQ(map.Pop(kStart + 3000)->render_time_ms, 1);
  EXPECT_EQ(map.Pop(kStart + 3000 * 31)->render_time_ms, 31) << "those before are skipped";
  EXPECT_FALSE(map.Pop(kStart + 3000 * 30));
}

}  // namespace
}  // namespace OrvanRTC
