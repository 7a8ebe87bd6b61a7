// The one object through which the video engine sends and receives RTP and RTCP.
#ifndef MODULES_RTP_RTCP_RTP_RTCP_H_
#define MODULES_RTP_RTCP_RTP_RTCP_H_

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "common_video/video_packet.h"
#include "modules/common_records.h"
#include "modules/rtp_rtcp/rtcp_records.h"
#include "modules/rtp_rtcp/rtp_callbacks.h"
#include "modules/rtp_rtcp/rtp_header_extension_map.h"
#include "system_wrappers/module.h"

namespace OrvanRTC {

class Clock;
class PacedSender;
class RemoteBitrateEstimator;
class RtpRtcp;
class Transport;

// What is not owned must outlive the module. Null: nobody listens there.
struct RtpRtcpConfig {
  int32_t id = -1;
  bool audio = false;
  Clock* clock = nullptr;            // null: the process-wide clock
  // The child enters itself in its constructor and leaves in its destructor, so a parent must be
  // destroyed after its children.
  RtpRtcp* parent_module = nullptr;  // the new module becomes its child
  ReceiveStatistics* receive_statistics = NullReceiveStatistics();  // for reports: none is sent
  Transport* outgoing_transport = nullptr;
  RtcpFeedbackObserver* rtcp_feedback = nullptr;
  RtcpIntraFrameObserver* intra_frame_observer = nullptr;
  // Owned, which makes the whole configuration movable but not copyable.
  std::unique_ptr<RtcpBandwidthObserver> bandwidth_observer;
  // Called from Process with the longest round trip in ms, at most about once a second and never
  // with 0.
  RtcpRttObserver* rtt_observer = nullptr;
  RtpAudioFeedback* audio_feedback = NullAudioFeedback();
  // Asked for its latest estimate in Process, but only while the module is sending and TMMBR is
  // on.
  RemoteBitrateEstimator* remote_bitrate_estimator = nullptr;
  PacedSender* paced_sender = nullptr;
};

// The values that RequestKeyFrame understands. With another value it answers -1, although
// SetKeyFrameRequestMethod takes it.
enum KeyFrameRequestMethod : int32_t {
  kKeyFrameFirOverRtp = 1,
  kKeyFramePliOverRtcp = 2,
  kKeyFrameFirOverRtcp = 3,
};

enum RtxMode : int32_t {
  kRtxOff = 0,
  kRtxRetransmitted = 1,
  kRtxAll = 2,  // every stored media packet is sent twice
};

// Results are 0 or -1 unless said otherwise; outputs may be null where a comment says so. Callable
// from any thread. RTCP is received, but none is ever sent: what would send it answers 0.
class RtpRtcp : public Module {
 public:
  // Takes the configuration by value, so the caller moves it in and gives up the bandwidth
  // observer with it.
  static std::unique_ptr<RtpRtcp> CreateRtpRtcp(RtpRtcpConfig configuration);

  // Receiving.
  virtual int32_t IncomingRtcpPacket(std::span<const uint8_t> packet) = 0;
  // An SSRC equal to the module's own is a collision: the module may then renew its own, so SSRC()
  // can change without SetSSRC().
  virtual void SetRemoteSSRC(uint32_t ssrc) = 0;

  // Packet sizes, in bytes.
  virtual int32_t SetMaxTransferUnit(uint16_t mtu) = 0;  // at most 1400
  // Shrinks or grows the payload limit by the difference to the overhead known before. UDP over
  // IPv4 without authentication counts 28 bytes.
  virtual int32_t SetTransportOverhead(bool tcp, bool ipv6, uint8_t authentication_overhead) = 0;
  virtual uint16_t MaxPayloadLength() const = 0;      // with the RTP header
  // On a parent this is the smallest value among itself and its children, so that a payload of
  // this size fits each of them.
  virtual uint16_t MaxDataPayloadLength() const = 0;  // without

