// The sending half of the RTP module: headers, payload types, the way to the transport, and what is
// sent again.
#ifndef MODULES_RTP_RTCP_SENDING_RTP_SENDER_H_
#define MODULES_RTP_RTCP_SENDING_RTP_SENDER_H_

#include <array>
#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <span>

#include "common_video/video_packet.h"
#include "modules/common_records.h"
#include "modules/pacing/paced_sender.h"
#include "modules/rtp_rtcp/rtp_header_extension_map.h"
#include "modules/rtp_rtcp/rtp_payload.h"
#include "modules/rtp_rtcp/sending/bitrate.h"
#include "modules/rtp_rtcp/sending/rtp_packet_history.h"
#include "modules/rtp_rtcp/sending/ssrc_database.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

class Clock;
class RTPSenderAudio;
class RTPSenderVideo;
class RtpAudioFeedback;
class Transport;

// Callable from any thread; frames come from one thread at a time. No lock is held while the
// transport or the pacer works.
class RTPSender {
 public:
  RTPSender(int32_t id, bool audio, Clock* clock, Transport* transport,
            RtpAudioFeedback* audio_feedback, PacedSender* pacer);
  ~RTPSender();

  // One of them exists, the other one is null.
  RTPSenderVideo* Video() { return video_.get(); }
  const RTPSenderVideo* Video() const { return video_.get(); }
  RTPSenderAudio* Audio() { return audio_.get(); }
  const RTPSenderAudio* Audio() const { return audio_.get(); }

  // --- Frames ---
  int32_t SendOutgoingData(int32_t frame_type, int8_t payload_type, uint32_t capture_timestamp,
                           int64_t capture_time_ms, std::span<const uint8_t> payload,
                           const FragmentationHeader* fragmentation,
                           const RTPVideoHeader* video_header, int32_t frame_number,
                           int32_t stream);
  int32_t RegisterSendPayload(const char* name, int8_t payload_type, uint32_t frequency,
                              uint8_t channels, uint32_t rate);
  int32_t DeRegisterSendPayload(int8_t payload_type);
  int8_t LastPayloadType() const;  // -1: no frame yet
  int32_t FrequencyHz() const;

  // --- Settings ---
  void SetSendingStatus(bool sending);
  void SetSendingMediaStatus(bool sending) { sending_media_ = sending; }
  bool SendingMedia() const { return sending_media_; }
  int32_t SetMaxPayloadLength(size_t length);
  void SetTargetSendBitrate(uint32_t bitrate_bps);
  uint32_t SSRC() const;
  void SetSSRC(uint32_t ssrc);
  uint32_t RenewSSRC();  // 0: it was set from outside and stays
  uint16_t SequenceNumber() const;
  void SetSequenceNumber(uint16_t sequence_number);
  uint32_t StartTimestamp() const;
  void SetStartTimestamp(uint32_t timestamp, bool force);
  int32_t SetCSRCs(const uint32_t* csrcs, uint8_t count);
  int32_t CSRCs(uint32_t csrcs[kRtpCsrcSize]) const;
  void SetIncludeCSRCs(bool include);
  void SetRtxStatus(int32_t mode, bool ssrc_given, uint32_t ssrc);
  void SetRtxPayloadType(int32_t payload_type);
  void RtxStatus(int32_t* mode, uint32_t* ssrc, int32_t* payload_type) const;
  void SetVideoRotation(uint8_t rotation) { video_rotation_ = rotation; }
  int32_t RegisterRtpHeaderExtension(RTPExtensionType type, uint8_t id);
  int32_t DeregisterRtpHeaderExtension(RTPExtensionType type);
  void SetStorePacketsStatus(bool enable, uint16_t number);
  bool StorePackets() const { return history_.StorePackets(); }
  int32_t SetPacedSending(bool enable);

  // --- Counters; rates in bit/s ---
  uint32_t PacketCountSent() const;
  uint32_t ByteCountSent() const;  // of payload
  void ResetSendDataCountersRTP();
  void ProcessBitrate();
  uint32_t TotalBitrate() const { return total_rate_.CurrentBitrate(); }
  uint32_t NackBitrate() const { return nack_rate_.CurrentBitrate(); }

  // --- What is sent again, and padding ---
  void OnReceivedNACK(std::span<const uint16_t> sequence_numbers, uint16_t average_round_trip_ms);
  bool TimeToSendPacket(uint16_t sequence_number, int64_t capture_time_ms);
  int32_t PadForPacer(int32_t bytes);  // bytes sent

