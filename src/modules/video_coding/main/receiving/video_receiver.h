// The receiving half of the module: one remote user's packets become pictures.
#ifndef MODULES_VIDEO_CODING_MAIN_RECEIVING_VIDEO_RECEIVER_H_
#define MODULES_VIDEO_CODING_MAIN_RECEIVING_VIDEO_RECEIVER_H_

#include <cstdint>
#include <memory>
#include <span>

#include "modules/video_coding/video_coding_module.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {

// Each operation is the module's of the same name.
class VideoReceiver {
 public:
  VideoReceiver(int32_t id, const Clock* clock);
  ~VideoReceiver();

  int32_t InitializeReceiver();
  int32_t RegisterReceiveCodec(const VideoCodec* settings, int32_t cores, bool require_key_frame);
  int32_t RegisterExternalDecoder(VideoDecoder* decoder, uint8_t payload_type,
                                  bool internal_render_timing);
  int32_t RegisterReceiveCallback(VCMReceiveCallback* callback);
  int32_t RegisterReceiveStatisticsCallback(VCMReceiveStatisticsCallback* callback);
  int32_t RegisterDecoderTimingCallback(VCMDecoderTimingCallback* callback);
  int32_t RegisterFrameTypeCallback(VCMFrameTypeCallback* callback);
  int32_t RegisterPacketRequestCallback(VCMPacketRequestCallback* callback);
  int32_t RegisterRenderBufferSizeCallback(VCMRenderBufferSizeCallback* callback);
  void RegisterCodecObserver(CodecObserver* observer);
  void RegisterEncodedDataObserver(EncodedDataObserver* observer);

  int32_t IncomingPacket(std::span<const uint8_t> payload, const ReceivedRtpHeader& header);
  int32_t Decode(uint16_t max_wait_ms);
  int32_t DecodeNextFrame(uint16_t max_wait_ms);
  int32_t DecodeDualFrame(uint16_t max_wait_ms);
  int32_t ResetDecoder();
  int32_t NotifyDecoder();

  VideoCodecType ReceiveCodecType();
  int32_t ReceiveCodec(VideoCodec* settings);
  int32_t Delay();
  int32_t ReceivedFrameCount(VCMFrameCount* count);
  uint32_t DiscardedPackets();

  int32_t SetMinimumPlayoutDelay(uint32_t delay_ms);
  int32_t SetRenderDelay(uint32_t delay_ms);
  int32_t SetMinReceiverDelay(int32_t delay_ms);
  int32_t SetReceiveChannelParameters(uint32_t round_trip_ms);
  int32_t SetVideoProtection(int32_t kind, bool enable);
  int32_t SetReceiverRobustnessMode(int32_t robustness, int32_t error_mode);
  void SetDecodeErrorMode(int32_t mode);
  void SetNackSettings(size_t max_list_size, int32_t max_packet_age,
                       int32_t max_incomplete_time_ms);
  void SetPendingDecoderSetting(const std::shared_ptr<BcManager>& manager);

  int32_t TimeUntilNextProcess();
  int32_t Process();

 private:
  class Impl;
  const std::unique_ptr<Impl> impl_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_RECEIVING_VIDEO_RECEIVER_H_