  // Sender.
  virtual int32_t RegisterSendPayload(const VideoCodec& codec) = 0;
  // A negative rate counts as 0.
  virtual int32_t RegisterSendPayload(const CodecInst& codec) = 0;
  virtual int32_t DeRegisterSendPayload(int8_t payload_type) = 0;
  virtual int32_t RegisterRtpHeaderExtension(RTPExtensionType type, uint8_t id) = 0;
  virtual int32_t DeregisterRtpHeaderExtension(RTPExtensionType type) = 0;
  virtual uint32_t StartTimestamp() const = 0;
  virtual int32_t SetStartTimestamp(uint32_t timestamp) = 0;
  virtual uint16_t SequenceNumber() const = 0;
  virtual int32_t SetSequenceNumber(uint16_t sequence_number) = 0;
  virtual uint32_t SSRC() const = 0;
  // Tells the RTCP parts as well, so that reports and media keep the same source.
  virtual int32_t SetSSRC(uint32_t ssrc) = 0;
  virtual int32_t CSRCs(uint32_t csrcs[kRtpCsrcSize]) const = 0;  // how many
  // More than kRtpCsrcSize entries answer -1. A parent passes them to its children and keeps none
  // itself.
  virtual int32_t SetCSRCs(const uint32_t* csrcs, uint8_t count) = 0;
  virtual int32_t SetIncludeCSRCs(bool include) = 0;
  virtual int32_t SetRtxStatus(int32_t mode, bool ssrc_given, uint32_t ssrc) = 0;
  virtual void SetRtxPayloadType(int32_t payload_type) = 0;
  virtual int32_t RtxStatus(int32_t* mode, uint32_t* ssrc, int32_t* payload_type) const = 0;
  // Answers 0 and changes nothing when the status is already the wanted one. A real change also
  // permits one more SSRC renewal after a collision.
  virtual int32_t SetSendingStatus(bool sending) = 0;
  virtual bool Sending() const = 0;
  // Decides whether a parent gives this module frames, padding and simulcast bitrates.
  virtual int32_t SetSendingMediaStatus(bool sending) = 0;
  // For a parent: whether any child is sending media.
  virtual bool SendingMedia() const = 0;
  // For a parent each rate is the highest among the children, so the four may come from different
  // ones.
  virtual void BitrateSent(uint32_t* total, uint32_t* video, uint32_t* fec,
                           uint32_t* nack) const = 0;  // bit/s; each may be null
  // frame_type is a FrameType; stream: 0 the main one, else the low-bit-rate one.
  virtual int32_t SendOutgoingData(int32_t frame_type, int8_t payload_type, uint32_t timestamp,
                                   int64_t capture_time_ms, std::span<const uint8_t> payload,
                                   const FragmentationHeader* fragmentation,
                                   const RTPVideoHeader* video_header, int32_t frame_number,
                                   int32_t stream) = 0;
  // The pacer's requests. True: sent, or no longer needed.
  virtual bool TimeToSendPacket(uint32_t ssrc, uint16_t sequence_number,
                                int64_t capture_time_ms) = 0;
  // A parent asks only the first child that sends media; 0 when there is none.
  virtual int32_t TimeToSendPadding(int32_t bytes) = 0;  // bytes sent

  // RTCP.
  virtual int32_t RTCP() const = 0;  // RtcpMethod
  virtual int32_t SetRTCPStatus(int32_t method) = 0;
  virtual int32_t SetCNAME(const char* name) = 0;
  virtual int32_t CNAME(char name[256]) const = 0;
  virtual int32_t RemoteCNAME(uint32_t remote_ssrc, char name[256]) const = 0;
  virtual int32_t RemoteNTP(uint32_t* ntp_seconds, uint32_t* ntp_fraction,
                            uint32_t* arrival_seconds, uint32_t* arrival_fraction,
                            uint32_t* rtp_timestamp) const = 0;  // each may be null
  virtual int32_t AddMixedCNAME(uint32_t ssrc, const char* name) = 0;
  virtual int32_t RemoveMixedCNAME(uint32_t ssrc) = 0;
  virtual int32_t RTT(uint32_t remote_ssrc, uint16_t* last, uint16_t* average, uint16_t* minimum,
                      uint16_t* maximum) const = 0;  // ms; each may be null
  virtual int32_t ResetRTT(uint32_t remote_ssrc) = 0;
  virtual int32_t SetRtt(uint32_t round_trip_ms) = 0;
  virtual int32_t SendRTCP(uint32_t packet_flags) = 0;
  virtual int32_t SendRTCPPictureSelection(uint64_t picture_id) = 0;
  virtual int32_t SendRTCPSliceLossIndication(uint8_t picture_id) = 0;
  virtual int32_t ResetSendDataCountersRTP() = 0;
  virtual int32_t SentDataCounters(uint32_t* bytes, uint32_t* packets) const = 0;  // may be null
  virtual int32_t RemoteRTCPStat(std::vector<RtcpReportBlock>* blocks) const = 0;
  virtual int32_t RemoteRTCPStat(RtcpSenderInfo* sender_info) const = 0;
  virtual int32_t AddRTCPReportBlock(uint32_t ssrc, const RtcpReportBlock* block) = 0;
  virtual int32_t RemoveRTCPReportBlock(uint32_t ssrc) = 0;
  virtual int32_t SetRTCPApplicationSpecificData(uint8_t sub_type, uint32_t name,
                                                 const uint8_t* data, uint16_t length) = 0;
  virtual int32_t SetRTCPVoIPMetrics(const RtcpVoipMetrics* metrics) = 0;
  virtual bool REMB() const = 0;
  virtual int32_t SetREMBStatus(bool enable) = 0;
  virtual int32_t SetREMBData(uint32_t bitrate_bps, const std::vector<uint32_t>& ssrcs) = 0;
  virtual bool IJ() const = 0;
  virtual int32_t SetIJStatus(bool enable) = 0;
  virtual bool TMMBR() const = 0;
  virtual int32_t SetTMMBRStatus(bool enable) = 0;