  // --- For the media senders; lengths in bytes ---
  size_t HeaderLength() const;
  size_t MaxPayloadLength() const { return max_payload_length_; }
  size_t MaxDataPayloadLength() const;
  uint32_t CurrentTimestamp() const;
  uint16_t NextSequenceNumber();
  // Answers the header's length. The fixed header has neither CSRCs nor extensions.
  size_t BuildHeader(std::span<uint8_t> buffer, int8_t payload_type, bool marker,
                     uint32_t capture_timestamp, int64_t capture_time_ms);
  size_t BuildFixedHeader(std::span<uint8_t> buffer, int8_t payload_type, bool marker,
                          uint32_t capture_timestamp, int64_t capture_time_ms);
  // capture_time_ms: 0 or less when the packet has none.
  int32_t StoreAndSend(std::span<uint8_t> packet, size_t header_length, int64_t capture_time_ms,
                       StorageClass storage, PacerPriority priority, const FramePosition& position);
  bool SendPacketToNetwork(std::span<uint8_t> packet, const FramePosition& position);
  bool SendMessageToNetwork(int32_t destination, std::span<const uint8_t> message);
  int32_t SetPacerRate(int32_t target_kbps, int32_t maximum_padding_kbps, int32_t pad_up_to_kbps);

 private:
  struct ResentBytes {
    uint32_t time_ms;
    uint32_t bytes;
  };
  static constexpr size_t kRtxHeaderLength = 2;

  int32_t ResolvePayloadType(int8_t payload_type, RtpVideoCodecType* codec);

  // Under the send lock.
  size_t WriteFixedHeader(std::span<uint8_t> buffer, int8_t payload_type, bool marker,
                          uint32_t capture_timestamp, int64_t capture_time_ms);
  size_t WriteExtensions(std::span<uint8_t> buffer) const;
  std::span<uint8_t> ExtensionElement(std::span<uint8_t> packet, const RTPHeader& header,
                                      RTPExtensionType type) const;

  // Puts the time of sending into a finished packet; true when there was a place for it.
  bool StampSendTime(std::span<uint8_t> packet, const RTPHeader& header, int64_t capture_time_ms);
  size_t BuildRtxCopy(std::span<const uint8_t> packet, std::span<uint8_t> copy);

  int32_t ReSendPacket(uint16_t sequence_number, int64_t minimum_elapsed_ms);
  bool NackRateAllows(uint32_t now_ms) const;
  void RecordNackBytes(uint32_t bytes, uint32_t now_ms);
  int32_t SendPadding(int8_t payload_type, uint32_t timestamp, int64_t capture_time_ms,
                      int32_t bytes, StorageClass storage, bool full_size, bool only_after_marker);
  bool PadToTargetBitrate(int8_t payload_type, uint32_t capture_timestamp, int64_t capture_time_ms);

  const Tracer trace_;
  const int32_t id_;
  Clock* const clock_;
  Transport* const transport_;
  PacedSender* const pacer_;
  const std::shared_ptr<SSRCDatabase> ssrc_database_ = SSRCDatabase::Acquire();
  Bitrate total_rate_;
  Bitrate nack_rate_;
  RtpPacketHistory history_;

  std::atomic<bool> sending_media_ = true;
  std::atomic<size_t> max_payload_length_ = RtpPacketHistory::kLongestPacket;
  std::atomic<uint32_t> target_kbps_ = 0;  // for padding and what is sent again; 0: no limit
  std::atomic<uint8_t> video_rotation_ = 0;

  mutable std::mutex send_lock_;  // guards what follows, up to the next lock
  std::map<int8_t, Payload> payloads_;
  int8_t last_payload_type_ = -1;
  RtpHeaderExtensionMap extensions_;
  std::array<ResentBytes, 60> resent_bytes_ = {};  // the newest first
  uint32_t start_timestamp_ = 0;
  bool start_timestamp_forced_ = false;
  uint32_t timestamp_ = 0;  // this and the next two: of the last header
  int64_t capture_time_ms_ = 0;
  bool last_marker_ = false;
  uint32_t ssrc_;
  bool ssrc_forced_ = false;
  uint16_t sequence_number_;
  bool sequence_number_forced_ = false;
  int32_t rtx_mode_ = 0;
  uint32_t rtx_ssrc_;
  uint16_t rtx_sequence_number_;
  int32_t rtx_payload_type_ = -1;  // -1: that of the media packet
  std::array<uint32_t, kRtpCsrcSize> csrcs_ = {};
  uint8_t csrc_count_ = 0;
  bool include_csrcs_ = true;

  mutable std::mutex statistics_lock_;
  uint32_t packets_sent_ = 0;
  uint32_t payload_bytes_sent_ = 0;

  // Last, as they use everything above.
  std::unique_ptr<RTPSenderAudio> audio_;
  std::unique_ptr<RTPSenderVideo> video_;
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_SENDING_RTP_SENDER_H_
