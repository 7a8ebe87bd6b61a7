// The RTP/RTCP module: one sender, the state of an RTCP sender, one RTCP receiver, and for
// simulcast the modules below it.
#ifndef MODULES_RTP_RTCP_RTP_RTCP_IMPL_H_
#define MODULES_RTP_RTCP_RTP_RTCP_IMPL_H_

#include <mutex>
#include <shared_mutex>
#include <vector>

#include "modules/rtp_rtcp/rtcp/nack_list.h"
#include "modules/rtp_rtcp/rtcp/rtcp_receiver.h"
#include "modules/rtp_rtcp/rtcp/rtcp_sender.h"
#include "modules/rtp_rtcp/rtp_rtcp.h"
#include "modules/rtp_rtcp/sending/rtp_sender.h"

namespace OrvanRTC {

// While a module has children it is a parent, and they send in its place. Children go first.
class ModuleRtpRtcpImpl final : public RtpRtcp, private RtcpReceiverOwner {
 public:
  explicit ModuleRtpRtcpImpl(RtpRtcpConfig configuration);
  ~ModuleRtpRtcpImpl() override;

  int32_t ChangeId(int32_t id) override;
  int32_t TimeUntilNextProcess() override;
  int32_t Process() override;

  int32_t IncomingRtcpPacket(std::span<const uint8_t> packet) override;
  void SetRemoteSSRC(uint32_t ssrc) override;

  int32_t SetMaxTransferUnit(uint16_t mtu) override;
  int32_t SetTransportOverhead(bool tcp, bool ipv6, uint8_t authentication_overhead) override;
  uint16_t MaxPayloadLength() const override;
  uint16_t MaxDataPayloadLength() const override;

  int32_t RegisterSendPayload(const VideoCodec& codec) override;
  int32_t RegisterSendPayload(const CodecInst& codec) override;
  int32_t DeRegisterSendPayload(int8_t payload_type) override;
  int32_t RegisterRtpHeaderExtension(RTPExtensionType type, uint8_t id) override;
  int32_t DeregisterRtpHeaderExtension(RTPExtensionType type) override;
  uint32_t StartTimestamp() const override;
  int32_t SetStartTimestamp(uint32_t timestamp) override;
  uint16_t SequenceNumber() const override;
  int32_t SetSequenceNumber(uint16_t sequence_number) override;
  uint32_t SSRC() const override;
  int32_t SetSSRC(uint32_t ssrc) override;
  // An array parameter is only a pointer to the compiler, so kRtpCsrcSize is a promise by the
  // caller and nothing checks it. The same holds for the name[256] parameters further down: the
  // caller must bring the full room.
  int32_t CSRCs(uint32_t csrcs[kRtpCsrcSize]) const override;
  int32_t SetCSRCs(const uint32_t* csrcs, uint8_t count) override;
  int32_t SetIncludeCSRCs(bool include) override;
  int32_t SetRtxStatus(int32_t mode, bool ssrc_given, uint32_t ssrc) override;
  void SetRtxPayloadType(int32_t payload_type) override;
  int32_t RtxStatus(int32_t* mode, uint32_t* ssrc, int32_t* payload_type) const override;
  int32_t SetSendingStatus(bool sending) override;
  bool Sending() const override;
  int32_t SetSendingMediaStatus(bool sending) override;
  bool SendingMedia() const override;
  void BitrateSent(uint32_t* total, uint32_t* video, uint32_t* fec, uint32_t* nack) const override;
  // The payload is a view and not a copy, so the caller's bytes must stay in place for as long as
  // the call runs.
  int32_t SendOutgoingData(int32_t frame_type, int8_t payload_type, uint32_t timestamp,
                           int64_t capture_time_ms, std::span<const uint8_t> payload,
                           const FragmentationHeader* fragmentation,
                           const RTPVideoHeader* video_header, int32_t frame_number,
                           int32_t stream) override;
  bool TimeToSendPacket(uint32_t ssrc, uint16_t sequence_number, int64_t capture_time_ms) override;
  int32_t TimeToSendPadding(int32_t bytes) override;