  // Retransmission.
  virtual int32_t SelectiveRetransmissions() const = 0;
  virtual int32_t SetSelectiveRetransmissions(uint8_t settings) = 0;
  virtual int32_t SendNACK(const uint16_t* sequence_numbers, uint16_t count) = 0;
  virtual int32_t SetStorePacketsStatus(bool enable, uint16_t number_to_store) = 0;
  virtual bool StorePackets() const = 0;

  // Audio modules only.
  virtual int32_t SetAudioPacketSize(uint16_t samples) = 0;
  virtual bool SendTelephoneEventActive(int8_t* event) const = 0;
  virtual int32_t SendTelephoneEventOutband(uint8_t key, uint16_t time_ms, uint8_t level) = 0;
  virtual int32_t SetSendREDPayloadType(int8_t payload_type) = 0;
  virtual int32_t SendREDPayloadType(int8_t* payload_type) const = 0;
  virtual int32_t SetRTPAudioLevelIndicationStatus(bool enable, uint8_t id) = 0;
  virtual int32_t GetRTPAudioLevelIndicationStatus(bool* enable, uint8_t* id) const = 0;
  virtual int32_t SetAudioLevel(uint8_t level_d_bov) = 0;

  // Video modules.
  virtual int32_t SetCameraDelay(int32_t delay_ms) = 0;
  virtual int32_t SetVideoRotation(uint8_t rotation) = 0;
  // In simulcast one entry for each child that sends media, in order; otherwise the first entry
  // goes to every child. An empty list changes nothing.
  virtual void SetTargetSendBitrate(const std::vector<uint32_t>& stream_bitrates_bps) = 0;
  // -1 for an audio module, which has no video sender.
  virtual int32_t SetGenericFECStatus(bool enable, int8_t red_payload_type,
                                      int8_t fec_payload_type) = 0;
  // enable must not be null. For a parent it also comes back true when FEC is on in a child, while
  // the payload types are its own.
  virtual int32_t GenericFECStatus(bool* enable, int8_t* red_payload_type,
                                   int8_t* fec_payload_type) const = 0;
  virtual int32_t SetPacedSending(bool enable) = 0;
  // Both sets are needed: without children a null answers -1. A parent answers 0 and leaves the
  // check to its children.
  virtual int32_t SetFecParameters(const FecProtectionParams* delta,
                                   const FecProtectionParams* key) = 0;
  virtual int32_t SetKeyFrameRequestMethod(int32_t method) = 0;
  // Only kKeyFrameFirOverRtp goes through the video sender, so it answers -1 for audio; the others
  // are RTCP requests.
  virtual int32_t RequestKeyFrame() = 0;

  // Questions that the module's own parts ask as well.
  virtual int8_t LastSendPayloadType() const = 0;  // -1: nothing sent yet
  virtual uint32_t PacketCountSent() const = 0;
  virtual int32_t CurrentSendFrequencyHz() const = 0;
  virtual uint32_t ByteCountSent() const = 0;
  // kRtpVideoNone for an audio module.
  virtual RtpVideoCodecType VideoCodecType() const = 0;
  // compact_ntp must not be null: it is written without a check.
  virtual int32_t LastReceivedSenderReport(uint32_t* arrival_seconds, uint32_t* arrival_fraction,
                                           uint32_t* compact_ntp) const = 0;
  virtual int32_t BoundingSet(bool* owner, TmmbrSet* set) const = 0;     // entries, or -1
  virtual int64_t SenderReportSendTime(uint32_t compact_ntp) const = 0;  // ms; 0: unknown
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_RTP_RTCP_H_
