// Acts on received RTCP: keeps what each remote sender reported, and tells the observers.
#ifndef MODULES_RTP_RTCP_RTCP_RTCP_RECEIVER_H_
#define MODULES_RTP_RTCP_RTCP_RTCP_RECEIVER_H_

#include <cstdint>
#include <memory>
#include <mutex>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "modules/rtp_rtcp/rtcp/rtcp_packet_parser.h"
#include "modules/rtp_rtcp/rtcp_records.h"
#include "modules/rtp_rtcp/ssrc_map.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

class Clock;

// The module that the receiver belongs to. Called with no lock held.
class RtcpReceiverOwner {
 public:
  virtual int64_t SenderReportSendTime(uint32_t compact_ntp) const = 0;  // ms; 0: unknown
  virtual void HandleSendReportRequest() = 0;
  virtual void HandleReceivedNack(std::span<const uint16_t> sequence_numbers) = 0;
  virtual void SetTMMBN(const TmmbrSet& bounding_set) = 0;

 protected:
  ~RtcpReceiverOwner() = default;
};

struct RtcpObservers {
  RtcpIntraFrameObserver* intra_frame = nullptr;
  std::unique_ptr<RtcpBandwidthObserver> bandwidth;
  RtcpFeedbackObserver* feedback = nullptr;
};

// What one compound packet asks for.
struct RtcpPacketSummary {
  uint32_t flags = 0;  // RtcpPacketFlag
  uint32_t remote_ssrc = 0;
  std::vector<uint16_t> nack_sequence_numbers;
  uint8_t app_sub_type = 0;
  uint32_t app_name = 0;
  std::vector<uint8_t> app_data;
  std::vector<RtcpReportBlock> report_blocks;
  uint16_t round_trip_ms = 0;  // of the last report block
  uint8_t sli_picture_id = 0;
  uint64_t rpsi_picture_id = 0;
  uint32_t remb_bitrate_bps = 0;
  RtcpVoipMetrics voip_metrics;
};

// Callable from any thread. Results are 0 or -1 unless said otherwise.
class RTCPReceiver {
 public:
  RTCPReceiver(int32_t id, const Clock* clock, RtcpReceiverOwner* owner, RtcpObservers observers);
  ~RTCPReceiver();

  void ProcessCompoundPacket(RtcpPacketSummary* summary, RTCPUtility::RtcpPacketParser* parser);
  void DispatchPacketInformation(const RtcpPacketSummary& summary);

  int32_t Status() const;
  int32_t SetRTCPStatus(int32_t method);
  uint32_t RemoteSSRC() const;
  void SetRemoteSSRC(uint32_t ssrc);
  void SetLocalSsrcs(uint32_t main_ssrc, const std::set<uint32_t>& all);

  int32_t RemoteCNAME(uint32_t remote_ssrc, char name[256]) const;
  // Everything is 0 until a sender report came; each output may be null.
  int32_t SenderReportTimes(uint32_t* ntp_seconds, uint32_t* ntp_fraction,
                            uint32_t* arrival_seconds, uint32_t* arrival_fraction,
                            uint32_t* rtp_timestamp) const;
  int32_t SenderInfoReceived(RtcpSenderInfo* info) const;
  int32_t RTT(uint32_t remote_ssrc, uint16_t* last, uint16_t* average, uint16_t* minimum,
              uint16_t* maximum) const;  // each may be null
  int32_t ResetRTT(uint32_t remote_ssrc);
  int32_t SetRtt(uint32_t round_trip_ms);  // refused while there are measured ones
  int32_t ReportBlocks(std::vector<RtcpReportBlock>* blocks) const;
  int64_t LatestReportTime() const;  // -1 without senders

  // True once, after three intervals without a report block, or without one that shows progress.
  bool ReportTimedOut(int64_t interval_ms);
  bool SequenceStalled(int64_t interval_ms);

  // The receivers' requests for a lower rate.
  int32_t BoundingSet(bool* owner, TmmbrSet* set) const;  // entries, or -1
  void RefreshBoundingSet();
  bool ExpireReceiveInformation();  // true: the bounding set needs a refresh

 private:
  using Parser = RTCPUtility::RtcpPacketParser;
  using Guard = std::unique_lock<std::mutex>;

  struct TmmbrRequest {
    TmmbrEntry entry;
    int64_t time_ms;
  };
  struct RTCPReceiveInformation {
    int64_t last_time_received_ms = 0;
    int32_t last_fir_sequence_number = -1;
    int64_t last_fir_request_ms = 0;
    TmmbrSet tmmbn;  // what it says that its receivers ask for
    std::vector<TmmbrRequest> tmmbr;
    bool ready_for_delete = false;
  };
  struct ReportBlockRecord {
    RtcpReportBlock block;
    uint16_t last_rtt_ms = 0;
    uint16_t minimum_rtt_ms = 0;
    uint16_t maximum_rtt_ms = 0;
    uint16_t average_rtt_ms = 0;
    uint32_t rtt_count = 0;
  };

  void HandleReport(Parser* parser, RtcpPacketSummary* summary, Guard* guard);
  void HandleReportBlock(const RtcpReportBlock& block, RtcpPacketSummary* summary, Guard* guard);
  void HandleSdes(Parser* parser);
  void HandleBye(const RTCPUtility::Packet& packet);
  void HandleNack(Parser* parser, RtcpPacketSummary* summary);
  void HandleRpsi(Parser* parser, RtcpPacketSummary* summary);
  void HandleRemb(Parser* parser, RtcpPacketSummary* summary);
  void HandleFir(Parser* parser, RtcpPacketSummary* summary);
  void HandleTmmbr(Parser* parser, RtcpPacketSummary* summary);
  void HandleTmmbn(Parser* parser, RtcpPacketSummary* summary);
  TmmbrSet CandidateSet();

  const Tracer trace_;
  const int32_t id_;
  const Clock* const clock_;
  RtcpReceiverOwner* const owner_;
  const RtcpObservers observers_;

  mutable std::mutex lock_;  // guards what follows; released for every call of owner or observer
  int32_t method_ = kRtcpOff;
  uint32_t main_ssrc_ = 0;
  std::set<uint32_t> own_ssrcs_;
  uint32_t remote_ssrc_ = 0;
  RtcpSenderInfo remote_sender_info_;
  uint32_t sender_report_arrival_seconds_ = 0;
  uint32_t sender_report_arrival_fraction_ = 0;
  SsrcMap<ReportBlockRecord> report_blocks_;
  SsrcMap<RTCPReceiveInformation> receive_information_;
  SsrcMap<std::string> cnames_;
  int64_t last_report_block_ms_ = 0;
  int64_t last_progress_ms_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_RTCP_RTCP_RECEIVER_H_