  int32_t RTCP() const override;
  int32_t SetRTCPStatus(int32_t method) override;
  int32_t SetCNAME(const char* name) override;
  int32_t CNAME(char name[256]) const override;
  int32_t RemoteCNAME(uint32_t remote_ssrc, char name[256]) const override;
  // NTP times come as two words: whole seconds and a fraction in units of 1/2^32 second, so a
  // fraction of 0x80000000 is half a second. All five outputs have the same type, and swapping two
  // of them would still compile.
  int32_t RemoteNTP(uint32_t* ntp_seconds, uint32_t* ntp_fraction, uint32_t* arrival_seconds,
                    uint32_t* arrival_fraction, uint32_t* rtp_timestamp) const override;
  int32_t AddMixedCNAME(uint32_t ssrc, const char* name) override;
  int32_t RemoveMixedCNAME(uint32_t ssrc) override;
  int32_t RTT(uint32_t remote_ssrc, uint16_t* last, uint16_t* average, uint16_t* minimum,
              uint16_t* maximum) const override;
  int32_t ResetRTT(uint32_t remote_ssrc) override;
  int32_t SetRtt(uint32_t round_trip_ms) override;
  int32_t SendRTCP(uint32_t packet_flags) override;
  int32_t SendRTCPPictureSelection(uint64_t picture_id) override;
  int32_t SendRTCPSliceLossIndication(uint8_t picture_id) override;
  int32_t ResetSendDataCountersRTP() override;
  // Either pointer may be null when the caller wants only the other count.
  int32_t SentDataCounters(uint32_t* bytes, uint32_t* packets) const override;
  int32_t RemoteRTCPStat(std::vector<RtcpReportBlock>* blocks) const override;
  // This overload and the one above differ only in the pointer type, so a bare nullptr as the
  // argument is ambiguous and does not compile.
  int32_t RemoteRTCPStat(RtcpSenderInfo* sender_info) const override;
  int32_t AddRTCPReportBlock(uint32_t ssrc, const RtcpReportBlock* block) override;
  int32_t RemoveRTCPReportBlock(uint32_t ssrc) override;
  int32_t SetRTCPApplicationSpecificData(uint8_t sub_type, uint32_t name, const uint8_t* data,
                                         uint16_t length) override;
  // A null pointer is answered with -1 and leaves the stored metrics as they were.
  int32_t SetRTCPVoIPMetrics(const RtcpVoipMetrics* metrics) override;
  bool REMB() const override;
  int32_t SetREMBStatus(bool enable) override;
  int32_t SetREMBData(uint32_t bitrate_bps, const std::vector<uint32_t>& ssrcs) override;
  bool IJ() const override;
  int32_t SetIJStatus(bool enable) override;
  bool TMMBR() const override;
  int32_t SetTMMBRStatus(bool enable) override;

  // This call and its setter are for video modules; an audio module answers -1 to both.
  int32_t SelectiveRetransmissions() const override;
  int32_t SetSelectiveRetransmissions(uint8_t settings) override;
  int32_t SendNACK(const uint16_t* sequence_numbers, uint16_t count) override;
  int32_t SetStorePacketsStatus(bool enable, uint16_t number_to_store) override;
  bool StorePackets() const override;

  // From here to SetAudioLevel the calls need an audio module. A video module answers -1, or false
  // for SendTelephoneEventActive, and does not touch the output arguments.
  int32_t SetAudioPacketSize(uint16_t samples) override;
  bool SendTelephoneEventActive(int8_t* event) const override;
  int32_t SendTelephoneEventOutband(uint8_t key, uint16_t time_ms, uint8_t level) override;
  int32_t SetSendREDPayloadType(int8_t payload_type) override;
  int32_t SendREDPayloadType(int8_t* payload_type) const override;
  int32_t SetRTPAudioLevelIndicationStatus(bool enable, uint8_t id) override;
  int32_t GetRTPAudioLevelIndicationStatus(bool* enable, uint8_t* id) const override;
  int32_t SetAudioLevel(uint8_t level_d_bov) override;

  int32_t SetCameraDelay(int32_t delay_ms) override;
  int32_t SetVideoRotation(uint8_t rotation) override;
  void SetTargetSendBitrate(const std::vector<uint32_t>& stream_bitrates_bps) override;
  int32_t SetGenericFECStatus(bool enable, int8_t red_payload_type,
                              int8_t fec_payload_type) override;
  int32_t GenericFECStatus(bool* enable, int8_t* red_payload_type,
                           int8_t* fec_payload_type) const override;
  int32_t SetPacedSending(bool enable) override;
  int32_t SetFecParameters(const FecProtectionParams* delta,
                           const FecProtectionParams* key) override;
  int32_t SetKeyFrameRequestMethod(int32_t method) override;
  int32_t RequestKeyFrame() override;

