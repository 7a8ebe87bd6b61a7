// Unwraps RED packets and repairs lost media packets with the ULPFEC packets among them.
#ifndef MODULES_RTP_RTCP_FEC_RECEIVER_H_
#define MODULES_RTP_RTCP_FEC_RECEIVER_H_

#include <cstdint>
#include <memory>
#include <span>

#include "modules/common_records.h"
#include "modules/rtp_rtcp/rtp_callbacks.h"

namespace OrvanRTC {

// No lock is held while RtpData::OnRecoveredPacket runs, so that it may come back with a packet.
class FecReceiver {
 public:
  static std::unique_ptr<FecReceiver> Create(int32_t id, RtpData* data);

  virtual ~FecReceiver() = default;
  // -1: corrupt, or more than two blocks; nothing was stored.
  virtual int32_t AddReceivedRedPacket(const RTPHeader& header, std::span<const uint8_t> packet,
                                       int8_t ulpfec_payload_type) = 0;
  // Every packet is offered once. -1: the owner refused one of them.
  virtual int32_t ProcessReceivedFec() = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_FEC_RECEIVER_H_
