// What received RTCP says, as records, and who wants to hear it.
#ifndef MODULES_RTP_RTCP_RTCP_RECORDS_H_
#define MODULES_RTP_RTCP_RTCP_RECORDS_H_

#include <cstdint>
#include <span>
#include <vector>

namespace OrvanRTC {

enum RtcpMethod : int32_t { kRtcpOff = 0, kRtcpCompound = 1, kRtcpReducedSize = 2 };

// What a packet contains, or shall contain; single bits.
enum RtcpPacketFlag : uint32_t {
  kRtcpReport = 0x1,  // SR or RR, as appropriate
  kRtcpSr = 0x2,
  kRtcpRr = 0x4,
  kRtcpBye = 0x8,
  kRtcpPli = 0x10,
  kRtcpNack = 0x20,
  kRtcpFir = 0x40,
  kRtcpTmmbr = 0x80,
  kRtcpTmmbn = 0x100,
  kRtcpSrRequest = 0x200,
  kRtcpXrVoipMetrics = 0x400,
  kRtcpApp = 0x800,
  kRtcpSli = 0x4000,
  kRtcpRpsi = 0x8000,
  kRtcpRemb = 0x10000,
  kRtcpExtendedJitter = 0x20000,
};

struct RtcpReportBlock {
  uint32_t remote_ssrc = 0;  // who reports
  uint32_t source_ssrc = 0;  // about whom
  uint8_t fraction_lost = 0;
  uint32_t cumulative_lost = 0;
  uint32_t extended_highest_sequence_number = 0;
  uint32_t jitter = 0;
  uint32_t last_sr = 0;              // compact NTP
  uint32_t delay_since_last_sr = 0;  // 1/65536 s
};

struct RtcpSenderInfo {
  uint32_t ntp_seconds = 0;
  uint32_t ntp_fraction = 0;
  uint32_t rtp_timestamp = 0;
  uint32_t packet_count = 0;
  uint32_t octet_count = 0;
};

struct RtcpVoipMetrics {
  uint8_t loss_rate = 0;
  uint8_t discard_rate = 0;
  uint8_t burst_density = 0;
  uint8_t gap_density = 0;
  uint16_t burst_duration = 0;
  uint16_t gap_duration = 0;
  uint16_t round_trip_delay = 0;
  uint16_t end_system_delay = 0;
  uint8_t signal_level = 0;
  uint8_t noise_level = 0;
  uint8_t rerl = 0;
  uint8_t gmin = 0;
  uint8_t r_factor = 0;
  uint8_t external_r_factor = 0;
  uint8_t mos_lq = 0;
  uint8_t mos_cq = 0;
  uint8_t rx_config = 0;
  uint16_t jb_nominal = 0;
  uint16_t jb_maximum = 0;
  uint16_t jb_absolute_maximum = 0;
};

// One request for a lower rate: what a receiver can take at most, with what lies around each
// packet.
struct TmmbrEntry {
  uint32_t bit_rate_kbps = 0;
  uint32_t packet_overhead = 0;  // bytes
  uint32_t ssrc = 0;
};
using TmmbrSet = std::vector<TmmbrEntry>;

// No lock of the module is held during any of these calls.
class RtcpIntraFrameObserver {
 public:
  virtual void OnReceivedIntraFrameRequest(uint32_t ssrc) = 0;
  virtual void OnReceivedSLI(uint32_t ssrc, uint8_t picture_id) = 0;
  virtual void OnReceivedRPSI(uint32_t ssrc, uint64_t picture_id) = 0;
  virtual void OnLocalSsrcChanged(uint32_t old_ssrc, uint32_t new_ssrc) = 0;
  virtual ~RtcpIntraFrameObserver() = default;
};

class RtcpBandwidthObserver {
 public:
  virtual void OnReceivedEstimatedBitrate(uint32_t bitrate_bps) = 0;
  virtual void OnReceivedRtcpReceiverReport(std::span<const RtcpReportBlock> blocks,
                                            uint16_t round_trip_ms, int64_t now_ms) = 0;
  virtual ~RtcpBandwidthObserver() = default;
};

class RtcpFeedbackObserver {
 public:
  virtual void OnApplicationData(int32_t id, uint8_t sub_type, uint32_t name,
                                 std::span<const uint8_t> data) = 0;
  virtual void OnVoipMetrics(int32_t id, const RtcpVoipMetrics& metrics) = 0;
  virtual void OnReceiveReport(int32_t id, uint32_t remote_ssrc) = 0;
  virtual ~RtcpFeedbackObserver() = default;
};

class RtcpRttObserver {
 public:
  virtual void OnRttUpdate(uint32_t round_trip_ms) = 0;
  virtual ~RtcpRttObserver() = default;
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_RTCP_RECORDS_H_
