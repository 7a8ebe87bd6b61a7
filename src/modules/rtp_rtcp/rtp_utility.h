// Small helpers of everything that speaks RTP.
#ifndef MODULES_RTP_RTCP_RTP_UTILITY_H_
#define MODULES_RTP_RTCP_RTP_UTILITY_H_

#include <cstddef>
#include <cstdint>

#include "modules/rtp_rtcp/rtp_payload.h"

namespace OrvanRTC {

class Clock;

constexpr size_t kRtpHeaderLength = 12;  // without CSRCs and extensions
constexpr size_t kMaxPacketLength = 1400;
constexpr int32_t kVideoFrequency = 90000;
constexpr uint8_t kMarkerBit = 0x80;  // of a packet's second byte

// frequency in Hz.
uint32_t ConvertNtpTimeToRtp(uint32_t seconds, uint32_t fraction, uint32_t frequency);
uint32_t GetCurrentRtp(const Clock* clock, uint32_t frequency);  // null: the process-wide clock

// The middle of a 64-bit NTP time, as reports carry it.
constexpr uint32_t CompactNtp(uint32_t seconds, uint32_t fraction) {
  return (seconds << 16) ^ (fraction >> 16);
}

// Whether the first characters are equal, without regard to case.
bool StringCompare(const char* a, const char* b, size_t length);

// Cuts a name that is too long.
void CopyPayloadName(const char* from, char (&to)[kPayloadNameSize]);
RtpVideoCodecType VideoCodecFromName(const char* payload_name);  // generic where it is unknown

// 0 to 32767, from a generator that leaves the host's own alone.
uint16_t Random15();

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_RTP_UTILITY_H_
