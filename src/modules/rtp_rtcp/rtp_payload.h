// One registered payload type, on the sending and on the receiving side.
#ifndef MODULES_RTP_RTCP_RTP_PAYLOAD_H_
#define MODULES_RTP_RTCP_RTP_PAYLOAD_H_

#include <cstdint>

#include "common_video/video_packet.h"
#include "modules/common_records.h"

namespace OrvanRTC {

// Members that do not fit the kind of payload stay 0.
struct PayloadUnion {
  uint32_t frequency = 0;  // audio, Hz
  uint8_t channels = 0;    // audio
  uint32_t rate = 0;       // bit/s; for video the maximum
  RtpVideoCodecType video_codec = kRtpVideoNone;
};

struct Payload {
  char name[kPayloadNameSize] = {};
  bool audio = false;
  PayloadUnion specific;
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_RTP_PAYLOAD_H_
