#include "modules/rtp_rtcp/rtp_utility.h"

#include <strings.h>

#include <cstring>
#include <random>

#include "system_wrappers/clock.h"

namespace OrvanRTC {

uint32_t ConvertNtpTimeToRtp(uint32_t seconds, uint32_t fraction, uint32_t frequency) {
  constexpr float kFractionUnit = 1.0f / 4294967296.0f;
  const float part = static_cast<float>(fraction) * kFractionUnit * static_cast<float>(frequency);
  return seconds * frequency + static_cast<uint32_t>(part);
}

uint32_t GetCurrentRtp(const Clock* clock, uint32_t frequency) {
  uint32_t seconds, fraction;
  (clock ? clock : Clock::SystemClock())->NowNtp(seconds, fraction);
  return ConvertNtpTimeToRtp(seconds, fraction, frequency);
}

bool StringCompare(const char* a, const char* b, size_t length) {
  return strncasecmp(a, b, length) == 0;
}

void CopyPayloadName(const char* from, char (&to)[kPayloadNameSize]) {
  std::memset(to, 0, sizeof(to));
  std::strncpy(to, from, sizeof(to) - 1);
}

RtpVideoCodecType VideoCodecFromName(const char* payload_name) {
  if (StringCompare(payload_name, "VP8", 3)) return kRtpVideoVP8;
  if (StringCompare(payload_name, "H264", 4)) return kRtpVideoH264;
  return kRtpVideoGeneric;
}

uint16_t Random15() {
  thread_local std::minstd_rand generator{std::random_device{}()};
  return generator() >> 8 & 0x7FFF;
}

}  // namespace OrvanRTC
