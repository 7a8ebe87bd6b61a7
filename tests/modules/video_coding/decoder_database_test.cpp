// Which decoder serves which payload type, and its pictures' way out.
#include <gtest/gtest.h>

#include "modules/video_coding/main/receiving/decoder_database.h"
#include "modules/video_coding/main/timing/timing.h"

namespace OrvanRTC {
namespace {

// Gives back pictures without content, or the answer that it is told.
class ScriptedDecoder final : public VideoDecoder {
 public:
  explicit ScriptedDecoder(int* released = nullptr) : released_(released) {}
  int32_t InitDecode(const VideoCodec*, int32_t) override { return init_result; }
  int32_t Decode(const EncodedImage& image, bool, const FragmentationHeader*,
                 const CodecSpecificInfo*, int64_t) override {
    if (answer != 0) return answer;
    I420VideoFrame frame;
    frame.SetTimestamp(image.timestamp);
    return callback_->Decoded(5, frame);
  }
  int32_t RegisterDecodeCompleteCallback(DecodeCompleteCallback* callback) override {
    callback_ = callback;
    return 0;
  }
  int32_t Release() override {
    if (released_) ++*released_;
    return 0;
  }
  int32_t Reset() override { return 0; }
  int32_t SetCodecConfigParameters(const uint8_t*, int32_t) override { return 0; }
  std::unique_ptr<VideoDecoder> CloneDecoder() override {
    return std::make_unique<ScriptedDecoder>(released_);
  }
  void SetStreamId(int32_t) override {}
  void SetPendingDecoderSetting(const std::shared_ptr<BcManager>&) override {}
  void NotifyDecoder() override {}
  int32_t TakeDecodeTime() override { return 0; }

  int32_t init_result = 0;
  int32_t answer = 0;

 private:
  DecodeCompleteCallback* callback_ = nullptr;
  int* const released_;
};

class DecoderDatabase : public ::testing::Test, public VCMReceiveCallback {
 public:
  DecoderDatabase() { callback_.SetReceiveCallback(this); }
  int32_t FrameToRender(uint32_t uid, I420VideoFrame& frame) override {
    pictures_.push_back({uid, frame.RenderTimeMs()});
    return 0;
  }
  int32_t OnReferenceFrameDecoded(uint64_t) override { return 0; }

 protected:
  void Register(int32_t index) {
    VideoCodec codec;
    VideoCodingModule::GetCodec(index, &codec);
    EXPECT_TRUE(database_.RegisterReceiveCodec(codec, 1, false));
  }

  SettableClock clock_{1000};
  VCMTiming timing_{&clock_, 0, 1};
  VCMDecodedFrameCallback callback_{&timing_, &clock_};
  std::vector<std::pair<uint32_t, int64_t>> pictures_;
  int released_ = 0;
  ScriptedDecoder external_{&released_};  // outlives the database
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
  EXPECT_EQ(database_.GetDecoder(0, &callback_), vp8);
  EXPECT_EQ(database_.ReceiveCodecType(), kVideoCodecVP8);
  ASSERT_NE(database_.GetDecoder(127, &callback_), nullptr);
  VideoCodec codec;
  ASSERT_TRUE(database_.ReceiveCodec(&codec));
  EXPECT_EQ(codec.type, kVideoCodecH264);
  EXPECT_EQ(database_.GetDecoder(99, &callback_), nullptr);
  EXPECT_FALSE(database_.ReceiveCodec(&codec)) << "an unknown payload type ends the decoder";

  VideoCodec unterminated;
  std::fill(std::begin(unterminated.payload_name), std::end(unterminated.payload_name), 'x');
  EXPECT_TRUE(database_.RegisterReceiveCodec(unterminated, 1, false));
  EXPECT_FALSE(database_.RegisterReceiveCodec(unterminated, -1, false));
  unterminated.type = kVideoCodecUnknown;
  unterminated.payload_type = 100;
  EXPECT_FALSE(database_.RegisterReceiveCodec(unterminated, 1, false));
  EXPECT_EQ(database_.GetDecoder(100, &callback_), nullptr) << "its former codec is gone";
}

TEST_F(DecoderDatabase, LeavesExternalDecodersToTheirOwner) {
  Register(0);
  database_.RegisterExternalDecoder(&external_, 100, false);
  EXPECT_TRUE(database_.SupportsRenderScheduling()) << "no decoder yet";
  external_.init_result = -1;
  EXPECT_EQ(database_.GetDecoder(100, &callback_), nullptr);
  external_.init_result = 0;
  ASSERT_NE(database_.GetDecoder(100, &callback_), nullptr);
  EXPECT_FALSE(database_.SupportsRenderScheduling());

  const std::unique_ptr<VCMGenericDecoder> copy = database_.CreateDecoderCopy();
  ASSERT_NE(copy, nullptr);
  released_ = 0;
  EXPECT_FALSE(database_.DeregisterExternalDecoder(127));
  EXPECT_TRUE(database_.DeregisterExternalDecoder(100));
  EXPECT_EQ(released_, 1);
  EXPECT_FALSE(database_.HasReceiveCodecs());
  database_.CopyDecoder(*copy);
  EXPECT_EQ(database_.CurrentDecoder(), nullptr) << "there is none to take the state over";
}

TEST_F(DecoderDatabase, PicturesComeOutAtTheirTime) {
  Register(0);
  database_.RegisterExternalDecoder(&external_, 100, true);
  VCMGenericDecoder* const decoder = database_.GetDecoder(100, &callback_);
  ASSERT_NE(decoder, nullptr);
  EncodedImage image;
  for (const int32_t answer : {0, -1, 1, 2, 0}) {
    image.timestamp += 3000;
    external_.answer = answer;
    EXPECT_EQ(decoder->Decode(image, false, nullptr, 2000 + image.timestamp, 1000), answer);
  }
  using Picture = std::pair<uint32_t, int64_t>;
  EXPECT_EQ(pictures_, (std::vector<Picture>{{5, 5000}, {5, 17000}}));
  I420VideoFrame unknown;
  unknown.SetTimestamp(6000);
  EXPECT_EQ(callback_.Decoded(5, unknown), -1) << "no picture was expected of it";
}

TEST(TimestampMap, ForgetsTheOldestOf32) {
  VCMTimestampMap map;
  constexpr uint32_t kStart = 0u - 15 * 3000;  // wraps in the middle
  for (uint32_t i = 0; i < 32; ++i) map.Add(kStart + 3000 * i, {.render_time_ms = i});
  EXPECT_FALSE(map.Pop(kStart));
  EXPECT_EQ(map.Pop(kStart + 3000)->render_time_ms, 1);
  EXPECT_EQ(map.Pop(kStart + 3000 * 31)->render_time_ms, 31) << "those before are skipped";
  EXPECT_FALSE(map.Pop(kStart + 3000 * 30));
}

}  // namespace
}  // namespace OrvanRTC
