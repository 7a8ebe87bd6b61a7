// The module's two halves behind its one interface.
#ifndef MODULES_VIDEO_CODING_MAIN_VIDEO_CODING_IMPL_H_
#define MODULES_VIDEO_CODING_MAIN_VIDEO_CODING_IMPL_H_

#include <cstdint>
#include <memory>

#include "modules/video_coding/main/receiving/video_receiver.h"
#include "modules/video_coding/main/sending/video_sender.h"
#include "modules/video_coding/video_coding_module.h"

namespace OrvanRTC {

class VideoCodingModuleImpl final : public VideoCodingModule {
 public:
  // Either half may be missing.
  VideoCodingModuleImpl(std::shared_ptr<VideoSender> sender,
                        std::unique_ptr<VideoReceiver> receiver);
  ~VideoCodingModuleImpl() override;

  int32_t ChangeId(int32_t) override { return 0; }
  int32_t TimeUntilNextProcess() override;
  int32_t Process() override;

  // The sending half.
  int32_t InitializeSender() override { return sender_ ? sender_->InitializeSender() : kVcmError; }
  int32_t RegisterSendCodec(const VideoCodec* settings, int32_t cores,
                            uint32_t max_payload_size) override {
    return sender_ ? sender_->RegisterSendCodec(settings, cores, max_payload_size) : kVcmError;
  }
  bool IsEncodeThread() const override { return sender_ && sender_->OnEncodeThread(); }
  VideoCodecType SendCodecType() override {
    return sender_ ? sender_->SendCodecType() : kVideoCodecUnknown;
  }
  int32_t SendCodec(VideoCodec* settings) override {
    return sender_ ? sender_->SendCodec(settings) : kVcmError;
  }
  int32_t RegisterExternalEncoder(VideoEncoder* encoder, uint8_t payload_type,
                                  bool internal_source) override {
    return sender_ ? sender_->RegisterExternalEncoder(encoder, payload_type, internal_source)
                   : kVcmError;
  }
  int32_t EncoderConfigParameters(uint8_t* buffer, int32_t size) override {
    return sender_ ? sender_->EncoderConfigParameters(buffer, size) : kVcmError;
  }
  int32_t SetRates(uint32_t bps, uint32_t frame_rate) override {
    return sender_ ? sender_->SetRates(bps, frame_rate) : kVcmError;
  }
  int32_t SetTargetBitrate(int32_t frame_rate) override {
    return sender_ ? sender_->SetTargetBitrate(frame_rate) : kVcmError;
  }
  int32_t SetMaxBitrate(int32_t bps) override {
    return sender_ ? sender_->SetMaxBitrate(bps) : kVcmError;
  }
  int32_t SetSendFecLevel(int32_t level) override {
    return sender_ ? sender_->SetSendFecLevel(level) : kVcmError;
  }
  int32_t SetFecMode(int32_t mode, int32_t interval_ms) override {
    return sender_ ? sender_->SetFecMode(mode, interval_ms) : kVcmError;
  }
  int32_t Bitrate(uint32_t* bps) override { return sender_ ? sender_->Bitrate(bps) : kVcmError; }
  int32_t FrameRate(uint32_t* frame_rate) override {
    return sender_ ? sender_->FrameRate(frame_rate) : kVcmError;
  }
  int32_t SetChannelParameters(uint32_t target_bps, uint8_t fraction_lost,
                               uint32_t round_trip_ms) override {
    return sender_ ? sender_->SetChannelParameters(target_bps, fraction_lost, round_trip_ms)
                   : kVcmError;
  }
  int32_t RegisterTransportCallback(VCMPacketizationCallback* callback) override {
    return sender_ ? sender_->RegisterTransportCallback(callback) : kVcmError;
  }
  int32_t RegisterQMCallback(VCMQMSettingsCallback* callback) override {
    return sender_ ? sender_->RegisterQMCallback(callback) : kVcmError;
  }
  int32_t RegisterProtectionCallback(VCMProtectionCallback* callback) override {
    return sender_ ? sender_->RegisterProtectionCallback(callback) : kVcmError;
  }
  int32_t IntraFrameRequest(int32_t stream_index) override {
    return sender_ ? sender_->IntraFrameRequest(stream_index) : kVcmError;
  }
  int32_t EnableFrameDropper(bool enable) override {
    return sender_ ? sender_->EnableFrameDropper(enable) : kVcmError;
  }
  int32_t SentFrameCount(VCMFrameCount* count) override {
    return sender_ ? sender_->SentFrameCount(count) : kVcmError;
  }
  int32_t SetSenderNackMode(int32_t mode) override {
    return sender_ ? sender_->SetSenderNackMode(mode) : kVcmError;
  }
  int32_t SetSenderFecMode(bool enable) override {
    return sender_ ? sender_->SetSenderFecMode(enable) : kVcmError;
  }
  int32_t StartDebugRecording(const char* path) override {
    return sender_ ? sender_->StartDebugRecording(path) : 0;
  }
  int32_t StopDebugRecording() override { return sender_ ? sender_->StopDebugRecording() : 0; }
  void SuspendBelowMinBitrate() override {
    if (sender_) sender_->SuspendBelowMinBitrate();
  }
  void DisableSuspendBelowMinBitrate() override {
    if (sender_) sender_->DisableSuspendBelowMinBitrate();
  }
  bool VideoSuspended() override { return sender_ ? sender_->VideoSuspended() : true; }
  void StartYuvTestInput(const char* path) override {
    if (sender_) sender_->StartYuvTestInput(path);
  }
  void StopYuvTestInput() override {
    if (sender_) sender_->StopYuvTestInput();
  }
  void AddStream(uint32_t uid, const std::shared_ptr<BcManager>& manager) override {
    if (sender_) sender_->AddStream(uid, manager);
  }
  void RemoveStream(uint32_t uid) override {
    if (sender_) sender_->RemoveStream(uid);
  }
  void ClearStreams() override {
    if (sender_) sender_->ClearStreams();
  }
  void SetEncoderMode(int32_t mode) override {
    if (sender_) sender_->SetEncoderMode(mode);
  }
  int32_t EncoderStatistics(VideoEncoderStatistics* statistics) override {
    return sender_ ? sender_->EncoderStatistics(statistics) : kVcmError;
  }