  int8_t LastSendPayloadType() const override;
  uint32_t PacketCountSent() const override;
  int32_t CurrentSendFrequencyHz() const override;
  uint32_t ByteCountSent() const override;
  RtpVideoCodecType VideoCodecType() const override;
  int32_t LastReceivedSenderReport(uint32_t* arrival_seconds, uint32_t* arrival_fraction,
                                   uint32_t* compact_ntp) const override;
  int32_t BoundingSet(bool* owner, TmmbrSet* set) const override;
  int64_t SenderReportSendTime(uint32_t compact_ntp) const override;

 private:
  // RtcpReceiverOwner
  void HandleSendReportRequest() override;
  // The base class is private, so code outside cannot call these handlers on the module or convert
  // it to RtcpReceiverOwner. Only the module itself can hand out that interface. The sequence
  // numbers are a view, to be copied if they are needed after the call.
  void HandleReceivedNack(std::span<const uint16_t> sequence_numbers) override;
  void SetTMMBN(const TmmbrSet& bounding_set) override;

  // Access in C++ goes by class and not by object, so one module may call this private method on
  // another, as a child can through parent_module_. The vector may change only under an exclusive
  // hold of children_lock_, because readers may share that lock.
  void RegisterChildModule(ModuleRtpRtcpImpl* child);
  void DeRegisterChildModule(ModuleRtpRtcpImpl* child);
  // The answer holds only while children_lock_ is held; once it is let go, a child may come or
  // leave. A thread that already has the lock must not take it again, since std::shared_mutex is
  // not recursive.
  bool IsParent() const;
  // Takes what SendOutgoingData takes except frame_number and stream, so those two do not reach
  // the children by this path.
  int32_t SendThroughChildren(int32_t frame_type, int8_t payload_type, uint32_t timestamp,
                              int64_t capture_time_ms, std::span<const uint8_t> payload,
                              const FragmentationHeader* fragmentation,
                              const RTPVideoHeader* video_header);

  void UpdateReceiverSsrcs(uint32_t main_ssrc);
  void ReportRoundTrip(int64_t now_ms);
  void WarnOfMissingReports();
  void UpdateTmmbrTarget();

  // Members are built in the order they are declared and destroyed in reverse, so the constants
  // here are ready before the sender and receiver objects below and outlast them. Keep them first.
  // The pointers are const, so which object they point to can be read without a lock.
  const Tracer trace_;
  const Clock* const clock_;
  // Decides which calls apply to this module. It cannot change after construction, so a test of it
  // stays true for the rest of a method without a lock.
  const bool audio_;
  ModuleRtpRtcpImpl* const parent_module_;
  RemoteBitrateEstimator* const remote_bitrate_estimator_;
  RtcpRttObserver* const rtt_observer_;

  // These three are built in this order, so an initializer for one of them may use only those
  // above it.
  RTPSender rtp_sender_;
  RTCPSender rtcp_sender_;
  RTCPReceiver rtcp_receiver_;

  // Held by whoever uses the children, so that none goes away meanwhile; first of all locks here.
  mutable std::shared_mutex children_lock_;
  // Plain pointers that keep no module alive: a child must be taken out before it is destroyed, or
  // the next loop over the children would reach a dead object.
  std::vector<ModuleRtpRtcpImpl*> child_modules_;

  // Where both locks are needed, children_lock_ is taken first, as the reverse order in another
  // thread could deadlock. This mutex is not recursive either, so a method holding it must not
  // call another that takes it. It is mutable so that const methods can lock it.
  mutable std::mutex state_lock_;  // guards what follows
  bool collision_detected_ = false;
  // This and the next two times have no default value, unlike the other plain fields, so the
  // constructor has to set them before anything reads them.
  int64_t last_process_ms_;
  int64_t last_bitrate_process_ms_;
  int64_t last_rtt_process_ms_;
  // The 28 is 20 bytes of IPv4 header plus 8 of UDP, so an MTU of 1500 leaves 1472 bytes for the
  // packet itself. An IPv6 header takes 40 bytes and a TCP header at least 20, so this value fits
  // the default transport only.
  int32_t packet_overhead_ = 28;  // bytes around each packet: UDP over IPv4
  NackList nack_list_;
  bool simulcast_ = false;
  int32_t key_frame_request_method_ = kKeyFrameFirOverRtp;
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_RTP_RTCP_IMPL_H_
