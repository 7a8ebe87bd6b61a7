// What outgoing RTCP would say. This engine sends none: its feedback travels on the back channel,
// so only the state is kept that others ask for.
#ifndef MODULES_RTP_RTCP_RTCP_RTCP_SENDER_H_
#define MODULES_RTP_RTCP_RTCP_RTCP_SENDER_H_

#include <cstdint>
#include <map>
#include <mutex>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "modules/common_records.h"
#include "modules/rtp_rtcp/rtcp_records.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

class Clock;

// Callable from any thread; the lock is a leaf. Results are 0 or -1.
class RTCPSender {
 public:
  struct State {
    int32_t method = kRtcpOff;
    bool sending = false;
    bool remb = false;
    bool tmmbr = false;
    bool ij = false;
    uint32_t ssrc = 0;
    uint32_t remote_ssrc = 0;
    uint32_t start_timestamp = 0;
    uint32_t last_rtp_timestamp = 0;
    int64_t last_frame_capture_ms = -1;
    std::string cname;
    std::map<uint32_t, std::string> mixed_cnames;       // at most 15
    std::map<uint32_t, RtcpReportBlock> report_blocks;  // at most 31
    std::vector<uint32_t> csrcs;
    bool include_csrcs = true;
    int32_t camera_delay_ms = 0;
    uint32_t remb_bitrate_bps = 0;
    std::vector<uint32_t> remb_ssrcs;
    TmmbrSet tmmbn;
    uint32_t tmmbr_target_kbps = 0;
    uint8_t app_sub_type = 0;
    uint32_t app_name = 0;
    std::vector<uint8_t> app_data;
    RtcpVoipMetrics voip_metrics;
  };

  RTCPSender(int32_t id, bool audio, const Clock* clock);
  ~RTCPSender();

  // Sends nothing.
  int32_t SendRTCP(uint32_t packet_flags, std::span<const uint16_t> nack_list = {},
                   uint64_t picture_id = 0);
  // True from the first due time on. A key frame lets a video sender's report be 100 ms early.
  bool TimeToSendRTCPReport(bool key_frame) const;
  // Of a report of our own; without any it is always unknown, which is 0.
  int64_t SenderReportSendTime(uint32_t compact_ntp) const;

  State CurrentState() const;
  // Changes what needs no checks.
  template <typename Value>
  int32_t Set(Value State::*field, Value value) {
    std::lock_guard guard(lock_);
    state_.*field = std::move(value);
    return 0;
  }
  template <typename Value>
  Value Get(Value State::*field) const {
    std::lock_guard guard(lock_);
    return state_.*field;
  }

  int32_t SetRTCPStatus(int32_t method);
  void SetSSRC(uint32_t ssrc);
  void SetLastRtpTime(uint32_t rtp_timestamp, int64_t capture_time_ms);  // negative: now
  int32_t SetCNAME(const char* name);
  int32_t AddMixedCNAME(uint32_t ssrc, const char* name);
  int32_t RemoveMixedCNAME(uint32_t ssrc);
  int32_t AddReportBlock(uint32_t ssrc, const RtcpReportBlock* block);
  int32_t RemoveReportBlock(uint32_t ssrc);
  int32_t SetCSRCs(const uint32_t* csrcs, uint8_t count);
  int32_t SetCameraDelay(int32_t delay_ms);
  int32_t SetApplicationSpecificData(uint8_t sub_type, uint32_t name, const uint8_t* data,
                                     uint16_t length);
  int32_t SetREMBData(uint32_t bitrate_bps, const std::vector<uint32_t>& ssrcs);

 private:
  const Tracer trace_;
  const bool audio_;
  const Clock* const clock_;
  mutable std::mutex lock_;  // guards what follows
  State state_;
  int64_t next_report_ms_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_RTCP_RTCP_SENDER_H_
