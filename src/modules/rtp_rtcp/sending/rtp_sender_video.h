// Cuts encoded video frames into packets: the engine's own ones with frame protection, or standard
// RTP with RED and ULPFEC.
#ifndef MODULES_RTP_RTCP_SENDING_RTP_SENDER_VIDEO_H_
#define MODULES_RTP_RTCP_SENDING_RTP_SENDER_VIDEO_H_

#include <atomic>
#include <cstdint>
#include <mutex>
#include <span>

#include "common_video/video_packet.h"
#include "modules/rtp_rtcp/protection/producer_fec.h"
#include "modules/rtp_rtcp/sending/bitrate.h"
#include "modules/rtp_rtcp/sending/rtp_packet_history.h"
#include "modules/vbfec/back_channel/message_outlet.h"
#include "modules/vbfec/encoder/fec_rtp_encoder.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

class Clock;
class RTPSender;

// Frames come from the encode thread alone, settings from any. Also the way out for back-channel
// messages while it exists.
class RTPSenderVideo final : public BackChannelOutlet {
 public:
  RTPSenderVideo(int32_t id, const Clock* clock, RTPSender* sender);

  // BackChannelOutlet; answers the message's length.
  int32_t SendMessage(int32_t destination, std::span<const uint8_t> message) override;

  // 0 or -1. With -1 the frame did not leave whole, and later frames must not refer to it.
  int32_t SendVideo(RtpVideoCodecType codec, int32_t frame_type, int8_t payload_type,
                    uint32_t capture_timestamp, int64_t capture_time_ms,
                    std::span<const uint8_t> frame, const RTPVideoHeader* video_header,
                    int32_t frame_number, int32_t stream);
  int32_t SendIntraRequest();

  RtpVideoCodecType VideoCodecType() const { return codec_; }
  void SetVideoCodecType(RtpVideoCodecType codec) { codec_ = codec; }
  uint32_t MaxConfiguredBitrate() const { return max_configured_bitrate_; }
  void SetMaxConfiguredBitrate(uint32_t bitrate) { max_configured_bitrate_ = bitrate; }

  int32_t SetGenericFECStatus(bool enable, int8_t red_payload_type, int8_t fec_payload_type);
  int32_t GenericFECStatus(bool* enable, int8_t* red_payload_type, int8_t* fec_payload_type) const;
  int32_t SetFecParameters(const FecProtectionParams& delta, const FecProtectionParams& key);
  size_t FecPacketOverhead() const;  // bytes

  // Bit 0: protection packets, bit 1: the base layer, bit 2: higher layers.
  uint8_t SelectiveRetransmissions() const { return retransmissions_; }
  int32_t SetSelectiveRetransmissions(uint8_t settings);
  void SetPacedSending(bool enable) { paced_sending_ = enable; }

  void ProcessBitrate();
  uint32_t VideoRate() const { return video_rate_.CurrentBitrate(); }
  uint32_t FecOverheadRate() const { return fec_overhead_rate_.CurrentBitrate(); }

 private:
  struct Frame {
    int8_t payload_type;
    uint32_t capture_timestamp;
    int64_t capture_time_ms;
    std::span<const uint8_t> data;
  };
  struct GenericFec {
    bool enabled = false;
    int8_t red_payload_type = -1;
    int8_t fec_payload_type = -1;
    FecProtectionParams delta = {.max_fec_frames = 1};
    FecProtectionParams key = {.max_fec_frames = 1};
  };

  int32_t SendOwnPackets(const Frame& frame, PacketPlan plan, FramePosition position);
  int32_t SendGeneric(const Frame& frame, FramePosition position);
  int32_t SendVP8(const Frame& frame, const VP8PacketInfo& info, FramePosition position);
  int32_t SendVideoPacket(std::span<uint8_t> packet, size_t header_length, int64_t capture_time_ms,
                          StorageClass storage, bool protect, const FramePosition& position);
  GenericFec CurrentFec() const;

  const Tracer trace_;
  RTPSender* const sender_;
  std::atomic<RtpVideoCodecType> codec_ = kRtpVideoGeneric;
  std::atomic<uint32_t> max_configured_bitrate_ = 0;
  std::atomic<uint8_t> retransmissions_ = 2;
  std::atomic<bool> paced_sending_ = false;
  mutable std::mutex fec_lock_;
  GenericFec fec_settings_;  // guarded by the lock

  // The encode thread's.
  FecRtpEncoder main_stream_encoder_;
  FecRtpEncoder second_stream_encoder_;
  GenericFec fec_;  // for the present frame
  ProducerFec producer_fec_;

  Bitrate video_rate_;
  Bitrate fec_overhead_rate_;
  const BackChannelOutletRegistration outlet_{this};
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_SENDING_RTP_SENDER_VIDEO_H_
