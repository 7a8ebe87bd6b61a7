// Pictures of a call over a link that becomes narrow and opens again: encoder, packets, a queue as
// home lines have it, decoder and reports, all on a clock of the test's own.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <utility>

#include "common_video/video_packet.h"
#include "modules/video_coding/codecs/video_codecs.h"
#include "system_wrappers/tick_time.h"
#include "tests/modules/vbfec/receiving_end.h"
#include "tests/modules/video_coding/codecs/viewer.h"

namespace OrvanRTC {
namespace {

SettableClock test_clock;

class Link {
 public:
  // When the bytes have passed, or -1: what would wait for more than 300 ms is lost.
  double Pass(size_t bytes) {
    constexpr double kQueueMs = 300, kDelayMs = 20;
    const auto now_ms = static_cast<double>(test_clock.NowMs());
    free_ms_ = std::max(free_ms_, now_ms);
    if (free_ms_ - now_ms > kQueueMs) return -1;
    free_ms_ += static_cast<double>(8 * bytes) / kbps;
    passed_bytes += bytes;
    return free_ms_ + kDelayMs;
  }

  double kbps = 0;
  size_t passed_bytes = 0;

 private:
  double free_ms_ = 0;
};

class Call : public Viewer, public EncodedImageCallback, public CodecObserver {
 public:
  explicit Call(VideoCodecType type) : Viewer(CreateVideoDecoder(type), VideoCodec()), type_(type) {
    VideoCodec codec;
    codec.type = type;
    codec.width = width_ = 320;
    codec.height = height_ = 180;
    codec.max_frame_rate = 15;
    codec.max_bitrate = 600;
    codec.start_bitrate = 300;
    codec.max_quantiser = 56;
    EXPECT_EQ(encoder_->InitEncode(&codec, 1, 0), kVcmOk);
    encoder_->RegisterEncodeCompleteCallback(this);
    encoder_->RegisterCodecObserver(this);
    encoder_->AddStream(kUser, receiver_);
    end_->decoder->SetBandwidthScale(1);
    end_->on_frame = [this](const HandedOnFrame& frame) {
      EncodedImage image;
      image.data = frame.bytes;
      image.timestamp = frame.header.header.timestamp;
      image.complete_frame = true;
      CodecSpecificInfo info;
      info.h264 = frame.header.video.h264;
      return Decode(image, &info);
    };
  }
  ~Call() override { encoder_->Release(); }

  // Lengths in seconds.
  void Run(double kbps, int seconds) {
    link_.kbps = kbps;
    link_.passed_bytes = 0;
    longest_standstill_ms = 0;
    for (int64_t ms = 0; ms < 1000 * seconds; ++ms, test_clock.AdvanceMs(1)) {
      while (!under_way_.empty() && under_way_.begin()->first <= test_clock.NowMs()) {
        under_way_.extract(under_way_.begin()).mapped()();
      }
      end_->Work();
      if (ms % 66 == 0) Film();
    }
    used = static_cast<double>(8 * link_.passed_bytes) / kbps / 1000 / seconds;
  }

  int32_t Decoded(int32_t id, I420VideoFrame& frame) override {
    const int64_t now_ms = test_clock.NowMs();
    if (last_shown_ms_ > 0) {
      longest_standstill_ms = std::max(longest_standstill_ms, now_ms - last_shown_ms_);
    }
    last_shown_ms_ = now_ms;
    return Viewer::Decoded(id, frame);
  }

  void OnDecodingResult(bool key_frame, int32_t result) override {
    end_->manager->ReportDecodeResult(key_frame, result);
  }

  int64_t longest_standstill_ms = 0;
  double used = 0;  // share of the link

 private:
  static constexpr int32_t kUser = 7;

  void Film() {
    const DrawnPicture drawn = DrawnClip("pan", width_, height_).Draw(picture_++);
    const auto size = [&](int plane) { return static_cast<int>(drawn.plane[plane].size()); };
    frame_.AssignPlanes(size(0), drawn.plane[0].data(), size(1), drawn.plane[1].data(), size(2),
                        drawn.plane[2].data(), width_, height_, width_, drawn.ChromaWidth(),
                        drawn.ChromaWidth());
    frame_.SetTimestamp(static_cast<uint32_t>(90 * test_clock.NowMs()));
    encoder_->Encode(frame_, nullptr, {kDeltaFrame});
  }

  int32_t Encoded(const EncodedImage& image, const CodecSpecificInfo*, const FragmentationHeader*,
                  int32_t number, int32_t) override {
    const int level = BcManager::GetInstance()->GetFecRatioLevel();
    const int count =
        packer_.Encode(image.data, image.timestamp, static_cast<uint32_t>(number), level);
    for (Bytes& packet : Packets(packer_, count)) {
      packet[1] = (packet[1] & 0x80) | (type_ == kVideoCodecVP8 ? 36 : 40);
      const double at_ms = link_.Pass(packet.size());
      const bool first = image.frame_type == kKeyFrame;
      if (at_ms < 0) continue;
      under_way_.emplace(at_ms, [this, packet, first] { end_->decoder->Decode(packet, first); });
    }
    return 0;
  }
  void OnSendBitrate(int32_t) override {}
  int32_t onRequestVideoFrameResize(int32_t width, int32_t height) override {
    width_ = width;
    height_ = height;
    return 0;
  }
  void OnTestInputRestart() override {}
  void OnFrameDecoded(uint32_t, bool, int32_t) override {}

  const VideoCodecType type_;
  const std::unique_ptr<VideoEncoder> encoder_ = CreateVideoEncoder(type_);
  const std::shared_ptr<BcManager> receiver_ =
      std::make_shared<BcManager>(BcManager(&test_clock), kUser);
  const std::shared_ptr<ReceivingEnd> end_ = ReceivingEnd::Create(kUser, &test_clock);
  Link link_;
  FecRtpEncoder packer_;
  std::multimap<double, std::function<void()>> under_way_;  // by time of arrival
  MessageOutlet outlet_{[this](int32_t, std::span<const uint8_t> message) {
    under_way_.emplace(test_clock.NowMs() + 20,
                       [this, copy = Bytes(message.begin(), message.end())] {
                         receiver_->OnReceivedBackChannelData(copy);
                       });
  }};
  I420VideoFrame frame_;
  int width_ = 0, height_ = 0;
  int picture_ = 0;
  int64_t last_shown_ms_ = 0;
};

class NarrowLink : public testing::TestWithParam<VideoCodecType> {
 protected:
  NarrowLink() {
    test_clock.SetMs(100000);
    TickTime::SetSource([] { return test_clock.NowMs(); });
    CustomCodecModeFlag = true;
  }
  ~NarrowLink() override {
    CustomCodecModeFlag = false;
    TickTime::SetSource(nullptr);
  }
};

TEST_P(NarrowLink, PicturesGoOnAndComeBack) {
  Call call(GetParam());
  call.Run(1000, 10);
  for (const double kbps : {100, 400, 80}) {
    call.Run(kbps, 15);
    EXPECT_LT(call.longest_standstill_ms, 1000) << kbps;
    call.Run(kbps, 10);
    EXPECT_GT(call.used, 0.6) << kbps;
  }
}

INSTANTIATE_TEST_SUITE_P(Codecs, NarrowLink, testing::Values(kVideoCodecH264, kVideoCodecVP8),
                         [](const auto& codec) {
                           return codec.param == kVideoCodecVP8 ? "VP8" : "H264";
                         });

}  // namespace
}  // namespace OrvanRTC
