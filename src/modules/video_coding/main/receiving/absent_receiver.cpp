// Takes the place of the receiving half until it stands: whole frames of the custom codec mode are
// decoded at once, packets of the standard mode find no taker.
#include <atomic>
#include <condition_variable>
#include <mutex>

#include "common_video/video_stats.h"
#include "modules/video_coding/codecs/video_codecs.h"
#include "modules/video_coding/main/receiving/video_receiver.h"

#include "common/host_object.h"

namespace OrvanRTC {

class VideoReceiver::Impl final : public DecodeCompleteCallback {
 public:
  Impl(int32_t id, const Clock* clock) : id_(id), clock_(clock) {}

  int32_t DecodeFrame(std::span<const uint8_t> payload, const ReceivedRtpHeader& header) {
    std::lock_guard guard(decoder_lock_);
    const VideoCodecType type =
        header.video.codec == kRtpVideoVP8 ? kVideoCodecVP8 : kVideoCodecH264;
    if (!decoder_ || type != type_) {
      decoder_ = CreateVideoDecoder(type);
      type_ = type;
      VideoCodec settings;
      VideoCodingModule::GetCodecByType(type, &settings);
      decoder_->InitDecode(&settings, 1);
      decoder_->RegisterDecodeCompleteCallback(this);
      decoder_->SetStreamId(id_);
    }
    if (manager_) decoder_->SetPendingDecoderSetting(manager_);
    VideoStatsCountDecoderInput(static_cast<uint32_t>(id_));
    EncodedImage image;
    image.timestamp = header.header.timestamp;
    image.data = payload;
    image.complete_frame = true;
    const int32_t result = decoder_->Decode(image, false, nullptr, nullptr, clock_->NowMs());
    observer_.Tell([&](CodecObserver& observer) {
      observer.OnFrameDecoded(static_cast<uint32_t>(id_), result == 0, 0);
    });
    return 0;
  }

  int32_t Decoded(int32_t, I420VideoFrame& frame) override {
    frame.SetRenderTimeMs(clock_->NowMs());
    return receiver_.Call(0, [&](VCMReceiveCallback& receiver) {
      return receiver.FrameToRender(static_cast<uint32_t>(id_), frame);
    });
  }
  int32_t OnReferenceFrameDecoded(uint64_t) override { return 0; }
  int32_t OnFrameDecoded(uint64_t) override { return 0; }

  int32_t WaitForNothing(uint16_t max_wait_ms) {
    std::unique_lock guard(lock_);
    wake_.wait_for(guard, std::chrono::milliseconds(max_wait_ms), [this] { return ends_; });
    return kVcmFrameNotReady;
  }

  const int32_t id_;
  const Clock* const clock_;
  HostObject<VCMReceiveCallback> receiver_;
  HostObject<CodecObserver> observer_;
  std::mutex decoder_lock_;
  std::unique_ptr<VideoDecoder> decoder_;
  VideoCodecType type_ = kVideoCodecUnknown;
  std::shared_ptr<BcManager> manager_;
  std::mutex lock_;
  std::condition_variable wake_;
  bool ends_ = false;
};

VideoReceiver::VideoReceiver(int32_t id, const Clock* clock)
    : impl_(std::make_unique<Impl>(id, clock)) {}
VideoReceiver::~VideoReceiver() = default;

int32_t VideoReceiver::InitializeReceiver() { return 0; }
int32_t VideoReceiver::RegisterReceiveCodec(const VideoCodec*, int32_t, bool) { return 0; }
int32_t VideoReceiver::RegisterExternalDecoder(VideoDecoder*, uint8_t, bool) { return -1; }
int32_t VideoReceiver::RegisterReceiveCallback(VCMReceiveCallback* callback) {
  impl_->receiver_.Set(callback);
  return 0;
}
int32_t VideoReceiver::RegisterReceiveStatisticsCallback(VCMReceiveStatisticsCallback*) {
  return 0;
}
int32_t VideoReceiver::RegisterDecoderTimingCallback(VCMDecoderTimingCallback*) { return 0; }
int32_t VideoReceiver::RegisterFrameTypeCallback(VCMFrameTypeCallback*) { return 0; }
int32_t VideoReceiver::RegisterPacketRequestCallback(VCMPacketRequestCallback*) { return 0; }
int32_t VideoReceiver::RegisterRenderBufferSizeCallback(VCMRenderBufferSizeCallback*) { return 0; }
void VideoReceiver::RegisterCodecObserver(CodecObserver* observer) {
  impl_->observer_.Set(observer);
}
void VideoReceiver::RegisterEncodedDataObserver(EncodedDataObserver*) {}
int32_t VideoReceiver::IncomingPacket(std::span<const uint8_t> payload,
                                      const ReceivedRtpHeader& header) {
  return CustomCodecModeFlag ? impl_->DecodeFrame(payload, header) : 0;
}
int32_t VideoReceiver::Decode(uint16_t max_wait_ms) { return impl_->WaitForNothing(max_wait_ms); }
int32_t VideoReceiver::DecodeNextFrame(uint16_t max_wait_ms) {
  return impl_->WaitForNothing(max_wait_ms);
}
int32_t VideoReceiver::DecodeDualFrame(uint16_t) { return 0; }
int32_t VideoReceiver::ResetDecoder() { return 0; }
int32_t VideoReceiver::NotifyDecoder() {
  std::lock_guard guard(impl_->lock_);
  impl_->ends_ = true;
  impl_->wake_.notify_all();
  return 0;
}
VideoCodecType VideoReceiver::ReceiveCodecType() { return kVideoCodecUnknown; }
int32_t VideoReceiver::ReceiveCodec(VideoCodec*) { return -1; }
int32_t VideoReceiver::Delay() { return 0; }
int32_t VideoReceiver::ReceivedFrameCount(VCMFrameCount*) { return 0; }
uint32_t VideoReceiver::DiscardedPackets() { return 0; }
int32_t VideoReceiver::SetMinimumPlayoutDelay(uint32_t) { return 0; }
int32_t VideoReceiver::SetRenderDelay(uint32_t) { return 0; }
int32_t VideoReceiver::SetMinReceiverDelay(int32_t) { return 0; }
int32_t VideoReceiver::SetReceiveChannelParameters(uint32_t) { return 0; }
int32_t VideoReceiver::SetVideoProtection(int32_t, bool) { return 0; }
int32_t VideoReceiver::SetReceiverRobustnessMode(int32_t, int32_t) { return 0; }
void VideoReceiver::SetDecodeErrorMode(int32_t) {}
void VideoReceiver::SetNackSettings(size_t, int32_t, int32_t) {}
void VideoReceiver::SetPendingDecoderSetting(const std::shared_ptr<BcManager>& manager) {
  std::lock_guard guard(impl_->decoder_lock_);
  impl_->manager_ = manager;
}
int32_t VideoReceiver::TimeUntilNextProcess() { return 1000; }
int32_t VideoReceiver::Process() { return 0; }

}  // namespace OrvanRTC