  // The receiving half.
  int32_t SetReceiveChannelParameters(uint32_t round_trip_ms) override {
    return receiver_ ? receiver_->SetReceiveChannelParameters(round_trip_ms) : kVcmError;
  }
  int32_t InitializeReceiver() override {
    return receiver_ ? receiver_->InitializeReceiver() : kVcmError;
  }
  int32_t RegisterReceiveCodec(const VideoCodec* settings, int32_t cores,
                               bool require_key_frame) override {
    return receiver_ ? receiver_->RegisterReceiveCodec(settings, cores, require_key_frame)
                     : kVcmError;
  }
  int32_t RegisterExternalDecoder(VideoDecoder* decoder, uint8_t payload_type,
                                  bool internal_render_timing) override {
    return receiver_
               ? receiver_->RegisterExternalDecoder(decoder, payload_type, internal_render_timing)
               : kVcmError;
  }
  int32_t RegisterReceiveCallback(VCMReceiveCallback* callback) override {
    return receiver_ ? receiver_->RegisterReceiveCallback(callback) : kVcmError;
  }
  int32_t RegisterReceiveStatisticsCallback(VCMReceiveStatisticsCallback* callback) override {
    return receiver_ ? receiver_->RegisterReceiveStatisticsCallback(callback) : kVcmError;
  }
  int32_t RegisterDecoderTimingCallback(VCMDecoderTimingCallback* callback) override {
    return receiver_ ? receiver_->RegisterDecoderTimingCallback(callback) : kVcmError;
  }
  int32_t RegisterFrameTypeCallback(VCMFrameTypeCallback* callback) override {
    return receiver_ ? receiver_->RegisterFrameTypeCallback(callback) : kVcmError;
  }
  int32_t RegisterPacketRequestCallback(VCMPacketRequestCallback* callback) override {
    return receiver_ ? receiver_->RegisterPacketRequestCallback(callback) : kVcmError;
  }
  int32_t Decode(uint16_t max_wait_ms) override {
    return receiver_ ? receiver_->Decode(max_wait_ms) : kVcmError;
  }
  int32_t RegisterRenderBufferSizeCallback(VCMRenderBufferSizeCallback* callback) override {
    return receiver_ ? receiver_->RegisterRenderBufferSizeCallback(callback) : kVcmError;
  }
  int32_t DecodeDualFrame(uint16_t max_wait_ms) override {
    return receiver_ ? receiver_->DecodeDualFrame(max_wait_ms) : kVcmError;
  }
  int32_t ResetDecoder() override { return receiver_ ? receiver_->ResetDecoder() : kVcmError; }
  VideoCodecType ReceiveCodecType() override {
    return receiver_ ? receiver_->ReceiveCodecType() : kVideoCodecUnknown;
  }
  int32_t ReceiveCodec(VideoCodec* settings) override {
    return receiver_ ? receiver_->ReceiveCodec(settings) : kVcmError;
  }
  int32_t IncomingPacket(std::span<const uint8_t> payload,
                         const ReceivedRtpHeader& header) override {
    return receiver_ ? receiver_->IncomingPacket(payload, header) : kVcmError;
  }
  int32_t SetMinimumPlayoutDelay(uint32_t delay_ms) override {
    return receiver_ ? receiver_->SetMinimumPlayoutDelay(delay_ms) : kVcmError;
  }
  int32_t SetRenderDelay(uint32_t delay_ms) override {
    return receiver_ ? receiver_->SetRenderDelay(delay_ms) : kVcmError;
  }
  int32_t Delay() override { return receiver_ ? receiver_->Delay() : 0; }
  int32_t ReceivedFrameCount(VCMFrameCount* count) override {
    return receiver_ ? receiver_->ReceivedFrameCount(count) : 0;
  }
  uint32_t DiscardedPackets() override { return receiver_ ? receiver_->DiscardedPackets() : 0; }
  int32_t SetReceiverRobustnessMode(int32_t robustness, int32_t error_mode) override {
    return receiver_ ? receiver_->SetReceiverRobustnessMode(robustness, error_mode) : kVcmError;
  }
  void SetDecodeErrorMode(int32_t mode) override {
    if (receiver_) receiver_->SetDecodeErrorMode(mode);
  }
  void SetNackSettings(size_t max_list_size, int32_t max_packet_age,
                       int32_t max_incomplete_time_ms) override {
    if (receiver_)
      receiver_->SetNackSettings(max_list_size, max_packet_age, max_incomplete_time_ms);
  }
  int32_t SetMinReceiverDelay(int32_t delay_ms) override {
    return receiver_ ? receiver_->SetMinReceiverDelay(delay_ms) : kVcmError;
  }
  void SetPendingDecoderSetting(const std::shared_ptr<BcManager>& manager) override {
    if (receiver_) receiver_->SetPendingDecoderSetting(manager);
  }
  int32_t DecodeNextFrame(uint16_t max_wait_ms) override {
    return receiver_ ? receiver_->DecodeNextFrame(max_wait_ms) : kVcmError;
  }
  int32_t NotifyDecoder() override { return receiver_ ? receiver_->NotifyDecoder() : kVcmError; }

  // More than forwarding.
  int32_t RegisterSendStatisticsCallback(VCMSendStatisticsCallback*) override {
    return sender_ ? kVcmOk : kVcmError;  // nothing is ever reported
  }
  int32_t SetVideoProtection(int32_t kind, bool enable) override;
  int32_t AddVideoFrame(const I420VideoFrame& frame, const VideoContentMetrics* metrics,
                        const CodecSpecificInfo* info) override;
  void RegisterCodecObserver(CodecObserver* observer) override;
  void RegisterEncodedDataObserver(EncodedDataObserver* observer) override;

 private:
  const std::shared_ptr<VideoSender> sender_;  // shared with an encode thread that does not end
  const std::unique_ptr<VideoReceiver> receiver_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_VIDEO_CODING_IMPL_H_
