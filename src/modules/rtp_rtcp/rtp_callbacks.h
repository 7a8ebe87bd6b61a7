// What the receive side of RTP tells its owner, and the objects that listen where nobody does.
#ifndef MODULES_RTP_RTCP_RTP_CALLBACKS_H_
#define MODULES_RTP_RTCP_RTP_CALLBACKS_H_

#include <cstdint>
#include <span>

#include "modules/common_records.h"

namespace OrvanRTC {

class ReceiveStatistics;

class RtpData {
 public:
  // 0: accepted. The payload is empty for a packet of padding alone.
  virtual int32_t OnPayloadData(std::span<const uint8_t> payload,
                                const ReceivedRtpHeader& header) = 0;
  // A whole packet that was repaired or unwrapped; it goes through the receive path again.
  virtual bool OnRecoveredPacket(std::span<const uint8_t> packet) = 0;
  virtual ~RtpData() = default;
};

class RtpFeedback {
 public:
  virtual int32_t InitializeDecoder(int32_t id, int8_t payload_type, const char* name,
                                    int32_t frequency, uint8_t channels, uint32_t rate) = 0;
  virtual void OnSsrcChanged(int32_t id, uint32_t ssrc) = 0;
  virtual void OnCsrcChanged(int32_t id, uint32_t csrc, bool added) = 0;
  virtual void ResetStatistics(uint32_t ssrc) = 0;
  virtual ~RtpFeedback() = default;
};

class RtpAudioFeedback {
 public:
  virtual void OnTelephoneEvent(int32_t id, uint8_t event, uint16_t duration_ms,
                                uint8_t volume) = 0;
  virtual ~RtpAudioFeedback() = default;
};

// Process-wide objects that accept everything and do nothing.
RtpData* NullRtpData();
RtpFeedback* NullRtpFeedback();
RtpAudioFeedback* NullAudioFeedback();
ReceiveStatistics* NullReceiveStatistics();

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_RTP_CALLBACKS_H_
