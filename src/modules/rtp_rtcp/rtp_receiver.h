// Takes received RTP media packets, follows their source and payload type, and delivers payloads.
#ifndef MODULES_RTP_RTCP_RTP_RECEIVER_H_
#define MODULES_RTP_RTCP_RTP_RECEIVER_H_

#include <cstdint>
#include <memory>
#include <span>

#include "modules/common_records.h"
#include "modules/rtp_rtcp/rtp_callbacks.h"
#include "modules/rtp_rtcp/rtp_payload.h"

namespace OrvanRTC {

class Clock;
class RTPPayloadRegistry;

// Packets come from one thread at a time, everything else from any. Callbacks run on the packets'
// thread with no lock held.
class RtpReceiver {
 public:
  // Absent callbacks are allowed. The registry must outlive the receiver.
  static std::unique_ptr<RtpReceiver> CreateVideoReceiver(int32_t id, Clock* clock, RtpData* data,
                                                          RtpFeedback* feedback,
                                                          RTPPayloadRegistry* registry);

  // Reports the current CSRCs as gone.
  virtual ~RtpReceiver() = default;
  virtual int32_t RegisterReceivePayload(const char* name, int8_t payload_type, uint32_t frequency,
                                         uint8_t channels, uint32_t rate) = 0;
  virtual int32_t DeRegisterReceivePayload(int8_t payload_type) = 0;
  virtual bool IncomingRtpPacket(const RTPHeader& header, std::span<const uint8_t> payload,
                                 const PayloadUnion& specific, bool in_order,
                                 int64_t arrival_time_ms) = 0;
  // Stored and answered only.
  virtual int32_t Nack() const = 0;
  virtual void SetNack(int32_t method) = 0;
  virtual uint32_t Timestamp() const = 0;  // of the last packet in order
  virtual int32_t LastReceivedTimeMs() const = 0;
  virtual uint32_t SSRC() const = 0;
  virtual int32_t CSRCs(uint32_t csrcs[kRtpCsrcSize]) const = 0;   // how many
  virtual int32_t Energy(uint8_t energy[kRtpCsrcSize]) const = 0;  // -1 for video
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_RTP_RECEIVER_H_
